// What is special about a Blu-ray: it is told title and angle, and its pins are known by the ids of their streams.
#include "KMTTranscoder/ItemConfigurator/KMItemConfiguratorBd.h"
#include "KMTTranscoder/ItemProcessor/KMItemProcessorDisc.h"

#include <KavoFilters.h>

#include <algorithm>
#include <map>

namespace
{
// -1 when the pin doesn't tell.
LONG GetPinPid(const CComPtr<IPin>& pPin)
{
    const CComQIPtr<IBDSourcePinStreamId> pStreamId(pPin.p);
    LONG pid = 0, unused = 0;
    // The mask leaves the low 16 bits, the width of the items' ids: 0x11100 becomes 0x1100. As
    // results lie between 0 and 65535, -1 can't match an item.
    return pStreamId && SUCCEEDED(pStreamId->GetStreamId(&pid, &unused)) ? pid & 0xFFFF : -1;
}

HRESULT GetItemPid(IKMTranscoderItemConfigurator* pItem, USHORT* pPid)
{
    CComPtr<IItemConfiguratorBDPrivate> pPrivate;
    KM_TRY(pItem->QueryInterface(&pPrivate));
    return pPrivate->GetPID(pPid);
}

class CKMItemProcessorBD : public CKMItemProcessorDisc
{
public:
    CKMItemProcessorBD(IVideoDisc* pDisc, CKMItemConfiguratorDisc* pItem, const wchar_t* wszTargetFilePath,
                       CTranscoderProgress* pProgress)
        : CKMItemProcessorDisc(pDisc, pItem, wszTargetFilePath, pProgress, IVideoBDItemSelection::iid, SourceFlagBluRay)
    {
    }

protected:
    HRESULT CreateSourceFilter() override
    {
        // Title and angle stay 0 when the item lacks the private interface.
        LONG lTitle = 0, lAngle = 0;
        if (const CComQIPtr<IItemConfiguratorBDPrivate> pPrivate(m_pItemToTranscode.p); pPrivate)
        {
            pPrivate->GetTitle(&lTitle);
            pPrivate->GetAngle(&lAngle);
        }
        CComPtr<IVideoBDSourceFilter> pVideoBDSourceFilter;
        CComVariant vFilter;
        KM_CHECK_CALL(m_pDisc.QueryInterface(&pVideoBDSourceFilter));
        // The disc is given the graph builder itself, so no AddFilter follows here as it does for
        // a DVD.
        KM_CHECK_CALL(pVideoBDSourceFilter->CreateSourceFilter(m_pGraphBuilder, lTitle, lAngle, &vFilter));
        return KM_CALL(CComUtils::VariantCopyTo(vFilter, &m_pSourceFilter.p));
    }
    HRESULT DeleteSourceFilter() override
    {
        const CComQIPtr<IVideoBDSourceFilter> pVideoBDSourceFilter(m_pDisc.p);
        return pVideoBDSourceFilter ? pVideoBDSourceFilter->DeleteSourceFilter() : S_OK;
    }
    HRESULT ArrangePins(Pins& pins) override
    {
        std::map<LONG, std::wstring> languages;
        // Keeps at most the first video pin: three become one, and none stays none.
        pins.video.resize(std::min<size_t>(pins.video.size(), 1));
        // Pins that tell no id count as -1 and so come first. The sort is stable, so pins with
        // equal ids keep the filter's order.
        std::ranges::stable_sort(pins.audio, {}, GetPinPid);
        std::ranges::stable_sort(pins.subpicture, {}, GetPinPid);
        KM_TRY(ReadAudioLanguages(languages));
        KM_TRY(OrderAudioPins(pins.audio));
        // Done after the ordering, so that entry i belongs to audio pin i. For an id that no item
        // has, the map's operator[] yields an empty language.
        for (const CComPtr<IPin>& pPin : pins.audio)
            pins.audioLanguages.push_back({languages[GetPinPid(pPin)]});
        return S_OK;
    }

private:
    HRESULT ReadAudioLanguages(std::map<LONG, std::wstring>& languages)
    {
        for (const auto& pItem : m_audioItems)
        {
            CComBSTR code;
            USHORT pid = 0;
            KM_TRY(pItem->m_MetaData.GetMetaDataValue(KMT_BDITEM_METADATA_AUDIO_ISO639ALPHA2, &code));
            KM_TRY(GetItemPid(pItem, &pid));
            // Where two items share an id, the later one's language replaces the earlier one's.
            languages[pid] = code.Text();
        }
        return S_OK;
    }
    // Item by item, a pin is put at the place that its order names, or else at the end.
    HRESULT OrderAudioPins(PinList& pins)
    {
        // The list is rebuilt with one entry for each item, so a pin that no item asks for drops
        // out. Without items it ends up empty, and that is a success.
        const PinList offered = std::exchange(pins, {});
        for (const auto& pItem : m_audioItems)
        {
            LONG order = -1;
            USHORT pid = 0;
            KM_TRY(GetOrder(pItem, &order));
            KM_TRY(GetItemPid(pItem, &pid));
            // Must come before the insertion below, which falls back on the first offered pin when
            // no pin has the item's id.
            if (offered.empty())
                return E_FAIL;
            const auto found = std::ranges::find(offered, pid, GetPinPid);
            // The place is limited to the current size, as inserting behind the end is undefined.
            // Items A, B and C with orders 2, 0 and 1 give A, then B A, then B C A.
            const size_t place = order < 0 ? pins.size() : std::min<size_t>(order, pins.size());
            pins.insert(pins.begin() + place, found == offered.end() ? offered.front() : *found);
        }
        return S_OK;
    }
};
} // namespace

std::unique_ptr<CKMItemProcessorDisc> MakeItemProcessorBD(IVideoDisc* pDisc, CKMItemConfiguratorDisc* pItem,
                                                          const wchar_t* wszTargetFilePath,
                                                          CTranscoderProgress* pProgress)
{
    return std::make_unique<CKMItemProcessorBD>(pDisc, pItem, wszTargetFilePath, pProgress);
}
