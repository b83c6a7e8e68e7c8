// Converts an MPEG-2 transport stream between plain packets of 188 bytes and packets of 192 with their arrival time.
//
// A client sets the target type, then calls PutData and GetData in turns, and after PutEndOfStream reads until nothing
// comes. One thread at a time.
#pragma once

#include <objbase.h>

inline constexpr CLSID CLSID_KMTTransportStreamConverter = "{87FFD3C7-1D78-4B96-A495-F5F8826CF5D7}"_guid;

// Arrival times are always made anew, from the stream's program clock references (PCR), and count from the first.
enum TransportStreamType : LONG
{
    TransportStreamType_Unknown = 0,
    TransportStreamType_Default_188 = 1,
    TransportStreamType_Default_192 = 2,  // 32 bits of 27 MHz
    TransportStreamType_DLNA_TTS_192 = 3, // the same
    TransportStreamType_HDV_192 = 4,      // cycle count and offset of IEC 61883-4
    TransportStreamType_BDAV_192 = 5,     // 30 bits of 27 MHz
};

enum TransportStreamConverterState : LONG
{
    TransportStreamConverterState_Uninitialized = 0, // no target type yet
    TransportStreamConverterState_Waiting = 1,
    TransportStreamConverterState_Detecting = 2, // never entered: the converter detects while it waits
    TransportStreamConverterState_Converting = 3,
    TransportStreamConverterState_ERROR_Detection = 4, // never entered
    TransportStreamConverterState_ERROR_Unsupported = 5,
};

struct IKMTTransportStreamConverter : IUnknown
{
    static constexpr IID iid = "{58D0B70A-EF50-453E-9CA3-48830EB35879}"_guid;
    // Unknown, as at first: the packet size is found from a little more than 64 packets in a row.
    virtual HRESULT SetSourceType(TransportStreamType type) = 0;
    // Drops the output that wasn't read.
    virtual HRESULT SetTargetType(TransportStreamType type) = 0;
    // Before another stream; the target type must be set again.
    virtual HRESULT Reset() = 0;
    // Takes all bytes, or none while 128 KiB wait to be read or are of no type that it knows. E_FAIL: 10399 packets
    // came without two PCRs to time them by.
    virtual HRESULT PutData(LONG size, const BYTE* pData, LONG* pWritten) = 0;
    // E_FAIL: the type was never found, or there were fewer than two PCRs. Half a packet at the end is dropped.
    virtual HRESULT PutEndOfStream() = 0;
    // The buffer has at least 1025 bytes. Packets of 192 bytes come once the next PCR is in.
    virtual HRESULT GetData(LONG size, BYTE* pData, LONG* pRead) = 0;
    virtual HRESULT GetTypes(TransportStreamType* pSource, LONG* pSourcePacketSize, TransportStreamType* pTarget,
                             LONG* pTargetPacketSize) = 0;
    virtual HRESULT GetState(TransportStreamConverterState* pState) = 0;
};
