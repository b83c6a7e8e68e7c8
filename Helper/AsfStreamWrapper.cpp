/*
 * Finds the send time of an ASF stream's first packet and gives out a stream that reads those four
 * bytes as zeros. FindFirstSendTime supplies the offset and rewinds; Create needs that offset and
 * a stream at position 0. The wrapper keeps its target in the Global Interface Table, since its
 * free-threaded marshaler lets other apartments call it directly; Read fetches a pointer that is
 * valid for the calling thread.
 */
#include "Helper/AsfStreamWrapper.h"

#include "Runtime/KMRuntimeLogger.h"

#include <comutils.h>

#include <algorithm>

namespace
{
constexpr GUID HeaderObject = "{75B22630-668E-11CF-A6D9-00AA0062CE6C}"_guid;
constexpr GUID DataObject = "{75B22636-668E-11CF-A6D9-00AA0062CE6C}"_guid;
constexpr ULONG PacketsOffset = 50; // from the start of the data object
constexpr ULONG SendTimeSize = 4;

struct ObjectHeader
{
    GUID id;
    ULONGLONG size; // of the whole object
};
static_assert(sizeof(ObjectHeader) == 24);

HRESULT SeekTo(IStream* pStream, ULONGLONG position)
{
    ULARGE_INTEGER reached{};
    KM_TRY(pStream->Seek({static_cast<LONGLONG>(position)}, STREAM_SEEK_SET, &reached));
    return reached.QuadPart == position ? S_OK : E_UNEXPECTED;
}

// Sizes come from the file: one that leads beyond any position is refused.
HRESULT Skip(IStream* pStream, ULONGLONG& position, ULONGLONG size)
{
    // position never exceeds INT64_MAX, so this subtraction can't wrap, while position + size
    // could.
    if (size > INT64_MAX - position)
        return E_UNEXPECTED;
    return SeekTo(pStream, position += size);
}

HRESULT ReadAll(IStream* pStream, void* buffer, ULONG size, HRESULT hrTooShort = E_UNEXPECTED)
{
    ULONG read = 0;
    KM_TRY(pStream->Read(buffer, size, &read));
    return read == size ? S_OK : hrTooShort;
}

HRESULT SeekFirstSendTime(IStream* pStream, ULONGLONG& position)
{
    position = 0;
    KM_TRY(SeekTo(pStream, position));
    ObjectHeader object{};
    KM_TRY(ReadAll(pStream, &object, sizeof object, E_FAIL));
    if (object.id != HeaderObject || object.size < sizeof object)
        return E_FAIL;
    while (object.id != DataObject)
    {
        // position is still at the object's start, though 24 bytes have been read, so the whole
        // size leads to the next object: a header of 5000 bytes puts it at 5000.
        KM_TRY(Skip(pStream, position, object.size));
        KM_TRY(ReadAll(pStream, &object, sizeof object));
        // A size of 0 would bring the same object back forever.
        if (object.size < sizeof object)
            return E_UNEXPECTED;
    }
    if (object.size < PacketsOffset)
        return E_FAIL;

    KM_TRY(Skip(pStream, position, PacketsOffset));
    BYTE flags = 0, propertyFlags = 0;
    KM_TRY(ReadAll(pStream, &flags, 1));
    ++position;
    if (flags & 0x80) // error correction data comes first
    {
        // The low four bits give the length: flags of 0x82 skip 2 bytes, and the next byte
        // replaces the flags.
        KM_TRY(Skip(pStream, position, flags & 0xF));
        KM_TRY(ReadAll(pStream, &flags, 1));
        ++position;
    }
    KM_TRY(ReadAll(pStream, &propertyFlags, 1));
    ++position;
    static constexpr BYTE fieldSizes[] = {0, 1, 2, 4};
    // Each two-bit code picks a field's size: flags of 0x11 hold only code 2, in bits 3 and 4, so
    // 2 bytes are passed.
    KM_TRY(
        Skip(pStream, position, fieldSizes[flags >> 5 & 3] + fieldSizes[flags >> 1 & 3] + fieldSizes[flags >> 3 & 3]));
    ULONG sendTime = 0;
    // position stays in front of these bytes, as it becomes the caller's offset. It counts only on
    // success: a single payload or a time below 0x80000000 gives E_FAIL.
    KM_TRY(ReadAll(pStream, &sendTime, SendTimeSize));
    const bool hasMultiplePayloads = flags & 1;
    return hasMultiplePayloads && sendTime >= 0x80000000 ? S_OK : E_FAIL;
}

HRESULT GetGlobalInterfaceTable(CComPtr<IGlobalInterfaceTable>& pTable)
{
    return pTable.CoCreateInstance(CLSID_StdGlobalInterfaceTable, nullptr, CLSCTX_INPROC_SERVER);
}
} // namespace

