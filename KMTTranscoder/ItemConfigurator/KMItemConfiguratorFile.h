// What the file transcoder converts: a root, an item for each file, and below it a node for each stream.
#pragma once

#include "KMTTranscoder/Helper/Metadata/MetadataHelper.h"
#include "KMTTranscoder/ItemConfigurator/KMItemConfiguratorBase.h"
#include "Runtime/KMRuntimeLogger.h"

class COptionGenericProfile;

// The profile types for a file or timeline with such streams, and the default among them.
HRESULT AllowFileProfileTypes(COptionGenericProfile& option, bool hasVideo, bool hasAudio);

// An item that is a media file, whatever is done with it.
class CKMItemConfiguratorSourceFile : public CKMItemConfiguratorBase
{
public:
    // As the client gave it.
    const std::wstring& GetSourceUri() const { return m_strSourceUri; }

protected:
    // Takes the file's metadata; one without picture and sound is refused.
    HRESULT ReadSource(BSTR bstrUri, StreamCountInfo& streams,
                       const KMRuntimeLogger::Location& location = KMRuntimeLogger::Location::current());

    std::wstring m_strSourceUri;

private:
    CComVariant m_source; // what URI access has fetched from a server stays for all runs
};

class CKMItemConfiguratorFileRoot : public CKMItemConfiguratorBase
{
public:
    static HRESULT Create(CKMItemConfiguratorFileRoot** ppRoot) { return CreateRoot(ppRoot); }
    HRESULT Initialize() { return InitializeRoot(); }

    // Reads the file; -1 adds it at the end. A file without picture and sound is refused.
    HRESULT AddChildItemConfigurator(LONG lInsertBefore, BSTR bstrUri);
};

class CKMItemConfiguratorFile : public CKMItemConfiguratorSourceFile
{
public:
    HRESULT Initialize(BSTR bstrUri);

    bool m_bHasVideo = false;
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
