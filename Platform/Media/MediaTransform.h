// The base of filters with inputs and an output.
#pragma once

#include "Media/MediaFilter.h"

class CMediaOutput;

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
