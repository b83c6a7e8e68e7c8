/*
 * Takes pieces of pictures, sound and subtitles and writes them as packets into the streams of one
 * container. Streams are added while the tracks are constructed; then pieces come through Put
 * until End or BreakOff. All tracks share a TrackTarget, which locks the muxer and holds the
 * position reached and the shift of the times. Where the first picture decides that shift, sound
 * waits for it, so that both move alike. Pictures are encoded in a thread of their own, the rest
 * in the caller's. The Make functions at the end choose between copying, encoding anew and
 * rewriting as text by what the container holds.
 */
#include "Tracks.h"

#include "Media/LibraryTypes.h"
#include "Containers.h"
#include "SoundTimes.h"
#include "SubtitleText.h"

#include <algorithm>
#include <chrono>

namespace Media
{
// ----------------------------------------------------------------------------------------------------------- target
HRESULT TrackTarget::AddStream(const AVCodecContext& codec, AVRational timeBase, unsigned code, const TrackTexts& texts,
                               int* stream, AVRational frameRate)
{
    CStreamParameters parameters;
    // The encoder must be open by now, since its parameters are copied as they are at this moment.
    Check(avcodec_parameters_from_context(parameters.Get(), &codec));
    parameters->codec_tag = code;
    // AAC has an order of its own, which it tells itself. MOV would tell that of plain samples.
    if (parameters->codec_id == AV_CODEC_ID_AAC && parameters->ch_layout.nb_channels > 2)
        parameters->ch_layout.order = AV_CHANNEL_ORDER_UNSPEC;
    return AddStream(*parameters, timeBase, texts, stream, frameRate);
}

HRESULT TrackTarget::AddStream(const AVCodecParameters& parameters, AVRational timeBase, const TrackTexts& texts,
                               int* stream, AVRational frameRate)
{
    // Without a muxer the tracks run all the same: *stream stays as it was, and Write just moves
    // the position.
    if (!m_muxer)
        return S_OK;
    const HRESULT hr = m_muxer->AddStream(parameters, timeBase, stream, Utf8FromWide(texts.language),
                                          Utf8FromWide(texts.name), frameRate);
    if (FAILED(hr))
        return hr;
    AVStream** const streams = m_muxer->Context()->streams;
    AVStream** const added = streams + *stream;
    (*added)->sample_aspect_ratio = parameters.sample_aspect_ratio; // which the container tells, too
    const AVMediaType kind = parameters.codec_type;
    // The search stops before the new stream, so first == added means that it is the first of its
    // kind.
    AVStream** const first =
        std::find_if(streams, added, [&](const AVStream* other) { return other->codecpar->codec_type == kind; });
    // The kind is entered just for a marked track, so this is true once for a kind, at its first
    // marked track.
    const bool isFirstMark = texts.isDefault && m_marked.insert(kind).second;
    if (isFirstMark) // until now that was the default
        (*first)->disposition &= ~AV_DISPOSITION_DEFAULT;
    const bool takesAll = FindContainer(m_muxer->Context()->oformat->name).takesAllDefaults;
    // The first picture or sound stream is the default until a marked one comes. With two sounds
    // of which the second is marked, the first gets the flag here and loses it above when the
    // second is added. Subtitles don't become the default by being first.
    if (isFirstMark || (texts.isDefault && takesAll) || (first == added && kind != AVMEDIA_TYPE_SUBTITLE))
        (*added)->disposition |= AV_DISPOSITION_DEFAULT;
    if (kind == AVMEDIA_TYPE_SUBTITLE && texts.isForced)
    {
        (*added)->disposition |= AV_DISPOSITION_FORCED;
        // The text of MP4 has its display flags at the start of its description, apart from the
        // flag of the stream.
        if (AVCodecParameters& text = *(*added)->codecpar; text.codec_id == AV_CODEC_ID_MOV_TEXT && text.extradata)
            text.extradata[0] |= SomeTextsForced | AllTextsForced;
    }
    return S_OK;
}

bool TrackTarget::BeginsAtZero() const
{
    return m_muxer && !(m_muxer->Context()->oformat->flags & AVFMT_TS_NEGATIVE);
}

bool TrackTarget::CountsPictures() const
{
    return m_muxer && FindContainer(m_muxer->Context()->oformat->name).countsPictures;
}

HRESULT TrackTarget::Write(int stream, PacketPtr packet, AVRational timeBase)
{
    // Read now, for the packet is moved away below.
    const REFERENCE_TIME time = ToMediaTime(packet->pts, timeBase);
    if (m_muxer)
    {
        // Tracks write from more than one thread, and the muxer can take one packet at a time.
        const std::lock_guard lock(m_lock);
        const HRESULT hr = m_muxer->Write(stream, std::move(packet), timeBase);
        if (FAILED(hr))
            return hr;
    }
    if (time != NoMediaTime)
    {
        REFERENCE_TIME before = m_position;
        // The position grows with each timed packet, by 1 at least: at 100, a packet of time 50
        // makes it 101. A failed exchange loads the current value into before, and the maximum is
        // formed anew, so that no thread can set it back.
        while (!m_position.compare_exchange_weak(before, std::max(before + 1, time)))
        {
        }
    }
    return S_OK;
}

HRESULT TrackTarget::End(int stream)
{
    const std::lock_guard lock(m_lock);
    return m_muxer ? m_muxer->End(stream) : S_OK;
}

namespace
{
// -------------------------------------------------------------------------------------------------------- pictures
constexpr size_t WaitingPictures = 1;
constexpr std::chrono::seconds PatienceAtBreak{2};

// The input's thread changes the pictures, one more encodes them.
class PictureTrack : public Track
{
public:
    PictureTrack(TrackTarget& target, const PicturePlan& plan, AVRational sourceRate)
        : m_target(target), m_chain(plan.steps, sourceRate, plan.result)
    {
        HRESULT hr = m_encoder.Open(plan.encoder, plan.result);
        if (FAILED(hr) && !plan.encoder.library.empty()) // the device isn't there, or can't do this picture
        {
            // The second try is without the chosen library and otherwise the same; its result is
            // the one that counts.
            PictureEncoderSettings usual = plan.encoder;
            usual.library.clear();
            hr = m_encoder.Open(usual, plan.result);
        }
        if (SUCCEEDED(hr))
            hr = target.AddStream(m_encoder.Codec(), m_encoder.TimeBase(), plan.code, {}, &m_stream,
                                  plan.result.GetEncodedRate());
        if (FAILED(hr))
            AtlThrow(hr);
        // NoMediaTime stands for a shift that isn't known yet. The first picture with a time sets
        // it in PassOn, and sound tracks wait until then.
        if (plan.encoder.hasFixedRate || plan.isRange)
            target.SetShift(NoMediaTime);
        m_queue.SetState(State_Running);
        // Comes last: the thread finds all members ready, and nothing after it can throw, which
        // would destroy a running std::thread and end the program.
        m_thread = std::thread([this] { ThreadMain(); });
    }
    ~PictureTrack() override { Stop(); }

