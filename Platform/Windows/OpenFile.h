// A file of the system. Whoever holds it as unfinished learns what it couldn't take (UnfinishedFiles.h).
#pragma once

#include <sys/stat.h>

class OpenFile
{
public:
    explicit OpenFile(int file); // owns it from now on
    ~OpenFile();
    OpenFile(const OpenFile&) = delete;
    OpenFile& operator=(const OpenFile&) = delete;
    operator int() const { return m_file; }

    void NoteRefusedBytes() const; // after a write or a reading back that failed; keeps errno

private:
    const int m_file;
    struct stat m_info = {}; // from the beginning: later the file system may be gone
};
