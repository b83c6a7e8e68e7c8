// The picture limits of an encoder profile, codec by codec.
#include "KMTTranscoder/Helper/EncoderCapabilities/KDParameters.h"
#include "KMTTranscoder/Helper/EncoderCapabilities/KDProfiles.h"

#include <algorithm>
#include <span>

namespace KDHelper
{
namespace
{
// Where a value stands: what the codec allows, or the current settings of a component.
enum Place
{
    // These values index the groups array in ReadNumbers, so both must keep the same order.
    Allowed,
    Encoder,
    Resizer,
    PlaceCount,
};

struct NumberRow
{
    int KDVideoConstraints::*field;
    Place place;
    const char* key;
    // Reads the value as VT_INT instead of VT_UI4, so that a negative strength keeps its sign.
    bool isSigned = false;
};
constexpr NumberRow Numbers[] = {
    {&KDVideoConstraints::widthMin, Allowed, "video.size.width.min"},
    {&KDVideoConstraints::widthMax, Allowed, "video.size.width.max"},
    {&KDVideoConstraints::widthAlign, Allowed, "video.width.align"},
    {&KDVideoConstraints::width, Resizer, "video.size.width"},
    {&KDVideoConstraints::heightMin, Allowed, "video.size.height.min"},
    {&KDVideoConstraints::heightMax, Allowed, "video.size.height.max"},
    {&KDVideoConstraints::heightAlign, Allowed, "video.height.align"},
    {&KDVideoConstraints::height, Resizer, "video.size.height"},
    {&KDVideoConstraints::bitrateMin, Allowed, "video.bitrate.min"},
    {&KDVideoConstraints::bitrateMax, Allowed, "video.bitrate.max"},
    {&KDVideoConstraints::bitrate, Encoder, "video.bitrate"},
};

// These keys begin with the family's name.
constexpr NumberRow FamilyNumbers[] = {
    {&KDVideoConstraints::bFrames, Encoder, ".max_consecutive_b_frames"},
    {&KDVideoConstraints::bFramesMax, Allowed, ".max_consecutive_b_frames"},
    {&KDVideoConstraints::gopSize, Encoder, ".max_gop_size"},
    {&KDVideoConstraints::gopSizeMax, Allowed, ".max_gop_size"},
    {&KDVideoConstraints::gopSizeMin, Encoder, ".min_gop_size"},
};
// The same key can stand for two things: ".max_reference_frames" is the current value in the
// encoder's group and the upper limit in the constraints group.
constexpr NumberRow ReferenceAndDeblocking[] = {
    {&KDVideoConstraints::referenceFrames, Encoder, ".max_reference_frames"},
    {&KDVideoConstraints::referenceFramesMax, Allowed, ".max_reference_frames"},
    {&KDVideoConstraints::deblockingStrengthMin, Allowed, ".deblocking_strength.min", true},
    {&KDVideoConstraints::deblockingStrengthMax, Allowed, ".deblocking_strength.max", true},
    {&KDVideoConstraints::deblockingStrength, Encoder, ".deblocking_strength", true},
};

// How ReadFeature turns the value found among the constraints into adjustable. A 2 counts as
// adjustable for IfNotZero but not for IfOne; Always and Never don't look anything up there.
enum class Adjustable
{
    Never, // and off
    Always,
    IfOne,
    IfNotZero,
};
struct FeatureRow
{
    KDVideoFeature KDVideoConstraints::*feature;
    Adjustable adjustable;
    const char* current = nullptr;
    const char* allowed = nullptr; // null: the same key
};
// With no separate allowed key, "mpeg4.features.4mv" is read twice: among the constraints, where 1
// means adjustable, and in the encoder's group, where anything but 0 means on.
constexpr FeatureRow Mpeg4Features[] = {
    {&KDVideoConstraints::fourMotionVectors, Adjustable::IfOne, "mpeg4.features.4mv"},
    {&KDVideoConstraints::unrestrictedMotionVectors, Adjustable::IfOne, "mpeg4.features.unrestricted_motion_vectors"},
    {&KDVideoConstraints::quarterPixel, Adjustable::IfOne, "mpeg4.features.quarter_pixel"},
    {&KDVideoConstraints::biPrediction, Adjustable::IfOne, "mpeg4.features.bi_prediction"},
    {&KDVideoConstraints::globalMotionCompensation, Adjustable::IfNotZero, "mpeg4.features.global_motion_compensation"},
    {&KDVideoConstraints::mpegQuantization, Adjustable::IfNotZero, "mpeg4.mpeg_quantization"},
    {&KDVideoConstraints::psychoVisualPicture, Adjustable::Always, "mpeg4.psychovisual_flags.picture"},
    {&KDVideoConstraints::psychoVisualMacroBlock, Adjustable::Always, "mpeg4.psychovisual_flags.macroblock"},
};
// Here the permission has a key of its own, ending in ".adjustable"; the two psychovisual rows
// need none, as they are adjustable in any case.
constexpr FeatureRow AvcFeatures[] = {
    {&KDVideoConstraints::biPrediction, Adjustable::IfOne, "avc.features.bi_prediction",
     "avc.features.bi_prediction.adjustable"},
    {&KDVideoConstraints::deblocking, Adjustable::IfOne, "avc.features.deblocking",
     "avc.features.deblocking.adjustable"},
    {&KDVideoConstraints::cabac, Adjustable::IfOne, "avc.features.cabac", "avc.features.cabac.adjustable"},
    {&KDVideoConstraints::weightedPrediction, Adjustable::IfOne, "avc.features.weighted_prediction",
     "avc.features.weighted_prediction.adjustable"},
    {&KDVideoConstraints::eightTransform, Adjustable::IfOne, "avc.features.EightEightTransform",
     "avc.features.EightEightTransform.adjustable"},
    {&KDVideoConstraints::psychoVisualPicture, Adjustable::Always, "avc.psychovisual_flags.picture_level"},
    {&KDVideoConstraints::psychoVisualMacroBlock, Adjustable::Always, "avc.psychovisual_flags.macroblock_level"},
};
// The Never rows aren't idle: they write false to both flags, so nothing from an earlier codec
// stays there in a reused KDVideoConstraints.
constexpr FeatureRow HevcFeatures[] = {
    {&KDVideoConstraints::biPrediction, Adjustable::IfOne, "hevc.features.bi_prediction",
     "hevc.features.bi_prediction.adjustable"},
    {&KDVideoConstraints::deblocking, Adjustable::IfOne, "hevc.features.deblocking",
     "hevc.features.deblocking.adjustable"},
    {&KDVideoConstraints::weightedPrediction, Adjustable::IfOne, "hevc.features.weighted_prediction",
     "hevc.features.weighted_prediction.adjustable"},
    {&KDVideoConstraints::cabac, Adjustable::Never},
    {&KDVideoConstraints::eightTransform, Adjustable::Never},
    {&KDVideoConstraints::psychoVisualPicture, Adjustable::Never},
    {&KDVideoConstraints::psychoVisualMacroBlock, Adjustable::Never},
};

struct CodecFamily
{
    const wchar_t* codec;
    const char* prefix;
    std::span<const FeatureRow> features;
    bool hasReferenceAndDeblocking;
};
// The prefix may differ from the codec: for "h263" the group is "constraints.h263", yet the
// family's keys in it begin with "mpeg4", such as "mpeg4.max_gop_size".
constexpr CodecFamily Families[] = {
    {L"mpeg4", "mpeg4", Mpeg4Features, false},
    {L"h263", "mpeg4", Mpeg4Features, false},
    {L"avc", "avc", AvcFeatures, true},
    {L"hevc", "hevc", HevcFeatures, true},
};

// Works out the groups for one profile and one codec once, then reads any number of values from
// them. It holds the profile without a reference of its own, so the caller must keep the profile
// alive meanwhile.
class ConstraintReader
{
public:
    // For "avc" the limits are in the group "constraints.avc", while the encoder's group is
    // whatever name "filtergraph" holds under "video.encoder.name.avc.0".
    ConstraintReader(IKDProfile* pProfile, const std::wstring& codec)
        : m_pProfile(pProfile), m_allowed(MakeParamKey("constraints", ToParamText(codec.c_str()).c_str())),
          m_encoder(pProfile, "video.encoder.name", codec.c_str()),
          m_resizer(pProfile, "video.resize.name", codec.c_str()),
          m_frameRate(pProfile, "video.framerate.name", codec.c_str())
    {
    }

