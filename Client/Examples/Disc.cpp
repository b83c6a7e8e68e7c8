// Disc dvd|bluray PATH [TITLE FOLDER [CHAPTER SOUND]]: lists the titles of a drive, disc folder or image, or converts
// one of them to an MP4 file in the folder. Of a DVD's title it can take one chapter with one language, that of a sound
// track. All are counted from 1. Of a title with angles it takes the first.
#include "../Steps.h"

#include <KMTItems.h>
#include <KMTProfileProperties.h>
#include <KMTProfiles.h>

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

// Chapters begin as used, streams don't: then a job takes the first of each kind.
void TakeOnly(const Item& title, const wchar_t* type, int number)
{
    int count = 0;
    for (LONG i = 0; const Item child = Child(title, i); ++i)
    {
        if (GetType(child) == type)
            Use(child, ++count == number);
    }
    Check(number >= 1 && number <= count ? S_OK : E_INVALIDARG, L"the title has no such chapter or sound track");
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
    for (const Item& item : {title, Playable(title)})
        Use(item, true);
    if (count == 7)
    {
        TakeOnly(Playable(title), KMT_DVDITEM_METADATA_TYPE_CHAPTER, std::atoi(arguments[5]));
        TakeOnly(Playable(title), KMT_DVDITEM_METADATA_TYPE_STREAMAUDIO, std::atoi(arguments[6]));
    }
    KeepPictures(Playable(title));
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
