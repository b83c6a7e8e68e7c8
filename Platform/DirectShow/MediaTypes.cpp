// Media types: records that own a format block.
#include "DirectShow/Objects.h"

// Releases what the record owns but not the record itself, so it also suits records on the stack
// or inside other objects. Both pointers are cleared as they are taken, which makes a second call
// harmless.
void FreeMediaType(AM_MEDIA_TYPE& type)
{
    CoTaskMemFree(std::exchange(type.pbFormat, nullptr));
    type.cbFormat = 0;
    if (IUnknown* unknown = std::exchange(type.pUnk, nullptr))
        unknown->Release();
}

void DeleteMediaType(AM_MEDIA_TYPE* type)
{
    if (!type)
        return;
    FreeMediaType(*type);
    CoTaskMemFree(type);
}

// The target's old contents are overwritten without being freed, so it must own nothing on entry.
HRESULT CopyMediaType(AM_MEDIA_TYPE* target, const AM_MEDIA_TYPE* source)
{
    if (!target || !source)
        return E_POINTER;
    *target = *source;
    // The struct copy duplicated the source's pointer. Clearing it keeps two records from owning
    // one block.
    target->pbFormat = nullptr;
    target->cbFormat = 0;
    if (source->cbFormat && source->pbFormat)
    {
        target->pbFormat = static_cast<BYTE*>(CoTaskMemAlloc(source->cbFormat));
        if (!target->pbFormat)
        {
            // No reference has been taken yet. If the pointer stayed, a later FreeMediaType would
            // release a reference that belongs to the source.
            target->pUnk = nullptr;
            return E_OUTOFMEMORY;
        }
        target->cbFormat = source->cbFormat;
        std::memcpy(target->pbFormat, source->pbFormat, source->cbFormat);
    }
    if (target->pUnk)
        target->pUnk->AddRef();
    return S_OK;
}

AM_MEDIA_TYPE* CreateMediaType(const AM_MEDIA_TYPE* source)
{
    if (!source)
        return nullptr;
    auto type = static_cast<AM_MEDIA_TYPE*>(CoTaskMemAlloc(sizeof(AM_MEDIA_TYPE)));
    if (type && FAILED(CopyMediaType(type, source)))
    {
        // A failed copy leaves nothing owned, so freeing the bare record is enough.
        CoTaskMemFree(type);
        type = nullptr;
    }
    return type;
}

CMediaType::CMediaType()
{
    InitMediaType();
}
CMediaType::CMediaType(const GUID* major) : CMediaType()
{
    majortype = *major;
}
CMediaType::CMediaType(const AM_MEDIA_TYPE& other)
{
    if (FAILED(CopyMediaType(this, &other)))
        AtlThrow(E_OUTOFMEMORY);
}
CMediaType::CMediaType(const CMediaType& other) : CMediaType(static_cast<const AM_MEDIA_TYPE&>(other)) {}
CMediaType::CMediaType(CMediaType&& other) noexcept : AM_MEDIA_TYPE(other)
{
    // The block and the reference moved over without a new AddRef, so the source must forget them
    // before its destructor runs.
    other.InitMediaType();
}
CMediaType::~CMediaType()
{
    FreeMediaType(*this);
}
CMediaType& CMediaType::operator=(const AM_MEDIA_TYPE& other)
{
    // The copy is complete before this object changes: if memory runs out, the exception leaves
    // the old value intact. The swap then hands the old contents to the temporary, which frees
    // them.
    return *this = CMediaType(other);
}
CMediaType& CMediaType::operator=(const CMediaType& other)
{
    return *this = CMediaType(other);
}
CMediaType& CMediaType::operator=(CMediaType&& other) noexcept
{
    std::swap(static_cast<AM_MEDIA_TYPE&>(*this), static_cast<AM_MEDIA_TYPE&>(other));
    return *this;
}

void CMediaType::InitMediaType()
{
    static_cast<AM_MEDIA_TYPE&>(*this) = {};
    bFixedSizeSamples = TRUE;
    lSampleSize = 1;
}

HRESULT CMediaType::Set(const AM_MEDIA_TYPE& other)
{
    return Guarded([&] {
        *this = other;
        return S_OK;
    });
}

// Sample size, the flags and pUnk don't take part in the comparison.
bool CMediaType::operator==(const CMediaType& other) const
{
    return majortype == other.majortype && subtype == other.subtype && formattype == other.formattype &&
           cbFormat == other.cbFormat && (cbFormat == 0 || std::memcmp(pbFormat, other.pbFormat, cbFormat) == 0);
}

// A change of length discards the old bytes and leaves the new ones uninitialised. On failure the
// old block and length stay.
BYTE* CMediaType::AllocFormatBuffer(ULONG length)
{
    if (length == cbFormat)
        return pbFormat;
    auto buffer = static_cast<BYTE*>(CoTaskMemAlloc(length));
    if (!buffer)
        return nullptr;
    CoTaskMemFree(pbFormat);
    pbFormat = buffer;
    cbFormat = length;
    return pbFormat;
}

BOOL CMediaType::SetFormat(const BYTE* format, ULONG length)
{
    // With length 0 a null result is no failure: an empty type already has that length and no
    // block.
    if (!AllocFormatBuffer(length))
        return length == 0;
    std::memcpy(pbFormat, format, length);
    return TRUE;
}

void CMediaType::SetSampleSize(ULONG size)
{
    bFixedSizeSamples = size != 0;
    lSampleSize = size;
}

// GUID_NULL in the partial type matches anything, and its format block counts only when its
// formattype is set.
BOOL CMediaType::MatchesPartial(const CMediaType& partial) const
{
    return (partial.majortype == GUID_NULL || partial.majortype == majortype) &&
           (partial.subtype == GUID_NULL || partial.subtype == subtype) &&
           (partial.formattype == GUID_NULL ||
            (partial.formattype == formattype && partial.cbFormat == cbFormat &&
             (cbFormat == 0 || std::memcmp(pbFormat, partial.pbFormat, cbFormat) == 0)));
}

BOOL CMediaType::IsPartiallySpecified() const
{
    return majortype == GUID_NULL || formattype == GUID_NULL;
}

template <class Record> static const Record* FormatAs(const CMediaType& type, const GUID& format)
{
    // A matching GUID with a block shorter than the record yields null, so callers never read past
    // the end. The pointer lives only as long as the type's current block.
    return type.formattype == format && type.cbFormat >= sizeof(Record) ? reinterpret_cast<const Record*>(type.pbFormat)
                                                                        : nullptr;
}
const VIDEOINFOHEADER* CMediaType::VideoInfo() const
{
    return FormatAs<VIDEOINFOHEADER>(*this, FORMAT_VideoInfo);
}
const VIDEOINFOHEADER2* CMediaType::VideoInfo2() const
{
    return FormatAs<VIDEOINFOHEADER2>(*this, FORMAT_VideoInfo2);
}
const WAVEFORMATEX* CMediaType::WaveFormat() const
{
    return FormatAs<WAVEFORMATEX>(*this, FORMAT_WaveFormatEx);
}

LPWSTR CopyTaskText(std::wstring_view text)
{
    auto copy = static_cast<LPWSTR>(CoTaskMemAlloc((text.size() + 1) * sizeof(WCHAR)));
    // copy returns the number of characters written, which is the terminator's index: "abc"
    // allocates 4 and sets copy[3].
    if (copy)
        copy[text.copy(copy, text.size())] = 0;
    return copy;
}
