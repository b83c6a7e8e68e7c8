/*
 * Holds a constant table of facts about realtime stream profiles and looks up its rows by profile
 * name. Rows name just what differs from the defaults of the struct, while the MPEG films go
 * through a helper that derives some fields from others. A lookup gives a reference to a row, or
 * to an empty one, so callers needn't test for null.
 */
#include "KMTTranscoder/ProfileSchema/RealtimeFormats.h"

#include <KMTProfiles.h>

#include <algorithm>

namespace
{
// Derives two fields from the arguments. KDX_TYPE_TTS with the default audio format gives
// TransportFilm and isMpegVideo = true; the AVC/AAC row passes the same stream type with
// KaAudioEnc_AAC_LC and gets TransportFilm and false. So the audio format decides whether the
// pictures count as MPEG-1 or MPEG-2: a new row with such pictures but other sound would get false
// here.
constexpr RealtimeFormat MpegFilm(const wchar_t* name, KDxStreamTypes streamType,
                                  KaAudioEncFormat audioFormat = KaAudioEnc_MP2)
{
    return {
        .name = name,
        .extension = L".mpg",
        .audioFormat = audioFormat,
        .streamType = streamType,
        .size = streamType == KDX_TYPE_TTS ? RealtimeFormat::TransportFilm : RealtimeFormat::Usual,
        .readsSourceTwice = true,
        .canKeepAc3 = true,
        .isMpegVideo = audioFormat == KaAudioEnc_MP2,
    };
}

constexpr RealtimeFormat RealtimeFormats[] = {
    {.name = KMT_PROFILENAME_LPCM_REALTIME,
     .extension = L".pcm",
     .size = RealtimeFormat::Pcm,
     .convertsSoundItself = true},
    {.name = KMT_PROFILENAME_PCMWAVE_REALTIME, .extension = L".wav", .size = RealtimeFormat::Pcm},
    {.name = KMT_PROFILENAME_MP3_REALTIME, .extension = L".mp3"},
    {.name = KMT_PROFILENAME_LCAAC_REALTIME, .extension = L".mp4", .size = RealtimeFormat::AdtsSound},
    {.name = KMT_PROFILENAME_HEAAC_REALTIME, .extension = L".mp4", .size = RealtimeFormat::AdtsSound},
    {.name = KMT_PROFILENAME_HEAACV2_REALTIME, .extension = L".mp4", .size = RealtimeFormat::AdtsSound},
    {.name = KMT_PROFILENAME_LCAAC_TTS_REALTIME, .size = RealtimeFormat::TransportSound},
    {.name = KMT_PROFILENAME_WMA_REALTIME, .extension = L".wma"},

    MpegFilm(KMT_PROFILENAME_MPEG1_REALTIME, KDX_TYPE_MPEG1),
    MpegFilm(KMT_PROFILENAME_MPEG2_REALTIME, KDX_TYPE_MPEG2),
    MpegFilm(KMT_PROFILENAME_VCD_REALTIME, KDX_TYPE_VCD),
    MpegFilm(KMT_PROFILENAME_SVCD_REALTIME, KDX_TYPE_SVCD),
    MpegFilm(KMT_PROFILENAME_DVD_REALTIME, KDX_TYPE_DVD),
    MpegFilm(KMT_PROFILENAME_MPEG2_TTS_REALTIME, KDX_TYPE_TTS),
    MpegFilm(KMT_PROFILENAME_AVCAAC_TTS_REALTIME, KDX_TYPE_TTS, KaAudioEnc_AAC_LC),
    {.name = KMT_PROFILENAME_MPEG4PS_REALTIME, .extension = L".mp4", .canKeepAc3 = true},
    {.name = KMT_PROFILENAME_MPEG4PS_PORTABLE_REALTIME, .extension = L".mp4", .canKeepAc3 = true},
    {.name = KMT_PROFILENAME_MPEG4PS_MOBILE_REALTIME, .extension = L".mp4", .canKeepAc3 = true},
    {.name = KMT_PROFILENAME_WMV_REALTIME, .extension = L".wmv", .isProgressive = true, .isWindowsMediaFilm = true},
    {.name = KMT_PROFILENAME_WMV_ADVANCED_REALTIME,
     .extension = L".wmv",
     .isProgressive = true,
     .isWindowsMediaFilm = true},
    {.name = KMT_PROFILENAME_FLV_REALTIME, .extension = L".flv", .hasSquarePixels = true, .isProgressive = true},

    {.name = KMT_PROFILENAME_BMP_REALTIME, .mimeType = L"image/bmp"},
    {.name = KMT_PROFILENAME_PNG_REALTIME, .mimeType = L"image/png"},
    {.name = KMT_PROFILENAME_JPEG_REALTIME, .mimeType = L"image/jpeg"},
};

constexpr RealtimeFormat UnknownFormat;
} // namespace

// Names are compared as whole texts, with their case, not as pointers. The rows live as long as
// the program, so the reference can be kept.
const RealtimeFormat& FindRealtimeFormat(std::wstring_view name)
{
    const auto format = std::ranges::find(RealtimeFormats, name, &RealtimeFormat::name);
    return format == std::end(RealtimeFormats) ? UnknownFormat : *format;
}
