// The file that a job writes, and what happens to one that has its name.
#pragma once

#include "KMTTranscoder/Options/ErrorOptions.h"
#include "KMTTranscoder/Options/OptionCallbackRegistry.h"

#include <UnfinishedFiles.h>
#include <comutils.h>

#include <filesystem>
#include <functional>
#include <map>
#include <optional>
#include <set>
#include <string>
#include <vector>

class CTranscoderProgress;
struct IKMTranscoderItemConfigurator;

// Where an item's output goes: the name that the client gave it, or else the default, in the folder unless it is a full
// path. Empty when the client set a stream. A default name gets an extension, the client's when it asks for that.
HRESULT GetTargetFilePath(IKMTranscoderItemConfigurator* pItem, const std::wstring& strFolder,
                          const std::wstring& strDefaultName,
                          const std::function<HRESULT(std::wstring& strName)>& addExtension, std::wstring& strPath);

// A file that is known again, whatever has its name later.
class CMetFile
{
public:
    // For writing; a last error. A new one has the rights of the pattern.
    bool Open(const std::wstring& path, DWORD disposition, HANDLE pattern = nullptr);
    void Note(const std::wstring& path);      // only looks at it; also that there is none
    bool Has(const std::wstring& path) const; // is it still the one of that name?
    void Close(const std::wstring& path);     // known by its size and time from now on
    void Forget();
    HANDLE GetHandle() const { return m_handle; }

private:
    using Facts = std::pair<std::filesystem::file_time_type, std::uintmax_t>;
    static Facts GetFacts(const std::wstring& path);

    CAutoHandle m_handle; // nobody else's file gets its number while it is open
    std::optional<Facts> m_facts;
};

// A new file is written in place. Where one exists, the job writes beside it, and the new file takes its place once the
// job has finished: until then the earlier file is as it was. Other jobs and programs may want the same name meanwhile:
// what they have put there stays, and this job fails. Only a file that they haven't finished is replaced.
class CTargetFile
{
public:
    // An empty path: the job writes no file.
    explicit CTargetFile(std::wstring path) : m_strPath(std::move(path)) {}

    // Makes the file that the job writes.
    HRESULT Prepare();
    const std::wstring& GetWritePath() const { return m_strWrittenPath.empty() ? m_strPath : m_strWrittenPath; }
    // Whether that path still leads to the file, which may be opened again then.
    bool IsThere() const { return m_strWrittenPath.empty() || m_written.Has(m_strWrittenPath); }
    // Nobody writes any more, but the job goes on: its many parts can't all stay open.
    void Close();
    // One of these, once nobody writes any more. Several are kept together, or none of them.
    HRESULT Keep() { return KeepAll({this}); }
    static HRESULT KeepAll(const std::vector<CTargetFile*>& targets);
    void Discard();
    HRESULT KeepUnfinished(); // unless it is empty, or would take the place of an earlier file
    // For a job that failed without telling why: a full disk, this file, or else its source.
    KMT_Error GuessErrorCode() const;

    std::wstring m_strPath;

private:
    HRESULT Check();
    HRESULT Replace();
    HRESULT EndSwap(bool isKept);
    bool MayReplace(const std::wstring& path) const;
    void Forget();

    std::wstring m_strWrittenPath;  // what Prepare made; empty when the path is no file of ours
    std::wstring m_strReplacedPath; // the file that it is to replace, links followed
    CMetFile m_written, m_replaced;
    CUnfinishedFile m_unfinished;       // the written one
    bool m_bReplacesUnfinished = false; // of another job
    bool m_bSwapped = false;            // with the file that it replaces
};

// What no job of a run writes over: its sources and finished targets. Jobs run one after another, so there is no lock.
class CProtectedFiles
{
public:
    void Protect(const std::wstring& path);
    // The path of a local source, protected from now on; any other URI as it is.
    std::wstring ProtectSource(const std::wstring& strUri);
    void ProtectImage(IUnknown* pDiscAccess);   // its files, where the disc is an image
    bool IsProtected(const std::wstring& path); // itself or a folder that it is in, under any name

private:
    bool IsKnown(const std::wstring& path) const;

    std::vector<std::wstring> m_new;                 // not looked at yet
    std::multimap<FileNumber, std::wstring> m_paths; // of those that are there
    std::set<std::filesystem::path> m_places;        // where they are, whatever file is put there meanwhile
};

// How the jobs of a run treat files that exist.
class CExistingTargets : public CProtectedFiles
{
public:
    CExistingTargets(COptionActionOnError* pActionOnError, COptionCallbackRegistry* pCallbackRegistry)
        : m_pActionOnError(pActionOnError), m_pCallbackRegistry(pCallbackRegistry)
    {
    }

    // Asks the client, or else its options, what to do about an existing file: the job gets another path, is skipped,
    // or fails.
    HRESULT ResolveExistingTarget(std::wstring& strTargetPath, bool* bSkipThisJob, CTranscoderProgress* pProgress);

private:
    CComPtr<COptionActionOnError> m_pActionOnError;
    CComPtr<COptionCallbackRegistry> m_pCallbackRegistry;
};
