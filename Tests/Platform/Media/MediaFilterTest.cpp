/*
 * Checks how units of the library pass as DirectShow samples, how streams become media types, and
 * how transforms work in a graph. The first tests go there and back: frames and packets to
 * samples, parameters to types, comparing the bytes and fields at both ends. The others chain a
 * fake source with small filters defined here, which change their type while connected, or pack
 * units into bytes that a writer takes as a stream or as samples. Where data has to flow, they run
 * the graph, wait for its completion and then compare what arrived.
 */
#include "Platform/DirectShow/Fakes.h"

extern "C"
{
#include <libavutil/imgutils.h>
}

// --------------------------------------------------------------------------------------------------- samples and types
namespace
{
FramePtr MakeSound(AVSampleFormat format, std::initializer_list<double> values) // two channels, the second negated
{
    FramePtr frame(av_frame_alloc());
    frame->format = format;
    frame->nb_samples = static_cast<int>(values.size());
    frame->sample_rate = 8000;
    av_channel_layout_default(&frame->ch_layout, 2);
    av_frame_get_buffer(frame.get(), 0);
    int i = 0;
    for (double value : values)
    {
        for (int channel = 0; channel < 2; ++channel)
        {
            const double v = channel ? -value : value;
            // Planar float has a plane for each channel, whereas the other format keeps both
            // channels alternating in the first plane.
            if (format == AV_SAMPLE_FMT_FLTP)
                reinterpret_cast<float*>(frame->data[channel])[i] = static_cast<float>(v);
            else
                reinterpret_cast<int32_t*>(frame->data[0])[2 * i + channel] = static_cast<int32_t>(v * 0x40000000) * 2;
        }
        ++i;
    }
    return frame;
}
std::vector<BYTE> Bytes(IMediaSample* sample)
{
    BYTE* data = nullptr;
    EXPECT_EQ(sample->GetPointer(&data), S_OK);
    return {data, data + sample->GetActualDataLength()};
}
} // namespace

TEST(LibrarySamples, SoundLooksLikeThePcmOfItsType)
{
    // 0.5 and -0.5, then 0.25 and -0.25, low byte first: in 16 bits 0x4000 and 0xC000 are followed
    // by 0x2000 and 0xE000. Eight bits are unsigned around 0x80, so the same values are 0xC0,
    // 0x40, 0xA0 and 0x60.
    const struct
    {
        AVSampleFormat format;
        int bits;
        std::vector<BYTE> bytes;
    } cases[] = {
        {AV_SAMPLE_FMT_FLTP, 16, {0x00, 0x40, 0x00, 0xC0, 0x00, 0x20, 0x00, 0xE0}},
        {AV_SAMPLE_FMT_S32, 24, {0x00, 0x00, 0x40, 0x00, 0x00, 0xC0, 0x00, 0x00, 0x20, 0x00, 0x00, 0xE0}},
        {AV_SAMPLE_FMT_S32, 8, {0xC0, 0x40, 0xA0, 0x60}},
    };
    for (const auto& row : cases)
    {
        const CMediaType type = PcmStream(8000, 2, row.bits).type;
        CComPtr<IMediaSample> sample;
        ASSERT_EQ(CreateLibrarySample(MediaUnit(MakeSound(row.format, {0.5, 0.25}), {1, 8000}), type, &sample), S_OK);
        EXPECT_EQ(Bytes(sample), row.bytes) << row.bits;
        // And back, by way of a filter that knows only bytes.
        PacketPtr packet(av_packet_alloc());
        av_new_packet(packet.get(), static_cast<int>(row.bytes.size()));
        std::copy(row.bytes.begin(), row.bytes.end(), packet->data);
        CComPtr<IMediaSample> coded;
        ASSERT_EQ(CreateLibrarySample(MediaUnit(std::move(packet), {1, 8000}), type, &coded), S_OK);
        // The bytes say nothing of themselves, so the frame has to come from the type: 8 bytes in
        // 16 bits, 12 in 24 or 4 in 8 make two samples of two channels each. Turned into a sample
        // once more, it must give the bytes it came from.
        MediaUnit unit;
        ASSERT_EQ(GetSampleUnit(coded, type, &unit), S_OK);
        ASSERT_TRUE(unit.frame);
        EXPECT_EQ(unit.frame->nb_samples, 2);
        ASSERT_EQ(CreateLibrarySample(std::move(unit), type, &sample), S_OK);
        EXPECT_EQ(Bytes(sample), row.bytes) << row.bits;
    }
}

