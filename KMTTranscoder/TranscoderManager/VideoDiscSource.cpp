/*
 * Turns a path or a client's wrapper into the disc that a transcoder reads, for Blu-ray and DVD.
 * Both ways in meet in put_VideoBD or put_VideoDvd: OnSetSourcePath opens a wrapper and hands it
 * on, and TakeDisc then asks it for its private interface and its disc. Two links result: the
 * typed wrapper, which serves the item tree, and m_pDiscWrapper, which leads to the disc and is
 * cleared as soon as a new path arrives.
 */
#include "KMTTranscoder/TranscoderManager/VideoDiscSource.h"

#include "KMTTranscoder/ObjectMap.h"

using KMRuntimeLogger::CheckCall;
using KMRuntimeLogger::Location;

namespace
{
// Clients can hold this object by reference count, so it reaches its transcoder through a link
// that ReleaseOwner can cut, instead of keeping a pointer to a transcoder that is gone.
class COptionSerialization : public COptionObject<IKMTranscoderOptionSerialization>, public IOwnedOption
{
public:
    HRESULT Serialize(IStream* pStream, KMT_SerializationType type) override
    {
        return m_transcoder.Use([&](auto* pTranscoder) { return pTranscoder->Serialize(pStream, type); });
    }
    HRESULT Deserialize(IStream* pStream, KMT_SerializationType type) override
    {
        return m_transcoder.Use([&](auto* pTranscoder) { return pTranscoder->Deserialize(pStream, type); });
    }
    void SetTranscoder(CKMTranscoderDiscSource* pTranscoder) { m_transcoder.Set(pTranscoder); }
    void ReleaseOwner() override { m_transcoder.Set(nullptr); }

private:
    COwnerLink<CKMTranscoderDiscSource*> m_transcoder;
};
} // namespace

HRESULT CKMTranscoderDiscSource::FinalConstruct()
{
    CComPtr<COptionSerialization> pOption;
    KM_TRY(CKMTranscoderBase::FinalConstruct());
    KM_TRY(AddOption(KMT_OPTION_SERIALIZATION, &pOption));
    pOption->SetTranscoder(this);
    return S_OK;
}

HRESULT CKMTranscoderDiscSource::TakeDisc(IUnknown* pWrapper, REFIID privateId, const wchar_t* queryText,
                                          const wchar_t* getText, const Location& caller)
{
    const Location location = caller.Of(typeid(*this));
    CComPtr<IKMTVideoDiscPrivate> pDiscWrapper;
    CComPtr<IVideoDisc> pDisc;
    HRESULT hr =
        CheckCall(pWrapper->QueryInterface(privateId, reinterpret_cast<void**>(&pDiscWrapper)), queryText, location);
    // Set even when the query failed: the pointer is null then, which takes an earlier disc out of
    // use. If only GetVideoDisc fails, the new link stays.
    m_pDiscWrapper.Set(pDiscWrapper);
    if (SUCCEEDED(hr))
        hr = CheckCall(pDiscWrapper->GetVideoDisc(&pDisc), getText, location);
    if (FAILED(hr))
        m_pRootProgress->SetErrorCode(KMT_Error_NotValidSource);
    return hr;
}

// A null wrapper, a missing private interface or a failing GetOpenedDisc counts as different. The
// path alone isn't enough, since another disc can lie in the same drive, so the descriptions of
// the two roots are compared as well.
bool CKMTranscoderDiscSource::HaveSameDisc(IUnknown* pWrapper, IUnknown* pOther, REFIID privateId)
{
    const auto read = [&](IUnknown* pEach, OpenedDisc& opened) {
        CComPtr<IKMTVideoDiscPrivate> pPrivate;
        return pEach && SUCCEEDED(pEach->QueryInterface(privateId, reinterpret_cast<void**>(&pPrivate))) &&
               SUCCEEDED(pPrivate->GetOpenedDisc(&opened));
    };
    OpenedDisc disc, other;
    return read(pWrapper, disc) && read(pOther, other) && disc.path == other.path &&
           disc.pRoot->Describe() == other.pRoot->Describe();
}

HRESULT CKMTranscoderDiscSource::GetOpenedDisc(OpenedDisc* pOpened)
{
    // The local copy holds its own reference, so the wrapper lives through the call even if
    // m_pDiscWrapper is changed meanwhile.
    const auto pDiscWrapper = m_pDiscWrapper.Get();
    return pDiscWrapper ? pDiscWrapper->GetOpenedDisc(pOpened) : E_POINTER;
}

// --------------------------------------------------------------------------------------------------------- Blu-ray
HRESULT CKMTranscoderBDSource::get_VideoBD(IKMTVideoBD** ppVideoBD)
{
    // Detach passes the reference on to the client, who must release it. Without a wrapper the
    // result is E_POINTER, while get_VideoDvd answers S_OK with a null pointer.
    KM_OUT(ppVideoBD);
    *ppVideoBD = m_pVideoBDWrapper.Get().Detach();
    return *ppVideoBD ? S_OK : E_POINTER;
}

HRESULT CKMTranscoderBDSource::put_VideoBD(IKMTVideoBD* pVideoBD)
{
    if (!pVideoBD)
        return E_POINTER;
    // Set before TakeDisc, so the item tree of the new wrapper is in place even if its disc is
    // then refused.
    m_pVideoBDWrapper.Set(pVideoBD);
    return TakeDisc(pVideoBD, IKMTVideoBDPrivate::iid, L"pVideoBD->QueryInterface(&pKMTVideoBDPrivate)",
                    L"pKMTVideoBDPrivate->GetVideoBD(&m_pVideoBD)");
}