    HRESULT Put(MediaUnit unit) override
    {
        const HRESULT hr = m_chain.Put(unit.frame.get(), unit.timeBase);
        return SUCCEEDED(hr) ? PassOn() : hr;
    }
    HRESULT End() override
    {
        // A null frame makes the chain give out what it has held back.
        HRESULT hr = m_chain.Put(nullptr, MediaTimeBase);
        if (SUCCEEDED(hr))
            hr = PassOn();
        // No picture had a time, so nobody else would set the shift, and the waiting sound would
        // go on waiting.
        if (m_target.Shift() == NoMediaTime)
            m_target.SetShift(0);
        // Stands behind the last picture in the queue, so the thread encodes all of them before it
        // empties the encoder.
        m_queue.Push({.kind = FlowItem::End});
        if (m_thread.joinable())
            m_thread.join();
        // m_result is final after the join. The stream is ended just where neither the chain nor
        // the thread has failed.
        return FAILED(hr) ? hr : FAILED(m_result) ? m_result.load() : m_target.End(m_stream);
    }
    void BreakOff() override
    {
        // Set before the queue stops, because the thread looks at it as soon as Pop fails.
        m_isRestWanted = true;
        Stop();
    }

private:
    HRESULT PassOn()
    {
        FramePtr picture;
        HRESULT hr = S_OK;
        while (!m_target.IsStopping() && (hr = m_chain.Take(&picture)) == S_OK)
        {
            const AVRational timeBase = m_chain.TimeBase(), one = m_encoder.TimeBase();
            const REFERENCE_TIME time = ToMediaTime(picture->pts, timeBase);
            // The shift moves the first picture to a whole unit of the encoder, not below 0. With
            // units of 1/25 s and a first picture at 500000 (0.05 s), that is unit 1 or 400000, so
            // the shift is -100000. The sound gets the same, or it would be off by that.
            if (m_target.Shift() == NoMediaTime && time != NoMediaTime)
                m_target.SetShift(ToMediaTime(std::max<int64_t>(0, FromMediaTime(time, one)), one) - time);
            // Pictures without a time keep it that way; adding to the special value would make a
            // wrong time of it.
            if (picture->pts != AV_NOPTS_VALUE)
                picture->pts += FromMediaTime(m_target.Shift(), timeBase);
            m_queue.Push({.unit = MediaUnit(std::move(picture), timeBase)});
        }
        // An error of the encoder's thread reaches the input's thread here, with the next piece
        // that it puts.
        return FAILED(hr) ? hr : m_result.load();
    }
    void Stop()
    {
        // Must come before the join, for the thread may be waiting in Pop.
        m_queue.SetState(State_Stopped);
        if (m_thread.joinable())
            m_thread.join();
    }

