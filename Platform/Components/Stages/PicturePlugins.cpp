// The plug-in libraries for colours and denoising, and the filter that hosts their objects.
#include "PictureStage.h"

#include "DirectShow/Objects.h"

#include <BuiltInModules.h>

namespace Media
{
namespace
{
// What the host asks a plug-in for.
struct IPicturePlugin : IUnknown
{
    // PluginHost asks an object for this id to learn whether it can work with it.
    static constexpr IID iid = "{5B0C6C1E-93C4-4B5A-8F0B-6A1D2E7743B1}"_guid;
    // A plug-in writes only the fields that it is responsible for and leaves the others as they
    // are.
    virtual void AddSteps(PictureSteps& steps) = 0;
};

// Holds settings and touches no picture itself: AddSteps copies the values into the steps, and the
// chain that the host builds from them does the work.
class ColorPlugin : public CComObjectRoot, public IMediaObject, public IKDColorDMO, public IPicturePlugin
{
public:
    BEGIN_COM_MAP(ColorPlugin)
    COM_INTERFACE_ENTRY(IMediaObject)
    COM_INTERFACE_ENTRY(IKDColorDMO)
    COM_INTERFACE_ENTRY(IPicturePlugin)
    END_COM_MAP()

    HRESULT SetLuminance(LONG value) override { return m_luminance = value, S_OK; }
    HRESULT SetContrast(LONG value) override { return m_contrast = value, S_OK; }
    HRESULT SetSaturation(LONG value) override { return m_saturation = value, S_OK; }
    void AddSteps(PictureSteps& steps) override
    {
        steps.luminance = m_luminance;
        steps.contrast = m_contrast;
        steps.saturation = m_saturation;
    }

private:
    // Atomic because callers set these directly on the plug-in, without the host's lock, while the
    // host may be reading them in AddSteps. Each value is whole in itself, but the three aren't
    // read as one set. The host isn't told of a change: it sees the values when it next calls
    // AddSteps.
    std::atomic<LONG> m_luminance{0}, m_contrast{0}, m_saturation{0};
};

class DenoisePlugin : public CComObjectRoot, public IMediaObject, public IKDDenoiseDMO, public IPicturePlugin
{
public:
    BEGIN_COM_MAP(DenoisePlugin)
    COM_INTERFACE_ENTRY(IMediaObject)
    COM_INTERFACE_ENTRY(IKDDenoiseDMO)
    COM_INTERFACE_ENTRY(IPicturePlugin)
    END_COM_MAP()

    HRESULT SetStrength(LONG value) override { return m_strength = value, S_OK; }
    void AddSteps(PictureSteps& steps) override { steps.denoise = m_strength; }

private:
    std::atomic<LONG> m_strength{0};
};

// Plays the part of a plug-in library's DllGetClassObject. There is one instance of the template
// for each plug-in, and it answers for that class id alone.
template <class Plugin, const CLSID& Id> HRESULT GetClassObject(REFCLSID clsid, REFIID id, void** out)
{
    if (!out)
        return E_POINTER;
    *out = nullptr;
    if (clsid != Id)
        return CLASS_E_CLASSNOTAVAILABLE;
    return Guarded([&] {
        const auto factory = MakeObject<CComClassFactory>();
        factory->m_creator = [](void* outer, REFIID wanted, void** object) {
            return CreateComponent<Plugin>(static_cast<IUnknown*>(outer), wanted, object);
        };
        // The caller gets its reference from this call, or the factory's error if it lacks the
        // interface.
        return factory->QueryInterface(id, out);
    });
}

template <class Plugin, const CLSID& Id> BuiltInModule MakeModule(const wchar_t* name)
{
    // The cast to FARPROC hides the signature from the compiler, so GetClassObject must keep
    // exactly the parameters of DllGetClassObject.
    return {name, {{"DllGetClassObject", reinterpret_cast<FARPROC>(&GetClassObject<Plugin, Id>)}}, {}};
}
const ModuleRegistration color(MakeModule<ColorPlugin, CLSID_KDColorDMO>(L"KDColorDMO.dll"));
const ModuleRegistration denoise(MakeModule<DenoisePlugin, CLSID_KDDenoiseDMO>(L"KDDenoiseDMO.dll"));

class PluginHost : public With<PictureStage, IKDDMOWrapper>
{
public:
    PluginHost(IUnknown* outer, HRESULT*) : With(L"DMO Wrapper", outer, KavoDigital::CLSID_KavoDigital_DMOWrapper) {}
    // Answers for the object that it hosts, too: settings go there.
    HRESULT NonDelegatingQueryInterface(REFIID id, void** out) override
    {
        // The filter's own interfaces go first, and the plug-in is asked only for those that it
        // lacks. So IUnknown stays that of the filter, while IKDColorDMO reaches a hosted
        // ColorPlugin.
        const HRESULT hr = With::NonDelegatingQueryInterface(id, out);
        const CAutoLock lock(&m_settingsLock);
        return hr == E_NOINTERFACE && m_object ? m_object->QueryInterface(id, out) : hr;
    }
    HRESULT SetMediaObject(IMediaObject* object) override
    {
        // The query gives null both for a null object and for one without IPicturePlugin; the
        // result below tells the two apart. Either way the present plug-in stays.
        const CComQIPtr<IPicturePlugin> plugin(object);
        if (!plugin)
            return object ? E_NOINTERFACE : E_POINTER;
        return Change([&] { m_object = plugin; });
    }

protected:
    void AddSteps(const PictureFormat&, PictureSteps& steps) override
    {
        if (m_object)
            m_object->AddSteps(steps);
    }

private:
    // Null until SetMediaObject succeeds; the steps then stay as they are. Read and replaced under
    // the settings lock.
    CComPtr<IPicturePlugin> m_object;
};
const ClassRegistration host({KavoDigital::CLSID_KavoDigital_DMOWrapper, CreateComponent<PluginHost>, L"DMO Wrapper"});
} // namespace
} // namespace Media
