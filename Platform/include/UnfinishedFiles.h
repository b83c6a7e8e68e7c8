// Files that aren't finished: which of several jobs or programs has the name, and what becomes of them.
#pragma once

#include <windows.h>

#include <csignal>
#include <functional>
#include <optional>
#include <string>

// For programs, at the start of `main`; a library never calls it. Ctrl-C, SIGTERM and the like then delete the
// unfinished files before they end the process, unless the program ignores or handles them itself. Where a file grows
// beyond `ulimit -f`, writing fails in place of ending the process.
void CleanUpOnSignals();

// A file, or a folder of files, that is deleted unless it is kept: with this object, or when the process ends before.
class CUnfinishedFile
{
public:
    CUnfinishedFile() = default;
    ~CUnfinishedFile() { Delete(); }
    CUnfinishedFile(const CUnfinishedFile&) = delete;
    CUnfinishedFile& operator=(const CUnfinishedFile&) = delete;

    // make: makes it and returns its path, which comes back; empty when it can't. The one before is deleted.
    std::wstring Begin(const std::function<std::wstring()>& make);
    void Keep();
    void Delete(); // unless another file has got its name, or it is a device

    // By handles and streams of this process. Network folders may tell only when a file is closed that it isn't whole.
    bool HasRefusedBytes() const;
    bool HasLostBytes() const;

private:
    struct UnfinishedEntry* m_entry = nullptr;
};
void DeleteUnfinishedFiles(); // of all objects

// A short step with files that no such signal may cut in two. Not for one within another.
class CUncutStep
{
public:
    CUncutStep();
    ~CUncutStep();
    CUncutStep(const CUncutStep&) = delete;
    CUncutStep& operator=(const CUncutStep&) = delete;

private:
    sigset_t m_before;
};

// Of an existing file or folder: the same for all texts that name it (links and different spellings included).
using FileNumber = std::pair<ULONGLONG, ULONGLONG>;
std::optional<FileNumber> GetFileNumber(LPCWSTR path);
// Is the open file the one of that name?
bool IsSameFile(HANDLE file, LPCWSTR path);
// Tells everybody who opens the file that it isn't finished, until that is taken back or this handle is closed.
void MarkUnfinished(HANDLE file, bool isUnfinished = true);
bool IsUnfinished(HANDLE file); // by a handle of somebody else; false where the file system can't tell
// Each file gets the other's name, which is never without one. False where the file system can't do that.
bool SwapFiles(LPCWSTR one, LPCWSTR other);
