// Analyses the pictures of media files and leaves the results with their items.
#include "KMTTranscoder/ItemConfigurator/KMItemConfiguratorFileAnalysis.h"
#include "KMTTranscoder/ItemProcessor/KMItemProcessorFileAnalysis.h"
#include "KMTTranscoder/Options/OptionCallbackRegistry.h"
#include "KMTTranscoder/TranscoderManager/FilesListSource.h"
#include "KMTTranscoder/TranscoderManager/KMTranscoderBase.h"
#include "KMTTranscoder/TranscoderManager/TranscoderKinds.h"

namespace
{
// Uses the same steps as a conversion, but passes an empty target path and no object for existing
// targets, because its outcome is a set of results and not a file.
class CTranscoderJobFileAnalysis : public CTranscoderGraphJob
{
public:
    CTranscoderJobFileAnalysis(CTranscoderProgress* pProgress, CKMItemConfiguratorFileAnalysis* pItem)
        : CTranscoderGraphJob(pProgress, {}, nullptr), m_pItem(pItem)
    {
    }

    HRESULT OnBeginTranscode(bool* bSkipThisJob) override
    {
        // The path is ignored, as this processor has no file to write.
        const auto makeProcessor = [this](const wchar_t*) {
            return std::make_unique<CKMItemProcessorFileAnalysis>(m_pProgress, m_pItem,
                                                                  m_pItem->GetSourceUri().c_str());
        };
        return BeginTranscode(bSkipThisJob, makeProcessor, L"m_pItemProcessorFile->CreateGraph()");
    }

private:
    // Hands the results over to the item, where the client finds them after the job and its
    // processor are gone. If the processor has none, the item is left as it is.
    void OnGraphDeleted(CKMItemProcessorDirectShow& processor) override
    {
        // The cast holds because makeProcessor above is what creates this job's processor, and it
        // makes no other type.
        if (const auto& results = static_cast<CKMItemProcessorFileAnalysis&>(processor).GetResults())
            m_pItem->SetResults(*results);
    }

    const CComPtr<CKMItemConfiguratorFileAnalysis> m_pItem;
};

// Combines the shared list of files with the common transcoder. Both configurator roles differ
// from a conversion in one point: there is a list of sources, but no target folder.
class CKMTranscoderFileAnalysis
    : public CKMTranscoderBase,
      public CFilesListSource<CKMItemConfiguratorFileAnalysisRoot, CKMItemConfiguratorFileAnalysis>
{
public:
    BEGIN_COM_MAP(CKMTranscoderFileAnalysis)
    COM_INTERFACE_ENTRY(IKMTranscoderConfiguratorSourceFilesList)
    COM_INTERFACE_ENTRY_CHAIN(CKMTranscoderBase)
    END_COM_MAP()

    CKMTranscoderFileAnalysis() : CKMTranscoderBase({KMT_CONFIGURATOR_SOURCE_FILESLIST}, {}) {}

    // AddFile and the search for items depend on the root item, so a failure to create it is
    // returned as the failure of the whole transcoder.
    HRESULT FinalConstruct()
    {
        KM_TRY(CKMTranscoderBase::FinalConstruct());
        return CKMItemConfiguratorFileAnalysisRoot::Create(&m_pRootFileItem);
    }

    HRESULT GetItemConfigurator(IKMTranscoderItemConfigurator** ppRoot) override { return GetRootItem(ppRoot); }
    // Fails with E_POINTER if there is no root item or no address. Otherwise the root item adds
    // the file, and its result is logged under the given text and returned.
    HRESULT AddFile(LONG lInsertBefore, BSTR bstrUri) override
    {
        if (!m_pRootFileItem || !bstrUri)
            return E_POINTER;
        return KMRuntimeLogger::CheckCall(m_pRootFileItem->AddChildItemConfigurator(lInsertBefore, bstrUri),
                                          L"m_pRootConfiguratorItem->AddChildItemConfigurator(lInsertBefore, bstrUri)");
    }

protected:
    // Adds a job for each used item. The index isn't needed, as no file has to be named, and no
    // sources are protected because nothing is written that could replace them.
    HRESULT FindItemsToTranscode() override
    {
        return ForEachUsedItem<CKMItemConfiguratorFileAnalysis>(
            m_pRootFileItem, [&](CKMItemConfiguratorFileAnalysis& item, LONG, CTranscoderProgress* pProgress) {
                // The job takes its own reference to the item, which is passed here as a plain
                // address.
                m_jobs.push_back(std::make_unique<CTranscoderJobFileAnalysis>(pProgress, &item));
                return S_OK;
            });
    }
};
} // namespace

HRESULT CreateTranscoderFileAnalysis(IKMTranscoder** ppTranscoder)
{
    return CreateTranscoderOfKind<CKMTranscoderFileAnalysis>(ppTranscoder);
}
