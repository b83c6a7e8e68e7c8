// Cuts MP4 files into parts that play on their own, without encoding anything again.
#include "KMTTranscoder/ItemConfigurator/KMItemConfiguratorFileSplit.h"
#include "KMTTranscoder/TranscoderManager/FilesListSource.h"
#include "KMTTranscoder/TranscoderManager/KMTranscoderBase.h"
#include "KMTTranscoder/TranscoderManager/TranscoderKinds.h"
#include "Mp4/KM4FRemux.h"
#include "Runtime/Paths.h"

#include <algorithm>
#include <cstring>
#include <deque>

namespace
{
// ------------------------------------------------------------------------------------------------ the splitter's files
KM4FError Check(bool hasArguments, auto&& call)
{
    // Turns the result of a Windows call into the splitter's codes. The arguments are tested
    // first, and the call is not made if one is missing, so the lambdas may use their pointers
    // without a test of their own.
    return !hasArguments ? KM4F_BadArgument : call() ? KM4F_Ok : KM4F_IoError;
}

// Parts are there, and empty, since they got their names. Emptying them once more would make some file systems write
// them to the disk before they are closed.
KM4FError OpenFile(const void* path, void** file, uint32_t mode, void*)
{
    return Check(path && file, [&] {
        // Only the create mode means a part; any other mode opens for reading. Both use
        // OPEN_EXISTING, so a part must have been created by PreparePart before the splitter opens
        // it. The source may be read by others meanwhile, while a part is not shared.
        const bool isPart = mode == KM4FOpenCreate;
        *file = CreateFileW(static_cast<const wchar_t*>(path), isPart ? GENERIC_WRITE : GENERIC_READ,
                            isPart ? 0 : FILE_SHARE_READ, nullptr, OPEN_EXISTING, FILE_ATTRIBUTE_NORMAL, nullptr);
        // A failed CreateFileW gives INVALID_HANDLE_VALUE and not null, so a test for null would
        // miss it.
        return *file != INVALID_HANDLE_VALUE;
    });
}

KM4FError CloseFile(void* file, void*)
{
    return Check(true, [&] { return CloseHandle(file); });
}

KM4FError SeekFile(void* file, const uint64_t* position, void*)
{
    return Check(file && position,
                 [&] { return SetFilePointerEx(file, {static_cast<LONGLONG>(*position)}, nullptr, FILE_BEGIN); });
}

// Moving by zero from the current place changes nothing and reports where the file stands.
KM4FError TellFile(void* file, uint64_t* position, void*)
{
    return Check(file && position, [&] {
        // Starts at zero, so the splitter gets a defined number even when the call fails.
        LARGE_INTEGER now{};
        const BOOL success = SetFilePointerEx(file, {}, &now, FILE_CURRENT);
        *position = static_cast<uint64_t>(now.QuadPart);
        return success;
    });
}

KM4FError GetSizeOfFile(void* file, uint64_t* size, void*)
{
    return Check(file && size, [&] {
        LARGE_INTEGER now{};
        const BOOL success = GetFileSizeEx(file, &now);
        *size = static_cast<uint64_t>(now.QuadPart);
        return success;
    });
}

// Reading less than was asked for counts as an error, though Windows reports success at the end of
// a file. With 10 bytes left, a request for 16 gives KM4F_IoError.
KM4FError ReadFromFile(void* file, void* buffer, uint32_t count, void*)
{
    return Check(file && buffer, [&] {
        DWORD done = 0;
        return ReadFile(file, buffer, count, &done, nullptr) && done == count;
    });
}

// A write counts as done only if all the bytes were taken, so a part can't go on with a gap in it.
KM4FError WriteToFile(void* file, const void* buffer, uint32_t count, void*)
{
    return Check(file && buffer, [&] {
        DWORD done = 0;
        return WriteFile(file, buffer, count, &done, nullptr) && done == count;
    });
}

// The entries are matched by position, so their order has to follow the members of
// KM4FIoCallbacks.
constexpr KM4FIoCallbacks FileCallbacks = {OpenFile,      CloseFile,    SeekFile,   TellFile,
                                           GetSizeOfFile, ReadFromFile, WriteToFile};

// ------------------------------------------------------------------------------------------------------------- the job
class CTranscoderJobFileSplit : public CTranscoderJob
{
public:
    // The parts are called like the target, with their numbers.
    CTranscoderJobFileSplit(CTranscoderProgress* pProgress, std::wstring strSourcePath, std::wstring strTargetPath,
                            CKMItemConfiguratorFileSplit* pItem, COptionCallbackRegistry* pCallbackRegistry,
                            std::shared_ptr<CProtectedFiles> pProtectedFiles)
        : CTranscoderJob(pProgress), m_strSourcePath(std::move(strSourcePath)),
          m_strTargetPath(std::move(strTargetPath)), m_pConfiguratorObj(pItem), m_pCallbackRegistry(pCallbackRegistry),
          m_pProtectedFiles(std::move(pProtectedFiles))
    {
    }

