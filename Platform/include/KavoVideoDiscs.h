// The family's components for video DVDs and Blu-rays. Slots count the three methods of IUnknown as 0 to 2.
//
// Both describe a disc as a tree of items. Whoever wants to read marks streams in that tree and asks the disc for a
// source filter. Where the two have the same methods under different ids, the methods stand in a common base.
#pragma once

#include <KavoServices.h>

struct IGraphBuilder;
struct IKMTCallbackProgress;

// From opening a disc, and from reading it.
inline constexpr HRESULT VIDEODISC_E_COPY_PROTECTED = static_cast<HRESULT>(0x80030309);

// ------------------------------------------------------------------------------------------------------ both kinds
struct IVideoDiscItem : IUnknown
{
    static constexpr IID iid = "{7C1E52B0-64A3-4F1D-8B7E-2A90D5C3E601}"_guid;
    virtual HRESULT GetMetaData(IKMCFPropertyView** metaData) = 0;
    virtual HRESULT GetChildCount(LONG* count) = 0;
    virtual HRESULT GetChild(LONG index, IVideoDiscItem** child) = 0;
};
struct IVideoDisc : IUnknown
{
    virtual HRESULT GetRootItem(IVideoDiscItem** root) = 0;
};
// On titles and angles. Times in 100 ns.
struct IVideoDiscChapterList : IUnknown
{
    virtual HRESULT GetChapterCount(LONG* count) = 0;
    virtual HRESULT GetChapter(LONG index, BSTR* name, BSTR* language, LONGLONG* start, LONGLONG* end) = 0;
};
// On items. The marks lie on the disc, for all who share it.
struct IVideoDiscItemSelection : IUnknown
{
    KAVO_SLOT(3)
    KAVO_SLOT(4)
    virtual HRESULT Select(LONG selected) = 0;    // -1: chosen
    virtual HRESULT SelectAll(LONG selected) = 0; // with everything below it
};

// --------------------------------------------------------------------------------------------------------- Blu-ray
struct IKMVideoBD : IVideoDisc
{
    static constexpr IID iid = "{7C1E52B0-64A3-4F1D-8B7E-2A90D5C3E602}"_guid;
    virtual HRESULT Query(LONG first, LONG second, LONG* number, BSTR* text) = 0;
};
inline constexpr CLSID CLSID_KMVideoBDFactory = "{C7414639-5173-47F2-87D9-7C5B866FEE38}"_guid;
struct IKMVideoBDFactory : IUnknown
{
    static constexpr IID iid = "{EC42D7D5-CB12-4B79-AC1E-C04E205BBCF9}"_guid;
    virtual HRESULT OpenBDByUri(BSTR path, IKMTCallbackProgress* progress, VARIANT_BOOL reserved, IKMVideoBD** out) = 0;
};
struct IVideoBDChapterList : IVideoDiscChapterList
{
    static constexpr IID iid = "{B85F6DF9-C68F-4D94-8DE7-7E7D460CED86}"_guid;
};
struct IVideoBDItemSelection : IVideoDiscItemSelection
{
    static constexpr IID iid = "{614007FF-252E-4664-B8A2-567DD9B0E2E3}"_guid;
};
// On the disc.
struct IVideoBDSourceFilter : IUnknown
{
    static constexpr IID iid = "{E755E1D6-8BF0-4436-800F-7B03659E6C9C}"_guid;
    // Title and angle are places in the tree. The filter has a pin for each marked stream, and is added to the graph.
    virtual HRESULT CreateSourceFilter(IGraphBuilder* graph, LONG title, LONG angle, VARIANT* filter) = 0;
    KAVO_SLOT(4)
    KAVO_SLOT(5)
    virtual HRESULT DeleteSourceFilter() = 0;
};
// On the filter's pins.
struct IBDSourcePinStreamId : IUnknown
{
    static constexpr IID iid = "{6B6A52E9-A7FA-45C9-8B0C-DD447159190D}"_guid;
    virtual HRESULT GetStreamId(LONG* pid, LONG* reserved) = 0;
};

