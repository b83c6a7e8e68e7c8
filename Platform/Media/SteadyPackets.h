// Puts single damaged times of a recording right.
#pragma once

#include "Library.h"

#include <deque>
#include <functional>
#include <vector>

namespace Media
{
// Packets come out in the order of their file. A stream's times never go back: where they do in a program or transport
// stream, and are soon on their old course again, those between get the times of that course. Pauses stay, and so do
// clocks that really begin anew. One thread at a time.
class SteadyPackets
{
public:
    using Reader = std::function<HRESULT(AVPacket* packet)>; // S_FALSE: the end

    explicit SteadyPackets(Reader reader) : m_reader(std::move(reader)) {}
    HRESULT Read(const AVFormatContext& file, PacketPtr* packet);
    void Restart(); // the next packet comes from somewhere else

private:
    struct Course
    {
        int64_t due = AV_NOPTS_VALUE;   // when the next packet should come
        int64_t shown = AV_NOPTS_VALUE; // the latest picture that waited for others
    };
    bool ReadAhead();
    int64_t GetFirstDue(const AVPacket& packet);
    bool StraysBriefly(const AVStream& stream, const AVPacket& packet, int64_t due, size_t behind);
    void Mend(const AVStream& stream, AVPacket& packet);
    void MendShownTime(const AVStream& stream, AVPacket& packet, Course& course);

    const Reader m_reader;
    std::deque<PacketPtr> m_ahead;
    size_t m_mostAhead = 0;
    HRESULT m_end = S_OK; // what the reader gave instead of a packet
    std::vector<Course> m_courses;
};
} // namespace Media
