/*
 * Keeps one stream of sound level with one of pictures on their way into a shared container.
 * WritePicture first brings the sound up to the start of the picture, then writes the picture;
 * Finish brings it up to the end of the last one.
 */
#include "ClockedMuxer.h"

#include <algorithm>

namespace Media
{
HRESULT ClockedMuxer::Finish()
{
    // Comes before the muxer's Finish because the sound writes its packets through the muxer.
    HRESULT hr = m_sound ? m_sound->KeepUpWith(m_picturesEnd) : S_OK;
    if (SUCCEEDED(hr))
        hr = m_muxer.Finish();
    return SUCCEEDED(hr) && m_timedPackets ? m_timedPackets->Finish() : hr;
}

void ClockedMuxer::OnStop()
{
    m_muxer.Close();
    m_timedPackets.reset();
    m_sound.reset();
    m_picturesEnd = 0;
}

int ClockedMuxer::FindInput(AVMediaType kind) const
{
    for (int i = 0; i < GetInputCount(); ++i)
    {
        if (IsInputConnected(i) && InputStream(i).parameters->codec_type == kind)
            return i;
    }
    return -1;
}

bool ClockedMuxer::HasRoomFor(int input, AVMediaType kind) const
{
    const int taken = FindInput(kind);
    // An input doesn't stand in its own way, so it may be connected again.
    return taken < 0 || taken == input;
}

void ClockedMuxer::Require(HRESULT hr)
{
    if (FAILED(hr))
        AtlThrow(hr);
}

AVStream& ClockedMuxer::AddPictureStream(const MediaStream& pictures)
{
    Require(m_muxer.AddStream(*pictures.parameters, pictures.timeBase, &m_pictureStream, {}, {}, pictures.frameRate));
    return *m_muxer.Context()->streams[m_pictureStream];
}

AVStream& ClockedMuxer::AddSoundStream(const AVCodecParameters& sound, int frameSize)
{
    // The time base counts single samples.
    Require(m_muxer.AddStream(sound, {1, sound.sample_rate}, &m_soundStream));
    m_sound.emplace(sound, frameSize, [this](PacketPtr packet, AVRational timeBase) {
        return IsStopping() ? S_FALSE : m_muxer.Write(m_soundStream, std::move(packet), timeBase);
    });
    return *m_muxer.Context()->streams[m_soundStream];
}

HRESULT ClockedMuxer::WritePicture(MediaUnit unit)
{
    if (!unit.packet)
        return E_UNEXPECTED;
    // Coded pictures can arrive out of display order, so the latest end isn't always that of the
    // last one.
    m_picturesEnd = std::max(m_picturesEnd, unit.End());
    // The sound that belongs to a picture which stands for long is still to come.
    const HRESULT hr = m_sound ? m_sound->KeepUpWith(unit.Start(), m_muxer.IsFilling()) : S_OK;
    // Anything but S_OK, S_FALSE included, is passed on and the picture isn't written.
    return hr == S_OK ? m_muxer.Write(m_pictureStream, std::move(unit.packet), unit.timeBase) : hr;
}

// Behind the sound comes silence, in step with the pictures.
HRESULT ClockedMuxer::EndStream(int input)
{
    if (input == m_pictureInput)
        return m_muxer.End(m_pictureStream);
    if (m_sound)
        m_sound->End();
    return S_OK;
}
} // namespace Media
