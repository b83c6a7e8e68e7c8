// The base of filters that take a file or disc apart into streams.
#pragma once

#include "Media/LibraryIo.h"
#include "Media/LibraryStreams.h"

#include <KavoFilters.h>

class CMediaSplitter;

// An output pin for one stream. Derive from it to add interfaces.
class CSplitterOutput : public CBaseOutputPin, public ILibraryStream, public KavoDigital::IKDLanguage
{
public:
    // More types: offered behind that of the stream.
    CSplitterOutput(CMediaSplitter* filter, const std::wstring& name, MediaStream stream,
                    std::vector<CMediaType> moreTypes = {});
    ~CSplitterOutput() override;
    DECLARE_IUNKNOWN
    HRESULT NonDelegatingQueryInterface(REFIID id, void** out) override;
    HRESULT GetStream(MediaStream* stream) override;
    HRESULT SetLanguage(const WCHAR* language, const WCHAR* name) override;
    HRESULT GetLanguage(const WCHAR** language, const WCHAR** name) override;
    HRESULT CheckMediaType(const CMediaType* type) override;
    HRESULT GetMediaType(int position, CMediaType* type) override;
    HRESULT DecideAllocator(IMemInputPin* input, IMemAllocator** out) override;
    // Players choose its stream among those of its kind; they show it without being asked for.
    void SetMarks(bool isDefault, bool isForced)
    {
        m_isDefault = isDefault;
        m_isForced = isForced;
    }
    bool IsDefault() const { return m_isDefault; }
    bool IsForced() const { return m_isForced; }

private:
    friend class CMediaSplitter;
    struct State;
    std::unique_ptr<State> m_state;
    bool m_isDefault = false, m_isForced = false;
};

// One thread reads, and each output pin has a queue and a thread of its own. The reader waits while one of the queues
// is full; pins that nobody reads don't count. Seeking is done here: a new position counts from the next start on, and
// each start without a new one goes back to the last.
class CMediaSplitter : public CBaseFilter
{
public:
    // Without an input pin for sources that open a file themselves: they call AddOutput from Load.
    CMediaSplitter(const wchar_t* name, IUnknown* outer, REFCLSID clsid, bool hasInput = true);
    ~CMediaSplitter() override;
    int GetPinCount() override;
    CBasePin* GetPin(int index) override;
    HRESULT Stop() override;
    HRESULT Pause() override;
    HRESULT Run(REFERENCE_TIME start) override;

protected:
    // The input is being connected: look at the content, not at the type, and call AddOutput for every stream, or
    // refuse with a failure. Broken off (see Interrupt) when it takes too long.
    virtual HRESULT Open(IByteReader* bytes, const CMediaType& type) { return E_NOTIMPL; }
    virtual void Close() {} // after a refusal too

    // On the reader thread. The next unit, with its output's number; times in source time, which starts at 0. S_FALSE
    // at the end. An empty unit: that of the output. An empty packet: nothing comes there before its time.
    virtual HRESULT Read(int* output, MediaUnit* unit) = 0;
    // Called at each start but the first from 0. Go on from the last point at or before the position where decoding can
    // start; earlier does no harm.
    virtual HRESULT Seek(REFERENCE_TIME position) = 0;
    // A waiting Read, Seek or Open must end soon while it is on. With an input pin the byte reader is interrupted here.
    virtual void Interrupt(bool on);

    HRESULT AddOutput(std::unique_ptr<CSplitterOutput> pin);
    HRESULT AddOutput(const std::wstring& name, MediaStream stream);
    void RemoveOutputs(); // disconnects them
    void SetDuration(REFERENCE_TIME duration, bool isGuess = false);
    void SetSeekable(bool seekable); // true at first
    // Pins that nobody has connected: no need to make units for them.
    bool IsOutputConnected(int output) const;
    bool IsOutputPlayed(int output) const; // what a client leaves out ends in a null renderer

    CCritSec m_filterLock;

private:
    friend class CSplitterOutput;
    friend class CSplitterInput;
    struct State;
    std::unique_ptr<State> m_state;
};
