// Bases for our own media filters: splitter, transform, sink. They do what every such filter does alike (pins, threads,
// queues, seeking, end of stream, failing); a filter on top says what it takes, what it makes, and does the media work.
// This one is for filters with inputs.
#pragma once

#include "Media/LibraryStreams.h"

class CMediaInput;

struct InputOptions
{
    int count = 1;        // pins from the start
    bool grows = false;   // always one more free input
    int queue = 0;        // units that wait for a worker thread of each input; 0: the delivering thread does the work
    bool decodes = false; // wants what lies before the segment; its frames are cut to the segment
    bool encoderDelay = false; // wants the packets that an encoder makes in front of the first sound (muxers)
    bool paces = false;        // holds an input back that is far ahead of one from another source (muxers)
    bool texts = false;        // inputs answer IKDLanguage
    bool needsData = false;    // a run that brings nothing at all fails: it would leave an empty file
};

// What transforms and sinks have in common. Calls for one input follow each other; calls for different inputs run side
// by side when they come on different threads: lock what they share. No lock of this class is held during any of the
// calls below. Nothing is ever flushed: seeking happens on a stopped graph.
class CMediaFilter : public CBaseFilter
{
public:
    CMediaFilter(const wchar_t* name, IUnknown* outer, REFCLSID clsid, const InputOptions& options);
    ~CMediaFilter() override;
    int GetPinCount() override;
    CBasePin* GetPin(int index) override;
    HRESULT Stop() override;
    HRESULT Pause() override;
    HRESULT Run(REFERENCE_TIME start) override;

protected:
    // Connecting, on the thread that builds the graph. Only S_OK accepts a type.
    virtual HRESULT CheckInput(int input, const CMediaType& type) = 0;
    virtual HRESULT OnInputConnected(int input) { return S_OK; } // InputStream is known; a failure refuses
    virtual void OnInputDisconnected(int input) {}
    // For pins that are looked up by what they offer, and for those with more interfaces.
    virtual std::vector<CMediaType> GetInputTypes(int input) { return {}; }
    virtual HRESULT QueryInput(int input, REFIID id, void** out) { return E_NOINTERFACE; }

    // A run: OnStart, Process and OnInputEnd for each input, Finish when all have ended, OnStop at the end, or when the
    // run is broken off. A failure of one of them is told to the graph once and ends the stream. S_FALSE from Process:
    // this input needs no more data.
    virtual HRESULT OnStart() { return S_OK; }
    virtual HRESULT Process(int input, MediaUnit unit) = 0;
    virtual HRESULT OnInputEnd(int input) { return S_OK; }
    virtual HRESULT Finish() { return S_OK; }
    virtual void OnStop() {}

    int GetInputCount() const;
    bool IsInputConnected(int input) const;
    // The stream as the filter in front describes it now: an encoder's codec data may be there only once it runs.
    MediaStream InputStream(int input) const;
    // The texts that somebody set on an input: code and name. Empty else.
    std::pair<std::wstring, std::wstring> InputLanguage(int input) const;
    // Of the segment that runs, in source time; of the first input, where there are several.
    REFERENCE_TIME SegmentStart() const { return m_segmentStart; }
    REFERENCE_TIME SegmentStop() const { return m_segmentStop; } // INT64_MAX: to the end
    bool IsStopping() const;                                     // for long work and waits inside of Process
    bool HasFailed() const;
    bool JoinsOtherStreams(); // in the filter behind this one

    // For CMediaTransform and CMediaSink.
    virtual bool WantsData() { return true; }
    virtual HRESULT OnInputsChanged() { return S_OK; }
    virtual void OnSegment(REFERENCE_TIME start, REFERENCE_TIME stop, double rate) {}
    virtual void OnProcessed(REFERENCE_TIME start) {}
    virtual void OnAllEnded() = 0;
    void Hold(bool hold);          // threads wait after the unit in hand
    void BreakOff(HRESULT result); // what is behind takes no more; a true failure is told to the graph

    CCritSec m_filterLock;

private:
    friend class CMediaInput;
    struct State;
    std::unique_ptr<State> m_state;
    std::atomic<REFERENCE_TIME> m_segmentStart{0}, m_segmentStop{INT64_MAX};
};
