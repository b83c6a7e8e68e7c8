/*
 * Mirrors a disc's items as a tree of nodes and gives the nodes the options that suit their type.
 * The work goes depth first: a node reads its metadata and has the derived class's AddDiscChild
 * make its children before it looks up its own type and adds options. The output options rely on
 * that order, because they count the streams already present below. Metadata can be read again
 * later, but the types and options stay as they were set at the start.
 */
#include "KMTTranscoder/ItemConfigurator/KMItemConfiguratorDisc.h"

#include "KMTTranscoder/ItemConfigurator/KeptStreams.h"
#include "KMTTranscoder/ItemConfigurator/OptionEstimatedOutputSize.h"
#include "KMTTranscoder/Options/ListOptions.h"
#include "KMTTranscoder/Options/ProfileOptions.h"
#include "KMTTranscoder/Options/ValueOptions.h"
#include "KMTTranscoder/ProfileSchema/TargetFormats.h"
#include "Runtime/Foundation.h"

#include <algorithm>

HRESULT CKMItemConfiguratorDisc::GetDiscItem(IVideoDiscItem** ppItem)
{
    KM_OUT(ppItem);
    return m_pDiscItem ? m_pDiscItem.CopyTo(ppItem) : E_POINTER;
}

HRESULT CKMItemConfiguratorDisc::RefreshMetaData()
try
{
    // The first failure ends the walk, so nodes that come after it keep their earlier metadata.
    KM_TRY(ReadMetaData());
    for (const auto& child : GetChildren())
        KM_TRY(child->RefreshMetaData());
    return S_OK;
}
KM_END_METHOD

DiscNodes CKMItemConfiguratorDisc::GetChildren() const
{
    DiscNodes children;
    // Callers use the entries without a null test. That holds because the tree keeps its shape and
    // its children are disc nodes, so neither the index nor the cast can fail.
    for (LONG i = 0; HasChild(i); ++i)
        children.push_back(GetChildAs<CKMItemConfiguratorDisc>(i));
    return children;
}

std::wstring CKMItemConfiguratorDisc::GetText(const wchar_t* key)
{
    CComBSTR text;
    m_MetaData.GetMetaDataValue(key, &text);
    return text.Text();
}

bool CKMItemConfiguratorDisc::IsSplitByChapter()
{
    // The :: is needed, as the plain name would find this member instead of the free function.
    return m_type == DiscItemType::Title && ::IsSplitByChapter(this);
}

std::wstring CKMItemConfiguratorDisc::Describe()
{
    // A title of duration 5400 with a video and an audio stream that have no duration gives "1
    // 5400(5 ()6 ())". The brackets keep trees apart that have the same nodes at different depths.
    std::wstring text =
        KMRuntimeLogger::FormatString(L"%d %s(", static_cast<LONG>(m_type), GetText(m_kind.durationKey));
    for (const auto& child : GetChildren())
        text += child->Describe();
    return text + L")";
}

// What can't be read leaves no old values behind.
HRESULT CKMItemConfiguratorDisc::ReadMetaData()
{
    CComPtr<IKMCFPropertyView> view;
    MetadataList values;
    HRESULT hr = m_pDiscItem ? m_pDiscItem->GetMetaData(&view) : E_POINTER;
    if (SUCCEEDED(hr))
        hr = PropertyContainerToMap(view, values);
    m_MetaData.SetMetaData(values);
    return hr;
}

HRESULT CKMItemConfiguratorDisc::Mirror()
{
    LONG count = 0;
    // Fails when there is no disc item, so the pointer can be used below without a test.
    KM_TRY(ReadMetaData());
    KM_TRY(m_pDiscItem->GetChildCount(&count));
    for (LONG i = 0; i < count; ++i)
    {
        CComPtr<IVideoDiscItem> pItem;
        KM_TRY(m_pDiscItem->GetChild(i, &pItem));
        // The new node runs Mirror for its own item in turn, which is how the whole branch gets
        // made. One child that fails makes the whole tree fail.
        KM_TRY(AddDiscChild(i, pItem));
    }
    return S_OK;
}

HRESULT CKMItemConfiguratorDisc::InitializeRoot(IVideoDisc* pDisc)
{
    KM_TRY(pDisc->GetRootItem(&m_pDiscItem));
    // The root's type is not looked up, so it stays Other and gets no use flag.
    KM_TRY(Mirror());
    return AddOption<COptionEstimatedOutputSizeRoot>(KMT_OPTION_ESTIMATESIZE,
                                                     [&](auto& option) { return option.Initialize(this); });
}

HRESULT CKMItemConfiguratorDisc::InitializeNode(IVideoDiscItem* pItem, const Location& location)
{
    CComBSTR type;
    m_pDiscItem = pItem;
    // Children first: AddOutputOptions counts the streams below this node.
    KM_TRY(Mirror());
    KM_TRY(m_MetaData.GetMetaDataValue(m_kind.typeKey, &type));
    const auto row =
        std::ranges::find_if(m_kind.types, [&](const TypeRow& each) { return IsEqualString(type, each.name); });
    // An unknown type is no error. The node stays in the tree as Other, with none of the options
    // from the table.
    if (row == m_kind.types.end())
        return S_OK;
    m_type = row->type;
    return AddOptions(row->options, location);
}

