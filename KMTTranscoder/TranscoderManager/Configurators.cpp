/*
 * Lets a client find the configurators of a transcoder's source or target by name and open them. A
 * list for each side counts and names what it was constructed with, and leaves the opening to
 * OpenConfigurator of the derived transcoder. That call ends in one of two helpers here: a source
 * name from the table becomes an interface of the transcoder itself, while the folder path becomes
 * a small object of its own that works through two callbacks.
 */
#include "KMTTranscoder/TranscoderManager/Configurators.h"

#include "Runtime/Foundation.h"
#include "Runtime/WatchedVariable.h"

#include <atlcom.h>
#include <comutils.h>

#include <algorithm>

namespace
{
// A folder of the transcoder's; the client can keep it, and with it the transcoder.
class CKMTranscoderConfiguratorPath : public CComObjectRootEx<CComMultiThreadModel>,
                                      public IKMTranscoderConfiguratorFolderPath
{
public:
    BEGIN_COM_MAP(CKMTranscoderConfiguratorPath)
    COM_INTERFACE_ENTRY(IKMTranscoderConfiguratorFolderPath)
    END_COM_MAP()

    HRESULT SetFolderPath(BSTR path) override { return m_set(path); }
    HRESULT GetFolderPath(BSTR* pPath) override { return m_get(pPath); }

    std::function<HRESULT(BSTR)> m_set;
    std::function<HRESULT(BSTR*)> m_get;
    // The callbacks may capture the transcoder as a plain pointer, as those of CKMTranscoderBase
    // do; this reference keeps that pointer valid for as long as the client holds the path object.
    CComPtr<IUnknown> m_pTranscoder;

private:
    KMRuntimeLogger::CObjectLifetime m_lifetime{this, L"CKMTranscoderConfiguratorPath"};
};

// The configurators that a transcoder is itself.
constexpr struct
{
    const wchar_t* name;
    IID interfaceId;
} SourceConfigurators[] = {
    {KMT_CONFIGURATOR_SOURCE_FILESLIST, IKMTranscoderConfiguratorSourceFilesList::iid},
    {KMT_CONFIGURATOR_SOURCE_AUDIOCD, IKMTranscoderConfiguratorSourceAudioCd::iid},
    {KMT_CONFIGURATOR_SOURCE_TIMELINE, IKMTranscoderConfiguratorTimeline::iid},
    {KMT_CONFIGURATOR_SOURCE_VIDEOBD, IKMTranscoderConfiguratorSourceVideoBD::iid},
    {KMT_CONFIGURATOR_SOURCE_VIDEODVD, IKMTranscoderConfiguratorSourceVideoDvd::iid},
};
} // namespace

template <class Interface> HRESULT CConfiguratorList<Interface>::GetConfiguratorCount(LONG* pCount)
{
    if (!pCount)
        return E_POINTER;
    *pCount = static_cast<LONG>(m_names.size());
    return S_OK;
}

template <class Interface> HRESULT CConfiguratorList<Interface>::GetConfiguratorName(LONG index, BSTR* pName)
{
    // Indexes count from zero: with two names, 0 and 1 are valid and 2 gives E_INVALIDARG.
    if (index < 0 || index >= static_cast<LONG>(m_names.size()))
        return E_INVALIDARG;
    if (!pName)
        return E_POINTER;
    return CopyText(m_names[index], pName);
}

template <class Interface> HRESULT CConfiguratorList<Interface>::GetConfigurator(BSTR name, VARIANT* pConfigurator)
try
{
    if (!pConfigurator)
        return E_POINTER;
    // Leaves VT_EMPTY behind when a later step fails. VariantInit doesn't free an earlier value,
    // so the caller must pass a VARIANT that owns nothing.
    VariantInit(pConfigurator);
    if (IsEmptyString(name))
        return E_INVALIDARG;
    CComPtr<IUnknown> configurator;
    // The type of this selects the overload: a transcoder that derives from both lists has one
    // OpenConfigurator for each side.
    KM_TRY(OpenConfigurator(this, {name, SysStringLen(name)}, &configurator));
    pConfigurator->vt = VT_UNKNOWN;
    // Detach passes the reference on to the VARIANT, and the caller's VariantClear releases it.
    pConfigurator->punkVal = configurator.Detach();
    return S_OK;
}
KM_END_METHOD

template <class Interface> bool CConfiguratorList<Interface>::HasConfigurator(const std::wstring& name) const
{
    // The search compares text, not addresses, because one operand is a std::wstring.
    return std::ranges::find(m_names, name) != m_names.end();
}

// The method bodies are in this .cpp, so a list for a further interface needs its own
// instantiation here or it won't link.
template class CConfiguratorList<IKMTranscoderSource>;
template class CConfiguratorList<IKMTranscoderTarget>;

HRESULT QuerySourceConfigurator(IUnknown* pTranscoder, const std::wstring& name, IUnknown** ppConfigurator)
{
    // A name in the table isn't enough: a transcoder without that interface in its COM map fails
    // in QueryInterface.
    for (const auto& row : SourceConfigurators)
        if (name == row.name)
            return pTranscoder->QueryInterface(row.interfaceId, reinterpret_cast<void**>(ppConfigurator));
    return E_INVALIDARG;
}

HRESULT CreatePathConfigurator(IUnknown* pTranscoder, std::function<HRESULT(BSTR*)> get,
                               std::function<HRESULT(BSTR)> set, IUnknown** ppConfigurator)
{
    CComPtr<CComObject<CKMTranscoderConfiguratorPath>> pConfigurator;
    KM_TRY(CComUtils::CreateComObject<CKMTranscoderConfiguratorPath>(&pConfigurator));
    pConfigurator->m_pTranscoder = pTranscoder;
    pConfigurator->m_get = std::move(get);
    pConfigurator->m_set = std::move(set);
    *ppConfigurator = pConfigurator.Detach();
    return S_OK;
}
