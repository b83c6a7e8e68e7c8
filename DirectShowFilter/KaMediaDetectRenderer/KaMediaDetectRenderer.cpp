/*
 * Offers input pins for decoded audio, video and DVD subpictures, and adds a new one whenever one
 * is taken. The constructor makes the first pin; after that, ReceiveConnection calls back into the
 * filter for the next. Pins hold a plain pointer to the filter, which owns them and keeps them
 * until it goes.
 */
#include "DirectShowFilter/KaMediaDetectRenderer/KaMediaDetectRenderer.h"

#include "Runtime/Foundation.h"
#include "Runtime/KMRuntimeLogger.h"

#include <KavoFilters.h>

#include <algorithm>

CKaMediaDetectInputPin::CKaMediaDetectInputPin(CKaMediaDetectRenderer* pRenderer, CCritSec* pLock, HRESULT* phr,
                                               LPCWSTR name)
    : CBaseInputPin(L"CKaMediaDetectInputPin", pRenderer, pLock, phr, name), m_pRenderer(pRenderer)
{
}

HRESULT CKaMediaDetectInputPin::CheckMediaType(const CMediaType* pType)
{
    static constexpr GUID pictures[] = {MEDIASUBTYPE_YV12, MEDIASUBTYPE_IYUV, MEDIASUBTYPE_I420,  MEDIASUBTYPE_YUY2,
                                        MEDIASUBTYPE_YVYU, MEDIASUBTYPE_UYVY, MEDIASUBTYPE_RGB24, MEDIASUBTYPE_RGB32};
    const bool isDecoded = pType->subtype == MEDIASUBTYPE_DVD_SUBPICTURE ||
                           (pType->majortype == MEDIATYPE_Audio && pType->subtype == MEDIASUBTYPE_PCM) ||
                           (pType->majortype == MEDIATYPE_Video &&
                            std::find(std::begin(pictures), std::end(pictures), pType->subtype) != std::end(pictures));
    // The base class takes anything but S_OK as a refusal, so a compressed type makes the graph
    // builder look for a decoder.
    return isDecoded ? S_OK : S_FALSE;
}

HRESULT CKaMediaDetectInputPin::ReceiveConnection(IPin* pConnector, const AM_MEDIA_TYPE* pType)
{
    // The new pin comes only after the base class has accepted the connection; a refused one
    // leaves the pin free and the count as it was.
    KM_TRY(CBaseInputPin::ReceiveConnection(pConnector, pType));
    return m_pRenderer->AddInputPin();
}

HRESULT CKaMediaDetectRenderer::CreateMediaDetectRenderer(IBaseFilter** ppFilter)
try
{
    KM_OUT(ppFilter);
    HRESULT hr = S_OK;
    const CComPtr<IBaseFilter> pFilter(new CKaMediaDetectRenderer(&hr));
    return SUCCEEDED(hr) ? pFilter.CopyTo(ppFilter) : hr;
}
KM_END_METHOD

CKaMediaDetectRenderer::CKaMediaDetectRenderer(HRESULT* phr)
    : CBaseFilter(L"", nullptr, &m_lock, CLSID_MediaDetectRenderer)
{
    *phr = AddInputPin();
}

CBasePin* CKaMediaDetectRenderer::GetPin(int index)
{
    return index >= 0 && index < GetPinCount() ? m_pins[static_cast<size_t>(index)].get() : nullptr;
}

HRESULT CKaMediaDetectRenderer::AddInputPin()
try
{
    const std::wstring name = FormatText(L"Input%d", m_nNextPin++);
    HRESULT hr = S_OK;
    // Pins pass their references on to the filter, so m_pins alone deletes them.
    m_pins.push_back(std::make_unique<CKaMediaDetectInputPin>(this, &m_lock, &hr, name.c_str()));
    return S_OK;
}
catch (const std::bad_alloc&)
{
    return E_FAIL;
}
