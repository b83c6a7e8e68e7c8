// The encoder's profiles: the ones it ships, and those of a file.
#pragma once

#include "ParamSet.h"

#include <vector>

namespace Encoder
{
struct ShippedProfile;

// A profile is its id and name, its parameter set, and the shipped profile that it comes from.
class Profile : public CComObjectRoot,
                public IKDProfile,
                public ParamSetHolder,
                public IKDBitrateLimits,
                public IKDProfileBitrate,
                public IKDAudioFormats,
                public IKDHardwareAcceleration
{
public:
    BEGIN_COM_MAP(Profile)
    COM_INTERFACE_ENTRY(IKDProfile)
    COM_INTERFACE_ENTRY(IObjectParamSet)
    COM_INTERFACE_ENTRY(IKDBitrateLimits)
    COM_INTERFACE_ENTRY(IKDProfileBitrate)
    COM_INTERFACE_ENTRY(IKDAudioFormats)
    COM_INTERFACE_ENTRY(IKDHardwareAcceleration)
    END_COM_MAP()

    GUID id{};
    std::wstring name;
    const ShippedProfile* base = nullptr;

    HRESULT GetId(GUID* out) override;
    HRESULT GetName(BSTR* out) override;
    HRESULT SetRateControlMode(LONG mode) override;
    HRESULT Clone(IKDProfile** out) override;

    HRESULT GetBitrateLimits(LONG width, LONG height, ULONG timeIncrement, ULONG timeResolution, LONG interlaced,
                             ULONG* minimum, ULONG* maximum, ULONG* unused, LONG stream) override;
    HRESULT SetBitrate(ULONG bitrate, LONG stream, LONG constant) override;
    HRESULT GetAudioFormats(ULONG* count, KDAudioFormatRecord** records) override;
    HRESULT GetCapabilities(BSTR area, LONG reserved, IUnknown** groups) override;
    HRESULT SetValues(ULONG count, KDHardwareAccelerationValue* values) override;

    using ParamSetHolder::Set;

private:
    std::string GetVideoCodec(IParamSet* set, LONG stream); // the first one when none is chosen
};
using ProfilePtr = CComPtr<CComObjectNoLock<Profile>>;

// Where a profile keeps the rate-control mode (KDRateControlMode) and the name of the acceleration to use: in the null
// group.
inline constexpr char RateControlKey[] = "rate_control";
inline constexpr char AccelerationKey[] = "video.encoder.acceleration";

std::vector<ProfilePtr> MakeShippedProfiles();
// A new one; null for an id that isn't shipped.
ProfilePtr MakeShippedProfile(REFGUID id);
// What its files are, as the codec library names it: "mp4" for an id that isn't shipped.
const char* GetProfileContainer(REFGUID id);
// All profiles of a file, or none.
HRESULT ReadProfileFile(const std::wstring& path, std::vector<ProfilePtr>* profiles);

// What a shipped profile offers for sound, as far as its set still lists the codecs.
std::vector<KDAudioFormatRecord> MakeAudioFormats(const ShippedProfile& profile, IParamSet* set);
} // namespace Encoder
