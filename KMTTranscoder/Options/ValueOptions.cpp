/*
 * Implements the options whose accessors need more than a plain read or write: texts, streams and
 * values that belong together. Related values are changed and read under one hold of the object's
 * lock, which the same thread may take again inside the base class helpers.
 */
#include "KMTTranscoder/Options/ValueOptions.h"

HRESULT COptionSetOutputFileName::GetOutputFileName(BSTR* pName, VARIANT_BOOL* pAppendExtension)
{
    if (!pAppendExtension)
        return E_POINTER;
    *pAppendExtension = VARIANT_FALSE;
    const ObjectLock lock(this);
    // The name is null until one is set, and reading it then fails. An empty name that was set is
    // not null and is returned.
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
    const ObjectLock lock(this);
    const HRESULT hr = SetText(m_name, name);
    // The flag changes only with the name; when memory runs out, both keep their old values.
    if (SUCCEEDED(hr))
        m_appendExtension = appendExtension;
    return hr;
}

HRESULT COptionSetOutputStream::GetOutputStream(IStream** ppStream)
{
    return GetObject(m_pStream, ppStream);
}

HRESULT COptionSetOutputStream::SetOutputStream(IStream* pStream)
{
    {
        const ObjectLock lock(this);
        // Setting the same stream again keeps the existing target instead of wrapping the stream
        // anew.
        if (pStream == m_pStream.p)
            return S_OK;
    }
    CComPtr<IStream> pNew(pStream);
    CComPtr<CTargetStream> pTarget;
    // Runs without the lock, and a failure leaves the old stream and target in place. Null skips
    // it, so that both get cleared below.
    if (const HRESULT hr = pStream ? CTargetStream::Create(pStream, &pTarget) : S_OK; FAILED(hr))
        return hr;
    // Declared after pNew and pTarget, the lock is destroyed first, so the old objects swapped
    // into them are released outside it.
    const ObjectLock lock(this);
    m_pStream.Swap(pNew);
    m_pTarget.Swap(pTarget);
    return S_OK;
}

CComPtr<CTargetStream> COptionSetOutputStream::GetTarget() const
{
    const ObjectLock lock(this);
    return m_pTarget;
}

HRESULT COptionAudioStream::SetPassThroughMode(BSTR mode)
{
    // Null stores an empty text; it doesn't bring back the default mode.
    return SetTextOrEmpty(m_mode, mode);
}

HRESULT COptionWatermark::put_Bitmap(IStream* pBitmap)
{
    // A bitmap can be replaced but not taken away; put_Enabled turns the watermark off.
    if (!pBitmap)
        return E_POINTER;
    return Set(m_pBitmap, CComPtr<IStream>(pBitmap));
}

HRESULT COptionWatermark::get_Bitmap(IStream** ppBitmap)
{
    return GetObject(m_pBitmap, ppBitmap);
}

HRESULT COptionWatermark::put_Position(LONG x, LONG y, LONG width, LONG height)
{
    const ObjectLock lock(this);
    m_x = x;
    m_y = y;
    m_width = width;
    m_height = height;
    return S_OK;
}

HRESULT COptionWatermark::get_Position(LONG* pX, LONG* pY, LONG* pWidth, LONG* pHeight)
{
    // Clears whichever results were passed, even when another pointer is null and the call fails.
    for (LONG* out : {pX, pY, pWidth, pHeight})
        if (out)
            *out = 0;
    if (!pX || !pY || !pWidth || !pHeight)
        return E_POINTER;
    const ObjectLock lock(this);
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
    const ObjectLock lock(this);
    const HRESULT hr = m_key.CopyTo(pKey);
    return FAILED(hr) ? hr : m_value.CopyTo(pValue);
}

HRESULT COptionKDHWA::SetUsingHWA(BSTR key, BSTR value)
{
    // Held across both texts, so a reader doesn't get the key of one call with the value of
    // another.
    const ObjectLock lock(this);
    const HRESULT hr = SetTextOrEmpty(m_key, key);
    return FAILED(hr) ? hr : SetTextOrEmpty(m_value, value);
}
