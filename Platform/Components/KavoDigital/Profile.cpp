#include "Profile.h"

#include "Accelerations.h"
#include "DirectShow/Objects.h"

#include <algorithm>

namespace Encoder
{
namespace
{
// What can accelerate a profile: one group with one list, each handed out once.
class CapabilityList : public CComObjectRoot, public IKDCapabilityList
{
public:
    BEGIN_COM_MAP(CapabilityList)
    COM_INTERFACE_ENTRY(IKDCapabilityList)
    END_COM_MAP()

    std::vector<std::wstring> names;

    HRESULT Next(ULONG count, KDCapabilityEntry* entry, ULONG* fetched) override
    {
        if (fetched)
            *fetched = 0;
        if (!entry || count != 1)
            return E_INVALIDARG;
        const ObjectLock lock(this);
        *entry = {};
        if (m_next == names.size())
            return S_FALSE;
        *entry = {names[m_next++].data(), m_value};
        if (fetched)
            *fetched = 1;
        return S_OK;
    }

private:
    size_t m_next = 0;
    wchar_t m_value[2] = L"1";
};

class CapabilityGroups : public CComObjectRoot, public IKDCapabilityGroups
{
public:
    BEGIN_COM_MAP(CapabilityGroups)
    COM_INTERFACE_ENTRY(IKDCapabilityGroups)
    END_COM_MAP()

    CComPtr<IKDCapabilityList> list;

    HRESULT Next(ULONG count, KDCapabilityGroup* group, ULONG* fetched) override
    {
        if (fetched)
            *fetched = 0;
        if (!group || count != 1)
            return E_INVALIDARG;
        const ObjectLock lock(this);
        *group = {};
        if (m_isDone)
            return S_FALSE;
        m_isDone = true;
        group->list = list;
        if (fetched)
            *fetched = 1;
        return S_OK;
    }

private:
    bool m_isDone = false;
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
        ParamSet* const own = dynamic_cast<ParamSet*>(set.p);
        CComPtr<IParamSet> copy;
        const HRESULT hr = own ? own->Copy(&copy) : E_NOTIMPL;
        if (FAILED(hr))
            return hr;
        clone->SetParamSet(copy, nullptr);
        return clone.QueryInterface(out);
    });
}

std::string Profile::GetVideoCodec(IParamSet* set, LONG stream)
{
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
        const std::string encoder = "video.encoder.name." + GetVideoCodec(set, stream) + "." + std::to_string(stream);
        const std::string group = Utf8FromWide(GetText(set, encoder, "filtergraph"));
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
        const std::vector<KDAudioFormatRecord> formats = MakeAudioFormats(*base, Set());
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
        for (ULONG i = 0; i < count; ++i)
        {
            const std::wstring key = CComBSTR(values[i].key).Text(), value = CComBSTR(values[i].value).Text();
            if (key.empty() && value.empty())
                continue;
            const Acceleration* const acceleration = FindAcceleration(key);
            if (!acceleration)
                return E_INVALIDARG;
            SetText(Set(), AccelerationKey, nullptr, value == L"1" ? acceleration->name : Accelerations[0].name);
        }
        return S_OK;
    });
}
} // namespace Encoder
