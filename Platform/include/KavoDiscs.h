// The family's disc components. Slots count the three methods of IUnknown as 0 to 2.
#pragma once

#include <KavoServices.h>

// -------------------------------------------------------------------------------------------------------- audio CD
inline constexpr wchar_t KMCDRIP_TRACKTYPE_AUDIOTRACK[] = L"KMCdRip.TrackType.AudioTrack";

// Audio has blocks of 2352 bytes: 588 stereo samples of 16 bits.
struct IKMCdRipBlockAccess : IUnknown
{
    static constexpr IID iid = "{5A0C7C3E-2D0B-4E0E-9C4A-6B1D3F5E7A01}"_guid;
    KAVO_SLOT(3)
    KAVO_SLOT(4)
    KAVO_SLOT(5)
    KAVO_SLOT(6)
    KAVO_SLOT(7)
    // Success with 0 bytes: nothing more.
    virtual HRESULT ReadBlocks(ULONG first, ULONG count, ULONG bufferSize, BYTE* buffer, ULONG* bytesRead,
                               ULONG reserved) = 0;
};
struct IKMCdRipTrackInfo : IUnknown
{
    static constexpr IID iid = "{5A0C7C3E-2D0B-4E0E-9C4A-6B1D3F5E7A02}"_guid;
    virtual HRESULT GetTrackType(BSTR* type) = 0;
    KAVO_SLOT(4)
    KAVO_SLOT(5)
    virtual HRESULT GetTrackMetaData(IKMCFPropertyView** metaData) = 0;
    virtual HRESULT GetFirstBlock(LONG* block) = 0;
    virtual HRESULT GetTrackLength(LONG* blocks) = 0;
    virtual HRESULT GetBlockSize(LONG* bytes) = 0;
};
struct IKMCdRipDiscInfo : IUnknown
{
    static constexpr IID iid = "{5A0C7C3E-2D0B-4E0E-9C4A-6B1D3F5E7A03}"_guid;
    KAVO_SLOT(3)
    KAVO_SLOT(4)
    virtual HRESULT GetDiscMetaData(IKMCFPropertyView** metaData) = 0;
    virtual HRESULT GetTrackCount(LONG* count) = 0; // of all types
    virtual HRESULT GetTrackInfo(LONG index, IKMCdRipTrackInfo** track) = 0;
};
struct IKMCdRipDiscAccess : IUnknown
{
    static constexpr IID iid = "{AC983F64-362A-4401-9EDC-8FFC2C555BE0}"_guid;
    virtual HRESULT GetDiscInfo(IKMCdRipDiscInfo** disc) = 0;
    virtual HRESULT GetBlockAccess(IKMCdRipBlockAccess** blocks) = 0;
};
inline constexpr CLSID CLSID_KMCdRipDiscAccessFactory = "{062A09B4-6BAB-4694-9199-A717DB3EB466}"_guid;
struct IKMCdRipDiscAccessFactory : IUnknown
{
    static constexpr IID iid = "{819F4EA6-E2E5-4F95-A8D1-0EDE05B93753}"_guid;
    virtual HRESULT CreateDiscAccessFromDrive(BSTR path, LONG reserved, IUnknown* unused, IKMCdRipDiscAccess** out) = 0;
};

// ----------------------------------------------------------------------------------------------- music recognition
// Objects that clients hand in. Tracks count from 0.
struct IGracenoteDiscConfiguration : IUnknown
{
    static constexpr IID iid = "{D30B2B64-F9C9-4B28-B401-3A6399C82497}"_guid;
    virtual HRESULT GetTrackConfiguration(LONG track, IUnknown** configuration) = 0;
};
struct IGracenoteDiscMetaData : IUnknown
{
    static constexpr IID iid = "{BFE68D6B-5227-458B-9185-0EA275FDF5A0}"_guid;
    virtual HRESULT GetDiscMetaData(IKMCFPropertyView** metaData) = 0;
    KAVO_SLOT(4)
    virtual HRESULT GetTrackMetaData(LONG track, IKMCFPropertyView** metaData) = 0;
};
