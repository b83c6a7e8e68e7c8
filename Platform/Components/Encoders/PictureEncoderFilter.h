// A filter that sends pictures through a chain into an encoder, on a thread of its own.
#pragma once

#include "Media/MediaTransform.h"
#include "Media/PictureEncoder.h"

namespace Media
{
// A filter on top makes the chain in OnStart, and opens the encoder before the first picture is encoded.
class PictureEncoderFilter : public CMediaTransform
{
public:
    PictureEncoderFilter(const wchar_t* name, IUnknown* outer, REFCLSID clsid)
        : CMediaTransform(name, outer, clsid, {.queue = 4, .needsData = true})
    {
    }

protected:
    // What comes out of the chain, and out of the encoder. Anything but S_OK ends the work.
    virtual HRESULT OnPicture(FramePtr picture, AVRational timeBase) { return Encode(picture.get(), timeBase); }
    virtual HRESULT OnPicturesEnd() { return Encode(nullptr, MediaTimeBase); }
    virtual HRESULT OnPacket(PacketPtr packet) { return Deliver(std::move(packet), m_encoder.TimeBase()); }
    HRESULT Encode(const AVFrame* picture, AVRational timeBase); // null: the end

    HRESULT CheckInput(int input, const CMediaType& type) override;
    HRESULT Process(int input, MediaUnit unit) override { return Put(unit.frame.get(), unit.timeBase); }
    HRESULT OnInputEnd(int input) override;
    void OnStop() override;

    std::unique_ptr<PictureChain> m_chain;
    PictureEncoder m_encoder;

private:
    HRESULT Put(const AVFrame* frame, AVRational timeBase);
};
} // namespace Media
