// The source part for live television, which a client's object delivers.
#include "KMTTranscoder/GraphBuilders/KMTBaseGraphBuilders.h"
#include "KMTTranscoder/GraphBuilders/SourceInfo.h"
#include "KMTTranscoder/ProfileSchema/RealtimeFormats.h"
#include "Runtime/Foundation.h"
#include "Runtime/KMRuntimeLogger.h"

#include <KavoTv.h>

using namespace DirectShowHelper;
using namespace GraphBuilders;

namespace
{
// A null object, another profile type or a failed flag query all count as not live. The flag is
// tested as a bit, so the source may carry further flags beside it.
bool IsLiveSession(IKMRTTObjectInfo* pObjectInfo, const wchar_t* wszProfileType)
{
    LONG flags = 0;
    return pObjectInfo && IsEqualString(wszProfileType, KMT_PROFILETYPE_REALTIME) &&
           SUCCEEDED(pObjectInfo->get_SourceFlags(&flags)) && (flags & SourceFlagTvStream);
}

// The object information must be non-null here, since it is dereferenced at once. An object
// without the extension interface fails just like one without the extension, so the call also
// serves IsSourceSupported as a probe.
HRESULT GetStreamCreator(IKMRTTObjectInfo* pObjectInfo, CComVariant& creator)
{
    CComPtr<IKMRTTObjectInfoExtension> pExtensions;
    KM_TRY(pObjectInfo->QueryInterface(&pExtensions));
    return pExtensions->GetExtension(CComBSTR(KMT_OBJECTINFOEXTENSION_CREATETVSERVERSTREAM), &creator);
}

HRESULT CreateTvStream(IKMRTTObjectInfo* pObjectInfo, IKMTvStream** ppStream)
{
    CComVariant creator;
    CComPtr<IKMRTTObjectInfoExtensionCreateTvStream> pCreator;
    CComPtr<IUnknown> pStream;
    KM_TRY(GetStreamCreator(pObjectInfo, creator));
    // The client fills the variant, so its type has to be checked before the pointer is read.
    // IDispatch derives from IUnknown and both pointers share the variant's union, which is why
    // punkVal is right for either type.
    if ((creator.vt != VT_UNKNOWN && creator.vt != VT_DISPATCH) || !creator.punkVal)
        return E_FAIL;
    KM_TRY(creator.punkVal->QueryInterface(&pCreator));
    KM_TRY(pCreator->CreateTvStream(&pStream));
    // A creator may report success and still deliver no stream; that case becomes E_POINTER
    // instead of a call through a null pointer.
    return pStream ? pStream.QueryInterface(ppStream) : E_POINTER;
}

HRESULT AddTvSource(IGraphBuilder* pGraph, IKMTvStream* pStream, CComPtr<IBaseFilter>& pSource)
{
    CComPtr<IKMTvStreamSource> pSettings;
    KM_TRY(AddCustomFilter(pGraph, &IKMPCCustomFilterFactory::CreateTvStreamSource, L"TV Stream Source", &pSource));
    KM_TRY(pSource.QueryInterface(&pSettings));
    // The filter has its stream before CreateSourceGraph connects it to the demultiplexer.
    return pSettings->SetStream(pStream);
}

HRESULT AddDemultiplexer(IGraphBuilder* pGraph, const CProfileWrapper& profileWrapper,
                         CComPtr<IBaseFilter>& pDemultiplexer)
{
    CComPtr<IKMTvDemultiplexer> pSettings;
    CComPtr<IKMTvDemultiplexerWindowsMedia> pWindowsMedia;
    KM_TRY(AddCustomFilter(pGraph, &IKMPCCustomFilterFactory::CreateTvDemultiplexer, L"Kavo TV Demultiplexer",
                           &pDemultiplexer));
    KM_TRY(pDemultiplexer.QueryInterface(&pSettings));
    // The streams are chosen here, before CreateSourceGraph connects this filter and searches it
    // for output pins.
    KM_TRY(pSettings->SelectStreams(KMTvFirstStream, KMTvFirstStream, 0));
    // The Windows Media interface is requested just for the profiles that need it, so a
    // demultiplexer without it still serves the others.
    if (!profileWrapper.GetRealtimeFormat().isWindowsMediaFilm)
        return S_OK;
    KM_TRY(pDemultiplexer.QueryInterface(&pWindowsMedia));
    return pWindowsMedia->SetWindowsMediaMode(FALSE);
}

// pOther is the graph for CreateSourceGraph and the profile for ValidateProfile. Null pointers are
// reported first, as E_POINTER; a wrong profile type gives E_INVALIDARG.
HRESULT CheckArguments(IKMRTTObjectInfo* pObjectInfo, IUnknown* pOther, const wchar_t* wszProfileType)
{
    if (!pObjectInfo || !pOther)
        return E_POINTER;
    return IsEqualString(wszProfileType, KMT_PROFILETYPE_REALTIME) ? S_OK : E_INVALIDARG;
}

class CKMTSourceGraphFactoryRealtimeSource : public IKMTSourceGraphFactory
{
public:
    bool IsSourceSupported(const GraphTask& task) override
    {
        CComVariant creator;
        // The creator is fetched but not asked for a stream, so the test opens nothing.
        // IsLiveSession has to come first: it rules out the null object that GetStreamCreator
        // would dereference.
        return IsLiveSession(task.pObjectInfo, task.wszProfileType) &&
               SUCCEEDED(GetStreamCreator(task.pObjectInfo, creator));
    }
    HRESULT CreateSourceGraph(const GraphTask& task, const GraphPins& pins) override
    {
        KM_TRACE_SCOPE();
        IGraphBuilder* const pGraph = task.pGraph;
        KM_TRY(CheckArguments(task.pObjectInfo, pGraph, task.wszProfileType));
        // The lists are emptied once the arguments have passed; after E_POINTER or E_INVALIDARG
        // they are as the caller left them.
        pins.audio.clear();
        pins.video.clear();

        CComPtr<IKMTvStream> pStream;
        CComPtr<IBaseFilter> pSource, pDemultiplexer;
        CComPtr<IPin> pVideoPin, pAudioPin;
        // The stream comes first, so that a client that can't deliver one fails the call before a
        // filter has been added to the graph.
        KM_TRY(CreateTvStream(task.pObjectInfo, &pStream));
        KM_TRY(AddTvSource(pGraph, pStream, pSource));
        KM_TRY(AddDemultiplexer(pGraph, task.profileWrapper, pDemultiplexer));
        // DirectShow connects pins of filters in the same graph, so both filters must have been
        // added by now.
        KM_TRY(ConnectFirstUnconnectedPinsByMajorTypeDirect(pGraph, pSource, GUID_NULL, pDemultiplexer, GUID_NULL));
        // The source must have both a picture and a sound pin. If the sound pin is missing, the
        // call fails with the video pin already in its list, so the result has to be checked
        // before the lists are used.
        KM_TRY(FindFirstUnconnectedVideoPin(pDemultiplexer, PINDIR_OUTPUT, &pVideoPin));
        pins.video.push_back(pVideoPin);
        KM_TRY(FindFirstUnconnectedAudioPin(pDemultiplexer, PINDIR_OUTPUT, &pAudioPin));
        pins.audio.push_back(pAudioPin);
        return S_OK;
    }
    bool CanValidateProfile(IKMTranscoderOptions*, IKMRTTObjectInfo* pObjectInfo, const wchar_t* wszProfileType,
                            IKMTranscoderProfile* pProfile) override
    {
        // This asks for the stated media type and not for the stream creator that
        // IsSourceSupported wants, so the two can answer differently for the same object. The
        // profile itself is merely tested for null.
        return pProfile && IsLiveSession(pObjectInfo, wszProfileType) &&
               GetSourceMediaType(pObjectInfo).IsMpeg2ProgramStream();
    }
    HRESULT ValidateProfile(IKMTranscoderOptions* pOptions, IKMRTTObjectInfo* pObjectInfo,
                            const wchar_t* wszProfileType, IKMTranscoderProfile* pProfile) override
    {
        KM_TRY(CheckArguments(pObjectInfo, pProfile, wszProfileType));
        // Bad arguments have already been told apart by their own codes; E_FAIL means that the
        // arguments are usable but the source doesn't fit.
        return CanValidateProfile(pOptions, pObjectInfo, wszProfileType, pProfile) ? S_OK : E_FAIL;
    }
};
} // namespace

std::unique_ptr<IKMTSourceGraphFactory> GraphBuilders::CreateSourceGraphFactoryRealtimeSource()
{
    return std::make_unique<CKMTSourceGraphFactoryRealtimeSource>();
}
