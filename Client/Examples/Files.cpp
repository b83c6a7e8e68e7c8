// Files FOLDER ALBUM FILE...: makes an MP3 file of each file, tagged as a track of that album, and follows the events.
// It needs nothing but the installed headers: copy it to begin a program of your own.
#include <KMTProfileProperties.h>
#include <KMTProfiles.h>
#include <KMTTranscoders.h>
#include <UnfinishedFiles.h>
#include <comutils.h>

#include <cstdio>
#include <filesystem>
#include <semaphore>

namespace
{
// Turns a failed call into an exception that main reports. Success codes other than S_OK, such as
// S_FALSE, pass.
void Check(HRESULT hr, const char* text)
{
    if (FAILED(hr))
        throw std::runtime_error(text);
}

// Completes a relative name with the current directory. The file needn't exist for that, so a
// missing one shows only when it is opened or added.
CComBSTR FullPath(const char* name)
{
    return CComBSTR(WideFromUtf8(std::filesystem::absolute(name).native()));
}

// Options and configurators are asked for by key, and come in a VARIANT.
template <class T, class Owner> CComPtr<T> Get(Owner* owner, HRESULT (Owner::*get)(BSTR, VARIANT*), const wchar_t* key)
{
    // T is named by the caller, while Owner is deduced from the pointer, which is why callers pass
    // options.p or target.p: deduction doesn't look through a CComPtr. The result of the call
    // itself isn't looked at; the Check below decides by whether the variant yields the interface.
    CComVariant value;
    CComPtr<T> object;
    (owner->*get)(CComBSTR(key), &value);
    Check(CComUtils::CopyVariantToComPointer(&value, &object), "the engine lacks an option");
    return object;
}

// Carries the end of the work from a thread of the engine to main, which waits on the semaphore.
// The multithreaded model makes the reference count atomic, as both sides may hold the object.
class Events : public CComObjectRootEx<CComMultiThreadModel>, public IKMCFEventHandler
{
public:
    BEGIN_COM_MAP(Events)
    COM_INTERFACE_ENTRY(IKMCFEventHandler)
    END_COM_MAP()

    HRESULT OnEvent(IKMCFEvent* event) override // on a thread of the engine
    {
        CComBSTR name;
        CComQIPtr<IKMCFNamedEvent>(event)->GetName(&name);
        if (name == KMT_EVENT_ITEM_COMPLETED)
            std::puts("a job has ended");
        // Only the event for the whole transcoder wakes main; the end of a single job just prints
        // a line.
        if (name == KMT_EVENT_COMPLETED)
            completed.release();
        return S_OK;
    }

    // Starts at 0, so that acquire blocks until the release. A release that comes before acquire
    // is kept, so even a very short conversion can't be missed.
    std::binary_semaphore completed{0};
};

// Gives the first sample rate that isn't 0 among the streams of the file, or 0 when none tells
// one. A file that can't be read throws.
LONG ReadSampleRate(const CComBSTR& path)
{
    CComPtr<IStream> stream;
    CComPtr<IKMDSObjectMetaDataFactory> factory;
    CComPtr<IKMDSObjectMetaData> data;
    CComPtr<IKMDSMetaDataExtractor> extractor;
    Check(SHCreateStreamOnFileW(path, STGM_READ, &stream), "a file can't be read");
    Check(factory.CoCreateInstance(CLSID_KMDSObjectMetaDataFactory), "the engine reads no metadata");
    Check(factory->CreateObjectMetaData(&data), "the engine reads no metadata");
    Check(extractor.CoCreateInstance(CLSID_KMDSMetaDataExtractor), "the engine reads no metadata");
    Check(extractor->Extract(nullptr, stream, data), "a file can't be read");
    LONG rate = 0;
    CComPtr<IKMCFPropertyHolder> facts;
    // Asks stream after stream, since the first may be a picture without a sample rate. It stops
    // at the first rate found or at the first index that has no stream.
    for (LONG i = 0; !rate && SUCCEEDED(data->GetStreamMetaData(i, &facts)); ++i)
        CComQIPtr<IKMCFTypedContainer>(facts)->GetLong(CComBSTR(L"KMDS.MetaData.SampleRate"), &rate);
    return rate;
}

// Sets up one added file: finds its item by index, gives it an MP3 profile that keeps the source's
// sample rate where possible, then writes album and track number into its tags. It must run before
// the start, and index must be the file's place among the items.
void Configure(IKMTranscoderItemConfigurator* root, LONG index, const char* album, LONG sampleRate)
{
    CComBSTR name;
    CComPtr<IKMTranscoderItemConfigurator> item;
    CComPtr<IKMTranscoderOptions> options;
    Check(root->GetChildName(index, &name), "no such item");
    Check(root->GetChild(name, &item), "no such item");
    Check(item->GetItemOptions(&options), "the item has no options");
    const auto option = &IKMTranscoderOptions::GetOption;

    CComPtr<IKMProfileFactoryGeneric> factory;
    CComPtr<IKMTranscoderProfileGeneric> profile;
    Check(factory.CoCreateInstance(CLSID_KMProfileFactoryGeneric), "the engine makes no profiles");
    Check(factory->CreateProfile(CComBSTR(KMT_PROFILETYPE_AUDIO_MP3), &profile), "the engine has no MP3");
    // A new profile resamples to 48000 Hz. Rates that MP3 lacks are refused, and low ones would cost bitrate.
    CComPtr<IKMProfilePropertyContainer> sound;
    Check(profile->GetAudioStreamProperties(0, &sound), "the engine has no MP3");
    // 44100 is put into the profile, while 22050, or the 0 of an unknown rate, leaves it at 48000.
    // The result isn't checked, so a rate that is refused, such as 96000, doesn't end the program.
    if (sampleRate >= 32000)
        sound->SetValue(CComBSTR(KMTAudioProperty::SampleRate), CComVariant(sampleRate));
    Check(Get<IKMTranscoderOptionGenericProfile>(options.p, option, KMT_OPTION_GENERICPROFILE)->SetProfile(profile),
          "a file has no sound");

    // The tags are read as a collection, extended, and handed back as a view. Without SetMetaData
    // at the end the item would not be given the additions.
    const auto edit = Get<IKMTranscoderOptionEditMetaData>(options.p, option, KMT_OPTION_EDITMETADATA);
    CComPtr<IKMCFPropertyCollection> tags;
    CComPtr<IKMCFPropertyView> view;
    Check(edit->GetMetaData(&tags), "the tags can't be read");
    Check(tags->Add(CComBSTR(KMT_METADATA_ALBUM), CComVariant(WideFromUtf8(album).c_str())), "no such tag");
    // Items count from 0 and tracks from 1, so the first file on the command line becomes track 1.
    Check(tags->Add(CComBSTR(KMT_METADATA_TRACKNUMBER), CComVariant(index + 1)), "no such tag");
    Check(tags->GetView(&view), "the tags can't be read");
    Check(edit->SetMetaData(view), "the tags can't be set");
}
} // namespace

