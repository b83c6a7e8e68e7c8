/*
 * Lets a client inspect, copy and adjust one profile, mostly by reading and writing the parameter
 * set that Set() gives. The name of the video codec leads to the groups for limits and bitrate.
 * Accelerations are offered through two nested lists, a group and its entries, and the choice is
 * stored under AccelerationKey, where RenderPlan finds it when the encoding is planned.
 */
#include "Profile.h"

#include "Accelerations.h"
#include "DirectShow/Objects.h"

#include <algorithm>

namespace Encoder
{
namespace
{
// Hands out records one by one, each once. What they point to belongs to the derived class.
template <class Interface, class Record> class RecordList : public CComObjectRoot, public Interface
{
public:
    BEGIN_COM_MAP(RecordList)
    COM_INTERFACE_ENTRY(Interface)
    END_COM_MAP()

    HRESULT Next(ULONG count, Record* record, ULONG* fetched) override
    {
        // Set before the arguments are tested, so a refused call also reports 0.
        if (fetched)
            *fetched = 0;
        if (!record || count != 1)
            return E_INVALIDARG;
        const ObjectLock lock(this);
        *record = {};
        // The position only grows. Once the end is reached, each further call gives S_FALSE and an
        // empty record.
        if (m_next == GetCount())
            return S_FALSE;
        *record = GetRecord(m_next++);
        if (fetched)
            *fetched = 1;
        return S_OK;
    }

private:
    virtual size_t GetCount() const = 0;
    virtual Record GetRecord(size_t index) = 0;

    size_t m_next = 0;
};

// What can accelerate a profile: one group with one list.
class CapabilityList : public RecordList<IKDCapabilityList, KDCapabilityEntry>
{
public:
    std::vector<std::wstring> names;

private:
    size_t GetCount() const override { return names.size(); }
    // The record points into this list. So the names have to be complete before the list is handed
    // out, and a client has to keep the list while it uses the record.
    KDCapabilityEntry GetRecord(size_t index) override { return {names[index].data(), m_value}; }

