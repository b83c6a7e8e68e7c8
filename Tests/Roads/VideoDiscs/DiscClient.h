// A client of the DVD and Blu-ray transcoders, and what it finds in copies of the discs that scripts/make-discs makes.
#pragma once

#include "Support/Conversions.h"
#include "Support/Film.h"
#include "Interfaces/KMTProfileProperties.h"
#include "Support/TempFolder.h"

#include <algorithm>

using Results = std::vector<std::string>;

inline std::wstring TestDisc(const std::string& name)
{
    return WideFromUtf8(TEST_DISCS "/" + name);
}
inline bool IsBluRay(const std::string& name)
{
    return name.starts_with("bluray");
}

class DiscClient : public Conversions
{
public:
    explicit DiscClient(const wchar_t* kind) : Conversions(kind) {}
    // With one of the discs open, and a target folder.
    explicit DiscClient(const std::string& disc, const std::wstring& path = {})
        : DiscClient(IsBluRay(disc) ? KMT_TRANSCODERID_BDTOFILE : KMT_TRANSCODERID_DVDTOFILE)
    {
        opened = OpenDisc(path.empty() ? TestDisc(disc) : path);
        SetTargetFolder(out / L"");
    }

    void Use(const Path& item, LONG use = 1)
    {
        EXPECT_EQ(Option<IKMTranscoderOptionUseItem>(KMT_OPTION_USEITEM, item)->SetUseItem(use), S_OK);
    }
    // Uses an item, and its title, for a film at the source's size and rate under its own name.
    void Choose(const Path& item, bool asMkv = false, Settings settings = {}, double start = 0, double stop = -1)
    {
        settings = FilmAsSource(asMkv ? KMTContainer::Mkv : KMTContainer::Mp4) + settings;
        EXPECT_EQ(Configure(item, KMT_PROFILETYPE_KAVODIGITAL_GENERIC, L"", settings, start, stop), S_OK);
        Use(item);
        Use({item.front()});
    }
    // Once the first job runs and is past the given progress. Returns where it has stopped.
    double PauseInWork(double past = 0)
    {
        const CComPtr<IKMTranscoderProgress> job = Job(0);
        const auto runs = [&] { return StateOf(job) == TranscoderJobState_Running; };
        EXPECT_TRUE(Eventually([&] { return HasEnded(job) || (runs() && ProgressOf(job) > past); }));
        transcoder->Pause();
        EXPECT_TRUE(Eventually([&] { return !runs(); }));
        EXPECT_EQ(StateOf(job), TranscoderJobState_Paused);
        return ProgressOf(job);
    }
    Film Result(const std::string& name) const { return Film(out.Path() / name); }

    TempFolder out;
    HRESULT opened = E_FAIL;
};

// A disc folder that a test may damage.
class DiscCopy : public TempFolder
{
public:
    explicit DiscCopy(const std::string& disc)
    {
        std::filesystem::copy(Utf8FromWide(TestDisc(disc)), Path(), std::filesystem::copy_options::recursive);
    }
    template <class Change> void Patch(const std::wstring& file, Change&& change) const
    {
        std::string bytes = ReadBytes(*this / file);
        change(bytes);
        Write(file, bytes);
    }
};

inline std::string Number(size_t value, int size)
{
    std::string bytes;
    while (size-- > 0)
        bytes += static_cast<char>(value >> 8 * size);
    return bytes;
}
// Puts another table behind the rest, and its sector where that is told.
inline void SetTable(std::string& tables, size_t place, const std::string& table)
{
    tables.replace(place, 4, Number(tables.size() / 2048, 4));
    tables += table + std::string(2048 - table.size() % 2048, '\0');
}

