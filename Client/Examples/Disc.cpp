// Disc dvd|bluray PATH [TITLE FOLDER [CHAPTER SOUND [SUBTITLES]]]: lists the titles of a drive, disc folder or image,
// with the languages of their sound and subtitles, or converts one of them to an MP4 file in the folder. Chapters and
// tracks are counted from 1, as titles are; chapter 0 is the whole title. Only a DVD shows chapters and subtitles. Of a
// title with angles it takes the first.
#include "../FilmSettings.h"
#include "../Steps.h"

#include <KMTVideoDiscs.h>
#include <UnfinishedFiles.h>

#include <cstdio>
#include <cstdlib>
#include <string_view>

namespace
{
// What the items of both kinds of disc call the same.
struct Keys
{
    const wchar_t *transcoder, *type, *duration, *video, *audio, *audioLanguage;
};
constexpr Keys Dvd{KMT_TRANSCODERID_DVDTOFILE,
                   KMT_DVDITEM_METADATA_TYPE,
                   KMT_DVDITEM_METADATA_DURATION,
                   KMT_DVDITEM_METADATA_TYPE_STREAMVIDEO,
                   KMT_DVDITEM_METADATA_TYPE_STREAMAUDIO,
                   KMT_DVDITEM_METADATA_AUDIO_ISO639ALPHA2};
constexpr Keys BluRay{KMT_TRANSCODERID_BDTOFILE,
                      KMT_BDITEM_METADATA_TYPE,
                      KMT_BDITEM_METADATA_DURATION,
                      KMT_BDITEM_METADATA_TYPE_STREAMVIDEO,
                      KMT_BDITEM_METADATA_TYPE_STREAMAUDIO,
                      KMT_BDITEM_METADATA_AUDIO_ISO639ALPHA2};

// A title with angles has no profile: its angles have.
Item Playable(const Item& title)
{
    return HasOption(title, KMT_OPTION_GENERICPROFILE) ? title : Child(title, 0);
}

void Use(const Item& item, bool isUsed)
{
    Option<IKMTranscoderOptionUseItem>(item, KMT_OPTION_USEITEM)->SetUseItem(isUsed);
}

CComVariant GetValue(const Item& item, const wchar_t* key)
{
    CComPtr<IKMCFPropertyView> values;
    CComVariant value;
    if (SUCCEEDED(item->GetItemMetaData(&values)))
        values->Read(CComBSTR(key), &value);
    return value;
}
bool IsOfType(const Item& item, const Keys& keys, std::wstring_view type)
{
    const CComVariant value = GetValue(item, keys.type);
    return value.vt == VT_BSTR && value.bstrVal == type;
}

void PrintLanguages(const Item& item, const Keys& keys, const wchar_t* type, const wchar_t* key)
{
    for (LONG i = 0; const Item stream = Child(item, i); ++i)
    {
        if (!IsOfType(stream, keys, type))
            continue;
        const CComVariant language = GetValue(stream, key);
        std::printf(" %s", Printable(language.vt == VT_BSTR && *language.bstrVal ? language.bstrVal : L"?").c_str());
    }
}

// Uses one child of a type and leaves out the others; counts from 1.
Item TakeOne(const Item& parent, const Keys& keys, const wchar_t* type, int number)
{
    Item taken;
    for (LONG i = 0, count = 0; const Item child = Child(parent, i); ++i)
    {
        if (!IsOfType(child, keys, type))
            continue;
        Use(child, ++count == number);
        if (count == number)
            taken = child;
    }
    Check(taken ? S_OK : E_INVALIDARG, L"the title has no such chapter or track");
    return taken;
}

void ChooseFilmSettings(const Item& item)
{
    CComPtr<IKMTranscoderProfileGeneric> profile;
    Check(Option<IKMTranscoderOptionGenericProfile>(item, KMT_OPTION_GENERICPROFILE)->GetProfile(&profile),
          L"no profile");
    Check(SetPictures(profile, FilmSettings), L"a setting was refused");
    Check(SetPictures(profile, EncoderSettings), L"a setting was refused");
}
} // namespace

int main(int count, char** arguments)
try
{
    CleanUpOnSignals();
    Check(count == 3 || count == 5 || count == 7 || count == 8 ? S_OK : E_INVALIDARG,
          L"usage: Disc dvd|bluray PATH [TITLE FOLDER [CHAPTER SOUND [SUBTITLES]]]");
    const Keys& keys = arguments[1] == std::string_view("dvd") ? Dvd : BluRay;
    const auto transcoder = CreateTranscoder(keys.transcoder);
    Check(OpenDisc(transcoder, arguments[2]), L"no such disc, or an encrypted one");
    const Item root = RootItem(transcoder);
    if (count == 3)
    {
        for (LONG i = 0; const Item title = Child(root, i); ++i)
        {
            const Item item = Playable(title);
            std::printf("%d: %.2f s, sound:", i + 1, GetValue(item, keys.duration).ulVal / 1000.0);
            PrintLanguages(item, keys, keys.audio, keys.audioLanguage);
            std::printf(", subtitles:");
            PrintLanguages(item, keys, KMT_DVDITEM_METADATA_TYPE_STREAMSUBTITLE,
                           KMT_DVDITEM_METADATA_SUBTITLE_ISO639ALPHA2);
            std::printf("\n");
        }
        return 0;
    }

    const Item title = Child(root, std::atoi(arguments[3]) - 1);
    Check(title ? S_OK : E_INVALIDARG, L"no such title");
    Item item = Playable(title);
    Use(title, true);
    Use(item, true);
    if (count > 5)
    {
        if (const int chapter = std::atoi(arguments[5])) // it becomes a job of its own, with streams of its own
        {
            Option<IKMTranscoderOptionSpliteByChapter>(item, KMT_OPTION_SPLITEBYCHAPTER)->SetSplitByChapter(1);
            item = TakeOne(item, keys, KMT_DVDITEM_METADATA_TYPE_CHAPTER, chapter);
        }
        TakeOne(item, keys, keys.video, 1);
        TakeOne(item, keys, keys.audio, std::atoi(arguments[6]));
    }
    if (count > 7)
        TakeOne(item, keys, KMT_DVDITEM_METADATA_TYPE_STREAMSUBTITLE, std::atoi(arguments[7]));
    ChooseFilmSettings(item);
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
