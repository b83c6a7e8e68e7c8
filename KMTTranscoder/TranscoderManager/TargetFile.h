// The file that a job writes, and what happens to one that has its name.
#pragma once

#include "KMTTranscoder/Options/ErrorOptions.h"
#include "KMTTranscoder/Options/OptionCallbackRegistry.h"

#include <string>
#include <vector>

class CTranscoderProgress;

// A new file is written in place. Where one exists, the job writes beside it, and the new file takes its place once the
// job has finished: until then the earlier file is as it was.
class CTargetFile
{
public:
    // An empty path: the job writes no file.
    explicit CTargetFile(std::wstring path) : m_strPath(std::move(path)) {}

    // Decides where to write.
    HRESULT Prepare();
    const std::wstring& GetWritePath() const { return m_strTemporaryPath.empty() ? m_strPath : m_strTemporaryPath; }
    // Once nobody writes any more: one of these.
    HRESULT Keep();
    void Discard(bool isWritten); // false when the job never opened the file

    std::wstring m_strPath;

private:
    bool m_bExists = false;          // before the job
    std::wstring m_strTemporaryPath; // beside the existing file; empty when there is none
    std::wstring m_strReplacedPath;  // the existing file, links followed
};

// How the jobs of one run treat files that exist. Jobs run one after another, so there is no lock.
class CExistingTargets
{
public:
    CExistingTargets(COptionActionOnError* pActionOnError, COptionCallbackRegistry* pCallbackRegistry)
        : m_pActionOnError(pActionOnError), m_pCallbackRegistry(pCallbackRegistry)
    {
    }

    // A source or a finished target of this run: no job writes over it.
    void Protect(const std::wstring& path);
    // Asks the client, or else its options, what to do about an existing file: the job gets another path, is skipped,
    // or fails.
    HRESULT ResolveExistingTarget(std::wstring& strTargetPath, bool* bSkipThisJob, CTranscoderProgress* pProgress);

private:
    bool IsProtected(const std::wstring& path) const;

    CComPtr<COptionActionOnError> m_pActionOnError;
    CComPtr<COptionCallbackRegistry> m_pCallbackRegistry;
    std::vector<std::wstring> m_protected;
};
