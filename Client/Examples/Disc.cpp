// Disc dvd|bluray PATH [TITLE FOLDER]: lists the titles of a drive, disc folder or image, or converts one of them,
// counted from 1, to an MP4 file in the folder. Of a title with angles it takes the first.
#include <KMTProfileProperties.h>
#include <KMTProfiles.h>
#include <KMTTranscoders.h>
#include <comutils.h>

#include <cstdio>
#include <cstdlib>
#include <filesystem>

namespace
{
using Item = CComPtr<IKMTranscoderItemConfigurator>;

void Check(HRESULT hr, const char* what)
{
    if (SUCCEEDED(hr))
        return;
    std::fprintf(stderr, "%s (0x%08X)\n", what, hr);
    std::exit(1);
}

template <class T> CComPtr<T> Option(const Item& item, const wchar_t* key)
{
    CComPtr<IKMTranscoderOptions> options;
    CComVariant value;
    CComPtr<T> option;
    if (SUCCEEDED(item->GetItemOptions(&options)) && SUCCEEDED(options->GetOption(CComBSTR(key), &value)))
        CComUtils::CopyVariantToComPointer(&value, &option);
    return option;
}

template <class Side> HRESULT SetPath(const CComPtr<Side>& side, const char* path)
{
    CComVariant value;
    CComPtr<IKMTranscoderConfiguratorFolderPath> folder;
    side->GetConfigurator(CComBSTR(KMT_CONFIGURATOR_FOLDERPATH), &value);
    Check(CComUtils::CopyVariantToComPointer(&value, &folder), "the transcoder takes no path");
    return folder->SetFolderPath(CComBSTR(WideFromUtf8(std::filesystem::absolute(path).native())));
}

// Null behind the last.
Item Child(const Item& item, LONG index)
{
    CComBSTR name;
    Item child;
    if (SUCCEEDED(item->GetChildName(index, &name)))
        item->GetChild(name, &child);
    return child;
}

// A title with angles has no profile: its angles have.
Item Playable(const Item& title)
{
    return Option<IKMTranscoderOptionGenericProfile>(title, KMT_OPTION_GENERICPROFILE) ? title : Child(title, 0);
}

// A new profile has a size and rate of its own; 0 takes the disc's.
void KeepPictures(const Item& item)
{
    CComPtr<IKMTranscoderProfileGeneric> profile;
    CComPtr<IKMProfilePropertyContainer> video;
    Check(Option<IKMTranscoderOptionGenericProfile>(item, KMT_OPTION_GENERICPROFILE)->GetProfile(&profile),
          "no profile");
    Check(profile->GetVideoStreamProperties(0, &video), "no video settings");
    for (const wchar_t* const name : {KMTVideoProperty::Width, KMTVideoProperty::Height, KMTVideoProperty::FrameRate})
        Check(video->SetValue(CComBSTR(name), CComVariant(0)), "a setting was refused");
}
} // namespace

int main(int count, char** arguments)
{
    Check(count == 3 || count == 5 ? S_OK : E_INVALIDARG, "usage: Disc dvd|bluray PATH [TITLE FOLDER]");
    const bool isDvd = arguments[1] == std::string_view("dvd");
    CComPtr<IKMTranscoderManager> manager;
    CComPtr<IKMTranscoder> transcoder;
    CComPtr<IKMTranscoderSource> source;
    Item root;
    Check(manager.CoCreateInstance(CLSID_KMTranscoderManager), "the engine can't be loaded");
    Check(manager->CreateTranscoder(CComBSTR(isDvd ? KMT_TRANSCODERID_DVDTOFILE : KMT_TRANSCODERID_BDTOFILE),
                                    &transcoder),
          "the engine reads no such discs");
    transcoder->GetSource(&source);
    Check(SetPath(source, arguments[2]), "no such disc, or an encrypted one");
    Check(transcoder->GetItemConfigurator(&root), "the disc has no titles");

    if (count == 3)
    {
        for (LONG i = 0; const Item title = Child(root, i); ++i)
        {
            CComPtr<IKMCFPropertyView> values;
            CComVariant milliseconds;
            Playable(title)->GetItemMetaData(&values);
            values->Read(CComBSTR(isDvd ? KMT_DVDITEM_METADATA_DURATION : KMT_BDITEM_METADATA_DURATION), &milliseconds);
            std::printf("%d: %.2f s\n", i + 1, milliseconds.ulVal / 1000.0);
        }
        return 0;
    }

    const Item title = Child(root, std::atoi(arguments[3]) - 1);
    Check(title ? S_OK : E_INVALIDARG, "no such title");
    for (const Item& item : {title, Playable(title)})
        Option<IKMTranscoderOptionUseItem>(item, KMT_OPTION_USEITEM)->SetUseItem(1);
    KeepPictures(Playable(title));
    CComPtr<IKMTranscoderTarget> target;
    transcoder->GetTarget(&target);
    Check(SetPath(target, arguments[4]), "not a possible folder");

    CComPtr<IKMTranscoderProgress> progress, job;
    TranscoderJobState state = TranscoderJobState_Pending;
    Check(transcoder->StartTranscoder(), "the conversion can't be started");
    transcoder->GetProgress(&progress);
    progress->GetChild(0, &job);
    while (SUCCEEDED(job->GetJobState(&state)) && state < TranscoderJobState_Finished)
        Sleep(20);
    transcoder->CancelTranscoder(); // waits until a failed job has removed its target
    Check(state == TranscoderJobState_Finished ? S_OK : E_FAIL, "the conversion failed");
}