    void ThreadMain()
    {
        SetThreadName("picture encoder");
        const HRESULT hr = Guarded([this] { return EncodeAll(); });
        m_encoder.Close();
        // Set before the queue is emptied, so that the input's thread finds the error when it goes
        // on.
        m_result = FAILED(hr) ? hr : S_OK;
        m_queue.DropData(); // nobody waits for this thread any more
    }
    HRESULT EncodeAll()
    {
        HRESULT hr = S_OK;
        bool hasEnded = false;
        // Pop fails when the queue is stopped, and the loop ends without hasEnded. Setting item to
        // {} frees the picture before the wait for the next one.
        for (FlowItem item; SUCCEEDED(hr) && !hasEnded && m_queue.Pop(&item); item = {})
        {
            hasEnded = item.kind == FlowItem::End;
            // The item for the end has no frame, and the null pointer makes the encoder give out
            // its last packets.
            hr = m_encoder.Put(item.unit.frame.get(), item.unit.timeBase);
            if (SUCCEEDED(hr))
                hr = WriteReady(std::chrono::steady_clock::time_point::max());
        }
        // Encoders hold back seconds of pictures, which may take long.
        if (SUCCEEDED(hr) && !hasEnded && m_isRestWanted && SUCCEEDED(m_encoder.Put(nullptr, MediaTimeBase)))
            hr = WriteReady(std::chrono::steady_clock::now() + PatienceAtBreak);
        return hr;
    }
    HRESULT WriteReady(std::chrono::steady_clock::time_point deadline)
    {
        HRESULT hr = S_OK;
        PacketPtr packet;
        // Anything but S_OK from Take ends the loop; a success code among these means that nothing
        // is ready and is no failure for EncodeAll. The deadline is looked at between packets, so
        // one slow call isn't cut short.
        while (hr == S_OK && std::chrono::steady_clock::now() < deadline && (hr = m_encoder.Take(&packet)) == S_OK)
            hr = m_target.Write(m_stream, std::move(packet), m_encoder.TimeBase());
        return hr;
    }

    TrackTarget& m_target;
    PictureChain m_chain;
    PictureEncoder m_encoder; // the thread's, once it runs
    int m_stream = 0;
    CFlowQueue m_queue{WaitingPictures};
    std::thread m_thread;
    // Written by the encoder's thread and read by the input's while both run.
    std::atomic<HRESULT> m_result{S_OK};
    std::atomic<bool> m_isRestWanted{false}; // though it was broken off
};

// ----------------------------------------------------------------------------------------------------------- sound
// So many pieces wait for the first picture, where they must.
constexpr size_t MostWaiting = 4000;

// Makes one unbroken row of samples out of pieces whose times may overlap, jump or be missing.
// Pieces get their times from m_times and wait in m_waiting until the shift is known. PutInStep
// then compares each with m_next, the time at which the next sample is due, and cuts it, puts
// silence before it or leaves a gap. PutFrame numbers the samples and encodes them.
class SoundTrack : public Track
{
public:
    SoundTrack(TrackTarget& target, const SoundPlan& plan, const TrackTexts& texts)
        : m_target(target), m_longestSilence(plan.longestSilence)
    {
        HRESULT hr = m_encoder.Open(plan.encoder, plan.format, plan.encoder.bits);
        if (SUCCEEDED(hr))
            hr = target.AddStream(m_encoder.Codec(), m_encoder.TimeBase(), 0, texts, &m_stream);
        if (FAILED(hr))
            AtlThrow(hr);
        // The samples that the encoder puts in front, as a time: 1024 of them at 48000 Hz are
        // 213333 units of 100 ns.
        if (target.BeginsAtZero() && !m_encoder.HasMargins())
            m_encoderDelay = ToMediaTime(m_encoder.Codec().initial_padding, {1, m_encoder.Codec().sample_rate});
    }

