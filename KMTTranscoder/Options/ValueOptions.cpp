#include "KMTTranscoder/Options/ValueOptions.h"

namespace
{
// A held stream with a reference; E_POINTER without one.
HRESULT HandOut(const CComPtr<IStream>& stream, IStream** out)
{
    if (!out)
        return E_POINTER;
    stream.CopyTo(out);
    return stream ? S_OK : E_POINTER;
}
} // namespace

HRESULT COptionSetOutputFileName::GetOutputFileName(BSTR* pName, VARIANT_BOOL* pAppendExtension)
{
    if (!pAppendExtension)
        return E_POINTER;
    *pAppendExtension = VARIANT_FALSE;
    if (!pName || !m_name)
        return E_POINTER;
    const HRESULT hr = m_name.CopyTo(pName);
    if (SUCCEEDED(hr))
        *pAppendExtension = m_appendExtension;
    return hr;
}

HRESULT COptionSetOutputFileName::SetOutputFileName(BSTR name, VARIANT_BOOL appendExtension)
{
    if (!name)
        return E_POINTER;
    const HRESULT hr = SetText(m_name, name);
    if (SUCCEEDED(hr))
        m_appendExtension = appendExtension;
    return hr;
}

HRESULT COptionSetOutputStream::GetOutputStream(IStream** ppStream)
{
    return HandOut(m_pStream, ppStream);
}

HRESULT COptionSetOutputStream::SetOutputStream(IStream* pStream)
{
    if (pStream == m_pStream.p)
        return S_OK;
    CComPtr<CTargetStream> pTarget;
    if (const HRESULT hr = pStream ? CTargetStream::Create(pStream, &pTarget) : S_OK; FAILED(hr))
        return hr;
    m_pStream = pStream;
    m_pTarget = pTarget;
    return S_OK;
}

HRESULT COptionAudioStream::SetPassThroughMode(BSTR mode)
{
    return SetTextOrEmpty(m_mode, mode);
}

HRESULT COptionWatermark::put_Bitmap(IStream* pBitmap)
{
    if (!pBitmap)
        return E_POINTER;
    m_pBitmap = pBitmap;
    return S_OK;
}

HRESULT COptionWatermark::get_Bitmap(IStream** ppBitmap)
{
    return HandOut(m_pBitmap, ppBitmap);
}

HRESULT COptionWatermark::put_Position(LONG x, LONG y, LONG width, LONG height)
{
    m_x = x;
    m_y = y;
    m_width = width;
    m_height = height;
    return S_OK;
}

HRESULT COptionWatermark::get_Position(LONG* pX, LONG* pY, LONG* pWidth, LONG* pHeight)
{
    for (LONG* out : {pX, pY, pWidth, pHeight})
        if (out)
            *out = 0;
    if (!pX || !pY || !pWidth || !pHeight)
        return E_POINTER;
    *pX = m_x;
    *pY = m_y;
    *pWidth = m_width;
    *pHeight = m_height;
    return S_OK;
}

HRESULT COptionKDHWA::GetUsingHWA(BSTR* pKey, BSTR* pValue)
{
    if (!pKey || !pValue)
        return E_POINTER;
    const HRESULT hr = m_key.CopyTo(pKey);
    return FAILED(hr) ? hr : m_value.CopyTo(pValue);
}

HRESULT COptionKDHWA::SetUsingHWA(BSTR key, BSTR value)
{
    const HRESULT hr = SetTextOrEmpty(m_key, key);
    return FAILED(hr) ? hr : SetTextOrEmpty(m_value, value);
}
