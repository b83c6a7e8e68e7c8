// Memory that processes of one user share by name, for as long as one of them holds it.
#pragma once

#include "Handles.h"

#include <string>

class SharedMemory
{
public:
    // Zero-filled when it is new. An empty name gives memory of its own. Null and a last error when it can't be had.
    static std::shared_ptr<SharedMemory> Open(const std::wstring& name, size_t size, bool create, bool* existed);
    ~SharedMemory();
    SharedMemory(const SharedMemory&) = delete;
    SharedMemory& operator=(const SharedMemory&) = delete;

    void* Data() const { return m_data; }
    size_t Size() const { return m_size; }

private:
    SharedMemory() = default;
    bool Map(size_t size);

    std::string m_path;
    int m_file = -1;
    void* m_data = nullptr;
    size_t m_size = 0;
};

// The objects of this process by name: two handles to one name are one object, so signals inside the process are
// immediate.
struct NamedObjectTable
{
    static std::mutex& Lock();
    static std::weak_ptr<KernelObject>& Slot(const std::wstring& name);
};

// make(memory, isNew) builds the object around the shared memory when this process doesn't have it yet.
template <class Object, class Make>
std::shared_ptr<Object> FindOrMakeNamed(LPCWSTR name, size_t size, bool create, bool* existed, const Make& make)
{
    const std::wstring fullName = std::wstring(Object::kind) + L"-" + name;
    const std::lock_guard lock(NamedObjectTable::Lock());
    std::weak_ptr<KernelObject>& slot = NamedObjectTable::Slot(fullName);
    *existed = true;
    if (auto found = slot.lock())
        return std::static_pointer_cast<Object>(std::move(found));
    auto memory = SharedMemory::Open(fullName, size, create, existed);
    if (!memory && create) // /dev/shm is full or missing: then only this process knows the name
        memory = SharedMemory::Open({}, size, create, existed);
    if (!memory)
        return nullptr;
    std::shared_ptr<Object> object = make(std::move(memory), !*existed);
    slot = object;
    return object;
}