    HRESULT Put(MediaUnit unit) override
    {
        m_times.Put(std::move(unit));
        TakeTimed();
        // Waiting has a limit, or a file whose first picture comes very late would fill the
        // memory. At the limit the sound begins unshifted.
        if (m_target.Shift() == NoMediaTime && m_waiting.size() < MostWaiting)
            return S_OK;
        return PutWaiting();
    }
    // While the shift is unknown the sound can't be finished. It stays in m_waiting, and Complete
    // has to be called once the pictures have ended.
    HRESULT End() override { return m_target.Shift() == NoMediaTime ? S_OK : Complete(); }
    HRESULT Complete() override
    {
        // End may have completed the track already, so a second call does nothing.
        if (std::exchange(m_isComplete, true))
            return S_OK;
        // The last pieces come out of m_times just after its end is told, so they are taken once
        // more before the encoder is emptied.
        m_times.End();
        TakeTimed();
        HRESULT hr = PutWaiting();
        if (SUCCEEDED(hr))
            hr = m_encoder.Put(nullptr, MediaTimeBase);
        if (SUCCEEDED(hr))
            hr = WriteReady();
        return SUCCEEDED(hr) ? m_target.End(m_stream) : hr;
    }
    void BreakOff() override { Complete(); }

private:
    void TakeTimed()
    {
        for (MediaUnit unit; m_times.Take(&unit);)
            m_waiting.push_back(std::move(unit));
    }
    HRESULT PutWaiting()
    {
        // num is 0 until PutFrame has had its first frame. From then on the shift stays, for a
        // change in the middle would tear the sound.
        if (!m_samples.num) // once it has begun it goes on as it is
            m_shift = m_target.Shift() == NoMediaTime ? 0 : m_target.Shift();
        HRESULT hr = S_OK;
        for (; SUCCEEDED(hr) && !m_waiting.empty(); m_waiting.pop_front())
            hr = PutInStep(m_waiting.front());
        return hr;
    }
    HRESULT PutInStep(const MediaUnit& unit)
    {
        AVFrame& frame = *unit.frame;
        // A piece without a time follows the one before it.
        REFERENCE_TIME start = unit.Start() == NoMediaTime ? m_next : unit.Start() + m_shift;
        const bool isFirst = !m_samples.num;
        if (isFirst)
        {
            // The encoder's delay may take the place of the first sound if that lies before the
            // delay and is silent, or if the container counts pictures.
            const bool hasDelay =
                start < m_encoderDelay && (m_target.CountsPictures() || IsSilent(frame, m_encoderDelay - start));
            const REFERENCE_TIME begin = hasDelay ? m_encoderDelay : 0;
            // Cuts off what lies before the beginning. With a delay of 213333 and a silent piece
            // from 0 at 48000 Hz, 1024 samples go and the piece starts at 213333, so that the
            // encoder's own samples begin at 0. Without a delay this removes what lies before 0.
            if (start < begin)
            {
                if (!SkipStart(frame, begin - start))
                {
                    // The whole piece is gone. The time moves on for a following piece that has
                    // none, and that one still counts as the first.
                    m_next = start + ToMediaTime(frame.nb_samples, {1, frame.sample_rate});
                    return S_OK;
                }
                start = begin;
            }
            const bool isSoon = start <= std::max(LargestSlip, m_encoderDelay);
            // A sound that starts a little late begins at its own time. One that starts later, or
            // in a container that counts pictures, is due from the delay on, and the steps below
            // fill the time up to it.
            m_next = isSoon && !m_target.CountsPictures() ? start : m_encoderDelay;
        }
        // Small deviations are let through, as cutting a few samples at each would be heard.
        // Beyond LargestSlip the part that has been there before is cut, and a piece with nothing
        // new is dropped.
        if (start < m_next - LargestSlip && !SkipStart(frame, m_next - start)) // the same once more
            return S_OK;
        // Before the first piece even a short hole is filled, because no sample is there yet that
        // it could join.
        if (start > m_next + (isFirst ? 0 : LargestSlip))
        {
            const HRESULT hr = start - m_next > m_longestSilence ? LeaveGap(frame, start) : PutSilence(frame, start);
            if (FAILED(hr))
                return hr;
        }
        return PutFrame(frame);
    }
    // False: nothing is left.
    static bool SkipStart(AVFrame& frame, REFERENCE_TIME time)
    {
        // From units of 100 ns to samples: 500000 at 48000 Hz are 2400. Callers pass times above
        // 0.
        const int64_t samples = av_rescale(time, frame.sample_rate, MediaTimeBase.den);
        if (samples >= frame.nb_samples)
            return false;
        const auto format = static_cast<AVSampleFormat>(frame.format);
        const int channels = frame.ch_layout.nb_channels;
        const bool isPlanar = av_sample_fmt_is_planar(format);
        // Planar sound has one plane for each channel; otherwise all channels share the first, and
        // a step covers all of them.
        const int64_t bytes = samples * av_get_bytes_per_sample(format) * (isPlanar ? 1 : channels);
        for (int plane = 0; plane < (isPlanar ? channels : 1); ++plane)
        {
            // Moves the pointers, not the samples. The frame's buffers are held apart from these,
            // so freeing isn't affected. With more channels than data has room for, extended_data
            // is a separate array and both must agree.
            frame.extended_data[plane] += bytes;
            if (plane < AV_NUM_DATA_POINTERS)
                frame.data[plane] = frame.extended_data[plane];
        }
        frame.nb_samples -= static_cast<int>(samples);
        return true;
    }

