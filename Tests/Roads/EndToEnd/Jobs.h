// Jobs of one profile type, each with what is expected of its result.
#pragma once

#include "Support/Conversions.h"
#include "Support/FlashAndBeep.h"

#include "Interfaces/KMTProfileProperties.h"
#include "Support/MediaGraph.h"

#include <functional>

// Runs a batch of conversions at once and judges them afterwards. RunJobs adds each job to one
// Conversions, lets prepare change its options while nothing runs yet, and calls check with the
// target's full path only if that result is "Finished". The file number that prepare gets is the
// job's place in the list, from 0.
struct Job
{
    std::string source, target; // names in the folder
    Settings settings;
    std::function<void(const std::string& path)> check;
    std::function<void(Conversions& conversions, LONG file)> prepare;
    double start = 0, stop = -1;
};

inline void RunJobs(const MediaFolder& folder, const wchar_t* profileType, const std::vector<Job>& jobs)
{
    Conversions conversions;
    for (LONG file = 0; const Job& job : jobs)
    {
        SCOPED_TRACE(job.target);
        ASSERT_EQ(conversions.Add(folder.WidePath(job.source), profileType, folder.WidePath(job.target), job.settings,
                                  job.start, job.stop),
                  S_OK);
        if (job.prepare)
            job.prepare(conversions, file);
        ++file;
    }
    const std::vector<std::string> results = conversions.Run();
    // The loop below pairs results with jobs by index, so the counts must agree first.
    ASSERT_EQ(results.size(), jobs.size());
    for (size_t i = 0; i < jobs.size(); ++i)
    {
        SCOPED_TRACE(jobs[i].target);
        EXPECT_EQ(results[i], "Finished");
        if (results[i] == "Finished")
            jobs[i].check(folder.Path(jobs[i].target));
    }
}

// A check of the decoded film, which has pictures.
inline std::function<void(const std::string&)> Shown(std::function<void(const Film&)> check)
{
    // The copy of check lets the returned function outlive this call.
    return [=](const std::string& path) {
        const Film film(path);
        ASSERT_FALSE(film.pictures.empty());
        check(film);
    };
}
