// The packets of a programme, with times that count from its start.
#pragma once

#include "Programme.h"
#include "Media/LibraryStreams.h"

#include <deque>

namespace Discs
{
class PieceInput;

// Decoded, the packets give exactly what lies inside the pieces: pictures that are only needed by others are marked
// for discarding, and sound carries the number of samples to leave out. One thread at a time.
class ProgrammeReader
{
public:
    // Reads some of the programme's tracks, given by their places. Looks into the first seconds to describe them.
    ProgrammeReader(Programme programme, const std::vector<size_t>& tracks);
    ~ProgrammeReader();

    const Track& GetTrack(size_t output) const { return m_programme.tracks[m_outputs[output].track]; }
    const MediaStream& GetStream(size_t output) const { return m_outputs[output].stream; }
    Ticks GetLength() const { return m_programme.GetLength(); }

    // Goes on a little before that time.
    void Seek(Ticks position);
    // Null at the end. Times are ticks; the stream index is the output's. An empty packet tells until when the last
    // picture stands.
    PacketPtr Read();

private:
    struct Output
    {
        size_t track = 0;
        MediaStream stream;
        bool hasPulldown = false;
        int pictureFlags = 0;        // of the latest picture with a time
        bool isPastPiece = false;    // pictures
        Ticks last = AV_NOPTS_VALUE; // of the latest sound
    };
    void Describe();
    void Describe(const Piece& piece);
    void OpenPiece();
    void ShowStandingPicture();
    PacketPtr ReadPiece();
    int FindOutput(const Piece& piece, const AVStream& stream) const;
    bool Place(Output& output, AVPacket& packet);
    bool CutPicture(Output& output, AVPacket& packet, Ticks end);
    bool CutSound(Output& output, AVPacket& packet, Ticks end) const;
    bool CutSubtitle(const Output& output, AVPacket& packet, Ticks end) const;

    const Programme m_programme;
    std::vector<Output> m_outputs;
    size_t m_piece = 0;
    Ticks m_place = 0;    // where that piece begins
    Ticks m_position = 0; // of the last seek
    bool m_hasPicture = false, m_hasEnded = false;
    std::unique_ptr<PieceInput> m_input;
    std::deque<PacketPtr> m_ahead; // of the piece
};
} // namespace Discs
