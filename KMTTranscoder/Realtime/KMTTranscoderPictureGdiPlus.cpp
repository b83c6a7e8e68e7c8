// The realtime transcoder for still pictures. A starter makes its picture once, in memory; every start reads from that.
#include "KMTTranscoder/Realtime/PictureTranscoding.h"
#include "KMTTranscoder/Realtime/RealtimeTranscoders.h"
#include "Runtime/Foundation.h"
#include "Runtime/WatchedVariable.h"

#include <comutils.h>

#include <algorithm>
#include <memory>
#include <mutex>

namespace
{
using CKMTTranscodedImageHolder = std::vector<BYTE>;

// std::type_identity_t keeps the second parameter out of the deduction, so T comes from the
// pointer alone. In Answer(pDuration, 0), T is LONGLONG and the 0 is converted; deduced from both,
// T would be LONGLONG and int at once, which doesn't compile.
template <class T> HRESULT Answer(T* pOut, std::type_identity_t<T> value)
{
    KM_OUT(pOut);
    *pOut = value;
    return S_OK;
}

// For one reader at a time.
class CKMTTranscodedImageReaderStream : public CComObjectRootEx<CComMultiThreadModel>, public ISequentialStream
{
public:
    BEGIN_COM_MAP(CKMTTranscodedImageReaderStream)
    COM_INTERFACE_ENTRY(ISequentialStream)
    END_COM_MAP()

    HRESULT Read(void* pv, ULONG cb, ULONG* pcbRead) override
    {
        if (!pv)
            return E_POINTER;
        // The position grows by no more than what is left, so the subtraction can't wrap. With 10
        // bytes, 8 of them read, a request for 4 gives 2.
        const size_t count = std::min<size_t>(cb, m_pImage->size() - m_position);
        std::copy_n(m_pImage->data() + m_position, count, static_cast<BYTE*>(pv));
        m_position += count;
        // At the end a read still returns S_OK, with a count of 0, so a reader has to go by the
        // count and not by the result.
        if (pcbRead)
            *pcbRead = static_cast<ULONG>(count);
        return S_OK;
    }
    // The bytes are shared with the starter and with the streams of its other starts, so they
    // can't be written.
    HRESULT Write(const void*, ULONG, ULONG*) override { return E_NOTIMPL; }

