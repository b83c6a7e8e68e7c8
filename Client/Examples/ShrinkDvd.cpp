// ShrinkDvd DISC FOLDER BYTES [MODE]: copies a DVD with its menus into FOLDER/VIDEO_TS, in at most so many bytes. The
// mode is None, Smooth, SmoothMax, Sharp or SharpMax.
// ShrinkDvd DISC fast|full: analyses it, and prints the results in their saved form.
#include <KMTProfileProperties.h>
#include <KMTProfiles.h>
#include <KMTTranscoders.h>
#include <comutils.h>

#include <cstdio>
#include <filesystem>
#include <stdexcept>
#include <string>

namespace
{
using Transcoder = CComPtr<IKMTranscoder>;

void Check(HRESULT hr, const std::string& what)
{
    if (FAILED(hr))
        throw std::runtime_error(what);
}

template <class T, class Owner> CComPtr<T> Option(const CComPtr<Owner>& owner, const wchar_t* key)
{
    CComPtr<IKMTranscoderOptions> options;
    CComVariant value;
    CComPtr<T> option;
    Check(owner->GetOptions(&options), "no options");
    options->GetOption(CComBSTR(key), &value);
    Check(CComUtils::CopyVariantToComPointer(&value, &option), "no such option");
    return option;
}

template <class Side> HRESULT SetPath(const Transcoder& transcoder, const char* path)
{
    CComVariant value;
    CComPtr<IKMTranscoderConfiguratorFolderPath> folder;
    CComQIPtr<Side>(transcoder.p)->GetConfigurator(CComBSTR(KMT_CONFIGURATOR_FOLDERPATH), &value);
    Check(CComUtils::CopyVariantToComPointer(&value, &folder), "the transcoder takes no path");
    return folder->SetFolderPath(CComBSTR(WideFromUtf8(std::filesystem::absolute(path).native())));
}

Transcoder Open(const wchar_t* kind, const char* disc)
{
    CComPtr<IKMTranscoderManager> manager;
    Transcoder transcoder;
    Check(manager.CoCreateInstance(CLSID_KMTranscoderManager), "the engine can't be loaded");
    Check(manager->CreateTranscoder(CComBSTR(kind), &transcoder), "the engine has no such transcoder");
    Check(SetPath<IKMTranscoderSource>(transcoder, disc), "no such disc, or an encrypted one");
    return transcoder;
}

void Run(const Transcoder& transcoder)
{
    CComPtr<IKMTranscoderProgress> progress, job;
    TranscoderJobState state = TranscoderJobState_Pending;
    KMT_Error code = KMT_Error_NoError;
    Check(transcoder->StartTranscoder(), "the job can't be started");
    transcoder->GetProgress(&progress);
    progress->GetChild(0, &job);
    while (SUCCEEDED(job->GetJobState(&state)) && state < TranscoderJobState_Finished)
        Sleep(20);
    Option<IKMTranscoderProgressOptionErrorReport>(job, KMT_OPTION_ERROR_REPORT)->GetErrorCode(&code);
    Check(state == TranscoderJobState_Finished ? S_OK : E_FAIL, "the job failed with code " + std::to_string(code));
}

void Shrink(const char* disc, const char* folder, LONGLONG bytes, const std::string& mode)
{
    const Transcoder transcoder = Open(KMT_TRANSCODERID_DVDTODVD, disc);
    const auto option = Option<IKMTranscoderOptionGenericProfile>(transcoder, KMT_OPTION_GENERICPROFILE);
    CComPtr<IKMTranscoderProfileGeneric> profile;
    CComPtr<IKMProfilePropertyContainer> general;
    Check(option->GetProfile(&profile), "no profile");
    Check(profile->GetGeneralProperties(&general), "no settings");
    Check(general->SetValue(CComBSTR(KMTGeneralProperty::TargetSize), CComVariant(bytes)), "not a possible size");
    Check(general->SetValue(CComBSTR(KMTGeneralProperty::KeepMenus), CComVariant(1)), "menus can't be kept");
    Check(
        general->SetValue(CComBSTR(KMTGeneralProperty::AecMode), CComVariant(WideFromUtf8("AecMode." + mode).c_str())),
        "no such mode");
    Check(option->SetProfile(profile), "the disc refuses the settings"); // only now they reach it
    Check(SetPath<IKMTranscoderTarget>(transcoder, folder), "not a possible folder");
    Run(transcoder);
}

void Analyse(const char* disc, KMT_AnalysisMode mode)
{
    const Transcoder transcoder = Open(KMT_TRANSCODERID_DVDANALYSIS, disc);
    Option<IKMTranscoderOptionDvdAnalysisMode>(transcoder, KMT_OPTION_DVDANALYSISMODE)->SetAnalysisMode(mode);
    Run(transcoder);
    CComPtr<IStream> state;
    Check(CreateStreamOnHGlobal(nullptr, TRUE, &state), "no memory");
    Check(Option<IKMTranscoderOptionSerialization>(transcoder, KMT_OPTION_SERIALIZATION)
              ->Serialize(state, KMT_SerializationType_Xml),
          "the results can't be saved");
    state->Seek({}, STREAM_SEEK_SET, nullptr);
    char text[4096];
    for (ULONG size = 0; SUCCEEDED(state->Read(text, sizeof(text), &size)) && size > 0;)
        std::fwrite(text, 1, size, stdout);
    std::puts("");
}
} // namespace

int main(int count, char** arguments)
try
{
    const std::string_view mode = count == 3 ? arguments[2] : "";
    if (mode == "fast" || mode == "full")
        Analyse(arguments[1], mode == "fast" ? KMT_AnalysisMode_Fast : KMT_AnalysisMode_Full);
    else if (count == 4 || count == 5)
        Shrink(arguments[1], arguments[2], std::stoll(arguments[3]), count == 5 ? arguments[4] : "Sharp");
    else
        throw std::runtime_error("usage: ShrinkDvd DISC FOLDER BYTES [MODE], or ShrinkDvd DISC fast|full");
}
catch (const std::exception& error)
{
    std::fprintf(stderr, "%s\n", error.what());
    return 1;
}
