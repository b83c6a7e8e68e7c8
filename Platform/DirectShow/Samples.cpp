// Samples in memory and the allocator that hands them out.
#include "DirectShow/Samples.h"
#include "DirectShow/Objects.h"

// The interface is handed out with a reference. Other interfaces are refused and leave the
// caller's pointer null.
HRESULT CSampleBase::QueryInterface(REFIID id, void** out)
{
    if (!out)
        return E_POINTER;
    *out = nullptr;
    return id == IUnknown::iid || id == IMediaSample::iid ? GetInterface(this, out) : E_NOINTERFACE;
}

// A null start clears both times, even if an end is given, because an end has no meaning alone.
void CSampleBase::Range::Set(const LONGLONG* newStart, const LONGLONG* newEnd)
{
    start = newStart ? *newStart : None;
    end = newStart && newEnd ? *newEnd : None;
}
// A missing start gives the caller's own error code and leaves both outputs alone. A missing end
// is made up as one unit after the start, with a success code that says so: a start of 500 gives
// 500 and 501 with VFW_S_NO_STOP_TIME.
HRESULT CSampleBase::Range::Get(LONGLONG* outStart, LONGLONG* outEnd, HRESULT ifNone) const
{
    if (!outStart || !outEnd)
        return E_POINTER;
    if (start == None)
        return ifNone;
    *outStart = start;
    *outEnd = end == None ? start + 1 : end;
    return end == None ? VFW_S_NO_STOP_TIME : S_OK;
}

HRESULT CSampleBase::GetTime(REFERENCE_TIME* start, REFERENCE_TIME* end)
{
    return m_time.Get(start, end, VFW_E_SAMPLE_TIME_NOT_SET);
}
HRESULT CSampleBase::SetTime(REFERENCE_TIME* start, REFERENCE_TIME* end)
{
    m_time.Set(start, end);
    return S_OK;
}
HRESULT CSampleBase::GetMediaTime(LONGLONG* start, LONGLONG* end)
{
    return m_mediaTime.Get(start, end, VFW_E_MEDIA_TIME_NOT_SET);
}
HRESULT CSampleBase::SetMediaTime(LONGLONG* start, LONGLONG* end)
{
    m_mediaTime.Set(start, end);
    return S_OK;
}
HRESULT CSampleBase::SetSyncPoint(BOOL isSyncPoint)
{
    m_isSyncPoint = isSyncPoint;
    return S_OK;
}
HRESULT CSampleBase::SetPreroll(BOOL isPreroll)
{
    m_isPreroll = isPreroll;
    return S_OK;
}
HRESULT CSampleBase::SetDiscontinuity(BOOL discontinuity)
{
    m_isDiscontinuity = discontinuity;
    return S_OK;
}
HRESULT CSampleBase::GetMediaType(AM_MEDIA_TYPE** type)
{
    if (!type)
        return E_POINTER;
    *type = nullptr;
    // No type means no change of type, which is a success with a null pointer, so callers have to
    // look at the pointer too. Otherwise they get a copy of their own to free.
    if (!m_hasType)
        return S_FALSE;
    *type = CreateMediaType(&m_type);
    return *type ? S_OK : E_OUTOFMEMORY;
}
// Null takes the type away. Only the flag is cleared then, and the old contents of m_type no
// longer count.
HRESULT CSampleBase::SetMediaType(AM_MEDIA_TYPE* type)
{
    m_hasType = type != nullptr;
    return type ? m_type.Set(*type) : S_OK;
}
void CSampleBase::ResetProperties()
{
    m_time = m_mediaTime = {};
    m_isSyncPoint = m_isPreroll = m_isDiscontinuity = m_hasType = false;
}

