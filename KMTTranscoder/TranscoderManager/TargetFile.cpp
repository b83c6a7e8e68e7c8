/*
 * Works out where an output goes, writes it beside a file that already has the name, and exchanges
 * the two once the new one is complete. GetTargetFilePath builds the path, ResolveExistingTarget
 * settles what happens when it is taken, and Prepare then creates the file to write. KeepAll
 * finishes a group of targets together; KeepUnfinished and Discard end a run that didn't get that
 * far. CMetFile recognises a file met earlier, so that one put there by somebody else meanwhile
 * isn't replaced.
 */
#include "KMTTranscoder/TranscoderManager/TargetFile.h"

#include "KMTTranscoder/Progress/TranscoderProgress.h"
#include "KMTTranscoder/TranscoderManager/TargetNaming.h"
#include "Runtime/KMFUri.h"
#include "Runtime/Paths.h"

#include <KavoDiscFiles.h>

#include <algorithm>
#include <filesystem>

namespace
{
HRESULT LastResult()
{
    // Has to be called right after the failed call, before another one changes the error. Zero
    // would convert to S_OK, hence E_FAIL.
    const DWORD error = GetLastError();
    return error ? HRESULT_FROM_WIN32(static_cast<LONG>(error)) : E_FAIL;
}

// Where a link leads, also when nothing is there yet.
std::wstring FollowLinks(const std::wstring& path)
{
    constexpr int MostLinks = 40; // as for the system
    namespace fs = std::filesystem;
    std::error_code error;
    fs::path file = Utf8FromWide(path);
    // A relative link counts from the folder of the link, an absolute one replaces the path. The
    // limit ends links that lead in a circle.
    for (int i = 0; i < MostLinks && fs::is_symlink(fs::symlink_status(file, error)); ++i)
        file = file.parent_path() / fs::read_symlink(file, error);
    return WideFromUtf8(file.native());
}
} // namespace

HRESULT GetTargetFilePath(IKMTranscoderItemConfigurator* pItem, const std::wstring& strFolder,
                          const std::wstring& strDefaultName,
                          const std::function<HRESULT(std::wstring& strName)>& addExtension, std::wstring& strPath)
{
    strPath.clear();
    // An item that writes to a stream has no file: the path stays empty with S_OK, and Prepare
    // then has nothing to do.
    if (HasItemOutputStream(pItem))
        return S_OK;
    CComPtr<IKMTranscoderOptionSetOutputFileName> pOption;
    CComBSTR clientName;
    VARIANT_BOOL appendExtension = VARIANT_FALSE;
    if (SUCCEEDED(GetOptionById(pItem, KMT_OPTION_SETOUTPUTFILENAME, &pOption)))
        pOption->GetOutputFileName(&clientName, &appendExtension);
    const bool isDefault = !clientName.Length();
    std::wstring name =
        isDefault ? ReplaceIllegalFileNameChars(strDefaultName.c_str(), true) : ReplaceIllegalFileNameChars(clientName);
    const size_t length = name.size();
    // A default name always gets an extension, a client's name only on request.
    if (isDefault || appendExtension)
        KM_TRY(addExtension(name));
    if (isDefault)
    {
        // Separates the extension so that only the stem is shortened. "Timeline 1" has 10
        // characters; once it is "Timeline 1.mp4", the extension starts at 10. "clip.mp4" that
        // came back unchanged has grown by nothing, so its stem is found by WithoutExtension.
        const size_t end = name.size() > length ? length : Paths::WithoutExtension(name).size(); // it had one already
        const std::wstring extension = name.substr(end);
        name = CutFileName(name.substr(0, end), extension) + extension;
    }

    // "C:\" is a folder, no file.
    if (Paths::IsAbsolute(name) && (name.size() > 3 || !Paths::IsWindowsForm(name)))
        strPath = name;
    else if (!strFolder.empty())
    {
        strPath = strFolder;
        AppendPathSeparator(strPath);
        strPath += name;
    }
    // A relative name without a folder leads nowhere and fails.
    return strPath.empty() ? E_FAIL : S_OK;
}

// ------------------------------------------------------------------------------------------------------ known again
bool CMetFile::Open(const std::wstring& path, DWORD disposition, HANDLE pattern)
{
    // Sharing for deletion lets the file be renamed or removed while this handle is open, which
    // the later swap needs. On failure the last error is left for Prepare to read.
    const HANDLE file = CreateFileW(path.c_str(), GENERIC_WRITE, FILE_SHARE_READ | FILE_SHARE_WRITE | FILE_SHARE_DELETE,
                                    nullptr, disposition, FILE_ATTRIBUTE_NORMAL, pattern);
    if (file == INVALID_HANDLE_VALUE)
        return false;
    m_handle = file;
    return true;
}

