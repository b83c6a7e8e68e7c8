// What a profile asks of the renderer, worked out for the streams that it is given.
#pragma once

#include "EncoderSettings.h"
#include "Profile.h"

#include "Media/Tracks.h"

namespace Encoder
{
using Media::PicturePlan;
using Media::SoundPlan;

struct Chapter
{
    REFERENCE_TIME start;
    std::wstring name;
};

// One for each run: a profile may change between two.
class RenderPlan
{
public:
    explicit RenderPlan(IKDProfile* profile);

    KDRateControlMode Mode() const { return m_mode; }
    // The library's name. path: of the target, empty for somebody's stream.
    const char* GetContainer(const std::wstring& path, bool hasVideo) const;
    LONG GetSoundLimit() const; // streams that the profile allows
    LONG GetSubpictureLimit() const;
    std::vector<Chapter> GetChapters() const;

    // AtlThrow: the profile doesn't fit the source.
    PicturePlan PlanPicture(const Media::PictureFormat& source, const char* container) const;
    // Adds what is read from files: the watermark and burnt-in subtitles. start: the source time of the first picture.
    void Decorate(PicturePlan& plan, REFERENCE_TIME start) const;
    // Leaves the name of the file between two passes in the profile: whoever runs them deletes it.
    void TellStatistics(const std::wstring& path) const;
    SoundPlan PlanSound(LONG stream, const Media::SoundFormat& source, int sourceBits) const;

private:
    SettingsGroup FindGroup(const char* component, const std::string& codec, LONG stream = 0) const;
    std::string GetCodec(const char* kind, LONG stream) const;
    void AddCrop(const Media::PictureFormat& source, PicturePlan& plan) const;
    void AddSize(const Media::PictureFormat& source, PicturePlan& plan) const;
    void AddRate(const Media::PictureFormat& source, const char* container, PicturePlan& plan) const;
    void AddPlugins(Media::PictureSteps& steps) const;
    void AddEncoder(const std::string& codec, PicturePlan& plan) const;

    GUID m_id{};
    CComPtr<IParamSet> m_set;
    KDRateControlMode m_mode;
};
} // namespace Encoder
