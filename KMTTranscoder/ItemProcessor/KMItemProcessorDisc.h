// Converts a title, an angle or a chapter of a DVD or Blu-ray, with the streams that its nodes select.
#pragma once

#include "KMTTranscoder/ItemConfigurator/KMItemConfiguratorDisc.h"
#include "KMTTranscoder/ItemProcessor/KMItemProcessorDirectShow.h"
#include "KMTTranscoder/ItemProcessor/StreamLanguages.h"
#include "Runtime/KMRuntimeLogger.h"

class CKMItemProcessorDisc : public CKMItemProcessorDirectShow
{
public:
    HRESULT DeleteGraph() override;

protected:
    // The marks of items have an id of their own on each kind of disc.
    CKMItemProcessorDisc(IVideoDisc* pDisc, CKMItemConfiguratorDisc* pItem, const wchar_t* wszTargetFilePath,
                         CTranscoderProgress* pProgress, REFIID selectionId, LONG lSourceFlags);

    HRESULT OnCreateCustomGraph() override;

    struct Pins
    {
        PinList video, audio, subpicture;
        std::vector<StreamLanguage> audioLanguages, subpictureLanguages;
    };
    // Has the disc make m_pSourceFilter for the marked streams, in the graph. No other job changes marks meanwhile.
    virtual HRESULT CreateSourceFilter() = 0;
    virtual HRESULT DeleteSourceFilter() = 0;
    // Puts the filter's pins into the order that the nodes ask for, and names their languages.
    virtual HRESULT ArrangePins(Pins& pins) = 0;
    // Those of the item, as what stands behind the source needs them.
    virtual HRESULT GetGraphOptions(IKMTranscoderOptions** ppOptions)
    {
        return m_pItemToTranscode->GetItemOptions(ppOptions);
    }

    static HRESULT GetOrder(CKMItemConfiguratorDisc* pItem, LONG* pOrder);

    const CComPtr<IVideoDisc> m_pDisc;
    const CComPtr<CKMItemConfiguratorDisc> m_pItem;
    CComPtr<IBaseFilter> m_pSourceFilter;
    DiscNodes m_videoItems, m_audioItems, m_subtitleItems; // chosen, in the tree's order

private:
    HRESULT GetSelection(IVideoDiscItem* pItem, IVideoDiscItemSelection** ppSelection) const;
    HRESULT SelectStreamsOnDisc();
    Pins GetSourcePins() const;
    HRESULT BuildBehind(Pins& pins, const KMRuntimeLogger::Location& location);

    const IID m_selectionId;
    const LONG m_lSourceFlags;
};

// Of each kind of disc.
using DiscProcessorMaker = std::unique_ptr<CKMItemProcessorDisc>(IVideoDisc* pDisc, CKMItemConfiguratorDisc* pItem,
                                                                 const wchar_t* wszTargetFilePath,
                                                                 CTranscoderProgress* pProgress);
DiscProcessorMaker MakeItemProcessorBD, MakeItemProcessorDvd;
