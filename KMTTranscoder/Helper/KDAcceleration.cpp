// Hardware acceleration of the encoder.
#include "KMTTranscoder/Helper/KDAcceleration.h"
#include "KMTTranscoder/Helper/KDProfiles.h"

namespace KDHelper
{
namespace
{
constexpr wchar_t NoAcceleration[] = L"HardwareAcceleration.None";
// Serves both directions: a lookup goes through the rows in order and compares the whole text,
// case included. "NVIDIA CUDA" becomes HardwareAcceleration.NVidiaCuda, while "nvidia cuda"
// matches no row.
constexpr struct
{
    const wchar_t* name;
    const wchar_t* value;
} AccelerationNames[] = {
    {L"Kavo Digital", NoAcceleration},
    {L"NVIDIA CUDA", L"HardwareAcceleration.NVidiaCuda"},
    {L"INTEL MSDK", L"HardwareAcceleration.IntelMsdk"},
    {L"ATI Stream", L"HardwareAcceleration.AtiStream"},
};
} // namespace

bool AccelerationNameToValue(const std::wstring& name, std::wstring& value)
{
    for (const auto& row : AccelerationNames)
    {
        if (name == row.name)
            return value = row.value, true;
    }
    return false;
}
bool AccelerationValueToName(const std::wstring& value, std::wstring& name)
{
    for (const auto& row : AccelerationNames)
    {
        if (value == row.value)
            return name = row.name, true;
    }
    return false;
}

// Walks two levels, the groups in the encoder's answer and the entries of each group's list, and
// adds what translates to a profile value. Without the interface or an answer the set stays as it
// was.
void GetProfileHardwareAccelerations(IKDProfile* pProfile, std::set<std::wstring>& values)
{
    const CComQIPtr<IKDHardwareAcceleration> pAcceleration(pProfile);
    CComPtr<IUnknown> pAnswer;
    if (!pAcceleration || FAILED(pAcceleration->GetCapabilities(CComBSTR(L"video.encoder"), 0, &pAnswer)))
        return;
    const CComQIPtr<IKDCapabilityGroups> pGroups(pAnswer);
    ULONG fetched = 0;
    // The struct is emptied before each further Next, so nothing of the previous group is left in
    // it.
    for (KDCapabilityGroup group{}; pGroups && pGroups->Next(1, &group, &fetched) == S_OK; group = {})
    {
        const CComQIPtr<IKDCapabilityList> pList(group.list);
        for (KDCapabilityEntry entry{}; pList && pList->Next(1, &entry, &fetched) == S_OK; entry = {})
        {
            std::wstring value;
            // The null test must come first, because a std::wstring is built from the name. Names
            // outside the table are skipped, as is the row that stands for no acceleration.
            if (entry.name && AccelerationNameToValue(entry.name, value) && value != NoAcceleration)
                values.insert(value);
        }
    }
}
} // namespace KDHelper