    void ReadNumbers(std::span<const NumberRow> rows, const std::string& prefix, KDVideoConstraints& constraints) const
    {
        // In the order of Place. The pointers refer to strings of this object; one is null if the
        // profile doesn't name the component.
        const char* const groups[PlaceCount] = {m_allowed.c_str(), m_encoder, m_resizer};
        for (const NumberRow& row : rows)
        {
            const std::string key = prefix + row.key;
            constraints.*row.field = row.isSigned ? GetParamInt(m_pProfile, key.c_str(), groups[row.place])
                                                  : GetUInt(key.c_str(), groups[row.place]);
        }
    }
    void ReadFeature(const FeatureRow& row, KDVideoFeature& feature) const
    {
        const char* const allowedKey = row.allowed ? row.allowed : row.current;
        // Always becomes 1 and Never 0 without a lookup, so the test below covers them with
        // allowed != 0. For the other two a missing constraint reads as 0, thus not adjustable.
        const int allowed = row.adjustable == Adjustable::IfOne || row.adjustable == Adjustable::IfNotZero
                                ? GetParamInt(m_pProfile, allowedKey, m_allowed.c_str())
                                : row.adjustable == Adjustable::Always;
        feature.adjustable = row.adjustable == Adjustable::IfOne ? allowed == 1 : allowed != 0;
        feature.on = row.current && GetParamInt(m_pProfile, row.current, m_encoder) != 0;
    }
    void ReadSizes(std::vector<std::pair<int, int>>& sizes) const
    {
        const int count = GetUInt("video.size.enum.count", m_allowed.c_str());
        for (int i = 0; i < count; ++i)
        {
            const std::string number = "." + std::to_string(i);
            // With a count of 2 this reads "video.size.width.enum.0" and "video.size.width.enum.1"
            // with their heights. The pairs are appended, so a reused vector keeps its old ones in
            // front.
            sizes.emplace_back(GetUInt(("video.size.width.enum" + number).c_str(), m_allowed.c_str()),
                               GetUInt(("video.size.height.enum" + number).c_str(), m_allowed.c_str()));
        }
    }
    // suffix: ".min", ".max", or nothing for the current one
    double ReadFrameRate(const std::string& suffix) const
    {
        const char* const group = suffix.empty() ? static_cast<const char*>(m_frameRate) : m_allowed.c_str();
        const unsigned resolution = GetParamUInt(m_pProfile, ("video.time.resolution" + suffix).c_str(), group);
        const unsigned increment = GetParamUInt(m_pProfile, ("video.time.increment" + suffix).c_str(), group);
        // The rate is a fraction: 30000 over 1001 gives about 29.97. Without an increment the
        // resolution alone is the rate, which also avoids a division by zero and gives 0 if both
        // are missing.
        return increment ? static_cast<double>(resolution) / increment : resolution;
    }
    bool IsSquarePixel() const { return GetParamInt(m_pProfile, "video.square_pixel", m_allowed.c_str()) != 0; }

private:
    int GetUInt(const char* key, const char* group) const
    {
        return static_cast<int>(GetParamUInt(m_pProfile, key, group));
    }

