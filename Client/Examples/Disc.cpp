// Disc dvd|bluray PATH [TITLE FOLDER [CHAPTER SOUND]]: lists the titles of a drive, disc folder or image, or converts
// one of them to an MP4 file in the folder. Of a DVD's title it can take one chapter with one language, that of a sound
// track. All are counted from 1. Of a title with angles it takes the first.
#include "../Steps.h"

#include <KMTItems.h>
#include <KMTProfileProperties.h>
#include <KMTProfiles.h>
#include <UnfinishedFiles.h>

#include <cstdio>
#include <cstdlib>
#include <string_view>

namespace
{
// A title with angles has no profile: its angles have.
Item Playable(const Item& title)
{
    return HasOption(title, KMT_OPTION_GENERICPROFILE) ? title : Child(title, 0);
}

void Use(const Item& item, bool isUsed)
{
    Option<IKMTranscoderOptionUseItem>(item, KMT_OPTION_USEITEM)->SetUseItem(isUsed);
}

std::wstring GetType(const Item& item)
{
    CComPtr<IKMCFPropertyView> values;
    CComVariant type;
    if (SUCCEEDED(item->GetItemMetaData(&values)))
        values->Read(CComBSTR(KMT_DVDITEM_METADATA_TYPE), &type);
    return type.vt == VT_BSTR ? type.bstrVal : L"";
}

// Uses one child of a type and leaves out the others; counts from 1.
Item TakeOne(const Item& parent, const wchar_t* type, int number)
{
    Item taken;
    for (LONG i = 0, count = 0; const Item child = Child(parent, i); ++i)
    {
        if (GetType(child) != type)
            continue;
        Use(child, ++count == number);
        if (count == number)
            taken = child;
    }
    Check(taken ? S_OK : E_INVALIDARG, L"the title has no such chapter or sound track");
    return taken;
}

// The chapter becomes a job of its own, with streams of its own.
Item TakeChapter(const Item& title, int chapter, int sound)
{
    Option<IKMTranscoderOptionSpliteByChapter>(title, KMT_OPTION_SPLITEBYCHAPTER)->SetSplitByChapter(1);
    const Item item = TakeOne(title, KMT_DVDITEM_METADATA_TYPE_CHAPTER, chapter);
    TakeOne(item, KMT_DVDITEM_METADATA_TYPE_STREAMVIDEO, 1);
    TakeOne(item, KMT_DVDITEM_METADATA_TYPE_STREAMAUDIO, sound);
    return item;
}

// A new profile has a size and rate of its own; 0 takes the disc's.
void KeepPictures(const Item& item)
{
    CComPtr<IKMTranscoderProfileGeneric> profile;
    CComPtr<IKMProfilePropertyContainer> video;
    Check(Option<IKMTranscoderOptionGenericProfile>(item, KMT_OPTION_GENERICPROFILE)->GetProfile(&profile),
          L"no profile");
    Check(profile->GetVideoStreamProperties(0, &video), L"no video settings");
    for (const wchar_t* const name : {KMTVideoProperty::Width, KMTVideoProperty::Height, KMTVideoProperty::FrameRate})
        Check(video->SetValue(CComBSTR(name), CComVariant(0)), L"a setting was refused");
}
} // namespace

int main(int count, char** arguments)
try
{
    CleanUpOnSignals();
    Check(count == 3 || count == 5 || count == 7 ? S_OK : E_INVALIDARG,
          L"usage: Disc dvd|bluray PATH [TITLE FOLDER [CHAPTER SOUND]]");
    const bool isDvd = arguments[1] == std::string_view("dvd");
    const auto transcoder = CreateTranscoder(isDvd ? KMT_TRANSCODERID_DVDTOFILE : KMT_TRANSCODERID_BDTOFILE);
    Check(OpenDisc(transcoder, arguments[2]), L"no such disc, or an encrypted one");
    const Item root = RootItem(transcoder);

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
    Check(title ? S_OK : E_INVALIDARG, L"no such title");
    Item item = Playable(title);
    Use(title, true);
    Use(item, true);
    if (count == 7)
        item = TakeChapter(item, std::atoi(arguments[5]), std::atoi(arguments[6]));
    KeepPictures(item);
    SetTargetFolder(transcoder, arguments[4]);

    Check(transcoder->StartTranscoder(), L"the conversion can't be started");
    const bool isFinished = Finishes(GetJob(transcoder, 0));
    transcoder->CancelTranscoder(); // waits until a failed job has removed its target
    Check(isFinished ? S_OK : E_FAIL, L"the conversion failed");
}
catch (const std::exception& failure)
{
    return Report(failure);
}
