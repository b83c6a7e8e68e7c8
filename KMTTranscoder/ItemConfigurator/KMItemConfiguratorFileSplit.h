// What the file-split transcoder cuts: a root and an item for each file.
#pragma once

#include "KMTTranscoder/ItemConfigurator/KMItemConfiguratorFile.h"

class CKMItemConfiguratorFileSplitRoot : public CKMItemConfiguratorBase
{
public:
    static HRESULT Create(CKMItemConfiguratorFileSplitRoot** ppRoot) { return CreateRoot(ppRoot); }
    HRESULT Initialize();

    // Reads the file; -1 adds it at the end. A file without picture and sound is refused.
    HRESULT AddChildItemConfigurator(LONG lInsertBefore, BSTR bstrUri);
};

class CKMItemConfiguratorFileSplit : public CKMItemConfiguratorSourceFile
{
public:
    HRESULT Initialize(BSTR bstrUri);
};
