// A client of the timeline transcoder, and clips that tell where in them one is.
#pragma once

#include "Support/Film.h"
#include "Interfaces/KMTProfileProperties.h"
#include "KMTTranscoder/Helper/Timelines.h"
#include "Support/DisplayMatrix.h"
#include "Support/TranscoderClient.h"

#include <fstream>
#include <map>

namespace General = KMTGeneralProperty;
namespace Video = KMTVideoProperty;
namespace Audio = KMTAudioProperty;

struct Piece
{
    std::string file;
    double in, out;
    double place = -1; // behind the one before
};
using Pieces = std::vector<Piece>;

inline std::string Clips(const Pieces& pieces)
{
    std::string text;
    // A negative place, the default, leaves the attribute out: {"a.mp4", 1, 2.5} gives
    // in='1.0000000' and out='2.5000000' alone.
    for (const Piece& piece : pieces)
        text += FormatNarrow("<clip file='%s' in='%.7f' out='%.7f'", piece.file.c_str(), piece.in, piece.out) +
                (piece.place < 0 ? "/>" : FormatNarrow(" place='%.7f'/>", piece.place));
    return text;
}
inline std::string VideoGroup(const Pieces& pieces, const std::string& format = "width='160' height='90' rate='25'")
{
    return "<video " + format + ">" + Clips(pieces) + "</video>";
}
inline std::string AudioGroup(const Pieces& pieces, const std::string& format = "rate='48000' channels='2'")
{
    return "<audio " + format + ">" + Clips(pieces) + "</audio>";
}
inline std::string BothGroups(const Pieces& pieces)
{
    return VideoGroup(pieces) + AudioGroup(pieces);
}

// Hears of clips that can't be read.
struct ClipCallback : FakeObject<IKMTCallbackEditingEngineError>
{
    HRESULT OnEditingEngineError(LONG code, BSTR text, GUID, LONG number, BSTR context, LONG* pAction) override
    {
        EXPECT_GT(SysStringLen(text), 0u);
        heard.push_back(FormatNarrow("%d %d %s", code, number, Utf8FromWide(context).c_str()));
        *pAction = answer;
        // Runs after the call is recorded and the action is set, so an answer changed in it counts
        // from the next call on.
        if (then)
            then();
        return S_OK;
    }
    Names heard; // "code number path"
    LONG answer = 0;
    std::function<void()> then;
};

class TimelineClient : public TranscoderClient
{
protected:
    explicit TimelineClient(const wchar_t* kindOfTranscoder = KMT_TRANSCODERID_TIMELINE)
        : TranscoderClient(kindOfTranscoder)
    {
    }

    // Four seconds. The upper third of a picture has its number, from 1, in eight bars; below is a white circle on
    // green. There is a beep at each full second. The picture is drawn 90 high, and then goes through the filters.
    std::string MakeClip(const std::string& name, const std::string& codecs = "-c:v libx264 -c:a aac",
                         const std::string& rate = "25", const std::string& filters = "null", int width = 160)
    {
        // 1 within 20 pixels of the middle of the lower part, which is 60 high, and 0 elsewhere;
        // adding 0.5 measures from the pixel's centre. Green is 192 + 63 = 255 inside, which makes
        // white, and 192 outside, where red and blue are 0.
        const std::string circle = "lt(hypot(X+0.5-W/2,Y+0.5-30),20)";
        // Column X of an 8 x 2 picture holds bit X of N + 1: picture N = 4 has number 5, so
        // columns 0 and 2 are white. Scaling by neighbour keeps the bars' edges hard. Rate 25
        // gives 100 pictures; eight bars reach 255, so a rate above 63 makes the numbers wrap. The
        // still is a single picture that overlay repeats. The sound is 0.05 s of 1000 Hz at 1, 2
        // and 3 s, as gte keeps the start silent.
        return folder.Make(
            name, "-filter_complex \"nullsrc=s=8x2:r=" + rate +
                      ":d=4,format=gbrp,geq=r='255*mod(floor((N+1)/pow(2,X)),2)':g='255*mod(floor((N+1)/pow(2,X)),2)':"
                      "b='255*mod(floor((N+1)/pow(2,X)),2)',scale=" +
                      std::to_string(width) +
                      ":30:flags=neighbor[bars];"
                      "nullsrc=s=" +
                      std::to_string(width) + "x60:r=" + rate + ",trim=end_frame=1,format=gbrp,geq=r='255*" + circle +
                      "':g='192+63*" + circle + "':b='255*" + circle +
                      "'[still];"
                      "[bars]pad=iw:90[top];[top][still]overlay=0:30:format=gbrp,setsar=1," +
                      filters +
                      ",format=yuv420p;"
                      "aevalsrc='0.7*sin(2*PI*1000*t)*lt(mod(t,1),0.05)*gte(t,1)':c=stereo:s=48000:d=4\" " +
                      codecs);
    }
    // A film that is stored on its side.
    void MakeTurnedClip(const std::string& name)
    {
        // The filter turns 160 x 90 into 90 x 160 as stored; the matrix goes into the file once it
        // is made.
        SetDisplayMatrix(MakeClip(name, "-c:v libx264 -c:a aac", "25", "transpose=clock"), TurnedLeft);
    }
    // 0: black. part: of the picture's width that the clip fills.
    static int NumberOf(const Picture& picture, double part = 1)
    {
        int number = 0;
        // Reads each bar in its middle, at 0.16 of the height, about halfway down the upper third.
        // The places shrink towards the picture's centre with part: bar 0 is read at 0.0625 for
        // part 1 and at 0.28125 for 0.5. Bars are white or black, so one channel is enough, and
        // bar 0 is the lowest bit.
        for (int bar = 0; bar < 8; ++bar)
            number |= (picture.At(0.5 + ((bar + 0.5) / 8 - 0.5) * part, 0.16)[1] > 128) << bar;
        return number;
    }
    static std::vector<int> Numbers(const Film& film)
    {
        std::vector<int> numbers;
        for (const Picture& picture : film.pictures)
            numbers.push_back(NumberOf(picture));
        return numbers;
    }
    // Runs of numbers, each from its first to its last.
    static std::vector<int> Counting(std::initializer_list<std::pair<int, int>> runs)
    {
        // Both ends belong to a run: {1, 3}, {7, 8} gives 1, 2, 3, 7, 8.
        std::vector<int> numbers;
        for (const auto& [first, last] : runs)
            for (int number = first; number <= last; ++number)
                numbers.push_back(number);
        return numbers;
    }

