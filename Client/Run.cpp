/*
 * Turns one source, which may be a media file, a web address or a timeline, into one target
 * through the engine. The names are checked before the job starts, so that the target doesn't
 * replace what is being read. The facts read from the source shape the profile and word the
 * failures. Profile, target name and range are set on the item before the start; then the job is
 * followed to its end. A failure becomes a text that names the file concerned, a success is
 * followed by notes on side effects and losses.
 */
#include "Run.h"

#include "Comparison.h"
#include "OutputFormats.h"
#include "Steps.h"
#include "Timeline.h"

#include <algorithm>
#include <cerrno>
#include <cstdio>
#include <cstring>
#include <filesystem>
#include <fstream>
#include <unistd.h>

namespace
{
// The engine tells a range without anything in it as a source that it can't use. What a source says about its length
// may be a guess, so it is only asked afterwards.
std::wstring RangeErrorText(double from, const SourceFacts& source)
{
    // A length of 0 counts as not known. With 60 s of source, a range from 60 is already empty,
    // hence the >=; one from 90 gets a text with both numbers.
    if (source.seconds > 0 && from >= source.seconds)
        return FormatText(L"the range begins at %g s, but the source ends at %g s", from, source.seconds);
    return L"the source ends before the range, or can't be read there";
}

// Which file has ended the job, and why.
std::wstring GetFailureText(const Arguments& arguments, const SourceFacts& facts, KMT_Error code)
{
    const std::wstring &source = arguments.input, &target = arguments.output;
    // Stands before the table, which has a general text for the same code. A range from 0 is left
    // to the table, as its start can't be behind the end.
    if (code == KMT_Error_CannotUseSource && arguments.range && arguments.range->first > 0)
        return source + L": " + RangeErrorText(arguments.range->first, facts);
    // The middle column says which file the message names. It holds references into arguments, so
    // the rows must not outlive that. A code without a row gets the general text at the end.
    const std::tuple<KMT_Error, const std::wstring&, const wchar_t*> errors[] = {
        {KMT_Error_NotValidSource, source, L"the source can't be read"},
        {KMT_Error_CannotUseSource, source, L"the source can't be read"},
        {KMT_Error_NotValidProfile, source, L"the settings don't fit the format"},
        {KMT_Error_NotValidPath, target, L"its folder, or that for temporary files (TMPDIR), can't be used"},
        {KMT_Error_NotValidTarget, target, L"the target can't be written, or another file has got its name meanwhile"},
        {KMT_Error_NotEnoughSpace, target, L"there is not enough disk space"},
        {KMT_Error_OutOfMemory, source, L"there is not enough memory"},
        // Of any format, whatever its name says.
        {KMT_Error_Mp3HDFormatLimit, target, L"too large: the format ends at 4 GB, or the disk takes no such file"},
        {KMT_Error_BuildEncoderGraph, source, L"the source can't be converted to this format"},
        {KMT_Error_ComponentMissing, source, L"a component for this format is missing"},
        {KMT_Error_FileExists, target, L"the target exists"},
        {KMT_Error_CopyProtected, source, L"the source is copy protected"},
    };
    for (const auto& [error, file, text] : errors)
    {
        if (error == code)
            return file + L": " + text;
    }
    return source + L": the conversion failed";
}

// The engine takes full paths, and web addresses as they are.
std::wstring FindSource(const std::wstring& name)
{
    const CComBSTR path = FullPath(Utf8FromWide(name));
    // A readable file wins, even if its name looks like an address. Otherwise an address goes on
    // unchanged, as the full path made from it would lead nowhere.
    if (access(Utf8FromWide(path.Text()).c_str(), R_OK) == 0)
        return path.Text();
    if (name.find(L"://") == std::wstring::npos)
        throw Failure{name + L": " + WideFromUtf8(std::strerror(errno))};
    return name;
}

bool IsSameFile(const std::wstring& one, const std::wstring& other)
{
    std::error_code none;
    // Compares the files and not their names, so a link to the source counts as the source. A
    // target that isn't there yet gives false; the error code keeps that from becoming an
    // exception.
    return std::filesystem::equivalent(Utf8FromWide(one), Utf8FromWide(other), none);
}

// What keeps a target from being written where it should; empty when nothing is seen.
std::wstring FindTargetFault(const std::filesystem::path& target)
{
    std::error_code none;
    if (std::filesystem::is_directory(target, none))
        return L"this is a folder, not the name of a file";
    if (!std::filesystem::is_directory(target.parent_path(), none))
        return L"there is no folder " + WideFromUtf8(target.parent_path().native());
    return {};
}

// A folder, or the image of a disc: it begins with its volume's descriptor, 32 kB behind its start.
bool IsDisc(const std::filesystem::path& source)
{
    std::error_code none;
    if (std::filesystem::is_directory(source, none))
        return true;
    char mark[6]{};
    std::ifstream file(source, std::ios::binary);
    // The descriptor starts with a type byte, so the mark is compared from the second byte on. In
    // a file of less than 32774 bytes the read fails, and the answer is no.
    return std::filesystem::is_regular_file(source, none) && file.seekg(32768) && file.read(mark, 6) &&
           (std::string_view(mark + 1, 5) == "CD001" || std::string_view(mark + 1, 5) == "BEA01");
}

// Why a web address can't be opened: the platform has a result for each answer of a server.
std::wstring GetAnswerText(HRESULT opened)
{
    constexpr std::pair<ULONG, const wchar_t*> Answers[] = {
        {0x80190190, L"the server answers 400, Bad Request"},
        {0x80190191, L"the server answers 401, Unauthorized"},
        {0x80190193, L"the server answers 403, Forbidden"},
        {0x80190194, L"the server answers 404, Not Found"},
        {0x80190004, L"the server refuses it"},
        {0x80190005, L"the server has a fault, try again later"},
        {0x80070027, L"there is not enough disk space in the folder for temporary files (TMPDIR)"},
    };
    // HRESULT is signed and failures are negative in it; the cast lets them match the unsigned
    // constants.
    const auto* row = std::ranges::find(Answers, static_cast<ULONG>(opened), &std::pair<ULONG, const wchar_t*>::first);
    return row == std::end(Answers) ? L"the address can't be opened" : row->second;
}

// Why the engine takes no such source, or what else reads it.
std::wstring GetRefusalText(const std::filesystem::path& source, const SourceFacts& facts)
{
    if (IsTimeline(WideFromUtf8(source.native())))
        return L"no timeline" + (facts.fault.empty() ? L" that can be read" : L": " + facts.fault);
    // An address that could be opened goes on to the kinds of file below, since then the server's
    // answer isn't the reason.
    if (FAILED(facts.opened) && source.native().find("://") != std::string::npos)
        return GetAnswerText(facts.opened);
    if (facts.isPhoto)
        return L"a photo; the example Stream in the project's sources converts photos";
    if (_wcsicmp(WideFromUtf8(source.extension().native()).c_str(), L".cue") == 0)
        return L"an audio CD; the example AudioCd in the project's sources reads them";
    if (facts.isMedia)
        return L"there is no picture and no sound in it that can be played";
    return L"no media file that can be read";
}

// A timeline has an option for it; of a file, each stream is a child of the item.
void SwitchOffPictures(const Item& item)
{
    // What the item offers decides, so the caller needn't say whether it is a timeline.
    if (HasOption(item, KMT_OPTION_AUDIO_ONLY))
    {
        Check(Option<IKMTranscoderOptionAudioOnly>(item, KMT_OPTION_AUDIO_ONLY)->SetAudioOnly(VARIANT_TRUE),
              L"the picture can't be left out");
        return;
    }
    for (LONG i = 0; const Item stream = Child(item, i); ++i)
    {
        CComPtr<IKMCFPropertyView> facts;
        CComVariant type;
        Check(stream->GetItemMetaData(&facts), L"the engine describes no streams");
        facts->Read(CComBSTR(KMT_METADATA_ITEM_TYPE), &type);
        // bstrVal holds a text only with VT_BSTR, so that is tested first. A stream whose type
        // can't be read stays in use.
        if (type.vt != VT_BSTR || std::wstring_view(type.bstrVal) != KMT_ITEM_TYPE_STREAMVIDEO)
            continue;
        Check(Option<IKMTranscoderOptionUseItem>(stream, KMT_OPTION_USEITEM)->SetUseItem(0),
              L"the picture can't be left out");
    }
}

void SetOptions(const Item& item, const Arguments& arguments, IKMTranscoderProfileGeneric* profile, BSTR output)
{
    Check(Option<IKMTranscoderOptionGenericProfile>(item, KMT_OPTION_GENERICPROFILE)->SetProfile(profile),
          arguments.input + L": there is nothing in it for " + arguments.output);
    Check(Option<IKMTranscoderOptionSetOutputFileName>(item, KMT_OPTION_SETOUTPUTFILENAME)
              ->SetOutputFileName(output, VARIANT_FALSE),
          arguments.output + L": not a possible name");
    if (MustLeaveOutPictures(arguments))
        SwitchOffPictures(item);
    if (!arguments.range)
        return;
    // The range is given in units of 100 ns: 1.5 s become 15,000,000. A negative time becomes
    // exactly -1 whatever its size, so -0.5 doesn't turn into -5,000,000.
    const auto units = [](double seconds) { return seconds < 0 ? -1 : static_cast<LONGLONG>(seconds * 10'000'000); };
    Check(Option<IKMTranscoderOptionRange>(item, KMT_OPTION_RANGE)
              ->SetRange(units(arguments.range->first), units(arguments.range->second)),
          arguments.input + L": the range is not possible");
}

// On a terminal, until the job ends.
void ShowProgress(const Job& job)
{
    if (!isatty(STDERR_FILENO))
        return;
    TranscoderJobState state = TranscoderJobState_Pending;
    // Relies on the order of the states: those from Finished on are ends. A failed query ends the
    // loop too, or it could go on forever.
    for (; SUCCEEDED(job->GetJobState(&state)) && state < TranscoderJobState_Finished; Sleep(20))
    {
        double done = 0;
        // Five characters wide from "  0 %" to "100 %", so a new number covers the old one and the
        // five spaces below wipe it out.
        if (SUCCEEDED(job->GetProgress(&done)))
            std::fprintf(stderr, "\r%3d %%", static_cast<int>(done * 100));
    }
    std::fputs("\r     \r", stderr);
}
} // namespace

