// The realtime transcoder for all that a filter graph can decode, and its starter, which hands every request on to a
// session factory in the DLL host.
#include "KMTTranscoder/GraphBuilders/KMTTranscoderDirectShowGraphFactoryRegistry.h"
#include "KMTTranscoder/Realtime/RealtimeTranscoders.h"
#include "KMTTranscoder/Realtime/Session.h"
#include "KMTTranscoder/Realtime/SessionFactory.h"
#include "KMTTranscoder/Realtime/TranscodedStream.h"

#include <comutils.h>

namespace
{
// Never changes once it is handed out.
class CKMTTranscoderDirectShowDefaultSessionStarter : public CComObjectRootEx<CComMultiThreadModel>,
                                                      public IKMRTTTranscoderSessionStarterRealtime,
                                                      public IKMRTTStreamWrapperFactory
{
public:
    BEGIN_COM_MAP(CKMTTranscoderDirectShowDefaultSessionStarter)
    COM_INTERFACE_ENTRY(IKMRTTTranscoderSessionStarterRealtime)
    COM_INTERFACE_ENTRY(IKMRTTStreamWrapperFactory)
    END_COM_MAP()

    HRESULT FinalConstruct()
    {
        // Made once for each starter, so its questions and starts all go to the same factory
        // object. A failure here is the result of FinalConstruct, and the starter isn't created.
        return KM_CALL(m_pSessionFactory.CoCreateInstance(CLSID_KMRTTTranscoderDirectShowDefaultSessionFactory));
    }

    // The factory gets the source and the profile anew with each request; the starter doesn't keep
    // the sessions it hands out.
    HRESULT CanStartTranscoderRealtime(LONGLONG llStart, double dblSpeed, VARIANT_BOOL* pCan) override
    {
        KM_PROFILE_SCOPE();
        return m_pSessionFactory->CanCreateSessionRealtime(m_pObjectInfo, m_pProfile, llStart, dblSpeed, pCan);
    }
    // Hands out the session alone. A caller that wants the stream and the statistics as well uses
    // StartTranscoderRealtime.
    HRESULT PrepareTranscoderRealtime(LONGLONG llStart, double dblSpeed,
                                      IKMRTTTranscoderSessionRealtime** ppSession) override
    {
        return m_pSessionFactory->PrepareSessionRealtime(m_pObjectInfo, m_pProfile, llStart, dblSpeed, ppSession);
    }
    HRESULT StartTranscoderRealtime(LONGLONG llStart, double dblSpeed, ISequentialStream** ppSequentialStream,
                                    IKMRTTTranscoderSessionStats** ppStats,
                                    IKMRTTTranscoderSessionRealtime** ppSession) override;
    HRESULT CreateStreamFromTranscoderSession(ISequentialStream* pSequentialStream,
                                              IKMRTTTranscoderSessionStats* pStats,
                                              IKMRTTTranscoderSessionRealtime* pSession, IStream** ppStream) override;

    // Both are filled in by CreateTranscoderSessionStarterRealtime before the starter is handed
    // out and are only read after that, which is why the methods here take no lock.
    CComPtr<IKMRTTObjectInfo> m_pObjectInfo;
    CComPtr<IKMTranscoderProfile> m_pProfile;

private:
    CComPtr<IKMRTTTranscoderDirectShowDefaultSessionFactory> m_pSessionFactory;
    KMRuntimeLogger::CObjectLifetime m_lifetime{this, L"CKMTTranscoderDirectShowDefaultSessionStarter"};
};

HRESULT CKMTTranscoderDirectShowDefaultSessionStarter::StartTranscoderRealtime(
    LONGLONG llStart, double dblSpeed, ISequentialStream** ppSequentialStream, IKMRTTTranscoderSessionStats** ppStats,
    IKMRTTTranscoderSessionRealtime** ppSession)
{
    KM_PROFILE_SCOPE();
    // Cleared before anything else can fail, so that a failed start doesn't leave an old pointer
    // with the caller. The session is optional, hence the check for null.
    if (ppStats)
        *ppStats = nullptr;
    if (ppSession)
        *ppSession = nullptr;
    KM_OUT(ppSequentialStream);
    KM_OUT(ppStats);
    // A pointer of its own, because the session is needed for the statistics below even if the
    // caller doesn't want it.
    CComPtr<IKMRTTTranscoderSessionRealtime> pSession;
    KM_TRY(m_pSessionFactory->StartSessionRealtime(m_pObjectInfo, m_pProfile, llStart, dblSpeed, ppSequentialStream,
                                                   &pSession));
    if (ppSession)
        pSession.CopyTo(ppSession);
    // The statistics are a second interface of the session, so the factory isn't asked for them.
    // The result of this query is the result of the start.
    return pSession.QueryInterface(ppStats);
}

// Lets the session factory wrap the stream if it can, and otherwise wraps it here. The caller
// passes the stream, statistics and session it got from a start and receives an IStream either
// way.
HRESULT CKMTTranscoderDirectShowDefaultSessionStarter::CreateStreamFromTranscoderSession(
    ISequentialStream* pSequentialStream, IKMRTTTranscoderSessionStats* pStats,
    IKMRTTTranscoderSessionRealtime* pSession, IStream** ppStream)
{
    KM_LOG(Info, L"CreateStreamFromTranscoderSession");
    KM_CHECK_POINTER(m_pSessionFactory);
    // The pointer is null if the factory lacks this interface, and only then is the fallback used.
    // An error from the factory's own attempt goes back to the caller as it is.
    if (const CComQIPtr<IKMRTTStreamWrapperFactory> pStreamWrapperFactory(m_pSessionFactory); pStreamWrapperFactory)
        return KM_CALL(
            pStreamWrapperFactory->CreateStreamFromTranscoderSession(pSequentialStream, pStats, pSession, ppStream));
    KM_LOG(Warning, L"!\"Could not create the stream in the transcoder process\"");
    return CreateStreamInThisProcess(pSequentialStream, pStats, pSession, ppStream);
}

// Keeps neither source nor profile: both come with each call, and a starter binds them together.
// One object can therefore serve many sources. Whether a pair fits is decided by CanCreateSession,
// and how a profile must be adjusted by a static function of the session class.
class CKMTTranscoderDirectShowDefault : public CComObjectRootEx<CComMultiThreadModel>, public IKMRTTTranscoder
{
public:
    BEGIN_COM_MAP(CKMTTranscoderDirectShowDefault)
    COM_INTERFACE_ENTRY(IKMRTTTranscoder)
    END_COM_MAP()

