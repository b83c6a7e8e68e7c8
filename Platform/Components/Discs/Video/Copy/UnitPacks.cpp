#include "UnitPacks.h"

#include "Navigation.h"

#include <algorithm>

namespace Discs
{
namespace
{
constexpr uint32_t VideoStart = 0x1E0, PaddingStart = 0x1BE;
constexpr size_t PackHeader = 14, PacketStart = 6, PacketHeader = 9, LeastPadding = 8;
// Two times, and the size of the decoder's buffer.
constexpr size_t StampFields = 13;
constexpr uint32_t HasShownTime = 0x80, HasDecodedTime = 0x40, HasExtension = 0x01, BufferField = 0x1E60E8;

Ticks GetTime(ByteView bytes, size_t at)
{
    return Ticks{Get(bytes, at, 1) >> 1 & 7} << 30 | Get(bytes, at + 1, 2) >> 1 << 15 | Get(bytes, at + 3, 2) >> 1;
}

void PutTime(std::span<uint8_t> bytes, size_t at, uint32_t prefix, Ticks time)
{
    Put(bytes, at, prefix << 4 | (time >> 30 & 7) << 1 | 1, 1);
    Put(bytes, at + 1, (time >> 15 & 0x7FFF) << 1 | 1, 2);
    Put(bytes, at + 3, (time & 0x7FFF) << 1 | 1, 2);
}

// What goes into one pack. A picture with a stamp begins a new one.
struct Load
{
    size_t begin, end;
    const NewPictures::Stamp* stamp;
};

std::vector<Load> Divide(const NewPictures& pictures)
{
    std::vector<Load> loads;
    for (const NewPictures::Stamp& stamp : pictures.stamps)
    {
        const size_t end = &stamp == &pictures.stamps.back() ? pictures.stream.size() : (&stamp + 1)->begin;
        for (size_t at = stamp.begin; at < end; at = loads.back().end)
        {
            const size_t room = SectorSize - PackHeader - PacketHeader - (at == stamp.begin ? StampFields : 0);
            loads.push_back({at, std::min(at + room, end), at == stamp.begin ? &stamp : nullptr});
        }
    }
    return loads;
}

// The pack keeps its header, with its clock.
void Fill(std::span<uint8_t> pack, const Load& load, ByteView stream)
{
    pack[PackHeader - 1] &= ~7; // no stuffing
    const std::span<uint8_t> packet = pack.subspan(PackHeader);
    const size_t fields = load.stamp ? StampFields : 0, size = load.end - load.begin;
    const size_t rest = packet.size() - PacketHeader - fields - size, stuffing = rest < LeastPadding ? rest : 0;
    const size_t payload = PacketHeader + fields + stuffing;
    std::ranges::fill(packet, 0xFF);
    Put(packet, 0, VideoStart);
    Put(packet, 4, payload + size - PacketStart, 2);
    Put(packet, 6, 0x8100 | (load.stamp ? HasShownTime | HasDecodedTime | HasExtension : 0), 2);
    Put(packet, 8, fields + stuffing, 1);
    if (load.stamp)
    {
        PutTime(packet, PacketHeader, 3, load.stamp->shown);
        PutTime(packet, PacketHeader + 5, 1, load.stamp->decoded);
        Put(packet, PacketHeader + 10, BufferField, 3);
    }
    std::ranges::copy(stream.subspan(load.begin, size), packet.begin() + payload);
    if (rest > stuffing)
    {
        Put(packet, payload + size, PaddingStart);
        Put(packet, payload + size + 4, rest - PacketStart, 2);
    }
}
} // namespace

UnitPacks::UnitPacks(Buffer packs) : m_packs(std::move(packs)), m_isDropped(m_packs.size() / SectorSize)
{
    for (size_t i = 1; i < m_isDropped.size(); ++i)
        ReadPack(i);
}

void UnitPacks::ReadPack(size_t index)
{
    const ByteView pack = GetPack(index), packet = pack.subspan(PackHeader + (pack[PackHeader - 1] & 7));
    if (Get(packet, 0) != VideoStart)
        return;
    const size_t payload = PacketHeader + packet[8], end = PacketStart + Get(packet, 4, 2);
    if (packet[6] >> 6 != 2 || payload > end || end > packet.size() ||
        (end + PacketStart <= packet.size() && Get(packet, end, 3) == 1 && Get(packet, end) != PaddingStart))
    {
        m_isMixed = true;
        return;
    }
    if (m_video.empty() && packet[7] & HasShownTime)
    {
        m_shown = GetTime(packet, PacketHeader);
        m_decoded = packet[7] & HasDecodedTime ? GetTime(packet, PacketHeader + 5) : m_shown;
    }
    const size_t before = m_video.empty() ? 0 : m_video.back().end;
    m_video.push_back({index, packet.subspan(payload, end - payload), before + end - payload});
}

bool UnitPacks::IsSelfContained() const
{
    return !m_isMixed && m_shown >= 0 && BeginsSequence(m_video.front().payload);
}

Buffer UnitPacks::GetStream() const
{
    Buffer stream;
    stream.reserve(m_video.size() * SectorSize);
    for (const VideoPack& pack : m_video)
        Append(stream, pack.payload);
    return stream;
}

// The one with that byte of the source's stream.
size_t UnitPacks::FindVideoPack(size_t byte) const
{
    return std::ranges::upper_bound(m_video, byte, {}, &VideoPack::end) - m_video.begin();
}

// Each picture is complete when the source's was, and no earlier: the player's buffer neither runs empty nor over.
void UnitPacks::Replace(const CodedPictures& source, const NewPictures& pictures)
{
    const std::vector<Load> loads = Divide(pictures);
    if (loads.size() >= m_video.size())
        return;
    std::vector<size_t> places(loads.size()); // among the packs with pictures; the first stays the first
    for (size_t i = loads.size() - 1, latest = m_video.size() - 1; i > 0; latest = places[i--] - 1)
    {
        const auto picture =
            std::ranges::upper_bound(pictures.pictures, loads[i].begin, {}, &NewPictures::Picture::end);
        const size_t due = FindVideoPack(source.pictures.at(picture - pictures.pictures.begin()).end - 1);
        places[i] = std::max(std::min(due, latest), i);
    }

    for (const VideoPack& pack : m_video)
        m_isDropped[pack.index] = true;
    for (size_t i = 0; i < loads.size(); ++i)
    {
        const size_t index = m_video[places[i]].index;
        m_isDropped[index] = false;
        Fill(std::span(m_packs).subspan(index * SectorSize, SectorSize), loads[i], pictures.stream);
    }
    size_t references = 0;
    for (const NewPictures::Picture& picture : pictures.pictures)
    {
        const size_t last = std::ranges::lower_bound(loads, picture.end, {}, &Load::end) - loads.begin();
        if (picture.isReference && references < 3)
            SetReferenceEnd(m_packs, references++, m_video[places[last]].index);
    }
    while (references < 3)
        SetReferenceEnd(m_packs, references++, 0);
}
} // namespace Discs
