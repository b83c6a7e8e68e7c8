/*
 * Readies a graph's writer and encoder for an encode in two passes. BindTarget comes before the
 * graph first runs, Prepare before each pass; pass 1 needs no more, and pass 2 restarts the graph
 * for three kinds of writer. An encoder whose first pass is written gets a temporary file first
 * and the real target for pass 2, while the other two keep their target and run again from the
 * start of the range.
 */
#include "KMTTranscoder/ItemProcessor/EncodingPasses.h"

#include "KMTTranscoder/GraphBuilders/EncoderSetup/KDApplyProfile.h"
#include "KMTTranscoder/Helper/EncoderCapabilities/KMTWindowsMedia.h"
#include "KMTTranscoder/ItemProcessor/MediaSeekingLookup.h"
#include "KMTTranscoder/ProfileSchema/TargetFormats.h"
#include "KMTTranscoder/Progress/TranscoderProgress.h"
#include "Runtime/Foundation.h"

#include <KavoEncoder.h>
#include <KavoFilters.h>

// BindTarget and Prepare rely on the same answer: when it is true, BindTarget leaves the target
// unbound and PrepareLastPass binds it.
bool CEncodingPasses::IsFirstPassWritten() const
{
    return m_graph.m_nPassCount >= 2 && m_graph.m_profileWrapper.GetTargetFormat().writesFirstPass;
}

HRESULT CEncodingPasses::BindTarget(bool throughStream)
{
    if (m_graph.m_nPassCount >= 2)
        KM_CHECK_CALL(m_graph.CheckTempFolder());
    return IsFirstPassWritten() ? PrepareWrittenFirstPass() : m_target.Bind(throughStream);
}

HRESULT CEncodingPasses::Prepare(ULONG pass)
{
    if (pass != 2)
        return S_OK;
    if (IsFirstPassWritten())
        return PrepareLastPass();
    if (const CComQIPtr<IKDProfileExchange> pWriter(m_graph.m_pFileWriter); pWriter)
        return PrepareKavoDigitalSecondPass(pWriter);
    return KMTWindowsMedia::IsAsfWriter(m_graph.m_pFileWriter) ? PrepareWindowsMediaSecondPass() : S_OK;
}

HRESULT CEncodingPasses::PrepareWrittenFirstPass()
{
    const auto make = [] { return MakeTempFile(GetTempFolder(), L"AAC"); };
    m_strPassFilePath = m_passFile.Begin(make);
    m_strStatisticsFilePath = m_statisticsFile.Begin(make);
    // Hands m_strStatisticsFilePath to the encoder, so that name has to be set before.
    KM_CHECK_CALL(SetEncoderPass(1));
    KM_CHECK_CALL(m_graph.m_pGraphFactoryRegistry->SetOutputUri(m_graph.m_pFileWriter, CComBSTR(m_strPassFilePath)));
    return S_OK;
}

HRESULT CEncodingPasses::PrepareLastPass()
{
    // The graph is stopped before its writer gets another target. The encoder is then given the
    // statistics file of pass 1 again.
    KM_TRY(m_graph.Stop());
    KM_TRY(m_target.Bind(false));
    KM_TRY(SetEncoderPass(2));
    return m_graph.RunFrom(m_graph.m_nRangeBegin);
}

HRESULT CEncodingPasses::SetEncoderPass(LONG pass)
{
    CComPtr<IKaAudioEnc2> encoder;
    if (FAILED(DirectShowHelper::QueryGraphInterface(m_graph.m_pGraphBuilder, &encoder)))
        return S_OK; // other encoders have one pass
    KM_TRY(encoder->SetPass(pass));
    return encoder->SetPassFile(m_strStatisticsFilePath.c_str());
}

HRESULT CEncodingPasses::PrepareKavoDigitalSecondPass(IKDProfileExchange* pWriter)
{
    CComPtr<IKDProfile> profile;
    KM_TRY(m_graph.Stop());
    KM_TRY(pWriter->GetProfile(&profile));
    // The writer gets its own profile back with just the rate control mode changed.
    KM_TRY(profile->SetRateControlMode(KDRateControl_TwoPassSecond));
    KM_TRY(pWriter->SetProfile(profile));
    return m_graph.RunFrom(m_graph.m_nRangeBegin);
}

// The writer counts its passes itself.
HRESULT CEncodingPasses::PrepareWindowsMediaSecondPass()
{
    KM_TRY(m_graph.Stop());
    // Audio and video each go back to the start of the range, and their stop position stays as it
    // is; a missing one is skipped.
    for (const auto& pSeeking :
         {GetAudioMediaSeeking(m_graph.m_pGraphBuilder), GetVideoMediaSeeking(m_graph.m_pGraphBuilder)})
        if (pSeeking)
            KM_TRY(pSeeking->SetPositions(&m_graph.m_nRangeBegin, AM_SEEKING_AbsolutePositioning, nullptr,
                                          AM_SEEKING_NoPositioning));
    return m_graph.RunFrom(m_graph.m_nRangeBegin);
}

void CEncodingPasses::DeleteEncoderFiles()
{
    // Stays null for a single pass or for another writer, and is handed on like that.
    CComPtr<IKDProfile> profile;
    if (const CComQIPtr<IKDProfileExchange> pWriter(m_graph.m_pFileWriter); pWriter && m_graph.m_nPassCount >= 2)
        pWriter->GetProfile(&profile);
    KDHelper::DeleteTwoPassFiles(profile, m_graph.m_nVideoStreamCount, m_graph.m_nAudioStreamCount);
}

void CEncodingPasses::DeleteFiles()
{
    m_passFile.Delete();
    m_statisticsFile.Delete();
}
