/*
 * Runs one node of a progress tree, which keeps a state, an error code and a progress value and
 * works out what it lacks from its children when a client asks. A job writes through SetJobState,
 * SetErrorCode and SetProgress. A final state is parked in a second variable and becomes readable
 * with CommitDelayedState, which runs the end callback first. Between BeginTry and that commit,
 * errors are kept aside. The node's lock covers its fields, but the end callback is called outside
 * it, since it may lock another node.
 */
#include "KMTTranscoder/Progress/TranscoderProgress.h"

#include "Runtime/Foundation.h"

#include <comutils.h>

#include <algorithm>

namespace
{
// Reports the average of its children.
constexpr double NoProgress = -1.0;

// What a node without a state of its own has to say about its children.
TranscoderJobState CombineStates(const std::vector<TranscoderJobState>& states)
{
    const auto is = [](TranscoderJobState wanted) {
        return [wanted](TranscoderJobState state) { return state == wanted; };
    };
    // all_of is also true for an empty list, which would read Finished. GetJobState comes here
    // only with at least one child.
    if (std::ranges::all_of(states, is(TranscoderJobState_Finished)))
        return TranscoderJobState_Finished;
    // The order is the ranking: the first of these states that some child has wins. Children that
    // are Finished, Running and Failed give Running, so the failure doesn't show in the parent
    // while another child still runs.
    for (const TranscoderJobState state :
         {TranscoderJobState_Paused, TranscoderJobState_Running, TranscoderJobState_Failed, TranscoderJobState_Aborted})
        if (std::ranges::any_of(states, is(state)))
            return state;
    // A mix of Finished and Pending ends here too: the parent reads Pending although one job is
    // done.
    return TranscoderJobState_Pending;
}
} // namespace

std::wstring JobStateToString(TranscoderJobState state)
{
    switch (state)
    {
    case TranscoderJobState_Pending:
        return L"TranscoderJobState_Pending";
    case TranscoderJobState_Running:
        return L"TranscoderJobState_Running";
    case TranscoderJobState_Paused:
        return L"TranscoderJobState_Paused";
    case TranscoderJobState_Finished:
        return L"TranscoderJobState_Finished";
    case TranscoderJobState_Aborted:
        return L"TranscoderJobState_Aborted";
    case TranscoderJobState_Failed:
        return L"TranscoderJobState_Failed";
    }
    // The switch has no default, so a number outside the enumeration gets here and is printed as
    // it is.
    return KMRuntimeLogger::FormatString(L"<invalid value for transcoder job state %d>", static_cast<LONG>(state));
}

HRESULT CTranscoderProgress::FinalConstruct()
{
    KM_TRY(CComUtils::CreateComObject<COptionContainer>(&m_pOptionContainer));
    KM_TRY(CComUtils::CreateComObject<CProgressOptionErrorReport>(&m_pErrorReport));
    // Registered as an option, so that clients read the error through GetOptions from the same
    // object that the node writes to.
    return m_pOptionContainer->AddOptionFromObject(KMT_OPTION_ERROR_REPORT, m_pErrorReport);
}

void CTranscoderProgress::FinalRelease()
{
    if (m_pOptionContainer)
        m_pOptionContainer->ReleaseOwner();
}

HRESULT CTranscoderProgress::GetName(BSTR* pName)
{
    const ObjectLock lock(this);
    return m_name.CopyTo(pName);
}

// Starts from the committed state and overrides it in two cases. A node without children that has
// an error code reads Aborted or Failed, whatever was set. A node with children whose own state is
// Pending reads what CombineStates makes of them; once it is set to Running, say, the children
// aren't asked.
HRESULT CTranscoderProgress::GetJobState(TranscoderJobState* pState)
try
{
    if (!pState)
        return E_POINTER;
    const ObjectLock lock(this);
    *pState = m_eJobState;
    KMT_Error code = KMT_Error_NoError;
    if (m_children.empty())
    {
        KM_TRY(GetErrorCode(&code));
        if (code != KMT_Error_NoError)
            *pState = code == KMT_Error_ItemAborted ? TranscoderJobState_Aborted : TranscoderJobState_Failed;
    }
    else if (*pState == TranscoderJobState_Pending)
    {
        // Filled beforehand, so that an entry has a defined value even if the child's call fails.
        // The children are asked while this node's lock is held, which is the order from parent to
        // child.
        std::vector<TranscoderJobState> states(m_children.size(), TranscoderJobState_Pending);
        for (size_t i = 0; i < states.size(); ++i)
            m_children[i]->GetJobState(&states[i]);
        *pState = CombineStates(states);
    }
    // Read for nodes with children as well, which the first query skipped. A mismatch is only
    // logged; the caller still gets the state and S_OK. GetErrorCode takes the lock a second time,
    // which a critical section allows on the same thread.
    KM_TRY(GetErrorCode(&code));
    if ((*pState == TranscoderJobState_Failed) != (code != KMT_Error_NoError))
        KM_LOG(Warning, L"Inconsistend transcoder job state and error code (%s, %s)", JobStateToString(*pState),
               ErrorCodeToString(code));
    return S_OK;
}
KM_END_METHOD

