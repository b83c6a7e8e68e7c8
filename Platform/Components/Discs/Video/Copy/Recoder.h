// Encodes the pictures of units that follow each other again, more coarsely. Each unit gets its own pictures back.
#pragma once

#include "CopySettings.h"
#include "UnitPacks.h"

#include <deque>

namespace Discs
{
// A unit on its way into the copy.
struct UnitInWork
{
    UnitPacks packs;
    bool endsRun = false; // no later unit goes on with its pictures
    bool isDone = false;
    bool isEncoded = false; // though maybe in vain

    CodedPictures source = {};
    NewPictures made = {};
    int64_t firstNumber = 0; // the encoder's, of the picture that is shown first
};

class Recoder
{
public:
    explicit Recoder(const CopySettings& settings);

    // The quantisers are multiplied by the coarseness; without one, the unit stays as it is. So does a still, and one
    // that lacks pictures or can't be decoded. The unit must live until it is done, which may take the next one, or
    // Drain.
    void Put(UnitInWork& unit, std::optional<double> coarseness);
    void Drain();

private:
    struct Format
    {
        int width = 0, height = 0;
        bool isMpeg2 = false, hasFields = false;
        bool operator==(const Format&) const = default;
    };
    std::vector<FramePtr> Decode(ByteView stream, const CodedPictures& coded);
    void OpenEncoder(const Format& format);
    int Quantise(double quantiser);
    void Encode(const AVFrame* picture);
    void Take(const AVPacket& packet);

    const CopySettings m_settings;
    Media::CodecPtr m_decoder, m_encoder;
    Format m_format; // of the encoder
    int64_t m_nextNumber = 0;
    double m_rounding = 0; // what the whole quantisers have left out so far
    std::deque<UnitInWork*> m_waiting;
};
} // namespace Discs
