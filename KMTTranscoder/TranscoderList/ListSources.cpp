/*
 * Keeps the child items of a transcoding list: files, timelines and the tracks of one audio CD, in
 * a single ordered sequence of children. Clients number files and timelines separately, so
 * FindPlace turns such an index into a place among all children before an item is read, removed or
 * used as an insertion point. SetDrivePath and SetCdRipDiscAccess both lead to
 * LoadCdRipDiscAccess, which drops the old tracks, reads the disc's metadata and appends new
 * tracks. The methods that change metadata later need that disc to be loaded still. Sources and
 * discs that are refused pass through Report, which leaves an error code on the root progress.
 */
#include "KMTTranscoder/TranscoderList/ListSources.h"

#include "KMTTranscoder/ItemConfigurator/KMItemConfiguratorAudioCD.h"
#include "Runtime/Foundation.h"

using KMRuntimeLogger::FormatString;

HRESULT CListSources::FinalConstruct()
{
    KM_TRY(CKMItemConfiguratorBase::FinalConstruct());
    KM_TRY(CComUtils::CreateComObject<CTranscoderProgress>(&m_pRootProgress));
    KM_TRY(InitializeRoot());
    m_MetaData.SetMetaData({}); // it has those of its disc alone
    return S_OK;
}

HRESULT CListSources::Report(HRESULT hr, KMT_Error code)
{
    if (FAILED(hr))
        KM_EXPRESSION(m_pRootProgress->SetErrorCode(code));
    return hr;
}

// ----------------------------------------------------------------------------------------------------------- items
HRESULT CListSources::GetChild(BSTR name, IKMTranscoderItemConfigurator** ppChild)
{
    return IsEmptyString(name) ? E_INVALIDARG : CKMItemConfiguratorBase::GetChild(name, ppChild);
}

// The cast relies on each child being a CKMTranscoderItemConfigurator; the insertions in this
// class add nothing else.
std::vector<ListItem> CListSources::GetItems()
{
    std::vector<ListItem> items;
    for (const Child& child : GetChildren())
        items.push_back({CComBSTR(child.name), static_cast<CKMTranscoderItemConfigurator*>(child.item.p)});
    return items;
}

HRESULT CListSources::GetCount(Kind kind, LONG* pCount) const
{
    KM_OUT(pCount);
    *pCount = 0;
    // The first place without an item ends the walk, so the children must have no gaps. The
    // comparison adds 1 or 0.
    for (LONG place = 0; const auto pItem = GetItem(place); ++place)
        *pCount += pItem->GetKind() == kind;
    return S_OK;
}

// The kind is tested first, so seen advances on matching items alone. With file, timeline, file,
// index 1 of Kind::File passes place 0 (seen becomes 1), skips place 1 and returns 2. A negative
// or too large index runs off the end and gives -1.
LONG CListSources::FindPlace(Kind kind, LONG index) const
{
    for (LONG place = 0, seen = 0; const auto pItem = GetItem(place); ++place)
        if (pItem->GetKind() == kind && seen++ == index)
            return place;
    return -1;
}

HRESULT CListSources::RemoveItem(Kind kind, LONG index)
{
    // Declared before the lock, so it is destroyed after it: the last release of an item may run
    // much code, which must not happen under the list's lock.
    CComPtr<CKMTranscoderItemConfigurator> pRemoved; // released without the lock
    const ObjectLock lock(this);
    const LONG place = FindPlace(kind, index);
    pRemoved = GetItem(place);
    RemoveChild(place);
    // A missing item has place -1, for which GetItem has to give null; that null becomes
    // E_INVALIDARG here.
    return pRemoved ? S_OK : E_INVALIDARG;
}

std::wstring CListSources::MakeName(const wchar_t* format)
{
    // Incrementing and reading under one lock keeps two threads from getting the same number. The
    // counter is shared and printed in hexadecimal: a file, a timeline and a file give "File 1",
    // "Timeline 2", "File 3", and a tenth item that is a file is "File A".
    const ObjectLock lock(this);
    m_llId += 1;
    return FormatString(format, m_llId.Get());
}