CMetFile::Facts CMetFile::GetFacts(const std::wstring& path)
{
    std::error_code error; // shows in the values
    const std::filesystem::path file = Utf8FromWide(path);
    // A file that can't be read gives the lowest time and the largest size, which no real file
    // has.
    return {std::filesystem::last_write_time(file, error), std::filesystem::file_size(file, error)};
}

void CMetFile::Note(const std::wstring& path)
{
    // Closed first, so that the facts are those of the file after closing.
    m_handle.Reset();
    m_facts = GetFacts(path);
}

bool CMetFile::Has(const std::wstring& path) const
{
    // An open handle proves identity even after a rename. Without one, time and size have to do,
    // and after Forget nothing matches.
    return m_handle ? IsSameFile(m_handle, path.c_str()) : m_facts == GetFacts(path);
}

void CMetFile::Close(const std::wstring& path)
{
    // Asked while the handle is still open. If the path leads to another file by now, that file's
    // facts must not be noted as ours.
    if (Has(path))
        Note(path);
    m_handle.Reset();
}

void CMetFile::Forget()
{
    m_handle.Reset();
    m_facts.reset();
}

// ----------------------------------------------------------------------------------------------------- a job's target
HRESULT CTargetFile::Prepare()
{
    if (m_strPath.empty())
        return S_OK;
    // CREATE_NEW checks and creates in one step, so two jobs can't get the same file. The two
    // paths differ when a link leads to a place where nothing exists yet: the file is made there
    // but remembered by the link's name.
    const auto make = [this](const std::wstring& path, const std::wstring& writtenPath) {
        const HANDLE replaced = m_replaced.GetHandle(); // nobody else may read the new one either
        if (m_unfinished.Begin([&] { return m_written.Open(path, CREATE_NEW, replaced) ? path : L""; }).empty())
            return false;
        MarkUnfinished(m_written.GetHandle());
        m_strWrittenPath = writtenPath;
        return true;
    };
    // For an existing file this attempt is meant to fail with ERROR_FILE_EXISTS, which leads to
    // the steps below.
    if (make(FileExists(m_strPath.c_str()) ? m_strPath : FollowLinks(m_strPath), m_strPath))
        return S_OK;
    if (GetLastError() != ERROR_FILE_EXISTS)
        return LastResult();

    // Devices are left to the sink, which opens or refuses them. In a pipe it couldn't go back to a header.
    std::error_code error;
    if (std::filesystem::is_fifo(Utf8FromWide(m_strPath), error))
        return E_ACCESSDENIED;
    const std::filesystem::path existing = std::filesystem::canonical(Utf8FromWide(m_strPath), error);
    if (!error && std::filesystem::is_directory(existing, error))
        return E_ACCESSDENIED;
    if (error || !std::filesystem::is_regular_file(existing, error))
        return S_OK;
    // Asks for write access, so a write-protected file is refused now and not after the whole
    // transcoding. The handle stays open as the proof of which file may be replaced.
    if (!m_replaced.Open(m_strPath, OPEN_EXISTING))
        return LastResult();
    m_bReplacesUnfinished = IsUnfinished(m_replaced.GetHandle());
    m_strReplacedPath = WideFromUtf8(existing.native());
    // The folder is that of the real file behind any links, so both files lie side by side for the
    // swap.
    const std::wstring folder = Paths::Folder(m_strReplacedPath), extension = Paths::Extension(m_strPath);
    for (int number = 1;; ++number)
    {
        const std::wstring path = folder + KMRuntimeLogger::FormatString(L"unfinished %d%s", number, extension);
        if (make(path, path))
            return S_OK;
        // Only a taken name moves on to the next number, from "unfinished 1" to "unfinished 2".
        // Another error would repeat for each number and never end the loop.
        if (GetLastError() != ERROR_FILE_EXISTS)
            return LastResult();
    }
}

void CTargetFile::Close()
{
    m_written.Close(m_strWrittenPath);
    m_replaced.Forget();
}

HRESULT CTargetFile::KeepAll(const std::vector<CTargetFile*>& targets)
{
    const CUncutStep step;
    HRESULT hr = S_OK;
    // Two rounds: no target is replaced before the whole group has passed Check. After the first
    // failure the remaining calls are skipped.
    for (const auto call : {&CTargetFile::Check, &CTargetFile::Replace})
        for (CTargetFile* const target : targets)
            if (SUCCEEDED(hr))
                hr = Guarded([&] { return (target->*call)(); });
    // Runs after a failure too. If the second of three replacements fails, the first is swapped
    // back and the third was never touched.
    for (CTargetFile* const target : targets)
        Guarded([&] { return target->EndSwap(SUCCEEDED(hr)); }); // at worst an earlier file stays beside the new one
    return hr;
}

