// The wrappers that open a DVD or Blu-ray, and keep the disc and its tree of items for one transcoder or several.
#include "KMTTranscoder/TranscoderManager/KMTVideoDisc.h"

#include "KMTTranscoder/ItemConfigurator/KMItemConfiguratorBd.h"
#include "KMTTranscoder/ItemConfigurator/KMItemConfiguratorDvd.h"
#include "KMTTranscoder/ObjectMap.h"
#include "Runtime/Foundation.h"
#include "Runtime/KMRuntimeLogger.h"

#include <mutex>

using KMRuntimeLogger::Location;

namespace
{
// The lock guards path, disc and tree; it is held while the tree is built.
template <class Interface, class Private, class Root>
class CVideoDiscWrapper : public CComObjectRootEx<CComMultiThreadModel>, public Interface, public Private
{
public:
    // Answers the path of the last attempt to open, even one that failed; E_POINTER means that
    // there was no such attempt yet.
    HRESULT GetSourcePath(BSTR* pPath) override
    {
        KM_OUT(pPath);
        const std::lock_guard lock(m_lock);
        if (!m_hasPath)
            return E_POINTER;
        return CopyText(m_opened.path.c_str(), pPath);
    }
    HRESULT GetItemConfigurator(IKMTranscoderItemConfigurator** ppRoot) override
    {
        KM_OUT(ppRoot);
        // A copy with its own references, so the root stays valid here even when another thread
        // opens a different disc meanwhile.
        OpenedDisc opened;
        KM_TRY(GetOpenedDisc(&opened));
        return CComPtr<IKMTranscoderItemConfigurator>(opened.pRoot.p).CopyTo(ppRoot);
    }

    HRESULT GetVideoDisc(IVideoDisc** ppDisc) override
    {
        KM_OUT(ppDisc);
        const std::lock_guard lock(m_lock);
        return m_opened.pDisc ? m_opened.pDisc.CopyTo(ppDisc) : E_POINTER;
    }
    // Drops only the wrapper's reference to the tree; whoever got the root earlier keeps it. The
    // disc stays open, so GetOpenedDisc can build the next tree without opening it again.
    HRESULT ReleaseItemTree() override
    {
        const std::lock_guard lock(m_lock);
        m_opened.pRoot = nullptr;
        return S_OK;
    }
    HRESULT GetOpenedDisc(OpenedDisc* pOpened) override
    try
    {
        const std::lock_guard lock(m_lock);
        // The tree is built on the first request. Check and creation share one lock, so two
        // threads that ask at the same time get the same root rather than two trees with separate
        // choices.
        if (!m_opened.pRoot)
            KM_TRY(Root::Create(m_opened.pDisc, &m_opened.pRoot));
        *pOpened = m_opened;
        return S_OK;
    }
    KM_END_METHOD

protected:
    // Calls HRESULT open(Disc**). The earlier disc and its tree are gone, whatever comes of it.
    template <class Disc, class Opener>
    HRESULT Open(BSTR bstrPath, Opener&& open, const Location& location = Location::current())
    try
    {
        if (!bstrPath)
            return E_POINTER;
        KM_LOG_AT(location, Info, L"Source path: %s", bstrPath);
        CComPtr<Disc> pDisc;
        // Runs before the lock is taken: opening can take long, and until the swap the getters
        // still answer with the earlier disc.
        const HRESULT hr = open(&pDisc);
        // A failure still yields a complete value: the new path with neither disc nor tree. After
        // disc A, a failed attempt at B thus leaves B's path and no disc.
        OpenedDisc opened{bstrPath, SUCCEEDED(hr) ? pDisc.p : nullptr};
        // Must stay below the declaration of opened. Locals are destroyed in reverse order, so the
        // lock is let go first and the earlier disc and tree, which the swap put into opened, are
        // released outside it.
        const std::lock_guard lock(m_lock);
        std::swap(m_opened, opened);
        m_hasPath = true;
        return hr;
    }
    KM_END_METHOD

private:
    // Not recursive: a method that holds it must not call another one that locks, which is why
    // GetItemConfigurator calls GetOpenedDisc without holding it.
    std::mutex m_lock;
    // Kept apart from the path's text, as an empty but non-null path counts as an attempt too.
    bool m_hasPath = false;
    OpenedDisc m_opened;
};

// Adds to the wrapper only how a Blu-ray is opened and queried; path, disc, tree and locking are
// the base's.
class CKMTVideoBD : public CVideoDiscWrapper<IKMTVideoBD, IKMTVideoBDPrivate, CKMItemConfiguratorBdRoot>
{
public:
    DECLARE_AGGREGATABLE(CKMTVideoBD)
    BEGIN_COM_MAP(CKMTVideoBD)
    COM_INTERFACE_ENTRY(IKMTVideoBD)
    COM_INTERFACE_ENTRY(IKMTVideoBDPrivate)
    END_COM_MAP()