    // The same text that SetValues takes as switched on.
    wchar_t m_value[2] = L"1";
};

class CapabilityGroups : public RecordList<IKDCapabilityGroups, KDCapabilityGroup>
{
public:
    CComPtr<IKDCapabilityList> list;

private:
    // The first Next gives the one group, the second S_FALSE.
    size_t GetCount() const override { return 1; }
    KDCapabilityGroup GetRecord(size_t) override { return {.list = list}; }
};
} // namespace

HRESULT Profile::GetId(GUID* out)
{
    if (!out)
        return E_POINTER;
    *out = id;
    return S_OK;
}

HRESULT Profile::GetName(BSTR* out)
{
    return out ? Guarded([&] { return CComBSTR(name).CopyTo(out); }) : E_POINTER;
}

HRESULT Profile::SetRateControlMode(LONG mode)
{
    if (mode < KDRateControl_Average || mode > KDRateControl_TwoPassSecond)
        return E_INVALIDARG;
    // Goes into the null group, where the constructor of RenderPlan reads it.
    return Guarded([&] { return SetNumber(Set(), RateControlKey, nullptr, mode, VT_INT), S_OK; });
}

HRESULT Profile::Clone(IKDProfile** out)
{
    if (!out)
        return E_POINTER;
    *out = nullptr;
    return Guarded([&] {
        const ProfilePtr clone = MakeObject<Profile>();
        clone->id = id;
        clone->name = name;
        clone->base = base;
        // A set that its owner made can't be copied.
        const CComPtr<IParamSet> set = Set();
        // Only the component's own class can copy itself; any other set ends in E_NOTIMPL. The
        // pointer is borrowed from "set", which keeps the object alive.
        ParamSet* const own = dynamic_cast<ParamSet*>(set.p);
        CComPtr<IParamSet> copy;
        const HRESULT hr = own ? own->Copy(&copy) : E_NOTIMPL;
        if (FAILED(hr))
            return hr;
        // Replaces the empty set that the clone was made with. From here on, changes to one
        // profile's values don't show in the other.
        clone->SetParamSet(copy, nullptr);
        return clone.QueryInterface(out);
    });
}

std::string Profile::GetVideoCodec(IParamSet* set, LONG stream)
{
    // With nothing chosen for the stream, the first listed codec counts: no video.stream.codec.0
    // but "h264" in codec.video.name.0 gives "h264".
    std::wstring codec = GetText(set, "video.stream.codec." + std::to_string(stream), "filtergraph");
    if (codec.empty())
        codec = GetText(set, "codec.video.name.0", "codec");
    return Utf8FromWide(codec);
}

HRESULT Profile::GetBitrateLimits(LONG, LONG, ULONG, ULONG, LONG, ULONG* minimum, ULONG* maximum, ULONG* unused,
                                  LONG stream)
{
    if (!minimum || !maximum)
        return E_POINTER;
    // Size and frame rate play no part: the limit depends on the codec alone. Without an entry in
    // its constraints group the maximum is 0.
    return Guarded([&] {
        const CComPtr<IParamSet> set = Set();
        *minimum = 0; // by quality
        *maximum = static_cast<ULONG>(
            GetNumber(set, "video.bitrate.max", ("constraints." + GetVideoCodec(set, stream)).c_str()));
        if (unused)
            *unused = 0;
        return S_OK;
    });
}

HRESULT Profile::SetBitrate(ULONG bitrate, LONG stream, LONG)
{
    return Guarded([&] {
        const CComPtr<IParamSet> set = Set();
        // Two steps lead to the place of the bitrate. For "h264" and stream 0, the key
        // video.encoder.name.h264.0 in "filtergraph" holds the name of the encoder's group, and
        // the bitrate goes into that group.
        const std::string encoder = "video.encoder.name." + GetVideoCodec(set, stream) + "." + std::to_string(stream);
        const std::string group = Utf8FromWide(GetText(set, encoder, "filtergraph"));
        // Without a name the bitrate would land in a group called "".
        if (group.empty())
            return E_INVALIDARG;
        SetNumber(set, "video.bitrate", group.c_str(), static_cast<LONG>(bitrate), VT_UI4);
        return S_OK;
    });
}

HRESULT Profile::GetAudioFormats(ULONG* count, KDAudioFormatRecord** records)
{
    if (!count || !records)
        return E_POINTER;
    *count = 0;
    *records = nullptr;
    return Guarded([&] {
        // Needs "base", so it has to be set before a client gets the profile.
        const std::vector<KDAudioFormatRecord> formats = MakeAudioFormats(*base, Set());
        // With no formats this is 0. CoTaskMemAlloc still returns a block then, which the caller
        // frees like any other.
        const size_t size = formats.size() * sizeof(KDAudioFormatRecord);
        *records = static_cast<KDAudioFormatRecord*>(CoTaskMemAlloc(size));
        if (!*records)
            return E_OUTOFMEMORY;
        std::ranges::copy(formats, *records);
        *count = static_cast<ULONG>(formats.size());
        return S_OK;
    });
}

HRESULT Profile::GetCapabilities(BSTR area, LONG, IUnknown** groups)
{
    if (!groups)
        return E_POINTER;
    *groups = nullptr;
    return Guarded([&] {
        if (CComBSTR(area).Text() != L"video.encoder")
            return E_INVALIDARG;
        const CComPtr<IParamSet> set = Set();
        const LONG codecs = GetNumber(set, "codec.video.count", "codec");
        const auto list = MakeObject<CapabilityList>();
        for (const Acceleration& acceleration : Accelerations)
        {
            // An entry without a suffix is offered whatever the codecs are. Any other needs one
            // listed codec that it can accelerate, and the search stops at the first.
            bool isOffered = !*acceleration.suffix;
            for (LONG i = 0; i < codecs && !isOffered; ++i)
            {
                const std::wstring codec = GetText(set, "codec.video.name." + std::to_string(i), "codec");
                isOffered = CanAccelerate(acceleration, Utf8FromWide(codec));
            }
            if (isOffered)
                list->names.emplace_back(acceleration.name);
        }
        const auto all = MakeObject<CapabilityGroups>();
        // Takes a reference, so the inner list lives at least as long as the groups.
        all->list = list.p;
        return all.QueryInterface(groups);
    });
}

// An untouched option sends empty texts. What can't be used is decided when the encoder is opened.
HRESULT Profile::SetValues(ULONG count, KDHardwareAccelerationValue* values)
{
    if (count && !values)
        return E_POINTER;
    return Guarded([&] {
        // The pairs are applied in order. An unknown key ends the call, and what earlier pairs
        // stored stays. All write the same setting, so the last one decides.
        for (ULONG i = 0; i < count; ++i)
        {
            const std::wstring key = CComBSTR(values[i].key).Text(), value = CComBSTR(values[i].value).Text();
            if (key.empty() && value.empty())
                continue;
            const Acceleration* const acceleration = FindAcceleration(key);
            if (!acceleration)
                return E_INVALIDARG;
            // Any value but "1" chooses the first entry of the table, whichever acceleration the
            // key names.
            SetText(Set(), AccelerationKey, nullptr, value == L"1" ? acceleration->name : Accelerations[0].name);
        }
        return S_OK;
    });
}
} // namespace Encoder
