// What the file-split transcoder cuts: a root and an item for each file.
#pragma once

#include "KMTTranscoder/ItemConfigurator/KMItemConfiguratorBase.h"

class CKMItemConfiguratorFileSplitRoot : public CKMItemConfiguratorBase
{
public:
    static HRESULT Create(CKMItemConfiguratorFileSplitRoot** ppRoot) { return CreateRoot(ppRoot); }
    HRESULT Initialize();

    // Reads the file; -1 adds it at the end. A file without picture and sound is refused.
    HRESULT AddChildItemConfigurator(LONG lInsertBefore, BSTR bstrUri);
};

class CKMItemConfiguratorFileSplit : public CKMItemConfiguratorBase
{
public:
    HRESULT Initialize(BSTR bstrUri);

    // As the client gave it.
    const std::wstring& GetSourceUri() const { return m_strSourceUri; }

private:
    std::wstring m_strSourceUri;
};
