// The packs of a unit: takes the stream of pictures out, and puts a shorter one in.
#pragma once

#include "CodedPictures.h"

#include <algorithm>

namespace Discs
{
// A stream that is to take the place of a unit's own: as many pictures, in as many groups.
struct NewPictures
{
    struct Picture
    {
        size_t end; // in the stream
        bool isReference;
    };
    struct Stamp
    {
        size_t begin;
        Ticks shown, decoded; // of the picture that begins there
    };
    Buffer stream;
    std::vector<Picture> pictures;
    std::vector<Stamp> stamps; // each group has one
};

class UnitPacks
{
public:
    explicit UnitPacks(Buffer packs);

    // The packs with nothing but pictures.
    size_t GetVideoPackCount() const { return m_video.size(); }
    // Whether its pictures begin with their headers and times, and share no pack with anything else.
    bool IsSelfContained() const;
    bool HasPictures() const { return !m_video.empty() || m_isMixed; }
    Buffer GetStream() const;
    // Of the first picture that is stored.
    Ticks GetShownTime() const { return m_shown; }
    Ticks GetDecodedTime() const { return m_decoded; }

    // Leaves all as it is when the new pictures need no fewer packs.
    void Replace(const CodedPictures& source, const NewPictures& pictures);
    size_t GetDroppedCount() const { return std::count(m_isDropped.begin(), m_isDropped.end(), true); }
    // Calls visit(index in the source, pack) for those that are left.
    template <class Visit> void ForEachPack(Visit&& visit) const
    {
        for (size_t i = 0; i < m_isDropped.size(); ++i)
            if (!m_isDropped[i])
                visit(static_cast<uint32_t>(i), GetPack(i));
    }

private:
    struct VideoPack
    {
        size_t index;
        ByteView payload;
        size_t end; // of that in the stream
    };
    ByteView GetPack(size_t index) const { return ByteView(m_packs).subspan(index * SectorSize, SectorSize); }
    void ReadPack(size_t index);
    size_t FindVideoPack(size_t byte) const;

    Buffer m_packs;
    std::vector<VideoPack> m_video;
    std::vector<bool> m_isDropped;
    bool m_isMixed = false;
    Ticks m_shown = -1, m_decoded = -1;
};
} // namespace Discs
