// Decoding on request: finds and connects a decoder for each pin, and a list of pins that grows.
#include "Media/Library.h"

#include <ClassTable.h>
#include <DirectShow/DeviceEnumerator.h>

#include <algorithm>

namespace Media
{
namespace
{
class PinList : public CComObjectRoot, public IChangeableEnumPins
{
public:
    BEGIN_COM_MAP(PinList)
    COM_INTERFACE_ENTRY(IChangeableEnumPins)
    COM_INTERFACE_ENTRY(IEnumPins)
    END_COM_MAP()

    HRESULT Next(ULONG count, IPin** out, ULONG* fetched) override
    {
        if (fetched)
            *fetched = 0;
        if (!out || (!fetched && count > 1))
            return E_POINTER;
        const ObjectLock lock(this);
        ULONG given = 0;
        for (; given < count && m_position < m_pins.size(); ++given)
            m_pins[m_position++].CopyTo(&out[given]);
        if (fetched)
            *fetched = given;
        std::fill(out + given, out + count, nullptr);
        return given == count ? S_OK : S_FALSE;
    }
    HRESULT Skip(ULONG count) override
    {
        const ObjectLock lock(this);
        const size_t left = m_pins.size() - m_position;
        m_position += std::min<size_t>(left, count);
        return count <= left ? S_OK : S_FALSE;
    }
    HRESULT Reset() override
    {
        const ObjectLock lock(this);
        m_position = 0;
        return S_OK;
    }
    HRESULT Clone(IEnumPins** out) override
    {
        if (!out)
            return E_POINTER;
        *out = nullptr;
        return Guarded([&] {
            CComObjectNoLock<PinList>* copy = nullptr;
            const HRESULT hr = CComObjectNoLock<PinList>::Construct(&copy);
            if (FAILED(hr))
                return hr;
            CComPtr<IEnumPins> owner(copy);
            const ObjectLock lock(this);
            copy->m_pins = m_pins;
            copy->m_position = m_position;
            *out = owner.Detach();
            return S_OK;
        });
    }
    HRESULT Add(IPin* pin) override
    {
        if (!pin)
            return E_POINTER;
        return Guarded([&] {
            const ObjectLock lock(this);
            m_pins.emplace_back(pin);
            return S_OK;
        });
    }

private:
    std::vector<CComPtr<IPin>> m_pins;
    size_t m_position = 0;
};

// In the order in which they are tried.
struct DecoderRow
{
    const GUID& majorType;
    CLSID clsid;
};
constexpr DecoderRow Decoders[] = {
    {MEDIATYPE_Audio, CLSID_KavoAudioDecoder2},
    {MEDIATYPE_Video, CLSID_KavoVideoDecoderNew},
    {MEDIATYPE_Video, CLSID_KavoVideoDecoderOld},
};

bool IsDecoded(const CMediaType& type)
{
    if (type.majortype == MEDIATYPE_Audio)
        return type.subtype == MEDIASUBTYPE_PCM && type.WaveFormat();
    return type.majortype == MEDIATYPE_Video && type.subtype == MEDIASUBTYPE_YV12 && type.VideoInfo2();
}

HRESULT GetFirstType(IPin* pin, CMediaType* type)
{
    CComPtr<IEnumMediaTypes> types;
    HRESULT hr = pin->EnumMediaTypes(&types);
    AM_MEDIA_TYPE* first = nullptr;
    if (SUCCEEDED(hr))
        hr = types->Next(1, &first, nullptr);
    if (hr != S_OK)
        return FAILED(hr) ? hr : VFW_E_NO_ACCEPTABLE_TYPES;
    hr = type->Set(*first);
    DeleteMediaType(first);
    return hr;
}

CComPtr<IPin> FindPin(IBaseFilter* filter, PIN_DIRECTION wanted)
{
    CComPtr<IEnumPins> pins;
    if (FAILED(filter->EnumPins(&pins)))
        return nullptr;
    CComPtr<IPin> pin, peer;
    while (pins->Next(1, &pin, nullptr) == S_OK)
    {
        PIN_DIRECTION direction{};
        if (SUCCEEDED(pin->QueryDirection(&direction)) && direction == wanted && FAILED(pin->ConnectedTo(&peer)))
            return pin;
    }
    return nullptr;
}

class SourceGraphBuilder : public CComObjectRoot, public IKaDSSrcGraphBuilder
{
public:
    BEGIN_COM_MAP(SourceGraphBuilder)
    COM_INTERFACE_ENTRY(IKaDSSrcGraphBuilder)
    END_COM_MAP()