LONG CListSources::FindInsertPlace(Kind kind, LONG insertBefore)
{
    LONG end = 0;
    GetChildCount(&end);
    // An index equal to the number of items of that kind is not the end but an error: with two
    // files, 0 and 1 are valid, 2 gives -1, and appending takes an insertBefore of -1.
    return insertBefore == -1 ? end : FindPlace(kind, insertBefore);
}

// ----------------------------------------------------------------------------------------------------------- files
HRESULT CListSources::GetFile(LONG index, BSTR* pUri)
{
    // Held over all the calls below, so that the place still means the same item when its name is
    // read.
    const ObjectLock lock(this);
    const LONG place = FindPlace(Kind::File, index);
    const auto pItem = GetItem(place);
    if (!pItem)
        return E_INVALIDARG;
    // An item without a source URI answers with its child name instead.
    if (pItem->GetSourceUri().empty())
        return GetChildName(place, pUri);
    KM_OUT(pUri);
    return CopyText(pItem->GetSourceUri().c_str(), pUri);
}

HRESULT CListSources::AddFile(LONG lInsertBefore, BSTR bstrUri)
{
    KM_LOG(Info, L"AddFile ( %d, %s )", lInsertBefore, bstrUri ? bstrUri : L"<null>");
    HRESULT hr = S_OK;
    KM_HRESULT_SCOPE(&hr);
    // The result is assigned as well as returned, because the scope above holds the address of hr
    // and is to find the final value there.
    return hr = Guarded([&]() -> HRESULT {
               KM_CHECK_POINTER(bstrUri);
               KM_CHECK_CONDITION(!::IsEmptyString(bstrUri), E_INVALIDARG);
               // Checked before MakeName, so a bad index uses up no number. It also returns
               // without touching the root's error code, unlike a source that can't be opened.
               const LONG place = FindInsertPlace(Kind::File, lInsertBefore);
               if (place < 0)
                   return E_INVALIDARG;
               const std::wstring name = MakeName(L"File %0I64X");
               CComPtr<CKMTranscoderItemConfigurator> pItemConfigurator;
               const HRESULT hrItem = KM_CALL(
                   CKMTranscoderItemConfigurator::CreateTranscoderItemConfigurator(bstrUri, &pItemConfigurator));
               if (FAILED(hrItem))
                   KM_LOG(Info, L"Not a valid source");
               else
                   InsertChildAt(place, name, pItemConfigurator);
               return Report(hrItem, KMT_Error_NotValidSource);
           });
}

HRESULT CListSources::RemoveFile(LONG index)
try
{
    KM_TRY(RemoveItem(Kind::File, index));
    // When no track is left, the disc and its Gracenote option go too. This also runs after a
    // plain file was removed from a list without tracks.
    if (GetTracks().empty())
        RemoveAudioCdItems();
    return S_OK;
}
KM_END_METHOD

// ------------------------------------------------------------------------------------------------------- timelines
HRESULT CListSources::GetTimelineName(LONG index, BSTR* pName)
{
    KM_OUT(pName);
    return GetChildName(FindPlace(Kind::Timeline, index), pName);
}

HRESULT CListSources::AddTimeline(LONG lInsertBefore, IUnknown* pTimelineStream)
try
{
    if (!pTimelineStream)
        return E_POINTER;
    const std::wstring name = MakeName(L"Timeline %0I64X");
    const LONG place = FindInsertPlace(Kind::Timeline, lInsertBefore);
    // The number of timelines already present goes to the new item, so it must be read before the
    // insertion: the first timeline gets 0, the second 1.
    LONG number = 0;
    GetTimelinesCount(&number);
    CComPtr<CKMTranscoderItemConfigurator> pItem;
    // A bad place skips the creation but goes on to Report, so here it does set the root's error
    // code.
    const HRESULT hr = place < 0 ? E_INVALIDARG
                                 : CKMTranscoderItemConfigurator::CreateTranscoderItemConfigurator(
                                       pTimelineStream, m_bstrKaeEffectsBasePath.Get(), number, &pItem);
    if (SUCCEEDED(hr))
        InsertChildAt(place, name, pItem);
    return Report(hr, KMT_Error_NotValidSource);
}
KM_END_METHOD

