// A media file as splitters and timelines read it: its streams, their packets, and places from which they can be
// decoded.
#pragma once

#include "LibraryStreams.h"
#include "PacketReader.h"
#include "Probe.h"

#include <functional>

namespace Media
{
// One thread at a time, but for Interrupt. Streams go by their index in the file.
class MediaFile
{
public:
    // isRead: whether somebody wants the packets of a stream; also asked about streams that appear on the way.
    explicit MediaFile(std::function<bool(unsigned stream)> isRead) : m_isRead(std::move(isRead)) {}

    HRESULT Open(IByteReader* bytes, REFCLSID component = GUID_NULL); // as Input::Open
    void Close();
    void Interrupt(bool on);

    const MediaFacts& GetFacts() const { return m_facts; }
    unsigned GetStreamCount() const { return m_input->nb_streams; }
    REFERENCE_TIME GetDuration() const; // of the longest picture or sound; 0: unknown
    MediaStream Describe(const StreamFacts& facts);

    HRESULT Read(unsigned* stream, MediaUnit* unit); // S_FALSE: the end
    // Goes on from a point at or before the position where decoding can start.
    HRESULT Seek(REFERENCE_TIME position);

private:
    bool CountsOn();
    REFERENCE_TIME ReadTimeAt(int64_t byte);
    bool SeekByTime(REFERENCE_TIME position);
    bool SeekToKeyPicture(REFERENCE_TIME position);
    unsigned FindPictures() const;
    bool HasKeyPicture(REFERENCE_TIME position);
    HRESULT TellMissing(unsigned* stream, MediaUnit* unit);
    bool HasAnything(unsigned stream) const;
    void SkipUnread();

    const std::function<bool(unsigned stream)> m_isRead;
    CComPtr<IByteReader> m_reader;
    CLSID m_component{};
    Input m_input;
    PacketReader m_packets{m_input};
    MediaFacts m_facts;
    bool m_isAtStart = true;
    bool m_isPart = false;                         // this run doesn't begin there
    bool m_hasPicture = false, m_hasEnded = false; // this run
    REFERENCE_TIME m_skipTo = 0;                   // packets that end before this time aren't needed
};
} // namespace Media
