// List FOLDER FILE…: converts the files to MP3 at 128 kbit/s, and goes on after a failure.
#include "../Steps.h"

#include <KMTProfiles.h>
#include <UnfinishedFiles.h>
#include <atlcom.h>

#include <cstdio>
#include <span>
#include <vector>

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
        // The answer goes back through pAction: Skip gives up the failed item and lets the list go
        // on with the next. The return value only says that the callback itself worked.
        std::fprintf(stderr, "error %d, going on\n", code);
        *pAction = KMT_Action_Skip;
        return S_OK;
    }
};

// Must be called before the start, so that the first failure already finds the callback. The
// cookie isn't kept, so the callback is never taken out again by this program.
void Register(IKMTranscoder* list)
{
    CComPtr<GoOn> callback;
    LONG cookie = 0;
    Check(CComUtils::CreateComObject<GoOn>(&callback), L"there is not enough memory");
    Check(Option<IKMTranscoderOptionCallbackRegistry>(CComPtr<IKMTranscoder>(list), KMT_OPTION_CALLBACKREGISTRY)
              ->Register(CComVariant(callback->GetUnknown()), &cookie),
          L"the list takes no callbacks");
}

// Makes the one profile that Convert passes to all items. The bitrate is in bits per second and is
// set through the interface of the MP3 profile, not the general one.
CComPtr<IKMTranscoderProfile> MakeMp3Profile()
{
    CComPtr<IKMTranscoderProfileFactory> factory;
    CComPtr<IKMTranscoderProfile> profile;
    Check(factory.CoCreateInstance(CLSID_KMTranscoderProfileFactory), L"the engine makes no profiles");
    Check(factory->CreateProfile(CComBSTR(KMT_PROFILETYPE_AUDIO_MP3), nullptr, &profile), L"the engine has no MP3");
    Check(CComQIPtr<IKMTranscoderProfileMP3>(profile)->SetBitrate(128000), L"not a possible bitrate");
    return profile;
}

// False for a file that can't be read or has no sound: the list is as before.
bool AddItem(IKMTranscoder* list, LONG index, const char* path, IKMTranscoderProfile* profile)
{
    const auto files = Source<IKMTranscoderConfiguratorSourceFilesList>(list, KMT_CONFIGURATOR_SOURCE_FILESLIST);
    if (FAILED(files->AddFile(-1, FullPath(path))))
        return false;
    // The file was appended, so index must be the number of items before the call; otherwise the
    // profile would go to another file.
    const Item item = Child(RootItem(list), index);
    const auto option = Option<IKMTranscoderOptionSetEncoderProfile>(item, KMT_OPTION_SETENCODERPROFILE);
    if (SUCCEEDED(option->SetProfile(profile)))
        return true;
    // A file can be accepted as a source and still refuse the profile. Taking it out keeps the
    // numbering free of gaps: if the second of three files is refused, the third gets index 1.
    files->RemoveFile(index);
    return false;
}

// True when all have finished.
bool Convert(const char* target, std::span<char*> sources)
{
    const auto list = CreateTranscoder(KMT_TRANSCODERID_LIST);
    SetTargetFolder(list, target);
    Register(list);
    const CComPtr<IKMTranscoderProfile> profile = MakeMp3Profile();
    // Holds only the files that the list has taken, so a place in it is also the index of the item
    // and of its job.
    std::vector<const char*> items;
    bool allFinished = true;
    const auto report = [&](const char* source) {
        Tell(WideFromUtf8(source) + L" was not converted");
        allFinished = false;
    };
    for (const char* source : sources)
    {
        if (AddItem(list, static_cast<LONG>(items.size()), source, profile))
            items.push_back(source);
        else
            report(source);
    }
    // There is nothing to start, and each file has already been reported by the loop above.
    if (items.empty())
        return false;

    Check(list->StartTranscoder(), L"the list can't be started");
    // Here i keeps step with items, so each job is matched with its own file. A failure is
    // reported and the loop goes on to the next.
    for (LONG i = 0; const char* source : items)
    {
        if (!Finishes(GetJob(list, i++)))
            report(source);
    }
    return allFinished;
}
} // namespace

int main(int count, char** arguments)
try
{
    CleanUpOnSignals();
    if (count < 3 || !*arguments[1])
        throw Failure{L"usage: List FOLDER FILE..."};
    CoInitializeEx(nullptr, COINIT_MULTITHREADED);
    // The files are the arguments from the third on. The exit status is 1 as soon as one of them
    // wasn't converted, even if the others were.
    return Convert(arguments[1], {arguments + 2, arguments + count}) ? 0 : 1;
}
catch (const std::exception& failure)
{
    return Report(failure);
}