HRESULT CListSources::SetKaeEffectsBasePath(BSTR path)
try
{
    // AddTimeline reads this path when it creates an item, so a change reaches later timelines
    // alone.
    m_bstrKaeEffectsBasePath.Set(CComBSTR(path));
    return S_OK;
}
KM_END_METHOD

// -------------------------------------------------------------------------------------------------------- audio CD
std::vector<CComPtr<CKMTranscoderItemConfigurator>> CListSources::GetTracks() const
{
    // The returned references keep the tracks alive, so a caller can walk them while the list
    // itself changes.
    std::vector<CComPtr<CKMTranscoderItemConfigurator>> tracks;
    for (LONG place = 0; const auto pItem = GetItem(place); ++place)
        if (pItem->IsAudioCD())
            tracks.push_back(pItem);
    return tracks;
}

void CListSources::RemoveAudioCdItems()
{
    std::vector<CComPtr<CKMTranscoderItemConfigurator>> removed; // released without the lock
    {
        const ObjectLock lock(this);
        removed = GetTracks();
        // After a removal the next item moves into the same place, so place advances past kept
        // items alone. With track, track, file, place 0 is removed twice, then the file is found
        // at 0 and the walk ends at 1.
        for (LONG place = 0; const auto pItem = GetItem(place);)
            if (pItem->IsAudioCD())
                RemoveChild(place);
            else
                ++place;
    }
    m_pCdRipDiscAccess.Set(nullptr);
    m_pOptionContainer->RemoveOption(KMT_OPTION_GRACENOTEDISCCONFIG);
}

// The same path loads the disc again: the drive may hold another one.
HRESULT CListSources::SetDrivePath(BSTR path)
try
{
    CComPtr<IKMCdRipDiscAccess> pDiscAccess;
    const CComBSTR newPath(path);
    m_bstrDrivePath.Set({}); // a refused path leaves none behind
    if (newPath.Length())
    {
        // This also clears m_pCdRipDiscAccess, so LoadCdRipDiscAccess can't take its way out for
        // an unchanged disc. If opening fails, the list stays without tracks. An empty path skips
        // the block and leaves the present tracks in place.
        RemoveAudioCdItems();
        KM_TRY(OpenAudioCd(newPath, *m_pRootProgress, pDiscAccess));
        KM_TRY(LoadCdRipDiscAccess(pDiscAccess));
    }
    m_bstrDrivePath.Set(newPath);
    return S_OK;
}
KM_END_METHOD

HRESULT CListSources::SetCdRipDiscAccess(IUnknown* pDiscAccess)
try
{
    // The disc no longer comes from a drive path, so the old path is forgotten, even if the new
    // disc is then refused.
    m_bstrDrivePath.Set({});
    return LoadCdRipDiscAccess(pDiscAccess);
}
KM_END_METHOD

HRESULT CListSources::LoadCdRipDiscAccess(IUnknown* pDiscAccess)
{
    const CComQIPtr<IKMCdRipDiscAccess> pDisc(pDiscAccess);
    // An object of the wrong type is refused before anything is removed, so the tracks of the
    // current disc survive it.
    if (pDiscAccess && !pDisc)
        return Report(E_NOINTERFACE, KMT_Error_NotValidCD);
    // Setting the same disc again keeps its tracks and whatever metadata they have been given
    // since.
    if (pDisc && pDisc.p == m_pCdRipDiscAccess.Get().p)
        return S_OK;
    RemoveAudioCdItems();
    // Null is a valid request: it unloads the disc and adds nothing.
    if (!pDisc)
        return S_OK;
    m_pCdRipDiscAccess.Set(pDisc);
    // Emptied first, so that a failed read doesn't leave the new disc with the metadata of the
    // previous one.
    m_MetaData.SetMetaData({});
    KM_TRY(Report(ReadDiscMetaData(pDisc), KMT_Error_NotValidCD));
    return Report(AddTracks(pDisc), KMT_Error_NotValidCD);
}