TEST(LibrarySamples, PicturesLookLikeYV12WithoutGaps)
{
    const MediaStream stream = VideoStream(6, 4, {1, 1}, {25, 1});
    FramePtr frame(av_frame_alloc());
    frame->format = AV_PIX_FMT_YUV420P;
    frame->width = 6;
    frame->height = 4;
    // Aligned to 64, the lines are longer than the 6 bytes they show. The fill below covers these
    // gaps too, so the expected length, not the values, tells whether they were left out.
    av_frame_get_buffer(frame.get(), 64);
    for (int plane = 0; plane < 3; ++plane)
        std::memset(frame->data[plane], plane + 1, static_cast<size_t>(frame->linesize[plane]) * (plane ? 2 : 4));
    // Kept because the frame is moved away. It can be used below only as long as the sample holds
    // that very frame.
    const AVFrame* shared = frame.get();
    CComPtr<IMediaSample> sample;
    ASSERT_EQ(CreateLibrarySample(MediaUnit(std::move(frame), {1, 25}), stream.type, &sample), S_OK);
    // 6 * 4 = 24 bytes of brightness, then 3 * 2 = 6 for each of the two colour planes.
    std::vector<BYTE> expected(24, 1);
    expected.insert(expected.end(), 6, 3); // V before U
    expected.insert(expected.end(), 6, 2);
    EXPECT_EQ(Bytes(sample), expected);

    MediaUnit unit;
    ASSERT_EQ(GetSampleUnit(sample, stream.type, &unit), S_OK);
    EXPECT_EQ(unit.frame->buf[0]->data, shared->buf[0]->data); // nothing is copied
}