// The scene of a picture, as the first letter of its colour.
inline char GetScene(const Picture& picture)
{
    const auto [red, green, blue] = picture.At(0.25, 0.75);
    return "?bgcrmy?"[(red > 100) * 4 + (green > 100) * 2 + (blue > 100)];
}
inline int GetNumber(const Picture& picture)
{
    int number = 0;
    for (int bit = 0; bit < 8; ++bit)
        number |= (picture.At((bit + 0.5) / 8, 0.25)[1] > 128) << bit;
    return number;
}
// One that stands for more than a second comes again and counts once.
inline std::vector<Picture> GetDifferent(const Film& film)
{
    std::vector<Picture> pictures;
    for (size_t first = 0, next = 0; first < film.pictures.size(); first = next)
    {
        const Picture& picture = film.pictures[first];
        while (++next < film.pictures.size() && GetScene(film.pictures[next]) == GetScene(picture) &&
               GetNumber(film.pictures[next]) == GetNumber(picture))
            continue;
        const bool isStill = film.pictures[next - 1].time > picture.time + 0.9;
        pictures.insert(pictures.end(), isStill ? 1 : next - first, picture);
    }
    return pictures;
}
// "r0-45 g46-93": the scenes, and the numbers of pictures that follow each other.
inline std::string GetPictures(const Film& film)
{
    const std::vector<Picture> pictures = GetDifferent(film);
    std::string text;
    for (size_t first = 0, last = 0; first < pictures.size(); first = ++last)
    {
        while (last + 1 < pictures.size() && GetScene(pictures[last + 1]) == GetScene(pictures[last]) &&
               GetNumber(pictures[last + 1]) == GetNumber(pictures[last]) + 1)
            ++last;
        text += std::string(first ? " " : "") + GetScene(pictures[first]) + std::to_string(GetNumber(pictures[first])) +
                "-" + std::to_string(GetNumber(pictures[last]));
    }
    return text;
}
// The strongest of the scenes' tones in 20 ms around a time; 0 for silence.
inline int GetTone(const Film::Sound& sound, double time)
{
    const int count = sound.rate / 50, first = static_cast<int>((time - sound.start) * sound.rate) - count / 2;
    int tone = 0;
    double strongest = 0.005 * count;
    for (int hertz = 400; hertz <= 1500; hertz += 100)
    {
        double sine = 0, cosine = 0;
        for (int i = std::max(first, 0); i < std::min<int>(first + count, sound.samples.size()); ++i)
        {
            sine += sound.samples[i] * std::sin(2 * M_PI * hertz * i / sound.rate);
            cosine += sound.samples[i] * std::cos(2 * M_PI * hertz * i / sound.rate);
        }
        if (std::hypot(sine, cosine) > strongest)
            strongest = std::hypot(sine, cosine), tone = hertz;
    }
    return tone;
}

// Each picture has the tone of its scene in a language (0 or 1).
inline void ExpectTones(const Film::Sound& sound, const Film& film, int language, double rate = 25)
{
    for (const Picture& picture : film.pictures)
        ASSERT_EQ(GetTone(sound, picture.time + 0.5 / rate),
                  400 + 200 * static_cast<int>(std::string_view("rgbycm").find(GetScene(picture))) + 100 * language)
            << "picture " << GetNumber(picture);
}

// The pictures are evenly spaced from 0 on, and each has the tone of its scene in each track's language (0 or 1). Flash
// and beep come together, and the sound ends with the pictures.
inline void ExpectSoundWithPictures(const Film& film, const std::vector<int>& languages, double rate = 25)
{
    ASSERT_FALSE(film.pictures.empty());
    ASSERT_EQ(film.sounds.size(), languages.size());
    EXPECT_NEAR(film.pictures[0].time, 0,
                0.025); // MKV has no times before 0 for what the sound's encoder puts in front
    for (size_t i = 0; i < film.pictures.size(); ++i)
        ASSERT_NEAR(film.pictures[i].time - film.pictures[0].time, i / rate, 0.002) << "picture " << i;
    auto language = languages.begin();
    for (const auto& [stream, sound] : film.sounds)
    {
        ExpectTones(sound, film, *language++, rate);
        const double end = sound.start + static_cast<double>(sound.samples.size()) / sound.rate;
        EXPECT_NEAR(end, film.pictures.back().time + 1 / rate, 0.03);
        ASSERT_TRUE(film.beeps.contains(stream));
        const std::vector<double>&beeps = film.beeps.at(stream), flashes = film.Flashes();
        // Beeps that follow each other too closely count as one.
        for (const double beep : beeps)
            EXPECT_TRUE(std::ranges::any_of(flashes, [&](double flash) { return std::abs(flash - beep) < 0.01; }))
                << beep;
    }
}
inline void ExpectChapters(const Film& film, const std::vector<double>& starts)
{
    ASSERT_EQ(film.chapters.size(), starts.size());
    for (size_t i = 0; i < starts.size(); ++i)
        EXPECT_NEAR(film.chapters[i].first, starts[i], 0.025);
}
