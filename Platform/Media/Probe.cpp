/*
 * Turns an opened media file into MediaFacts: container, duration, streams, tags, covers and
 * chapters, in names of our own. ProbeStream opens a stream and hands out the facts, while
 * DescribeMedia gathers them from the library's view of the file. Tables map the library's names
 * to ours, and helpers mend what the library gets wrong or can't tell, above all durations and
 * files that are cut off. Some helpers read the file directly and put its position back, as the
 * library goes on reading from there. Durations in the facts count 100 ns, those of the library
 * microseconds.
 */
#include "Probe.h"

#include "Media/LibraryTypes.h"
#include "ExifOrientation.h"
#include "Library.h"
#include "MediaFile.h"
#include "TiffPicture.h"

#include <KavoFilters.h>

#include <algorithm>
#include <cmath>
#include <span>

extern "C"
{
#include <libavutil/intreadwrite.h>
#include <libavutil/parseutils.h>
}

namespace Media
{
namespace
{
// Containers: the reader of the codec library, the name, and the components that open it. Single pictures have no name.
struct ContainerRow
{
    // One name is enough where the library lists several: "mov" also finds
    // "mov,mp4,m4a,3gp,3g2,mj2".
    const char* reader;
    // Null makes DescribeMedia treat the file as a picture: no duration, no frame rate, and
    // streams of the kind Image.
    const wchar_t* name;
    std::initializer_list<CLSID> components;
};
constexpr ContainerRow Containers[] = {
    {"mov", L"MPEG4", {CLSID_KavoMP4Splitter}},
    {"matroska", L"MATROSKA", {CLSID_KavoMKVSplitter}},
    {"avi", L"AVI", {CLSID_KavoMP4Splitter, CLSID_AviSplitter}},
    {"asf", L"ASF", {CLSID_WMAsfReader, CLSID_StreamBufferSource}}, // the latter for recordings
    {"flv", L"FLV", {CLSID_KavoFLVSplitter}},
    {"ogg", L"OGG", {CLSID_KavoOggSplitter}},
    {"mpeg", L"MPEG2_PS", {CLSID_KavoMPEG2Splitter}},
    {"mpegts", L"MPEG2_TS", {CLSID_KavoMPEG2Splitter}},
    {"dv", L"DV", {CLSID_KavoESParser}},
    {"h264", L"H264", {CLSID_KavoESParser}},
    {"wtv", L"WTV", {CLSID_StreamBufferSource}},
    {"wav", L"WAVE", {CLSID_KavoESParser, CLSID_WaveParser}},
    {"aiff", L"AIFF", {CLSID_KavoESParser}},
    {"aac", L"AAC_ADTS", {CLSID_KavoESParser}},
    {"mp3", L"MP3", {CLSID_KavoESParser}},
    {"ac3", L"AC3", {CLSID_KavoESParser}},
    {"eac3", L"AC3", {CLSID_KavoESParser}},
    {"amr", L"AMR", {CLSID_KavoESParser}},
    {"flac", L"FLAC", {CLSID_KavoESParser}},
    {"ape", L"APE", {CLSID_KavoESParser}},
    {"wv", L"WAVPACK", {CLSID_KavoESParser}},
    {"tta", L"TTA", {CLSID_KavoESParser}},
    {"dts", L"DTS", {CLSID_KavoESParser}},
    {"caf", L"CAF", {CLSID_KavoESParser}},
    {"au", L"AU", {CLSID_KavoESParser}},
    {"w64", L"WAVE", {CLSID_KavoESParser}},
    {"jpeg_pipe", nullptr, {CLSID_KavoPhotoSource}},
    {"png_pipe", nullptr, {CLSID_KavoPhotoSource}},
    {"bmp_pipe", nullptr, {CLSID_KavoPhotoSource}},
    {TiffReader, nullptr, {CLSID_KavoPhotoSource}},
    {"webp_pipe", nullptr, {CLSID_KavoPhotoSource}},
    {"gif", nullptr, {CLSID_KavoPhotoSource}},
};
static_assert(std::ranges::none_of(Containers, [](const ContainerRow& row) { return row.components.size() == 0; }),
              "what is known can also be opened");

// The first matching row counts. Null when the format is null or not in the table; such a file is
// still described, but without a container name.
const ContainerRow* FindContainer(const AVInputFormat* format)
{
    for (const ContainerRow& row : Containers)
    {
        if (format && av_match_name(row.reader, format->name))
            return &row;
    }
    return nullptr;
}

// Names where they differ from those of the codec library in capitals.
struct FormatRow
{
    AVCodecID codec;
    const wchar_t* name;
};
constexpr FormatRow Formats[] = {
    {AV_CODEC_ID_H264, L"AVC"},      {AV_CODEC_ID_MPEG1VIDEO, L"MPEG1"}, {AV_CODEC_ID_MPEG2VIDEO, L"MPEG2"},
    {AV_CODEC_ID_MJPEG, L"MJPEG"},   {AV_CODEC_ID_DVVIDEO, L"DV"},       {AV_CODEC_ID_MSMPEG4V3, L"MSMPEG4"},
    {AV_CODEC_ID_FLV1, L"SORENSON"}, {AV_CODEC_ID_AMR_NB, L"AMR"},       {AV_CODEC_ID_AMR_WB, L"AWB"},
    {AV_CODEC_ID_WMAV1, L"WMA"},     {AV_CODEC_ID_WMAV2, L"WMA"},        {AV_CODEC_ID_DVD_SUBTITLE, L"VOBSUB"},
    {AV_CODEC_ID_SUBRIP, L"SRT"},    {AV_CODEC_ID_MOV_TEXT, L"TEXT"},    {AV_CODEC_ID_HDMV_PGS_SUBTITLE, L"PGS"},
    {AV_CODEC_ID_AAC_LATM, L"AAC"},  {AV_CODEC_ID_GIF, L"GIF"},
};

// The two picture cases come before the table, because the same codec has another name in a film:
// MJPEG is "JPEG" as a picture and "MJPEG" as a video. What the table lacks gets the library's
// name in capitals, so "vp9" becomes "VP9", and every "pcm_" variant is just "PCM".
std::wstring GetFormatName(AVCodecID codec, bool isImage)
{
    if (codec == AV_CODEC_ID_NONE)
        return {};
    if (isImage && codec == AV_CODEC_ID_MJPEG)
        return L"JPEG";
    if (isImage && codec == AV_CODEC_ID_RAWVIDEO)
        return L"TIFF";
    const auto* row = std::ranges::find(Formats, codec, &FormatRow::codec);
    if (row != std::end(Formats))
        return row->name;
    std::wstring name = WideFromUtf8(avcodec_get_name(codec));
    if (name.starts_with(L"pcm_"))
        return L"PCM";
    std::ranges::transform(name, name.begin(), [](wchar_t c) { return c >= L'a' && c <= L'z' ? c - 32 : c; });
    return name;
}

// Refines the name of the row where one reader serves several kinds of file, by the brand, the
// first bytes, the packet size or the first stream.
std::wstring GetContainerName(const Input& input, const ContainerRow& row)
{
    const std::string_view reader = row.reader;
    const auto& head = input.Head();
    const AVCodecID firstCodec = input->nb_streams ? input->streams[0]->codecpar->codec_id : AV_CODEC_ID_NONE;
    if (reader == "mov")
    {
        const AVDictionaryEntry* entry = av_dict_get(input->metadata, "major_brand", nullptr, 0);
        const std::string_view brand = entry ? entry->value : "qt  "; // older than the brands
        return brand == "qt  "            ? L"MOV"
               : brand.starts_with("3gp") ? L"3GPP"
               : brand.starts_with("3g2") ? L"3GPP2"
                                          : row.name;
    }
    // MPEG-1 has the bits 0010 behind the start code and MPEG-2 has 01: a byte of 0x21 means
    // MPEG1, one of 0x44 stays MPEG2_PS.
    if (reader == "mpeg" && (head[4] & 0xF0) == 0x20) // of the first pack header
        return L"MPEG1";
    if (reader == "mpegts")
    {
        int64_t size = 0;
        av_opt_get_int(input->priv_data, "ts_packetsize", 0, &size);
        // Packets of 192 bytes are the usual 188 with a time stamp of four bytes in front. If the
        // option can't be read, size stays 0 and the plain name is used.
        return size == 192 ? L"MPEG2_TTS" : row.name;
    }
    if (reader == "mp3")
        return firstCodec == AV_CODEC_ID_MP1 ? L"MP1" : firstCodec == AV_CODEC_ID_MP2 ? L"MP2" : row.name;
    if (reader == "amr" && firstCodec == AV_CODEC_ID_AMR_WB)
        return L"AWB";
    return row.name ? row.name : L"";
}

// Tags by their names in the files; others are taken when their name is one of ours.
struct TagRow
{
    const char* key;
    const wchar_t* name;
    // The value then goes through ReadNumber, and the tag is left out if no number comes of it.
    bool isNumber = false;
};
// Keys are compared without regard to case. Several keys may lead to one name; the first that the
// file holds wins, not the first in this table.
constexpr TagRow Tags[] = {
    {"title", L"Title"},
    {"artist", L"Creator"},
    {"author", L"Creator"},
    {"album", L"Album"},
    {"album_artist", L"AlbumArtist"},
    {"album artist", L"AlbumArtist"}, // in APE tags
    {"albumartist", L"AlbumArtist"},
    {"genre", L"Genre"},
    {"composer", L"Composer"},
    {"comment", L"Comment"},
    {"track", L"TrackNumber", true},
    {"tracknumber", L"TrackNumber", true},
    {"tracktotal", L"NumberOfTracks", true},
    {"totaltracks", L"NumberOfTracks", true},
    {"disc", L"DiscNumber", true},
    {"discnumber", L"DiscNumber", true},
    {"date", L"ProductionYear", true},
    {"date_released", L"ProductionYear", true},
    {"year", L"ProductionYear", true},
    {"productionyear", L"ProductionYear", true},
    {"synopsis", L"Summary"},
    {"summary", L"Summary"},
    {"description", L"Subject"},
    {"subject", L"Subject"},
    {"TIT3", L"SubTitle"},
    {"subtitle", L"SubTitle"},
    {"director", L"Director"},
    {"producer", L"Producer"},
    {"studio", L"Studio"},
    {"publisher", L"Studio"},
    {"WOAF", L"OfficialWWW"},
    {"officialwww", L"OfficialWWW"},
    {"releasedate", L"ReleaseDate"},
    {"replaygain_track_gain", L"ReplayGainTrackGain"},
    {"replaygain_track_peak", L"ReplayGainTrackPeak"},
    {"replaygain_album_gain", L"ReplayGainAlbumGain"},
    {"replaygain_album_peak", L"ReplayGainAlbumPeak"},
    {"GracenoteFileID", L"GracenoteFileID"},
    {"GracenoteExtData", L"GracenoteExtData"},
};

// The first ones that stand together, at least so many.
std::wstring_view FindDigits(std::wstring_view text, size_t count)
{
    constexpr std::wstring_view Digits = L"0123456789";
    size_t from = 0, to = 0;
    // Goes from one run of digits to the next until one is long enough. With a count of 4,
    // "12.05.2003" gives "12", "05" and then "2003". When no run suffices, from reaches the end
    // and the result is empty.
    do
    {
        from = std::min(text.find_first_of(Digits, to), text.size());
        to = std::min(text.find_first_not_of(Digits, from), text.size());
    } while (from < text.size() && to - from < count);
    return text.substr(from, to - from);
}

// Adds to the tags that are there already and never replaces one, since emplace keeps the first
// value. So the order of calls decides: what the file says goes before what a stream says.
void TakeTags(const AVDictionary* metadata, MediaFacts& facts)
{
    std::map<std::wstring, std::wstring>& tags = facts.tags;
    const AVDictionaryEntry* entry = nullptr;
    while ((entry = av_dict_get(metadata, "", entry, AV_DICT_IGNORE_SUFFIX)))
    {
        // Checked before the table is searched, so that an overlong text counts under any key.
        facts.hasEndlessTexts |= strlen(entry->value) > LongestText;
        const auto* row =
            std::ranges::find_if(Tags, [&](const TagRow& tag) { return !av_strcasecmp(tag.key, entry->key); });
        if (row == std::end(Tags))
            continue;
        const std::wstring value = ReadText(entry->value), text = row->isNumber ? ReadNumber(row->name, value) : value;
        if (!text.empty())
            tags.emplace(row->name, text);
        // "3/12"
        const size_t slash = value.find(L'/');
        // The number itself was taken above, as ReadNumber stops at the slash; here "12" becomes
        // the total. A total that has come from a tag of its own before this one stays.
        if (row->name == std::wstring_view(L"TrackNumber") && slash != value.npos)
        {
            const std::wstring total = ReadNumber(L"NumberOfTracks", value.substr(slash + 1));
            if (!total.empty())
                tags.emplace(L"NumberOfTracks", total);
        }
    }
}

std::wstring GetText(const AVDictionary* metadata, const char* key)
{
    const AVDictionaryEntry* entry = av_dict_get(metadata, key, nullptr, 0);
    return entry ? ReadText(entry->value) : std::wstring();
}

// Gives two or three letters, or nothing if the language is unknown: "en-US" becomes "en",
// "eng,fre" becomes "eng".
std::wstring GetLanguage(const AVDictionary* metadata)
{
    std::wstring language = GetText(metadata, "language");
    if (language == L"und" || language.size() < 2)
        return {};
    if (language == L"sve") // old MOV files count their languages: this is the library's word for Swedish
        return L"swe";
    return language.substr(0, language.find_first_of(L",-_ ")).substr(0, 3);
}

bool IsCover(const AVStream& stream)
{
    return stream.disposition & (AV_DISPOSITION_ATTACHED_PIC | AV_DISPOSITION_TIMED_THUMBNAILS);
}

// The library puts the kind of a cover into its "comment". A cover without one counts as the
// front, one with an unknown word as other.
PictureFacts DescribePicture(const AVStream& stream)
{
    PictureFacts picture;
    const std::wstring kind = GetText(stream.metadata, "comment");
    picture.role = kind == L"Cover (back)"                    ? L"CoverArtBack"
                   : kind == L"Leaflet page"                  ? L"CoverArtBooklet"
                   : kind.empty() || kind == L"Cover (front)" ? L"CoverArtFront"
                                                              : L"CoverArtOther";
    const AVCodecID codec = stream.codecpar->codec_id;
    picture.mimeType = codec == AV_CODEC_ID_MJPEG ? L"image/jpeg" : L"image/" + WideFromUtf8(avcodec_get_name(codec));
    picture.description = GetText(stream.metadata, "title");
    const BYTE* const begin = stream.attached_pic.data;
    // A copy, so that the facts can outlive the file.
    picture.data = std::make_shared<std::vector<BYTE>>(begin, begin + stream.attached_pic.size);
    return picture;
}

// Wave and CAF files tell how many bytes of sound they have. The library counts only those that are there: what was cut
// off would never be missed.
LONGLONG GetSignalledDuration(const Input& input, const AVStream& stream)
{
    // Gives the duration that the header claims, but only if the file ends before its sound does;
    // otherwise 0, and the caller asks the library. It needs a seekable file and a codec with a
    // fixed number of bits per sample, as bytes can't be turned into time otherwise.
    const AVCodecParameters& sound = *stream.codecpar;
    const int64_t bitrate = static_cast<int64_t>(av_get_exact_bits_per_sample(sound.codec_id)) * sound.sample_rate *
                            sound.ch_layout.nb_channels;
    const bool isWave = av_match_name("wav", input->iformat->name), isCaf = av_match_name("caf", input->iformat->name);
    AVIOContext* const file = input->pb;
    if ((!isWave && !isCaf) || bitrate <= 0 || !file || !(file->seekable & AVIO_SEEKABLE_NORMAL))
        return 0;
    constexpr int64_t Unknown = 0x7FFFF000; // recorders that can't go back write some such number, or 0
    constexpr int MostChunks = 1000;
    // The library goes on reading from this position after us, so it is restored below.
    const int64_t position = avio_tell(file), end = avio_size(file);
    LONGLONG duration = 0;
    // Chunks begin behind the file header: "RIFF", a size and "WAVE" are 12 bytes, that of CAF has
    // 8.
    int64_t next = isWave ? 12 : 8;
    // The limit ends the walk through a file made of countless tiny chunks.
    for (int i = 0; i < MostChunks && next < end && avio_seek(file, next, SEEK_SET) == next; ++i)
    {
        const uint32_t name = avio_rl32(file);
        // Wave has 32 bits, little-endian; CAF has 64 bits, big-endian, where -1 stands for an
        // unknown size and ends the search.
        const int64_t size = isWave ? avio_rl32(file) : static_cast<int64_t>(avio_rb64(file));
        if (size < 0 || avio_feof(file))
            break;
        // Wave chunks of odd size are followed by a byte of padding. The sum saturates, because a
        // damaged CAF size could overflow it.
        next = av_sat_add64(avio_tell(file), size + (isWave ? size % 2 : 0));
        if (name != MKTAG('d', 'a', 't', 'a'))
            continue;
        // Stereo of 16 bits at 44,100 Hz has 1,411,200 bit/s. If the chunk claims 1,764,000 bytes
        // and the file ends earlier, the result is 100,000,000, which is 10 s.
        if (next > end && (isCaf || size < Unknown))
            duration = av_rescale(size, 8 * 10'000'000LL, bitrate);
        break;
    }
    avio_seek(file, position, SEEK_SET);
    return duration;
}

// In microseconds. Of FLV files that don't tell it the library takes the last time for it, and what was saved from a
// live stream begins hours behind 0. AVI files tell some number where their writer couldn't go back.
int64_t GetDuration(const Input& input)
{
    // These four bytes hold the RIFF size; all ones mean that it was never filled in.
    if (av_match_name("avi", input->iformat->name) && AV_RL32(&input.Head()[4]) == UINT32_MAX)
        return AV_NOPTS_VALUE;
    const bool beginsLate = av_match_name("flv", input->iformat->name) && input->start_time > AV_TIME_BASE &&
                            input->duration > input->start_time;
    // A recording that starts at 7,200 s and "lasts" 7,260 s has 60 s.
    return beginsLate ? input->duration - input->start_time : input->duration;
}

// Takes the first source that answers: the header of the sound, the stream's own duration, its
// text in Matroska, and last the duration of the whole file. 0 if that one is unknown, even where
// the stream tells its own.
LONGLONG GetStreamDuration(const Input& input, const AVStream& stream)
{
    if (const LONGLONG told = GetSignalledDuration(input, stream))
        return told;
    const int64_t whole = GetDuration(input);
    if (whole == AV_NOPTS_VALUE)
        return 0;
    const LONGLONG start = std::max<LONGLONG>(0, ToMediaTime(stream.start_time, stream.time_base));
    if (stream.duration != AV_NOPTS_VALUE)
    {
        const LONGLONG duration = std::max<LONGLONG>(0, ToMediaTime(stream.duration, stream.time_base));
        // ASF gives the time of the end here: with a start at 3 s, 63 s mean a duration of 60 s.
        const bool tellsEnd = av_match_name("asf", input->iformat->name) && start < duration;
        return tellsEnd ? duration - start : duration;
    }
    // Matroska tells when the last stream ends, be it subtitles. Most writers add texts that tell it of each.
    int64_t end = whole;
    const bool isMatroska = av_match_name("matroska", input->iformat->name);
    if (const auto* own = isMatroska ? av_dict_get(stream.metadata, "DURATION", nullptr, 0) : nullptr)
        av_parse_time(&end, own->value, true);
    // The text comes from the file and may claim anything, so it is kept between 0 and the whole.
    end = std::clamp<int64_t>(end, 0, std::max<int64_t>(0, whole));
    // Matroska tells an end, so the start goes off: a text of one minute and a start at 2 s give
    // 58 s. The factor turns microseconds into units of 100 ns.
    return std::max<LONGLONG>(0, end * 10 - (isMatroska ? start : 0));
}

// Of an Ogg file, as far as it is there; empty when none is found.
std::string ReadLastPage(AVIOContext& file)
{
    // A head of 27 bytes, up to 255 lengths, and as many parts of up to 255 bytes: 65,307 in all.
    // A tail of this size reaches back to the start of the last page.
    constexpr int LargestPage = 27 + 255 + 255 * 255;
    const int64_t position = avio_tell(&file);
    std::string end(LargestPage, '\0');
    avio_seek(&file, std::max<int64_t>(0, avio_size(&file) - LargestPage), SEEK_SET);
    const int read = avio_read(&file, reinterpret_cast<unsigned char*>(end.data()), LargestPage);
    avio_seek(&file, position, SEEK_SET);
    end.resize(static_cast<size_t>(std::max(read, 0)));
    const size_t begins = end.rfind("OggS");
    return begins == end.npos ? "" : end.substr(begins);
}

// Recordings may have several parts, one behind the other; the length told is that of the last one. The parts of an Ogg
// file have numbers.
bool MayHaveParts(const Input& input)
{
    constexpr size_t Number = 14;
    // Other formats say by a flag whether their times may jump.
    if (!av_match_name("ogg", input->iformat->name) || !input->pb)
        return input->iformat->flags & AVFMT_TS_DISCONT;
    const std::string last = ReadLastPage(*input->pb);
    // When no last page is found, the answer is yes, so that the duration counts as a guess.
    return last.size() < Number + 2 || AV_RL16(&last[Number]) != AV_RL16(&input.Head()[Number]);
}

// Where the page is marked as the last one, no more than a moment is missing.
bool EndsWithinPage(std::string_view page)
{
    // The byte at 26 tells how many lengths follow the head, and their sum is the size of the
    // content. Two lengths of 255 and 10 make a page of 27 + 2 + 265 = 294 bytes; if only 200 are
    // there, the file ends within it.
    constexpr size_t Flags = 5, Count = 26, HeadSize = 27;
    constexpr char IsLast = 4;
    // Less than a head is a cut page too, but an empty text means that none was found.
    if (page.size() < HeadSize)
        return !page.empty();
    const auto count = static_cast<unsigned char>(page[Count]);
    size_t size = HeadSize + count;
    for (const char part : page.substr(HeadSize, count))
        size += static_cast<unsigned char>(part);
    return !(page[Flags] & IsLast) && size > page.size();
}

// For files whose length is that of what they still have.
bool IsCutOff(const Input& input)
{
    // Where the end can't be reached nothing can be said, and the file passes for whole.
    AVIOContext* const file = input->pb;
    if (!file || !(file->seekable & AVIO_SEEKABLE_NORMAL))
        return false;
    if (av_match_name("ogg", input->iformat->name))
        return EndsWithinPage(ReadLastPage(*file));
    // An MP4 film in fragments counts no pictures at its beginning.
    const auto endsBehindFile = [&](const AVStream* stream) {
        // A stream without an index asks for entry -1 and gets null, which counts as not cut off.
        const AVIndexEntry* const last =
            avformat_index_get_entry(const_cast<AVStream*>(stream), avformat_index_get_entries_count(stream) - 1);
        return !stream->nb_frames && last && last->pos + last->size > avio_size(file);
    };
    return av_match_name("mov", input->iformat->name) &&
           std::ranges::any_of(std::span(input->streams, input->nb_streams), endsBehindFile);
}

// 1920 x 1080 with an aspect of 16:9 becomes 1080 x 1920 with 9:16. An aspect of 0 or less means
// that the size is unknown, and nothing is changed.
void SwapSides(StreamFacts& facts)
{
    if (facts.aspect <= 0)
        return;
    std::swap(facts.width, facts.height);
    facts.aspect = 1 / facts.aspect;
}

// Pictures keep their rotation in Exif data, which DescribeStream doesn't look at, so this has to
// follow once the facts are there.
void TellUprightSize(IByteReader* file, MediaFacts& facts)
{
    if (facts.streams.empty() || facts.streams[0].kind != StreamKind::Image)
        return;
    if (const auto orientation = ReadExifOrientation(file); orientation && orientation->SwapsSides())
        SwapSides(facts.streams[0]);
}

// 0: unknown.
double GetFrameRate(const Input& input, const AVStream& stream)
{
    const AVRational rate = av_guess_frame_rate(input.Context(), const_cast<AVStream*>(&stream), nullptr);
    if (rate.num <= 0 || rate.den <= 0)
        return 0;
    // A picture that lasts longer than the film comes from a damaged table, one of a millisecond from a clock that
    // ticks no faster.
    const bool isTooLong = input->duration > 0 && av_compare_ts(1, av_inv_q(rate), input->duration, AV_TIME_BASE_Q) > 0;
    // A rate of 1/100 means 100 s for a picture, which a film of 60 s can't hold, so the rate is
    // unknown. 1000 is refused as well, 999 is not.
    return isTooLong || av_cmp_q(rate, {1000, 1}) >= 0 ? 0 : av_q2d(rate);
}

// Works for each type of stream; what is neither video nor audio is taken for subtitles, so the
// caller must sort out the rest beforehand.
StreamFacts DescribeStream(const Input& input, const AVStream& stream, bool isImage)
{
    const AVCodecParameters& parameters = *stream.codecpar;
    const AVCodecID codecId = GetCodec(parameters);
    const AVCodecDescriptor* codec = avcodec_descriptor_get(codecId);
    StreamFacts facts;
    facts.index = stream.index;
    facts.format = GetFormatName(codecId, isImage);
    facts.language = GetLanguage(stream.metadata);
    facts.name = GetText(stream.metadata, "title");
    facts.isDefault = stream.disposition & AV_DISPOSITION_DEFAULT;
    // Either the container marks the stream, or the first byte of a MOV text's header says it of
    // all its texts.
    facts.isForced =
        stream.disposition & AV_DISPOSITION_FORCED ||
        (codecId == AV_CODEC_ID_MOV_TEXT && parameters.extradata_size && parameters.extradata[0] & AllTextsForced);
    facts.duration = isImage ? 0 : GetStreamDuration(input, stream);
    facts.bitrate = parameters.bit_rate;
    switch (parameters.codec_type)
    {
    case AVMEDIA_TYPE_VIDEO: {
        facts.kind = isImage ? StreamKind::Image : StreamKind::Video;
        facts.width = parameters.width;
        facts.height = parameters.height;
        const AVRational pixel = av_guess_sample_aspect_ratio(input.Context(), const_cast<AVStream*>(&stream), nullptr);
        // 720 x 576 with pixels of 16:15 gives 4:3. An unknown pixel shape counts as square.
        // Pictures beyond the limit come as 0 x 0 from FindStreamInfo and get no aspect.
        if (facts.width > 0 && facts.height > 0)
            facts.aspect =
                av_q2d(pixel.num > 0 && pixel.den > 0 ? pixel : AVRational{1, 1}) * facts.width / facts.height;
        const int rotation = GetRotation(FindSideData(stream, AV_PKT_DATA_DISPLAYMATRIX));
        // A quarter turn either way swaps the sides; half a turn leaves them.
        if (rotation % 180 != 0)
            SwapSides(facts);
        facts.frameRate = isImage ? 0 : GetFrameRate(input, stream);
        break;
    }
    case AVMEDIA_TYPE_AUDIO:
        facts.kind = StreamKind::Audio;
        facts.sampleRate = parameters.sample_rate;
        facts.channels = parameters.ch_layout.nb_channels;
        // Bits per sample mean nothing for lossy sound. Codecs that can be both, such as DTS, are
        // left out too.
        if (codec && !(codec->props & AV_CODEC_PROP_LOSSY))
        {
            facts.bitsPerSample =
                parameters.bits_per_raw_sample ? parameters.bits_per_raw_sample : parameters.bits_per_coded_sample;
        }
        break;
    default:
        facts.kind = codec && codec->props & AV_CODEC_PROP_BITMAP_SUB ? StreamKind::Subpicture : StreamKind::Subtitle;
        break;
    }
    return facts;
}

// For most codecs a known subtype is enough. DVD subtitles are tried out by really opening a
// decoder with their header.
bool CanRead(const AVCodecParameters& subtitles)
{
    const AVCodecID codec = GetCodec(subtitles);
    if (codec != AV_CODEC_ID_DVD_SUBTITLE)
        return HasSubtype(codec);
    // Their header may tell a size that no decoder takes.
    const AVCodec* const decoder = avcodec_find_decoder(codec);
    const CodecPtr context = NewCodec(decoder);
    return avcodec_parameters_to_context(context.get(), &subtitles) >= 0 && OpenCodec(context.get(), decoder) >= 0;
}

// No sound has it. A sample that lasts a second becomes 44,100 of them, so some kilobytes would fill gigabytes.
bool HasStrangeRate(const AVCodecParameters& sound)
{
    constexpr int Lowest = 100, Highest = 12'288'000;
    // A rate of 0 is merely unknown and passes.
    return sound.sample_rate > 0 && (sound.sample_rate < Lowest || sound.sample_rate > Highest);
}

// A track that nobody can decode is no reason to refuse what the others of its kind give. Alone it stays.
void LeaveOutUndecodable(const Input& input, std::vector<StreamFacts>& streams)
{
    // With one decodable and one undecodable audio track only the first stays; with two
    // undecodable ones both stay. Each kind is judged for itself.
    for (const StreamKind kind : {StreamKind::Video, StreamKind::Audio})
    {
        const auto canDecode = [&](const StreamFacts& stream) {
            return avcodec_find_decoder(input->streams[stream.index]->codecpar->codec_id) != nullptr;
        };
        const auto isOfKind = [&](const StreamFacts& stream) { return stream.kind == kind; };
        if (std::ranges::any_of(streams, [&](const auto& stream) { return isOfKind(stream) && canDecode(stream); }))
            std::erase_if(streams, [&](const auto& stream) { return isOfKind(stream) && !canDecode(stream); });
    }
}
} // namespace

constexpr UINT Western = 1252;

// The list is separated by commas, as the library writes its own: the component for MPEG-2 gives
// "mpeg,mpegts". GUID_NULL gives the readers of all rows.
std::string GetReaders(REFCLSID component)
{
    std::string readers;
    for (const ContainerRow& row : Containers)
    {
        if (component == GUID_NULL || std::ranges::find(row.components, component) != row.components.end())
            readers += (readers.empty() ? "" : ",") + std::string(row.reader);
    }
    return readers;
}

// Files seldom tell their encoding, so it is tried out: text that survives the way to wide letters
// and back is UTF-8, other text is read as Western, where every byte is one letter.
std::wstring ReadText(std::string_view text)
{
    text = text.substr(0, LongestText);
    std::wstring wide = WideFromUtf8(text);
    if (Utf8FromWide(wide) == text)
        return wide;
    // The library cuts long texts off, also within a letter.
    const size_t letter = text.size() - std::min<size_t>(text.size(), 3);
    // A UTF-8 letter has at most four bytes, so a cut leaves three of them at most. Up to three
    // bytes are taken off, and only from texts of more than 256 bytes: a short one was hardly cut.
    for (size_t end = text.size(); text.size() > 256 && end-- > letter;)
    {
        wide = WideFromUtf8(text.substr(0, end));
        if (Utf8FromWide(wide) == text.substr(0, end))
            return wide;
    }
    const int size = static_cast<int>(text.size());
    wide.resize(text.size());
    MultiByteToWideChar(Western, 0, text.data(), size, wide.data(), size);
    return wide;
}

// The reverse of ReadText: Western is used only if ReadText gives the same text back. The single
// byte E9 does, but the letters with the bytes C3 A9 would be read as one UTF-8 letter, so they
// are written as UTF-8. Letters that Western lacks fail the comparison as well.
std::string WriteText(const std::wstring& text)
{
    std::string western(text.size(), '\0');
    const int size = static_cast<int>(text.size());
    WideCharToMultiByte(Western, 0, text.data(), size, western.data(), size, nullptr, nullptr);
    return ReadText(western) == text ? western : Utf8FromWide(text);
}

std::wstring ReadNumber(std::wstring_view tag, std::wstring_view text)
{
    constexpr size_t YearSize = 4, MostDigits = 9;
    std::wstring_view number = FindDigits(text, 1);
    // Both "12.05.2003" and "20030512" give "2003". A text of four letters or more without four
    // digits in a row, such as "May 99", gives nothing.
    if (tag == L"ProductionYear" && text.size() >= YearSize) // a date, whose parts stand in any order
        number = FindDigits(text, YearSize).substr(0, YearSize);
    // "007" becomes "7", and a number of zeros alone becomes empty, which callers take for no
    // number. Nine digits at most, so that the result fits into 32 bits.
    number.remove_prefix(std::min(number.find_first_not_of(L'0'), number.size()));
    return number.size() <= MostDigits ? std::wstring(number) : L"";
}

// The order matters: the tags of the file come before those of a stream, and the streams are
// sorted before the first one is asked for Ogg tags.
MediaFacts DescribeMedia(const Input& input)
{
    MediaFacts facts;
    const ContainerRow* row = FindContainer(input->iformat);
    const bool isImage = row && !row->name;
    if (row)
        facts.container = GetContainerName(input, *row);
    if (const int64_t whole = GetDuration(input); !isImage && whole != AV_NOPTS_VALUE)
        facts.duration = std::max<LONGLONG>(0, whole * 10);
    facts.isDurationGuess = input->duration_estimation_method != AVFMT_DURATION_FROM_STREAM || MayHaveParts(input);
    facts.isCutOff = IsCutOff(input);
    // The length can be relied on if the file isn't cut off and either the library read it from
    // the file or the header of the first stream claims more sound than there is.
    facts.tellsLength = !facts.isCutOff && (input->duration_estimation_method == AVFMT_DURATION_FROM_STREAM ||
                                            (input->nb_streams && GetSignalledDuration(input, *input->streams[0])));
    facts.hasEndlessTexts = input.HasOverfullTexts();
    TakeTags(input->metadata, facts);
    // Covers become pictures, not streams, and subtitles that can't be read are only named. Data
    // streams and sound with a strange rate are dropped without a word.
    for (unsigned i = 0; i < input->nb_streams; ++i)
    {
        const AVStream& stream = *input->streams[i];
        const AVMediaType type = stream.codecpar->codec_type;
        if (IsCover(stream))
        {
            if (stream.attached_pic.size > 0)
                facts.pictures.push_back(DescribePicture(stream));
        }
        else if (type == AVMEDIA_TYPE_VIDEO || (type == AVMEDIA_TYPE_AUDIO && !HasStrangeRate(*stream.codecpar)) ||
                 (type == AVMEDIA_TYPE_SUBTITLE && CanRead(*stream.codecpar)))
            facts.streams.push_back(DescribeStream(input, stream, isImage));
        else if (type == AVMEDIA_TYPE_SUBTITLE)
        {
            const std::wstring format = GetFormatName(stream.codecpar->codec_id, isImage);
            facts.unreadSubtitles +=
                (facts.unreadSubtitles.empty() ? L"" : L", ") + (format.empty() ? L"unknown" : format);
        }
    }
    LeaveOutUndecodable(input, facts.streams);
    // Broadcasts also name tracks that never come. Who plays one track takes the first, so these stand last.
    const auto isUnseen = [](const StreamFacts& stream) { return !stream.channels && !stream.width; };
    // Streams are ordered by kind, then those with neither channels nor width go last. The sort is
    // stable, so equals keep the order of the file. From here on a stream's place differs from its
    // number in the file; use its index to find it there.
    std::ranges::stable_sort(facts.streams, {},
                             [&](const StreamFacts& stream) { return std::pair(stream.kind, isUnseen(stream)); });
    // Ogg keeps the tags of a song with its sound.
    if (facts.container == L"OGG" && !facts.streams.empty())
        TakeTags(input->streams[facts.streams[0].index]->metadata, facts);
    for (unsigned i = 0; i < input->nb_chapters; ++i)
    {
        const AVChapter& chapter = *input->chapters[i];
        facts.chapters.push_back({av_rescale_q(chapter.start, chapter.time_base, MediaTimeBase),
                                  av_rescale_q(chapter.end, chapter.time_base, MediaTimeBase),
                                  GetText(chapter.metadata, "title"), GetLanguage(chapter.metadata)});
    }
    return facts;
}

// Leaves the stream at the position where it was found, also when opening fails. The facts are
// emptied first and filled only on success, so a failed call leaves none of the old ones.
HRESULT ProbeStream(IStream* stream, MediaFacts* facts)
{
    if (!stream || !facts)
        return E_POINTER;
    return Guarded([&] {
        *facts = {};
        ULARGE_INTEGER before{};
        HRESULT hr = stream->Seek({0}, STREAM_SEEK_CUR, &before);
        CComPtr<IByteReader> reader;
        if (SUCCEEDED(hr))
            hr = CreateStreamReader(stream, &reader);
        if (SUCCEEDED(hr))
        {
            MediaFile file([](unsigned) { return true; });
            hr = file.Open(reader);
            if (SUCCEEDED(hr))
            {
                *facts = file.GetFile().facts;
                TellUprightSize(reader, *facts);
                file.Close(); // the next one who opens it goes on from there
            }
        }
        stream->Seek({static_cast<LONGLONG>(before.QuadPart)}, STREAM_SEEK_SET, nullptr);
        return hr;
    });
}

// An MP4 film might give "CONTAINER.MPEG4{VIDEO.AVC,AUDIO.AAC}". Single pictures have no container
// name, so a JPEG file gives "CONTAINER.UNKNOWN{IMAGE.JPEG}".
std::wstring GetMediaTypeText(const MediaFacts& facts)
{
    const auto known = [](const std::wstring& name) { return name.empty() ? std::wstring(L"UNKNOWN") : name; };
    std::wstring text = L"CONTAINER." + known(facts.container) + L"{";
    for (const StreamFacts& stream : facts.streams)
    {
        if (text.back() != L'{')
            text += L',';
        text += GetStreamKindName(stream.kind) + (L"." + known(stream.format));
    }
    return text + L"}";
}

const wchar_t* GetStreamKindName(StreamKind kind)
{
    // Indexed by the value of StreamKind without a check: a new kind needs its name here at the
    // same place.
    constexpr const wchar_t* Names[] = {L"VIDEO", L"AUDIO", L"IMAGE", L"SUBPICTURE", L"SUBTITLE"};
    return Names[static_cast<size_t>(kind)];
}
} // namespace Media