// Each row goes from parameters to a type and back, and has to keep its kind and codec. GUID_NULL
// in the table stands for a subtype that isn't fixed here; the type must have one nevertheless.
TEST(LibraryStreams, TypesTellTheStreamAndBack)
{
    static const BYTE codecData[] = {1, 2, 3};
    const struct
    {
        AVMediaType kind;
        AVCodecID codec;
        GUID major, subtype;
    } cases[] = {
        {AVMEDIA_TYPE_VIDEO, AV_CODEC_ID_H264, MEDIATYPE_Video, SubtypeFromCode(MAKEFOURCC('H', '2', '6', '4'))},
        {AVMEDIA_TYPE_VIDEO, AV_CODEC_ID_VP9, MEDIATYPE_Video, SubtypeFromCode(MAKEFOURCC('V', 'P', '9', '0'))},
        {AVMEDIA_TYPE_AUDIO, AV_CODEC_ID_AAC, MEDIATYPE_Audio, MEDIASUBTYPE_RAW_AAC1},
        {AVMEDIA_TYPE_AUDIO, AV_CODEC_ID_AC3, MEDIATYPE_Audio, MEDIASUBTYPE_WAVE_AC3},
        {AVMEDIA_TYPE_AUDIO, AV_CODEC_ID_VORBIS, MEDIATYPE_Audio, MEDIASUBTYPE_Vorbis},
        {AVMEDIA_TYPE_AUDIO, AV_CODEC_ID_FLAC, MEDIATYPE_Audio, SubtypeFromCode(0xF1AC)},
        {AVMEDIA_TYPE_SUBTITLE, AV_CODEC_ID_SUBRIP, MEDIATYPE_Subtitle, MEDIASUBTYPE_UTF8},
        {AVMEDIA_TYPE_SUBTITLE, AV_CODEC_ID_DVD_SUBTITLE, MEDIATYPE_Subtitle, MEDIASUBTYPE_VOBSUB},
        // Codecs without a code of their own come through as well.
        {AVMEDIA_TYPE_AUDIO, AV_CODEC_ID_WAVPACK, MEDIATYPE_Audio, GUID_NULL},
        {AVMEDIA_TYPE_VIDEO, AV_CODEC_ID_THP, MEDIATYPE_Video, GUID_NULL},
    };
    for (const auto& row : cases)
    {
        CStreamParameters parameters;
        parameters->codec_type = row.kind;
        parameters->codec_id = row.codec;
        if (row.kind == AVMEDIA_TYPE_VIDEO)
        {
            parameters->width = 720;
            parameters->height = 576;
            // 720 * 64 to 576 * 45 is 46080 to 25920, or 16 to 9, which the type has to tell as
            // the shape of the whole picture. On the way back it has to become the shape of a
            // single pixel again.
            parameters->sample_aspect_ratio = {64, 45};
        }
        if (row.kind == AVMEDIA_TYPE_AUDIO)
        {
            parameters->sample_rate = 48000;
            av_channel_layout_default(&parameters->ch_layout, 6);
        }
        // Comes from the library's allocator because the parameters free it with the library's own
        // function. The zeroed padding behind the data is what its readers may touch beyond the
        // end.
        parameters->extradata = static_cast<uint8_t*>(av_mallocz(sizeof(codecData) + AV_INPUT_BUFFER_PADDING_SIZE));
        std::memcpy(parameters->extradata, codecData, sizeof(codecData));
        parameters->extradata_size = sizeof(codecData);

        const MediaStream stream = StreamFromParameters(*parameters, {1, 1000}, {30000, 1001});
        EXPECT_EQ(stream.type.majortype, row.major);
        EXPECT_NE(stream.type.subtype, GUID_NULL) << row.codec;
        if (row.subtype != GUID_NULL)
        {
            EXPECT_EQ(stream.type.subtype, row.subtype) << row.codec;
        }
        const MediaStream back = StreamFromType(stream.type);
        EXPECT_EQ(back.parameters->codec_type, row.kind);
        EXPECT_EQ(back.parameters->codec_id, row.codec);
        if (row.codec != AV_CODEC_ID_SUBRIP)
        {
            EXPECT_EQ(back.parameters->extradata_size, 3) << row.codec;
        }
        if (row.kind == AVMEDIA_TYPE_VIDEO)
        {
            EXPECT_EQ(stream.type.VideoInfo2()->dwPictAspectRatioX, 16u);
            EXPECT_EQ(stream.type.VideoInfo2()->dwPictAspectRatioY, 9u);
            EXPECT_EQ(back.parameters->sample_aspect_ratio.num, 64);
            EXPECT_NEAR(av_q2d(back.frameRate), 29.97, 0.001);
        }
        if (row.kind == AVMEDIA_TYPE_AUDIO)
        {
            EXPECT_EQ(back.parameters->ch_layout.nb_channels, 6);
        }
    }
    // A format block that promises more than it holds.
    CMediaType cut = PcmStream(48000, 6, 24).type;
    cut.subtype = MEDIASUBTYPE_MP3;
    // The format now ends 4 bytes behind its header, while its own count of extra bytes is
    // unchanged. The smaller number has to win, since reading by the larger one would go past the
    // block.
    cut.cbFormat = sizeof(WAVEFORMATEX) + 4;
    EXPECT_EQ(StreamFromType(cut).parameters->extradata_size, 4);
}

