/*
 * Prepares subtitles to be burnt into a film's pictures. AddSubtitles reads the files through the
 * engine of KaSubtitle.dll and sorts their items: texts are gathered in one Script, pictures in a
 * PictureTrack for each file that has them. The script becomes a chain of FFmpeg filters in
 * steps->more, and the tracks a function in steps->draw that blends them into each picture it is
 * given. In between, times are milliseconds counted from the start that was passed in.
 */
#include "BurntSubtitles.h"

#include "SubtitleText.h"

#include <KavoServices.h>

#include <algorithm>
#include <charconv>
#include <cmath>

extern "C"
{
#include <libavutil/csp.h>
#include <libswscale/swscale.h>
}

namespace Media
{
namespace
{
constexpr int MediaTimePerMillisecond = 10'000;

struct EngineDeleter
{
    // The engine comes from another module and is ended by its own method, not by delete.
    void operator()(IKaSubtitleEngine* engine) const { engine->Destroy(); }
};
using EnginePtr = std::unique_ptr<IKaSubtitleEngine, EngineDeleter>;

EnginePtr CreateEngine()
{
    const HMODULE library = LoadLibraryW(L"KaSubtitle.dll");
    const auto create =
        library ? reinterpret_cast<CreateKaSubtitleFunction>(GetProcAddress(library, "CreateKaSubtitle")) : nullptr;
    IKaSubtitleEngine* engine = nullptr;
    // A missing library, a missing function and a refused creation all end in the same error. The
    // library stays loaded, since the engine's code lies in it.
    if (!create || !create(&engine))
        AtlThrow(E_HANDLE);
    return EnginePtr(engine);
}

using ItemPtr = std::unique_ptr<KaSubtitleItem>;

// ----------------------------------------------------------------------------------------------------------- texts
// Whether a number of a script is a colour, of a style or a tag: transparency has numbers, too.
bool IsColor(std::string_view before, std::string_view digits, std::string_view behind)
{
    // Tags are "\c" or have one character in between, such as "\3c". "\alpha" and "\1a" don't
    // match, so their numbers stay as they are.
    const bool isOfTag =
        before.ends_with("\\c") || (before.size() > 2 && before.ends_with('c') && before[before.size() - 3] == '\\');
    // In a style, a colour is recognised by its eight digits between two commas.
    return !digits.empty() && (isOfTag || (digits.size() == 8 && before.ends_with(',') && behind.starts_with(',')));
}

// The library's text renderer knows the colours of SD alone. Elsewhere it gets the film's planes as green, blue and
// red, and a script whose colours stand for what is to be in each. Empty: there are none but greys, which are the same.
std::string WriteForPlanes(std::string_view script, const AVLumaCoefficients& luma)
{
    std::string written;
    bool isColored = false;
    size_t rest = 0;
    for (size_t at = 0; (at = script.find("&H", at)) != script.npos;)
    {
        const std::string_view before = script.substr(0, at);
        // From here on, the position is that of the first digit, so the search goes on behind this
        // "&H" even if the number is skipped.
        const char* const first = script.data() + (at += 2);
        uint32_t code = 0; // transparency, blue, green, red
        // Reading stops at the first character that isn't a hexadecimal digit, or after eight:
        // "&HFF&" gives the digits "FF" and pure red.
        const char* const end = std::from_chars(first, first + std::min<size_t>(8, script.size() - at), code, 16).ptr;
        const std::string_view digits(first, static_cast<size_t>(end - first));
        if (!IsColor(before, digits, script.substr(at + digits.size())))
            continue;
        const double red = (code & 0xFF) / 255.0, green = (code >> 8 & 0xFF) / 255.0,
                     blue = (code >> 16 & 0xFF) / 255.0;
        // This is the usual conversion to limited range, with luma from 16 to 235 and chroma
        // around 128. The blue place takes Cb, the green one luma and the red one Cr. With the
        // weights of BT.709, pure red has y = 0.2126, which gives luma 63, Cb 102 and Cr 240:
        // "000000FF" becomes "00663FF0".
        const double kr = av_q2d(luma.cr), kb = av_q2d(luma.cb), y = kr * red + av_q2d(luma.cg) * green + kb * blue;
        const auto toByte = [](double value) { return static_cast<int>(std::lround(value)); };
        written += script.substr(rest, at - rest);
        written +=
            FormatNarrow("%02X%02X%02X%02X", static_cast<int>(code >> 24), toByte(128 + 112 * (blue - y) / (1 - kb)),
                         toByte(16 + 219 * y), toByte(128 + 112 * (red - y) / (1 - kr)));
        // Everything before this position has been written; the text between two colours is copied
        // along with the next one.
        rest = at += digits.size();
        // One real colour is enough to need the rewritten script, greys included.
        isColored |= red != green || green != blue;
    }
    return isColored ? written.append(script.substr(rest)) : std::string();
}

// A script for the library's own text renderer.
class Script
{
public:
    // The script's height is always 576, so font sizes mean the same for every film, and its width
    // follows the picture: 1920 by 1080 gives 1024. ScaleX makes up for pixels that aren't square:
    // at 64:45 it is 70.31, so that letters keep their shape when the picture is stretched.
    // Outline and margins follow from the font size and the script's size.
    Script(const SubtitleFont& font, const PictureFormat& picture) : m_subRip(MakeSubRip(), {1, 1000})
    {
        const int height = 576, width = static_cast<int>(av_rescale(picture.width, height, picture.height));
        // The colour has red in its third byte, while a script wants blue first: 0xFFCC00 is
        // written as "&H0000CCFF".
        const ULONG c = font.color;
        std::string name = Utf8FromWide(font.name);
        // A comma or a line break in the name would shift or split the fields of the style.
        std::erase_if(name, [](char letter) { return letter == ',' || static_cast<unsigned char>(letter) < ' '; });
        m_text =
            FormatNarrow("[Script Info]\nScriptType: v4.00+\nPlayResX: %d\nPlayResY: %d\nScaledBorderAndShadow: yes\n"
                         "\n[V4+ Styles]\nFormat: Name, Fontname, Fontsize, PrimaryColour, OutlineColour, BackColour, "
                         "ScaleX, BorderStyle, Outline, Shadow, Alignment, MarginL, MarginR, MarginV\n"
                         "Style: Default,%s,%.2f,&H00%02X%02X%02X,&H00000000,&H80000000,%.2f,1,%.2f,0,2,%d,%d,%d\n"
                         "\n[Events]\nFormat: Layer, Start, End, Style, Name, MarginL, MarginR, MarginV, Effect, "
                         "Text\n",
                         width, height, name.c_str(), font.size, c & 0xFF, c >> 8 & 0xFF, c >> 16 & 0xFF,
                         100 / av_q2d(picture.pixelAspect), font.size / 16, width / 20, width / 20, height / 20);
    }