HRESULT CTargetFile::Check()
{
    if (m_unfinished.HasLostBytes())
        return HRESULT_FROM_WIN32(ERROR_WRITE_FAULT);
    MarkUnfinished(m_written.GetHandle(), false); // first: whoever replaces it at this moment sees one of both
    return IsThere() ? S_OK : HRESULT_FROM_WIN32(ERROR_FILE_NOT_FOUND);
}

HRESULT CTargetFile::Replace()
{
    // Empty when the file was created under its final name, so there is nothing to exchange.
    if (m_strReplacedPath.empty())
        return S_OK;
    std::error_code ignored;
    const auto before = std::filesystem::status(Utf8FromWide(m_strReplacedPath), ignored);
    if (std::filesystem::exists(before))
    {
        if (!MayReplace(m_strReplacedPath))
            return HRESULT_FROM_WIN32(ERROR_FILE_EXISTS);
        // Set before the swap, so the new file never appears under the target's name with other
        // permissions.
        std::filesystem::permissions(Utf8FromWide(m_strWrittenPath), before.permissions(), ignored);
        // Another job may finish at this moment, so what comes out is looked at once more.
        m_bSwapped = SwapFiles(m_strWrittenPath.c_str(), m_strReplacedPath.c_str());
        // After the swap the earlier file lies under the written path, so that is where it is
        // checked. If it is the wrong one, m_bSwapped stays true and EndSwap puts both back.
        if (m_bSwapped)
            return MayReplace(m_strWrittenPath) ? S_OK : HRESULT_FROM_WIN32(ERROR_FILE_EXISTS);
    }
    // A file that is mounted by itself is written over. Until that is done, the new one is whole only under its own
    // name, so it stays whatever happens.
    m_unfinished.Keep();
    // Reached when the earlier file has gone or couldn't be swapped.
    if (MoveFileExW(m_strWrittenPath.c_str(), m_strReplacedPath.c_str(), MOVEFILE_REPLACE_EXISTING))
        return S_OK;
    const HRESULT hr = LastResult();
    // Forget clears the paths, so a later Discard can't delete the new file, which is the whole
    // copy.
    if (hr == HRESULT_FROM_WIN32(ERROR_WRITE_FAULT)) // it is cut off
        Forget();
    return hr;
}

HRESULT CTargetFile::EndSwap(bool isKept)
{
    // Clears the flag at once, so a second call doesn't swap again. While it was set, the written
    // path named the earlier file: that is deleted on success and swapped back on failure.
    const bool isSwapped = std::exchange(m_bSwapped, false);
    if (isSwapped && isKept)
        DeleteFileW(m_strWrittenPath.c_str());
    else if (isSwapped)
        SwapFiles(m_strWrittenPath.c_str(), m_strReplacedPath.c_str());
    if (isKept)
        Forget();
    return S_OK;
}

// Is the file there still the one that was there at the beginning, and as unfinished as it was?
bool CTargetFile::MayReplace(const std::wstring& path) const
{
    const HANDLE earlier = m_replaced.GetHandle();
    // Without a handle there is nothing to compare with. A file that was unfinished at the start
    // and no longer is has been completed by another job in the meantime and must not be replaced.
    return !earlier || (m_replaced.Has(path) && (!m_bReplacesUnfinished || IsUnfinished(earlier)));
}

HRESULT CTargetFile::KeepUnfinished()
{
    std::error_code error;
    // A partial result stays only if it has its final name and some content. Forget then leaves
    // Discard nothing to delete; in the other cases Discard removes the file.
    if (m_strReplacedPath.empty() && IsThere() && !std::filesystem::is_empty(Utf8FromWide(m_strWrittenPath), error))
        Forget();
    Discard();
    return S_OK;
}

KMT_Error CTargetFile::GuessErrorCode() const
{
    // Measures the space left at this moment, so it has to be asked before Discard frees some. The
    // source is blamed when neither space nor refused bytes explain the failure.
    if (!m_strPath.empty() && !HasEnoughDiskSpace(GetWritePath().c_str()))
        return KMT_Error_NotEnoughSpace;
    return m_unfinished.HasRefusedBytes() ? KMT_Error_NotValidTarget : KMT_Error_CannotUseSource;
}

void CTargetFile::Discard()
{
    // Deletes the file a link leads to; the link itself stays.
    if (!m_strWrittenPath.empty() && IsThere())
        DeleteFileW(FollowLinks(m_strWrittenPath).c_str());
    Forget();
}

void CTargetFile::Forget()
{
    m_unfinished.Keep();
    m_strWrittenPath.clear();
    m_strReplacedPath.clear();
    m_written.Forget();
    m_replaced.Forget();
}

