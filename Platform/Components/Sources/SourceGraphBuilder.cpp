// Decoding on request: finds and connects a decoder for each pin, and a list of pins that grows.
#include "DirectShow/DeviceEnumerator.h"
#include "DirectShow/Objects.h"
#include "Media/Library.h"

#include <ClassTable.h>
#include <KavoFilters.h>

#include <algorithm>

namespace Media
{
namespace
{
// The pins are in a list that is not changed once it is made. Clones can therefore share it, and
// Add puts a longer one in its place.
class PinList : public CListCursor<ObjectListPolicy<IChangeableEnumPins, IPin>>
{
public:
    BEGIN_COM_MAP(PinList)
    COM_INTERFACE_ENTRY(IChangeableEnumPins)
    COM_INTERFACE_ENTRY(IEnumPins)
    END_COM_MAP()

    PinList() { m_items = std::make_shared<const List>(); }

    HRESULT Clone(IEnumPins** out) override
    {
        if (!out)
            return E_POINTER;
        *out = nullptr;
        return Guarded([&] {
            auto copy = MakeObject<PinList>();
            // Only this object needs the lock, as nobody else knows the copy yet. List and
            // position are taken together, so the clone goes on from the same pin.
            const ObjectLock lock(this);
            copy->m_items = m_items;
            copy->m_position = m_position;
            *out = copy.Detach();
            return S_OK;
        });
    }
    HRESULT Add(IPin* pin) override
    {
        if (!pin)
            return E_POINTER;
        return Guarded([&] {
            const ObjectLock lock(this);
            // Works on a copy, because clones may hold the present list: one made when there were
            // two pins still ends after two when a third is added here.
            List pins = *m_items;
            pins.emplace_back(pin);
            m_items = std::make_shared<const List>(std::move(pins));
            return S_OK;
        });
    }
};

// In the order in which they are tried.
struct DecoderRow
{
    const GUID& majorType;
    CLSID clsid;
};
// Video has two rows, and the second is tried only if the first can't be made, added or connected,
// or shows no output pin.
constexpr DecoderRow Decoders[] = {
    {MEDIATYPE_Audio, CLSID_KavoAudioDecoder2},
    {MEDIATYPE_Video, CLSID_KavoVideoDecoderNew},
    {MEDIATYPE_Video, CLSID_KavoVideoDecoderOld},
};

// Tells what needs no decoder: PCM sound and YV12 pictures, each with its format block. Other
// uncompressed types still go through the decoders.
bool IsDecoded(const CMediaType& type)
{
    if (type.majortype == MEDIATYPE_Audio)
        return type.subtype == MEDIASUBTYPE_PCM && type.WaveFormat();
    return type.majortype == MEDIATYPE_Video && type.subtype == MEDIASUBTYPE_YV12 && type.VideoInfo2();
}

// Only the type that the pin offers first is looked at, and it decides which decoders are tried.
HRESULT GetFirstType(IPin* pin, CMediaType* type)
{
    CComPtr<IEnumMediaTypes> types;
    HRESULT hr = pin->EnumMediaTypes(&types);
    AM_MEDIA_TYPE* first = nullptr;
    if (SUCCEEDED(hr))
        hr = types->Next(1, &first, nullptr);
    // An empty list gives S_FALSE, which is no failure to SUCCEEDED, so it is turned into an error
    // here.
    if (hr != S_OK)
        return FAILED(hr) ? hr : VFW_E_NO_ACCEPTABLE_TYPES;
    hr = type->Set(*first);
    // The enumerator hands the type over to its caller, who frees it once Set is done with it,
    // whether that succeeded or not.
    DeleteMediaType(first);
    return hr;
}

// Gives the first pin of that direction that is still free, or null if there is none or the pins
// can't be listed.
CComPtr<IPin> FindPin(IBaseFilter* filter, PIN_DIRECTION wanted)
{
    CComPtr<IEnumPins> pins;
    if (FAILED(filter->EnumPins(&pins)))
        return nullptr;
    CComPtr<IPin> pin, peer;
    while (pins->Next(1, &pin, nullptr) == S_OK)
    {
        PIN_DIRECTION direction{};
        // ConnectedTo fails on a pin without a peer, so its failure is what marks a free pin.
        if (SUCCEEDED(pin->QueryDirection(&direction)) && direction == wanted && FAILED(pin->ConnectedTo(&peer)))
            return pin;
    }
    return nullptr;
}

// Decode goes through the pins one by one. DecodePin tries the rows of the table, and AddDecoder
// makes each filter and puts it into the graph, asking the callbacks and the graph's own watcher
// on the way.
class SourceGraphBuilder : public CComObjectRoot, public IKaDSSrcGraphBuilder
{
public:
    BEGIN_COM_MAP(SourceGraphBuilder)
    COM_INTERFACE_ENTRY(IKaDSSrcGraphBuilder)
    END_COM_MAP()