    // Milliseconds.
    void Add(LONGLONG start, LONGLONG end, const std::wstring& words)
    {
        const std::string utf8 = Utf8FromWide(words);
        const PacketPtr packet = NewPacket();
        // A text longer than the limit is cut off there.
        Check(av_new_packet(packet.get(), static_cast<int>(std::min(utf8.size(), SubtitleText::LongestText))));
        memcpy(packet->data, utf8.data(), static_cast<size_t>(packet->size));
        packet->pts = start;
        packet->duration = end - start;
        Subtitle subtitle;
        // What ends at or before the start is never seen. The decoder turns the SubRip markup of
        // the rest into lines of a script.
        if (end <= 0 || !m_subRip.Decode(*packet, subtitle))
            return;
        for (std::string_view line : m_subRip.GetLines(subtitle))
        {
            // "order,layer,style,name,…": the order gives way to the times.
            line.remove_prefix(std::min(line.size(), line.find(',') + 1));
            const size_t layer = std::min(line.size(), line.find(','));
            // From 1000 to 2500 ms, "0,0,Default,,0,0,0,,Hello" becomes "Dialogue:
            // 0,0:00:01.00,0:00:02.50,Default,,0,0,0,,Hello". A subtitle that is already running
            // at the start begins at 0.
            m_text += "Dialogue: " + std::string(line.substr(0, layer)) + "," + Time(std::max<LONGLONG>(0, start)) +
                      "," + Time(end) + std::string(line.substr(layer)) + "\n";
            m_hasLines = true;
        }
    }

