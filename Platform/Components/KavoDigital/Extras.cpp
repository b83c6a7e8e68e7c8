// What is announced to the encoder through its profile: chapters and picture plug-ins.
#include "ParamSet.h"

#include "DirectShow/Objects.h"

#include <ClassTable.h>

#include <vector>

namespace Encoder
{
namespace
{
// Writes chapter.count, chapter.i.start (100 ns from the start of the range) and chapter.i.name into the group
// "chapters".
class Chapters : public CComObjectRoot, public IKDChapterList, public ParamSetHolder
{
public:
    BEGIN_COM_MAP(Chapters)
    COM_INTERFACE_ENTRY(IKDChapterList)
    COM_INTERFACE_ENTRY(IObjectParamSet)
    END_COM_MAP()

    HRESULT AddChapter(LONGLONG start, BSTR name) override
    {
        // Group and keys have to match what RenderPlan::GetChapters reads back.
        constexpr char group[] = "chapters";
        return Guarded([&] {
            // Reading the count, using it as the new number and raising it form one step. The lock
            // keeps two calls on this object from taking the same number.
            const ObjectLock lock(this);
            const CComPtr<IParamSet> set = Set();
            const LONG count = GetNumber(set, "chapter.count", group);
            const std::string chapter = "chapter." + std::to_string(count);
            // A LONGLONG makes a VT_I8 value, the type that RenderPlan::GetChapters asks for.
            const CComVariant time(start);
            set->SetValue((chapter + ".start").c_str(), &time, group);
            SetText(set, chapter + ".name", group, CComBSTR(name).Text());
            // Written last, so whoever goes by the count meets a chapter only after its start and
            // name were written. With a count of 2, the call writes chapter.2.start and
            // chapter.2.name, then sets the count to 3.
            SetNumber(set, "chapter.count", group, count + 1, VT_UI4);
            return S_OK;
        });
    }
};

struct Plugin
{
    CLSID clsid;
    std::wstring name;
};

// A record that its caller frees.
HRESULT HandOut(const Plugin& plugin, KDPluginInfo** info)
{
    // Made before the record, so that if this throws there is no record yet that would be lost.
    // Detach below then gives the text to the record, and the caller frees both.
    CComBSTR name(plugin.name);
    *info = static_cast<KDPluginInfo*>(CoTaskMemAlloc(sizeof(KDPluginInfo)));
    if (!*info)
        return E_OUTOFMEMORY;
    **info = {};
    (*info)->name = name.Detach();
    (*info)->clsid = plugin.clsid;
    return S_OK;
}

// Count and Get rest on List alone, which a derived class supplies. It builds a new vector at each
// call, so an index is only as good as the list of that moment.
class PluginList : public CComObjectRoot, public IKDPluginList
{
public:
    HRESULT Count(ULONG* count) override
    {
        // The comma stores the size first and then makes S_OK the result of the lambda.
        return count ? Guarded([&] { return *count = static_cast<ULONG>(List().size()), S_OK; }) : E_POINTER;
    }
    HRESULT Get(ULONG index, KDPluginInfo** info) override
    {
        if (!info)
            return E_POINTER;
        *info = nullptr;
        return Guarded([&] {
            // The index is tested against the same copy that it is then used on.
            const std::vector<Plugin> plugins = List();
            return index < plugins.size() ? HandOut(plugins[index], info) : E_INVALIDARG;
        });
    }

protected:
    virtual std::vector<Plugin> List() = 0;
};

// The installed ones.
class PluginLoader : public PluginList
{
public:
    BEGIN_COM_MAP(PluginLoader)
    COM_INTERFACE_ENTRY(IKDPluginList)
    END_COM_MAP()

