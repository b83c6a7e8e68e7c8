/*
 * Keeps the process-wide list of classes that FindClass and GetClasses search. A ClassRegistration
 * adds its entries under rising numbers and takes them out when it is destroyed; a ClassRemoval
 * hides a class id while it lives, without touching the entries. Both lookups go from the newest
 * entry back, so a later registration covers an earlier one with the same id until it goes. One
 * mutex guards the whole table, and lookups return copies that stay valid after it is released.
 */
#include <ClassTable.h>

#include <algorithm>
#include <map>
#include <mutex>

namespace
{
struct Table
{
    std::mutex mutex;
    std::map<size_t, ClassEntry> entries; // by the order of their registration
    std::vector<CLSID> removed;
    size_t next = 0;

    // The caller must hold the mutex.
    bool IsRemoved(REFCLSID clsid) const { return std::ranges::find(removed, clsid) != removed.end(); }
};

// Stays to the end of the process: registrations are static objects too.
Table& ClassTable()
{
    static Table& table = *new Table;
    return table;
}
} // namespace

ClassRegistration::ClassRegistration(ClassEntry entry) : ClassRegistration(std::vector{std::move(entry)}) {}

ClassRegistration::ClassRegistration(std::vector<ClassEntry> entries)
{
    Table& table = ClassTable();
    const std::lock_guard lock(table.mutex);
    for (ClassEntry& entry : entries)
    {
        m_entries.push_back(table.next);
        table.entries.emplace(table.next++, std::move(entry));
    }
}

ClassRegistration::~ClassRegistration()
{
    Table& table = ClassTable();
    const std::lock_guard lock(table.mutex);
    for (const size_t entry : m_entries)
        table.entries.erase(entry);
}

ClassRemoval::ClassRemoval(REFCLSID clsid) : m_clsid(clsid)
{
    Table& table = ClassTable();
    const std::lock_guard lock(table.mutex);
    table.removed.push_back(clsid);
}

ClassRemoval::~ClassRemoval()
{
    Table& table = ClassTable();
    const std::lock_guard lock(table.mutex);
    // Takes out one occurrence only: a class removed twice stays hidden until both removals are
    // gone.
    table.removed.erase(std::ranges::find(table.removed, m_clsid));
}

std::optional<ClassEntry> FindClass(REFCLSID clsid)
{
    Table& table = ClassTable();
    const std::lock_guard lock(table.mutex);
    if (!table.IsRemoved(clsid))
        for (auto entry = table.entries.rbegin(); entry != table.entries.rend(); ++entry)
            if (entry->second.clsid == clsid)
                return entry->second;
    return {};
}

std::vector<ClassEntry> GetClasses()
{
    std::vector<ClassEntry> classes;
    Table& table = ClassTable();
    {
        const std::lock_guard lock(table.mutex);
        for (auto entry = table.entries.rbegin(); entry != table.entries.rend(); ++entry)
            if (!table.IsRemoved(entry->second.clsid) &&
                std::ranges::find(classes, entry->second.clsid, &ClassEntry::clsid) == classes.end())
                classes.push_back(entry->second);
    }
    // Higher merit first, then by name, then by id. Ids are unique in the list by now, so the
    // order doesn't depend on the order of registration.
    std::ranges::sort(classes, [](const ClassEntry& a, const ClassEntry& b) {
        return a.merit != b.merit ? a.merit > b.merit : std::tie(a.name, a.clsid) < std::tie(b.name, b.clsid);
    });
    return classes;
}
