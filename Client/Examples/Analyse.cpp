// Analyse FILM...: tells what each film is, and which margins would crop its black bars.
#include "../Steps.h"

#include <UnfinishedFiles.h>

#include <cstdio>

// Must be called only once the job of the film has finished, as main does: the results are read
// from an option of the same item that was analysed.
static void PrintResults(const Item& film)
{
    const auto results = Option<IKMTranscoderOptionVideoAnalysisResult>(film, KMT_OPTION_VIDEOANALYSISRESULT);
    LONGLONG frameTime = 0; // 100 ns
    LONG width = 0, height = 0, top = 0, left = 0, bottom = 0, right = 0;
    VARIANT_BOOL isTelecined = VARIANT_FALSE, isInterlaced = VARIANT_FALSE, isTopFirst = VARIANT_FALSE;
    results->get_AvgTimePerFrame(&frameTime);
    results->get_Width(&width);
    results->get_Height(&height);
    results->get_IsTelecined(&isTelecined);
    results->get_IsInterlaced(&isInterlaced);
    results->get_IsTopFieldFirst(&isTopFirst);
    results->get_CropTop(&top);
    results->get_CropLeft(&left);
    results->get_CropBottom(&bottom);
    results->get_CropRight(&right);
    const char* const fields = isTopFirst ? "interlaced, top field first" : "interlaced, bottom field first";
    // The time comes in units of 100 ns, so dividing by 1e4 gives milliseconds: 400000 is printed
    // as 40.000. Telecined is asked first and wins over interlaced; the field order shows only for
    // interlaced films.
    std::printf("%d x %d, %.3f ms a picture, %s; bars: top %d, left %d, bottom %d, right %d\n", width, height,
                static_cast<double>(frameTime) / 1e4,
                isTelecined    ? "telecined"
                : isInterlaced ? fields
                               : "progressive",
                top, left, bottom, right);
}

int main(int count, char** arguments)
try
{
    CleanUpOnSignals();
    const auto transcoder = CreateTranscoder(KMT_TRANSCODERID_FILEANALYSIS);
    // All films are added before the one start. A film that is refused ends the program, so no gap
    // arises: item i and job i both belong to arguments[i + 1], which the loop below relies on.
    for (int i = 1; i < count; ++i)
        Check(AddFile(transcoder, FullPath(arguments[i])), WideFromUtf8(arguments[i]) + L": no film");
    // The number of arguments isn't checked earlier. Without a film nothing has been added, and a
    // start that is refused is answered with the usage.
    Check(transcoder->StartTranscoder(), L"usage: Analyse FILM...");

    int status = 0;
    for (LONG i = 0; i < count - 1; ++i)
    {
        std::printf("%s: ", Printable(WideFromUtf8(arguments[i + 1])).c_str());
        // Waits for the jobs in the order of the arguments. One that fails only sets the exit
        // status to 1, and the films after it are still printed.
        if (Finishes(GetJob(transcoder, i)))
            PrintResults(Child(RootItem(transcoder), i));
        else
        {
            std::puts("can't be analysed");
            status = 1;
        }
    }
    return status;
}
catch (const std::exception& failure)
{
    return Report(failure);
}
