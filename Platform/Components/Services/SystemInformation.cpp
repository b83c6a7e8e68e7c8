// What this machine can encode with.
#include "Components/KavoDigital/Accelerations.h"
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

struct SizeRow
{
    const wchar_t* name;
    int width, height;
};
constexpr SizeRow HevcSizes[] = {{L"FULLHD", 1920, 1080}, {L"UltraHD_4K", 3840, 2160}, {L"UltraHD_8K", 7680, 4320}};

std::vector<Capability> FindCapabilities()
{
    std::vector<Capability> all;
    for (const Encoder::Acceleration& row : Encoder::Accelerations)
    {
        // Software is listed without a trial. Where hardware can't encode AVC, the row gets no
        // entry of its own, but may still get the HEVC one below.
        if (!*row.suffix) // software
            all.push_back({row.name, L"1"});
        else if (CanAccelerate(row, "avc"))
            all.push_back({row.name, CanAccelerate(row, "avc", 3840, 2160) ? L"1, UltraHD=1" : L"1"});
        std::wstring sizes;
        for (const SizeRow& size : HevcSizes)
        {
            // Sizes are joined by commas: FULLHD=YES, UltraHD_4K=YES.
            if (CanAccelerate(row, "hevc", size.width, size.height))
                (((sizes += sizes.empty() ? L"" : L", ") += size.name) += L"=YES");
        }
        if (!sizes.empty())
            all.push_back({std::wstring(row.name) + L"_HEVC:", sizes});
    }
    return all;
}

class CapabilityEnumerator : public CComObjectRoot, public IEnumSystemInformationEntries
{
public:
    BEGIN_COM_MAP(CapabilityEnumerator)
    COM_INTERFACE_ENTRY(IEnumSystemInformationEntries)
    END_COM_MAP()

    HRESULT Next(ULONG count, KDSystemInformationEntry* entry, ULONG* fetched) override
    {
        if (fetched)
            *fetched = 0;
        if (!entry)
            return E_POINTER;
        // Two threads that share the enumerator get different entries.
        const ObjectLock lock(this);
        ULONG given = 0;
        // The entries point into this enumerator's strings and are valid only as long as it lives.
        // m_next goes on from call to call: of five entries, two requests for three give three
        // with S_OK, then two with S_FALSE.
        for (; given < count && m_next < capabilities.size(); ++given, ++m_next)
            entry[given] = {capabilities[m_next].name.data(), capabilities[m_next].value.data()};
        if (fetched)
            *fetched = given;
        return given == count ? S_OK : S_FALSE;
    }

    // Filled by GetEntries before anyone else has the enumerator; a later change could leave
    // entries that were given out pointing at freed text.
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

    HRESULT GetEntries(IEnumSystemInformationEntries** out) override
    {
        if (!out)
            return E_POINTER;
        *out = nullptr;
        return Guarded([&] {
            // Made by the first caller while others wait. If it throws, nothing is kept and the
            // next call tries again.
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
