// Analyse FILM...: tells what each film is, and which margins would crop its black bars.
#include <KMTTranscoders.h>
#include <comutils.h>

#include <cstdio>
#include <filesystem>
#include <stdexcept>

static void Check(HRESULT hr, const std::string& what)
{
    if (FAILED(hr))
        throw std::runtime_error(what);
}

// The results are an option of the file's item.
static void PrintResults(IKMTranscoderItemConfigurator* root, LONG index)
{
    CComBSTR name;
    CComPtr<IKMTranscoderItemConfigurator> item;
    CComPtr<IKMTranscoderOptions> options;
    CComVariant value;
    CComPtr<IKMTranscoderOptionVideoAnalysisResult> results;
    Check(root->GetChildName(index, &name), "no item");
    Check(root->GetChild(name, &item), "no item");
    Check(item->GetItemOptions(&options), "no options");
    Check(options->GetOption(CComBSTR(KMT_OPTION_VIDEOANALYSISRESULT), &value), "no results");
    Check(CComUtils::CopyVariantToComPointer(&value, &results), "no results");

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
    CComPtr<IKMTranscoderManager> manager;
    CComPtr<IKMTranscoder> transcoder;
    CComPtr<IKMTranscoderSource> source;
    CComVariant value;
    CComPtr<IKMTranscoderConfiguratorSourceFilesList> files;
    Check(manager.CoCreateInstance(CLSID_KMTranscoderManager), "the engine can't be loaded");
    Check(manager->CreateTranscoder(CComBSTR(KMT_TRANSCODERID_FILEANALYSIS), &transcoder), "no analysis");
    Check(transcoder->GetSource(&source), "no source");
    Check(source->GetConfigurator(CComBSTR(KMT_CONFIGURATOR_SOURCE_FILESLIST), &value), "no list of files");
    Check(CComUtils::CopyVariantToComPointer(&value, &files), "no list of files");
    for (int i = 1; i < count; ++i)
        Check(files->AddFile(-1, CComBSTR(WideFromUtf8(std::filesystem::absolute(arguments[i]).native()))),
              std::string(arguments[i]) + ": no film");

    CComPtr<IKMTranscoderProgress> progress;
    CComPtr<IKMTranscoderItemConfigurator> root;
    Check(transcoder->StartTranscoder(), "usage: Analyse FILM...");
    Check(transcoder->GetProgress(&progress), "no progress");
    Check(transcoder->GetItemConfigurator(&root), "no items");
    int status = 0;
    for (LONG i = 0; i < count - 1; ++i)
    {
        CComPtr<IKMTranscoderProgress> job;
        TranscoderJobState state = TranscoderJobState_Pending;
        Check(progress->GetChild(i, &job), "no job");
        while (SUCCEEDED(job->GetJobState(&state)) && state < TranscoderJobState_Finished)
            Sleep(5);
        std::printf("%s: ", arguments[i + 1]);
        if (state == TranscoderJobState_Finished)
            PrintResults(root, i);
        else
        {
            std::puts("can't be analysed");
            status = 1;
        }
    }
    return status;
}
catch (const std::exception& error)
{
    std::fprintf(stderr, "%s\n", error.what());
    return 1;
}
