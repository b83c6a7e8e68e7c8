// What this machine can encode with.
#include "Components/Media/Library.h"
#include "DirectShow/Objects.h"

#include <ClassTable.h>
#include <KavoServices.h>

namespace Services
{
namespace
{
struct Capability
{
    std::wstring name, value;
};

struct HardwareRow
{
    const wchar_t* name;
    const char *avc, *hevc; // encoders of the codec library
};
constexpr HardwareRow Hardware[] = {
    {L"NVIDIA CUDA", "h264_nvenc", "hevc_nvenc"},
    {L"INTEL MSDK", "h264_qsv", "hevc_qsv"},
    {L"ATI Stream", "h264_amf", "hevc_amf"},
};

struct SizeRow
{
    const wchar_t* name;
    int width, height;
};
constexpr SizeRow HevcSizes[] = {{L"FULLHD", 1920, 1080}, {L"UltraHD_4K", 3840, 2160}, {L"UltraHD_8K", 7680, 4320}};

// The library lists these encoders on every machine; they open only where device and driver are there.
bool CanEncode(const char* name, int width, int height)
{
    const AVCodec* const encoder = avcodec_find_encoder_by_name(name);
    if (!encoder)
        return false;
    const Media::CodecPtr codec = Media::NewCodec(encoder);
    codec->width = width;
    codec->height = height;
    codec->pix_fmt = AV_PIX_FMT_NV12;
    codec->time_base = {1, 25};
    codec->framerate = {25, 1};
    return avcodec_open2(codec.get(), encoder, nullptr) == 0;
}

std::vector<Capability> FindCapabilities()
{
    std::vector<Capability> all{{L"Kavo Digital", L"1"}};
    for (const HardwareRow& row : Hardware)
    {
        if (CanEncode(row.avc, 1920, 1080))
            all.push_back({row.name, CanEncode(row.avc, 3840, 2160) ? L"1, UltraHD=1" : L"1"});
        std::wstring sizes;
        for (const SizeRow& size : HevcSizes)
        {
            if (CanEncode(row.hevc, size.width, size.height))
                (((sizes += sizes.empty() ? L"" : L", ") += size.name) += L"=YES");
        }
        if (!sizes.empty())
            all.push_back({std::wstring(row.name) + L"_HEVC:", sizes});
    }
    return all;
}

class CapabilityEnumerator : public CComObjectRoot, public IEnumSystemInformation
{
public:
    BEGIN_COM_MAP(CapabilityEnumerator)
    COM_INTERFACE_ENTRY(IEnumSystemInformation)
    END_COM_MAP()

    HRESULT Next(ULONG count, KDSystemInformationEntry* entry, ULONG* fetched) override
    {
        if (fetched)
            *fetched = 0;
        if (!entry)
            return E_POINTER;
        const ObjectLock lock(this);
        ULONG given = 0;
        for (; given < count && m_next < capabilities.size(); ++given, ++m_next)
            entry[given] = {capabilities[m_next].name.data(), capabilities[m_next].value.data()};
        if (fetched)
            *fetched = given;
        return given == count ? S_OK : S_FALSE;
    }

    std::vector<Capability> capabilities;

private:
    size_t m_next = 0;
};

class SystemInformation : public CComObjectRoot, public ISystemInformation
{
public:
    BEGIN_COM_MAP(SystemInformation)
    COM_INTERFACE_ENTRY(ISystemInformation)
    END_COM_MAP()

    HRESULT GetEntries(IEnumSystemInformation** out) override
    {
        if (!out)
            return E_POINTER;
        *out = nullptr;
        return Guarded([&] {
            static const std::vector<Capability> found = FindCapabilities(); // trying takes a while
            const auto enumerator = MakeObject<CapabilityEnumerator>();
            enumerator->capabilities = found;
            return enumerator.QueryInterface(out);
        });
    }
};

const ClassRegistration registration({CLSID_SystemInformation, CreateComponent<SystemInformation>,
                                      L"SystemInformation"});
} // namespace
} // namespace Services
