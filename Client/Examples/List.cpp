// List FOLDER FILE…: converts the files to MP3 at 128 kbit/s, and goes on after a target that can't be written.
#include "../Failure.h"

#include <KMTProfiles.h>
#include <KMTTranscoders.h>
#include <comutils.h>

#include <cstdio>
#include <filesystem>
#include <span>

namespace
{
CComBSTR FullPath(const char* path)
{
    return CComBSTR(WideFromUtf8(std::filesystem::absolute(path).native()));
}

template <class T> CComPtr<T> GetOption(IKMTranscoderOptions* options, const wchar_t* key)
{
    CComVariant value;
    CComPtr<T> option;
    options->GetOption(CComBSTR(key), &value);
    Check(CComUtils::CopyVariantToComPointer(&value, &option), std::wstring(L"no option ") + key);
    return option;
}

CComPtr<IKMTranscoderProfile> MakeMp3Profile()
{
    CComPtr<IKMTranscoderProfileFactory> factory;
    CComPtr<IKMTranscoderProfile> profile;
    Check(factory.CoCreateInstance(CLSID_KMTranscoderProfileFactory), L"the engine makes no profiles");
    Check(factory->CreateProfile(CComBSTR(KMT_PROFILETYPE_AUDIO_MP3), nullptr, &profile), L"the engine has no MP3");
    Check(CComQIPtr<IKMTranscoderProfileMP3>(profile)->SetBitrate(128000), L"not a possible bitrate");
    return profile;
}

// The list is the root of its items, and is its own configurator for files.
void AddItem(IKMTranscoder* list, LONG index, const char* path, IKMTranscoderProfile* profile)
{
    const CComQIPtr<IKMTranscoderItemConfigurator> root(list);
    const std::wstring refusal = WideFromUtf8(path) + L" can't become an MP3 file";
    CComBSTR name;
    CComPtr<IKMTranscoderItemConfigurator> item;
    CComPtr<IKMTranscoderOptions> options;
    Check(CComQIPtr<IKMTranscoderConfiguratorSourceFilesList>(list)->AddFile(-1, FullPath(path)), refusal);
    Check(root->GetChildName(index, &name), refusal);
    Check(root->GetChild(name, &item), refusal);
    Check(item->GetItemOptions(&options), refusal);
    Check(GetOption<IKMTranscoderOptionSetEncoderProfile>(options, KMT_OPTION_SETENCODERPROFILE)->SetProfile(profile),
          refusal);
}

// True when all have finished.
bool Convert(const char* target, std::span<char*> sources)
{
    CComPtr<IKMTranscoderManager> manager;
    CComPtr<IKMTranscoder> list;
    Check(manager.CoCreateInstance(CLSID_KMTranscoderManager), L"the engine can't be loaded");
    Check(manager->CreateTranscoder(CComBSTR(KMT_TRANSCODERID_LIST), &list), L"the engine has no lists");

    CComVariant value;
    CComPtr<IKMTranscoderConfiguratorFolderPath> folder;
    CComQIPtr<IKMTranscoderTarget>(list)->GetConfigurator(CComBSTR(KMT_CONFIGURATOR_FOLDERPATH), &value);
    Check(CComUtils::CopyVariantToComPointer(&value, &folder), L"the engine takes no folder");
    Check(folder->SetFolderPath(FullPath(target)), L"no such folder");

    CComPtr<IKMTranscoderOptions> options;
    Check(list->GetOptions(&options), L"the list has no options");
    GetOption<IKMTranscoderOptionActionOnError>(options, KMT_OPTION_ACTIONONERROR)
        ->SetAction(KMT_Error_NotValidTarget, KMT_Action_Skip);
    const CComPtr<IKMTranscoderProfile> profile = MakeMp3Profile();
    for (LONG i = 0; const char* source : sources)
        AddItem(list, i++, source, profile);

    CComPtr<IKMTranscoderProgress> progress;
    Check(list->StartTranscoder(), L"the list can't be started");
    Check(list->GetProgress(&progress), L"the engine tells no progress");
    bool allFinished = true;
    for (LONG i = 0; const char* source : sources)
    {
        CComPtr<IKMTranscoderProgress> job;
        TranscoderJobState state = TranscoderJobState_Pending;
        Check(progress->GetChild(i++, &job), L"the engine tells no progress");
        while (SUCCEEDED(job->GetJobState(&state)) && state < TranscoderJobState_Finished)
            Sleep(20);
        if (state != TranscoderJobState_Finished)
            std::fprintf(stderr, "%s was not converted\n", source);
        allFinished &= state == TranscoderJobState_Finished;
    }
    return allFinished;
}
} // namespace

int main(int count, char** arguments)
try
{
    if (count < 3 || !*arguments[1])
        throw Failure{L"usage: List FOLDER FILE..."};
    CoInitializeEx(nullptr, COINIT_MULTITHREADED);
    return Convert(arguments[1], {arguments + 2, arguments + count}) ? 0 : 1;
}
catch (const Failure& failure)
{
    std::fprintf(stderr, "%s\n", Utf8FromWide(failure.text).c_str());
    return 1;
}