HRESULT CListSources::ReadDiscMetaData(IKMCdRipDiscAccess* pDiscAccess)
{
    CComPtr<IKMCdRipDiscInfo> pDiscInfo;
    CComPtr<IKMCFPropertyView> pMetaData;
    KM_TRY(pDiscAccess->GetDiscInfo(&pDiscInfo));
    KM_TRY(pDiscInfo->GetDiscMetaData(&pMetaData));
    return TakeCdMetaData(pMetaData, m_MetaData);
}

HRESULT CListSources::AddTracks(IKMCdRipDiscAccess* pDiscAccess)
{
    CComPtr<COptionGracenoteDiscConfig> pDiscConfig;
    // The disc option must exist before the tracks, since the loop below connects each track's own
    // Gracenote option to it. The callback keeps a counted reference for that.
    KM_TRY(AddOption<COptionGracenoteDiscConfig>(KMT_OPTION_GRACENOTEDISCCONFIG, [&](auto& option) {
        pDiscConfig = &option;
        return option.Initialize(&m_MetaData);
    }));
    CComPtr<IKMCdRipDiscInfo> pDiscInfo;
    KM_TRY(pDiscAccess->GetDiscInfo(&pDiscInfo));
    return ForEachAudioTrack(pDiscInfo, [&](IKMCdRipTrackInfo*, LONG index) {
        CComPtr<CKMTranscoderItemConfigurator> pItem;
        CComPtr<IKMTranscoderOptionGracenoteConfig> pTrackConfig;
        KM_TRY(CKMTranscoderItemConfigurator::CreateTranscoderItemConfigurator(pDiscAccess, index, &pItem));
        // The index starts at 0 but the name at 1: index 0 is "Audio CD track 1". The track is
        // already a child when its option is fetched, so a failure there leaves it in the list.
        AppendChild(FormatString(L"Audio CD track %d", index + 1), pItem);
        KM_TRY(GetOptionById(pItem.p, KMT_OPTION_GRACENOTECONFIG, &pTrackConfig));
        pDiscConfig->AddTrackConfig(pTrackConfig);
        return S_OK;
    });
}

// With replace the source's values are set, without it they are merged. The disc is updated first
// and then its tracks in order; the first failure ends the loop, and what was taken before it
// stays.
HRESULT CListSources::TakeMetaDataFromSource(IUnknown* pSource, bool replace)
try
{
    if (!pSource || !m_pCdRipDiscAccess.Get())
        return E_POINTER;
    CComPtr<IGracenoteDiscMetaData> pDisc;
    CComPtr<IKMCFPropertyView> pMetaData;
    KM_TRY(pSource->QueryInterface(&pDisc));
    KM_TRY(pDisc->GetDiscMetaData(&pMetaData));
    KM_TRY(TakeCdMetaData(pMetaData, m_MetaData, replace));
    for (const auto& pTrack : GetTracks())
        KM_TRY(pTrack->TakeMetaDataFromSource(pDisc, replace));
    return S_OK;
}
KM_END_METHOD

HRESULT CListSources::RefreshMetaDataFromDisc()
try
{
    // The local copy holds a reference, so the disc outlives this call even if another thread
    // unloads it meanwhile.
    const auto pDiscAccess = m_pCdRipDiscAccess.Get();
    if (!pDiscAccess)
        return E_POINTER;
    KM_TRY(ReadDiscMetaData(pDiscAccess));
    for (const auto& pTrack : GetTracks())
        KM_TRY(pTrack->ReloadMetaDataFromDisc());
    return S_OK;
}
KM_END_METHOD
