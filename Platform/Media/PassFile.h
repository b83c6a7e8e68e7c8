// What the encoder of the first pass leaves for the second: a temporary file, and others beside it. They have a folder
// of their own, for encoders choose names that anybody could guess, and overwrite what is there.
#pragma once

#include <UnfinishedFiles.h>

#include <string>

namespace Media
{
class PassFile
{
public:
    const std::wstring& Path() const { return m_path; } // empty: there is none
    void Create();                                      // AtlThrow when it can't be made
    // Encoders don't tell why they couldn't write, and not always that they couldn't.
    HRESULT CheckSpace() const;
    void Remove();

private:
    std::wstring m_path;
    CUnfinishedFile m_folder;
};
} // namespace Media