    // Files that exist are dealt with part by part.
    HRESULT OnBeginTranscode(bool*) override { return S_OK; }
    HRESULT OnTranscode(IKMTranscoderController* pTranscoderController) override;
    HRESULT OnFinishTranscode() override;

private:
    HRESULT GetSplitLimit(LONG* pMode, LONGLONG* pLimit) const;
    // The splitter's callbacks; 0 ends the split.
    int GetPartFileName(void* buffer, uint32_t* size);
    int OnSplitProgress(uint32_t perMille);
    bool PreparePart();

    const std::wstring m_strSourcePath, m_strTargetPath;
    const CComPtr<CKMItemConfiguratorFileSplit> m_pConfiguratorObj;
    const CComPtr<COptionCallbackRegistry> m_pCallbackRegistry;
    const std::shared_ptr<CProtectedFiles> m_pProtectedFiles;
    // A deque leaves its elements in place when one is added at the end, so parts needn't be moved
    // as the list grows. The number of entries also gives the number of the next part.
    std::deque<CTargetFile> m_parts;
    IKMTranscoderController* m_pController = nullptr; // during the transcode step
};

// Reads the limit from the options of this item, so each file can be cut differently. The mode
// decides whether the limit means bytes or time.
HRESULT CTranscoderJobFileSplit::GetSplitLimit(LONG* pMode, LONGLONG* pLimit) const
{
    CComPtr<IKMTranscoderOptionSplitLimit> pOption;
    KM_TRY(GetOptionById(m_pConfiguratorObj.p, KMT_OPTION_SPLITLIMIT, &pOption));
    KM_TRY(pOption->GetSplitMode(pMode));
    return pOption->GetSplitLimit(pLimit);
}

// The whole split runs inside the one call to KM4F_Remux. During it the splitter asks
// GetPartFileName for each new part and reports to OnSplitProgress, which is also where pausing
// and aborting take effect. The state set at the end decides in OnFinishTranscode whether the
// parts are kept.
HRESULT CTranscoderJobFileSplit::OnTranscode(IKMTranscoderController* pTranscoderController)
{
    constexpr uint64_t smallestLimit = 0x100000; // bytes or milliseconds
    KM_CHECK_POINTER(m_pProgress);
    KM_CHECK_POINTER(m_pConfiguratorObj);
    KM_CHECK_POINTER(pTranscoderController);
    m_pController = pTranscoderController;
    m_pProgress->SetJobState(TranscoderJobState_Running);
    m_pProgress->SetProgress(0.0);

    // The code is set before the state, so that whoever sees the job as failed finds the reason
    // already there.
    const auto fail = [this](KMT_Error code, HRESULT hr) {
        m_pProgress->SetErrorCode(code);
        m_pProgress->SetJobState(TranscoderJobState_Failed);
        return hr;
    };
    LONG mode = KMT_SplitMode_Size;
    LONGLONG limit = 0;
    if (const HRESULT hr = GetSplitLimit(&mode, &limit); FAILED(hr))
        return fail(KMT_Error_General, hr);

    // Raises small limits, which would otherwise give a flood of tiny parts. A limit of 500000
    // becomes 1048576, which is 1 MiB or about 17.5 minutes, while 700000000 stays as it is.
    const uint64_t splitPoint = std::max(static_cast<uint64_t>(limit), smallestLimit);
    // The splitter takes plain functions, so the lambdas capture nothing and get this job back
    // through the last argument. The limit is passed by address as a list of one entry.
    const KM4FError result = KM4F_Remux(
        m_strSourcePath.c_str(),
        [](void* buffer, uint32_t* size, void* user) {
            return static_cast<CTranscoderJobFileSplit*>(user)->GetPartFileName(buffer, size);
        },
        [](uint32_t perMille, void* user) {
            return static_cast<CTranscoderJobFileSplit*>(user)->OnSplitProgress(perMille);
        },
        mode == KMT_SplitMode_Size ? KM4FSplitBySize : KM4FSplitByTime, &splitPoint, 1, false, true, &FileCallbacks,
        this);
    if (result)
    {
        KM_LOG(Error, L"KM4F_Remux failed with %d", result);
        // If no part was begun, the fault is put down to the source. Otherwise the last part is
        // asked, as it was the one being written. The general code for an unusable source is then
        // replaced by the one for a source that isn't valid.
        const KMT_Error code = m_parts.empty() ? KMT_Error_CannotUseSource : m_parts.back().GuessErrorCode();
        return fail(code == KMT_Error_CannotUseSource ? KMT_Error_NotValidSource : code, E_FAIL);
    }
    // An abort also ends the split by way of the callback, so a result without an error doesn't
    // prove that the work is complete. The controller is asked which of the two it was.
    m_pProgress->SetJobState(pTranscoderController->IsAbortRequested() ? TranscoderJobState_Aborted
                                                                       : TranscoderJobState_Finished);
    return S_OK;
}

// The splitter asks for the size of a part's name first, and then for the name.
int CTranscoderJobFileSplit::GetPartFileName(void* buffer, uint32_t* size)
{
    // The call without a buffer is the one that begins a part, so it must come exactly once for
    // each part and before the name is fetched. The size is in bytes and includes the closing
    // zero: a path of 20 characters needs 42.
    if (!buffer)
    {
        if (!size || !PreparePart())
            return 0;
        *size = static_cast<uint32_t>((m_parts.back().GetWritePath().size() + 1) * sizeof(wchar_t));
        return 1;
    }
    // Both calls read the same path of the same part, so the text fits the size reported before.
    // The path for writing is given here, since that is the file Prepare has set up.
    const std::wstring& path = m_parts.back().GetWritePath();
    std::memcpy(buffer, path.c_str(), (path.size() + 1) * sizeof(wchar_t));
    return 1;
}

// Settles the name of the next part and makes its file ready, before the splitter opens it. False
// ends the split.
bool CTranscoderJobFileSplit::PreparePart()
{
    // The number comes from the parts made so far. With a target of film.mp4 the first part is
    // film (0001).mp4, and after two parts the next one is film (0003).mp4.
    std::wstring path =
        KMRuntimeLogger::FormatString(L"%s (%04d)%s", Paths::WithoutExtension(m_strTargetPath),
                                      static_cast<int>(m_parts.size() + 1), Paths::Extension(m_strTargetPath));
    if (FileExists(path.c_str()))
    {
        // If the client leaves the action as it is, the part keeps its path and the existing file
        // is the target. The question is put again for each part whose name is taken.
        LONG action = KMT_Action_None;
        CComBSTR newPath;
        m_pCallbackRegistry->FireTargetFileError(KMT_Error_FileExists, CComBSTR(m_strSourcePath), CComBSTR(path),
                                                 &action, &newPath);
        if (action == KMT_Action_Skip) // the other parts are no use without this one
            m_pProgress->SetErrorCode(KMT_Error_NotValidTarget);
        // Both answers end the split, but they differ in what is left behind: only a skip sets an
        // error code here.
        if (action == KMT_Action_Stop || action == KMT_Action_Skip)
            return false;
        // An empty new name is ignored, and the path stays the one that was asked about.
        if (action == KMT_Action_NewName && newPath.Length())
            path = newPath.Text();
        // Permission to overwrite doesn't extend to files that belong to the jobs, such as a
        // source or another job's part. For these a free name is made instead, whatever the client
        // answered.
        if (m_pProtectedFiles->IsProtected(path))
            path = MakeUniqueFileName(path.c_str());
    }
    // Registered before the file is made, so that other jobs sharing this object leave the name
    // alone from now on.
    m_pProtectedFiles->Protect(path);
    // At this point the list holds only the earlier parts. When part 4 is prepared, part 3 is
    // closed; when part 2 is prepared, the list has one entry and nothing is closed.
    if (m_parts.size() > 1) // the first one stays open, and shows other jobs that the parts aren't finished
        m_parts.back().Close();
    // The path is moved into the part and must not be used below this line.
    m_parts.emplace_back(std::move(path));
    // The part is in the list even if this fails, so OnFinishTranscode will discard it with the
    // others.
    if (SUCCEEDED(KM_CALL(m_parts.back().Prepare())))
        return true;
    m_pProgress->SetErrorCode(KMT_Error_NotValidTarget);
    return false;
}

// Runs within the splitter's call, so waiting here for the user to resume holds up the whole
// split.
int CTranscoderJobFileSplit::OnSplitProgress(uint32_t perMille)
{
    if (m_pController->IsPauseRequested())
        m_pController->WaitForResume();
    // Tested after the wait, so an abort requested during a pause ends the split as soon as the
    // wait is over.
    if (m_pController->IsAbortRequested())
        return 0;
    // Zero is left out, as OnTranscode has set that value already. A report of 250 becomes 0.25.
    if (perMille)
        m_pProgress->SetProgress(perMille / 1000.0);
    return 1;
}

// Keeps the parts together or not at all. After an abort or a failure the ones already complete
// are discarded too, as they are only of use as a full set.
HRESULT CTranscoderJobFileSplit::OnFinishTranscode()
{
    TranscoderJobState state = TranscoderJobState_Pending;
    HRESULT hr = m_pProgress->GetDelayedJobState(&state);
    if (state == TranscoderJobState_Finished)
    {
        // The addresses stay valid because no part is added to the list any more.
        std::vector<CTargetFile*> parts;
        for (CTargetFile& part : m_parts)
            parts.push_back(&part);
        // This must come before the loop that discards, which would otherwise remove the finished
        // parts. Its result replaces the one from reading the state.
        hr = KM_CALL(CTargetFile::KeepAll(parts));
    }
    for (CTargetFile& part : m_parts)
        part.Discard(); // unless it was kept
    return hr;
}

// ------------------------------------------------------------------------------------------------------ the transcoder
class CKMTranscoderFileSplit : public CKMTranscoderBase,
                               public CFilesListSource<CKMItemConfiguratorFileSplitRoot, CKMItemConfiguratorFileSplit>
{
public:
    // Only the interface for the list of files is answered by this class itself; the map of the
    // base deals with the others.
    BEGIN_COM_MAP(CKMTranscoderFileSplit)
    COM_INTERFACE_ENTRY(IKMTranscoderConfiguratorSourceFilesList)
    COM_INTERFACE_ENTRY_CHAIN(CKMTranscoderBase)
    END_COM_MAP()

    CKMTranscoderFileSplit() : CKMTranscoderBase({KMT_CONFIGURATOR_SOURCE_FILESLIST}, {KMT_CONFIGURATOR_FOLDERPATH}) {}

    // Adds no options to the transcoder itself, since the limit for the split is read from each
    // item.
    HRESULT FinalConstruct()
    {
        KM_TRY(CKMTranscoderBase::FinalConstruct());
        return CKMItemConfiguratorFileSplitRoot::Create(&m_pRootFileItem);
    }

    HRESULT GetItemConfigurator(IKMTranscoderItemConfigurator** ppRoot) override { return GetRootItem(ppRoot); }
    HRESULT AddFile(LONG lInsertBefore, BSTR bstrUri) override;

protected:
    HRESULT FindItemsToTranscode() override;
    // The parts are MP4 whatever the item or the kind of media, so both arguments go unused.
    // PreparePart later puts the number in front of this extension.
    HRESULT AppendExtension(IKMTranscoderItemConfigurator*, MediaKind, std::wstring& strName) override
    {
        strName += L".mp4";
        return S_OK;
    }
};

// Needs the root item from FinalConstruct and an address. The file is added in front of the given
// position, and the result of the root item is returned unchanged.
HRESULT CKMTranscoderFileSplit::AddFile(LONG lInsertBefore, BSTR bstrUri)
{
    if (!m_pRootFileItem || !bstrUri)
        return E_POINTER;
    return KM_CALL(m_pRootFileItem->AddChildItemConfigurator(lInsertBefore, bstrUri));
}

// Makes one job for each used file; how many parts it gives shows only during the split. The jobs
// share the plain list of protected files and no handler for existing targets, because each job
// asks about its parts itself.
HRESULT CKMTranscoderFileSplit::FindItemsToTranscode()
{
    const auto pProtectedFiles = std::make_shared<CProtectedFiles>();
    ProtectSources(*pProtectedFiles);
    return ForEachUsedItem<CKMItemConfiguratorFileSplit>(
        m_pRootFileItem, [&](CKMItemConfiguratorFileSplit& item, LONG index, CTranscoderProgress* pProgress) {
            // The path that comes back serves twice: for the default name of the target, and as
            // the file the splitter opens.
            const std::wstring source = pProtectedFiles->ProtectSource(item.GetSourceUri());
            std::wstring target;
            // This path is never written to as such. It is the pattern from which the job forms
            // the numbered names.
            KM_TRY(GetItemTargetFilePath(&item, GetDefaultName(source, index), MediaKind::Video, target));
            if (target.empty())
                return E_FAIL; // a stream can't take several parts
            m_jobs.push_back(std::make_unique<CTranscoderJobFileSplit>(pProgress, source, target, &item,
                                                                       m_pOptionCallbackRegistry, pProtectedFiles));
            return S_OK;
        });
}
} // namespace

HRESULT CreateTranscoderFileSplit(IKMTranscoder** ppTranscoder)
{
    return CreateTranscoderOfKind<CKMTranscoderFileSplit>(ppTranscoder);
}
