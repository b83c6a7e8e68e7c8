// The DLL host "KMDllHost.exe" as a program on a thread of this process: it makes objects of in-process classes on
// request. Nothing is marshalled, so its objects need nothing of the host once they exist.
#include <BuiltInModules.h>
#include <KavoServices.h>
#include <atlcom.h>

#include <utility>

namespace
{
// The value of a parameter in a text of the form " Name=value Other=\"a value\""; names ignore case.
std::wstring FindParameter(std::wstring_view text, const wchar_t* wanted)
{
    while (!text.empty())
    {
        text.remove_prefix(std::min(text.find_first_not_of(L' '), text.size()));
        const size_t nameEnd = text.find_first_of(L"= ");
        if (nameEnd == text.npos)
            break;
        const std::wstring name(text.substr(0, nameEnd));
        const bool hasValue = text[nameEnd] == L'=';
        text.remove_prefix(nameEnd + 1);
        if (!hasValue)
            continue;
        const bool quoted = text.starts_with(L'"');
        text.remove_prefix(quoted);
        const std::wstring value(text.substr(0, text.find(quoted ? L'"' : L' ')));
        text.remove_prefix(std::min(value.size() + 1, text.size()));
        if (_wcsicmp(name.c_str(), wanted) == 0)
            return value;
    }
    return {};
}

// The class object that a host registers, and the object that it makes: there is no state to tell them apart.
class Host : public CComObjectRootEx<CComMultiThreadModel>, public IClassFactory, public IDispatch
{
public:
    BEGIN_COM_MAP(Host)
    COM_INTERFACE_ENTRY(IClassFactory)
    COM_INTERFACE_ENTRY(IDispatch)
    END_COM_MAP()

    HRESULT CreateInstance(IUnknown* outer, REFIID id, void** out) override
    {
        if (out)
            *out = nullptr;
        if (singleUse)
            CoRevokeClassObject(std::exchange(singleUse, 0));
        return outer ? CLASS_E_NOAGGREGATION : GetUnknown()->QueryInterface(id, out);
    }
    HRESULT LockServer(BOOL) override { return S_OK; }

    HRESULT GetTypeInfoCount(UINT*) override { return E_NOTIMPL; }
    HRESULT GetTypeInfo(UINT, LCID, ITypeInfo**) override { return E_NOTIMPL; }
    HRESULT GetIDsOfNames(REFIID, LPOLESTR*, UINT, LCID, DISPID*) override { return E_NOTIMPL; }
    HRESULT Invoke(DISPID member, REFIID, LCID, WORD, DISPPARAMS* parameters, VARIANT* result, EXCEPINFO*,
                   UINT*) override
    {
        if (member != DISPID_KMDllHost_CreateObject)
            return DISP_E_MEMBERNOTFOUND;
        if (!parameters || parameters->cArgs != 1 || parameters->rgvarg[0].vt != VT_BSTR || !result)
            return E_INVALIDARG;
        const std::wstring request = CComBSTR(parameters->rgvarg[0].bstrVal).Text();
        CLSID clsid{};
        HRESULT hr = CLSIDFromString(FindParameter(request, L"TargetCLSID").c_str(), &clsid);
        CComPtr<IUnknown> object;
        if (SUCCEEDED(hr))
            hr = object.CoCreateInstance(clsid, nullptr, CLSCTX_INPROC_SERVER);
        if (FAILED(hr))
            return hr;
        VariantInit(result);
        result->vt = VT_UNKNOWN;
        result->punkVal = object.Detach();
        return S_OK;
    }

    DWORD singleUse = 0; // the registration that the first use takes away
};

DWORD RunHost(const std::wstring& commandLine)
{
    const std::wstring factory = FindParameter(commandLine, L"FactoryCLSID");
    CLSID clsid{};
    HRESULT hr = CLSIDFromString(factory.c_str(), &clsid);
    CComObjectNoLock<Host>* host = nullptr;
    if (SUCCEEDED(hr))
        hr = CComObjectNoLock<Host>::Construct(&host);
    const CComPtr<IUnknown> classObject(host ? host->GetUnknown() : nullptr);
    const bool shared = FindParameter(commandLine, L"RegCls") == L"1";
    DWORD cookie = 0;
    if (SUCCEEDED(hr))
        hr = CoRegisterClassObject(clsid, classObject, CLSCTX_LOCAL_SERVER,
                                   shared ? REGCLS_MULTIPLEUSE : REGCLS_SINGLEUSE, &cookie);
    if (FAILED(hr))
        return static_cast<DWORD>(hr);
    host->singleUse = shared ? 0 : cookie;
    // The registration stays: a single use takes it away, a shared host serves until the process ends.
    if (const HANDLE ready = OpenEventW(0, FALSE, (L"KMDllHost.exe." + factory).c_str()))
    {
        SetEvent(ready);
        CloseHandle(ready);
    }
    return 0;
}

const ProgramRegistration program(L"KMDllHost.exe", &RunHost);
} // namespace
