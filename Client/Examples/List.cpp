// List FOLDER FILE…: converts the files to MP3 at 128 kbit/s, and goes on after a failure.
#include "../Steps.h"

#include <KMTProfiles.h>
#include <atlcom.h>

#include <cstdio>
#include <span>

namespace
{
// The list asks after each failure, on a thread of its own.
class GoOn : public CComObjectRootEx<CComMultiThreadModel>, public IKMTCallbackGeneralError
{
public:
    BEGIN_COM_MAP(GoOn)
    COM_INTERFACE_ENTRY(IKMTCallbackGeneralError)
    END_COM_MAP()

    HRESULT OnGeneralError(KMT_Error code, LONG* pAction) override
    {
        std::fprintf(stderr, "error %d, going on\n", code);
        *pAction = KMT_Action_Skip;
        return S_OK;
    }
};

void Register(IKMTranscoder* list)
{
    CComPtr<GoOn> callback;
    LONG cookie = 0;
    Check(CComUtils::CreateComObject<GoOn>(&callback), L"there is not enough memory");
    Check(Option<IKMTranscoderOptionCallbackRegistry>(CComPtr<IKMTranscoder>(list), KMT_OPTION_CALLBACKREGISTRY)
              ->Register(CComVariant(callback->GetUnknown()), &cookie),
          L"the list takes no callbacks");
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
    Register(list);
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
