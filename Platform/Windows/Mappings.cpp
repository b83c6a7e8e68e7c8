// Memory shared between processes by name.
#include "NamedObjects.h"

#include <map>

namespace
{
// Ties shared memory to a handle. The handle table and the views share ownership of it, and the
// memory is released after the last of them lets go.
class Mapping final : public KernelObject
{
public:
    static constexpr const wchar_t* kind = L"mapping";
    explicit Mapping(std::shared_ptr<SharedMemory> memory) : m_memory(std::move(memory)) {}
    const SharedMemory& Memory() const { return *m_memory; }

private:
    std::shared_ptr<SharedMemory> m_memory;
};

// A view keeps its mapping, also when the handle is closed.
struct Views
{
    std::mutex mutex;
    // Keyed by the view's address. It is a multimap because views with the same offset into one
    // mapping have the same address, and each needs its own entry.
    std::multimap<const void*, std::shared_ptr<Mapping>> mappings;
};

Views& AllViews()
{
    static Views& views = *new Views;
    return views;
}

HANDLE OpenMapping(LPCWSTR name, size_t size, bool create)
{
    bool existed = false;
    const auto make = [](std::shared_ptr<SharedMemory> memory, bool) {
        return std::make_shared<Mapping>(std::move(memory));
    };
    std::shared_ptr<Mapping> mapping;
    // Without a name the memory is new and private to whoever holds the handle, so nothing is
    // looked up.
    if (name && *name)
        mapping = FindOrMakeNamed<Mapping>(name, size, create, &existed, make);
    else if (auto memory = SharedMemory::Open({}, size, true, &existed))
        mapping = make(std::move(memory), true);
    if (!mapping)
        return nullptr;
    // Set on success too: the handle alone doesn't tell a caller of CreateFileMappingW whether the
    // mapping is new or was there before.
    SetLastError(create && existed ? ERROR_ALREADY_EXISTS : ERROR_SUCCESS);
    return AddHandle(mapping);
}
} // namespace

HANDLE CreateFileMappingW(HANDLE file, void* security, DWORD protect, DWORD sizeHigh, DWORD sizeLow, LPCWSTR name)
{
    const uint64_t size = static_cast<uint64_t>(sizeHigh) << 32 | sizeLow;
    if (file != INVALID_HANDLE_VALUE || protect != PAGE_READWRITE || size == 0) // files aren't mapped this way
    {
        SetLastError(ERROR_INVALID_PARAMETER);
        return nullptr;
    }
    return OpenMapping(name, size, true);
}

HANDLE OpenFileMappingW(DWORD access, BOOL inherit, LPCWSTR name)
{
    if (!name || !*name)
    {
        SetLastError(ERROR_INVALID_PARAMETER);
        return nullptr;
    }
    // The size of 0 isn't used for memory that exists, which keeps the size it was made with.
    return OpenMapping(name, 0, false);
}

void* MapViewOfFile(HANDLE mapping, DWORD access, DWORD offsetHigh, DWORD offsetLow, SIZE_T size)
{
    auto object = ObjectOf<Mapping>(mapping);
    if (!object)
        return nullptr;
    const uint64_t offset = static_cast<uint64_t>(offsetHigh) << 32 | offsetLow;
    const uint64_t whole = object->Memory().Size();
    // Comparing with what is left after the offset can't overflow, as offset + size could. With
    // 4096 bytes in all and an offset of 4000, 96 are left and a size of 100 is refused.
    if (offset > whole || size > whole - offset)
    {
        SetLastError(ERROR_ACCESS_DENIED);
        return nullptr;
    }
    // A view is a pointer into the block that is already mapped, so the offset needs no alignment
    // to pages.
    void* view = static_cast<char*>(object->Memory().Data()) + offset;
    Views& views = AllViews();
    const std::lock_guard lock(views.mutex);
    views.mappings.emplace(view, std::move(object));
    return view;
}

BOOL UnmapViewOfFile(const void* view)
{
    Views& views = AllViews();
    std::shared_ptr<Mapping> mapping; // goes after the lock
    const std::lock_guard lock(views.mutex);
    const auto found = views.mappings.find(view);
    if (found == views.mappings.end())
    {
        SetLastError(ERROR_INVALID_PARAMETER);
        return FALSE;
    }
    // Letting go of the last reference may unmap the memory and wait for the lock file of the
    // shared names, so that is put off until the mutex is free. One call ends one view, even if
    // others have the same address.
    mapping = std::move(found->second);
    views.mappings.erase(found);
    return TRUE;
}