HRESULT CKMTranscoderBDSource::GetItemConfigurator(IKMTranscoderItemConfigurator** ppRoot)
{
    KM_OUT(ppRoot);
    const auto pVideoBD = m_pVideoBDWrapper.Get();
    return pVideoBD ? pVideoBD->GetItemConfigurator(ppRoot) : E_POINTER;
}

HRESULT CKMTranscoderBDSource::OnSetSourcePath(BSTR bstrPath)
{
    // Cleared first, so that each early return below leaves no disc to work with.
    // m_pVideoBDWrapper isn't touched, because the comparison further down needs the earlier
    // wrapper.
    m_pDiscWrapper.Set(nullptr);
    if (!bstrPath)
        return E_POINTER;
    const Location location = Location::current().Of(typeid(*this));
    CComPtr<IKMTVideoBD> pVideoBDWrapper;
    KM_TRY(CheckCall(CreateKMTVideoBD(nullptr, IKMTVideoBD::iid, reinterpret_cast<void**>(&pVideoBDWrapper)),
                     L"CComUtils::CreateComObject(&pVideoBDWrapper)", location));
    KM_TRY(CheckCall(pVideoBDWrapper->OpenVideoBD(bstrPath, nullptr), L"pVideoBDWrapper->OpenVideoBD(bstrPath, NULL )",
                     location));
    // When the same path is set again with the same disc, the new wrapper serves only for this
    // comparison. The earlier one goes back through put_VideoBD, which also restores
    // m_pDiscWrapper.
    if (const auto pEarlier = m_pVideoBDWrapper.Get(); HaveSameDisc(pEarlier, pVideoBDWrapper, IKMTVideoBDPrivate::iid))
        pVideoBDWrapper = pEarlier; // its items have the client's choices
    return KM_CALL_AT(location, put_VideoBD(pVideoBDWrapper));
}

// ------------------------------------------------------------------------------------------------------------- DVD
HRESULT CKMTranscoderDvdSource::get_VideoDvd(IKMTVideoDvd** ppVideoDvd)
{
    KM_OUT(ppVideoDvd);
    *ppVideoDvd = m_pVideoDvdWrapper.Get().Detach();
    return S_OK;
}

HRESULT CKMTranscoderDvdSource::put_VideoDvd(IKMTVideoDvd* pVideoDvd)
{
    if (!pVideoDvd)
        return E_POINTER;
    m_pVideoDvdWrapper.Set(pVideoDvd);
    return TakeDisc(pVideoDvd, IKMTVideoDvdPrivate::iid, L"pVideoDvd->QueryInterface(&pKMTVideoDvdPrivate)",
                    L"pKMTVideoDvdPrivate->GetVideoDvd(&m_pVideoDvd)");
}

HRESULT CKMTranscoderDvdSource::GetItemConfigurator(IKMTranscoderItemConfigurator** ppRoot)
{
    KM_OUT(ppRoot);
    const auto pVideoDvd = m_pVideoDvdWrapper.Get();
    return pVideoDvd ? pVideoDvd->GetItemConfigurator(ppRoot) : E_POINTER;
}

HRESULT CKMTranscoderDvdSource::OnSetSourcePath(BSTR bstrPath)
{
    m_pDiscWrapper.Set(nullptr);
    if (!bstrPath)
        return E_POINTER;
    const Location location = Location::current().Of(typeid(*this));
    CComPtr<IKMTVideoDvd> pVideoDvdWrapper;
    KM_CHECK_CALL_AT(location, pVideoDvdWrapper.CoCreateInstance(CLSID_KMTVideoDvd));
    KM_CHECK_CALL_AT(location, pVideoDvdWrapper->OpenVideoDvd(bstrPath));
    if (const auto pEarlier = m_pVideoDvdWrapper.Get();
        HaveSameDisc(pEarlier, pVideoDvdWrapper, IKMTVideoDvdPrivate::iid))
        pVideoDvdWrapper = pEarlier; // its items have the client's choices
    return KM_CALL_AT(location, put_VideoDvd(pVideoDvdWrapper));
}

CComPtr<IKMVideoDvd> CKMTranscoderDvdSource::GetVideoDvd()
{
    CComPtr<IVideoDisc> pDisc;
    if (const auto pDiscWrapper = m_pDiscWrapper.Get())
        pDiscWrapper->GetVideoDisc(&pDisc);
    // The cast isn't checked at run time. It relies on put_VideoDvd, which fills m_pDiscWrapper
    // through the private interface of DVD wrappers.
    return static_cast<IKMVideoDvd*>(pDisc.p);
}

// Any type but Xml is written as binary. Deserialize maps the type the same way, so a stream must
// be read back with the type it was written with.
HRESULT CKMTranscoderDvdSource::Serialize(IStream* pStream, KMT_SerializationType type)
{
    const CComPtr<IKMVideoDvd> pVideoDvd = GetVideoDvd();
    return pVideoDvd ? pVideoDvd->Serialize(pStream, type == KMT_SerializationType_Xml ? VDST_Xml : VDST_Binary)
                     : E_POINTER;
}

HRESULT CKMTranscoderDvdSource::Deserialize(IStream* pStream, KMT_SerializationType type)
{
    const CComPtr<IKMVideoDvd> pVideoDvd = GetVideoDvd();
    return pVideoDvd ? pVideoDvd->Deserialize(pStream, type == KMT_SerializationType_Xml ? VDST_Xml : VDST_Binary)
                     : E_POINTER;
}

HRESULT CKMTranscoderDvdSource::RefreshItems()
{
    OpenedDisc disc;
    KM_TRY(GetOpenedDisc(&disc));
    return disc.pRoot->RefreshMetaData();
}