// ---------------------------------------------------------------------------------------------------------- transforms
namespace
{
// PCM of a rate that can be set at any time.
class RateStage final : public CMediaTransform
{
public:
    RateStage() : CMediaTransform(L"Rate", nullptr, GUID{9}) {}
    HRESULT SetRate(int rate)
    {
        // Stored before the base class is told, because GetOutputs builds the new type from it. If
        // a filter behind refuses that type, the rate stays set here although the connection keeps
        // the old one.
        m_rate = rate;
        return OutputChanged();
    }

protected:
    HRESULT CheckInput(int, const CMediaType&) override { return S_OK; }
    std::vector<MediaStream> GetOutputs() override { return {PcmStream(m_rate, 1, 16)}; }
    HRESULT Process(int, MediaUnit unit) override { return Deliver(std::move(unit)); }
    int m_rate = 8000;
};

DWORD GetRate(IPin* pin)
{
    CMediaType type;
    // Gives 0 where the pin isn't connected or its type has no wave format, so a comparison with a
    // rate fails instead of reading a missing block.
    return SUCCEEDED(pin->ConnectionMediaType(&type)) && type.WaveFormat() ? type.WaveFormat()->nSamplesPerSec : 0;
}

// Writes a head, the number of each unit, and at the end the count into the head where that is possible.
class Packager final : public CMediaTransform
{
public:
    Packager() : CMediaTransform(L"Packager", nullptr, GUID{10}) {}

protected:
    HRESULT CheckInput(int, const CMediaType&) override { return S_OK; }
    std::vector<MediaStream> GetOutputs() override { return {ByteStream()}; }
    HRESULT OnStart() override
    {
        // Counts anew for each run. The four question marks keep room for the count, which is
        // known only at the end.
        m_count = 0;
        avio_write(BytesIo(), reinterpret_cast<const unsigned char*>("HEAD????"), 8);
        return S_OK;
    }
    HRESULT Process(int, MediaUnit) override
    {
        avio_w8(BytesIo(), 'a' + m_count++ % 26);
        return S_OK;
    }
    HRESULT Finish() override
    {
        // Bytes that go out as samples can't be changed afterwards, so the question marks stay.
        if (!CanSeekBytes())
            return S_OK;
        EXPECT_EQ(avio_seek(BytesIo(), 4, SEEK_SET), 4);
        const std::string count = std::to_string(m_count);
        avio_write(BytesIo(), reinterpret_cast<const unsigned char*>(count.data()), static_cast<int>(count.size()));
        return S_OK;
    }
    int m_count = 0;
};

// Takes bytes through the IStream of its pin, where it has one, or as samples.
class ByteWriter final : public CBaseFilter
{
public:
    explicit ByteWriter(IStream* target)
        : CBaseFilter(L"Writer", nullptr, &m_lock, GUID{11}), m_pin(this), m_target(target)
    {
    }
    int GetPinCount() override { return 1; }
    CBasePin* GetPin(int index) override { return index == 0 ? &m_pin : nullptr; }
    std::string samples;

private:
    class Pin final : public CRenderedInputPin
    {
    public:
        explicit Pin(ByteWriter* filter)
            : CRenderedInputPin(L"Input", filter, &filter->m_lock, nullptr, L"Input"), m_filter(*filter)
        {
        }
        HRESULT NonDelegatingQueryInterface(REFIID id, void** out) override
        {
            // Answers with the target's own interface, by which the filter in front can write and
            // seek past Receive. Without a target the question goes to the base class, and the
            // bytes arrive as samples.
            return id == IStream::iid && m_filter.m_target ? m_filter.m_target->QueryInterface(id, out)
                                                           : CRenderedInputPin::NonDelegatingQueryInterface(id, out);
        }
        HRESULT CheckMediaType(const CMediaType*) override { return S_OK; }
        HRESULT Receive(IMediaSample* sample) override
        {
            BYTE* data = nullptr;
            sample->GetPointer(&data);
            m_filter.samples.append(reinterpret_cast<char*>(data), static_cast<size_t>(sample->GetActualDataLength()));
            return S_OK;
        }

    private:
        ByteWriter& m_filter;
    };
    // Stands before the pin, which gets its address, so that it is made earlier and lives longer.
    CCritSec m_lock;
    Pin m_pin;
    CComPtr<IStream> m_target;
};

ULONG References(IUnknown* object)
{
    // Release returns the count that is left, so a pair of calls reads it and changes nothing.
    object->AddRef();
    return object->Release();
}
} // namespace

TEST(Transforms, SettingsWorkBeforeAndAfterTheConnection)
{
    OpenedFile file("FAKE p 1");
    const auto stage = MakeFilter<RateStage>();
    const auto pass = MakeFilter<PassStage>();
    const auto sink = MakeFilter<RecordingSink>();
    // Nothing is connected yet, so this can only store the rate; the connection made next has to
    // use it.
    EXPECT_EQ(stage->SetRate(11025), S_OK);
    file.Chain(stage, pass.object.p, sink.object.p);
    CComPtr<IPin> end;
    ASSERT_EQ(sink.object->FindPin(L"In", &end), S_OK);
    EXPECT_EQ(GetRate(end), 11025u);
    EXPECT_EQ(stage->SetRate(44100), S_OK); // what stands behind follows
    EXPECT_EQ(GetRate(end), 44100u);

    // A filter behind that doesn't take the new type keeps the old one.
    const auto picky = MakeFilter<RecordingSink>();
    // Leaving the graph breaks the connections of the filter in the middle, which frees the
    // stage's output for the next one.
    ASSERT_EQ(file.graph->RemoveFilter(pass), S_OK);
    file.graph->AddFilter(picky, L"Picky");
    ASSERT_EQ(Connect(file.graph, stage, picky), S_OK);
    ASSERT_EQ(picky.object->FindPin(L"In", &end), S_OK);
    // Changed after the connection was made, so that it stands at 44100 and just the new type is
    // refused.
    picky->accepts = MEDIATYPE_Video;
    EXPECT_EQ(stage->SetRate(22050), VFW_E_TYPE_NOT_ACCEPTED);
    EXPECT_EQ(GetRate(end), 44100u);
}

