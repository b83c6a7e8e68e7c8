// What the file transcoder converts: a root, an item for each file, and below it a node for each stream.
#pragma once

#include "KMTTranscoder/ItemConfigurator/KMItemConfiguratorBase.h"

class CKMItemConfiguratorFileRoot : public CKMItemConfiguratorBase
{
public:
    static HRESULT Create(CKMItemConfiguratorFileRoot** ppRoot) { return CreateRoot(ppRoot); }
    HRESULT Initialize() { return InitializeRoot(); }

    // Reads the file; -1 adds it at the end. A file without picture and sound is refused.
    HRESULT AddChildItemConfigurator(LONG lInsertBefore, BSTR bstrUri);
};

class CKMItemConfiguratorFile : public CKMItemConfiguratorBase
{
public:
    HRESULT Initialize(BSTR bstrUri);

    // As the client gave it.
    const std::wstring& GetSourceUri() const { return m_strSourceUri; }

    bool m_bHasVideo = false;

private:
    std::wstring m_strSourceUri;
};

class CKMItemConfiguratorFileStreamVideo : public CKMItemConfiguratorBase
{
public:
    HRESULT Initialize(const std::wstring& format);
};

class CKMItemConfiguratorFileStreamAudio : public CKMItemConfiguratorBase
{
public:
    HRESULT Initialize(const std::wstring& language, const std::wstring& format);
};

class CKMItemConfiguratorFileStreamSubpicture : public CKMItemConfiguratorBase
{
public:
    HRESULT Initialize(const std::wstring& language);
};
