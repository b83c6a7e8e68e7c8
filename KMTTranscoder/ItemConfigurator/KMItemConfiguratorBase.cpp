/*
 * Holds one node's metadata, options and named children, and answers clients' calls about them.
 * FinalConstruct makes the option container before any initialization can add an option to it, and
 * FinalRelease makes it let go of the node. The child list is guarded by the object's lock, which
 * must be recursive, since methods that hold it call HasChild, which takes it again.
 */
#include "KMTTranscoder/ItemConfigurator/KMItemConfiguratorBase.h"

#include "KMTTranscoder/ItemConfigurator/OptionEstimatedOutputSize.h"
#include "KMTTranscoder/Options/MetaDataOptions.h"
#include "Runtime/Foundation.h"
#include "Runtime/KMRuntimeLogger.h"

#include <algorithm>

HRESULT CKMItemConfiguratorBase::FinalConstruct()
{
    return CComUtils::CreateComObject<COptionContainer>(&m_pOptionContainer);
}

void CKMItemConfiguratorBase::FinalRelease()
{
    // Null when FinalConstruct failed. Otherwise a client may still hold the container after the
    // node is gone.
    if (m_pOptionContainer)
        m_pOptionContainer->ReleaseOwner();
}

HRESULT CKMItemConfiguratorBase::GetItemMetaData(IKMCFPropertyView** ppMetaData)
try
{
    KM_OUT(ppMetaData);
    MetadataList values;
    m_MetaData.GetMetaData(values);
    return MapToPropertyCollection(values, ppMetaData);
}
KM_END_METHOD

HRESULT CKMItemConfiguratorBase::GetItemOptions(IKMTranscoderOptions** ppOptions)
{
    KM_OUT(ppOptions);
    return m_pOptionContainer ? m_pOptionContainer->QueryInterface(ppOptions) : E_POINTER;
}

HRESULT CKMItemConfiguratorBase::GetChildCount(LONG* pCount)
{
    KM_OUT(pCount);
    const ObjectLock lock(this);
    *pCount = static_cast<LONG>(m_children.size());
    return S_OK;
}

HRESULT CKMItemConfiguratorBase::GetChildName(LONG index, BSTR* pName)
{
    const ObjectLock lock(this);
    if (!HasChild(index))
        return E_INVALIDARG;
    KM_OUT(pName);
    return CopyText(m_children[index].name.c_str(), pName);
}

HRESULT CKMItemConfiguratorBase::GetChild(BSTR name, IKMTranscoderItemConfigurator** ppChild)
{
    KM_OUT(ppChild);
    if (!name)
        return E_POINTER;
    const std::wstring_view wanted(name, SysStringLen(name));
    const ObjectLock lock(this);
    // An unknown name also gives S_OK, so the result alone doesn't tell whether a child was found.
    const auto found = std::ranges::find(m_children, wanted, &Child::name);
    return found == m_children.end() ? S_OK : found->item->QueryInterface(ppChild);
}

bool CKMItemConfiguratorBase::IsItemUsed()
{
    // False as well for a node without the option, such as the root of a disc.
    CComPtr<IKMTranscoderOptionUseItem> option;
    LONG use = 0;
    return SUCCEEDED(GetOptionById(this, KMT_OPTION_USEITEM, &option)) && SUCCEEDED(option->GetUseItem(&use)) &&
           use == 1;
}

void CKMItemConfiguratorBase::RemoveChild(LONG index)
{
    // Locals are destroyed in reverse order, so this must be declared before the lock.
    CComPtr<CKMItemConfiguratorBase> removed; // released without the lock
    const ObjectLock lock(this);
    if (!HasChild(index))
        return;
    removed.Swap(m_children[index].item);
    m_children.erase(m_children.begin() + index);
}

HRESULT CKMItemConfiguratorBase::InsertChild(LONG insertBefore, const wchar_t* label, CKMItemConfiguratorBase* item)
try
{
    const ObjectLock lock(this);
    std::wstring name;
    // With "File 1" and "File 3" left after a removal, the size is 2: "File 3" is tried first and
    // is taken, so the new child becomes "File 4". The lock covers search and insertion, so two
    // threads can't pick the same name.
    int number = static_cast<int>(m_children.size());
    do // after a removal the number may be taken
        name = KMRuntimeLogger::FormatString(label, ++number);
    while (std::ranges::find(m_children, name, &Child::name) != m_children.end());
    InsertChildAt(insertBefore, std::move(name), item);
    return S_OK;
}
KM_END_METHOD

HRESULT CKMItemConfiguratorBase::InitializeRoot()
try
{
    SetText(KMT_METADATA_ITEM_TYPE, KMT_ITEM_TYPE_ROOT);
    KM_TRY(AddOption<COptionEditMetaData>(KMT_OPTION_EDITMETADATA,
                                          [&](auto& option) { return option.Initialize(&m_MetaData); }));
    return AddOption<COptionEstimatedOutputSizeRoot>(KMT_OPTION_ESTIMATESIZE,
                                                     [&](auto& option) { return option.Initialize(this); });
}
KM_END_METHOD
