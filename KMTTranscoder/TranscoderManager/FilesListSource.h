// The client's list of source files, kept as the children of a root item.
#pragma once

#include "Interfaces/KMTItems.h"
#include "KMTTranscoder/TranscoderManager/TargetFile.h"
#include "KMTTranscoder/TranscoderManager/TargetNaming.h"
#include "Runtime/Foundation.h"
#include "Runtime/KMRuntimeLogger.h"

#include <atlbase.h>

// AddFile belongs to the kind of transcoder: each makes other items.
template <class Root, class Item> class CFilesListSource : public IKMTranscoderConfiguratorSourceFilesList
{
public:
    HRESULT GetFilesCount(LONG* pCount) override
    {
        if (!pCount)
            return E_POINTER;
        *pCount = 0;
        return m_pRootFileItem ? m_pRootFileItem->GetChildCount(pCount) : E_POINTER;
    }
    HRESULT GetFile(LONG index, BSTR* pUri) override
    {
        const CComPtr<Item> pItem = m_pRootFileItem ? m_pRootFileItem->template GetChildAs<Item>(index) : nullptr;
        if (!pItem || !pUri)
            return E_POINTER;
        return CopyText(pItem->GetSourceUri().c_str(), pUri);
    }
    HRESULT RemoveFile(LONG index) override
    {
        if (!m_pRootFileItem)
            return E_POINTER;
        m_pRootFileItem->RemoveChild(index);
        return S_OK;
    }

protected:
    // What an item's output is called unless the client says otherwise.
    static std::wstring GetDefaultName(const std::wstring& source, LONG index)
    {
        const std::wstring title = GetFileTitle(source.c_str());
        return title.empty() ? KMRuntimeLogger::FormatString(L"File %d", index + 1) : title;
    }
    // Those of unused items too.
    void ProtectSources(CProtectedFiles& protectedFiles)
    {
        for (LONG i = 0; const CComPtr<Item> pItem = m_pRootFileItem->template GetChildAs<Item>(i); ++i)
            protectedFiles.ProtectSource(pItem->GetSourceUri());
    }
    HRESULT GetRootItem(IKMTranscoderItemConfigurator** ppRoot)
    {
        if (!ppRoot)
            return E_POINTER;
        *ppRoot = nullptr;
        return m_pRootFileItem ? m_pRootFileItem.QueryInterface(ppRoot) : E_POINTER;
    }

    CComPtr<Root> m_pRootFileItem;
};
