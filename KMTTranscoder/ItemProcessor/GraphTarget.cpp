/*
 * Decides where the graph's writer puts its output, and finishes or removes that output
 * afterwards. FindOutputStream may pick up the client's stream, Bind connects the writer to it or
 * else to the file, and Close gives up the reference to the sink's stream. After that Complete
 * writes the metadata and ends the client's stream. m_bFileOpened records that the file was opened
 * here; Delete and the tagging of a file depend on it.
 */
#include "KMTTranscoder/ItemProcessor/GraphTarget.h"

#include "KMTTranscoder/Helper/Metadata/MetadataHelper.h"
#include "KMTTranscoder/Options/OptionContainer.h"
#include "KMTTranscoder/Options/ValueOptions.h"
#include "KMTTranscoder/Progress/TranscoderProgress.h"
#include "Runtime/Foundation.h"

#include <KavoFilters.h>
#include <KavoMetaDataErrors.h>
#include <comutils.h>

#include <filesystem>

// A file that was prepared stays the target when the client sets a stream later.
void CGraphTarget::FindOutputStream(IKMTranscoderOptions* pOptions)
{
    // Another implementation of the option fails the cast and leaves m_pOutputStream as it was.
    CComPtr<IKMTranscoderOptionSetOutputStream> option;
    if (m_strFilePath.empty() && SUCCEEDED(GetOptionById(pOptions, KMT_OPTION_SETOUTPUTSTREAM, &option)))
        if (const auto* const pOwnOption = dynamic_cast<COptionSetOutputStream*>(option.p))
            m_pOutputStream = pOwnOption->GetTarget();
}

HRESULT CGraphTarget::Bind(bool throughStream)
{
    // For a target that can't be used: sets the error code and passes the result through.
    const auto refuse = [this](HRESULT hr) {
        m_graph.m_pProgress->SetErrorCode(KMT_Error_NotValidTarget);
        return hr;
    };
    if (m_pOutputStream)
    {
        // Begun before the writer can send its first byte; Complete calls the matching EndFile.
        if (const HRESULT hr = KM_CALL(m_pOutputStream->BeginFile()); FAILED(hr))
            return refuse(hr);
        KM_CHECK_CALL(m_graph.m_pGraphFactoryRegistry->SetOutputStream(m_graph.m_pFileWriter, m_pOutputStream));
        m_pSinkStream = m_pOutputStream.p;
        return S_OK;
    }
    if (m_strFilePath.empty() || !IsFileThere())
        return refuse(E_FAIL); // the client has taken its stream back, or somebody the file's name
    if (throughStream)
        return BindFileAsStream();
    KM_CHECK_CALL(m_graph.m_pGraphFactoryRegistry->SetOutputUri(m_graph.m_pFileWriter, CComBSTR(m_strFilePath)));
    // Set after the writer has accepted the path, so that Delete doesn't touch a file that was
    // never opened.
    m_bFileOpened = true;
    return S_OK;
}

HRESULT CGraphTarget::BindFileAsStream()
{
    CComPtr<IKMDSUriAccessFactory> pUriAccessFactory;
    CComVariant vCreateStream;
    CComPtr<IKMDSCreateStream> pCreateStream;
    CComPtr<IStream> pStream;
    KM_CHECK_CALL(pUriAccessFactory.CoCreateInstance(CLSID_KMDSUriAccessFactory));
    KM_CHECK_CALL(
        pUriAccessFactory->OpenUriAs(CComBSTR(m_strFilePath), CComBSTR(KMDS_ACCESSOR_CREATE_STREAM), &vCreateStream));
    KM_CHECK_CALL(CComUtils::CopyVariantToComPointer(&vCreateStream, &pCreateStream));
    KM_CHECK_CALL(pCreateStream->CreateStreamEx(StreamAccessModeRead | StreamAccessModeWrite,
                                                StreamShareModeRead | StreamShareModeWrite, &pStream));
    // Set before the stream is handed over, because CreateStreamEx has opened the file already. If
    // the next call fails, Delete may still remove it.
    m_bFileOpened = true;
    KM_CHECK_CALL(m_graph.m_pGraphFactoryRegistry->SetOutputStream(m_graph.m_pFileWriter, pStream));
    m_pSinkStream = pStream;
    return S_OK;
}

void CGraphTarget::Delete()
{
    std::error_code ignored;
    const auto file = std::filesystem::symlink_status(Utf8FromWide(m_strFilePath), ignored); // no device, and no link
    // For a client's stream m_bFileOpened is false and nothing is deleted. An error while asking
    // for the status doesn't throw, and counts as no regular file.
    if (m_bFileOpened && IsFileThere() && std::filesystem::is_regular_file(file))
        DeleteFileW(m_strFilePath.c_str());
}

// A target without its tags is still a good one.
void CGraphTarget::Complete(LONGLONG duration)
{
    m_hrWriteMetadata = WriteBackMetadata(duration);
    // A damaged file or a failing EndFile spoils the target; other metadata errors are just kept
    // for GetMetadataResult. EndFile comes after the tags, as these still go into the stream, and
    // is not called for a damaged file.
    if (m_hrWriteMetadata != KAMETADATA_E_FILE_DAMAGED && (!m_pOutputStream || SUCCEEDED(m_pOutputStream->EndFile())))
        return;
    m_bSpoiled = true;
    m_graph.m_pProgress->SetErrorCode(KMT_Error_NotValidTarget);
    m_graph.m_pProgress->SetJobState(TranscoderJobState_Failed);
}

HRESULT CGraphTarget::WriteBackMetadata(LONGLONG duration)
try
{
    constexpr LONGLONG unitsPerSecond = 10'000'000;
    CComPtr<IKMTranscoderOptionEditMetaData> option;
    const bool hasTarget = m_pOutputStream || (m_bFileOpened && IsFileThere());
    // Without a target or the metadata option there is nothing to write, which is no error.
    if (!hasTarget || FAILED(GetOptionById(m_graph.m_pItemToTranscode.p, KMT_OPTION_EDITMETADATA, &option)))
        return S_OK;
    CComPtr<IKMCFPropertyCollection> edited;
    MetadataList metaData;
    KM_TRY(option->GetMetaData(&edited));
    KM_TRY(PropertyCollectionToMap(edited, metaData));
    // Replaces a duration among the edited values, in whole seconds rounded down: 95,000,000 units
    // give 9.
    if (duration > 0)
        metaData[KMT_METADATA_DURATION] = CComVariant(static_cast<ULONG>(duration / unitsPerSecond));
    return m_pOutputStream ? MetadataHelper::WriteMetadataToStream(m_pOutputStream, metaData)
                           : MetadataHelper::WriteMetadataToFile(m_strFilePath.c_str(), metaData);
}
KM_END_METHOD