// ------------------------------------------------------------------------------------------------------- the allocator
namespace
{
class CMemoryAllocator;

// One buffer of the allocator. Its count starts at 0 and is raised by HandOut. When it falls back
// to 0, the sample returns to the allocator instead of deleting itself, so the same object can be
// handed out many times.
class CMemorySample final : public CSampleBase
{
public:
    CMemorySample(CMemoryAllocator* allocator, const ALLOCATOR_PROPERTIES& properties);
    ULONG AddRef() override { return static_cast<ULONG>(++m_count); }
    ULONG Release() override;
    HRESULT GetPointer(BYTE** out) override
    {
        if (!out)
            return E_POINTER;
        *out = m_data;
        return S_OK;
    }
    LONG GetSize() override { return m_size; }
    LONG GetActualDataLength() override { return m_length; }
    HRESULT SetActualDataLength(LONG length) override
    {
        // The limit is the size that was asked for, not the larger block that was allocated for
        // prefix and alignment.
        if (length < 0 || length > m_size)
            return VFW_E_BUFFER_OVERFLOW;
        m_length = length;
        return S_OK;
    }
    void HandOut() // a buffer starts afresh each time
    {
        ResetProperties();
        m_length = m_size;
        AddRef();
    }

private:
    CMemoryAllocator* m_allocator; // held while the sample is out
    std::atomic<LONG> m_count{0};
    std::unique_ptr<BYTE[]> m_memory;
    BYTE* m_data;
    LONG m_size, m_length;
};

// One lock around the list of free samples. A sample that is out holds the allocator.
class CMemoryAllocator final : public IMemAllocator
{
public:
    HRESULT QueryInterface(REFIID id, void** out) override
    {
        if (!out)
            return E_POINTER;
        *out = nullptr;
        return id == IUnknown::iid || id == IMemAllocator::iid ? GetInterface(this, out) : E_NOINTERFACE;
    }
    ULONG AddRef() override { return static_cast<ULONG>(++m_count); }
    // The count can't reach 0 while a sample is out, since each of those holds a reference. Free
    // samples hold none, so they don't keep the allocator alive and are deleted with it.
    ULONG Release() override
    {
        const LONG count = --m_count;
        if (count == 0)
            delete this;
        return static_cast<ULONG>(count);
    }

