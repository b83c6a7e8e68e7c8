// Live television: the client's stream, and the two filters that read it. The custom filter factory makes them.
#pragma once

#include <KavoSlot.h>
#include <oleauto.h>

// The client's: an MPEG-2 program or transport stream with pictures and sound, from any byte on. Both must show
// within five seconds, else the session doesn't start. Any thread may call, one at a time.
struct IKMTvStream : IUnknown
{
    static constexpr IID iid = "{A42D5816-2C1B-4C00-BB0A-B4A0E9E322B6}"_guid;
    // Returns when the time (milliseconds) is over, with fewer bytes or none. A failure breaks the session off.
    virtual HRESULT Read(BYTE* buffer, ULONG count, ULONG* read, DWORD timeout) = 0;
    virtual HRESULT IsEndOfStream(VARIANT_BOOL* end) = 0; // all has been read, and no more will come
};

struct IKMTvStreamSource : IUnknown
{
    static constexpr IID iid = "{9A467AD4-FD65-4646-A6AF-BC968433B98E}"_guid;
    virtual HRESULT SetStream(IKMTvStream* stream) = 0;
};

inline constexpr LONG KMTvFirstStream = 0x1FFF; // of its kind
struct IKMTvDemultiplexer : IUnknown
{
    static constexpr IID iid = "{0D457755-CBCE-496C-9085-D714EB07AC02}"_guid;
    KAVO_SLOT(3)
    KAVO_SLOT(4)
    KAVO_SLOT(5)
    KAVO_SLOT(6)
    virtual HRESULT SelectStreams(LONG videoId, LONG audioId, LONG reserved) = 0; // before it is connected
};
struct IKMTvDemultiplexerWindowsMedia : IUnknown
{
    static constexpr IID iid = "{CB2E1045-4525-4E2C-9824-757F91EADF4D}"_guid;
    virtual HRESULT SetWindowsMediaMode(BOOL on) = 0;
};