    // Its first part, or all of it where it is shorter: nobody hears what is below -60 dB.
    static bool IsSilent(const AVFrame& frame, REFERENCE_TIME time)
    {
        const auto format = static_cast<AVSampleFormat>(frame.format);
        const bool isPlanar = av_sample_fmt_is_planar(format);
        const int channels = frame.ch_layout.nb_channels;
        // One more sample, in case the time was rounded down.
        const int64_t samples =
            std::min<int64_t>(frame.nb_samples, av_rescale(time, frame.sample_rate, MediaTimeBase.den) + 1);
        // The first argument serves just for its type, the second is the loudest value that still
        // passes.
        const auto isQuiet = [&](auto zero, auto limit) {
            for (int plane = 0; plane < (isPlanar ? channels : 1); ++plane)
            {
                const auto* const values = reinterpret_cast<const decltype(zero)*>(frame.extended_data[plane]);
                if (!std::all_of(values, values + samples * (isPlanar ? 1 : channels),
                                 [&](auto value) { return value >= -limit && value <= limit; }))
                    return false;
            }
            return true;
        };
        // Planar and packed samples have the same values, so one case serves both.
        switch (av_get_packed_sample_fmt(format))
        {
        case AV_SAMPLE_FMT_S16:
            // 32 of 32768 is 1/1024, about -60 dB; 2^21 of 2^31 below is the same part.
            return isQuiet(int16_t{}, 1 << 5);
        case AV_SAMPLE_FMT_S32:
            return isQuiet(int32_t{}, 1 << 21);
        case AV_SAMPLE_FMT_FLT:
            return isQuiet(float{}, 0.001f);
        default:
            // Samples of another format count as heard, so nothing of them is cut as silence.
            return false;
        }
    }

    // Not every player minds a gap in the times.
    HRESULT PutSilence(const AVFrame& next, REFERENCE_TIME until)
    {
        HRESULT hr = S_OK;
        // Goes in pieces of a second at most: 2.5 s at 48000 Hz become 48000, 48000 and 24000
        // samples. That keeps the memory small and lets a stop come through in between. PutFrame
        // moves m_next along.
        for (int64_t left = av_rescale(until - m_next, next.sample_rate, 10'000'000);
             left > 0 && SUCCEEDED(hr) && !m_target.IsStopping();)
        {
            const FramePtr silence =
                NewSilence(static_cast<AVSampleFormat>(next.format), next.sample_rate, next.ch_layout,
                           static_cast<int>(std::min<int64_t>(left, next.sample_rate)));
            left -= silence->nb_samples;
            hr = PutFrame(*silence);
        }
        return hr;
    }
    // With silence at its edges, for encoders mix what lies on both sides.
    HRESULT LeaveGap(const AVFrame& next, REFERENCE_TIME until)
    {
        constexpr REFERENCE_TIME Edge = 5'000'000;
        // For sound that ends at 10 s and goes on at 60 s, silence lies from 10 to 10.5 s and from
        // 59.5 to 60 s, and nothing between them. At the very start no sound lies before the gap,
        // so the first part is left out.
        const HRESULT hr = m_samples.num ? PutSilence(next, m_next + Edge) : S_OK;
        m_next = until - Edge;
        // The count has to jump with the time, for PutFrame derives it anew just for the first
        // frame or another rate. Before the first frame this value is replaced there.
        m_count = FromMediaTime(m_next, {1, m_samples.den});
        return FAILED(hr) ? hr : PutSilence(next, until);
    }
    HRESULT PutFrame(AVFrame& frame)
    {
        // From here on samples are counted.
        if (!m_samples.num || m_samples.den != frame.sample_rate)
        {
            // With another rate the count goes on from the same time in the new unit.
            m_samples = {1, frame.sample_rate};
            m_count = FromMediaTime(m_next, m_samples);
        }
        frame.pts = m_count;
        m_count += frame.nb_samples;
        // Derived from the count, not added up: 1024 samples at 48000 Hz are 213333 and a third,
        // and the lost thirds would add up over a long file.
        m_next = ToMediaTime(m_count, m_samples);
        const HRESULT hr = m_encoder.Put(&frame, m_samples);
        return SUCCEEDED(hr) ? WriteReady() : hr;
    }
    HRESULT WriteReady()
    {
        HRESULT hr = S_OK;
        PacketPtr packet;
        // Ends as soon as the encoder has nothing ready, which is no failure.
        while (SUCCEEDED(hr) && m_encoder.Take(&packet) == S_OK)
            hr = m_target.Write(m_stream, std::move(packet), m_encoder.TimeBase());
        return hr;
    }