    // As filters; empty when nothing is to be shown.
    std::string GetFilters(AVColorSpace matrix) const
    {
        if (!m_hasLines)
            return {};
        const AVLumaCoefficients* const luma = av_csp_luma_coeffs_from_avcsp(matrix);
        const AVRational redOfSd{299, 1000};
        // An unknown matrix, or one with SD's weight for red, needs no detour, and neither does a
        // script with nothing but greys.
        const std::string forPlanes =
            luma && av_cmp_q(luma->cr, redOfSd) != 0 ? WriteForPlanes(m_text, *luma) : std::string();
        std::string address = MakeDataAddress(forPlanes.empty() ? m_text : forPlanes);
        // The quotes are used up when the filter chain is parsed. The options are split at colons
        // after that, so the address's colon needs its own backslash.
        address.insert(address.find(':'), "\\");
        const std::string filter = "subtitles=filename='" + address + "'";
        // Luma is merged into the green plane, Cb into blue and Cr into red, and the second merge
        // takes them back. Chroma is enlarged by repeating each value and reduced by averaging, so
        // where no text lies, four copies of 100 become 100 again.
        return forPlanes.empty()
                   ? filter
                   : "format=yuv420p,scale=flags=neighbor,format=yuv444p,mergeplanes=format=gbrp:map1p=1:map2p=2," +
                         filter + ",mergeplanes=format=yuv444p:map1p=1:map2p=2,scale=flags=area,format=yuv420p";
    }

private:
    static const AVCodecParameters& MakeSubRip()
    {
        static CStreamParameters parameters;
        parameters->codec_type = AVMEDIA_TYPE_SUBTITLE;
        parameters->codec_id = AV_CODEC_ID_SUBRIP;
        return *parameters;
    }
    static std::string Time(LONGLONG milliseconds)
    {
        // The last digit of the milliseconds is cut off: 3725670 gives 372567 hundredths and so
        // "1:02:05.67". Callers pass no negative times.
        const LONGLONG hundredths = milliseconds / 10;
        return FormatNarrow("%lld:%02d:%02d.%02d", hundredths / 360000, static_cast<int>(hundredths / 6000 % 60),
                            static_cast<int>(hundredths / 100 % 60), static_cast<int>(hundredths % 100));
    }

    SubtitleText m_subRip;
    std::string m_text;
    // The text has its header from the beginning, so its length can't tell whether there is
    // anything to show.
    bool m_hasLines = false;
};

// -------------------------------------------------------------------------------------------------------- pictures
// The pictures of one VobSub track, each decoded when its time has come.
class PictureTrack
{
public:
    PictureTrack(KaSubtitleItem* header, const PictureFormat& picture)
        : m_width(picture.width), m_height(picture.height), m_matrix(GetSourceColors(picture).matrix)
    {
        const AVCodec* const codec = avcodec_find_decoder(AV_CODEC_ID_DVD_SUBTITLE);
        Check(codec ? 0 : AVERROR_DECODER_NOT_FOUND);
        m_decoder = NewCodec(codec);
        // The header can hold the palette and the size of the picture the subtitles were made for,
        // and the decoder reads it while it is opened, so it has to be there before. A missing or
        // overlong one is left out.
        if (header && header->size > 0 && header->size < static_cast<LONGLONG>(SubtitleText::LongestText))
        {
            const auto size = static_cast<size_t>(header->size);
            // FFmpeg may read a little past the end, hence the zeroed padding. The memory belongs
            // to the decoder from here on and is freed with it.
            m_decoder->extradata = static_cast<uint8_t*>(av_mallocz(size + AV_INPUT_BUFFER_PADDING_SIZE));
            Check(m_decoder->extradata ? 0 : AVERROR(ENOMEM));
            memcpy(m_decoder->extradata, header->data, size);
            m_decoder->extradata_size = static_cast<int>(size);
        }
        Check(OpenCodec(m_decoder.get(), codec));
    }
    // Events must be added in the order of their start, because Draw searches by halves, and
    // before the first Draw, because m_current points into the vector.
    void Add(LONGLONG start, LONGLONG end, ItemPtr item) { m_events.push_back({start, end, std::move(item)}); }

    void Draw(AVFrame& picture, LONGLONG time)
    {
        // The last event that has started counts: with starts at 1000 and 4000, the time 4500
        // finds the second. If two overlap, the later one replaces the earlier. The end itself no
        // longer belongs to an event.
        const auto later = std::ranges::upper_bound(m_events, time, {}, &Event::start);
        const Event* const event = later == m_events.begin() ? nullptr : &*(later - 1);
        if (!event || time >= event->end)
            return;
        if (event != m_current)
        {
            m_marks.clear();
            // The event is noted before it is decoded, so a damaged one isn't tried again for
            // every picture. The marks are kept until another event is due.
            m_current = event;
            Decode(*event);
        }
        for (const Mark& mark : m_marks)
            Blend(picture, mark);
    }

private:
    struct Event
    {
        LONGLONG start, end; // milliseconds
        ItemPtr item;
    };
    struct Mark
    {
        FramePtr picture; // YUVA420P
        int x, y;
    };
    struct ScalerDeleter
    {
        void operator()(SwsContext* scaler) const { sws_freeContext(scaler); }
    };

