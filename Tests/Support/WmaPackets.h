// WMA as most programs write it: frames follow each other bit by bit, across the borders of packets. The codec
// library's tool gives each frame a packet of its own and fills it up.
#pragma once

#include "Media/Library.h"

#include <gtest/gtest.h>

#include <cmath>
#include <string>
#include <vector>

// Rewrites a WMA file so that its frames run on across packet borders. The constructor cuts the
// source into frames of equal size, filler included. Write then has CutPadding find the real
// length of each frame in bits, by decoding it with its successor and comparing samples, strings
// the frames together and cuts the result into packets of a fixed size. Each packet begins with a
// head that tells how many frames it concerns and where the first whole one begins. Bits are kept
// one by one, the highest of a byte first, because frames needn't end on a byte.
class WmaPackets
{
public:
    // source: WMA 2 of the tool, mono, of 22050 Hz or more, without silence (its frames are too small).
    static void Repack(const std::string& source, const std::string& target, size_t packetSize)
    {
        WmaPackets packets(source);
        packets.Write(target, packetSize);
    }

private:
    using Bits = std::vector<bool>;

    explicit WmaPackets(const std::string& source)
    {
        AVFormatContext* opened = nullptr;
        Media::Check(avformat_open_input(&opened, source.c_str(), nullptr, nullptr));
        // Owned from here on. It stays open for the object's life, since Decode and Write read the
        // stream's parameters from it.
        m_source.reset(opened);
        const AVCodecParameters& sound = *opened->streams[0]->codecpar;
        m_frameSize = sound.sample_rate <= 22050 ? 1024 : 2048;
        const double frameBytes = static_cast<double>(sound.bit_rate) / sound.sample_rate * m_frameSize / 8;
        // Two fields of 4 bits, then one whose width grows with the frame. At 64000 bit/s and
        // 44100 Hz a frame of 2048 samples takes about 371.5 bytes, rounded to 372; log2 gives 8,
        // so the head has 8 + 8 + 2 + 3 = 21 bits and its last field 13.
        m_headSize = 8 + static_cast<int>(std::log2(static_cast<int>(frameBytes + 0.5))) + 2 + 3;
        for (PacketPtr packet = Media::NewPacket(); av_read_frame(opened, packet.get()) >= 0;
             av_packet_unref(packet.get()))
            for (int at = 0; at + sound.block_align <= packet->size; at += sound.block_align)
                m_frames.emplace_back(packet->data + at, packet->data + at + sound.block_align);
    }

    static void Append(Bits& bits, unsigned value, int count)
    {
        // Highest bit first: 5 in 4 bits becomes 0, 1, 0, 1. Bits of the value above the count are
        // dropped.
        while (count-- > 0)
            bits.push_back(value >> count & 1);
    }
    // frames: those that end here, and one more where none was split before them. rest: the bits of that one.
    Bits Head(size_t number, size_t frames, size_t rest) const
    {
        Bits bits;
        // The number wraps after 15, so packet 17 is marked 1. The frame count has 4 bits too and
        // can't go beyond 15.
        Append(bits, number & 15, 4);
        Append(bits, static_cast<unsigned>(frames), 4);
        Append(bits, static_cast<unsigned>(rest), m_headSize - 8);
        return bits;
    }
    static std::string ToBytes(const Bits& bits, size_t size)
    {
        std::string bytes(size, '\0');
        for (size_t i = 0; i < bits.size(); ++i)
            if (bits[i])
                bytes[i / 8] = static_cast<char>(bytes[i / 8] | 128 >> i % 8);
        return bytes;
    }
    static Bits ToBits(const std::string& bytes)
    {
        Bits bits;
        for (const char byte : bytes)
            Append(bits, static_cast<uint8_t>(byte), 8);
        return bits;
    }