void Transcode(const Arguments& arguments)
{
    const bool isTimeline = IsTimeline(arguments.input);
    const auto transcoder = CreateTranscoder(isTimeline ? KMT_TRANSCODERID_TIMELINE : KMT_TRANSCODERID_FILE);
    const auto clips =
        ClipWatch::Register(Option<IKMTranscoderOptionCallbackRegistry>(transcoder, KMT_OPTION_CALLBACKREGISTRY));

    const std::wstring input = FindSource(arguments.input);
    const CComBSTR output = FullPath(Utf8FromWide(arguments.output));
    // Has to come before the start, or the job would write over what it reads.
    if (IsSameFile(input, output.Text()))
        throw Failure{arguments.output + L": this is the source, give the target another name"};
    if (const std::wstring fault = FindTargetFault(Utf8FromWide(output.Text())); !fault.empty())
        throw Failure{arguments.output + L": " + fault};
    if (!isTimeline && IsDisc(Utf8FromWide(input)))
        throw Failure{arguments.input + L": a disc or a folder; the example Disc in the project's sources reads discs"};

    // Read before the source is added, because a refusal is worded from these facts.
    const SourceFacts facts = isTimeline ? ReadTimelineFacts(input) : ReadSourceFacts(input);
    Check(AddFile(transcoder, CComBSTR(input)), arguments.input + L": " + GetRefusalText(Utf8FromWide(input), facts));
    // Not among the checks above, since the clips are known once the timeline has been read.
    if (std::ranges::any_of(facts.clips, [&](const auto& clip) { return IsSameFile(clip, output.Text()); }))
        throw Failure{arguments.output + L": this is a clip of the timeline, give the target another name"};
    const CComPtr<IKMTranscoderProfileGeneric> profile = MakeProfile(arguments, facts);
    SetOptions(Child(RootItem(transcoder), 0), arguments, profile, output);

    Check(transcoder->StartTranscoder(), arguments.input + L": the conversion can't be started");
    const Job job = GetJob(transcoder, 0);
    ShowProgress(job);
    if (!Finishes(job))
    {
        // The watch registered at the beginning has its turn before the general text is thrown.
        clips->CheckClips();
        throw Failure{GetFailureText(arguments, facts, GetErrorCode(job))};
    }
    if (const std::wstring effects = GetSideEffects(arguments, facts, profile); !effects.empty())
        Tell(arguments.input + L": the settings also bring " + effects);
    // Opens the target as a source and compares both sets of facts, so it must come after the job
    // has finished.
    if (!isTimeline)
        ReportLosses(arguments, facts, ReadSourceFacts(output.Text()));
}