// ------------------------------------------------------------------------------------------------------------- DVD
enum VideoDvdSerializationType : LONG
{
    VDST_Xml = 0,
    VDST_Binary = 1,
};
struct IKMVideoDvd : IVideoDisc
{
    static constexpr IID iid = "{7C1E52B0-64A3-4F1D-8B7E-2A90D5C3E603}"_guid;
    virtual HRESULT Serialize(IStream* stream, VideoDvdSerializationType type) = 0;
    virtual HRESULT Deserialize(IStream* stream, VideoDvdSerializationType type) = 0;
};
inline constexpr CLSID CLSID_KMVideoDvdFactory = "{D481F06C-01B6-4171-8EFC-93D0D79E6963}"_guid;
struct IKMVideoDvdFactory : IUnknown
{
    static constexpr IID iid = "{462D306B-4E48-4B46-A0E3-0EB6E3775A51}"_guid;
    virtual HRESULT OpenDvdByUri(BSTR path, IKMVideoDvd** out) = 0;
};
struct IVideoDvdChapterList : IVideoDiscChapterList
{
    static constexpr IID iid = "{FC31E61F-93B1-4C2D-9245-4F051315D3AC}"_guid;
};
struct IVideoDvdItemSelection : IVideoDiscItemSelection
{
    static constexpr IID iid = "{E5D91768-0E94-4D5C-95B4-CDEFD6DA1A0E}"_guid;
};
// On titles, chapters and angles: the part that the next filter plays, in milliseconds.
struct IVideoDvdItemRange : IUnknown
{
    static constexpr IID iid = "{E3A3A834-F87F-4776-B6A9-C9C116F381B4}"_guid;
    KAVO_SLOT(3)
    KAVO_SLOT(4)
    virtual HRESULT SetRangeStart(LONG start) = 0;
    virtual HRESULT SetRangeEnd(LONG end) = 0; // 0: to the end
};
// On the disc.
struct IVideoDvdSourceFilter : IUnknown
{
    static constexpr IID iid = "{5A5989C2-7361-4706-9320-290A7EF44A69}"_guid;
    // Plays the parent of the marked streams. Their pins stand in the tree's order, named by their languages.
    virtual HRESULT CreateSourceFilter(VARIANT* filter) = 0;
    KAVO_SLOT(4)
    KAVO_SLOT(5)
    virtual HRESULT DeleteSourceFilter() = 0;
};
// Items may have it. Only such a component knows what the numbers mean.
struct IVideoDvdItemReduction : IUnknown
{
    static constexpr IID iid = "{5CA83C60-FD73-4866-AEBF-0646DC4CC54A}"_guid;
    virtual HRESULT GetReductionValues(double* first, double* second, double* third) = 0;
    virtual HRESULT GetReductionFlag(VARIANT_BOOL* flag) = 0;
    virtual HRESULT SetReductionValue(double value) = 0;
    virtual HRESULT GetFirstReductionInt64(LONGLONG* value) = 0;
    virtual HRESULT GetSecondReductionInt64(LONGLONG* value) = 0;
    virtual HRESULT GetStrategy(LONG* strategy) = 0;
    virtual HRESULT InvokeStrategy2() = 0;
    virtual HRESULT InvokeStrategy3() = 0;
    virtual HRESULT InvokeStrategy4(LONG value) = 0;
    virtual HRESULT InvokeStrategy5(LONG first, LONG second, LONG third, SAFEARRAY* data) = 0;
    virtual HRESULT InvokeStrategy6() = 0;
};

// What the DVD tells while it works; on any thread.
struct IKMVideoDvdProgressCallback : IUnknown
{
    static constexpr IID iid = "{7C1E52B0-64A3-4F1D-8B7E-2A90D5C3E604}"_guid;
    virtual HRESULT OnProgress(double progress, LONG reserved1, LONG reserved2) = 0;
    virtual HRESULT OnPreview(LONG width, LONG height, SAFEARRAY* picture) = 0;
    virtual HRESULT OnThumbnail(LONG width, LONG height, SAFEARRAY* picture) = 0;
    // Status: 0 pending, 1 running, 2 paused, 3 finished, 4 aborted, 5 failed.
    // Error: 0 none, 1 general, 2 source unusable, 3 disk full, 4 copy protected, 5 target unusable.
    virtual HRESULT OnStatus(LONG status, LONG error) = 0;
};
struct IKMVideoDvdItemChangeCallback : IUnknown
{
    static constexpr IID iid = "{7C1E52B0-64A3-4F1D-8B7E-2A90D5C3E605}"_guid;
    virtual HRESULT OnItemChange(BSTR item) = 0;
};
