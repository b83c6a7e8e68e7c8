/*
 * Pulls pictures through the chain and the encoder: Put feeds the chain and passes each picture
 * that comes out to OnPicture, and Encode does the same with the encoder and OnPacket. A null
 * frame marks the end, so OnInputEnd empties the chain first and only then lets OnPicturesEnd
 * finish the encoder.
 */
#include "PictureEncoderFilter.h"

namespace Media
{
HRESULT PictureEncoderFilter::CheckInput(int, const CMediaType& type)
{
    return HasPictures(type) ? S_OK : S_FALSE;
}

HRESULT PictureEncoderFilter::OnInputEnd(int)
{
    const HRESULT hr = Put(nullptr, MediaTimeBase);
    return hr == S_OK ? OnPicturesEnd() : hr;
}

void PictureEncoderFilter::OnStop()
{
    m_chain.reset();
    m_encoder.Close();
}

HRESULT PictureEncoderFilter::Put(const AVFrame* frame, AVRational timeBase)
{
    HRESULT hr = m_chain->Put(frame, timeBase);
    FramePtr picture;
    HRESULT taken = S_OK;
    while (hr == S_OK && (taken = m_chain->Take(&picture)) == S_OK)
        hr = IsStopping() ? S_FALSE : OnPicture(std::move(picture), m_chain->TimeBase());
    // Take also ends the loop when it merely has nothing more to give, so only its failures are
    // passed on; otherwise the result of the last step stands.
    return FAILED(taken) ? taken : hr;
}

HRESULT PictureEncoderFilter::Encode(const AVFrame* picture, AVRational timeBase)
{
    HRESULT hr = m_encoder.Put(picture, timeBase);
    PacketPtr packet;
    HRESULT taken = S_OK;
    while (hr == S_OK && (taken = m_encoder.Take(&packet)) == S_OK)
        hr = OnPacket(std::move(packet));
    return FAILED(taken) ? taken : hr;
}
} // namespace Media