    TrackTarget& m_target;
    const REFERENCE_TIME m_longestSilence;
    SoundEncoder m_encoder;
    int m_stream = 0;
    bool m_isComplete = false;
    SoundTimes m_times;
    std::deque<MediaUnit> m_waiting;
    REFERENCE_TIME m_shift = 0; // of the pictures, and so of the sound
    REFERENCE_TIME m_next = 0;  // when the next sample is due
    // Encoders put something in front of the first sample. Where the file can't begin before 0 all streams would be
    // late by that, so it takes the place of silence. Where pictures can't be late by a part of their length, it always
    // does: nobody misses so short a sound.
    REFERENCE_TIME m_encoderDelay = 0;
    // The unit in which samples are counted. A num of 0 says that no frame has been encoded yet.
    AVRational m_samples{0, 1};
    // The number of the next sample, in units of m_samples; it must agree with m_next.
    int64_t m_count = 0;
};

// Coded sound that the container has no place for becomes sound that it holds.
class DecodingTrack : public Track
{
public:
    DecodingTrack(const MediaStream& stream, TrackPtr sound) : m_sound(std::move(sound))
    {
        const AVCodec* const codec = avcodec_find_decoder(stream.parameters->codec_id);
        Check(codec ? 0 : AVERROR_DECODER_NOT_FOUND);
        m_decoder = NewCodec(codec);
        Check(avcodec_parameters_to_context(m_decoder.get(), stream.parameters.Get()));
        Check(OpenCodec(m_decoder.get(), codec));
    }
    HRESULT Put(MediaUnit unit) override { return Decode(unit.packet.get(), unit.timeBase); }
    HRESULT End() override
    {
        // The decoder may hold back frames; the null packet brings them out before the sound track
        // ends.
        const HRESULT hr = Decode(nullptr, MediaTimeBase);
        return SUCCEEDED(hr) ? m_sound->End() : hr;
    }
    // Must be passed on, since End of the sound track may have left its pieces waiting for the
    // shift.
    HRESULT Complete() override { return m_sound->Complete(); }
    void BreakOff() override { m_sound->BreakOff(); }

private:
    HRESULT Decode(const AVPacket* packet, AVRational timeBase)
    {
        avcodec_send_packet(m_decoder.get(), packet); // damaged pieces are left out
        HRESULT hr = S_OK;
        // The frame is moved away with each piece, so a new one is needed. The loop ends when the
        // decoder wants more data or is at its end.
        for (FramePtr frame = NewFrame(); SUCCEEDED(hr) && avcodec_receive_frame(m_decoder.get(), frame.get()) >= 0;
             frame = NewFrame())
            hr = m_sound->Put(MediaUnit(std::move(frame), timeBase));
        return hr;
    }