HRESULT CAsfStreamWrapper::FindFirstSendTime(IStream* pStream, ULONGLONG* pOffset)
{
    if (!pStream || !pOffset)
        return E_POINTER;
    const HRESULT hr = SeekFirstSendTime(pStream, *pOffset);
    // The stream is rewound after a failure too; a failed rewind replaces only a success, so the
    // first error stays.
    return FAILED(SeekTo(pStream, 0)) && SUCCEEDED(hr) ? E_UNEXPECTED : hr;
}

HRESULT CAsfStreamWrapper::Create(IStream* pStream, const ULONGLONG* pOffset, IStream** ppStream)
{
    if (!pStream || !pOffset || !ppStream)
        return E_POINTER;
    *ppStream = nullptr;
    CComPtr<CComObject<CAsfStreamWrapper>> pWrapper;
    KM_TRY(CComUtils::CreateComObject(&pWrapper));
    KM_TRY(pWrapper->Initialize(pStream, *pOffset));
    ULARGE_INTEGER position{};
    KM_TRY(pStream->Seek({0}, STREAM_SEEK_CUR, &position));
    return position.QuadPart == 0 ? pWrapper.QueryInterface(ppStream) : E_UNEXPECTED;
}

HRESULT CAsfStreamWrapper::FinalConstruct()
{
    return CoCreateFreeThreadedMarshaler(GetUnknown(), &m_pMarshaler);
}

void CAsfStreamWrapper::FinalRelease()
{
    CComPtr<IGlobalInterfaceTable> pTable;
    // The table holds a reference to the target until this call; a cookie of 0 means that none was
    // registered.
    if (m_cookie && SUCCEEDED(GetGlobalInterfaceTable(pTable)))
        pTable->RevokeInterfaceFromGlobal(m_cookie);
}

HRESULT CAsfStreamWrapper::Initialize(IStream* pStream, ULONGLONG offset)
{
    m_blankOffset = offset;
    CComPtr<IGlobalInterfaceTable> pTable;
    KM_TRY(GetGlobalInterfaceTable(pTable));
    return pTable->RegisterInterfaceInGlobal(pStream, IStream::iid, &m_cookie);
}

HRESULT CAsfStreamWrapper::GetTargetStream(IStream** ppStream)
{
    CComPtr<IGlobalInterfaceTable> pTable;
    KM_TRY(GetGlobalInterfaceTable(pTable));
    return pTable->GetInterfaceFromGlobal(m_cookie, IID_PPV_ARGS(ppStream));
}

HRESULT CAsfStreamWrapper::Read(void* buffer, ULONG size, ULONG* read)
{
    CComPtr<IStream> pStream;
    KM_TRY(GetTargetStream(&pStream));
    ULARGE_INTEGER position{};
    const bool knowsPosition = SUCCEEDED(pStream->Seek({0}, STREAM_SEEK_CUR, &position));
    const HRESULT hr = pStream->Read(buffer, size, read);
    if (buffer && knowsPosition)
    {
        const ULONGLONG start = position.QuadPart;
        // Cuts the blank range to the request: with the send time at 1000, a read of 100 bytes
        // from 950 gets zeros at 50 to 53, and one from 1002 at 0 and 1. The size asked for is the
        // limit, so the zeros stay within the buffer after a short read.
        const ULONGLONG from = std::max(start, m_blankOffset);
        const ULONGLONG to = std::min(start + size, m_blankOffset + SendTimeSize);
        if (from < to)
            std::memset(static_cast<BYTE*>(buffer) + (from - start), 0, to - from);
    }
    return hr;
}

HRESULT CAsfStreamWrapper::Clone(IStream** out)
{
    KM_OUT(out);
    CComPtr<IStream> pClone;
    KM_TRY(Forward(&IStream::Clone, &pClone.p));
    CComPtr<CComObject<CAsfStreamWrapper>> pWrapper;
    KM_TRY(CComUtils::CreateComObject(&pWrapper));
    // The clone needs a cookie of its own and the same offset, or its reader would see the real
    // send time.
    KM_TRY(pWrapper->Initialize(pClone, m_blankOffset));
    return pWrapper.QueryInterface(out);
}
