#include "SoundJoints.h"

namespace Media
{
namespace
{
// Zeros behind the end.
unsigned ReadBits(const AVPacket& packet, int first, int count)
{
    unsigned value = 0;
    for (int bit = first; bit < first + count; ++bit)
        value = value << 1 | (bit / 8 < packet.size ? packet.data[bit / 8] >> (7 - bit % 8) & 1 : 0);
    return value;
}

// A frame is a header, side information and room for main data. Its own main data begin in the room of the frames
// before it: the reservoir.
class Mp3Frame
{
public:
    explicit Mp3Frame(const AVPacket& packet)
        : m_packet(packet), m_isMpeg1(ReadBits(packet, 11, 2) == 3), m_channels(ReadBits(packet, 24, 2) == 3 ? 1 : 2),
          m_sideStart(ReadBits(packet, 15, 1) ? 32 : 48)
    {
    }
    size_t ReservoirSize() const { return ReadBits(m_packet, m_sideStart, m_isMpeg1 ? 9 : 8); }
    int RoomStart() const { return SideEnd() / 8; }
    // Of all channels in the last granule.
    unsigned LastBlockTypes() const
    {
        unsigned types = 0;
        for (int channel = 1; channel <= m_channels; ++channel)
        {
            const int switchFlag = SideEnd() - channel * GranuleBits() + (m_isMpeg1 ? 33 : 38);
            types = types << 3 | (ReadBits(m_packet, switchFlag, 1) ? ReadBits(m_packet, switchFlag + 1, 3) : 0);
        }
        return types;
    }

private:
    int GranuleBits() const { return m_isMpeg1 ? 59 : 63; } // for one channel
    int SideEnd() const { return m_sideStart + 8 * (m_isMpeg1 ? 2 + 15 * m_channels : 1 + 8 * m_channels); }

    const AVPacket& m_packet;
    const bool m_isMpeg1;
    const int m_channels;
    const int m_sideStart; // in bits
};

// The last bytes of the frames' room for main data, from the end backwards; fewer where there aren't so many.
std::vector<uint8_t*> FindReservoir(std::span<AVPacket* const> frames, size_t size)
{
    std::vector<uint8_t*> bytes;
    for (auto frame = frames.rbegin(); frame != frames.rend() && bytes.size() < size; ++frame)
    {
        Check(av_packet_make_writable(*frame));
        const int start = Mp3Frame(**frame).RoomStart();
        for (int at = (*frame)->size - 1; at >= start && bytes.size() < size; --at)
            bytes.push_back((*frame)->data + at);
    }
    return bytes;
}
} // namespace

std::optional<unsigned> GetAacWindow(const AVPacket& frame)
{
    constexpr unsigned SingleChannel = 0, ChannelPair = 1;
    const unsigned element = ReadBits(frame, 0, 3);
    if (element == SingleChannel)
        return ReadBits(frame, 16, 3);
    if (element == ChannelPair && ReadBits(frame, 7, 1))
        return ReadBits(frame, 9, 3);
    return std::nullopt;
}

// The halves of two frames that overlap add up to the sound only where their windows fit.
std::optional<size_t> JoinAac(std::span<AVPacket* const> earlier, std::span<AVPacket* const> later)
{
    for (size_t joint = earlier.size(); joint-- > 1;)
    {
        const std::optional<unsigned> window = GetAacWindow(*earlier[joint - 1]);
        if (window && window == GetAacWindow(*later[joint - 1]))
            return joint;
    }
    return std::nullopt;
}

// As above; and the later encoder's reservoir must fit into what the earlier one has left free for its own.
std::optional<size_t> JoinMp3(std::span<AVPacket* const> earlier, std::span<AVPacket* const> later)
{
    for (size_t joint = earlier.size(); joint-- > 1;)
    {
        const size_t size = Mp3Frame(*later[joint]).ReservoirSize();
        if (Mp3Frame(*earlier[joint - 1]).LastBlockTypes() != Mp3Frame(*later[joint - 1]).LastBlockTypes() ||
            size > Mp3Frame(*earlier[joint]).ReservoirSize())
            continue;
        const std::vector<uint8_t*> from = FindReservoir(later.first(joint), size);
        const std::vector<uint8_t*> to = FindReservoir(earlier.first(joint), size);
        if (from.size() < size || to.size() < size)
            continue;
        for (size_t i = 0; i < size; ++i)
            *to[i] = *from[i];
        return joint;
    }
    return std::nullopt;
}
} // namespace Media
