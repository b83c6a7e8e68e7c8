// Jobs that make MPEG files, each with what is expected of its result.
#pragma once

#include "Jobs.h"

inline void RunMpegJobs(const MediaFolder& folder, const std::vector<Job>& jobs)
{
    RunJobs(folder, KMT_PROFILETYPE_VIDEO_MPEG, jobs);
}

// "Dvd" and so on.
inline Settings MpegKind(const std::string& name, double rate = 25)
{
    return {{KMTVideoProperty::Encoding, WideFromUtf8("Encoding.Video." + name).c_str()},
            {KMTVideoProperty::FrameRate, rate}};
}
