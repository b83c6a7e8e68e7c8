/*
 * Makes realtime transcoding sessions and can hold one that is prepared ahead of its start. A
 * prepare call puts a new session into a single slot; the next start call takes it out, or builds
 * one on the spot when the slot is empty, and then starts it. Both ways of building go through one
 * helper, so a session gets its position and speed in the same order either way. The object also
 * wraps a session as a stream that can seek.
 */
#include "KMTTranscoder/Realtime/SessionFactory.h"

#include "KMTTranscoder/ObjectMap.h"
#include "KMTTranscoder/Realtime/Session.h"
#include "KMTTranscoder/Realtime/TranscodedStream.h"

#include <utility>

namespace
{
using Session = CKMTTranscoderDirectShowDefaultSession;

// The lock guards the prepared session only: sessions are built and started without it.
class CKMTTranscoderDirectShowDefaultSessionFactory
    : public CComObjectRootEx<CComMultiThreadModel>,
      public CComCoClass<CKMTTranscoderDirectShowDefaultSessionFactory,
                         &CLSID_KMRTTTranscoderDirectShowDefaultSessionFactoryInProc>,
      public IKMRTTTranscoderDirectShowDefaultSessionFactory,
      public IKMRTTStreamWrapperFactory
{
public:
    BEGIN_COM_MAP(CKMTTranscoderDirectShowDefaultSessionFactory)
    COM_INTERFACE_ENTRY(IKMRTTTranscoderDirectShowDefaultSessionFactory)
    COM_INTERFACE_ENTRY(IKMRTTStreamWrapperFactory)
    END_COM_MAP()

    HRESULT CanCreateSessionRealtime(IKMRTTObjectInfo* pObjectInfo, IKMTranscoderProfile* pProfile, LONGLONG, double,
                                     VARIANT_BOOL* pCan) override
    {
        // The start position and speed are left out of the answer. A yes doesn't promise that the
        // position will be accepted; that is checked when the session is given its position.
        return CanCreateSession(pObjectInfo, pProfile, pCan);
    }
    HRESULT PrepareSessionRealtime(IKMRTTObjectInfo* pObjectInfo, IKMTranscoderProfile* pProfile, LONGLONG llStart,
                                   double dblSpeed, IKMRTTTranscoderSessionRealtime** ppSession) override;
    HRESULT StartSessionRealtime(IKMRTTObjectInfo* pObjectInfo, IKMTranscoderProfile* pProfile, LONGLONG llStart,
                                 double dblSpeed, ISequentialStream** ppSequentialStream,
                                 IKMRTTTranscoderSessionRealtime** ppSession) override;
    HRESULT CreateValidProfileFromProfile(IKMRTTObjectInfo* pObjectInfo, IKMTranscoderProfile* pProfile,
                                          IKMTranscoderProfile** ppValidProfile) override
    {
        return Session::CreateValidProfileFromProfile(pObjectInfo, pProfile, ppValidProfile);
    }

    HRESULT CreateStreamFromTranscoderSession(ISequentialStream* pSequentialStream,
                                              IKMRTTTranscoderSessionStats* pStats,
                                              IKMRTTTranscoderSessionRealtime* pSession, IStream** ppStream) override
    {
        KM_LOG(Info, L"CreateStreamFromTranscoderSession");
        return CreateStreamInThisProcess(pSequentialStream, pStats, pSession, ppStream);
    }

private:
    // Swaps the slot in one step, so two starts at the same time can't both take one prepared
    // session: the second gets null and builds its own. The old session goes out as the return
    // value, so a caller that drops it releases it after the lock is gone.
    CComPtr<CComObject<Session>> ExchangePreparedSession(CComObject<Session>* pSession)
    {
        const std::lock_guard lock(m_sessionLock);
        return std::exchange(m_pSession, pSession);
    }

    std::mutex m_sessionLock;
    CComPtr<CComObject<Session>> m_pSession; // prepared and not started yet
    KMRuntimeLogger::CObjectLifetime m_lifetime{this, L"CKMTTranscoderDirectShowDefaultSessionFactory"};
};

// On failure pSession may still hold a session that was created but not prepared. The callers
// return at once and let it go, so it reaches neither the slot nor the client.
HRESULT CreatePreparedSession(IKMRTTObjectInfo* pObjectInfo, IKMTranscoderProfile* pProfile, LONGLONG llStart,
                              double dblSpeed, CComPtr<CComObject<Session>>& pSession)
{
    KM_TRY(Session::CreateSession(pObjectInfo, pProfile, &pSession));
    KM_TRY(pSession->PrepareSessionRealtime());
    // A position that is refused here fails the start; a refused speed is left at 1.
    if (llStart != 0)
        pSession->SetCurrentPosition(llStart);
    if (dblSpeed != 1.0)
        pSession->SetCurrentSpeed(dblSpeed);
    return S_OK;
}

HRESULT CKMTTranscoderDirectShowDefaultSessionFactory::PrepareSessionRealtime(
    IKMRTTObjectInfo* pObjectInfo, IKMTranscoderProfile* pProfile, LONGLONG llStart, double dblSpeed,
    IKMRTTTranscoderSessionRealtime** ppSession)
try
{
    KM_OUT(ppSession);
    KM_TRY(CheckSessionArguments(pObjectInfo, pProfile));
    // Empties the slot before the build, so that the old session isn't held beside the new one and
    // a failed build doesn't leave a session for an earlier source to be started.
    ExchangePreparedSession(nullptr);
    CComPtr<CComObject<Session>> pSession;
    KM_TRY(CreatePreparedSession(pObjectInfo, pProfile, llStart, dblSpeed, pSession));
    // The slot and the client share this session, so what the client changes on it before the
    // start still holds when it is started.
    ExchangePreparedSession(pSession);
    return pSession.QueryInterface(ppSession);
}
KM_END_METHOD

HRESULT CKMTTranscoderDirectShowDefaultSessionFactory::StartSessionRealtime(IKMRTTObjectInfo* pObjectInfo,
                                                                            IKMTranscoderProfile* pProfile,
                                                                            LONGLONG llStart, double dblSpeed,
                                                                            ISequentialStream** ppSequentialStream,
                                                                            IKMRTTTranscoderSessionRealtime** ppSession)
try
{
    // Cleared before the stream pointer is checked, so a client that passes null for the stream
    // finds a null session and not an old value.
    if (ppSession)
        *ppSession = nullptr;
    KM_OUT(ppSequentialStream);
    KM_OUT(ppSession);
    KM_TRY(CheckSessionArguments(pObjectInfo, pProfile));
    // Taken out before it is started, so a failed start isn't put back and the next call builds a
    // new one. Prepared at 60000 ms and then started with llStart 0, the session begins at 60000.
    CComPtr<CComObject<Session>> pSession = ExchangePreparedSession(nullptr);
    if (!pSession)
        KM_TRY(CreatePreparedSession(pObjectInfo, pProfile, llStart, dblSpeed, pSession));
    KM_TRY(pSession->StartSessionRealtime(ppSequentialStream));
    return pSession.QueryInterface(ppSession);
}
KM_END_METHOD
} // namespace

HRESULT CreateKMTTranscoderDirectShowDefaultSessionFactory(void* pOuter, REFIID id, void** out)
{
    return CKMTTranscoderDirectShowDefaultSessionFactory::_CreatorClass::CreateInstance(pOuter, id, out);
}
