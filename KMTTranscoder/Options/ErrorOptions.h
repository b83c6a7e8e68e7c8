// What to do about errors, and what a progress node reports.
#pragma once

#include "Interfaces/KMTOptions.h"
#include "KMTTranscoder/Options/OptionObject.h"
#include "Runtime/WatchedVariable.h"

#include <map>
#include <string>
#include <vector>

std::wstring ErrorCodeToString(KMT_Error code);
inline std::wstring ToLogString(KMT_Error code)
{
    return ErrorCodeToString(code);
}

class COptionActionOnError : public COptionObject<IKMTranscoderOptionActionOnError>
{
public:
    COptionActionOnError();
    HRESULT GetAction(KMT_Error code, LONG* pAction) override { return Get(GetActionForError(code), pAction); }
    HRESULT SetAction(KMT_Error code, LONG action) override;

    // 0 for a code without an action.
    LONG GetActionForError(LONG code) const;

private:
    std::map<LONG, LONG> m_actions;
};

class COptionEEActionOnError : public COptionObject<IKMTranscoderOptionEEActionOnError>
{
public:
    HRESULT GetEEAction(LONG* pAction) override { return Get(m_action, pAction); }
    HRESULT SetEEAction(LONG action) override { return Set(m_action, action); }

private:
    LONG m_action = KMT_Action_Continue;
};

// The first error of a progress node wins. Each report has its own lock; a parent takes its children's after its own.
class CProgressOptionErrorReport : public COptionObject<IKMTranscoderProgressOptionErrorReport>
{
public:
    HRESULT GetErrorCode(KMT_Error* pCode) override;

    HRESULT SetErrorCode(KMT_Error code);
    // Keeps the children's reports.
    HRESULT ResetErrorCode();
    void AddChildReport(CProgressOptionErrorReport* child);
    // For a node that drops its children.
    void RemoveChildReports();

private:
    KMT_Error GetOwnCode() const;

    mutable std::mutex m_lock;
    KMRuntimeLogger::CRuntimeLoggerWatchedVariable<KMT_Error> m_eErrorCode{KMT_Error_NoError,
                                                                           L"m_eErrorCode",
                                                                           KMRuntimeLogger::Severity::Trace,
                                                                           L"KMTTranscoder",
                                                                           this,
                                                                           L"CProgressOptionErrorReport"};
    std::vector<CComPtr<CProgressOptionErrorReport>> m_children;
};

class CProgressOptionAudioCDTrackNumber : public COptionObject<IKMTranscoderProgressOptionAudioCDTrackNumber>
{
public:
    HRESULT GetTrackNumber(LONG* pTrackNumber) override { return Get(m_trackNumber, pTrackNumber); }

    HRESULT SetTrackNumber(LONG trackNumber) { return Set(m_trackNumber, trackNumber); }

private:
    LONG m_trackNumber = 0;
};