    HRESULT FinalConstruct() { return m_registry.Result(); }

    HRESULT CreateTranscoderSessionStarterRealtime(IKMRTTObjectInfo* pObjectInfo, IKMTranscoderProfile* pProfile,
                                                   IKMRTTTranscoderSessionStarterRealtime** ppStarter) override;
    HRESULT CanCreateTranscoderSessionStarterRealtime(IKMRTTObjectInfo* pObjectInfo, IKMTranscoderProfile* pProfile,
                                                      VARIANT_BOOL* pCan) override
    {
        KM_PROFILE_SCOPE();
        return CanCreateSession(pObjectInfo, pProfile, pCan);
    }
    HRESULT CreateValidProfileFromProfile(IKMRTTObjectInfo* pObjectInfo, IKMTranscoderProfile* pProfile,
                                          IKMTranscoderProfile** ppValidProfile) override
    {
        KM_PROFILE_SCOPE();
        return CKMTTranscoderDirectShowDefaultSession::CreateValidProfileFromProfile(pObjectInfo, pProfile,
                                                                                     ppValidProfile);
    }

private:
    // FinalConstruct returns the holder's result, so a transcoder whose registry couldn't be had
    // isn't created.
    CGraphFactoryRegistryHolder m_registry; // so that it isn't made anew for every question
    KMRuntimeLogger::CObjectLifetime m_lifetime{this, L"CKMTTranscoderDirectShowDefault"};
};

// Checks the arguments, asks whether the pair can be played and only then makes a starter. Nothing
// is started yet; that waits for a call to the starter.
HRESULT CKMTTranscoderDirectShowDefault::CreateTranscoderSessionStarterRealtime(
    IKMRTTObjectInfo* pObjectInfo, IKMTranscoderProfile* pProfile, IKMRTTTranscoderSessionStarterRealtime** ppStarter)
try
{
    KM_PROFILE_SCOPE();
    KM_OUT(ppStarter);
    KM_TRY(CheckSessionArguments(pObjectInfo, pProfile));
    VARIANT_BOOL can = VARIANT_FALSE;
    KM_TRY(CanCreateTranscoderSessionStarterRealtime(pObjectInfo, pProfile, &can));
    // A plain no becomes a failure with no starter, on which CKMTTranscoderRegistry goes on to its
    // next transcoder.
    if (!can)
        return E_FAIL;
    // Held by its class and not by an interface, because the two members below have to be set
    // before it is handed out.
    CComPtr<CComObject<CKMTTranscoderDirectShowDefaultSessionStarter>> pStarter;
    KM_TRY(CComUtils::CreateComObject(&pStarter));
    // The starter refers to the caller's objects and doesn't copy them, so a later change to the
    // profile object reaches the next start. The picture transcoder differs here: its starter gets
    // an adjusted clone.
    pStarter->m_pObjectInfo = pObjectInfo;
    pStarter->m_pProfile = pProfile;
    return pStarter.QueryInterface(ppStarter);
}
KM_END_METHOD
} // namespace

// The class is in the unnamed namespace, so other files make one through this function. It is
// listed in BuiltInTranscoders.
HRESULT CreateTranscoderDirectShowDefault(IKMRTTTranscoder** ppTranscoder)
try
{
    KM_PROFILE_SCOPE();
    KM_OUT(ppTranscoder);
    return CComUtils::CreateComObject<CKMTTranscoderDirectShowDefault>(ppTranscoder);
}
KM_END_METHOD