int main(int count, char** arguments)
try
{
    CleanUpOnSignals();
    // The program's name, the folder, the album and at least one file make four.
    Check(count > 3 ? S_OK : E_INVALIDARG, "usage: Files FOLDER ALBUM FILE...");
    CoInitializeEx(nullptr, COINIT_MULTITHREADED);
    CComPtr<IKMTranscoderManager> manager;
    CComPtr<IKMTranscoder> transcoder;
    CComPtr<IKMTranscoderSource> source;
    CComPtr<IKMTranscoderTarget> target;
    Check(manager.CoCreateInstance(CLSID_KMTranscoderManager), "the engine can't be loaded");
    Check(manager->CreateTranscoder(CComBSTR(KMT_TRANSCODERID_FILE), &transcoder), "the engine converts no files");
    Check(transcoder->GetSource(&source), "the engine takes no sources");
    Check(transcoder->GetTarget(&target), "the engine takes no target");

    const auto folder = Get<IKMTranscoderConfiguratorFolderPath>(target.p, &IKMTranscoderTarget::GetConfigurator,
                                                                 KMT_CONFIGURATOR_FOLDERPATH);
    const auto files = Get<IKMTranscoderConfiguratorSourceFilesList>(source.p, &IKMTranscoderSource::GetConfigurator,
                                                                     KMT_CONFIGURATOR_SOURCE_FILESLIST);
    Check(folder->SetFolderPath(FullPath(arguments[1])), "not a possible folder");
    // The files begin at arguments[3]: a count of 5 means two files, arguments[3] and
    // arguments[4]. AddFile appends with -1, and any failure throws, so the file just added has
    // index i when Configure asks for it.
    for (LONG i = 0; i < count - 3; ++i)
    {
        CComPtr<IKMTranscoderItemConfigurator> root;
        Check(files->AddFile(-1, FullPath(arguments[i + 3])), "a file can't be read");
        Check(transcoder->GetItemConfigurator(&root), "the engine lists no items");
        Configure(root, i, arguments[2], ReadSampleRate(FullPath(arguments[i + 3])));
    }

    CComPtr<CComObject<Events>> events;
    CComPtr<IKMCFEventSubscription> subscription;
    Check(CComUtils::CreateComObject<Events>(&events), "no memory");
    // Must come before the start: if the work ended before the subscription, the event would be
    // missed and acquire would wait forever.
    Check(transcoder->Subscribe(events, nullptr, &subscription), "the engine tells no events");
    Check(transcoder->StartTranscoder(), "the conversion can't be started");
    events->completed.acquire();
    // By now all work has ended, so no event is needed any more.
    subscription->Unsubscribe();

    // Events tell that something has ended; the progress tree tells how.
    CComPtr<IKMTranscoderProgress> progress;
    // Begins as pending, so if GetJobState fails and writes nothing, this counts as a failure and
    // not as finished.
    TranscoderJobState state = TranscoderJobState_Pending;
    Check(transcoder->GetProgress(&progress), "the engine tells no progress");
    progress->GetJobState(&state);
    Check(state == TranscoderJobState_Finished ? S_OK : E_FAIL, "a file can't be converted");
}
catch (const std::exception& failure)
{
    std::fprintf(stderr, "%s\n", failure.what());
    return 1;
}