HRESULT CKMItemConfiguratorDisc::AddOptions(int options, const Location& location)
{
    // The flag of a DVD chapter, 1 | 16 = 17, has the bit 16 and gives 1; a DVD title, 1 | 2 | 4 =
    // 7, gives 0.
    KM_TRY(AddOption<COptionUseItem>(KMT_OPTION_USEITEM,
                                     [&](auto& option) { return option.SetUseItem(options & StartsUsed ? 1 : 0); }));
    if (options & HasSplit)
        KM_TRY(AddOption<COptionSpliteByChapter>(KMT_OPTION_SPLITEBYCHAPTER));
    if (options & HasOrder)
        KM_TRY(AddOption<COptionSetOrder>(KMT_OPTION_SETORDER));
    if (options & HasOutput)
        KM_TRY(AddOutputOptions(location));
    if (options & HasChapters)
        KM_CHECK_CALL_AT(location, AddOption<COptionChapters>(KMT_OPTION_CHAPTERS,
                                                              [&](auto& option) { return ReadChapters(option); }));
    return S_OK;
}

HRESULT CKMItemConfiguratorDisc::AddOutputOptions(const Location& location)
{
    LONG video = 0, audio = 0, subtitles = 0;
    CountStreams(video, audio, subtitles);
    KM_TRY(AddOption<COptionSetOutputFileName>(KMT_OPTION_SETOUTPUTFILENAME));
    KM_TRY(AddOption<COptionSetOutputStream>(KMT_OPTION_SETOUTPUTSTREAM));
    KM_TRY(AddOption<COptionGenericProfile>(KMT_OPTION_GENERICPROFILE, [&](auto& option) {
        // Without an audio stream below the node the second argument is false, so the choice of
        // formats depends on the count made above.
        for (const TargetFormat* const format : GetTargetFormatsFor(true, audio > 0, {KMT_PROFILETYPE_VIDEO_MPEG}))
            if (format->HasGenericProfile())
                KM_TRY(option.AddSupportedType(format->profileType));
        return option.SetDefaultType(KMT_PROFILETYPE_KAVODIGITAL_GENERIC);
    }));
    KM_TRY(AddOption<COptionCrop>(KMT_OPTION_CROP));
    KM_CHECK_CALL_AT(location, AddOption<COptionWatermark>(KMT_OPTION_WATERMARK));
    KM_CHECK_CALL_AT(location, AddOption<COptionSubtitle>(KMT_OPTION_SUBTITLE));
    KM_TRY(AddOption<COptionRange>(KMT_OPTION_RANGE));
    ULONG duration = 0;
    // The size estimate needs the duration, so a job whose duration can't be read fails.
    KM_TRY(m_MetaData.GetMetaDataValue(m_kind.durationKey, &duration));
    return AddOption<COptionEstimatedOutputSize>(
        KMT_OPTION_ESTIMATESIZE, [&](auto& option) { return option.Initialize(this, duration, video, audio); });
}

HRESULT CKMItemConfiguratorDisc::ReadChapters(IKMTranscoderOptionChapters& option)
{
    CComPtr<IVideoDiscChapterList> pChapters;
    LONG count = 0;
    // The id depends on the kind of disc, so it is passed at run time. Both interfaces must derive
    // from IVideoDiscChapterList for the cast to hold.
    KM_TRY(m_pDiscItem->QueryInterface(m_kind.chapterList, reinterpret_cast<void**>(&pChapters)));
    KM_TRY(pChapters->GetChapterCount(&count));
    for (LONG i = 0; i < count; ++i)
    {
        // Declared inside the loop so that each pass starts with empty strings and frees those of
        // the last.
        CComBSTR name, language;
        LONGLONG start = 0, end = 0;
        KM_TRY(pChapters->GetChapter(i, &name, &language, &start, &end));
        KM_TRY(option.AddChapter(name, language, start, end));
    }
    return S_OK;
}

// Those of the first branch that has any, used or not.
void CKMItemConfiguratorDisc::CountStreams(LONG& video, LONG& audio, LONG& subtitles) const
{
    video += m_type == DiscItemType::StreamVideo;
    audio += m_type == DiscItemType::StreamAudio;
    subtitles += m_type == DiscItemType::StreamSubtitle;
    // Once a count is above zero, no further branch is entered, but sibling streams still add
    // themselves. A title with two chapters of 1 video and 2 audio streams each gives 1 and 2, not
    // 2 and 4. The counts must therefore start at 0.
    if (!video && !audio && !subtitles)
        for (const auto& child : GetChildren())
            child->CountStreams(video, audio, subtitles);
}