void CProtectedFiles::Protect(const std::wstring& path)
{
    // Only queues the path; IsProtected looks it up on the disk when it is next asked.
    if (!path.empty())
        m_new.push_back(path);
}

std::wstring CProtectedFiles::ProtectSource(const std::wstring& strUri)
{
    const auto pUri = CKMFUri::Create(strUri.c_str());
    // Anything but a local file comes back unchanged and isn't protected.
    if (!pUri || !pUri->m_bLocalFile)
        return strUri;
    Protect(pUri->m_strLocalPath);
    return pUri->m_strLocalPath;
}

void CProtectedFiles::ProtectImage(IUnknown* pDiscAccess)
{
    const CComQIPtr<IKMDiscFiles> pImage(pDiscAccess);
    CComBSTR path;
    // Ends at the first index that fails. The string is emptied each round because its address is
    // passed as an output again.
    for (LONG i = 0; pImage && SUCCEEDED(pImage->GetFilePath(i, &path)); ++i, path.Empty())
        Protect(path.Text());
}

// Tests the file and then each folder above it: for /media/disc/a.vob also /media/disc and /media,
// but not the root. It does so from the resolved file and from its resolved folder.
bool CProtectedFiles::IsProtected(const std::wstring& path)
{
    namespace fs = std::filesystem;
    std::error_code error;
    // Takes the queue out, so each path is resolved once. It is stored by place, which also works
    // for a missing file, and by file number, which finds the same file under another name.
    for (std::wstring& other : std::exchange(m_new, {}))
    {
        m_places.insert(fs::weakly_canonical(Utf8FromWide(other), error));
        if (const std::optional<FileNumber> number = GetFileNumber(other.c_str()))
            m_paths.emplace(*number, std::move(other));
    }
    const fs::path file = fs::absolute(Utf8FromWide(path), error);
    if (!fs::exists(file, error))
        return false;
    // It may lie in a protected folder by its name or by where that leads.
    for (fs::path place : {fs::canonical(file, error), fs::canonical(file.parent_path(), error)})
        for (; place.has_relative_path(); place = place.parent_path())
            if (m_places.contains(place) || IsKnown(WideFromUtf8(place.native())))
                return true;
    return false;
}

// Numbers are given again to other files once nobody has them.
bool CProtectedFiles::IsKnown(const std::wstring& path) const
{
    // The number only narrows the search; IsSameFile decides.
    const auto [begin, end] = m_paths.equal_range(GetFileNumber(path.c_str()).value_or(FileNumber()));
    return std::any_of(begin, end, [&](const auto& other) { return IsSameFile(path.c_str(), other.second.c_str()); });
}

HRESULT CExistingTargets::ResolveExistingTarget(std::wstring& strTargetPath, bool* bSkipThisJob,
                                                CTranscoderProgress* pProgress)
{
    if (!m_pCallbackRegistry || !m_pActionOnError || !pProgress || !bSkipThisJob)
        return E_POINTER;
    // A free name needs no decision, and neither the client nor the option is asked.
    if (!FileExists(strTargetPath.c_str()))
        return S_OK;

    LONG action = KMT_Action_None;
    CComBSTR newPath;
    // The client's callback goes before the option. Only the callback can supply a new path, so
    // with the option newPath stays empty.
    if (m_pCallbackRegistry->HasCallback(COptionCallbackRegistry::TargetFileError))
        m_pCallbackRegistry->FireTargetFileError(KMT_Error_FileExists, CComBSTR(L""), CComBSTR(strTargetPath), &action,
                                                 &newPath);
    else
        action = m_pActionOnError->GetActionForError(KMT_Error_FileExists);

    switch (action)
    {
    case KMT_Action_None:
    case KMT_Action_NewName:
        // A name from the client is taken as it is; without one a unique name is made from the
        // old.
        strTargetPath = newPath.Length() ? newPath.Text() : MakeUniqueFileName(strTargetPath.c_str());
        break;
    case KMT_Action_Skip:
        // Skipping is no failure: the job gets an error code, but the call returns S_OK with the
        // flag set.
        pProgress->SetErrorCode(KMT_Error_NotValidTarget);
        *bSkipThisJob = true;
        return S_OK;
    case KMT_Action_Overwrite:
        break;
    // An action not listed above counts as a wish to stop.
    default:
        pProgress->SetJobState(TranscoderJobState_Aborted);
        return E_FAIL;
    }
    // Comes after the decision, so neither overwriting nor a client's new name can hit a source;
    // such a target gets a unique name instead.
    if (IsProtected(strTargetPath))
        strTargetPath = MakeUniqueFileName(strTargetPath.c_str());
    return S_OK;
}