    std::string WriteProject(const std::string& groups)
    {
        // The counter gives each project of a client its own file, so a later job doesn't
        // overwrite an earlier one.
        const std::string path = folder.Path(std::to_string(++m_projects) + ".timeline");
        // The temporary stream closes at the end of the statement, so the project is written out
        // before its path is handed on.
        std::ofstream(path) << "<timeline>" << groups << "</timeline>";
        return path;
    }
    // For the item that was added last. Size and rate are the project's unless the settings say otherwise.
    LONG SetTarget(const std::string& target, Settings settings = {})
    {
        const std::string extension = std::filesystem::path(target).extension();
        const std::map<std::string, const wchar_t*> types = {
            {".mp4", KMT_PROFILETYPE_KAVODIGITAL_GENERIC},  {".mkv", KMT_PROFILETYPE_KAVODIGITAL_GENERIC},
            {".wav", KMT_PROFILETYPE_AUDIO_WAVE},           {".mp3", KMT_PROFILETYPE_AUDIO_MP3},
            {".flac", KMT_PROFILETYPE_AUDIO_FLAC},          {".mpg", KMT_PROFILETYPE_VIDEO_MPEG},
            {".wmv", KMT_PROFILETYPE_WINDOWSMEDIA_GENERIC},
        };
        // The caller's settings stand behind the defaults and are set last: a Width of 320 follows
        // the 0 that means the source's.
        if (extension == ".mp4" || extension == ".mkv")
            settings = FilmAsSource(extension == ".mp4" ? KMTContainer::Mp4 : KMTContainer::Mkv) + settings;
        const LONG item = Count() - 1;
        EXPECT_EQ(SetGeneric(item, types.at(extension), settings), S_OK);
        Option<IKMTranscoderOptionSetOutputFileName>(item, KMT_OPTION_SETOUTPUTFILENAME)
            ->SetOutputFileName(CComBSTR(WideFromUtf8(target)), VARIANT_FALSE);
        return item;
    }
    LONG AddJob(const std::string& groups, const std::string& target, const Settings& settings = {})
    {
        // Must come first, as SetTarget works on the last item.
        EXPECT_EQ(Add(WriteProject(groups)), S_OK);
        return SetTarget(target, settings);
    }
    void RunAll()
    {
        Run();
        // Expects one "Finished" for each timeline. A failed ASSERT leaves RunAll but not the test
        // that called it.
        ASSERT_EQ(JobResults(), Names(static_cast<size_t>(Count()), "Finished"));
    }
    LONG Count()
    {
        LONG count = -1;
        EXPECT_EQ(Timelines()->GetTimelinesCount(&count), S_OK);
        return count;
    }
    CComQIPtr<IKMTranscoderConfiguratorTimeline> Timelines()
    {
        return CComQIPtr<IKMTranscoderConfiguratorTimeline>(transcoder);
    }

private:
    int m_projects = 0;
};
