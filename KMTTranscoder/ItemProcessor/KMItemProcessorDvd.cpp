// What is special about a DVD: it cuts the range itself, and its pins stand in the tree's order, named by their
// languages.
#include "KMTTranscoder/ItemProcessor/KMItemProcessorDisc.h"

#include "KMTTranscoder/Options/ListOptions.h"
#include "Runtime/Foundation.h"

#include <KavoFilters.h>

#include <algorithm>
#include <map>

namespace
{
LONG ToMilliseconds(LONGLONG time)
{
    // 10,000 units of 100 ns make a millisecond, so 15,000,000 becomes 1500. The division cuts
    // towards zero, and the clamp keeps long times from wrapping in the cast to 32 bits.
    return static_cast<LONG>(std::clamp<LONGLONG>(time / 10'000, INT32_MIN, INT32_MAX));
}

// An item's options with other subtitles.
class COptionsWithSubtitles : public COptionObject<IKMTranscoderOptions>
{
public:
    // Count and keys come from the item unchanged. That fits because GetGraphOptions makes this
    // object only for an item that already has a subtitle option.
    HRESULT GetCount(LONG* pCount) override { return m_pItemOptions->GetCount(pCount); }
    HRESULT GetKey(LONG index, BSTR* pKey) override { return m_pItemOptions->GetKey(index, pKey); }
    HRESULT GetOption(BSTR key, VARIANT* pValue) override
    {
        // Only the subtitle key is answered here. A null pValue goes on to the item's options, as
        // Detach would write through it.
        return pValue && IsEqualString(key, KMT_OPTION_SUBTITLE) ? CComVariant(m_pSubtitles.p).Detach(pValue)
                                                                 : m_pItemOptions->GetOption(key, pValue);
    }

    CComPtr<IKMTranscoderOptions> m_pItemOptions;
    CComPtr<IKMTranscoderOptionSubtitle> m_pSubtitles;
};

class CKMItemProcessorDvd : public CKMItemProcessorDisc
{
public:
    CKMItemProcessorDvd(IVideoDisc* pDisc, CKMItemConfiguratorDisc* pItem, const wchar_t* wszTargetFilePath,
                        CTranscoderProgress* pProgress)
        : CKMItemProcessorDisc(pDisc, pItem, wszTargetFilePath, pProgress, IVideoDvdItemSelection::iid, SourceFlagDvd)
    {
    }

protected:
    // The base version would seek by the same range again, in a graph whose time already begins at
    // the cut.
    HRESULT OnRestrictDurationByRange() override { return S_OK; }

    HRESULT CreateSourceFilter() override
    {
        CComPtr<IVideoDvdSourceFilter> pVideoDvdSourceFilter;
        CComVariant vFilter;
        // Has to precede the making of the filter, which takes the range from the disc. The caller
        // holds the lock on the marks, so no other job's range gets in between.
        KM_TRY(ApplyRangeToDiscItem());
        KM_CHECK_CALL(m_pDisc.QueryInterface(&pVideoDvdSourceFilter));
        KM_CHECK_CALL(pVideoDvdSourceFilter->CreateSourceFilter(&vFilter));
        KM_CHECK_CALL(CComUtils::VariantCopyTo(vFilter, &m_pSourceFilter.p));
        // The disc wasn't told of the graph, so the filter is added here.
        return KM_CALL(m_pGraphBuilder->AddFilter(m_pSourceFilter, L"Dvd Source"));
    }
    HRESULT DeleteSourceFilter() override
    {
        const CComQIPtr<IVideoDvdSourceFilter> pVideoDvdSourceFilter(m_pDisc.p);
        return pVideoDvdSourceFilter ? pVideoDvdSourceFilter->DeleteSourceFilter() : S_OK;
    }
    HRESULT ArrangePins(Pins& pins) override
    {
        // Both lists are ordered before the names are read, so that language i belongs to pin i.
        KM_TRY(OrderPinsBySetOrder(pins.audio, m_audioItems));
        KM_TRY(OrderPinsBySetOrder(pins.subpicture, m_subtitleItems));
        KM_TRY(GetPinLanguages(pins.audio, pins.audioLanguages));
        return GetPinLanguages(pins.subpicture, pins.subpictureLanguages);
    }
    // The graph's time begins where the disc has cut the range, that of subtitle files with the item.
    HRESULT GetGraphOptions(IKMTranscoderOptions** ppOptions) override
    {
        CComPtr<IKMTranscoderOptions> pItemOptions;
        CComPtr<IKMTranscoderOptionSubtitle> pItemSubtitles;
        CComPtr<CComObject<COptionSubtitle>> pSubtitles;
        CComPtr<CComObject<COptionsWithSubtitles>> pOptions;
        KM_TRY(CKMItemProcessorDisc::GetGraphOptions(&pItemOptions));
        // Relies on CreateSourceFilter having set m_lRangeStart. Without a cut at the start, or
        // without subtitles, there is nothing to shift and the item's own options are passed on.
        if (m_lRangeStart <= 0 || FAILED(GetOptionById(pItemOptions, KMT_OPTION_SUBTITLE, &pItemSubtitles)))
            return pItemOptions.CopyTo(ppOptions);
        KM_TRY(CComUtils::CreateComObject(&pSubtitles));
        // With a start of 60,000 ms, a text due 65 seconds into the item belongs at 5 seconds in
        // the graph. The reference cast throws for a subtitle option of another class, and the
        // exception reaches the try block of CreateGraph.
        KM_TRY(pSubtitles->TakeFiles(dynamic_cast<COptionSubtitle&>(*pItemSubtitles), m_lRangeStart));
        KM_TRY(CComUtils::CreateComObject(&pOptions));
        pOptions->m_pItemOptions = pItemOptions;
        pOptions->m_pSubtitles = pSubtitles.p;
        // Gives the caller a reference of its own, since the local pointer releases its one on
        // return.
        return pOptions.QueryInterface(ppOptions);
    }

private:
    HRESULT ApplyRangeToDiscItem()
    {
        const ItemRange range = GetItemRange(m_pItemToTranscode);
        // Kept for GetGraphOptions, so that subtitles are shifted by the same rounded value that
        // the disc gets.
        m_lRangeStart = ToMilliseconds(range.begin);
        CComPtr<IVideoDiscItem> pItem;
        CComPtr<IVideoDvdItemRange> pRange;
        KM_TRY(m_pItem->GetDiscItem(&pItem));
        KM_TRY(pItem.QueryInterface(&pRange));
        KM_TRY(pRange->SetRangeStart(m_lRangeStart));
        return pRange->SetRangeEnd(ToMilliseconds(range.end));
    }
    static HRESULT OrderPinsBySetOrder(PinList& pins, const DiscNodes& items)
    {
        // Sorts by order, and equal keys keep the sequence in which they were put in. Pins A, B
        // and C with orders 2, 0 and -1 come out as C, B, A, so unlike on a Blu-ray, -1 means the
        // front.
        std::multimap<LONG, CComPtr<IPin>> ordered;
        for (size_t i = 0; i < pins.size(); ++i)
        {
            LONG order = -1;
            // Pin i is taken to belong to node i. Pins beyond the nodes keep -1 and move to the
            // front.
            if (i < items.size())
                KM_TRY(GetOrder(items[i], &order));
            ordered.emplace(order, pins[i]);
        }
        // The map has one entry for each pin, so the list is overwritten in place and none is
        // lost.
        std::ranges::transform(ordered, pins.begin(), [](const auto& entry) { return entry.second; });
        return S_OK;
    }
    static HRESULT GetPinLanguages(const PinList& pins, std::vector<StreamLanguage>& languages)
    {
        for (const CComPtr<IPin>& pPin : pins)
        {
            CComBSTR name;
            // The filter names its pins by language, and BuildBehind looks the name up as a
            // two-letter code.
            KM_TRY(DirectShowHelper::GetPinName(pPin, &name));
            languages.push_back({name.Text()});
        }
        return S_OK;
    }

    LONG m_lRangeStart = 0; // milliseconds
};
} // namespace

std::unique_ptr<CKMItemProcessorDisc> MakeItemProcessorDvd(IVideoDisc* pDisc, CKMItemConfiguratorDisc* pItem,
                                                           const wchar_t* wszTargetFilePath,
                                                           CTranscoderProgress* pProgress)
{
    return std::make_unique<CKMItemProcessorDvd>(pDisc, pItem, wszTargetFilePath, pProgress);
}
