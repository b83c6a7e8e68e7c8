// List FOLDER FILE…: converts the files to MP3 at 128 kbit/s, and goes on after a target that can't be written.
#include "../Steps.h"

#include <KMTProfiles.h>

#include <cstdio>
#include <span>

namespace
{
CComPtr<IKMTranscoderProfile> MakeMp3Profile()
{
    CComPtr<IKMTranscoderProfileFactory> factory;
    CComPtr<IKMTranscoderProfile> profile;
    Check(factory.CoCreateInstance(CLSID_KMTranscoderProfileFactory), L"the engine makes no profiles");
    Check(factory->CreateProfile(CComBSTR(KMT_PROFILETYPE_AUDIO_MP3), nullptr, &profile), L"the engine has no MP3");
    Check(CComQIPtr<IKMTranscoderProfileMP3>(profile)->SetBitrate(128000), L"not a possible bitrate");
    return profile;
}

void AddItem(IKMTranscoder* list, LONG index, const char* path, IKMTranscoderProfile* profile)
{
    const std::wstring refusal = WideFromUtf8(path) + L" can't become an MP3 file";
    Check(AddFile(list, FullPath(path)), refusal);
    const Item item = Child(RootItem(list), index);
    Check(Option<IKMTranscoderOptionSetEncoderProfile>(item, KMT_OPTION_SETENCODERPROFILE)->SetProfile(profile),
          refusal);
}

// True when all have finished.
bool Convert(const char* target, std::span<char*> sources)
{
    const auto list = CreateTranscoder(KMT_TRANSCODERID_LIST);
    SetTargetFolder(list, target);
    Option<IKMTranscoderOptionActionOnError>(list, KMT_OPTION_ACTIONONERROR)
        ->SetAction(KMT_Error_NotValidTarget, KMT_Action_Skip);
    const CComPtr<IKMTranscoderProfile> profile = MakeMp3Profile();
    for (LONG i = 0; const char* source : sources)
        AddItem(list, i++, source, profile);

    Check(list->StartTranscoder(), L"the list can't be started");
    bool allFinished = true;
    for (LONG i = 0; const char* source : sources)
    {
        if (Finishes(GetJob(list, i++)))
            continue;
        std::fprintf(stderr, "%s was not converted\n", source);
        allFinished = false;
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
catch (const std::exception& failure)
{
    return Report(failure);
}