    HRESULT SetProperties(ALLOCATOR_PROPERTIES* request, ALLOCATOR_PROPERTIES* actual) override
    {
        if (!request || !actual)
            return E_POINTER;
        *actual = {};
        // An alignment of 0 or less counts as 1. The last test lets only powers of two through: 16
        // & 15 is 0, but 12 & 11 is 8 and is refused.
        const LONG align = std::max(request->cbAlign, 1);
        if (request->cBuffers < 1 || request->cbBuffer < 1 || request->cbPrefix < 0 || (align & (align - 1)) != 0)
            return E_INVALIDARG;
        const std::lock_guard lock(m_lock);
        // Samples that are out still have the old sizes, so the properties stay fixed until the
        // last one is back, even after a Decommit.
        if (m_committed || m_out != 0)
            return VFW_E_ALREADY_COMMITTED;
        m_free.clear();
        m_properties = {request->cBuffers, request->cbBuffer, align, request->cbPrefix};
        *actual = m_properties;
        return S_OK;
    }
    HRESULT GetProperties(ALLOCATOR_PROPERTIES* properties) override
    {
        if (!properties)
            return E_POINTER;
        const std::lock_guard lock(m_lock);
        *properties = m_properties;
        return S_OK;
    }
    HRESULT Commit() override
    {
        const std::lock_guard lock(m_lock);
        // The count is 0 until SetProperties has succeeded once.
        if (m_properties.cBuffers == 0)
            return VFW_E_SIZENOTSET;
        m_committed = true;
        return Guarded([&] {
            // Room for all buffers is made now, so that ReleaseBuffer can put a sample back
            // without allocating. The buffers themselves are made in GetBuffer, when first needed.
            m_free.reserve(static_cast<size_t>(m_properties.cBuffers));
            return S_OK;
        });
    }
    HRESULT Decommit() override
    {
        {
            const std::lock_guard lock(m_lock);
            m_committed = false;
            m_free.clear();
        }
        // Everyone who waits in GetBuffer has to wake and leave with VFW_E_NOT_COMMITTED, so
        // waking one isn't enough. Samples that are out stay valid until they are released.
        m_changed.notify_all();
        return S_OK;
    }
    HRESULT GetBuffer(IMediaSample** sample, REFERENCE_TIME*, REFERENCE_TIME*, DWORD flags) override
    {
        if (!sample)
            return E_POINTER;
        *sample = nullptr;
        return Guarded([&] {
            std::unique_lock lock(m_lock);
            // Being decommitted also counts as ready, or a waiting thread would never leave. With
            // three buffers and one out, a second can be had at once, reused or new; with three
            // out, the caller waits.
            const auto isReady = [&] { return !m_committed || !m_free.empty() || m_out < m_properties.cBuffers; };
            if (flags & AM_GBF_NOWAIT && !isReady())
                return VFW_E_TIMEOUT;
            m_changed.wait(lock, isReady);
            if (!m_committed)
                return VFW_E_NOT_COMMITTED;
            // A new buffer is made only when none is free, so free and used ones together never
            // exceed cBuffers. If memory runs out here, nothing has been counted yet.
            if (m_free.empty())
                m_free.push_back(std::make_unique<CMemorySample>(this, m_properties));
            CMemorySample* free = m_free.back().release();
            m_free.pop_back();
            ++m_out;
            // The reference that the sample holds on the allocator; ReleaseBuffer gives it back.
            AddRef();
            free->HandOut();
            *sample = free;
            return S_OK;
        });
    }
    HRESULT ReleaseBuffer(IMediaSample* sample) override
    {
        {
            // Takes ownership first. Being declared before the lock, a sample that isn't kept is
            // deleted after the lock is released. The cast requires one of this allocator's own
            // samples, with no references left.
            std::unique_ptr<CMemorySample> back(static_cast<CMemorySample*>(sample));
            const std::lock_guard lock(m_lock);
            --m_out;
            // Buffers from before a Decommit aren't used again.
            if (m_committed && m_free.size() < m_free.capacity())
                m_free.push_back(std::move(back));
        }
        // One buffer came back, so one waiting thread can go on. This has to come before Release,
        // which may delete the allocator together with the condition variable.
        m_changed.notify_one();
        Release();
        return S_OK;
    }

private:
    std::atomic<LONG> m_count{0};
    std::mutex m_lock;
    std::condition_variable m_changed;
    ALLOCATOR_PROPERTIES m_properties{};
    bool m_committed = false;
    LONG m_out = 0;
    std::vector<std::unique_ptr<CMemorySample>> m_free;
};

// The block has room for the prefix, the data and the shift that alignment may cause, which is at
// most cbAlign - 1 bytes.
CMemorySample::CMemorySample(CMemoryAllocator* allocator, const ALLOCATOR_PROPERTIES& properties)
    : m_allocator(allocator), m_memory(std::make_unique_for_overwrite<BYTE[]>(
                                  static_cast<size_t>(properties.cbPrefix) + properties.cbBuffer + properties.cbAlign)),
      m_size(properties.cbBuffer), m_length(properties.cbBuffer)
{
    // The data, not the prefix, is aligned: a block at 0x1008 with a prefix of 4 and an alignment
    // of 16 gives 0x100C, rounded up to 0x1010. At least cbPrefix bytes stay in front of it.
    const auto start = reinterpret_cast<uintptr_t>(m_memory.get()) + properties.cbPrefix;
    const auto align = static_cast<uintptr_t>(properties.cbAlign);
    m_data = reinterpret_cast<BYTE*>((start + align - 1) & ~(align - 1));
}
ULONG CMemorySample::Release()
{
    // Kept in a local variable, because after ReleaseBuffer the sample may be deleted or in use by
    // someone else.
    const LONG count = --m_count;
    if (count == 0)
        m_allocator->ReleaseBuffer(this);
    return static_cast<ULONG>(count);
}
} // namespace

HRESULT CreateMemoryAllocator(IMemAllocator** out)
{
    if (!out)
        return E_POINTER;
    *out = nullptr;
    // The object starts with a count of 0. The temporary pointer takes the first reference and
    // CopyTo the caller's, so one remains when the temporary is gone.
    return Guarded([&] { return CComPtr<IMemAllocator>(new CMemoryAllocator).CopyTo(out); });
}