HRESULT CTranscoderProgress::GetProgress(double* pProgress)
{
    if (!pProgress)
        return E_POINTER;
    const ObjectLock lock(this);
    *pProgress = m_progress;
    if (m_progress != NoProgress)
        return S_OK;
    // Children weigh the same, however long their jobs are: values of 100, 50 and 0 give 50. One
    // whose call fails adds 0 but still counts in the divisor. Without children the result is 0,
    // not a division by zero.
    double sum = 0;
    for (const auto& child : m_children)
    {
        double progress = 0;
        child->GetProgress(&progress);
        sum += progress;
    }
    *pProgress = m_children.empty() ? 0 : sum / static_cast<double>(m_children.size());
    return S_OK;
}

HRESULT CTranscoderProgress::GetChildCount(LONG* pCount)
{
    if (!pCount)
        return E_POINTER;
    const ObjectLock lock(this);
    *pCount = static_cast<LONG>(m_children.size());
    return S_OK;
}

HRESULT CTranscoderProgress::GetChild(LONG index, IKMTranscoderProgress** ppChild)
{
    KM_OUT(ppChild);
    const ObjectLock lock(this);
    if (index < 0 || index >= static_cast<LONG>(m_children.size()))
        return E_INVALIDARG;
    // The caller gets a reference of its own, so the child outlives a Reset of this node for as
    // long as the caller keeps it.
    return m_children[index]->QueryInterface(IKMTranscoderProgress::iid, reinterpret_cast<void**>(ppChild));
}

HRESULT CTranscoderProgress::GetOptions(IKMTranscoderOptions** ppOptions)
{
    KM_OUT(ppOptions);
    const ObjectLock lock(this);
    return m_pOptionContainer ? m_pOptionContainer.QueryInterface(ppOptions) : E_POINTER;
}

HRESULT CTranscoderProgress::Reset()
{
    // Locals are destroyed in reverse order: declared before the lock, the vector lets the
    // children go after the lock is released.
    std::vector<CComPtr<CTranscoderProgress>> dropped; // released without the lock
    const ObjectLock lock(this);
    dropped.swap(m_children);
    m_eJobState = TranscoderJobState_Pending;
    m_progress = NoProgress;
    if (m_pErrorReport)
    {
        m_pErrorReport->ResetErrorCode();
        m_pErrorReport->RemoveChildReports();
    }
    return S_OK;
}

HRESULT CTranscoderProgress::SetName(BSTR name)
try
{
    // Copied by length, so that null characters inside the name survive, and before the lock is
    // taken. A null name gives an empty one.
    CComBSTR copy;
    if (name)
        copy = CComBSTR(static_cast<int>(SysStringLen(name)), name);
    const ObjectLock lock(this);
    m_name = std::move(copy);
    return S_OK;
}
KM_END_METHOD

HRESULT CTranscoderProgress::AddChild(BSTR name, CTranscoderProgress** ppChild)
try
{
    KM_OUT(ppChild);
    if (!name)
        return E_POINTER;
    CComPtr<CTranscoderProgress> child;
    KM_TRY(CComUtils::CreateComObject<CTranscoderProgress>(&child));
    KM_TRY(child->SetName(CComBSTR(L""))); // the caller names it
    const ObjectLock lock(this);
    if (!m_pErrorReport)
        return E_POINTER;
    m_children.push_back(child);
    // The list of children and the reports below this node's report grow together here and are
    // emptied together in Reset.
    m_pErrorReport->AddChildReport(child->m_pErrorReport);
    *ppChild = child.Detach();
    return S_OK;
}
KM_END_METHOD

