// Converts media files, each with the options and the profile of its item.
#include "KMTTranscoder/Helper/EncoderCapabilities/OptionKavoDigitalExtraProfile.h"
#include "KMTTranscoder/ItemConfigurator/KMItemConfiguratorFile.h"
#include "KMTTranscoder/ItemProcessor/KMItemProcessorFile.h"
#include "KMTTranscoder/TranscoderManager/FilesListSource.h"
#include "KMTTranscoder/TranscoderManager/KMTranscoderBase.h"
#include "KMTTranscoder/TranscoderManager/TranscoderKinds.h"

namespace
{
// Converts one file. It holds a reference to its item, so the item's options stay available even
// if the item is taken off the list.
class CTranscoderJobFile : public CTranscoderGraphJob
{
public:
    CTranscoderJobFile(CTranscoderProgress* pProgress, CKMItemConfiguratorFile* pItem, std::wstring strTargetPath,
                       std::shared_ptr<CExistingTargets> pExistingTargets)
        : CTranscoderGraphJob(pProgress, std::move(strTargetPath), std::move(pExistingTargets)), m_pItem(pItem)
    {
    }

    HRESULT OnBeginTranscode(bool* bSkipThisJob) override
    {
        // The source address is read from the item when the processor is made, not when the job
        // is. The text behind c_str() lives only until the processor's constructor has returned.
        const auto makeProcessor = [this](const wchar_t* path) {
            return std::make_unique<CKMItemProcessorFile>(m_pProgress, m_pItem, m_pItem->GetSourceUri().c_str(), path);
        };
        return BeginTranscode(bSkipThisJob, makeProcessor, L"m_pItemProcessorFile->CreateGraph()");
    }

private:
    const CComPtr<CKMItemConfiguratorFile> m_pItem;
};

class CKMTranscoderFile : public CKMTranscoderBase,
                          public CFilesListSource<CKMItemConfiguratorFileRoot, CKMItemConfiguratorFile>
{
public:
    // The interface for the list of files is answered here, and requests for any other go on to
    // the map of the base.
    BEGIN_COM_MAP(CKMTranscoderFile)
    COM_INTERFACE_ENTRY(IKMTranscoderConfiguratorSourceFilesList)
    COM_INTERFACE_ENTRY_CHAIN(CKMTranscoderBase)
    END_COM_MAP()

    CKMTranscoderFile() : CKMTranscoderBase({KMT_CONFIGURATOR_SOURCE_FILESLIST}, {KMT_CONFIGURATOR_FOLDERPATH}) {}

    // The root item is made last. If an earlier step fails there is none, which is why AddFile
    // checks for it.
    HRESULT FinalConstruct()
    {
        KM_TRY(CKMTranscoderBase::FinalConstruct());
        KM_TRY(AddOption(KMT_OPTION_ACTIONONERROR, &m_pOptionActionOnError));
        KM_TRY(AddOption<COptionKavoDigitalExtraProfile>(KMT_OPTION_KAVODIGITAL_EXTRA));
        return CKMItemConfiguratorFileRoot::Create(&m_pRootFileItem);
    }

    HRESULT GetItemConfigurator(IKMTranscoderItemConfigurator** ppRoot) override { return GetRootItem(ppRoot); }
    HRESULT AddFile(LONG lInsertBefore, BSTR bstrUri) override;

protected:
    HRESULT FindItemsToTranscode() override;

private:
    CComPtr<COptionActionOnError> m_pOptionActionOnError;
};

// The position goes to the root item unchecked, and so does the address beyond the test for null.
// What the root returns is the result for the client.
HRESULT CKMTranscoderFile::AddFile(LONG lInsertBefore, BSTR bstrUri)
{
    if (!m_pRootFileItem || !bstrUri)
        return E_POINTER;
    return KM_CALL(m_pRootFileItem->AddChildItemConfigurator(lInsertBefore, bstrUri));
}

HRESULT CKMTranscoderFile::FindItemsToTranscode()
{
    // One object serves all jobs, so that each knows the files the others have protected. The jobs
    // share its ownership and keep it after this method has returned.
    const auto pExistingTargets = std::make_shared<CExistingTargets>(m_pOptionActionOnError, m_pOptionCallbackRegistry);
    // Done before the first job is made, as the target of one item may bear the name of another
    // item's source.
    ProtectSources(*pExistingTargets);
    return ForEachUsedItem<CKMItemConfiguratorFile>(
        m_pRootFileItem, [&](CKMItemConfiguratorFile& item, LONG index, CTranscoderProgress* pProgress) {
            // ProtectSource registers the file and also gives back the source from which the
            // default name is made. The index of the item is there to help form a name.
            const std::wstring name = GetDefaultName(pExistingTargets->ProtectSource(item.GetSourceUri()), index);
            std::wstring target;
            // A file without video is handled as audio, which matters for the target that is
            // chosen. On failure KM_TRY leaves only the lambda, so the error goes to
            // ForEachUsedItem and no job is added for this item.
            KM_TRY(GetItemTargetFilePath(&item, name, item.m_bHasVideo ? MediaKind::Video : MediaKind::Audio, target));
            m_jobs.push_back(std::make_unique<CTranscoderJobFile>(pProgress, &item, target, pExistingTargets));
            return S_OK;
        });
}
} // namespace

HRESULT CreateTranscoderFile(IKMTranscoder** ppTranscoder)
{
    return CreateTranscoderOfKind<CKMTranscoderFile>(ppTranscoder);
}