TEST(Transforms, WholeFilesGoIntoTheStreamBehindOrInSamples)
{
    for (const bool hasStream : {true, false})
    {
        OpenedFile file("FAKE a 30");
        CComPtr<IStream> target;
        if (hasStream)
        {
            ASSERT_EQ(CreateStreamOnHGlobal(nullptr, TRUE, &target), S_OK);
        }
        const auto writer = MakeFilter<ByteWriter>(target.p);
        file.Chain(MakeFilter<Packager>(), writer.object.p);
        // Counted after the filters are connected, for they may hold the stream themselves. What
        // the run adds must be gone once the graph has stopped.
        const ULONG before = hasStream ? References(target) : 0;
        ASSERT_EQ(file.Run(), S_OK);
        EXPECT_EQ(NextEvent(file.graph), EC_COMPLETE);
        ASSERT_EQ(file.Stop(), S_OK);
        std::string content = writer->samples;
        if (hasStream)
        {
            EXPECT_TRUE(content.empty());
            EXPECT_EQ(References(target), before); // the stream is let go of
            char text[100]{};
            ULONG read = 0;
            target->Seek({0}, STREAM_SEEK_SET, nullptr);
            target->Read(text, sizeof(text), &read);
            content.assign(text, read);
        }
        // Thirty units give the alphabet and four letters more. The head has its count only where
        // the stream let the packager go back.
        EXPECT_EQ(content, (hasStream ? "HEAD30??" : "HEAD????") + std::string("abcdefghijklmnopqrstuvwxyzabcd"));
    }
}

TEST(Transforms, AMuxerHoldsASourceBackThatIsFarAhead)
{
    // The same file through two sources, one of them slow.
    OpenedFile fast("FAKE a 1000");
    const auto source = MakeFilter<ByteSource>("FAKE va 1000");
    const auto splitter = MakeFilter<FakeSplitter>();
    fast.graph->AddFilter(source, L"Second source");
    fast.graph->AddFilter(splitter, L"Second splitter");
    ASSERT_EQ(Connect(fast.graph, source, splitter), S_OK);
    const auto slow = MakeFilter<PassStage>();
    // At least 1 ms for each of 1000 units, so this branch needs a second or more. Left to itself,
    // the other one could be at its end long before.
    slow->onUnit = [](int, const MediaUnit&) {
        Sleep(1);
        return S_OK;
    };
    const auto muxer = MakeFilter<RecordingSink>(InputOptions{.grows = true, .paces = true});
    std::atomic<REFERENCE_TIME> reached[2]{};
    std::atomic<REFERENCE_TIME> lead{0};
    muxer->onUnit = [&](int input, const MediaUnit& unit) {
        reached[input] = unit.Start();
        // Input 0 is the fast branch, which is connected first, and input 1 the slow one. The
        // largest distance between them at any unit is kept.
        lead = std::max(lead.load(), reached[0] - reached[1]);
        return S_OK;
    };
    fast.Chain(muxer);
    fast.graph->AddFilter(slow, L"Slow");
    ASSERT_EQ(Connect(fast.graph, splitter, slow), S_OK);
    ASSERT_EQ(Connect(fast.graph, slow, muxer), S_OK);
    ASSERT_EQ(fast.Run(), S_OK);
    EXPECT_EQ(NextEvent(fast.graph, 60'000), EC_COMPLETE);
    // Both branches deliver all of their 1000 units, so holding one back must not lose units or
    // bring the graph to a standstill.
    EXPECT_EQ(muxer->Times().size(), 2000u);
    EXPECT_LT(lead, 60'000'000); // 6 s of 40
}