    CodecPtr m_decoder;
    const TrackPtr m_sound;
};

// ------------------------------------------------------------------------------------------------------------- copy
class CopyTrack : public Track
{
public:
    CopyTrack(TrackTarget& target, const MediaStream& stream, const TrackTexts& texts) : m_target(target)
    {
        CStreamParameters parameters = stream.parameters;
        // The tag belongs to the container that the stream comes from. With 0 the new one chooses
        // its own.
        parameters->codec_tag = 0;
        if (parameters->codec_id == AV_CODEC_ID_DVD_SUBTITLE)
            m_pictures = std::make_unique<SubtitleText>(*parameters, stream.timeBase);
        const HRESULT hr = target.AddStream(*parameters, stream.timeBase, texts, &m_stream);
        if (FAILED(hr))
            AtlThrow(hr);
    }
    HRESULT Put(MediaUnit unit) override
    {
        if (!unit.packet)
            return E_UNEXPECTED;
        if (unit.packet->size < (m_pictures ? 4 : 1)) // only shows that a subtitle stream is alive
            return S_OK;
        // Comes before writing, because the duration of a written packet can't be changed any
        // more.
        if (m_pictures)
            m_pictures->TellEnd(*unit.packet, unit.timeBase);
        return m_target.Write(m_stream, std::move(unit.packet), unit.timeBase);
    }
    HRESULT End() override { return m_target.End(m_stream); }

private:
    TrackTarget& m_target;
    int m_stream = 0;
    std::unique_ptr<SubtitleText> m_pictures; // for subtitles of DVDs
};

// -------------------------------------------------------------------------------------------------------- subtitles
// In MP4 and its family a text ends where the next one begins. There it becomes pieces, each with all the lines that
// show then, so that the latest ones wait until it is known what comes next.
class TextTrack : public Track
{
public:
    TextTrack(TrackTarget& target, const MediaStream& stream, AVCodecID codec, const TrackTexts& texts)
        : m_target(target), m_text(*stream.parameters, stream.timeBase, codec),
          m_isInPieces(codec == AV_CODEC_ID_MOV_TEXT)
    {
        // The library ends a text too early where another track counts finer.
        const AVRational timeBase = m_isInPieces ? AVRational{1, 100'000} : Milliseconds;
        const HRESULT hr = target.AddStream(m_text.Target(), timeBase, 0, texts, &m_stream);
        if (FAILED(hr))
            AtlThrow(hr);
    }

    HRESULT Put(MediaUnit unit) override
    {
        Subtitle subtitle;
        // A piece that can't be decoded is left out and doesn't end the track.
        if (!unit.packet || unit.packet->size <= 0 || !m_text.Decode(*unit.packet, subtitle))
            return S_OK;
        std::vector<std::string> lines = m_text.GetLines(subtitle);
        int64_t start = FromMediaTime(unit.Start(), Milliseconds), end = FromMediaTime(unit.End(), Milliseconds);
        if (start == AV_NOPTS_VALUE || lines.empty())
            return S_OK;
        // Without a usable end the one in the subtitle counts, in milliseconds from its start, or
        // else 3000: a start of 5000 then ends at 8000.
        if (end <= start)
            end = start + (subtitle.end_display_time ? subtitle.end_display_time : SubtitleText::UsualTime);
        start = std::max<int64_t>(0, start);
        // Where texts may overlap, each is written at once with its own times.
        if (!m_isInPieces)
            return Write(start, end, m_text.Encode(lines));
        // First completes the time before this text, while m_shown doesn't hold it yet. For A from
        // 0 to 4000 and B from 2000 to 6000, B's arrival writes A from 0 to 2000; End then writes
        // both up to 4000 and B alone up to 6000.
        const HRESULT hr = WritePieces(start);
        m_shown.push_back({end, std::move(lines)});
        if (m_shown.size() > MostShown)
            m_shown.erase(m_shown.begin());
        return hr;
    }
    // No further text comes, so each one that is left runs to its own end.
    HRESULT End() override { return WritePieces(INT64_MAX); }
    void BreakOff() override { End(); }

private:
    static constexpr AVRational Milliseconds{1, 1000};
    static constexpr int64_t LongestPiece = 3'600'000; // the library counts no further from one to the next
    static constexpr size_t MostShown = 50;            // at a time; no screen has room for more

    HRESULT WritePieces(int64_t until)
    {
        HRESULT hr = S_OK;
        while (SUCCEEDED(hr) && m_written < until && !m_shown.empty())
        {
            std::vector<std::string> lines;
            int64_t end = until;
            for (const Shown& shown : m_shown)
            {
                lines.insert(lines.end(), shown.lines.begin(), shown.lines.end());
                // A piece lasts until the first of its texts ends or the next one begins, for then
                // the lines on the screen change.
                end = std::min(end, shown.end);
            }
            // A text that came late may have ended before m_written; it gets no piece and is
            // erased below.
            if (end > m_written)
                hr = Write(m_written, end, m_text.Encode(lines));
            m_written = std::max(m_written, end);
            // Keeps the loop going forward: a round either reaches until or erases at least the
            // text that ended first.
            std::erase_if(m_shown, [&](const Shown& shown) { return shown.end <= m_written; });
        }
        // Two zero bytes are a text of length 0, which shows nothing. A pause of 9,000,000 ms gets
        // two such pieces of an hour, and the remaining 1,800,000 are short enough to be left.
        // INT64_MAX means that nothing follows and no pause is to be filled.
        for (; SUCCEEDED(hr) && until < INT64_MAX && until - m_written > LongestPiece; m_written += LongestPiece)
            hr = Write(m_written, m_written + LongestPiece, std::string(2, '\0'));
        // Also skips a short pause, so that the next piece begins with its own text and not at the
        // end of the last one.
        if (until < INT64_MAX)
            m_written = std::max(m_written, until);
        return hr;
    }
    HRESULT Write(int64_t start, int64_t end, const std::string& text)
    {
        // Encode gives an empty text where nothing could be written; no packet is made of it.
        if (text.empty())
            return S_OK;
        PacketPtr packet = NewPacket();
        Check(av_new_packet(packet.get(), static_cast<int>(text.size())));
        memcpy(packet->data, text.data(), text.size());
        packet->pts = packet->dts = start;
        packet->duration = end - start;
        packet->flags |= AV_PKT_FLAG_KEY;
        return m_target.Write(m_stream, std::move(packet), Milliseconds);
    }

    TrackTarget& m_target;
    SubtitleText m_text;
    int m_stream = 0;
    const bool m_isInPieces;
    struct Shown
    {
        int64_t end;
        std::vector<std::string> lines;
    };
    std::vector<Shown> m_shown; // from m_written on
    int64_t m_written = 0;      // up to there the track is complete
};
} // namespace

TrackPtr MakePictureTrack(TrackTarget& target, const PicturePlan& plan, AVRational sourceRate)
{
    return std::make_unique<PictureTrack>(target, plan, sourceRate);
}
TrackPtr MakeSoundTrack(TrackTarget& target, const SoundPlan& plan, const TrackTexts& texts)
{
    return std::make_unique<SoundTrack>(target, plan, texts);
}

static bool Holds(const char* container, AVCodecID codec)
{
    const AVOutputFormat* const format = av_guess_format(container, nullptr, nullptr);
    // 1 is a definite yes. The query answers 0 for no and a negative number where it doesn't know,
    // and both count as not held.
    return format && avformat_query_codec(format, codec, FF_COMPLIANCE_NORMAL) == 1;
}
TrackPtr MakeCodedSoundTrack(TrackTarget& target, const MediaStream& stream, const char* container,
                             const SoundPlan& plan, const TrackTexts& texts)
{
    const AVCodecID codec = stream.parameters->codec_id;
    // A codec that the table names as rare for this container is encoded anew, though the
    // container could hold it.
    if (Holds(container, codec) && codec != FindContainer(container).rareSound)
        return std::make_unique<CopyTrack>(target, stream, texts);
    return std::make_unique<DecodingTrack>(stream, MakeSoundTrack(target, plan, texts));
}
TrackPtr MakeSubtitleTrack(TrackTarget& target, const MediaStream& stream, const char* container,
                           const TrackTexts& texts)
{
    const AVCodecID codec = stream.parameters->codec_id;
    const AVCodecDescriptor* const kind = avcodec_descriptor_get(codec);
    const auto holds = [&](AVCodecID held) { return Holds(container, held); };
    if (!kind)
        return nullptr;
    // Pictures aren't turned into text, so without a place for them there is no track and the
    // result is null.
    if (!(kind->props & AV_CODEC_PROP_TEXT_SUB))
        return holds(codec) ? std::make_unique<CopyTrack>(target, stream, texts) : nullptr;
    if (codec == AV_CODEC_ID_ASS && holds(codec)) // with all its styles
        return std::make_unique<CopyTrack>(target, stream, texts);
    // The order is the preference: a container that holds both gets SubRip. Here, too, the caller
    // gets null if neither fits.
    for (const AVCodecID text : {AV_CODEC_ID_SUBRIP, AV_CODEC_ID_MOV_TEXT})
    {
        if (holds(text))
            return std::make_unique<TextTrack>(target, stream, text, texts);
    }
    return nullptr;
}
} // namespace Media
