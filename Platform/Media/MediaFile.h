// A media file as splitters and timelines read it: its streams, their packets, and places from which they can be
// decoded.
#pragma once

#include "KnownFiles.h"
#include "LibraryStreams.h"
#include "PacketReader.h"
#include "Probe.h"

#include <functional>
#include <map>

namespace Media
{
// One thread at a time, but for Interrupt. Streams go by their index in the file. One that is known is opened by the
// first Read or Seek, unless somebody has left it open.
class MediaFile
{
public:
    // isRead: as for PacketReader.
    explicit MediaFile(std::function<bool(unsigned stream)> isRead) : m_isRead(std::move(isRead)) {}

    HRESULT Open(IByteReader* bytes, REFCLSID component = GUID_NULL); // as Input::Open
    void Close();
    void Interrupt(bool on);

    const MediaFacts& GetFacts() const { return m_facts; } // of what is played
    const KnownFile& GetFile() const { return *m_file; }
    size_t GetStreamCount() const { return m_file->streams.size(); }
    REFERENCE_TIME GetDuration() const; // of the longest picture or sound; 0: unknown
    // Of television or a disc; several may have been put together.
    bool IsRecording() const { return av_match_name(m_file->reader.c_str(), "mpeg,mpegts"); }
    const MediaStream& Describe(const StreamFacts& facts) const
    {
        return m_file->streams[static_cast<size_t>(facts.index)];
    }

    // S_FALSE: the end. An empty unit: that of this stream. An empty packet: nothing of its stream comes before its
    // time.
    HRESULT Read(unsigned* stream, MediaUnit* unit);
    // Goes on from a point at or before the position where decoding can start.
    HRESULT Seek(REFERENCE_TIME position);

private:
    struct Text
    {
        unsigned stream;
        int64_t place; // in the file
        REFERENCE_TIME start;
        MediaUnit unit; // empty once it was read
    };
    HRESULT OpenInput(); // at its beginning
    void Begin();
    MediaUnit MakeUnit(PacketPtr packet);
    void PassOver(REFERENCE_TIME position);
    void FindTexts(REFERENCE_TIME position);
    bool IsOnScreen(Text& text, REFERENCE_TIME position);
    bool CountsOn(REFERENCE_TIME position);
    bool HasPartInFront();
    bool LeapsOver(REFERENCE_TIME position);
    REFERENCE_TIME ReadTimeAt(int64_t byte);
    REFERENCE_TIME ReadTime();
    bool SeekToBlock(REFERENCE_TIME position);
    void FindSoundPlaces(int64_t target);
    bool SeekByTime(REFERENCE_TIME position);
    bool SeekToKeyframe(REFERENCE_TIME position);
    unsigned FindPictures() const;
    bool HasKeyframe(REFERENCE_TIME position);
    bool HasSound(REFERENCE_TIME position);
    bool LacksPictures(unsigned stream) const;
    bool HasAnything(unsigned stream) const;

    const std::function<bool(unsigned stream)> m_isRead;
    CComPtr<IByteReader> m_reader;
    CLSID m_component{};
    std::shared_ptr<KnownFile> m_file;
    Input m_input;
    PacketReader m_packets{m_input, m_isRead};
    MediaFacts m_facts;
    bool m_isUnread = false;            // the input is as it was opened
    bool m_isAtStart = false;           // it may skip streams already
    bool m_isPart = false;              // this run doesn't begin there
    bool m_hasPicture = false;          // this run
    REFERENCE_TIME m_skipTo = 0;        // packets that end before this time aren't needed
    std::vector<Text> m_texts;          // found before the place of this run
    std::deque<PacketPtr> m_held;       // read on the way to that place
    std::map<int, int64_t> m_partTimes; // by the stream: when the subtitle shows whose parts come
};
} // namespace Media
