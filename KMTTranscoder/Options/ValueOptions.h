// Options that only hold values. They store what they are given; their readers judge it.
#pragma once

#include "Runtime/TargetStream.h"
#include "Interfaces/KMTOptions.h"
#include "KMTTranscoder/Options/OptionObject.h"

#include <algorithm>

// Off until a client turns it on. The flag is stored unchanged, so a value other than VARIANT_TRUE
// or VARIANT_FALSE is read back as it was given.
class COptionAudioOnly : public COptionObject<IKMTranscoderOptionAudioOnly>
{
public:
    HRESULT GetAudioOnly(VARIANT_BOOL* pAudioOnly) override { return Get(m_audioOnly, pAudioOnly); }
    HRESULT SetAudioOnly(VARIANT_BOOL audioOnly) override { return Set(m_audioOnly, audioOnly); }

private:
    VARIANT_BOOL m_audioOnly = VARIANT_FALSE;
};

// The one flag here that starts as VARIANT_TRUE, so an item whose client never touches the option
// reads as rotating.
class COptionAutoRotation : public COptionObject<IKMTranscoderOptionAutoRotation>
{
public:
    HRESULT SetAutoRotation(VARIANT_BOOL autoRotation) override { return Set(m_autoRotation, autoRotation); }
    HRESULT GetAutoRotation(VARIANT_BOOL* pAutoRotation) override
    {
        // Get would answer a null pointer with E_POINTER; this method reports E_INVALIDARG
        // instead.
        return pAutoRotation ? Get(m_autoRotation, pAutoRotation) : E_INVALIDARG;
    }

private:
    VARIANT_BOOL m_autoRotation = VARIANT_TRUE;
};

class COptionSetOrder : public COptionObject<IKMTranscoderOptionSetOrder>
{
public:
    HRESULT GetOrder(LONG* pOrder) override { return Get(m_order, pOrder); }
    HRESULT SetOrder(LONG order) override { return Set(m_order, order); }

private:
    // Lies below all positions from 0 up, so an order that was never set can be told from position
    // 0. SetOrder accepts negative numbers too.
    LONG m_order = -1;
};

// The setting is a LONG, not a VARIANT_BOOL, and is neither checked nor reduced to 0 or 1.
class COptionSpliteByChapter : public COptionObject<IKMTranscoderOptionSpliteByChapter>
{
public:
    HRESULT SetSplitByChapter(LONG split) override { return Set(m_split, split); }
    HRESULT GetSplitByChapter(LONG* pSplit) override { return Get(m_split, pSplit); }

private:
    LONG m_split = 0;
};

class COptionDvdAnalysisMode : public COptionObject<IKMTranscoderOptionDvdAnalysisMode>
{
public:
    HRESULT SetAnalysisMode(KMT_AnalysisMode mode) override { return Set(m_mode, mode); }
    HRESULT GetAnalysisMode(KMT_AnalysisMode* pMode) override { return Get(m_mode, pMode); }

private:
    // A reader gets the fast mode unless a client has chosen another.
    KMT_AnalysisMode m_mode = KMT_AnalysisMode_Fast;
};

class COptionUseItem : public COptionObject<IKMTranscoderOptionUseItem>
{
public:
    // The answer is constant, but going through Get adds the null check on the pointer.
    HRESULT IsUseItemSupported(VARIANT_BOOL* pSupported) override { return Get(VARIANT_TRUE, pSupported); }
    HRESULT SetUseItem(LONG use) override { return Set(m_use, use); }
    HRESULT GetUseItem(LONG* pUse) override { return Get(m_use, pUse); }

private:
    // In use by default. As a LONG the value is 1, whereas VARIANT_TRUE is -1, so readers
    // shouldn't compare it with VARIANT_TRUE.
    LONG m_use = 1;
};

// Mode and limit are set by separate calls, each with its own hold of the lock, so a reader that
// comes between them sees one new and one old value. The limit is 64 bits wide, the mode 32.
class COptionSplitLimit : public COptionObject<IKMTranscoderOptionSplitLimit>
{
public:
    HRESULT SetSplitMode(LONG mode) override { return Set(m_mode, mode); }
    HRESULT GetSplitMode(LONG* pMode) override { return Get(m_mode, pMode); }
    HRESULT SetSplitLimit(LONGLONG limit) override { return Set(m_limit, limit); }
    HRESULT GetSplitLimit(LONGLONG* pLimit) override { return Get(m_limit, pLimit); }

private:
    LONG m_mode = 0;
    LONGLONG m_limit = 0;
};

