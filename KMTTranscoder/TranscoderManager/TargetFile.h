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

    // Makes the file that the job writes.
    HRESULT Prepare();
    const std::wstring& GetWritePath() const { return m_strWrittenPath.empty() ? m_strPath : m_strWrittenPath; }
    // One of these, once nobody writes any more.
    HRESULT Keep();
    void Discard();

    std::wstring m_strPath;

private:
    std::wstring m_strWrittenPath;  // what Prepare made; empty when the path is no file of ours
    std::wstring m_strReplacedPath; // the file that it is to replace, links followed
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