    IKDProfile* m_pProfile;
    std::string m_allowed;
    ParamGroup m_encoder, m_resizer, m_frameRate;
};

// -1 is unset.
template <class T> void TakeSmaller(T& combined, T value)
{
    // Starting from -1, the values 320, 176 and 640 leave 320, then 176, then 176 again.
    if (combined < 0 || value < combined)
        combined = value;
}
} // namespace

HRESULT GetVideoConstraints(IKDProfile* pProfile, const std::wstring& codec, KDVideoConstraints& constraints)
{
    if (!pProfile)
        return E_POINTER;
    const ConstraintReader reader(pProfile, codec);
    reader.ReadNumbers(Numbers, "", constraints);
    reader.ReadSizes(constraints.sizes);
    constraints.frameRateMin = reader.ReadFrameRate(".min");
    constraints.frameRateMax = reader.ReadFrameRate(".max");
    constraints.frameRate = reader.ReadFrameRate("");
    constraints.squarePixel = reader.IsSquarePixel();

    const auto family = std::ranges::find(Families, codec, &CodecFamily::codec);
    // A codec outside the table still has its general limits and succeeds; the members for
    // features, B-frames, GOP and reference frames stay as the caller passed them.
    if (family == std::end(Families))
        return S_OK;
    for (const FeatureRow& row : family->features)
        reader.ReadFeature(row, constraints.*row.feature);
    reader.ReadNumbers(FamilyNumbers, family->prefix, constraints);
    if (family->hasReferenceAndDeblocking)
        reader.ReadNumbers(ReferenceAndDeblocking, family->prefix, constraints);
    return S_OK;
}

void KDProfiles::GetCombinedVideoConstraints(KDCombinedVideoConstraints& combined)
{
    // -1 suits both directions: TakeSmaller takes it for unset, and std::max gives way to the
    // first limit of 0 or more. The maxima for reference frames, B-frames and GOP aren't reset
    // here, so they build on what the caller passes in.
    combined.bitrateMin = combined.bitrateMax = -1;
    combined.widthMin = combined.widthMax = combined.widthAlign = -1;
    combined.heightMin = combined.heightMax = combined.heightAlign = -1;
    combined.frameRateMin = combined.frameRateMax = -1.0;
    // The lock is held only within GetCount and each GetProfile, so the entries can change during
    // the loop; an index that is no longer there gives null, as does an entry without a profile.
    const int count = GetCount();
    for (int i = 0; i < count; ++i)
    {
        const CComPtr<IKDProfile> pProfile = GetProfile(i);
        const int codecs = GetVideoCodecCount(pProfile);
        for (int j = 0; j < codecs; ++j)
        {
            CComBSTR codec;
            // A new one for each codec, because GetVideoConstraints appends to sizes and leaves
            // the family's members alone for a codec it doesn't know; a reused one would carry
            // over limits of the codec before.
            KDVideoConstraints video;
            if (SUCCEEDED(GetVideoCodecName(pProfile, j, &codec)))
                GetVideoConstraints(pProfile, codec.Text(), video);
            TakeSmaller(combined.bitrateMin, video.bitrateMin);
            TakeSmaller(combined.widthMin, video.widthMin);
            TakeSmaller(combined.widthAlign, video.widthAlign);
            TakeSmaller(combined.heightMin, video.heightMin);
            TakeSmaller(combined.heightAlign, video.heightAlign);
            TakeSmaller(combined.frameRateMin, video.frameRateMin);
            combined.bitrateMax = std::max(combined.bitrateMax, video.bitrateMax);
            combined.widthMax = std::max(combined.widthMax, video.widthMax);
            combined.heightMax = std::max(combined.heightMax, video.heightMax);
            combined.frameRateMax = std::max(combined.frameRateMax, video.frameRateMax);
            combined.referenceFramesMax = std::max(combined.referenceFramesMax, video.referenceFramesMax);
            combined.bFramesMax = std::max(combined.bFramesMax, video.bFramesMax);
            combined.gopSizeMax = std::max(combined.gopSizeMax, video.gopSizeMax);
            // Stays at the caller's value if no profile has a video codec.
            combined.valid = 1;
        }
    }
}
} // namespace KDHelper