    HRESULT SetFiltergraph(IGraphBuilder* graph) override
    {
        const ObjectLock lock(this);
        m_graph = graph;
        return graph ? S_OK : E_POINTER;
    }
    HRESULT AddCallbacks(IKaConfigurationCallbacks* callbacks) override
    {
        if (!callbacks)
            return E_POINTER;
        return Guarded([&] {
            const ObjectLock lock(this);
            m_callbacks.emplace_back(callbacks);
            return S_OK;
        });
    }
    HRESULT Decode(IEnumPins* in, IEnumPins** out) override
    {
        if (!out)
            return E_POINTER;
        *out = nullptr;
        if (!in)
            return E_POINTER;
        if (!m_graph)
            return E_UNEXPECTED;
        return Guarded([&] {
            CComObjectNoLock<PinList>* list = nullptr;
            HRESULT hr = CComObjectNoLock<PinList>::Construct(&list);
            if (FAILED(hr))
                return hr;
            CComPtr<IEnumPins> result(list);
            std::vector<CComPtr<IBaseFilter>> added;
            CComPtr<IPin> pin;
            while (SUCCEEDED(hr) && in->Next(1, &pin, nullptr) == S_OK)
            {
                CComPtr<IPin> decoded;
                hr = DecodePin(pin, added, &decoded);
                if (SUCCEEDED(hr))
                    hr = list->Add(decoded);
            }
            if (FAILED(hr))
            {
                while (!added.empty())
                {
                    m_graph->RemoveFilter(added.back());
                    added.pop_back();
                }
                return hr;
            }
            *out = result.Detach();
            return S_OK;
        });
    }

private:
    HRESULT DecodePin(IPin* pin, std::vector<CComPtr<IBaseFilter>>& added, IPin** decoded)
    {
        CMediaType type;
        HRESULT hr = GetFirstType(pin, &type);
        if (FAILED(hr))
            return hr;
        if (IsDecoded(type))
        {
            CComPtr<IPin>(pin).CopyTo(decoded);
            return S_OK;
        }
        hr = VFW_E_CANNOT_CONNECT;
        for (const DecoderRow& row : Decoders)
        {
            if (row.majorType != type.majortype)
                continue;
            CComPtr<IBaseFilter> filter;
            hr = AddDecoder(row.clsid, &filter);
            if (FAILED(hr))
                continue;
            const CComPtr<IPin> input = FindPin(filter, PINDIR_INPUT);
            hr = input ? m_graph->ConnectDirect(pin, input, nullptr) : VFW_E_CANNOT_CONNECT;
            if (SUCCEEDED(hr))
            {
                for (IKaConfigurationCallbacks* callbacks : m_callbacks)
                    callbacks->PostConfigureFilter(&row.clsid, filter, 0);
                const CComPtr<IPin> output = FindPin(filter, PINDIR_OUTPUT);
                if (output)
                {
                    added.push_back(filter);
                    return output.CopyTo(decoded);
                }
                hr = VFW_E_CANNOT_CONNECT;
            }
            m_graph->RemoveFilter(filter);
        }
        return hr;
    }

    // Whoever watches the building of the graph can refuse a filter before it is made and after.
    HRESULT AddDecoder(REFCLSID clsid, IBaseFilter** out)
    {
        for (IKaConfigurationCallbacks* callbacks : m_callbacks)
        {
            const HRESULT hr = callbacks->BeforeFilterAdded(&clsid);
            if (FAILED(hr))
                return hr;
        }
        const std::optional<ClassEntry> entry = FindClass(clsid);
        if (!entry)
            return REGDB_E_CLASSNOTREG;
        CComPtr<IObjectWithSite> site;
        CComPtr<IAMGraphBuilderCallback> watcher;
        m_graph->QueryInterface(IID_PPV_ARGS(&site));
        if (site)
            site->GetSite(IID_PPV_ARGS(&watcher));
        HRESULT hr = watcher ? watcher->SelectedFilter(MakeClassMoniker(*entry)) : S_OK;
        CComPtr<IBaseFilter> filter;
        if (SUCCEEDED(hr))
            hr = entry->create(nullptr, IID_PPV_ARGS(&filter));
        if (SUCCEEDED(hr) && watcher)
            hr = watcher->CreatedFilter(filter);
        if (SUCCEEDED(hr))
            hr = m_graph->AddFilter(filter, entry->name.c_str());
        if (FAILED(hr))
            return hr;
        for (IKaConfigurationCallbacks* callbacks : m_callbacks)
        {
            hr = callbacks->AfterFilterAdded(&clsid, filter);
            if (FAILED(hr))
            {
                m_graph->RemoveFilter(filter);
                return hr;
            }
        }
        *out = filter.Detach();
        return S_OK;
    }

    CComPtr<IGraphBuilder> m_graph;
    std::vector<CComPtr<IKaConfigurationCallbacks>> m_callbacks;
};

const ClassRegistration registration(std::vector<ClassEntry>{
    {CLSID_KaDSSrcGraphBuilder, CreateComponent<SourceGraphBuilder>, L"Source graph builder"},
    {CLSID_ChangeableEnumPins, CreateComponent<PinList>, L"Changeable pin list"}});
} // namespace
} // namespace Media
