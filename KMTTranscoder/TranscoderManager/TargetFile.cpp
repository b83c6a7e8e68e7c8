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
    const DWORD error = GetLastError();
    return error ? HRESULT_FROM_WIN32(static_cast<LONG>(error)) : E_FAIL;
}

// Opens or makes a file for writing and leaves it alone.
bool TouchFile(const std::wstring& path, DWORD disposition)
{
    const HANDLE file = CreateFileW(path.c_str(), GENERIC_WRITE, FILE_SHARE_READ | FILE_SHARE_WRITE, nullptr,
                                    disposition, FILE_ATTRIBUTE_NORMAL, nullptr);
    return file != INVALID_HANDLE_VALUE && CloseHandle(file);
}

// An existing file, by its name or by where that leads.
bool IsInFolder(const std::wstring& path, const std::wstring& folder)
{
    namespace fs = std::filesystem;
    std::error_code error;
    const fs::path file = fs::absolute(Utf8FromWide(path), error), wanted = Utf8FromWide(folder);
    if (!fs::is_directory(wanted, error) || !fs::exists(file, error))
        return false;
    for (fs::path place : {fs::canonical(file, error), fs::canonical(file.parent_path(), error)})
        for (; place.has_relative_path(); place = place.parent_path())
            if (fs::equivalent(place, wanted, error))
                return true;
    return false;
}
} // namespace

HRESULT GetTargetFilePath(IKMTranscoderItemConfigurator* pItem, const std::wstring& strFolder,
                          const std::wstring& strDefaultName,
                          const std::function<HRESULT(std::wstring& strName)>& addExtension, std::wstring& strPath)
{
    strPath.clear();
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
    if (isDefault || appendExtension)
        KM_TRY(addExtension(name));
    if (isDefault)
    {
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
    return strPath.empty() ? E_FAIL : S_OK;
}

KMT_Error GuessErrorCode(const std::wstring& strTargetFilePath)
{
    return strTargetFilePath.empty() || HasEnoughDiskSpace(strTargetFilePath.c_str()) ? KMT_Error_CannotUseSource
                                                                                      : KMT_Error_NotEnoughSpace;
}

HRESULT CTargetFile::Prepare()
{
    if (m_strPath.empty())
        return S_OK;
    if (TouchFile(m_strPath, CREATE_NEW))
    {
        m_strWrittenPath = m_strPath;
        return S_OK;
    }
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
    if (!TouchFile(m_strPath, OPEN_EXISTING))
        return LastResult();
    m_strReplacedPath = WideFromUtf8(existing.native());
    const std::wstring folder = Paths::Folder(m_strReplacedPath), extension = Paths::Extension(m_strPath);
    for (int number = 1;; ++number)
    {
        std::wstring path = folder + KMRuntimeLogger::FormatString(L"unfinished %d%s", number, extension);
        if (TouchFile(path, CREATE_NEW))
        {
            m_strWrittenPath = std::move(path);
            return S_OK;
        }
        if (GetLastError() != ERROR_FILE_EXISTS)
            return LastResult();
    }
}

HRESULT CTargetFile::Keep()
{
    if (!m_strReplacedPath.empty())
    {
        std::error_code ignored;
        const auto before = std::filesystem::status(Utf8FromWide(m_strReplacedPath), ignored);
        if (std::filesystem::exists(before))
            std::filesystem::permissions(Utf8FromWide(m_strWrittenPath), before.permissions(), ignored);
        if (!MoveFileExW(m_strWrittenPath.c_str(), m_strReplacedPath.c_str(), MOVEFILE_REPLACE_EXISTING))
            return LastResult();
    }
    m_strWrittenPath.clear();
    return S_OK;
}

HRESULT CTargetFile::KeepUnfinished()
{
    std::error_code error;
    if (m_strReplacedPath.empty() && !std::filesystem::is_empty(Utf8FromWide(m_strWrittenPath), error))
        return Keep();
    Discard();
    return S_OK;
}

void CTargetFile::Discard()
{
    if (!m_strWrittenPath.empty())
        DeleteFileW(m_strWrittenPath.c_str());
    m_strWrittenPath.clear();
}

void CProtectedFiles::Protect(const std::wstring& path)
{
    if (!path.empty())
        m_paths.push_back(path);
}

std::wstring CProtectedFiles::ProtectSource(const std::wstring& strUri)
{
    const auto pUri = CKMFUri::Create(strUri.c_str());
    if (!pUri || !pUri->m_bLocalFile)
        return strUri;
    Protect(pUri->m_strLocalPath);
    return pUri->m_strLocalPath;
}

void CProtectedFiles::ProtectImage(IUnknown* pDiscAccess)
{
    const CComQIPtr<IKMDiscFiles> pImage(pDiscAccess);
    CComBSTR path;
    for (LONG i = 0; pImage && SUCCEEDED(pImage->GetFilePath(i, &path)); ++i, path.Empty())
        Protect(path.Text());
}

bool CProtectedFiles::IsProtected(const std::wstring& path) const
{
    return std::ranges::any_of(m_paths, [&](const std::wstring& other) {
        return IsSameFile(path.c_str(), other.c_str()) || IsInFolder(path, other);
    });
}

HRESULT CExistingTargets::ResolveExistingTarget(std::wstring& strTargetPath, bool* bSkipThisJob,
                                                CTranscoderProgress* pProgress)
{
    if (!m_pCallbackRegistry || !m_pActionOnError || !pProgress || !bSkipThisJob)
        return E_POINTER;
    if (!FileExists(strTargetPath.c_str()))
        return S_OK;

    LONG action = KMT_Action_None;
    CComBSTR newPath;
    if (m_pCallbackRegistry->HasCallback(COptionCallbackRegistry::TargetFileError))
        m_pCallbackRegistry->FireTargetFileError(KMT_Error_FileExists, CComBSTR(L""), CComBSTR(strTargetPath), &action,
                                                 &newPath);
    else
        action = m_pActionOnError->GetActionForError(KMT_Error_FileExists);

    switch (action)
    {
    case KMT_Action_None:
    case KMT_Action_NewName:
        strTargetPath = newPath.Length() ? newPath.Text() : MakeUniqueFileName(strTargetPath.c_str());
        break;
    case KMT_Action_Skip:
        pProgress->SetErrorCode(KMT_Error_NotValidTarget);
        *bSkipThisJob = true;
        return S_OK;
    case KMT_Action_Overwrite:
        break;
    default:
        pProgress->SetJobState(TranscoderJobState_Aborted);
        return E_FAIL;
    }
    if (IsProtected(strTargetPath))
        strTargetPath = MakeUniqueFileName(strTargetPath.c_str());
    if (!strTargetPath.empty())
        return S_OK;
    pProgress->SetErrorCode(KMT_Error_NotValidTarget);
    return E_FAIL;
}
