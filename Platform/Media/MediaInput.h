// The input side of transforms and sinks.
#pragma once

#include "Media/FlowQueue.h"
#include "Media/MediaFilter.h"
#include "DirectShow/Seeking.h"

#include <KavoFilters.h>

#include <set>

// Language and name of a pin's stream. Callers keep pointers to them until they are set anew.
struct PinTexts
{
    HRESULT Set(const WCHAR* newLanguage, const WCHAR* newName);
    HRESULT Get(const WCHAR** outLanguage, const WCHAR** outName) const;
    std::wstring language, name;
};

// What the source says about the stream that comes to an input, through the filters between.
struct SourceTexts
{
    std::wstring name;
    bool isDefault = false, isForced = false;
};
SourceTexts FindSourceTexts(IPin* input);

class CMediaInput final : public CBaseInputPin, public KavoDigital::IKDLanguage
{
public:
    CMediaInput(CMediaFilter* filter, int index, const InputOptions& options);
    DECLARE_IUNKNOWN
    HRESULT NonDelegatingQueryInterface(REFIID id, void** out) override;

    HRESULT CheckMediaType(const CMediaType* type) override;
    HRESULT GetMediaType(int position, CMediaType* type) override;
    HRESULT CompleteConnect(IPin* other) override;
    HRESULT BreakConnect() override;

    HRESULT Receive(IMediaSample* sample) override;
    HRESULT EndOfStream() override;
    HRESULT NewSegment(REFERENCE_TIME start, REFERENCE_TIME stop, double rate) override;

    HRESULT SetLanguage(const WCHAR* language, const WCHAR* name) override { return m_texts.Set(language, name); }
    HRESULT GetLanguage(const WCHAR** language, const WCHAR** name) override { return m_texts.Get(language, name); }

    MediaStream GetStream() const;
    const PinTexts& GetTexts() const { return m_texts; }

    // Called by the filter around a run.
    void Prepare();
    void Start();
    void SetFlowState(FILTER_STATE state);
    void WaitUntilIdle();
    bool IsOpen() const { return !m_hasEnded; }

    // For pacing, guarded by the filter's flow lock.
    std::set<IUnknown*> m_sources; // the filters where its data come from; only compared
    REFERENCE_TIME m_arrived = 0;

private:
    bool HadSource() const;
    bool IsEncoderDelay(REFERENCE_TIME start) const;
    HRESULT Take(FlowItem item);
    HRESULT Handle(FlowItem& item);
    void End();
    void ThreadMain();

    CMediaFilter& m_filter;
    const int m_index;
    const InputOptions m_options;
    std::unique_ptr<CFlowQueue> m_queue; // null: the delivering thread does the work
    std::thread m_thread;
    std::mutex m_workLock; // held while the filter works on this input
    std::atomic<bool> m_hasEnded{true};
    bool m_isTold = false; // OnInputConnected has been called
    PinTexts m_texts;
};

struct CMediaFilter::State
{
    explicit State(const InputOptions& inputOptions) : options(inputOptions) {}

    const InputOptions options;
    mutable std::mutex pinsLock; // the list only: inputs are added while positions are asked for
    std::vector<std::unique_ptr<CMediaInput>> inputs;

    bool isStarted = false;   // OnStart has been called
    std::atomic<int> open{0}; // inputs whose end is still to come
    std::atomic<bool> isStopping{true};
    std::atomic<bool> hasFailed{false};
    std::atomic<bool> isBrokenOff{false}; // behind us nobody takes any more
    std::atomic<bool> isFinished{false};  // the end has been passed on
    std::atomic<int> segmentInput{INT_MAX};
    std::atomic<bool> hasData{false}; // something was processed

    std::mutex flowLock;
    std::condition_variable flowChanged;
    bool isHeld = false;

    std::vector<CMediaInput*> GetInputs() const;
    bool IsFarAhead(const CMediaInput& input) const; // under the flow lock
    bool WaitForOthers(CMediaInput& input, REFERENCE_TIME time);
    void Fail(CMediaFilter& filter, HRESULT hr);
    void PassEnd(CMediaFilter& filter);
};

// Seeking of a filter, asked of the pins in front of its inputs.
class CInputsSeeking : public CSeekingGroup
{
public:
    explicit CInputsSeeking(CMediaFilter& filter) : m_filter(filter) {}

protected:
    List GetSeekings() override;
    CMediaFilter& m_filter;
};