    std::vector<float> Decode(const std::vector<std::string>& packets, bool arePacked) const
    {
        const AVCodecParameters& sound = *m_source->streams[0]->codecpar;
        const AVCodec* const codec = avcodec_find_decoder(sound.codec_id);
        const Media::CodecPtr decoder = Media::NewCodec(codec);
        avcodec_parameters_to_context(decoder.get(), &sound);
        // Keeps the decoder from dropping samples at the start, so that both ways of packing are
        // compared in full.
        decoder->flags2 |= AV_CODEC_FLAG2_SKIP_MANUAL;
        decoder->block_align = static_cast<int>(packets[0].size());
        // Changes the decoder's own copy, not the source. It has to happen before the codec is
        // opened, which is when it reads this data.
        decoder->extradata[4] |= arePacked ? 2 : 0;
        Media::Check(avcodec_open2(decoder.get(), codec, nullptr));
        std::vector<float> samples;
        for (const std::string& bytes : packets)
        {
            const PacketPtr packet = Media::NewPacket();
            av_new_packet(packet.get(), static_cast<int>(bytes.size()));
            memcpy(packet->data, bytes.data(), bytes.size());
            // The result isn't checked: a wrong guess of CutPadding may well be refused, and then
            // shows as samples that differ.
            avcodec_send_packet(decoder.get(), packet.get());
            for (const FramePtr frame = Media::NewFrame(); avcodec_receive_frame(decoder.get(), frame.get()) >= 0;)
            {
                // Reads the first plane only, which is all the sound there is in mono.
                const auto* const values = reinterpret_cast<const float*>(frame->extended_data[0]);
                samples.insert(samples.end(), values, values + frame->nb_samples);
            }
        }
        return samples;
    }
    // Nothing tells where in its last byte a frame ends: only there the next one can be decoded.
    Bits CutPadding(const std::string& frame, const std::string& next) const
    {
        // The filler is made of the letter N. The frame's own last byte may be an N as well, so
        // the search goes one byte beyond this size.
        const size_t size = frame.find_last_not_of('N') + 1;
        const std::vector<float> expected = Decode({frame, next}, false);
        // With 60 bytes before the filler it tries the ends from bit 488 down to bit 473, the
        // longest first.
        for (size_t end = std::min(size + 1, frame.size()) * 8; end > (size - 1) * 8; --end)
        {
            // The head counts 3 for two frames, because no split frame comes before them and one
            // more is then added.
            Bits bits = ToBits(frame), both = Head(0, 3, 0);
            bits.resize(end);
            both.insert(both.end(), bits.begin(), bits.end());
            const Bits behind = ToBits(next);
            both.insert(both.end(), behind.begin(), behind.end());
            // The same bits in the same decoder give the very same floats, so exact comparison
            // works.
            if (Decode({ToBytes(both, both.size() / 8 + 1)}, true) == expected)
                return bits;
        }
        ADD_FAILURE() << "a frame has no end";
        return {};
    }

    void Write(const std::string& target, size_t packetSize) const
    {
        Bits bits;
        std::vector<size_t> ends;
        // The last frame is left out: its end can't be found without a successor.
        for (size_t i = 0; i + 1 < m_frames.size(); ++i)
        {
            const Bits frame = CutPadding(m_frames[i], m_frames[i + 1]);
            bits.insert(bits.end(), frame.begin(), frame.end());
            ends.push_back(bits.size());
        }
        AVFormatContext* file = nullptr;
        Media::Check(avformat_alloc_output_context2(&file, nullptr, "asf", target.c_str()));
        AVStream& stream = *avformat_new_stream(file, nullptr);
        Media::Check(avcodec_parameters_copy(stream.codecpar, m_source->streams[0]->codecpar));
        // Marks the stream as packed across borders, with the bit that Decode sets for its trials.
        // This must precede the header, which carries the data.
        stream.codecpar->extradata[4] |= 2;
        stream.codecpar->block_align = static_cast<int>(packetSize);
        Media::Check(avio_open(&file->pb, target.c_str(), AVIO_FLAG_WRITE));
        Media::Check(avformat_write_header(file, nullptr));
        const size_t room = packetSize * 8 - static_cast<size_t>(m_headSize);
        // Bits at the end that don't fill a packet are dropped.
        for (size_t at = 0, done = 0, number = 0; at + room <= bits.size(); at += room, ++number)
        {
            // Say the frames end at 3000, 6000, 9000, 12000, 15000 and 18000, and room is 7979.
            // Two end in the first packet, whose head says 3 and 0. The second covers 7979 to
            // 15958: three end there, the first of them split, so its head says 3 and 9000 - 7979
            // = 1021.
            const size_t ended = static_cast<size_t>(std::ranges::upper_bound(ends, at + room) - ends.begin()) - done;
            // A frame that ended exactly at the border isn't split; upper_bound counted it for the
            // packet before.
            const bool isSplit = done > 0 && ends[done - 1] != at;
            Bits content = Head(number, ended + !isSplit, isSplit ? ends[done] - at : 0);
            content.insert(content.end(), bits.begin() + static_cast<ptrdiff_t>(at),
                           bits.begin() + static_cast<ptrdiff_t>(at + room));
            const std::string bytes = ToBytes(content, packetSize);
            const PacketPtr packet = Media::NewPacket();
            av_new_packet(packet.get(), static_cast<int>(packetSize));
            memcpy(packet->data, bytes.data(), packetSize);
            const AVRational frame{m_frameSize, stream.codecpar->sample_rate};
            // The time is that of the first frame not yet ended, even if it began in the packet
            // before. The muxer may change time_base when it writes the header, so it is read only
            // now.
            packet->pts = packet->dts = av_rescale_q(static_cast<int64_t>(done), frame, stream.time_base);
            packet->duration = av_rescale_q(static_cast<int64_t>(ended), frame, stream.time_base);
            packet->flags |= AV_PKT_FLAG_KEY;
            Media::Check(av_write_frame(file, packet.get()));
            done += ended;
        }
        Media::Check(av_write_trailer(file));
        // The trailer still needs the open file, and freeing the context doesn't close it.
        avio_closep(&file->pb);
        avformat_free_context(file);
    }

    std::unique_ptr<AVFormatContext, Media::LibraryDeleter<avformat_close_input>> m_source;
    std::vector<std::string> m_frames;
    int m_frameSize = 0; // in samples
    int m_headSize = 0;  // of a packet, in bits
};
