/*
 * Turns subtitle packets into script lines and writes those lines again as text of another kind.
 * The constructor opens the decoder first, because the header that the decoder makes is what the
 * encoder needs; without such a header the encoder stays closed and Encode gives nothing. A packet
 * goes through Decode, then GetLines, then Encode, and the lines keep their leading fields on the
 * way, so that FindField can cut them at both ends. TellEnd uses the same decoder to get a missing
 * duration. Apart from the class, FindScreenChange walks through the raw segments of picture
 * subtitles without decoding them.
 */
#include "SubtitleText.h"

#include "Probe.h"
#include "ScriptText.h"
#include "Windows/ThreadLocale.h"

#include <algorithm>
#include <span>
#include <sstream>

extern "C"
{
#include <libavutil/base64.h>
#include <libavutil/intreadwrite.h>
}

namespace Media
{
namespace
{
// A line is "order,layer,style,name,margin,margin,margin,effect,text".
size_t FindField(std::string_view line, int field)
{
    size_t at = 0;
    // Where no comma is left, find gives npos, min turns that into the length, and the + 1 ends
    // the loop; the last min brings the result back to the length. So a line with too few fields
    // gives an empty rest. In "0,0,Main,..." field 2 begins at 4.
    while (field-- > 0 && at < line.size())
        at = std::min(line.size(), line.find(',', at)) + 1;
    return std::min(at, line.size());
}
constexpr int Style = 2, Text = 8;

// A size means nothing without the scale of its file: all styles of a script get the usual one.
std::string LevelSizes(const std::string& script)
{
    std::istringstream lines(script);
    std::string level;
    int size = 2;
    for (std::string line; std::getline(lines, line); level += line + '\n')
    {
        // The commas before the word give the index of the size: two in "Format: Name, Fontname,
        // Fontsize". Until such a line comes, 2 holds.
        if (line.starts_with("Format:"))
            size = static_cast<int>(std::ranges::count(line.substr(0, line.find("Fontsize")), ','));
        if (!line.starts_with("Style:"))
            continue;
        constexpr size_t behind = std::string_view("Style:").size();
        const size_t at = behind + FindField(std::string_view(line).substr(behind), size);
        // Without a comma or CR behind it, the count is larger than the rest and replace takes all
        // up to the end. "Style: Main,Arial,40,0" becomes "Style: Main,Arial,16,0".
        line.replace(at, line.find_first_of(",\r", at) - at, "16");
    }
    return level;
}

// A SubRip text ends at an empty line. The others end as in its files, whatever the encoder's version.
std::string LeaveOutEmptyLines(std::string_view text)
{
    std::istringstream lines{std::string(text)};
    std::string kept;
    for (std::string line; std::getline(lines, line);)
    {
        std::erase(line, '\r');
        // Spaces alone count as empty. The break goes before a line, not behind it, so "a\n \nb\n"
        // becomes "a\r\nb" with nothing at its end.
        if (line.find_first_not_of(' ') != line.npos)
            kept += (kept.empty() ? "" : "\r\n") + line;
    }
    return kept;
}
} // namespace

bool StandsUntilNext(AVCodecID codec)
{
    return codec == AV_CODEC_ID_HDMV_PGS_SUBTITLE || codec == AV_CODEC_ID_DVB_SUBTITLE;
}

// Both are segments: a mark (DVB only), the kind, the page (DVB only), the length, the data.
std::optional<ScreenChange> FindScreenChange(AVCodecID codec, const AVPacket& packet)
{
    const bool isDvb = codec == AV_CODEC_ID_DVB_SUBTITLE;
    const size_t kind = isDvb ? 1 : 0, head = isDvb ? 6 : 3;
    std::span<const uint8_t> rest(packet.data, static_cast<size_t>(packet.size));
    if (isDvb && rest.size() > 2 && rest[0] == 0x20) // a head that the library's reader leaves on some
        rest = rest.subspan(2);
    while (rest.size() >= head)
    {
        // The length is the last two bytes of either head, big-endian: bytes 4 and 5 for DVB, 1
        // and 2 for the other.
        const size_t length = AV_RB16(&rest[head - 2]);
        // A segment that claims more than is there gets the rest, which also ends the loop.
        const auto data = rest.subspan(head, std::min(length, rest.size() - head));
        if (isDvb && rest[kind] == 0x10 && data.size() >= 2)
            return ScreenChange{(data[1] & 0x0C) != 0, data.size() == 2};
        // Eleven bytes, for data[10] is read.
        if (!isDvb && rest[kind] == 0x16 && data.size() >= 11)
            return ScreenChange{data[7] != 0, data[10] == 0};
        rest = rest.subspan(head + data.size());
    }
    return {};
}

std::string MakeDataAddress(std::string_view text)
{
    // The size includes the ending zero, 9 for a text of 4 bytes. c_str() below stops there, so
    // the zero doesn't get into the address.
    std::string coded(AV_BASE64_SIZE(text.size()), '\0');
    av_base64_encode(coded.data(), static_cast<int>(coded.size()), reinterpret_cast<const uint8_t*>(text.data()),
                     static_cast<int>(text.size()));
    return std::string("data:text/plain;base64,") + coded.c_str();
}

SubtitleText::SubtitleText(const AVCodecParameters& source, AVRational timeBase, AVCodecID target)
{
    const AVCodec* const codec = avcodec_find_decoder(source.codec_id);
    Check(codec ? 0 : AVERROR_DECODER_NOT_FOUND);
    m_decoder = NewCodec(codec);
    Check(avcodec_parameters_to_context(m_decoder.get(), &source));
    // Belongs before the opening, like all that the decoder is to know from its start.
    m_decoder->pkt_timebase = timeBase;
    Check(OpenCodec(m_decoder.get(), codec));
    const AVCodec* const encoder = avcodec_find_encoder(target);
    Check(encoder ? 0 : AVERROR_ENCODER_NOT_FOUND);
    m_encoder = NewCodec(encoder);
    m_encoder->time_base = {1, 1000};
    if (const int size = m_decoder->subtitle_header_size; size > 0)
    {
        const std::string header =
            LevelSizes({reinterpret_cast<const char*>(m_decoder->subtitle_header), static_cast<size_t>(size)});
        // The context frees this with the library's own function, so it must come from the
        // library's allocator. The ending zero is copied but not counted in the size.
        m_encoder->subtitle_header = static_cast<uint8_t*>(av_memdup(header.c_str(), header.size() + 1));
        Check(m_encoder->subtitle_header ? 0 : AVERROR(ENOMEM));
        m_encoder->subtitle_header_size = static_cast<int>(header.size());
        Check(OpenCodec(m_encoder.get(), encoder));
    }
}

bool SubtitleText::Decode(const AVPacket& packet, Subtitle& out)
{
    if (packet.size > static_cast<int>(LongestText))
        return false;
    const auto decode = [&](const AVPacket& coded) {
        const CPlainLocale locale;
        int got = 0;
        return avcodec_decode_subtitle2(m_decoder.get(), &out, &got, const_cast<AVPacket*>(&coded)) >= 0 && got;
    };
    const auto decodeText = [&](const std::string& text) {
        // A packet of its own has the zeroed padding that decoders may read beyond the end, which
        // a string lacks. The copied properties keep the times.
        const PacketPtr readable = NewPacket();
        Check(av_new_packet(readable.get(), static_cast<int>(text.size())));
        memcpy(readable->data, text.data(), text.size());
        Check(av_packet_copy_props(readable.get(), &packet));
        return decode(*readable);
    };
    const bool isText = m_decoder->codec_descriptor->props & AV_CODEC_PROP_TEXT_SUB;
    // Pictures are no text to clean or convert, and an empty packet has none.
    if (!isText || packet.size <= 0)
        return decode(packet);
    std::string text(reinterpret_cast<const char*>(packet.data), static_cast<size_t>(packet.size));
    if (m_decoder->codec_id == AV_CODEC_ID_SUBRIP)
        text = LeaveOutEmptyLines(text);
    if (decodeText(text))
        return true;
    // The decoder takes only UTF-8, but texts of old files are in the Western code page.
    const std::string utf8 = Utf8FromWide(ReadText(text));
    // If the conversion changed nothing, a second try would fail like the first.
    return utf8 != text && decodeText(utf8);
}

std::vector<std::string> SubtitleText::GetLines(const Subtitle& subtitle) const
{
    std::vector<std::string> lines;
    for (unsigned i = 0; i < subtitle.num_rects; ++i)
    {
        // Rectangles with a picture have no script line; they count as empty and are left out
        // below.
        const std::string_view line = subtitle.rects[i]->ass ? subtitle.rects[i]->ass : "";
        const size_t text = FindField(line, Text);
        const std::string readable = GetReadable(line.substr(text), m_decoder->codec_id == AV_CODEC_ID_ASS);
        if (!readable.empty())
            lines.push_back(std::string(line.substr(0, text)) + readable);
    }
    return lines;
}

// A time that only says "until the next" is none.
void SubtitleText::TellEnd(AVPacket& packet, AVRational timeBase)
{
    constexpr int64_t LongestTime = 600'000;
    constexpr AVRational milliseconds{1, 1000};
    // Ten minutes or more count as no end, as does 0. In units of 1/90000, a duration of 180000 is
    // 2000 ms and stays.
    const int64_t told = av_rescale_q(packet.duration, timeBase, milliseconds);
    if (told > 0 && told < LongestTime)
        return;
    Subtitle subtitle;
    int64_t shown = Decode(packet, subtitle) ? subtitle.end_display_time : 0;
    if (shown <= 0 || shown >= LongestTime)
        shown = UsualTime;
    // The usual 3000 ms become 270000 in units of 1/90000.
    packet.duration = av_rescale_q(shown, milliseconds, timeBase);
}

std::string SubtitleText::Encode(const std::vector<std::string>& lines)
{
    if (!avcodec_is_open(m_encoder.get()) || lines.empty())
        return {};
    using Encoder = StyledText::Encoder;
    StyledText styled(m_encoder->codec_id == AV_CODEC_ID_MOV_TEXT ? Encoder::Mp4 : Encoder::SubRip,
                      m_decoder->codec_id == AV_CODEC_ID_SUBRIP);
    std::vector<std::string> seen;
    for (const std::string_view line : lines)
    {
        if (styled.IsFull())
            break;
        const std::string_view readable = line.substr(FindField(line, Text));
        // Compared without tags, so that a line repeated in another style, as for a shadow, is
        // written once.
        std::string plain = RemoveTags(readable);
        if (std::ranges::find(seen, plain) != seen.end())
            continue;
        const size_t style = FindField(line, Style);
        styled.Add(readable, line.substr(style, line.find(',', style) - style));
        seen.push_back(std::move(plain));
    }
    // The encoder gets one event: the leading fields of the first line, then the text of all of
    // them.
    std::string all = lines[0].substr(0, FindField(lines[0], Text)) + styled.Get();
    // Rectangle and subtitle borrow local memory, so they mustn't be given to avsubtitle_free.
    AVSubtitleRect rect{};
    rect.type = SUBTITLE_ASS;
    rect.ass = all.data();
    AVSubtitleRect* rects[] = {&rect};
    AVSubtitle subtitle{};
    subtitle.num_rects = 1;
    subtitle.rects = rects;
    m_buffer.resize(LongestText);
    const CPlainLocale locale;
    const int size = avcodec_encode_subtitle(m_encoder.get(), m_buffer.data(), LongestText, &subtitle);
    const std::string_view written(reinterpret_cast<const char*>(m_buffer.data()),
                                   static_cast<size_t>(std::max(0, size)));
    // The text of MP4 is binary, with a length in front, so no bytes may be taken out of it.
    if (m_encoder->codec_id != AV_CODEC_ID_SUBRIP)
        return std::string(written);
    return LeaveOutEmptyLines(written);
}
} // namespace Media
