// Decoding through the family's source graph builder, which puts in whatever decoders a pin needs.
#pragma once

#include "Helper/Decoding.h"
#include "Helper/FilterCandidates.h"

#include <KavoFilters.h>
#include <atlcom.h>

namespace DirectShowHelper
{
// Appends the pins of the enumerator, from its start.
HRESULT EnumPinsToPinList(IEnumPins* pEnumPins, PinList& pins);
// Appends each pin to the list of its kind; pins of other kinds are left out.
HRESULT GetVideoAndAudioPins(const PinList& pins, PinList& videoPins, PinList& audioPins);

// One builder, with callbacks of its own, for each decoding.
class CDSSrcBuilderWrapper
{
public:
    CDSSrcBuilderWrapper(IGraphBuilder* pGraph, IFilterConfigurationCallback* pCallback)
        : m_pGraph(pGraph), m_pCallback(pCallback)
    {
    }
    HRESULT InitSourceBuilder(KavoDecoderFlags lKavoVideoDecoderFlags, KavoDecoderFlags lKavoAudioDecoderFlags,
                              IKaDSSrcGraphBuilder** ppSourceBuilder);
    HRESULT Decode(IEnumPins* pEnumInPins, KavoDecoderFlags lKavoVideoDecoderFlags,
                   KavoDecoderFlags lKavoAudioDecoderFlags, IEnumPins** ppEnumOutPins);
    HRESULT Decode(IEnumPins* pEnumInPins, KavoDecoderFlags lKavoVideoDecoderFlags,
                   KavoDecoderFlags lKavoAudioDecoderFlags, PinList& decodedVideoPins, PinList& decodedAudioPins);
    // The video pins when there are any, else the audio pins.
    HRESULT Decode(IPin* pPin, KavoDecoderFlags lKavoVideoDecoderFlags, KavoDecoderFlags lKavoAudioDecoderFlags,
                   PinList& outList);
    static HRESULT PinListToEnumPins(const PinList& pins, IEnumPins** ppEnumPins);

private:
    CComPtr<IGraphBuilder> m_pGraph;
    IFilterConfigurationCallback* m_pCallback; // not owned
};

// Sets up the decoders that the builder adds, and refuses those that the flags don't allow. Only read once it is made.
class CDSSrchBuilderCallbacks : public CComObjectRootEx<CComMultiThreadModel>, public IKaConfigurationCallbacks
{
public:
    BEGIN_COM_MAP(CDSSrchBuilderCallbacks)
    COM_INTERFACE_ENTRY(IKaConfigurationCallbacks)
    END_COM_MAP()

    static HRESULT CreateDSSrchBuilderCallbacks(IFilterConfigurationCallback* pCallback,
                                                KavoDecoderFlags lKavoVideoDecoderFlags,
                                                KavoDecoderFlags lKavoAudioDecoderFlags,
                                                IKaConfigurationCallbacks** ppCallbacks);

    HRESULT BeforeFilterAdded(const CLSID* pClsid) override;
    HRESULT AfterFilterAdded(const CLSID* pClsid, IBaseFilter* pFilter) override;
    HRESULT PostConfigureFilter(const CLSID* pClsid, IBaseFilter* pFilter, LONG_PTR data) override;
    HRESULT ReservedNotification1(LONG_PTR, LONG_PTR, LONG_PTR) override { return S_OK; }
    HRESULT ReservedNotification2(LONG_PTR, LONG_PTR) override { return S_OK; }

private:
    IFilterConfigurationCallback* m_pCallback = nullptr; // not owned
    KavoDecoderFlags m_lKavoVideoDecoderFlags = 0, m_lKavoAudioDecoderFlags = 0;
};
} // namespace DirectShowHelper