    HRESULT Insert(ULONG, KDPluginInfo*) override { return E_NOTIMPL; }

protected:
    // The order gives the indexes: 0 is Color, 1 is Denoise. A name is more than a label: once
    // inserted into a profile, it becomes part of the group in which RenderPlan::AddPlugins looks
    // for the settings.
    std::vector<Plugin> List() override
    {
        return {{"{A4D3E27E-67BD-491F-8702-FAE9FE07C6D6}"_guid, L"Color"},
                {"{A4D3E27E-67BD-491F-8702-FAE9FE07C6D7}"_guid, L"Denoise"}};
    }
};

// Those of one profile. They stand in the profile's set, in the group that the proxy was given: plugin.count,
// plugin.i.clsid, plugin.i.name.
class PluginProxy : public PluginList, public IKDProfileExchange, public ParamSetHolder
{
public:
    BEGIN_COM_MAP(PluginProxy)
    COM_INTERFACE_ENTRY(IKDPluginList)
    COM_INTERFACE_ENTRY(IKDProfileExchange)
    COM_INTERFACE_ENTRY(IObjectParamSet)
    END_COM_MAP()

    HRESULT GetProfile(IKDProfile** out) override
    {
        const ObjectLock lock(this);
        // The caller gets a reference of its own. Before the first SetProfile there is none to
        // give, and it gets null.
        return m_profile.CopyTo(out);
    }
    HRESULT SetProfile(IKDProfile* profile) override
    {
        CComPtr<IKDProfile> taken(profile);
        const ObjectLock lock(this);
        // The old profile ends up in "taken", which is destroyed after the lock. Its release thus
        // runs with the lock already given back.
        m_profile.Swap(taken);
        return S_OK;
    }
    HRESULT Insert(ULONG index, KDPluginInfo* info) override
    {
        if (!info)
            return E_POINTER;
        return Guarded([&] {
            // Held from reading the list to writing the count, since the new places are worked out
            // from what was read.
            const ObjectLock lock(this);
            std::vector<Plugin> plugins = List();
            if (index > plugins.size())
                return E_INVALIDARG;
            // An index equal to the size is allowed and appends. The record stays the caller's:
            // its name is copied.
            plugins.insert(plugins.begin() + index, {info->clsid, CComBSTR(info->name).Text()});
            const CComPtr<IParamSet> set = Set();
            const std::optional<std::string> group = Group();
            // Points into "group", which has to live as long as it is used. Null means the null
            // group, which isn't the same as one with an empty name.
            const char* const name = group ? group->c_str() : nullptr;
            // Entries before the index keep their numbers and aren't written again. Inserting at 1
            // into a list of three writes plugin.1 to plugin.3, then the count 4.
            for (size_t i = index; i < plugins.size(); ++i)
            {
                const std::string plugin = "plugin." + std::to_string(i);
                SetText(set, plugin + ".clsid", name, GuidToText(plugins[i].clsid));
                SetText(set, plugin + ".name", name, plugins[i].name);
            }
            SetNumber(set, "plugin.count", name, static_cast<LONG>(plugins.size()), VT_UI4);
            return S_OK;
        });
    }

protected:
    std::vector<Plugin> List() override
    {
        const CComPtr<IParamSet> set = Set();
        const std::optional<std::string> group = Group();
        const char* const name = group ? group->c_str() : nullptr;
        std::vector<Plugin> plugins;
        // A set without the key gives 0, hence an empty list.
        const LONG count = GetNumber(set, "plugin.count", name);
        for (LONG i = 0; i < count; ++i)
        {
            const std::string plugin = "plugin." + std::to_string(i);
            plugins.push_back({GUID_NULL, GetText(set, plugin + ".name", name)});
            // The result isn't looked at: an entry stays in the list whatever its text holds, so
            // that place i in the vector is still plugin.i in the set.
            CLSIDFromString(GetText(set, plugin + ".clsid", name).c_str(), &plugins.back().clsid);
        }
        return plugins;
    }

private:
    // Kept for SetProfile and GetProfile only. The list itself is read from and written to Set().
    CComPtr<IKDProfile> m_profile;
};

const ClassRegistration registration(std::vector<ClassEntry>{
    {KavoDigital::CLSID_KavoDigital_Chapters, CreateComponent<Chapters>, L"Chapters"},
    {KavoDigital::CLSID_KavoDigital_PluginLoader, CreateComponent<PluginLoader>, L"Installed plug-ins"},
    {KavoDigital::CLSID_KavoDigital_PluginProxy, CreateComponent<PluginProxy>, L"Plug-ins of a profile"}});
} // namespace
} // namespace Encoder
