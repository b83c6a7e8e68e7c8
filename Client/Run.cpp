#include "Run.h"

#include "Failure.h"
#include "OutputFormats.h"
#include "Timeline.h"

#include <KMTTranscoders.h>
#include <comutils.h>

#include <cstdio>
#include <filesystem>
#include <unistd.h>

namespace
{
std::wstring ErrorText(KMT_Error code)
{
    switch (code)
    {
    case KMT_Error_NotValidSource:
    case KMT_Error_CannotUseSource:
        return L"the source can't be read";
    case KMT_Error_NotValidProfile:
        return L"the settings don't fit the format";
    case KMT_Error_NotValidPath:
        return L"its folder, or that for temporary files (TMPDIR), can't be used";
    case KMT_Error_NotValidTarget:
        return L"the target can't be written";
    case KMT_Error_NotEnoughSpace:
        return L"there is not enough disk space";
    case KMT_Error_BuildEncoderGraph:
        return L"the source can't be converted to this format";
    case KMT_Error_ComponentMissing:
        return L"a component for this format is missing";
    case KMT_Error_FileExists:
        return L"the target exists";
    case KMT_Error_CopyProtected:
        return L"the source is copy protected";
    default:
        return L"the conversion failed";
    }
}

// The engine tells a range without anything in it as a source that it can't use. What a source says about its length
// may be a guess, so it is only asked afterwards.
std::wstring RangeErrorText(double from, const SourceFacts& source)
{
    if (source.seconds > 0 && from >= source.seconds)
        return FormatText(L"the range begins at %g s, but the source ends at %g s", from, source.seconds);
    return L"the source ends before the range, or can't be read there";
}

template <class T> CComPtr<T> Option(IKMTranscoderOptions* options, const wchar_t* key)
{
    CComVariant value;
    CComPtr<T> option;
    if (!options || FAILED(options->GetOption(CComBSTR(key), &value)) ||
        FAILED(CComUtils::CopyVariantToComPointer(&value, &option)))
        throw Failure{std::wstring(L"the engine has no option ") + key};
    return option;
}
template <class T, class Owner> CComPtr<T> Configurator(Owner* owner, const wchar_t* name)
{
    CComVariant value;
    CComPtr<T> configurator;
    Check(owner->GetConfigurator(CComBSTR(name), &value), std::wstring(L"the engine has no ") + name);
    Check(CComUtils::CopyVariantToComPointer(&value, &configurator), std::wstring(L"the engine has no ") + name);
    return configurator;
}

// A timeline has an option for it; of a file, each stream is a child of the item.
void SwitchOffPictures(IKMTranscoderItemConfigurator* item, IKMTranscoderOptions* itemOptions)
{
    if (CComVariant option; SUCCEEDED(itemOptions->GetOption(CComBSTR(KMT_OPTION_AUDIO_ONLY), &option)))
    {
        Check(Option<IKMTranscoderOptionAudioOnly>(itemOptions, KMT_OPTION_AUDIO_ONLY)->SetAudioOnly(VARIANT_TRUE),
              L"the picture can't be left out");
        return;
    }
    CComBSTR name;
    for (LONG i = 0; SUCCEEDED(item->GetChildName(i, &name)); ++i)
    {
        CComPtr<IKMTranscoderItemConfigurator> stream;
        CComPtr<IKMCFPropertyView> facts;
        CComPtr<IKMTranscoderOptions> options;
        CComVariant type;
        Check(item->GetChild(name, &stream), L"the engine lists no streams");
        Check(stream->GetItemMetaData(&facts), L"the engine describes no streams");
        facts->Read(CComBSTR(KMT_METADATA_ITEM_TYPE), &type);
        if (type.vt != VT_BSTR || std::wstring_view(type.bstrVal) != KMT_ITEM_TYPE_STREAMVIDEO)
            continue;
        stream->GetItemOptions(&options);
        Check(Option<IKMTranscoderOptionUseItem>(options, KMT_OPTION_USEITEM)->SetUseItem(0),
              L"the picture can't be left out");
    }
}

// The engine takes full paths: "a: b.flac" would read as a URL, or as a file on a drive.
std::wstring FullPath(const std::wstring& name)
{
    return WideFromUtf8(std::filesystem::absolute(Utf8FromWide(name)).native());
}
} // namespace

