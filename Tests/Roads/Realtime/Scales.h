// A song and a film that tell where in them one is: each second has its own tone and its own grey.
#pragma once

#include "Support/Film.h"
#include "RealtimeClient.h"

#include <cmath>
#include <string>

namespace Scales
{
inline std::string Tones(int seconds)
{
    return FormatNarrow("-f lavfi -i \"aevalsrc='0.5*sin(2*PI*(400+50*floor(t))*t)':c=stereo:s=44100:d=%d\" ", seconds);
}
inline std::string MakeSong(const MediaFolder& folder, int seconds)
{
    return folder.Make("scale.flac", Tones(seconds) + "-sample_fmt s16");
}
// Up to 20 seconds. Noise in the upper half lets the encoders use their bitrate. Keyframes are 3 s apart.
inline std::string MakeFilm(const MediaFolder& folder, int seconds)
{
    return folder.Make("scale.mkv",
                       FormatNarrow("-f lavfi -i \"nullsrc=s=16x12:r=25:d=%d,geq=lum='30+10*floor(T)':cb=128:cr=128,"
                                    "scale=160:120,split[a][b];[a]crop=160:56:0:0,noise=c0s=100:c0f=t[noise];"
                                    "[b][noise]overlay\" ",
                                    seconds) +
                           Tones(seconds) + "-c:v libx264 -preset ultrafast -g 75 -c:a flac");
}
// At bitrates that fill a session's FIFO with a part of them.
inline RealtimeProfile Profile(const wchar_t* name)
{
    const RealtimeProfile profile = NewRealtimeProfile(name);
    profile->SetResolutionX(160);
    profile->SetResolutionY(120);
    profile->SetVideoFrameRate(25);
    profile->SetVideoBitrate(2000000);
    profile->SetAudioBitrate(320000);
    return profile;
}

// The second of the source that sounds for a fifth of a second from that time on.
inline int SecondHeard(const Film::Sound& sound, double time)
{
    const auto first = static_cast<size_t>(time * sound.rate), count = static_cast<size_t>(sound.rate / 5);
    int waves = 0;
    for (size_t i = first; i < first + count && i + 1 < sound.samples.size(); ++i)
        waves += sound.samples[i] < 0 && sound.samples[i + 1] >= 0;
    return static_cast<int>(std::lround((waves * 5 - 400) / 50.0));
}
inline int SecondShown(const Picture& picture)
{
    const double luma = 16 + picture.At(0.5, 0.85)[1] * 219.0 / 255;
    return static_cast<int>(std::lround((luma - 30) / 10));
}

// The stream is the source from a position, at a full or half second, up to its end.
inline void ExpectRest(const std::string& path, double from, double end, bool hasPictures)
{
    const Film film(path);
    ASSERT_EQ(film.sounds.size(), 1u);
    const Film::Sound& sound = film.sounds.begin()->second;
    EXPECT_NEAR(static_cast<double>(sound.samples.size()) / sound.rate, end - from, 0.15);
    for (const double time : {0.1, 0.7, end - from - 0.4})
        EXPECT_EQ(SecondHeard(sound, time), static_cast<int>(from + time)) << "at " << time;
    ASSERT_EQ(!film.pictures.empty(), hasPictures);
    if (!hasPictures)
        return;
    ASSERT_NEAR(static_cast<double>(film.pictures.size()), (end - from) * 25, 1.6);
    for (const size_t number : {0, 10, 15})
        EXPECT_EQ(SecondShown(film.pictures[number]), static_cast<int>(from + static_cast<double>(number) / 25));
    EXPECT_EQ(SecondShown(film.pictures.back()), static_cast<int>(end) - 1);
}
} // namespace Scales

// Until the session has begun and stands still: at a full FIFO, or at its end.
inline void WaitUntilStill(const Viewer& viewer)
{
    const LONGLONG start = viewer.Position();
    [[maybe_unused]] const bool hasMoved = Eventually([&] { return viewer.Position() != start; }, 750); // not all do
    WaitUntilStill([&] { return viewer.Position(); }, 150);
}