    HRESULT SetFiltergraph(IGraphBuilder* graph) override
    {
        // A null graph is stored too: it takes the former one away, and Decode then answers
        // E_UNEXPECTED.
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
            // Add is not part of IEnumPins, hence the second pointer; the reference is held by
            // result.
            CComObjectNoLock<PinList>* list = nullptr;
            HRESULT hr = CComObjectNoLock<PinList>::Construct(&list);
            if (FAILED(hr))
                return hr;
            CComPtr<IEnumPins> result(list);
            // All or nothing: if one pin can't be decoded, the decoders that were added for the
            // pins before it leave the graph again, the latest first.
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
        // Such a pin goes into the result itself, with a reference of its own, and the graph gains
        // no filter.
        if (IsDecoded(type))
        {
            CComPtr<IPin>(pin).CopyTo(decoded);
            return S_OK;
        }
        // Stands if no row has the major type, as with subtitles.
        hr = VFW_E_CANNOT_CONNECT;
        for (const DecoderRow& row : Decoders)
        {
            if (row.majorType != type.majortype)
                continue;
            CComPtr<IBaseFilter> filter;
            hr = AddDecoder(row.clsid, &filter);
            // AddDecoder leaves nothing in the graph when it fails, so there is no filter to
            // remove before the next row.
            if (FAILED(hr))
                continue;
            const CComPtr<IPin> input = FindPin(filter, PINDIR_INPUT);
            // A direct connection puts no other filters in between; without a type given, the two
            // pins agree on one.
            hr = input ? m_graph->ConnectDirect(pin, input, nullptr) : VFW_E_CANNOT_CONNECT;
            if (SUCCEEDED(hr))
            {
                // Told when the input is connected and before the output pin is looked for. The
                // answer is not asked for, so nobody can refuse here.
                for (IKaConfigurationCallbacks* callbacks : m_callbacks)
                    callbacks->PostConfigureFilter(&row.clsid, filter, 0);
                const CComPtr<IPin> output = FindPin(filter, PINDIR_OUTPUT);
                if (output)
                {
                    // Only a decoder that stays is noted, for Decode to remove if a later pin
                    // fails.
                    added.push_back(filter);
                    return output.CopyTo(decoded);
                }
                hr = VFW_E_CANNOT_CONNECT;
            }
            // Reached when the connection failed and when no free output was found. Without this
            // the rejected decoder would stay in the graph beside the next one.
            m_graph->RemoveFilter(filter);
        }
        // The error of the last row that was tried.
        return hr;
    }

    // Whoever watches the building of the graph can refuse a filter before it is made and after.
    HRESULT AddDecoder(REFCLSID clsid, IBaseFilter** out)
    {
        // The order of calls is BeforeFilterAdded, SelectedFilter, creation, CreatedFilter,
        // AddFilter, AfterFilterAdded. The first failure ends it.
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
        // An application can watch the graph through the site it has set on it. Without a site, or
        // with one that lacks this interface, watcher stays null and its two questions are left
        // out.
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
                // By now the filter is in the graph, so a refusal has to take it out again; the
                // earlier ones came before AddFilter.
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
