/*
 * Names error codes for the log, keeps a table of the action to take for each code, and collects
 * the errors of progress nodes. The action table starts with defaults, and SetAction replaces one
 * entry at a time. A report stores its own first error, and GetErrorCode falls back on its direct
 * children, so a child's error shows at the parent without being passed up.
 */
#include "KMTTranscoder/Options/ErrorOptions.h"

#include "Runtime/Foundation.h"

std::wstring ErrorCodeToString(KMT_Error code)
{
// The empty wide literal joins the stringized name and makes the whole text wide.
#define KMT_ERROR_NAME(name)                                                                                           \
    case name:                                                                                                         \
        return L"" #name;
    switch (code)
    {
        KMT_ERROR_NAME(KMT_Error_NoError)
        KMT_ERROR_NAME(KMT_Error_General)
        KMT_ERROR_NAME(KMT_Error_NotValidSource)
        KMT_ERROR_NAME(KMT_Error_CannotRestart)
        KMT_ERROR_NAME(KMT_Error_NotValidCD)
        KMT_ERROR_NAME(KMT_Error_CannotUseSource)
        KMT_ERROR_NAME(KMT_Error_NotValidProfile)
        KMT_ERROR_NAME(KMT_Error_NotValidDriver)
        KMT_ERROR_NAME(KMT_Error_NotValidPath)
        KMT_ERROR_NAME(KMT_Error_NotValidTarget)
        KMT_ERROR_NAME(KMT_Error_BuildEncoderGraph)
        KMT_ERROR_NAME(KMT_Error_NotEnoughSpace)
        KMT_ERROR_NAME(KMT_Error_ComponentMissing)
        KMT_ERROR_NAME(KMT_Error_FileExists)
        KMT_ERROR_NAME(KMT_Error_Mp3HDFormatLimit)
        KMT_ERROR_NAME(KMT_Error_CopyProtected)
        KMT_ERROR_NAME(KMT_Error_Last)
    default: // the log has no name for the codes 4 and 19 either
        break;
    }
#undef KMT_ERROR_NAME
    return KMRuntimeLogger::FormatString(L"<invalid transcoder error code %d>", static_cast<LONG>(code));
}

COptionActionOnError::COptionActionOnError()
{
    for (LONG code = KMT_Error_General; code < KMT_Error_Last; ++code)
        m_actions[code] = KMT_Action_Stop;
    // Set after the loop, so that it wins over the stop that the loop gives to the codes in its
    // range.
    m_actions[KMT_Error_FileExists] = KMT_Action_Overwrite;
}

LONG COptionActionOnError::GetActionForError(LONG code) const
{
    const ObjectLock lock(this);
    const auto found = m_actions.find(code);
    // A lookup by find adds no entry for an unknown code.
    return found == m_actions.end() ? KMT_Action_None : found->second;
}

HRESULT COptionActionOnError::SetAction(KMT_Error code, LONG action)
try
{
    // Both ends of the range are allowed; the code itself is not checked.
    if (action < KMT_Action_None || action > KMT_Action_NewName)
        return E_NOTIMPL;
    const ObjectLock lock(this);
    m_actions[code] = action;
    return S_OK;
}
KM_END_METHOD

KMT_Error CProgressOptionErrorReport::GetOwnCode() const
{
    std::lock_guard lock(m_lock);
    return m_eErrorCode;
}

HRESULT CProgressOptionErrorReport::GetErrorCode(KMT_Error* pCode)
{
    if (!pCode)
        return E_POINTER;
    std::lock_guard lock(m_lock);
    *pCode = m_eErrorCode;
    // Children are asked in the order they were added, and the first error ends the loop. Their
    // locks are taken while this one is held, so a report must not be its own child: the mutex is
    // not recursive.
    for (size_t i = 0; *pCode == KMT_Error_NoError && i < m_children.size(); ++i)
        *pCode = m_children[i]->GetOwnCode();
    return S_OK;
}

HRESULT CProgressOptionErrorReport::SetErrorCode(KMT_Error code)
{
    std::lock_guard lock(m_lock);
    // Later errors are dropped, still with S_OK. Passing KMT_Error_NoError clears nothing; that
    // takes ResetErrorCode.
    if (m_eErrorCode == KMT_Error_NoError)
        m_eErrorCode = code;
    return S_OK;
}

HRESULT CProgressOptionErrorReport::ResetErrorCode()
{
    std::lock_guard lock(m_lock);
    m_eErrorCode = KMT_Error_NoError;
    return S_OK;
}

void CProgressOptionErrorReport::AddChildReport(CProgressOptionErrorReport* child)
{
    std::lock_guard lock(m_lock);
    if (child)
        m_children.emplace_back(child);
}

void CProgressOptionErrorReport::RemoveChildReports()
{
    std::lock_guard lock(m_lock);
    m_children.clear();
}
