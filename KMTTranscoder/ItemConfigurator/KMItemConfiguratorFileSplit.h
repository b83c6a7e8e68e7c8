// What the file-split transcoder cuts: a root and an item for each file.
#pragma once

#include "KMTTranscoder/ItemConfigurator/KMItemConfiguratorFile.h"
#include "KMTTranscoder/ItemConfigurator/KMItemConfiguratorPlainFileRoot.h"

class CKMItemConfiguratorFileSplit : public CKMItemConfiguratorSourceFile
{
public:
    HRESULT Initialize(BSTR bstrUri);
};

using CKMItemConfiguratorFileSplitRoot = CKMItemConfiguratorPlainFileRoot<CKMItemConfiguratorFileSplit>;
