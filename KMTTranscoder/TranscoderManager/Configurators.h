// How a transcoder hands out its parts and the configurators of its source and target.
#pragma once

#include "Interfaces/KMTTranscoders.h"
#include "Runtime/KMRuntimeLogger.h"

#include <functional>
#include <initializer_list>
#include <string>
#include <vector>

template <class T> HRESULT HandOut(IUnknown* object, T** out)
{
    KM_OUT(out);
    return object ? object->QueryInterface(T::iid, reinterpret_cast<void**>(out)) : E_POINTER;
}

// The configurators of one side. IKMTranscoderSource and IKMTranscoderTarget have the same methods, so each needs a
// base of its own.
template <class Interface> class CConfiguratorList : public Interface
{
public:
    HRESULT GetConfiguratorCount(LONG* pCount) final;
    HRESULT GetConfiguratorName(LONG index, BSTR* pName) final;
    HRESULT GetConfigurator(BSTR name, VARIANT* pConfigurator) final;

protected:
    using Names = std::initializer_list<const wchar_t*>; // the constants of KMTItems.h
    explicit CConfiguratorList(Names names) : m_names(names) {}
    bool HasConfigurator(const std::wstring& name) const;
    // The interface that belongs to the name; E_INVALIDARG for a name that this side doesn't serve.
    virtual HRESULT OpenConfigurator(Interface* side, const std::wstring& name, IUnknown** ppConfigurator) = 0;

private:
    const std::vector<const wchar_t*> m_names;
};

// The interface of the transcoder itself that a source configurator's name stands for; E_INVALIDARG for other names.
HRESULT QuerySourceConfigurator(IUnknown* pTranscoder, const std::wstring& name, IUnknown** ppConfigurator);
// An IKMTranscoderConfiguratorFolderPath that keeps the transcoder alive.
HRESULT CreatePathConfigurator(IUnknown* pTranscoder, std::function<HRESULT(BSTR*)> get,
                               std::function<HRESULT(BSTR)> set, IUnknown** ppConfigurator);
