// What a parameter set tells a picture encoder.
#pragma once

#include "ParamSet.h"

#include "Media/PictureEncoder.h"

namespace Encoder
{
// The settings of one component.
struct SettingsGroup
{
    IParamSet* set;
    std::string name;   // empty: the null group
    std::string beside; // asked for what the first one lacks; empty: nothing more

    const char* Name() const { return name.empty() ? nullptr : name.c_str(); }
    bool Has(const std::string& key) const { return Find(key).vt == VT_I4; }
    LONG Number(const std::string& key, LONG missing = 0) const
    {
        const CComVariant value = Find(key);
        return value.vt == VT_I4 ? value.lVal : missing;
    }

private:
    CComVariant Find(const std::string& key) const
    {
        CComVariant value = GetValue(set, key, Name(), VT_I4);
        return value.vt == VT_I4 || beside.empty() ? value : GetValue(set, key, beside.c_str(), VT_I4);
    }
};

struct PictureCodec
{
    const char* name; // in profiles
    AVCodecID codec;
    const char* prefix; // of its keys
};
const PictureCodec& FindPictureCodec(std::string_view name); // AtlThrow: unknown
void ReadEncoderSettings(const PictureCodec& codec, const SettingsGroup& group, KDRateControlMode mode,
                         Media::PictureEncoderSettings& encoder);
} // namespace Encoder