    HRESULT OpenVideoBD(BSTR bstrPath, IKMTCallbackProgress* pImportProgress) override
    {
        // Capturing by reference is fine, since Open calls the lambda before it returns and
        // doesn't keep it.
        return Open<IKMVideoBD>(bstrPath, [&](IKMVideoBD** ppDisc) {
            CComPtr<IKMVideoBDFactory> pVideoBdFactory;
            KM_CHECK_CALL(pVideoBdFactory.CoCreateInstance(CLSID_KMVideoBDFactory));
            return KMRuntimeLogger::CheckCall(
                pVideoBdFactory->OpenBDByUri(bstrPath, pImportProgress, VARIANT_TRUE, ppDisc),
                L"pVideoBdFactory->OpenBDByUri(bstrPath, pImportProgress, VARIANT_TRUE, &m_pVideoBd)");
        });
    }
    HRESULT QueryVideoBD(LONG first, LONG second, LONG* pNumber, BSTR* pText) override
    {
        CComPtr<IVideoDisc> pDisc;
        // GetVideoDisc holds the lock only while it copies the pointer. The query then runs
        // unlocked on a reference of its own, so opening another disc meanwhile can't destroy this
        // one.
        KM_TRY(pNumber && pText ? GetVideoDisc(&pDisc) : E_POINTER);
        // The cast holds because this class stores discs only through Open<IKMVideoBD>.
        return static_cast<IKMVideoBD*>(pDisc.p)->Query(first, second, pNumber, pText);
    }
};

// The DVD counterpart of CKMTVideoBD; its opener takes no progress callback.
class CKMTVideoDvd : public CVideoDiscWrapper<IKMTVideoDvd, IKMTVideoDvdPrivate, CKMItemConfiguratorDvdRoot>
{
public:
    DECLARE_AGGREGATABLE(CKMTVideoDvd)
    BEGIN_COM_MAP(CKMTVideoDvd)
    COM_INTERFACE_ENTRY(IKMTVideoDvd)
    COM_INTERFACE_ENTRY(IKMTVideoDvdPrivate)
    END_COM_MAP()

    HRESULT OpenVideoDvd(BSTR bstrPath) override
    {
        return Open<IKMVideoDvd>(bstrPath, [&](IKMVideoDvd** ppDisc) {
            CComPtr<IKMVideoDvdFactory> pVideoDvdFactory;
            KM_CHECK_CALL(pVideoDvdFactory.CoCreateInstance(CLSID_KMVideoDvdFactory));
            return KMRuntimeLogger::CheckCall(pVideoDvdFactory->OpenDvdByUri(bstrPath, ppDisc),
                                              L"pVideoDvdFactory->OpenDvdByUri(bstrPath, &m_pVideoDvd)");
        });
    }
};
} // namespace

HRESULT CreateKMTVideoBD(void* pOuter, REFIID id, void** out)
{
    // With a null pOuter the ATL creator makes a standalone object, otherwise an aggregated one,
    // for which COM requires that id is IID_IUnknown.
    return CKMTVideoBD::_CreatorClass::CreateInstance(pOuter, id, out);
}

HRESULT CreateKMTVideoDvd(void* pOuter, REFIID id, void** out)
{
    return CKMTVideoDvd::_CreatorClass::CreateInstance(pOuter, id, out);
}
