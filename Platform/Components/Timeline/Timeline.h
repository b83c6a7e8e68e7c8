// What stands behind a timeline object.
#pragma once

#include "Project.h"

#include <KavoDiscs.h>

#include <mutex>

namespace Media::Editing
{
// A project and the formats that its groups are to be rendered to. The lock guards the formats.
class LoadedProject
{
public:
    explicit LoadedProject(Project loaded = {}) : project(std::move(loaded)), m_wanted(project.groups.size()) {}

    GroupFormat GetOutput(size_t group) const;
    KaTimelineOutputFormat GetRecord(size_t group) const;
    HRESULT PutRecord(size_t group, const KaTimelineOutputFormat& record);

    const Project project;

private:
    KaTimelineOutputFormat GetWanted(size_t group) const;

    mutable std::mutex m_lock;
    std::vector<KaTimelineOutputFormat> m_wanted; // as they were put
};

// On our timeline objects.
struct IProjectHolder : IUnknown
{
    static constexpr IID iid = "{7E1D52B4-6C3A-4F58-9B07-2A4C8D91E304}"_guid;
    virtual std::shared_ptr<LoadedProject> GetProject() = 0;
    virtual void SetProject(std::shared_ptr<LoadedProject> project) = 0;
};
} // namespace Media::Editing
