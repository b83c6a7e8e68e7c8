// A node in the tree of what a transcoder converts: its metadata, its options and its named children.
#pragma once

#include "KMTTranscoder/Options/MetaDataMap.h"
#include "KMTTranscoder/Options/OptionContainer.h"

#include <comutils.h>

#include <string>
#include <vector>

// An item is filled before it joins the tree. Clients add and remove children while a run begins, so the object's lock
// guards them.
class CKMItemConfiguratorBase : public CComObjectRootEx<CComMultiThreadModel>, public IKMTranscoderItemConfigurator
{
public:
    BEGIN_COM_MAP(CKMItemConfiguratorBase)
    COM_INTERFACE_ENTRY(IKMTranscoderItemConfigurator)
    END_COM_MAP()

    HRESULT FinalConstruct();
    void FinalRelease();

    HRESULT GetItemMetaData(IKMCFPropertyView** ppMetaData) override;
    HRESULT GetItemOptions(IKMTranscoderOptions** ppOptions) override;
    HRESULT GetChildCount(LONG* pCount) override;
    HRESULT GetChildName(LONG index, BSTR* pName) override;
    HRESULT GetChild(BSTR name, IKMTranscoderItemConfigurator** ppChild) override;

    // Its use-item option says 1.
    bool IsItemUsed();
    // Null for an index that no child has, and for a child of another class.
    template <class Item> CComPtr<Item> GetChildAs(LONG index) const
    {
        const ObjectLock lock(this);
        return HasChild(index) ? dynamic_cast<Item*>(m_children[index].item.p) : nullptr;
    }
    void RemoveChild(LONG index);

    struct Child
    {
        std::wstring name;
        CComPtr<CKMItemConfiguratorBase> item;
    };
    // As they are now.
    std::vector<Child> GetChildren() const
    {
        const ObjectLock lock(this);
        return m_children;
    }

    CMetaDataMap m_MetaData;

protected:
    bool HasChild(LONG index) const
    {
        const ObjectLock lock(this);
        return index >= 0 && static_cast<size_t>(index) < m_children.size();
    }

    // A new root with its metadata and options, made by the root class's Initialize.
    template <class Root, class... Source> static HRESULT CreateRoot(Root** ppRoot, const Source&... source);
    // For roots with a size estimate: type, metadata editing, and the sum of the items' estimates.
    HRESULT InitializeRoot();

    // Adds a new item once its Initialize has taken the source. The name is the label, "File %d", with the number of
    // children before it plus 1. A negative index adds it at the end.
    template <class Item, class... Source>
    HRESULT AddChild(LONG insertBefore, const wchar_t* label, const Source&... source);
    void AppendChild(std::wstring name, CKMItemConfiguratorBase* item)
    {
        const ObjectLock lock(this);
        m_children.push_back({std::move(name), item});
    }
    // Before this one; an index that no child has is the end.
    void InsertChildAt(LONG index, std::wstring name, CKMItemConfiguratorBase* item)
    {
        const ObjectLock lock(this);
        m_children.insert(HasChild(index) ? m_children.begin() + index : m_children.end(), {std::move(name), item});
    }

    void SetText(const wchar_t* key, const std::wstring& text)
    {
        m_MetaData.SetMetaDataValue(key, CComVariant(text.c_str()));
    }
    template <class Option> HRESULT AddOption(const wchar_t* key)
    {
        return AddOption<Option>(key, [](Option&) { return S_OK; });
    }
    // setUp prepares the new option before anyone else sees it.
    template <class Option, class SetUp> HRESULT AddOption(const wchar_t* key, SetUp&& setUp);

    CComPtr<COptionContainer> m_pOptionContainer;

private:
    HRESULT InsertChild(LONG insertBefore, const wchar_t* label, CKMItemConfiguratorBase* item);

    std::vector<Child> m_children;
};

template <class Root, class... Source>
HRESULT CKMItemConfiguratorBase::CreateRoot(Root** ppRoot, const Source&... source)
{
    if (!ppRoot)
        return E_POINTER;
    *ppRoot = nullptr;
    CComPtr<Root> root;
    HRESULT hr = CComUtils::CreateComObject<Root>(&root);
    if (SUCCEEDED(hr))
        hr = root->Initialize(source...);
    if (SUCCEEDED(hr))
        *ppRoot = root.Detach();
    return hr;
}

template <class Item, class... Source>
HRESULT CKMItemConfiguratorBase::AddChild(LONG insertBefore, const wchar_t* label, const Source&... source)
{
    if (insertBefore >= 0 && !HasChild(insertBefore))
        return E_INVALIDARG;
    CComPtr<Item> item;
    HRESULT hr = CComUtils::CreateComObject<Item>(&item);
    if (SUCCEEDED(hr))
        hr = item->Initialize(source...);
    return FAILED(hr) ? hr : InsertChild(insertBefore, label, item);
}

template <class Option, class SetUp> HRESULT CKMItemConfiguratorBase::AddOption(const wchar_t* key, SetUp&& setUp)
{
    CComPtr<CComObject<Option>> option;
    HRESULT hr = CComUtils::CreateComObject<Option>(&option);
    if (SUCCEEDED(hr))
        hr = setUp(*option);
    return FAILED(hr) ? hr : m_pOptionContainer->AddOptionFromObject(key, option);
}
