// What the files hold that were opened last, for as long as they don't change. To find it out is dear: the codec
// library decodes some of their pictures.
#pragma once

#include "Library.h"
#include "LibraryStreams.h"
#include "Probe.h"

#include <atomic>
#include <memory>
#include <mutex>
#include <optional>

namespace Media
{
// Any thread.
class KnownFile
{
public:
    KnownFile(const Input& input, REFERENCE_TIME start);

    const std::string reader; // of the codec library
    const MediaFacts facts;
    const std::vector<MediaStream> streams; // by their index in the file; empty where the facts leave one out
    const REFERENCE_TIME start;             // of the earliest picture or sound, as the file counts
    const size_t bytes;                     // in memory: the file's tables and covers
    // Of a recording: whether another one lies in front of it; none: nobody has looked.
    std::atomic<std::optional<bool>> hasPartInFront;

    // A file that was opened, and of which nothing was read. Whoever takes it has it alone; closed: there is none.
    Input TakeUnread(IByteReader* reader);
    void KeepUnread(Input input);

    // With those that the codec library doesn't tell; nothing until somebody has found them.
    std::optional<TagList> GetAllTags();
    void KeepAllTags(const TagList& tags);

private:
    std::mutex m_lock; // of all that follows
    Input m_unread;
    std::optional<TagList> m_allTags;
};

// To be asked before a file is read. None: it may change without showing it.
std::optional<FileIdentity> IdentifyFile(IByteReader* reader);
std::shared_ptr<KnownFile> FindKnownFile(const FileIdentity& identity); // null: unknown
void RememberFile(const FileIdentity& identity, std::shared_ptr<KnownFile> file);
} // namespace Media
