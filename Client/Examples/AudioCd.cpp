// AudioCd DISC FOLDER: rips all tracks of a drive or of a BIN/CUE image into FLAC files.
#include "../Failure.h"

#include <KMTProfiles.h>
#include <KMTTranscoders.h>
#include <comutils.h>

#include <cstdio>
#include <filesystem>

namespace
{
// Side: the transcoder's source or its target.
template <class Side> HRESULT SetFolder(IKMTranscoder* transcoder, const char* path)
{
    CComVariant value;
    CComPtr<IKMTranscoderConfiguratorFolderPath> folder;
    CComQIPtr<Side>(transcoder)->GetConfigurator(CComBSTR(KMT_CONFIGURATOR_FOLDERPATH), &value);
    Check(CComUtils::CopyVariantToComPointer(&value, &folder), L"the engine takes no folder");
    return folder->SetFolderPath(CComBSTR(WideFromUtf8(std::filesystem::absolute(path).native())));
}

void ChooseFlac(IKMTranscoderItemConfigurator* disc, LONG index)
{
    CComBSTR name;
    CComPtr<IKMTranscoderItemConfigurator> track;
    CComPtr<IKMTranscoderOptions> options;
    CComVariant value;
    CComPtr<IKMTranscoderOptionGenericProfile> option;
    Check(disc->GetChildName(index, &name), L"no such track");
    Check(disc->GetChild(name, &track), L"no such track");
    Check(track->GetItemOptions(&options), L"the track has no options");
    options->GetOption(CComBSTR(KMT_OPTION_GENERICPROFILE), &value);
    Check(CComUtils::CopyVariantToComPointer(&value, &option), L"the track has no profile");

    CComPtr<IKMProfileFactoryGeneric> factory;
    CComPtr<IKMTranscoderProfileGeneric> profile;
    Check(factory.CoCreateInstance(CLSID_KMProfileFactoryGeneric), L"the engine makes no profiles");
    Check(factory->CreateProfile(CComBSTR(KMT_PROFILETYPE_AUDIO_FLAC), &profile), L"the engine has no FLAC");
    Check(option->SetProfile(profile), L"the track can't become FLAC");
}

void Rip(const char* source, const char* target)
{
    CComPtr<IKMTranscoderManager> manager;
    CComPtr<IKMTranscoder> transcoder;
    Check(manager.CoCreateInstance(CLSID_KMTranscoderManager), L"the engine can't be loaded");
    Check(manager->CreateTranscoder(CComBSTR(KMT_TRANSCODERID_AUDIOCD), &transcoder), L"the engine reads no CDs");
    Check(SetFolder<IKMTranscoderSource>(transcoder, source), L"no audio CD that can be read");
    Check(SetFolder<IKMTranscoderTarget>(transcoder, target), L"not a possible folder");

    CComPtr<IKMTranscoderItemConfigurator> disc;
    LONG tracks = 0;
    Check(transcoder->GetItemConfigurator(&disc), L"the engine lists no tracks");
    Check(disc->GetChildCount(&tracks), L"the engine lists no tracks");
    for (LONG i = 0; i < tracks; ++i)
        ChooseFlac(disc, i);

    CComPtr<IKMTranscoderProgress> progress;
    Check(transcoder->StartTranscoder(), L"the rip can't be started");
    Check(transcoder->GetProgress(&progress), L"the engine tells no progress");
    for (LONG i = 0; i < tracks; ++i)
    {
        CComPtr<IKMTranscoderProgress> job;
        TranscoderJobState state = TranscoderJobState_Pending;
        Check(progress->GetChild(i, &job), L"the engine tells no progress");
        while (SUCCEEDED(job->GetJobState(&state)) && state < TranscoderJobState_Finished)
            Sleep(20);
        if (state != TranscoderJobState_Finished)
            throw Failure{L"track " + std::to_wstring(i + 1) + L" can't be read or written"};
    }
}
} // namespace

int main(int count, char** arguments)
try
{
    if (count != 3 || !*arguments[1] || !*arguments[2])
        throw Failure{L"usage: AudioCd DRIVE|IMAGE FOLDER"};
    CoInitializeEx(nullptr, COINIT_MULTITHREADED);
    Rip(arguments[1], arguments[2]);
}
catch (const Failure& failure)
{
    std::fprintf(stderr, "%s\n", Utf8FromWide(failure.text).c_str());
    return 1;
}
