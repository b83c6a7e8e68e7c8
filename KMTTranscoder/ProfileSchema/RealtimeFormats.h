// What is true of each realtime stream, by the name that its profile has; the graph factories have rows of their own.
#pragma once

#include "KMTTranscoder/Helper/EncoderCapabilities/Dictionary.h"

#include <string_view>

struct RealtimeFormat
{
    enum Size // how the size of a stream is estimated
    {
        Usual,
        Pcm,
        AdtsSound,
        TransportSound,
        TransportFilm,
    };

    const wchar_t* name = L"";
    const wchar_t* extension = L"";    // of files
    const wchar_t* mimeType = nullptr; // of a single picture
    KaAudioEncFormat audioFormat = KaAudioEnc_LPCM;
    KDxStreamTypes streamType = KDX_TYPE_DVD;
    Size size = Usual;
    bool readsSourceTwice = false; // as in target formats
    bool canKeepAc3 = false;       // where the client wants that
    bool convertsSoundItself = false;
    bool hasSquarePixels = false;
    bool isProgressive = false;
    bool isMpegVideo = false; // MPEG-1 or MPEG-2 pictures
    bool isWindowsMediaFilm = false;
};

// An empty row for an unknown name.
const RealtimeFormat& FindRealtimeFormat(std::wstring_view name);