HRESULT CTranscoderProgress::AddOption(const wchar_t* key, IUnknown* option)
{
    const ObjectLock lock(this);
    return m_pOptionContainer ? m_pOptionContainer->AddOptionFromObject(key, option) : E_POINTER;
}

// Relies on the numeric order of the enumeration: Finished and the values above it go to
// m_eDelayedJobState, lower ones show at once. After Running and then Finished, GetJobState still
// starts from Running until the commit.
HRESULT CTranscoderProgress::SetJobState(TranscoderJobState state)
{
    const ObjectLock lock(this);
    (state >= TranscoderJobState_Finished ? m_eDelayedJobState : m_eJobState) = state;
    return S_OK;
}

void CTranscoderProgress::SetEndCallback(std::function<void()> onEnd)
{
    const ObjectLock lock(this);
    // The former callback moves into the parameter, which outlives the lock, so what it captured
    // isn't released under the lock.
    m_onEnd.swap(onEnd);
}

void CTranscoderProgress::SetNextJob(CTranscoderProgress* pNext)
{
    pNext->SetJobState(TranscoderJobState_Pending);
    // The callback holds a reference, so the next node stays alive until this one announces its
    // end or gets another callback.
    SetEndCallback([pNext = CComPtr(pNext)] { pNext->SetJobState(TranscoderJobState_Running); });
}

void CTranscoderProgress::AnnounceEnd()
{
    std::function<void()> onEnd; // called without the lock
    {
        const ObjectLock lock(this);
        // Swapping with an empty function takes the callback out. If SetErrorCode has announced
        // the end, the later CommitDelayedState finds nothing left to call.
        m_onEnd.swap(onEnd);
    }
    if (onEnd)
        onEnd();
}

// The callback runs while this node still reads its old state. Error and state then change under
// one lock, so a reader doesn't get one without the other.
HRESULT CTranscoderProgress::CommitDelayedState()
{
    AnnounceEnd();
    const ObjectLock lock(this);
    // The exchange also ends the try: later errors go straight to the report. A try without an
    // error passes on NoError.
    if (const auto code = std::exchange(m_tryError, std::nullopt); code && m_pErrorReport)
        m_pErrorReport->SetErrorCode(*code);
    m_eJobState = m_eDelayedJobState.Get();
    return S_OK;
}

HRESULT CTranscoderProgress::GetDelayedJobState(TranscoderJobState* pState)
{
    if (!pState)
        return E_POINTER;
    const ObjectLock lock(this);
    *pState = m_eDelayedJobState;
    return S_OK;
}

HRESULT CTranscoderProgress::SetErrorCode(KMT_Error code)
{
    {
        const ObjectLock lock(this);
        if (m_tryError)
        {
            // Only the first error of a try is kept; later ones are dropped with S_OK.
            if (*m_tryError == KMT_Error_NoError)
                m_tryError = code;
            return S_OK;
        }
    }
    // Outside a try, the error makes a node without children read Failed or Aborted as soon as it
    // is written, so the end has to be announced before that. The lock is given up in between for
    // the callback.
    if (code != KMT_Error_NoError)
        AnnounceEnd();
    const ObjectLock lock(this);
    return m_pErrorReport ? m_pErrorReport->SetErrorCode(code) : E_POINTER;
}

void CTranscoderProgress::BeginTry()
{
    const ObjectLock lock(this);
    // Called again during a try, this forgets the error that the try has had so far.
    m_tryError = KMT_Error_NoError;
}

KMT_Error CTranscoderProgress::GetTryError()
{
    const ObjectLock lock(this);
    // NoError stands for both cases: no try is going on, or it has had no error yet.
    return m_tryError.value_or(KMT_Error_NoError);
}

HRESULT CTranscoderProgress::GetErrorCode(KMT_Error* pCode)
{
    const ObjectLock lock(this);
    return m_pErrorReport ? m_pErrorReport->GetErrorCode(pCode) : E_POINTER;
}

HRESULT CTranscoderProgress::SetProgress(double progress)
{
    const ObjectLock lock(this);
    m_progress = progress;
    return S_OK;
}