    void Decode(const Event& event)
    {
        const PacketPtr packet = NewPacket();
        // At most 1 MiB of an item is decoded.
        Check(av_new_packet(packet.get(), static_cast<int>(std::min<LONGLONG>(event.item->size, 1 << 20))));
        memcpy(packet->data, event.item->data, static_cast<size_t>(packet->size));
        Subtitle subtitle;
        int got = 0;
        if (avcodec_decode_subtitle2(m_decoder.get(), &subtitle, &got, packet.get()) < 0 || !got)
            return; // a damaged one isn't shown
        // Positions refer to the size the decoder knows, or else to 720 by 576. From 720 to a film
        // 1920 wide, the factor is 2.67.
        const double scaleX = m_decoder->width > 0 ? double(m_width) / m_decoder->width : m_width / 720.0;
        const double scaleY = m_decoder->height > 0 ? double(m_height) / m_decoder->height : m_height / 576.0;
        for (unsigned i = 0; i < subtitle.num_rects; ++i)
        {
            const AVSubtitleRect& rect = *subtitle.rects[i];
            if (rect.w <= 0 || rect.h <= 0 || !rect.data[0] || !rect.data[1])
                continue;
            // Sizes and positions are cut to even numbers, 7.9 to 6, because a chroma sample
            // covers two pixels each way and would otherwise be shifted against luma.
            const auto toEven = [](double value) { return static_cast<int>(value / 2) * 2; };
            FramePtr mark = NewFrame();
            mark->format = AV_PIX_FMT_YUVA420P;
            // The inner max keeps the upper bound from falling below 2, which std::clamp doesn't
            // allow.
            mark->width = std::clamp(toEven(rect.w * scaleX), 2, std::max(2, m_width));
            mark->height = std::clamp(toEven(rect.h * scaleY), 2, std::max(2, m_height));
            Check(av_frame_get_buffer(mark.get(), 0));
            const std::unique_ptr<SwsContext, ScalerDeleter> scaler(
                sws_getContext(rect.w, rect.h, AV_PIX_FMT_RGB32, mark->width, mark->height, AV_PIX_FMT_YUVA420P,
                               SWS_BILINEAR | SWS_FULL_CHR_H_INP, nullptr, nullptr, nullptr));
            if (!scaler)
                throw std::bad_alloc();
            constexpr int one = 1 << 16;
            // The source is RGB in full range, the result has limited range and the film's own
            // matrix. Brightness 0 and the two ones, in 16.16 fixed point, leave the picture
            // otherwise unchanged.
            sws_setColorspaceDetails(scaler.get(), sws_getCoefficients(SWS_CS_DEFAULT), 1,
                                     sws_getCoefficients(m_matrix), 0, 0, one, one);
            const FramePtr colored = NewFrame(); // for the library converts palettes to the colours of SD alone
            colored->format = AV_PIX_FMT_RGB32;
            colored->width = rect.w;
            colored->height = rect.h;
            Check(av_frame_get_buffer(colored.get(), 0));
            const auto* const palette = reinterpret_cast<const uint32_t*>(rect.data[1]);
            for (int y = 0; y < rect.h; ++y)
            {
                const uint8_t* const line = rect.data[0] + ptrdiff_t{y} * rect.linesize[0];
                // Each byte is an index into a palette of 32-bit colours with alpha, which are
                // laid out as RGB32 wants them.
                std::transform(line, line + rect.w,
                               reinterpret_cast<uint32_t*>(colored->data[0] + ptrdiff_t{y} * colored->linesize[0]),
                               [&](uint8_t color) { return palette[color]; });
            }
            Check(sws_scale(scaler.get(), colored->data, colored->linesize, 0, rect.h, mark->data, mark->linesize));
            m_marks.push_back({std::move(mark), toEven(rect.x * scaleX), toEven(rect.y * scaleY)});
        }
    }

