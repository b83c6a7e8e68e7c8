/*
 * Translates between the encoder's acceleration names and profile values, and finds out which
 * accelerations a profile or this machine offers. One name table serves both directions. The
 * profile's answer comes from its capability groups, the machine's from the system's (name, value)
 * entries. The functions that fill a caller's container add to it and don't clear it.
 */
#include "KMTTranscoder/Helper/EncoderCapabilities/KDAcceleration.h"

#include "Interfaces/KMTProfileValues.h"
#include "KMTTranscoder/Helper/EncoderCapabilities/KDProfiles.h"
#include "KMTTranscoder/Helper/EncoderCapabilities/SystemInformation.h"

namespace KDHelper
{
namespace
{
// The software encoder has a row in the table too, so its name is recognised; the functions that
// collect accelerations then leave this value out.
constexpr auto& NoAcceleration = KMTHardwareAcceleration::None;
constexpr struct
{
    const wchar_t* name;
    const wchar_t* value;
} HardwareAccelerationNameTable[] = {
    {L"Kavo Digital", NoAcceleration},
    {L"NVIDIA CUDA", KMTHardwareAcceleration::NVidiaCuda},
    {L"INTEL MSDK", KMTHardwareAcceleration::IntelMsdk},
    {L"ATI Stream", KMTHardwareAcceleration::AtiStream},
};

// Hands out (name, value) of all that the system tells about its hardware.
template <class Visitor> void VisitSystemInformation(Visitor&& visit)
{
    SystemEntries entries;
    ReadSystemInformation(entries);
    for (const auto& [name, value] : entries)
        visit(name, value);
}
} // namespace

bool AccelerationNameToValue(const std::wstring& name, std::wstring& value)
{
    for (const auto& row : HardwareAccelerationNameTable)
    {
        if (name == row.name)
            return value = row.value, true;
    }
    return false;
}
bool AccelerationValueToName(const std::wstring& value, std::wstring& name)
{
    for (const auto& row : HardwareAccelerationNameTable)
    {
        if (value == row.value)
            return name = row.name, true;
    }
    return false;
}

void GetProfileHardwareAccelerations(IKDProfile* pProfile, std::set<std::wstring>& values)
{
    const CComQIPtr<IKDHardwareAcceleration> pAcceleration(pProfile);
    CComPtr<IUnknown> pAnswer;
    // A profile without the interface, or one whose query fails, adds nothing and reports no
    // error.
    if (!pAcceleration || FAILED(pAcceleration->GetCapabilities(CComBSTR(L"video.encoder"), 0, &pAnswer)))
        return;
    const CComQIPtr<IKDCapabilityGroups> pGroups(pAnswer);
    ULONG fetched = 0;
    // Only S_OK continues a loop, so the end of the list and a failure both finish it. Neither
    // loop reads fetched, which is why they can share it.
    for (KDCapabilityGroup group{}; pGroups && pGroups->Next(1, &group, &fetched) == S_OK; group = {})
    {
        const CComQIPtr<IKDCapabilityList> pList(group.list);
        for (KDCapabilityEntry entry{}; pList && pList->Next(1, &entry, &fetched) == S_OK; entry = {})
        {
            std::wstring value;
            if (entry.name && AccelerationNameToValue(entry.name, value) && value != NoAcceleration)
                values.insert(value);
        }
    }
}

int GetHevcHardwareSizeSupport(int vendor)
{
    constexpr std::pair<const wchar_t*, int> sizes[] = {
        {L"FULLHD=YES", 1}, {L"UltraHD_4K=YES", 2}, {L"UltraHD_8K=YES", 4}};
    // Every vendor number other than 2 and 4 is treated as Intel.
    const std::wstring prefix = vendor == 2   ? L"NVIDIA CUDA_HEVC:"
                                : vendor == 4 ? L"ATI Stream_HEVC:"
                                              : L"INTEL MSDK_HEVC:";
    int support = 0;
    VisitSystemInformation([&](const std::wstring& name, const std::wstring& value) {
        for (const auto& [text, bit] : sizes)
        {
            // With vendor 2, an entry named "NVIDIA CUDA_HEVC:" whose value contains FULLHD=YES
            // and UltraHD_4K=YES gives 1 | 2 = 3. Because bits are combined, a second matching
            // entry can't count a size twice.
            if (name.find(prefix) != name.npos && value.find(text) != value.npos)
                support |= bit;
        }
    });
    return support;
}

void GetHardwareAccelerationList(std::vector<std::pair<std::wstring, std::wstring>>& list)
{
    VisitSystemInformation([&](const std::wstring& name, const std::wstring& value) {
        std::wstring acceleration;
        // Names outside the table are skipped. Entries for the same acceleration all stay in the
        // list, in the system's order.
        if (AccelerationNameToValue(name, acceleration) && acceleration != NoAcceleration)
            list.emplace_back(acceleration, value);
    });
}
} // namespace KDHelper
