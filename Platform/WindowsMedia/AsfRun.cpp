/*
 * Runs one encoding into an ASF file, or without a file if there are no sinks. Tracks feed the
 * muxer through m_target, the muxer writes into AsfPieces, and that feeds the sinks. The file is
 * opened before the tracks are made, and the packet size is set after them because it depends on
 * their streams. Finish follows the same way, from sound to sinks, and stops at the first failure.
 */
#include "AsfRun.h"

#include <algorithm>
#include <span>

namespace WindowsMedia
{
AsfRun::AsfRun(const Plan& plan, std::optional<Sinks> sinks, std::atomic<REFERENCE_TIME>& position,
               std::function<bool()> isStopping)
    : m_target(sinks ? &m_muxer : nullptr, position, std::move(isStopping))
{
    if (sinks)
        OpenFile(std::move(*sinks), plan.hasIndex);
    // Streams are numbered as they are added.
    if (plan.sound && plan.isSoundFirst)
        m_sound = MakeSoundTrack(m_target, *plan.sound, {});
    if (plan.picture)
        m_picture = MakePictureTrack(m_target, *plan.picture, plan.sourceRate);
    if (plan.sound && !plan.isSoundFirst)
        m_sound = MakeSoundTrack(m_target, *plan.sound, {});
    // The optional still counts as filled after its content was moved away.
    if (sinks)
        FitPacketsToSound();
}

void AsfRun::OpenFile(Sinks sinks, bool hasIndex)
{
    m_sinks = std::make_unique<SinkFeeder>(std::move(sinks));
    auto pieces = std::make_unique<AsfPieces>(*m_sinks, hasIndex);
    // The io object takes ownership, but Finish needs the pieces again.
    m_pieces = pieces.get();
    m_io = OpenIo(std::move(pieces), true, hasIndex);
    const HRESULT hr = m_muxer.Create("asf", m_io.get(), hasIndex);
    if (FAILED(hr))
        AtlThrow(hr);
}

// A frame of sound is never parted between packets: whatever room it leaves in one is lost.
void AsfRun::FitPacketsToSound()
{
    constexpr int UsualSize = 3200, FewestFrames = 8, FrameHeadSize = 17, PacketHeadSize = 40;
    const AVFormatContext& file = *m_muxer.Context();
    for (const AVStream* const stream : std::span(file.streams, file.nb_streams))
    {
        if (stream->codecpar->codec_type != AVMEDIA_TYPE_AUDIO)
            continue;
        const int frameSize = stream->codecpar->block_align + FrameHeadSize;
        // With a block of 400 bytes a frame takes 417; only 7 fit into 3200, so 8 are taken: 8 *
        // 417 + 40 = 3376.
        m_muxer.SetOption("packet_size", std::max(FewestFrames, UsualSize / frameSize) * frameSize + PacketHeadSize);
    }
}

HRESULT AsfRun::Finish()
{
    HRESULT hr = m_sound ? m_sound->Complete() : S_OK;
    if (FAILED(hr) || !m_sinks)
        return hr;
    hr = m_muxer.Finish();
    if (SUCCEEDED(hr))
        hr = m_pieces->Finish();
    return FAILED(hr) ? hr : m_sinks->Finish();
}

HRESULT AsfRun::Explain(HRESULT hr) const
{
    // A failure of the sinks comes before the given one, which may only follow from it.
    const HRESULT written = m_sinks ? m_sinks->Result() : S_OK;
    return FAILED(written) ? written : hr;
}

void AsfRun::Fail(HRESULT error)
{
    if (m_sinks)
        m_sinks->Fail(error);
}

void AsfRun::BreakOff()
{
    if (m_sinks)
        m_sinks->BreakOff();
}
} // namespace WindowsMedia