    static void Blend(AVFrame& picture, const Mark& mark)
    {
        for (int plane = 0; plane < 3; ++plane)
        {
            const int shift = plane ? 1 : 0;
            // What sticks out on the right or at the bottom is cut off. A mark that lies wholly
            // outside gives a width or height that isn't positive, and the loops don't run.
            const int width = std::min(mark.picture->width, picture.width - mark.x) >> shift;
            const int height = std::min(mark.picture->height, picture.height - mark.y) >> shift;
            for (int y = 0; y < height; ++y)
            {
                const uint8_t* from = mark.picture->data[plane] + y * mark.picture->linesize[plane];
                // Alpha has the full size, so chroma takes every second value of every second
                // line.
                const uint8_t* alpha = mark.picture->data[3] + (y << shift) * mark.picture->linesize[3];
                uint8_t* to =
                    picture.data[plane] + (y + (mark.y >> shift)) * picture.linesize[plane] + (mark.x >> shift);
                // Alpha 0 keeps the film's value and 255 replaces it: from 100 towards 200 at
                // alpha 128 gives 100 + 12800 / 255 = 150.
                for (int x = 0; x < width; ++x)
                    to[x] = static_cast<uint8_t>(to[x] + (from[x] - to[x]) * alpha[x << shift] / 255);
            }
        }
    }

    const int m_width, m_height;
    const AVColorSpace m_matrix;
    CodecPtr m_decoder;
    std::vector<Event> m_events;
    const Event* m_current = nullptr;
    std::vector<Mark> m_marks;
};
} // namespace

HRESULT AddSubtitles(const std::vector<SubtitleFile>& files, const SubtitleFont& font, REFERENCE_TIME start,
                     const PictureFormat& result, PictureSteps* steps)
{
    return Guarded([&]() -> HRESULT {
        // Without files, the engine isn't needed and the steps stay as they were.
        if (files.empty())
            return S_OK;
        const EnginePtr engine = CreateEngine();
        // A start of 50,000,000 is 5000 ms, so an item at 6000 ms is shown at 1000.
        const LONGLONG zero = start / MediaTimePerMillisecond;
        Script script(font, result);
        // The tracks are shared because the function in steps->draw holds copies of these pointers
        // and needs the tracks after this call has returned.
        std::vector<std::shared_ptr<PictureTrack>> pictures;
        for (LONG track = 0; const SubtitleFile& file : files)
        {
            // One unreadable file ends the whole call. The steps are only written after the last
            // file, so they are unchanged then.
            if (!engine->Open(file.path.c_str(), 0))
                return HRESULT_FROM_WIN32(ERROR_INVALID_DATA);
            if (file.fromRate > 0)
            {
                engine->SetFrameRate(static_cast<float>(file.fromRate));
                if (file.toRate > 0)
                    engine->SetFramerateConversion(track, 0, static_cast<float>(file.fromRate),
                                                   static_cast<float>(file.toRate));
            }
            engine->SetTimeDelay(track, 0, file.delay);
            engine->SetTimeRange(track, track, file.begin, file.end);
            // Starts as null, so a track without a header simply gives PictureTrack none.
            KaSubtitleItem* next = nullptr;
            engine->GetHeaderItem(track, &next);
            const ItemPtr header(next);
            std::shared_ptr<PictureTrack> drawn;
            for (LONGLONG from = 0, duration = 0; engine->GetNextItem(track, &from, &duration, &next);)
            {
                // The item is owned at once, so it is freed even if adding it throws.
                ItemPtr item(next);
                // An item without data is a text. A decoder is only opened at a file's first
                // picture.
                if (!item->size)
                    script.Add(from - zero, from - zero + duration, item->text);
                else
                {
                    if (!drawn)
                        pictures.push_back(drawn = std::make_shared<PictureTrack>(header.get(), result));
                    drawn->Add(from - zero, from - zero + duration, std::move(item));
                }
            }
            ++track;
        }
        steps->more = script.GetFilters(GetSourceColors(result).matrix);
        if (!pictures.empty())
        {
            // Drawing changes the tracks' decoded marks without a lock, so the function must not
            // run twice at the same time.
            steps->draw = [pictures](AVFrame& picture, REFERENCE_TIME time) {
                for (const auto& track : pictures)
                    track->Draw(picture, time / MediaTimePerMillisecond);
            };
        }
        return S_OK;
    });
}
} // namespace Media