    // Set before the stream is handed out, for Read relies on it. The shared pointer keeps the
    // bytes alive when the starter is already gone.
    std::shared_ptr<const CKMTTranscodedImageHolder> m_pImage;

private:
    // Belongs to this stream alone, so the streams of several starts go through the same picture
    // independently. Stays between 0 and the size.
    size_t m_position = 0;
};

// Answers for something without a running time: duration and position are 0, the speed is 1, and
// neither position nor speed can be changed. No work goes on behind it, since the picture is
// complete before the session is made.
class CKMTTranscoderPictureGdiPlusSession : public CComObjectRootEx<CComMultiThreadModel>,
                                            public IKMRTTTranscoderSessionStats,
                                            public IKMRTTTranscoderSessionRealtime
{
public:
    BEGIN_COM_MAP(CKMTTranscoderPictureGdiPlusSession)
    COM_INTERFACE_ENTRY(IKMRTTTranscoderSessionStats)
    COM_INTERFACE_ENTRY(IKMRTTTranscoderSessionRealtime)
    END_COM_MAP()

    HRESULT GetDuration(LONGLONG* pDuration) override { return Answer(pDuration, 0); }
    // The exact number of bytes and no estimate, for the picture is finished by now. It doesn't
    // shrink as the stream is read.
    HRESULT GetEstimatedTargetSize(LONGLONG* pSize) override { return Answer(pSize, m_llSize); }
    HRESULT GetCurrentPosition(LONGLONG* pPosition) override { return Answer(pPosition, 0); }
    HRESULT GetCurrentSpeed(double* pSpeed) override { return Answer(pSpeed, 1.0); }
    HRESULT CanSetCurrentPosition(LONGLONG, VARIANT_BOOL* pCan) override { return Answer(pCan, VARIANT_FALSE); }
    // Accepted without effect, so a client that doesn't ask CanSetCurrentPosition first gets no
    // error. The stream's position stays where it is.
    HRESULT SetCurrentPosition(LONGLONG) override { return S_OK; }
    HRESULT CanSetCurrentSpeed(double, VARIANT_BOOL* pCan) override { return Answer(pCan, VARIANT_FALSE); }
    HRESULT SetCurrentSpeed(double) override { return S_OK; }

    // Written once, before the session is handed out, so it is read without a lock.
    LONGLONG m_llSize = 0;

private:
    KMRuntimeLogger::CObjectLifetime m_lifetime{this, L"CKMTTranscoderPictureGdiPlusSession"};
};

// The lock guards the image and is held while it is made.
class CKMTTranscoderPictureGdiPlusSessionStarter : public CComObjectRootEx<CComMultiThreadModel>,
                                                   public IKMRTTTranscoderSessionStarterRealtime
{
public:
    BEGIN_COM_MAP(CKMTTranscoderPictureGdiPlusSessionStarter)
    COM_INTERFACE_ENTRY(IKMRTTTranscoderSessionStarterRealtime)
    END_COM_MAP()

    HRESULT CanStartTranscoderRealtime(LONGLONG, double, VARIANT_BOOL* pCan) override
    {
        // Says yes without making the picture; one that can't be made shows as a failure of the
        // start.
        return Answer(pCan, VARIANT_TRUE);
    }
    // A complete start whose stream and statistics are let go on return. What remains is the
    // picture in the starter, so the time for making it is spent here and the next start finds it
    // ready.
    HRESULT PrepareTranscoderRealtime(LONGLONG llStart, double dblSpeed,
                                      IKMRTTTranscoderSessionRealtime** ppSession) override
    {
        CComPtr<ISequentialStream> pStream;
        CComPtr<IKMRTTTranscoderSessionStats> pStats;
        return StartTranscoderRealtime(llStart, dblSpeed, &pStream, &pStats, ppSession);
    }
    HRESULT StartTranscoderRealtime(LONGLONG, double, ISequentialStream** ppStream,
                                    IKMRTTTranscoderSessionStats** ppStats,
                                    IKMRTTTranscoderSessionRealtime** ppSession) override;

    // The profile is the clone that CreateValidProfileFromProfile has adjusted, so later edits of
    // the client's own profile don't reach the picture.
    CComPtr<IKMRTTObjectInfo> m_pObjectInfo;
    CComPtr<IKMTranscoderProfile> m_pProfile;

private:
    // Null when it can't be made; the next call tries again.
    std::shared_ptr<const CKMTTranscodedImageHolder> GetImage()
    {
        // Held during the whole of Transcode: a second thread that starts at the same time waits
        // and then gets the finished picture, so it isn't made twice.
        const std::lock_guard lock(m_lock);
        // Transcode runs only while there is no picture yet. It fills a local buffer that is moved
        // into m_pImage on success, so the half-filled buffer of a failed attempt isn't kept.
        if (CKMTTranscodedImageHolder bytes;
            !m_pImage && SUCCEEDED(PictureTranscoding::Transcode(m_pObjectInfo, m_pProfile, bytes)))
            m_pImage = std::make_shared<const CKMTTranscodedImageHolder>(std::move(bytes));
        return m_pImage;
    }

    // Recursive, so the thread that is making the picture can enter again without blocking itself.
    std::recursive_mutex m_lock;
    std::shared_ptr<const CKMTTranscodedImageHolder> m_pImage;
    KMRuntimeLogger::CObjectLifetime m_lifetime{this, L"CKMTTranscoderPictureGdiPlusSessionStarter"};
};

HRESULT CKMTTranscoderPictureGdiPlusSessionStarter::StartTranscoderRealtime(LONGLONG, double,
                                                                            ISequentialStream** ppStream,
                                                                            IKMRTTTranscoderSessionStats** ppStats,
                                                                            IKMRTTTranscoderSessionRealtime** ppSession)
try
{
    // Both are cleared before the picture is made, so that a failed start leaves no old pointer
    // behind. The session may be left out by the caller.
    if (ppStats)
        *ppStats = nullptr;
    if (ppSession)
        *ppSession = nullptr;
    KM_OUT(ppStream);
    KM_OUT(ppStats);
    // Start position and speed have no part in this, which is why those parameters have no names.
    // The first start makes the picture, later ones share its bytes.
    const auto pImage = GetImage();
    if (!pImage)
        return E_FAIL;
    CComPtr<CComObject<CKMTTranscoderPictureGdiPlusSession>> pSession;
    CComPtr<CComObject<CKMTTranscodedImageReaderStream>> pStream;
    KM_TRY(CComUtils::CreateComObject(&pSession));
    KM_TRY(CComUtils::CreateComObject(&pStream));
    // Size and bytes are set before an interface leaves this function, since the methods of both
    // objects read them without a lock or a check.
    pSession->m_llSize = static_cast<LONGLONG>(pImage->size());
    pStream->m_pImage = pImage;
    if (ppSession)
        KM_TRY(pSession.QueryInterface(ppSession));
    // Session and statistics are two interfaces of one object. The queries give the caller
    // references of its own, so stream and session can be released in either order, and after the
    // starter.
    KM_TRY(pSession.QueryInterface(ppStats));
    return pStream.QueryInterface(ppStream);
}
KM_END_METHOD

class CKMTTranscoderPictureGdiPlus : public CComObjectRootEx<CComMultiThreadModel>, public IKMRTTTranscoder
{
public:
    BEGIN_COM_MAP(CKMTTranscoderPictureGdiPlus)
    COM_INTERFACE_ENTRY(IKMRTTTranscoder)
    END_COM_MAP()