// The edges go top, left, bottom, right, unlike a Win32 RECT, which starts with left. All are
// LONG, so the compiler won't notice swapped arguments.
class COptionCrop : public COptionObject<IKMTranscoderOptionCrop>
{
public:
    HRESULT GetCropRect(LONG* pTop, LONG* pLeft, LONG* pBottom, LONG* pRight) override
    {
        // All pointers are checked before the first write, so a failed call leaves the caller's
        // variables untouched.
        if (!pTop || !pLeft || !pBottom || !pRight)
            return E_POINTER;
        const ObjectLock lock(this);
        *pTop = m_top;
        *pLeft = m_left;
        *pBottom = m_bottom;
        *pRight = m_right;
        return S_OK;
    }
    HRESULT SetCropRect(LONG top, LONG left, LONG bottom, LONG right) override
    {
        // One hold of the lock covers all four edges, so a reader can't get a mix of two
        // rectangles. Nothing checks that top is above bottom or left before right.
        const ObjectLock lock(this);
        m_top = top;
        m_left = left;
        m_bottom = bottom;
        m_right = right;
        return S_OK;
    }

private:
    LONG m_top = 0, m_left = 0, m_bottom = 0, m_right = 0;
};

// Unlike the other options here, this one adjusts what it is given: SetRange limits both ends from
// below.
class COptionRange : public COptionObject<IKMTranscoderOptionRange>
{
public:
    HRESULT GetRange(LONGLONG* pStart, LONGLONG* pEnd) override
    {
        if (!pStart || !pEnd)
            return E_POINTER;
        const ObjectLock lock(this);
        *pStart = m_start;
        *pEnd = m_end;
        return S_OK;
    }
    HRESULT SetRange(LONGLONG start, LONGLONG end) override
    {
        const ObjectLock lock(this);
        // For example, (-5, -7) is stored as (0, -1), and (500, 200) stays as it is, because the
        // ends aren't compared with each other.
        m_start = std::max<LONGLONG>(start, 0);
        m_end = std::max<LONGLONG>(end, -1);
        return S_OK;
    }

private:
    // The end starts at -1, the lowest value SetRange lets through, which keeps it distinct from
    // an end of 0.
    LONGLONG m_start = 0, m_end = -1;
};

class COptionSetOutputFileName : public COptionObject<IKMTranscoderOptionSetOutputFileName>
{
public:
    HRESULT GetOutputFileName(BSTR* pName, VARIANT_BOOL* pAppendExtension) override;
    HRESULT SetOutputFileName(BSTR name, VARIANT_BOOL appendExtension) override;

private:
    // Null until the first successful SetOutputFileName, which is how GetOutputFileName knows that
    // there is no name.
    CComBSTR m_name;
    VARIANT_BOOL m_appendExtension = VARIANT_FALSE;
};

// Keeps the client's stream, to hand it back, next to the target that was made from it. Both are
// replaced under one lock, so they belong to the same SetOutputStream call.
class COptionSetOutputStream : public COptionObject<IKMTranscoderOptionSetOutputStream>
{
public:
    HRESULT GetOutputStream(IStream** ppStream) override;
    HRESULT SetOutputStream(IStream* pStream) override;
    CComPtr<CTargetStream> GetTarget() const; // what jobs write to; null without a stream

private:
    CComPtr<IStream> m_pStream;
    CComPtr<CTargetStream> m_pTarget;
};

class COptionAudioStream : public COptionObject<IKMTranscoderOptionAudioStream>
{
public:
    HRESULT SetAudioStreamIndex(LONG index) override { return Set(m_index, index); }
    HRESULT GetAudioStreamIndex(LONG* pIndex) override { return Get(m_index, pIndex); }
    HRESULT SetPassThroughMode(BSTR mode) override;
    HRESULT GetPassThroughMode(BSTR* pMode) override { return GetText(m_mode, pMode); }

private:
    LONG m_index = 0;
    // Holds a text from the start, so a client that reads before setting gets this mode and not
    // null.
    CComBSTR m_mode = L"NoPassThrough";
};

// Starts disabled and without a bitmap, and get_Bitmap fails until one is set. Enabling doesn't
// check for a bitmap, so a reader has to expect an enabled watermark without one.
class COptionWatermark : public COptionObject<IKMTranscoderOptionWatermark>
{
public:
    HRESULT put_Enabled(VARIANT_BOOL enabled) override { return Set(m_enabled, enabled); }
    HRESULT get_Enabled(VARIANT_BOOL* pEnabled) override { return Get(m_enabled, pEnabled); }
    HRESULT put_Bitmap(IStream* pBitmap) override;
    HRESULT get_Bitmap(IStream** ppBitmap) override;
    HRESULT put_Position(LONG x, LONG y, LONG width, LONG height) override;
    HRESULT get_Position(LONG* pX, LONG* pY, LONG* pWidth, LONG* pHeight) override;

private:
    VARIANT_BOOL m_enabled = VARIANT_FALSE;
    CComPtr<IStream> m_pBitmap;
    LONG m_x = 0, m_y = 0, m_width = 0, m_height = 0;
};

class COptionKDHWA : public COptionObject<IKMTranscoderOptionKavoDigitalHWA>
{
public:
    HRESULT GetUsingHWA(BSTR* pKey, BSTR* pValue) override;
    HRESULT SetUsingHWA(BSTR key, BSTR value) override;

private:
    // Both start as empty texts, and SetUsingHWA turns null into empty, so neither is null when
    // read.
    CComBSTR m_key = L"", m_value = L"";
};