void Transcode(const Arguments& arguments, const volatile std::sig_atomic_t& cancel)
{
    CComPtr<IKMTranscoderManager> manager;
    Check(manager.CoCreateInstance(CLSID_KMTranscoderManager), L"the engine can't be loaded");
    CComPtr<IKMTranscoder> transcoder;
    const bool isTimeline = IsTimeline(arguments.input);
    Check(manager->CreateTranscoder(CComBSTR(isTimeline ? KMT_TRANSCODERID_TIMELINE : KMT_TRANSCODERID_FILE),
                                    &transcoder),
          L"the engine can't convert files");
    CComPtr<IKMTranscoderOptions> general;
    Check(transcoder->GetOptions(&general), L"the engine has no options");
    const auto clips =
        ClipWatch::Register(Option<IKMTranscoderOptionCallbackRegistry>(general, KMT_OPTION_CALLBACKREGISTRY));

    // The source becomes an item with options of its own.
    CComPtr<IKMTranscoderSource> source;
    Check(transcoder->GetSource(&source), L"the engine takes no sources");
    const auto files =
        Configurator<IKMTranscoderConfiguratorSourceFilesList>(source.p, KMT_CONFIGURATOR_SOURCE_FILESLIST);
    std::wstring input = FullPath(arguments.input);
    if (!PathFileExistsW(input.c_str()))
    {
        if (arguments.input.find(L"://") == std::wstring::npos)
            throw Failure{arguments.input + L": no such file"};
        input = arguments.input;
    }
    std::error_code none;
    if (std::filesystem::equivalent(Utf8FromWide(input), Utf8FromWide(FullPath(arguments.output)), none))
        throw Failure{arguments.output + L": this is the source, give the target another name"};
    Check(files->AddFile(-1, CComBSTR(input)),
          arguments.input + (isTimeline ? L": no project that can be read" : L": no media file that can be read"));
    CComPtr<IKMTranscoderItemConfigurator> root, item;
    CComBSTR itemName;
    Check(transcoder->GetItemConfigurator(&root), L"the engine lists no items");
    Check(root->GetChildName(0, &itemName), L"the engine lists no items");
    Check(root->GetChild(itemName, &item), L"the engine lists no items");
    CComPtr<IKMTranscoderOptions> options;
    Check(item->GetItemOptions(&options), L"the item has no options");

    // The profile says what comes out.
    const SourceFacts facts = isTimeline ? ReadTimelineFacts(input) : ReadSourceFacts(input);
    const CComPtr<IKMTranscoderProfileGeneric> profile = MakeProfile(arguments, facts);
    Check(Option<IKMTranscoderOptionGenericProfile>(options, KMT_OPTION_GENERICPROFILE)->SetProfile(profile),
          arguments.input + L": there is nothing in it for " + arguments.output);
    Check(Option<IKMTranscoderOptionSetOutputFileName>(options, KMT_OPTION_SETOUTPUTFILENAME)
              ->SetOutputFileName(CComBSTR(FullPath(arguments.output)), VARIANT_FALSE),
          arguments.output + L": not a possible name");
    if (MustLeaveOutPictures(arguments))
        SwitchOffPictures(item, options);
    if (arguments.range)
    {
        const auto units = [](double seconds) {
            return seconds < 0 ? -1 : static_cast<LONGLONG>(seconds * 10'000'000);
        };
        Check(Option<IKMTranscoderOptionRange>(options, KMT_OPTION_RANGE)
                  ->SetRange(units(arguments.range->first), units(arguments.range->second)),
              arguments.input + L": the range is not possible");
    }

    // The start returns at once; the progress tree tells the rest.
    Check(transcoder->StartTranscoder(), arguments.input + L": the conversion can't be started");
    CComPtr<IKMTranscoderProgress> progress, job;
    Check(transcoder->GetProgress(&progress), L"the engine tells no progress");
    Check(progress->GetChild(0, &job), L"the engine tells no progress");
    const bool terminal = isatty(STDERR_FILENO);
    TranscoderJobState state = TranscoderJobState_Pending;
    for (; SUCCEEDED(job->GetJobState(&state)) && state < TranscoderJobState_Finished; Sleep(20))
    {
        double done = 0;
        if (terminal && SUCCEEDED(job->GetProgress(&done)))
            std::fprintf(stderr, "\r%3d %%", static_cast<int>(done * 100));
        if (cancel && SUCCEEDED(transcoder->CancelTranscoder())) // a job that hasn't begun never tells an end
            break;
    }
    if (terminal)
        std::fputs("\r     \r", stderr);
    job->GetJobState(&state);
    if (cancel && state != TranscoderJobState_Finished)
        throw Failure{arguments.output + L": cancelled"};
    if (state != TranscoderJobState_Finished)
    {
        clips->CheckClips();
        CComPtr<IKMTranscoderOptions> report;
        KMT_Error code = KMT_Error_General;
        job->GetOptions(&report);
        Option<IKMTranscoderProgressOptionErrorReport>(report, KMT_OPTION_ERROR_REPORT)->GetErrorCode(&code);
        if (code == KMT_Error_CannotUseSource && arguments.range && arguments.range->first > 0)
            throw Failure{arguments.input + L": " + RangeErrorText(arguments.range->first, facts)};
        const bool ofTarget = code == KMT_Error_NotValidPath || code == KMT_Error_NotValidTarget ||
                              code == KMT_Error_NotEnoughSpace || code == KMT_Error_FileExists;
        throw Failure{(ofTarget ? arguments.output : arguments.input) + L": " + ErrorText(code)};
    }
}