    HRESULT CreateTranscoderSessionStarterRealtime(IKMRTTObjectInfo* pObjectInfo, IKMTranscoderProfile* pProfile,
                                                   IKMRTTTranscoderSessionStarterRealtime** ppStarter) override
    try
    {
        KM_PROFILE_SCOPE();
        KM_OUT(ppStarter);
        CComPtr<IKMTranscoderProfile> pValidProfile;
        CComPtr<CComObject<CKMTTranscoderPictureGdiPlusSessionStarter>> pStarter;
        // Does the checks as well: null arguments and pairs that can't be handled fail here,
        // before a starter is made. The picture itself waits for the first start.
        KM_TRY(CreateValidProfileFromProfile(pObjectInfo, pProfile, &pValidProfile));
        KM_TRY(CComUtils::CreateComObject(&pStarter));
        pStarter->m_pObjectInfo = pObjectInfo;
        pStarter->m_pProfile = pValidProfile;
        return pStarter.QueryInterface(ppStarter);
    }
    KM_END_METHOD

    HRESULT CanCreateTranscoderSessionStarterRealtime(IKMRTTObjectInfo* pObjectInfo, IKMTranscoderProfile* pProfile,
                                                      VARIANT_BOOL* pCan) override
    try
    {
        KM_PROFILE_SCOPE();
        KM_OUT(pCan);
        if (!pObjectInfo || !pProfile)
            return E_POINTER;
        CComBSTR bstrType;
        KM_TRY(pProfile->GetType(&bstrType));
        // A no is returned with S_OK. That matters to CKMTTranscoderRegistry, which ends its
        // search at a failure but goes on to the next transcoder after a no.
        return Answer(pCan, PictureTranscoding::CanCreateValidProfileFromProfile(pObjectInfo, pProfile)
                                ? VARIANT_TRUE
                                : VARIANT_FALSE);
    }
    KM_END_METHOD

    HRESULT CreateValidProfileFromProfile(IKMRTTObjectInfo* pObjectInfo, IKMTranscoderProfile* pProfile,
                                          IKMTranscoderProfile** ppValidProfile) override
    try
    {
        KM_PROFILE_SCOPE();
        KM_OUT(ppValidProfile);
        if (!pObjectInfo || !pProfile)
            return E_POINTER;
        if (!PictureTranscoding::CanCreateValidProfileFromProfile(pObjectInfo, pProfile))
            return E_FAIL;
        // The changes go into a clone, so the client's profile stays as it was. The clone is
        // handed out only once ModifyProfile has succeeded.
        CComPtr<IKMTranscoderProfile> pClone;
        KM_TRY(pProfile->CloneProfile(&pClone));
        KM_TRY(PictureTranscoding::ModifyProfile(pObjectInfo, pClone));
        return pClone.CopyTo(ppValidProfile);
    }
    KM_END_METHOD

private:
    KMRuntimeLogger::CObjectLifetime m_lifetime{this, L"CKMTTranscoderPictureGdiPlus"};
};
} // namespace

HRESULT CreateTranscoderPictureGdiPlus(IKMRTTTranscoder** ppTranscoder)
try
{
    KM_OUT(ppTranscoder);
    // The transcoder keeps no source, profile or picture; those are in its starters, so one object
    // is enough for many of them.
    return CComUtils::CreateComObject<CKMTTranscoderPictureGdiPlus>(ppTranscoder);
}
KM_END_METHOD
