/*
 * Maps handle values to shared kernel objects behind one mutex. Adding an object stores a
 * reference under a new number, finding it hands out another reference, and closing drops the
 * table's own. An object therefore outlives its handle for as long as someone still holds it.
 */
#include "Handles.h"

#include <unordered_map>

namespace
{
struct HandleTable
{
    std::mutex mutex;
    std::unordered_map<HANDLE, std::shared_ptr<KernelObject>> objects;
    // Grows by 4 under the mutex: 4, 8, 12. Starting above zero keeps null from being a handle.
    uintptr_t next = 4;
};

// Lives to the end of the process: threads may still use handles while static objects are destroyed.
HandleTable& Table()
{
    static HandleTable& table = *new HandleTable;
    return table;
}
} // namespace

HANDLE AddHandle(std::shared_ptr<KernelObject> object)
{
    HandleTable& table = Table();
    const std::lock_guard lock(table.mutex);
    const HANDLE handle = reinterpret_cast<HANDLE>(table.next);
    table.objects.emplace(handle, std::move(object));
    table.next += 4;
    return handle;
}

std::shared_ptr<KernelObject> FindHandle(HANDLE handle)
{
    HandleTable& table = Table();
    const std::lock_guard lock(table.mutex);
    const auto found = table.objects.find(handle);
    return found == table.objects.end() ? nullptr : found->second;
}

BOOL CloseHandle(HANDLE handle)
{
    std::shared_ptr<KernelObject> object; // goes after the lock
    HandleTable& table = Table();
    {
        const std::lock_guard lock(table.mutex);
        if (const auto found = table.objects.find(handle); found != table.objects.end())
        {
            // Moved out because a destructor that came back to this table under the mutex would
            // deadlock.
            object = std::move(found->second);
            table.objects.erase(found);
        }
    }
    if (!object && handle != GetCurrentProcess())
    {
        SetLastError(ERROR_INVALID_HANDLE);
        return FALSE;
    }
    return TRUE;
}
