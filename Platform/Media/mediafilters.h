// Bases for our own media filters: splitter, transform, sink. They do what every such filter does alike (pins, threads,
// queues, seeking, end of stream, failing); a filter on top says what it takes, what it makes, and does the media work.
//
// Between these filters a sample carries the codec library's reference-counted frame or packet; any other filter sees
// ordinary bytes in it.
#pragma once

#include "Media/LibraryVersions.h"

#include <KavoFilters.h>
#include <streams.h>

// ---------------------------------------------------------------------------------------------- what flows in samples
struct AvDeleter
{
    void operator()(AVFrame* frame) const { av_frame_free(&frame); }
    void operator()(AVPacket* packet) const { av_packet_free(&packet); }
    void operator()(AVCodecParameters* parameters) const { avcodec_parameters_free(&parameters); }
    void operator()(AVIOContext* io) const; // and the IoState that its opaque points to
};
struct IoState
{
    virtual ~IoState() = default;
};
using FramePtr = std::unique_ptr<AVFrame, AvDeleter>;
using PacketPtr = std::unique_ptr<AVPacket, AvDeleter>;
using IoPtr = std::unique_ptr<AVIOContext, AvDeleter>;

inline constexpr AVRational MediaTimeBase{1, 10'000'000}; // 100 ns
inline constexpr REFERENCE_TIME NoMediaTime = AV_NOPTS_VALUE;
REFERENCE_TIME ToMediaTime(int64_t value, AVRational timeBase);
int64_t FromMediaTime(REFERENCE_TIME time, AVRational timeBase);
// The result code for a failure of the codec library; S_FALSE for its end of file.
HRESULT HResultFromAv(int error);

// One decoded frame or one coded packet. Times count from the start of the segment, as sample times do; what lies
// before it (negative times) is there for decoders only.
struct MediaUnit
{
    FramePtr frame;
    PacketPtr packet; // the other one is null
    AVRational timeBase = MediaTimeBase;

    MediaUnit() = default;
    MediaUnit(FramePtr data, AVRational base) : frame(std::move(data)), timeBase(base) {}
    MediaUnit(PacketPtr data, AVRational base) : packet(std::move(data)), timeBase(base) {}
    explicit operator bool() const { return frame || packet; }
    REFERENCE_TIME Start() const; // 100 ns; NoMediaTime: unknown
    REFERENCE_TIME End() const;   // the start, when the duration isn't known
    size_t Size() const;          // bytes it holds in memory
    MediaUnit Clone() const;      // the same data, not copied
};

// On samples of our filters. Frame and packet are shared: take a reference, never write into them.
struct ILibrarySample : IUnknown
{
    static constexpr IID iid = "{5B0C6C1E-93C4-4B5A-8F0B-6A1D2E7743A1}"_guid;
    virtual const AVFrame* GetFrame() = 0;
    virtual const AVPacket* GetPacket() = 0; // one of the two is null
    virtual AVRational GetTimeBase() = 0;
};
// The type says how the bytes look for other filters: pictures of its subtype, PCM of its format.
HRESULT CreateLibrarySample(MediaUnit unit, const CMediaType& type, IMediaSample** out);
// The unit of any sample: shared with one of ours, copied from bytes else. Decoded data always come as a frame, also
// where a splitter hands out PCM packets.
HRESULT GetSampleUnit(IMediaSample* sample, const CMediaType& type, MediaUnit* out);
// A frame as the bytes that its type promises: interleaved PCM, or a picture without gaps between its lines.
HRESULT GetFrameBytes(const AVFrame& frame, const CMediaType& type, PacketPtr* out);

// ------------------------------------------------------------------------------------------------------------ streams
// The library's description of a stream, as a value.
class CStreamParameters
{
public:
    CStreamParameters() : m_parameters(avcodec_parameters_alloc()) {}
    explicit CStreamParameters(const AVCodecParameters& other) : CStreamParameters()
    {
        avcodec_parameters_copy(m_parameters.get(), &other);
    }
    CStreamParameters(const CStreamParameters& other) : CStreamParameters(*other.m_parameters) {}
    CStreamParameters& operator=(const CStreamParameters& other)
    {
        avcodec_parameters_copy(m_parameters.get(), other.m_parameters.get());
        return *this;
    }
    AVCodecParameters* operator->() const { return m_parameters.get(); }
    AVCodecParameters& operator*() const { return *m_parameters; }
    AVCodecParameters* Get() const { return m_parameters.get(); }

private:
    std::unique_ptr<AVCodecParameters, AvDeleter> m_parameters;
};

// A stream in both languages: the media type for connections, the parameters for the codec library. Decoded video is
// AV_CODEC_ID_RAWVIDEO with its pixel format, decoded audio one of the PCM codecs.
struct MediaStream
{
    CMediaType type;
    CStreamParameters parameters;
    AVRational timeBase = MediaTimeBase;
    AVRational frameRate{0, 1}; // 0: unknown or changing
};
MediaStream StreamFromParameters(const AVCodecParameters& parameters, AVRational timeBase,
                                 AVRational frameRate = {0, 1});
MediaStream StreamFromType(const AM_MEDIA_TYPE& type);
// The common decoded formats. Video: YV12. Interlace flags: those of VIDEOINFOHEADER2.
MediaStream VideoStream(int width, int height, AVRational sampleAspect, AVRational frameRate, DWORD interlaceFlags = 0);
MediaStream PcmStream(int sampleRate, int channels, int bits, bool isFloat = false, uint64_t channelMask = 0);
// Bytes of a file that a muxer or packager makes.
MediaStream ByteStream(REFGUID subtype = GUID_NULL);

