// A sink for the time of graph building: it takes decoded types only, so that Connect puts decoders in front of it.
#pragma once

#include <atlcom.h>
#include <streams.h>

#include <memory>
#include <vector>

class CKaMediaDetectRenderer;

class CKaMediaDetectInputPin : public CBaseInputPin
{
public:
    CKaMediaDetectInputPin(CKaMediaDetectRenderer* pRenderer, CCritSec* pLock, HRESULT* phr, LPCWSTR name);
    HRESULT CheckMediaType(const CMediaType* pType) override;
    HRESULT ReceiveConnection(IPin* pConnector, const AM_MEDIA_TYPE* pType) override;

private:
    CKaMediaDetectRenderer* m_pRenderer;
};

// There is always one more free input pin.
class CKaMediaDetectRenderer : private AtlModuleHold<true>, public CBaseFilter
{
public:
    static HRESULT CreateMediaDetectRenderer(IBaseFilter** ppFilter);

    explicit CKaMediaDetectRenderer(HRESULT* phr);
    int GetPinCount() override { return static_cast<int>(m_pins.size()); }
    CBasePin* GetPin(int index) override;
    HRESULT AddInputPin();

private:
    CCritSec m_lock; // of the filter and all its pins
    INT m_nNextPin = 0;
    std::vector<std::unique_ptr<CKaMediaDetectInputPin>> m_pins;
};
