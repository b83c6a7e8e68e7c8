// The base of filters with inputs only.
#pragma once

#include "Media/MediaFilter.h"

#include <KavoFilters.h>

// A renderer. Tells the graph when all its inputs have ended. Its position is the source time of the latest data that
// Process has taken, 0 before the first; everything else about seeking is asked upstream.
class CMediaSink : public CMediaFilter, public IAMFilterMiscFlags, public IDataFlowControl
{
public:
    CMediaSink(const wchar_t* name, IUnknown* outer, REFCLSID clsid, const InputOptions& options = {});
    ~CMediaSink() override;
    DECLARE_IUNKNOWN
    HRESULT NonDelegatingQueryInterface(REFIID id, void** out) override;
    ULONG GetMiscFlags() override { return AM_FILTER_MISC_FLAGS_IS_RENDERER; }
    HRESULT PauseDataFlow() override;
    HRESULT ResumeDataFlow() override;
    HRESULT Pause() override;
    HRESULT Run(REFERENCE_TIME start) override;

protected:
    virtual REFERENCE_TIME GetPosition() { return m_position; }
    void OnAllEnded() override;
    void OnProcessed(REFERENCE_TIME start) override;

private:
    friend class CSinkSeeking;
    std::unique_ptr<class CSinkSeeking> m_seeking;
    std::atomic<REFERENCE_TIME> m_position{0};
    std::atomic<bool> m_hasEnded{false};
};
