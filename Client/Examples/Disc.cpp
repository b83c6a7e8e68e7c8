// Disc dvd|bluray PATH [TITLE FOLDER]: lists the titles of a drive, disc folder or image, or converts one of them,
// counted from 1, to an MP4 file in the folder. Of a title with angles it takes the first.
#include "../Steps.h"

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
    Check(count == 3 || count == 5 ? S_OK : E_INVALIDARG, L"usage: Disc dvd|bluray PATH [TITLE FOLDER]");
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
        Option<IKMTranscoderOptionUseItem>(item, KMT_OPTION_USEITEM)->SetUseItem(1);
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
