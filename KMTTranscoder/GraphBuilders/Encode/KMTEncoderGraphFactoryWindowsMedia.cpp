// The encoder part of WMA and WMV files.
#include "Helper/FileAccess.h"
#include "KMTTranscoder/GraphBuilders/Encode/WindowsMediaEncoding.h"
#include "KMTTranscoder/GraphBuilders/GraphFactories.h"
#include "KMTTranscoder/GraphBuilders/SourceInfo.h"
#include "KMTTranscoder/Helper/EncoderCapabilities/KMTWindowsMedia.h"
#include "KMTTranscoder/ProfileSchema/TargetFormats.h"
#include "Runtime/Foundation.h"
#include "Runtime/KMRuntimeLogger.h"

#include <UnfinishedFiles.h>

using KMTWindowsMedia::IsWindowsMediaAvailable;

namespace
{
// A null type counts as "not Windows Media" and is never looked up.
bool IsWindowsMediaType(const wchar_t* wszProfileType)
{
    return wszProfileType && FindTargetFormat(wszProfileType).isWindowsMedia;
}

// Checks type, platform support and source, then lets KMTWindowsMedia build the writer and
// detaches it from its temporary file. It keeps that file's path and guard as members, so an
// object remembers only its latest build.
class CKMTEncoderGraphFactoryWindowsMedia : public IKMTEncoderGraphFactory
{
public:
    bool CanCreateEncoderGraph(const GraphTask& task) override
    {
        // Read only to see that the object can name its media type; the text is not used. Whether
        // the source suits the format is left to CanValidateProfile.
        CComBSTR bstrMediaType;
        return task.pObjectInfo && IsWindowsMediaType(task.wszProfileType) && IsWindowsMediaAvailable() &&
               SUCCEEDED(task.pObjectInfo->get_MediaType(&bstrMediaType));
    }
    HRESULT CreateEncoderGraph(const GraphTask& task, const GraphPins& pins, IBaseFilter** ppSinkFilter) override;
    bool CanValidateProfile(IKMTranscoderOptions*, IKMRTTObjectInfo* pObjectInfo, const wchar_t* wszProfileType,
                            IKMTranscoderProfile* pProfile) override
    {
        if (!pObjectInfo || !pProfile || !IsWindowsMediaType(wszProfileType) || !IsWindowsMediaAvailable())
            return false;
        const TargetFormat::Source needed = FindTargetFormat(wszProfileType).source;
        const CObjectMediaType source = GraphBuilders::GetSourceMediaType(pObjectInfo);
        // A format that needs sound refuses a video object, and one that needs video refuses an
        // audio object. Any takes both, and other kinds of source as well.
        return needed == TargetFormat::Any || (needed == TargetFormat::Sound ? source.IsAudio() : source.IsVideo());
    }
    HRESULT ValidateProfile(IKMTranscoderOptions* pOptions, IKMRTTObjectInfo* pObjectInfo,
                            const wchar_t* wszProfileType, IKMTranscoderProfile* pProfile) override;

private:
    std::wstring m_wszTmpFileName; // that the last writer was given for a start; it stays empty
    // A member and not a local, so that it outlasts CreateEncoderGraph.
    CUnfinishedFile m_tmpFile;
};
} // namespace

// Repeats the tests of CanValidateProfile one by one to give each cause its own error code, and
// then has the profile checked against the kind of source.
HRESULT CKMTEncoderGraphFactoryWindowsMedia::ValidateProfile(IKMTranscoderOptions* pOptions,
                                                             IKMRTTObjectInfo* pObjectInfo,
                                                             const wchar_t* wszProfileType,
                                                             IKMTranscoderProfile* pProfile)
{
    if (!pObjectInfo || !pProfile)
        return E_POINTER;
    if (!IsWindowsMediaType(wszProfileType))
        return E_INVALIDARG;
    if (!IsWindowsMediaAvailable())
        return E_UNEXPECTED;
    // Null pointers, type and availability are already dealt with, so E_FAIL here means that the
    // source does not suit the format.
    if (!CanValidateProfile(pOptions, pObjectInfo, wszProfileType, pProfile))
        return E_FAIL;
    CComBSTR bstrMediaType;
    CObjectMediaType source;
    KM_TRY(pObjectInfo->get_MediaType(&bstrMediaType));
    source.Deserialize(bstrMediaType);
    // Sound is tested first. None can be reached only for a format that takes any source, when the
    // object is neither audio nor video.
    const ProfileHelperKind kind = source.IsAudio()   ? ProfileHelperKind_AudioOnly
                                   : source.IsVideo() ? ProfileHelperKind_AudioVideo
                                                      : ProfileHelperKind_None;
    return ValidateEncoderProfile(pProfile, kind, pOptions);
}

// Builds the graph up to the writer and returns the writer without a target file. The steps depend
// on each other: the writer must exist before it can be named, and be named before its sinks are
// removed.
HRESULT CKMTEncoderGraphFactoryWindowsMedia::CreateEncoderGraph(const GraphTask& task, const GraphPins& pins,
                                                                IBaseFilter** ppSinkFilter)
{
    KM_TRACE_SCOPE();
    const auto& [pOptions, pObjectInfo, wszProfileType, profileWrapper, pGraph] = task;
    if (!IsWindowsMediaAvailable())
        return E_FAIL;
    if (!pObjectInfo || !pGraph)
        return E_POINTER;
    // One kind of pin is enough, so sound alone or pictures alone can be encoded.
    if ((pins.video.empty() && pins.audio.empty()) || !IsWindowsMediaType(wszProfileType))
        return E_INVALIDARG;
    m_wszTmpFileName = m_tmpFile.Begin(FileAccess::CreateTempFilePath);

    // Null tells BuildGraph that the stream is missing. The pointers are borrowed from pins, which
    // holds the references during the call.
    IPin* const pVideoPin = pins.video.empty() ? nullptr : pins.video.front().p;
    IPin* const pAudioPin = pins.audio.empty() ? nullptr : pins.audio.front().p;
    CComPtr<IBaseFilter> pWmAsfWriter;
    CComPtr<IFileSinkFilter> pFileSink;
    // Stands before BuildGraph, so a profile that fails here ends the call before the writer is
    // made.
    KM_TRY(GraphBuilders::TakeValidCopy(*this, task));
    KM_CHECK_CALL(KMTWindowsMedia::BuildGraph(pOptions, pGraph, pVideoPin, pAudioPin, profileWrapper, &pWmAsfWriter));
    // A writer wants a file name before it takes other sinks. The registry binds it to the real target later.
    KM_CHECK_CALL(pWmAsfWriter.QueryInterface(&pFileSink));
    KM_CHECK_CALL(pFileSink->SetFileName(m_wszTmpFileName.c_str(), NULL));
    // Takes away the sink that SetFileName has just set up, so it cannot move above that call.
    KM_CHECK_CALL(KMTWindowsMedia::RemoveAllSinks(pWmAsfWriter));
    // Adds a reference for the caller; the local pointer releases its own on return.
    KM_CHECK_CALL(pWmAsfWriter.CopyTo(ppSinkFilter));
    return S_OK;
}

std::unique_ptr<IKMTEncoderGraphFactory> GraphBuilders::CreateEncoderGraphFactoryWindowsMedia()
{
    return std::make_unique<CKMTEncoderGraphFactoryWindowsMedia>();
}