// On output pins of our filters.
struct ILibraryStream : IUnknown
{
    static constexpr IID iid = "{5B0C6C1E-93C4-4B5A-8F0B-6A1D2E7743A2}"_guid;
    virtual HRESULT GetStream(MediaStream* stream) = 0;
};

// --------------------------------------------------------------------------------------- bytes from source to splitter
// On the output pin of a file source. Any thread may read, one at a time.
struct IByteReader : IUnknown
{
    static constexpr IID iid = "{5B0C6C1E-93C4-4B5A-8F0B-6A1D2E7743A3}"_guid;
    // Fewer bytes than asked for only at the end; S_FALSE and 0 behind it.
    virtual HRESULT ReadAt(LONGLONG position, void* buffer, ULONG size, ULONG* read) = 0;
    virtual HRESULT GetLength(LONGLONG* length) = 0;
    // While it is on, reads end at once with E_ABORT, the one that is waiting too.
    virtual HRESULT SetInterrupted(BOOL interrupted) = 0;
};
// The same for libavformat, seekable. The reader must outlive it. Throws when there is no memory.
IoPtr OpenReaderIo(IByteReader* reader);

// ------------------------------------------------------------------------------------------------ filters with inputs
class CMediaInput;
class CMediaOutput;

struct InputOptions
{
    int count = 1;          // pins from the start
    bool grows = false;     // always one more free input
    int queue = 0;          // units that wait for a worker thread of each input; 0: the delivering thread does the work
    bool decodes = false;   // wants what lies before the segment; its frames are cut to the segment
    bool paces = false;     // holds an input back that is far ahead of one from another source (muxers)
    bool texts = false;     // inputs answer IKDLanguage
    bool needsData = false; // a run that brings nothing at all fails: it would leave an empty file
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

    // For the two classes below.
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

// Inputs "In", "In 2", …, one output "Out". Passes on segments, end and seeking; with a free output the data are
// dropped.
class CMediaTransform : public CMediaFilter
{
public:
    CMediaTransform(const wchar_t* name, IUnknown* outer, REFCLSID clsid, const InputOptions& options = {});
    ~CMediaTransform() override;
    int GetPinCount() override;
    CBasePin* GetPin(int index) override; // the output is the last
    HRESULT Stop() override;

protected:
    // What the output can be with the present input and settings, best first. Asked again each time somebody looks.
    virtual std::vector<MediaStream> GetOutputs() = 0;
    // Call it after every setting that can change the output: a connected output is agreed on anew. A failure means
    // that what stands behind doesn't take the new type, so the graph can't run with this setting.
    HRESULT OutputChanged();
    MediaStream OutputStream() const; // as connected
    // For encoders whose codec data come into being while they run.
    void SetOutputParameters(const AVCodecParameters& parameters);

    // S_FALSE: nobody wants more (stopped, or failed behind): stop working, and return it.
    HRESULT Deliver(MediaUnit unit);
    HRESULT Deliver(FramePtr frame, AVRational timeBase) { return Deliver(MediaUnit(std::move(frame), timeBase)); }
    HRESULT Deliver(PacketPtr packet, AVRational timeBase) { return Deliver(MediaUnit(std::move(packet), timeBase)); }

    // For muxers, packagers and encoders that make a whole file: bytes go to the IStream of the pin behind, else as
    // samples. The stream is let go of when the filter stops.
    bool OutputTakesBytes() const; // the pin behind answers IStream
    bool CanSeekBytes();           // false: write strictly in order
    HRESULT WriteBytes(const void* data, size_t size);
    HRESULT SeekBytes(LONGLONG position);
    // The same for libavformat: made at the first call of a run, flushed after Finish, freed at the end.
    AVIOContext* BytesIo();

    bool WantsData() override;
    HRESULT OnInputsChanged() override { return OutputChanged(); }
    void OnSegment(REFERENCE_TIME start, REFERENCE_TIME stop, double rate) override;
    void OnAllEnded() override;

private:
    friend class CMediaOutput;
    const bool m_decodes;
    std::unique_ptr<CMediaOutput> m_output;
};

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

// ----------------------------------------------------------------------------------------------------------- splitter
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

private:
    friend class CMediaSplitter;
    struct State;
    std::unique_ptr<State> m_state;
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

    // On the reader thread. The next unit in the order of the file, with its output's number; times in source time,
    // which starts at 0. S_FALSE at the end.
    virtual HRESULT Read(int* output, MediaUnit* unit) = 0;
    // Called at each start but the first from 0. Go on from the last point at or before the position where decoding can
    // start; earlier does no harm.
    virtual HRESULT Seek(REFERENCE_TIME position) = 0;
    // A waiting Read, Seek or Open must end soon while it is on. With an input pin the byte reader is interrupted here.
    virtual void Interrupt(bool on);

    HRESULT AddOutput(std::unique_ptr<CSplitterOutput> pin);
    HRESULT AddOutput(const std::wstring& name, MediaStream stream);
    void RemoveOutputs(); // disconnects them
    void SetDuration(REFERENCE_TIME duration);
    void SetSeekable(bool seekable); // true at first
    // Pins that nobody has connected: no need to make units for them.
    bool IsOutputConnected(int output) const;

    CCritSec m_filterLock;

private:
    friend class CSplitterOutput;
    friend class CSplitterInput;
    struct State;
    std::unique_ptr<State> m_state;
};
