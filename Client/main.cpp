// Transcodes one file: a small client of the engine, and the example of how to use it.
#include <KMTProfileProperties.h>
#include <KMTProfiles.h>
#include <KMTTranscoders.h>
#include <comutils.h>

#include <algorithm>
#include <clocale>
#include <csignal>
#include <cstdio>
#include <filesystem>
#include <optional>
#include <unistd.h>

namespace
{
volatile std::sig_atomic_t g_cancel = 0;

struct Failure
{
    std::wstring text;
};
void Check(HRESULT hr, const std::wstring& text)
{
    if (FAILED(hr))
        throw Failure{text};
}

struct OutputType
{
    const wchar_t* extension;
    const wchar_t* profileType;
    const wchar_t* encoderProfile = nullptr; // of files with a picture: the container
    const wchar_t* codecs[2]{};              // picture and sound, where players expect others than usual
};
constexpr OutputType outputTypes[] = {
    {L"wav", KMT_PROFILETYPE_AUDIO_WAVE},
    {L"mp3", KMT_PROFILETYPE_AUDIO_MP3},
    {L"m4a", KMT_PROFILETYPE_AUDIO_AAC},
    {L"aac", KMT_PROFILETYPE_AUDIO_AAC},
    {L"flac", KMT_PROFILETYPE_AUDIO_FLAC},
    {L"ogg", KMT_PROFILETYPE_AUDIO_OGG_VORBIS},
    {L"aiff", KMT_PROFILETYPE_AUDIO_AIFF},
    {L"aif", KMT_PROFILETYPE_AUDIO_AIFF},
    {L"ac3", KMT_PROFILETYPE_AUDIO_AC3},
    {L"ape", KMT_PROFILETYPE_AUDIO_APE},
    {L"mp4", KMT_PROFILETYPE_KAVODIGITAL_GENERIC, L"{90000001-E965-440D-9C3E-E04704629F99}"},
    {L"mkv", KMT_PROFILETYPE_KAVODIGITAL_GENERIC, L"{90000005-E965-440D-9C3E-E04704629F99}"},
    {L"mov", KMT_PROFILETYPE_KAVODIGITAL_GENERIC, L"{A0000001-E965-440D-9C3E-E04704629F99}"},
    {L"avi",
     KMT_PROFILETYPE_KAVODIGITAL_GENERIC,
     L"{80000004-E965-440D-9C3E-E04704629F99}",
     {L"Encoding.Video.Mpeg4", L"Encoding.Audio.Mp3"}},
};

// What people expect of a film unless they ask for something else.
constexpr std::pair<const wchar_t*, const wchar_t*> filmSettings[] = {
    // As the source.
    {KMTVideoProperty::Width, L"0"},
    {KMTVideoProperty::Height, L"0"},
    {KMTVideoProperty::FrameRate, L"0"},
    // Browsers and phones show interlaced pictures with combs.
    {KMTVideoProperty::SignalType, L"SignalType.Progressive"},
    {KMTVideoProperty::Deinterlacing, L"Deinterlacing.InterpolateAdaptive"},
    {KMTVideoProperty::Resizing, L"Resizing.Bicubic"}, // sharper than a new profile has it
    // A new profile leaves these tools of the encoder alone: its files are twice as large.
    {KMTVideoProperty::BiPrediction, L"1"},
    {KMTVideoProperty::MaxConsecutiveBFrames, L"3"},
    {KMTVideoProperty::MaxReferenceFrames, L"3"},
    {KMTVideoProperty::Cabac, L"1"},
    {KMTVideoProperty::Deblocking, L"1"},
    {KMTVideoProperty::WeightedPrediction, L"1"},
    {KMTVideoProperty::EightTransformation, L"1"},
    {KMTVideoProperty::PsychoVisualPicture, L"1"},
    {KMTVideoProperty::PsychoVisualMacroBlock, L"1"},
};

const OutputType& FindOutputType(const std::wstring& output)
{
    const size_t dot = output.rfind(L'.');
    const std::wstring extension = dot == std::wstring::npos ? L"" : output.substr(dot + 1);
    std::wstring known;
    for (const OutputType& type : outputTypes)
    {
        if (_wcsicmp(extension.c_str(), type.extension) == 0)
            return type;
        known += std::wstring(known.empty() ? L"" : L", ") + type.extension;
    }
    throw Failure{output + L": no format for this extension; known are " + known};
}

std::wstring Text(CComVariant value)
{
    return SUCCEEDED(value.ChangeType(VT_BSTR)) && value.bstrVal ? value.bstrVal : L"";
}

// What a property can be set to, for the message about a refused value.
std::wstring AllowedValues(IKMProfilePropertyContainer* properties, BSTR name, bool besideOtherSettings = false)
{
    CComPtr<IKMProfilePropertyValues> values;
    CComBSTR kind;
    const HRESULT hr = besideOtherSettings ? properties->GetEffectiveRestriction(name, &values)
                                           : properties->GetSchemaRestriction(name, &values);
    if (FAILED(hr) || FAILED(values->GetRestrictionType(&kind)))
        return L"nothing";
    if (kind == L"RestrictionType.Range")
    {
        CComVariant minimum, maximum;
        values->GetMinimum(&minimum);
        values->GetMaximum(&maximum);
        return Text(minimum) + L" to " + Text(maximum);
    }
    std::wstring text;
    CComPtr<IKMVariantList> list;
    LONG count = 0;
    if (kind == L"RestrictionType.List" && SUCCEEDED(values->GetValueList(&list)) && SUCCEEDED(list->GetCount(&count)))
    {
        for (LONG i = 0; i < count; ++i)
        {
            CComVariant value;
            list->GetItem(i, &value);
            text += (i ? L", " : L"") + Text(value);
        }
    }
    return text.empty() ? L"any value of its type" : text;
}

// Sets "PROPERTY=VALUE" in the section of the profile that has the property.
void SetProperty(IKMTranscoderProfileGeneric* profile, const std::wstring& setting)
{
    const size_t equals = setting.find(L'=');
    if (equals == std::wstring::npos)
        throw Failure{L"--set takes PROPERTY=VALUE, not " + setting};
    const CComBSTR name(setting.substr(0, equals));
    CComPtr<IKMProfilePropertyContainer> sections[3];
    profile->GetGeneralProperties(&sections[0]);
    profile->GetVideoStreamProperties(0, &sections[1]);
    profile->GetAudioStreamProperties(0, &sections[2]);
    std::wstring known;
    for (IKMProfilePropertyContainer* section : sections)
    {
        VARIANT_BOOL has = VARIANT_FALSE;
        if (!section)
            continue;
        if (SUCCEEDED(section->HasProperty(name, &has)) && has)
        {
            CComBSTR type;
            section->GetValueType(name, &type);
            CComVariant value(setting.substr(equals + 1).c_str());
            const VARTYPE wanted = type == L"ValueType.Int64" ? VT_I8 : type == L"ValueType.Double" ? VT_R8 : VT_BSTR;
            VARIANT_BOOL readOnly = VARIANT_FALSE;
            if (SUCCEEDED(section->IsReadOnly(name, &readOnly)) && readOnly)
                throw Failure{name.Text() + L" can't be set"};
            if (FAILED(value.ChangeType(wanted)) || FAILED(section->SetValue(name, value)))
            {
                // A value that only the other settings rule out is stored all the same.
                CComVariant stored;
                const bool ruledOut = SUCCEEDED(section->GetValue(name, &stored)) && Text(stored) == Text(value);
                throw Failure{setting + L": not possible; allowed are " + AllowedValues(section, name, ruledOut)};
            }
            return;
        }
        LONG count = 0;
        section->GetCount(&count);
        for (LONG i = 0; i < count; ++i)
        {
            CComBSTR other;
            section->GetName(i, &other);
            known += L"\n  " + other.Text() + L": " + AllowedValues(section, other);
        }
    }
    throw Failure{name.Text() + L": no such property; there are" + known};
}

// The encoder profile decides the container. Other settings may bring another one with them.
std::wstring GetContainer(IKMTranscoderProfileGeneric* profile)
{
    CComPtr<IKMProfilePropertyContainer> general;
    CComVariant value;
    if (SUCCEEDED(profile->GetGeneralProperties(&general)))
        general->GetValue(CComBSTR(KMTGeneralProperty::KDProfileType), &value);
    return Text(value);
}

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

struct Arguments
{
    std::wstring input, output;
    std::vector<std::wstring> settings;
    std::optional<std::pair<double, double>> range; // seconds
};

// The engine takes full paths: "a: b.flac" would read as a URL, or as a file on a drive.
std::wstring FullPath(const std::wstring& name)
{
    return WideFromUtf8(std::filesystem::absolute(Utf8FromWide(name)).native());
}

void Transcode(const Arguments& arguments)
{
    CComPtr<IKMTranscoderManager> manager;
    Check(manager.CoCreateInstance(CLSID_KMTranscoderManager), L"the engine can't be loaded");
    CComPtr<IKMTranscoder> transcoder;
    Check(manager->CreateTranscoder(CComBSTR(KMT_TRANSCODERID_FILE), &transcoder), L"the engine can't convert files");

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
    Check(files->AddFile(-1, CComBSTR(input)), arguments.input + L": no media file that can be read");
    CComPtr<IKMTranscoderItemConfigurator> root, item;
    CComBSTR itemName;
    Check(transcoder->GetItemConfigurator(&root), L"the engine lists no items");
    Check(root->GetChildName(0, &itemName), L"the engine lists no items");
    Check(root->GetChild(itemName, &item), L"the engine lists no items");
    CComPtr<IKMTranscoderOptions> options;
    Check(item->GetItemOptions(&options), L"the item has no options");

    // The profile says what comes out.
    CComPtr<IKMProfileFactoryGeneric> factory;
    CComPtr<IKMTranscoderProfileGeneric> profile;
    Check(factory.CoCreateInstance(CLSID_KMProfileFactoryGeneric), L"the engine makes no profiles");
    const OutputType& type = FindOutputType(arguments.output);
    Check(factory->CreateProfile(CComBSTR(type.profileType), &profile), L"the engine has no such format");
    if (type.encoderProfile)
    {
        SetProperty(profile, std::wstring(KMTGeneralProperty::KDProfileType) + L"=" + type.encoderProfile);
        for (const auto& [name, value] : filmSettings)
            SetProperty(profile, std::wstring(name) + L"=" + value);
        if (type.codecs[0])
        {
            SetProperty(profile, std::wstring(KMTVideoProperty::Encoding) + L"=" + type.codecs[0]);
            SetProperty(profile, std::wstring(KMTAudioProperty::Encoding) + L"=" + type.codecs[1]);
        }
    }
    for (const std::wstring& setting : arguments.settings)
    {
        const std::wstring container = GetContainer(profile);
        SetProperty(profile, setting);
        if (!setting.starts_with(KMTGeneralProperty::KDProfileType) && GetContainer(profile) != container)
            throw Failure{setting + L": not possible in " + arguments.output};
    }
    Check(Option<IKMTranscoderOptionGenericProfile>(options, KMT_OPTION_GENERICPROFILE)->SetProfile(profile),
          arguments.input + L": there is nothing in it for " + arguments.output);
    Check(Option<IKMTranscoderOptionSetOutputFileName>(options, KMT_OPTION_SETOUTPUTFILENAME)
              ->SetOutputFileName(CComBSTR(FullPath(arguments.output)), VARIANT_FALSE),
          arguments.output + L": not a possible name");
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
        if (g_cancel && SUCCEEDED(transcoder->CancelTranscoder())) // a job that hasn't begun never tells an end
            break;
    }
    if (terminal)
        std::fputs("\r     \r", stderr);
    job->GetJobState(&state);
    if (g_cancel && state != TranscoderJobState_Finished)
        throw Failure{arguments.output + L": cancelled"};
    if (state != TranscoderJobState_Finished)
    {
        CComPtr<IKMTranscoderOptions> report;
        KMT_Error code = KMT_Error_General;
        job->GetOptions(&report);
        Option<IKMTranscoderProgressOptionErrorReport>(report, KMT_OPTION_ERROR_REPORT)->GetErrorCode(&code);
        const bool ofTarget = code == KMT_Error_NotValidPath || code == KMT_Error_NotValidTarget ||
                              code == KMT_Error_NotEnoughSpace || code == KMT_Error_FileExists;
        throw Failure{(ofTarget ? arguments.output : arguments.input) + L": " + ErrorText(code)};
    }
}

constexpr char usage[] = "usage: transcode [--set PROPERTY=VALUE]... [--range FROM-TO] INPUT OUTPUT\n";

Arguments Parse(int count, char** values)
{
    Arguments arguments;
    std::vector<std::wstring> names;
    for (int i = 1; i < count; ++i)
    {
        const std::string_view option = values[i];
        if ((option == "--set" || option == "--range") && i + 1 < count)
        {
            const std::wstring value = WideFromUtf8(values[++i]);
            if (option == "--set")
            {
                arguments.settings.push_back(value);
                continue;
            }
            const wchar_t* at = value.c_str();
            const double from = WideToDouble(at, &at);
            if (*at++ != L'-')
                throw Failure{L"--range takes FROM-TO in seconds, not " + value};
            const double to = *at ? WideToDouble(at, &at) : -1;
            if (*at || (to >= 0 && to <= from))
                throw Failure{L"--range takes FROM-TO in seconds, not " + value};
            arguments.range = {from, to};
        }
        else if (option.starts_with("--"))
            throw Failure{WideFromUtf8(usage)};
        else
        {
            names.push_back(WideFromUtf8(option));
            if (Utf8FromWide(names.back()) != option)
                throw Failure{names.back() + L": only names in UTF-8 are taken"};
        }
    }
    if (names.size() != 2)
        throw Failure{WideFromUtf8(usage)};
    arguments.input = names[0];
    arguments.output = names[1];
    return arguments;
}
} // namespace

int main(int count, char** values)
{
    std::setlocale(LC_ALL, "");
    const auto cancel = [](int signal) {
        g_cancel = 1;
        std::signal(signal, SIG_DFL); // the second one ends at once
    };
    for (const int signal : {SIGINT, SIGTERM, SIGHUP})
    {
        if (std::signal(signal, cancel) == SIG_IGN) // as nohup wants it
            std::signal(signal, SIG_IGN);
    }
    try
    {
        CoInitializeEx(nullptr, COINIT_MULTITHREADED);
        Transcode(Parse(count, values));
        return 0;
    }
    catch (const Failure& failure)
    {
        const std::string text = Utf8FromWide(failure.text);
        std::fprintf(stderr, "%s%s", text.c_str(), text.ends_with('\n') ? "" : "\n");
    }
    catch (const std::exception& exception)
    {
        std::fprintf(stderr, "%s\n", exception.what());
    }
    return 1;
}
