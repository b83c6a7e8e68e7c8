// Streams described for the codec library and as media types.
#include "Media/LibraryTypes.h"

#include <algorithm>
#include <bit>
#include <climits>

// Translates descriptions of streams in both directions between the codec library's parameters and
// media types. StreamFromParameters copies the parameters, then lets a maker for video, audio or
// the rest fill in the type from that copy; StreamFromType reads a type's format block back into
// parameters. VideoStream and PcmStream only fill in parameters for decoded data and go through
// StreamFromParameters too, so their types are built like those of a file's streams. Both
// directions share the constant tables and search them from the front, so the order of rows
// decides wherever several match. Lack of memory for a format block or codec data, and a PCM
// format without a row, end in AtlThrow.
extern "C"
{
#include <libavformat/avformat.h>
#include <libavutil/imgutils.h>
}

namespace
{
// Three rows share AV_PIX_FMT_YUV420P. MakeVideoType takes the first one for a format, so YV12 is
// what we offer, while I420 and IYUV are only understood. They differ from YV12 in the order of
// the two colour planes, which the library's format doesn't tell.
const PixelLayout PixelLayouts[] = {
    {MEDIASUBTYPE_YV12, AV_PIX_FMT_YUV420P, 12, MAKEFOURCC('Y', 'V', '1', '2')},
    {MEDIASUBTYPE_I420, AV_PIX_FMT_YUV420P, 12, MAKEFOURCC('I', '4', '2', '0')},
    {MEDIASUBTYPE_IYUV, AV_PIX_FMT_YUV420P, 12, MAKEFOURCC('I', 'Y', 'U', 'V')},
    {MEDIASUBTYPE_YUY2, AV_PIX_FMT_YUYV422, 16, MAKEFOURCC('Y', 'U', 'Y', '2')},
    {MEDIASUBTYPE_YVYU, AV_PIX_FMT_YVYU422, 16, MAKEFOURCC('Y', 'V', 'Y', 'U')},
    {MEDIASUBTYPE_UYVY, AV_PIX_FMT_UYVY422, 16, MAKEFOURCC('U', 'Y', 'V', 'Y')},
    {MEDIASUBTYPE_RGB24, AV_PIX_FMT_BGR24, 24, 0},
    {MEDIASUBTYPE_RGB32, AV_PIX_FMT_BGR0, 32, 0},
};

// No two rows have both the same bits and the same isFloat, so these two together find one row. 32
// bits occur twice, and only isFloat tells them apart.
const PcmFormat PcmFormats[] = {
    {AV_CODEC_ID_PCM_U8, AV_SAMPLE_FMT_U8, 8, false},      {AV_CODEC_ID_PCM_S16LE, AV_SAMPLE_FMT_S16, 16, false},
    {AV_CODEC_ID_PCM_S24LE, AV_SAMPLE_FMT_S32, 24, false}, {AV_CODEC_ID_PCM_S32LE, AV_SAMPLE_FMT_S32, 32, false},
    {AV_CODEC_ID_PCM_F32LE, AV_SAMPLE_FMT_FLT, 32, true},  {AV_CODEC_ID_PCM_F64LE, AV_SAMPLE_FMT_DBL, 64, true},
};
// The result points into the static table, so it stays valid and nobody frees it.
template <class Predicate> const PcmFormat* FindPcm(Predicate predicate)
{
    const auto found = std::find_if(std::begin(PcmFormats), std::end(PcmFormats), predicate);
    return found == std::end(PcmFormats) ? nullptr : found;
}

// Codecs without any code get one of ours, with the library's id in front.
constexpr GUID MakeOwnSubtype(DWORD codec)
{
    // Only the first eight digits vary: id 13 gives 0000000D-9B1C-4E75-8A4D-0F6E2C71B3D8.
    // FindCodec relies on the rest being fixed to recognise such a subtype and read the id back.
    GUID subtype = "{00000000-9B1C-4E75-8A4D-0F6E2C71B3D8}"_guid;
    subtype.Data1 = codec;
    return subtype;
}

// Coded streams whose subtype isn't simply the code that AVI and WAVE files use. The first row of a codec is the one
// that is offered; all rows are understood.
struct CodecSubtype
{
    AVCodecID codec;
    // The major type counts only when a type is read, and not for audio; SetCodecType derives its
    // own from the kind of stream.
    GUID major, subtype;
};
// Reading a type back also takes the first match. MEDIASUBTYPE_UTF8 therefore always comes back as
// SubRip, though plain text and WebVTT go out with it too, and MEDIASUBTYPE_MPEG1Payload comes
// back as MP2. Moving rows changes both directions.
const CodecSubtype CodecSubtypes[] = {
    // As containers have them: the same code stands for other layouts in each one. The library's decoder knows them.
    {AV_CODEC_ID_RAWVIDEO, MEDIATYPE_Video, MakeOwnSubtype(AV_CODEC_ID_RAWVIDEO)},
    {AV_CODEC_ID_MP3, MEDIATYPE_Audio, MEDIASUBTYPE_MP3},
    {AV_CODEC_ID_MP2, MEDIATYPE_Audio, MEDIASUBTYPE_MPEG2_AUDIO},
    {AV_CODEC_ID_MP2, MEDIATYPE_Audio, MEDIASUBTYPE_MPEG1Payload},
    {AV_CODEC_ID_MP2, MEDIATYPE_Audio, MEDIASUBTYPE_MPEG1Packet},
    {AV_CODEC_ID_MP1, MEDIATYPE_Audio, MEDIASUBTYPE_MPEG1Payload},
    {AV_CODEC_ID_AC3, MEDIATYPE_Audio, MEDIASUBTYPE_WAVE_AC3},
    {AV_CODEC_ID_AC3, MEDIATYPE_Audio, MEDIASUBTYPE_DOLBY_AC3},
    {AV_CODEC_ID_DTS, MEDIATYPE_Audio, MEDIASUBTYPE_DTS},
    {AV_CODEC_ID_DTS, MEDIATYPE_Audio, MEDIASUBTYPE_WAVE_DTS},
    {AV_CODEC_ID_AAC, MEDIATYPE_Audio, MEDIASUBTYPE_RAW_AAC1},
    {AV_CODEC_ID_AAC, MEDIATYPE_Audio, MEDIASUBTYPE_MP4A},
    {AV_CODEC_ID_AAC, MEDIATYPE_Audio, MEDIASUBTYPE_AAC_KAVO},
    {AV_CODEC_ID_VORBIS, MEDIATYPE_Audio, MEDIASUBTYPE_Vorbis},
    {AV_CODEC_ID_PCM_DVD, MEDIATYPE_Audio, MEDIASUBTYPE_DVD_LPCM_AUDIO},
    {AV_CODEC_ID_SUBRIP, MEDIATYPE_Subtitle, MEDIASUBTYPE_UTF8},
    {AV_CODEC_ID_TEXT, MEDIATYPE_Subtitle, MEDIASUBTYPE_UTF8},
    {AV_CODEC_ID_WEBVTT, MEDIATYPE_Subtitle, MEDIASUBTYPE_UTF8},
    {AV_CODEC_ID_MOV_TEXT, MEDIATYPE_Subtitle, MEDIASUBTYPE_TextKind},
    {AV_CODEC_ID_ASS, MEDIATYPE_Subtitle, MEDIASUBTYPE_ASS},
    {AV_CODEC_ID_ASS, MEDIATYPE_Subtitle, MEDIASUBTYPE_SSA},
    {AV_CODEC_ID_DVD_SUBTITLE, MEDIATYPE_Subtitle, MEDIASUBTYPE_VOBSUB},
    {AV_CODEC_ID_DVD_SUBTITLE, MEDIATYPE_DVD_ENCRYPTED_PACK, MEDIASUBTYPE_DVD_SUBPICTURE},
    {AV_CODEC_ID_DVD_SUBTITLE, MEDIATYPE_Stream, MEDIASUBTYPE_DVD_SUBPICTURE},
    {AV_CODEC_ID_HDMV_PGS_SUBTITLE, MEDIATYPE_Subtitle, MEDIASUBTYPE_PGS},
    {AV_CODEC_ID_DVB_SUBTITLE, MEDIATYPE_Subtitle, MEDIASUBTYPE_DVB_SUBTITLES},
};

// The library wants a list of code tables that ends with null. Kinds other than video and audio
// get an empty list, so that no code and no codec is found for them.
const AVCodecTag* const* GetCodes(AVMediaType kind)
{
    static const AVCodecTag* const video[] = {avformat_get_riff_video_tags(), nullptr};
    static const AVCodecTag* const audio[] = {avformat_get_riff_audio_tags(), nullptr};
    static const AVCodecTag* const none[] = {nullptr};
    return kind == AVMEDIA_TYPE_VIDEO ? video : kind == AVMEDIA_TYPE_AUDIO ? audio : none;
}

// Tries the table, then the codes of AVI and WAVE files, then a subtype of our own, so every codec
// ends up with some subtype.
void SetCodecType(const AVCodecParameters& parameters, CMediaType& type)
{
    type.majortype = parameters.codec_type == AVMEDIA_TYPE_VIDEO      ? MEDIATYPE_Video
                     : parameters.codec_type == AVMEDIA_TYPE_AUDIO    ? MEDIATYPE_Audio
                     : parameters.codec_type == AVMEDIA_TYPE_SUBTITLE ? MEDIATYPE_Subtitle
                                                                      : MEDIATYPE_Stream;
    for (const CodecSubtype& row : CodecSubtypes)
    {
        if (row.codec == parameters.codec_id)
        {
            type.subtype = row.subtype;
            return;
        }
    }
    // A code of 0 means that the library's list has none for this codec.
    const unsigned code = av_codec_get_tag(GetCodes(parameters.codec_type), parameters.codec_id);
    type.subtype = code ? SubtypeFromCode(code) : MakeOwnSubtype(static_cast<DWORD>(parameters.codec_id));
}

// The reverse of SetCodecType, in the same order. AV_CODEC_ID_NONE when nothing fits.
AVCodecID FindCodec(const AM_MEDIA_TYPE& type, AVMediaType kind)
{
    for (const CodecSubtype& row : CodecSubtypes)
    {
        // Audio is accepted under any major type, so AC-3 in MEDIATYPE_DVD_ENCRYPTED_PACK is found
        // as well. The others need the row's own major type.
        if (row.subtype == type.subtype && (row.major == type.majortype || kind == AVMEDIA_TYPE_AUDIO))
            return row.codec;
    }
    // Rebuilding the subtype from its first part gives the same GUID only if all the rest is ours.
    if (type.subtype == MakeOwnSubtype(type.subtype.Data1))
        return static_cast<AVCodecID>(type.subtype.Data1);
    // The same test for subtypes made from a code. Without it, the first part of an unrelated GUID
    // could pass for a code.
    return type.subtype == SubtypeFromCode(type.subtype.Data1) ? av_codec_get_id(GetCodes(kind), type.subtype.Data1)
                                                               : AV_CODEC_ID_NONE;
}

// A format block: the record, then what the codec needs to know.
template <class Record>
void SetFormat(CMediaType& type, REFGUID format, const Record& record, const void* extra, size_t size)
{
    // The extra bytes follow the record without a gap, which is where StreamFromType looks for
    // them. With size 0, extra may be null and isn't touched.
    type.formattype = format;
    BYTE* block = type.AllocFormatBuffer(static_cast<ULONG>(sizeof(record) + size));
    if (!block)
        AtlThrow(E_OUTOFMEMORY);
    std::memcpy(block, &record, sizeof(record));
    if (size)
        std::memcpy(block + sizeof(record), extra, size);
}

// Negative values become 0 and large ones INT_MAX; an unsigned rate above that would turn negative
// in a plain cast.
constexpr int ClampToInt(int64_t value)
{
    return static_cast<int>(std::clamp<int64_t>(value, 0, INT_MAX));
}

// Decoded pictures get the subtype and size of their layout; everything else is described as coded
// video, with the codec's data behind the record.
void MakeVideoType(const MediaStream& stream, CMediaType& type)
{
    const AVCodecParameters& p = *stream.parameters;
    const PixelLayout* picture = nullptr;
    // Raw pictures of a container come with its code for them, or with the bits of a pixel.
    if (p.codec_id == AV_CODEC_ID_RAWVIDEO && !p.codec_tag && !p.bits_per_coded_sample)
    {
        // A pixel format without a row leaves picture null, and the stream then goes out as coded,
        // under our own subtype for raw video.
        for (const PixelLayout& row : PixelLayouts)
        {
            if (!picture && row.format == p.format)
                picture = &row;
        }
    }
    VIDEOINFOHEADER2 info{};
    info.dwBitRate = static_cast<DWORD>(std::clamp<int64_t>(p.bit_rate, 0, UINT32_MAX));
    // 25/1 gives 400000, and 30000/1001 gives 333667, rounded from 333666.67. An unknown rate
    // leaves 0.
    if (stream.frameRate.num > 0 && stream.frameRate.den > 0)
        info.AvgTimePerFrame = av_rescale(10'000'000, stream.frameRate.den, stream.frameRate.num);
    // In the library's enumeration unknown and progressive come before the interlaced orders, so
    // an unknown order gets no flags.
    if (p.field_order > AV_FIELD_PROGRESSIVE)
    {
        info.dwInterlaceFlags = AMINTERLACE_IsInterlaced;
        if (p.field_order == AV_FIELD_TT || p.field_order == AV_FIELD_TB)
            info.dwInterlaceFlags |= AMINTERLACE_Field1First;
    }
    // An aspect that isn't known counts as square pixels.
    const AVRational pixel =
        p.sample_aspect_ratio.num > 0 && p.sample_aspect_ratio.den > 0 ? p.sample_aspect_ratio : AVRational{1, 1};
    int aspectX = 0, aspectY = 0;
    // Turns the shape of a pixel into that of the picture: 720x576 with pixels of 16:15 gives
    // 11520:8640, reduced to 4:3. The products are made in 64 bits so that they can't overflow
    // before they are reduced.
    av_reduce(&aspectX, &aspectY, static_cast<int64_t>(p.width) * pixel.num, static_cast<int64_t>(p.height) * pixel.den,
              INT_MAX);
    info.dwPictAspectRatioX = static_cast<DWORD>(aspectX);
    info.dwPictAspectRatioY = static_cast<DWORD>(aspectY);
    info.bmiHeader.biSize = sizeof(BITMAPINFOHEADER);
    info.bmiHeader.biWidth = p.width;
    info.bmiHeader.biHeight = p.height;
    info.bmiHeader.biPlanes = 1;
    info.bmiHeader.biBitCount = picture ? picture->bits : 24;
    if (picture)
    {
        type.majortype = MEDIATYPE_Video;
        type.subtype = picture->subtype;
        info.bmiHeader.biCompression = picture->compression;
        // An alignment of 1 means lines without gaps: 720x576 in YV12 takes 622080 bytes. The
        // library reports an error as a negative number, which becomes 0 here.
        info.bmiHeader.biSizeImage =
            static_cast<DWORD>(std::max(0, av_image_get_buffer_size(picture->format, p.width, p.height, 1)));
        type.SetSampleSize(info.bmiHeader.biSizeImage);
    }
    else
    {
        // Must come before biCompression is set, which takes the first part of the subtype chosen
        // here.
        SetCodecType(p, type);
        info.bmiHeader.biCompression = type.subtype.Data1;
        // 0 marks samples of varying size.
        type.SetSampleSize(0);
        type.SetTemporalCompression(TRUE);
    }
    SetFormat(type, FORMAT_VideoInfo2, info, p.extradata,
              picture ? 0 : static_cast<size_t>(std::max(0, p.extradata_size)));
}

// Only the codecs in PcmFormats count as decoded sound. Other kinds of PCM, such as big-endian
// ones, take the way of coded streams.
void MakeAudioType(const MediaStream& stream, CMediaType& type)
{
    const AVCodecParameters& p = *stream.parameters;
    const PcmFormat* pcm = FindPcm([&](const PcmFormat& row) { return row.codec == p.codec_id; });
    const int channels = p.ch_layout.nb_channels;
    WAVEFORMATEX wave{};
    wave.nChannels = static_cast<WORD>(std::clamp(channels, 0, 0xFFFF));
    wave.nSamplesPerSec = static_cast<DWORD>(std::max(0, p.sample_rate));
    if (!pcm)
    {
        SetCodecType(p, type);
        // Only the lower 16 bits fit, enough for a WAVE code such as 0x55 for MP3. A subtype of
        // our own can lose part of its id here, so the subtype and not this tag identifies the
        // codec.
        wave.wFormatTag = static_cast<WORD>(type.subtype.Data1);
        wave.nAvgBytesPerSec = static_cast<DWORD>(std::clamp<int64_t>(p.bit_rate / 8, 0, UINT32_MAX));
        // An unknown block size of 0 becomes 1.
        wave.nBlockAlign = static_cast<WORD>(std::clamp(p.block_align, 1, 0xFFFF));
        wave.wBitsPerSample = static_cast<WORD>(std::clamp(p.bits_per_coded_sample, 0, 0xFFFF));
        // Longer codec data are told through ILibraryStream alone.
        const size_t extra =
            p.extradata_size > 0 && p.extradata_size <= 0xFFFF ? static_cast<size_t>(p.extradata_size) : 0;
        wave.cbSize = static_cast<WORD>(extra);
        type.SetSampleSize(0);
        SetFormat(type, FORMAT_WaveFormatEx, wave, p.extradata, extra);
        return;
    }
    type.majortype = MEDIATYPE_Audio;
    type.subtype = pcm->isFloat ? MEDIASUBTYPE_IEEE_FLOAT : MEDIASUBTYPE_PCM;
    wave.wFormatTag = pcm->isFloat ? WAVE_FORMAT_IEEE_FLOAT : WAVE_FORMAT_PCM;
    wave.wBitsPerSample = pcm->bits;
    // Six channels of 24 bits give blocks of 18 bytes, and at 48000 Hz 864000 bytes a second.
    wave.nBlockAlign = static_cast<WORD>(wave.nChannels * pcm->bits / 8);
    wave.nAvgBytesPerSec = wave.nSamplesPerSec * wave.nBlockAlign;
    type.SetSampleSize(wave.nBlockAlign);
    // The plain record is enough for one or two channels of up to 16 bits. It has no place for a
    // speaker mask, so the layout isn't told in that case.
    if (channels <= 2 && pcm->bits <= 16)
    {
        SetFormat(type, FORMAT_WaveFormatEx, wave, nullptr, 0);
        return;
    }
    WAVEFORMATEXTENSIBLE extended{};
    extended.Format = wave;
    // The tag now only says that the record is longer; whether it is PCM or float stands in
    // SubFormat and in the type's subtype, which FindPcmFormat reads.
    extended.Format.wFormatTag = WAVE_FORMAT_EXTENSIBLE;
    extended.Format.cbSize = sizeof(extended) - sizeof(wave);
    extended.Samples.wValidBitsPerSample = pcm->bits;
    // The library numbers the common speakers as WAVE does, so the mask can be taken over. 0 tells
    // no speakers, and StreamFromType then keeps the usual layout.
    extended.dwChannelMask = p.ch_layout.order == AV_CHANNEL_ORDER_NATIVE ? static_cast<DWORD>(p.ch_layout.u.mask) : 0;
    extended.SubFormat = type.subtype;
    SetFormat(type, FORMAT_WaveFormatEx, extended, nullptr, 0);
}

// Also takes streams that are neither video, audio nor subtitles; SetCodecType makes them
// MEDIATYPE_Stream. Only DVD subtitles with codec data get a format block.
void MakeSubtitleType(const MediaStream& stream, CMediaType& type)
{
    const AVCodecParameters& p = *stream.parameters;
    SetCodecType(p, type);
    const size_t extra = static_cast<size_t>(std::max(0, p.extradata_size));
    if (p.codec_id != AV_CODEC_ID_DVD_SUBTITLE || !extra)
        return;
    struct Header
    {
        DWORD offset = sizeof(Header); // of the index file's text
        char language[4]{};
        uint16_t name[256]{};
    } header;
    // 4 bytes of offset, 8 of language and 512 of name would not do: it is 4 + 4 + 512, without
    // padding. Readers find the text through the offset, so the layout must stay as it is.
    static_assert(sizeof(Header) == 520);
    SetFormat(type, FORMAT_VobSubTrack, header, p.extradata, extra);
}
} // namespace

// With size 0 the present data stay. The old data are freed before the copy, so the new ones must
// not lie within them. The memory comes from the library's allocator because the library frees it
// with the parameters.
void SetExtraData(AVCodecParameters& parameters, const void* data, size_t size)
{
    if (!size)
        return;
    av_freep(&parameters.extradata);
    // Decoders may read a little beyond the end; the library demands this padding, and that it is
    // zero.
    parameters.extradata = static_cast<uint8_t*>(av_mallocz(size + AV_INPUT_BUFFER_PADDING_SIZE));
    if (!parameters.extradata)
        AtlThrow(E_OUTOFMEMORY);
    std::memcpy(parameters.extradata, data, size);
    parameters.extradata_size = static_cast<int>(size);
}

const PixelLayout* FindPixelLayout(REFGUID subtype)
{
    const auto found = std::find_if(std::begin(PixelLayouts), std::end(PixelLayouts),
                                    [&](const PixelLayout& row) { return row.subtype == subtype; });
    return found == std::end(PixelLayouts) ? nullptr : found;
}
// Looks at the table alone; a codec that SetCodecType describes by its AVI or WAVE code isn't
// found here.
bool HasSubtype(AVCodecID codec)
{
    return std::ranges::find(CodecSubtypes, codec, &CodecSubtype::codec) != std::end(CodecSubtypes);
}
AVCodecID GetCodec(const AVCodecParameters& parameters)
{
    constexpr std::string_view WebVtt = "WEBVTT";
    const std::string_view header(reinterpret_cast<const char*>(parameters.extradata),
                                  static_cast<size_t>(std::max(0, parameters.extradata_size)));
    // Steps in only where the library found no codec for a subtitle stream and its data begin with
    // the WebVTT signature. Without data the view is empty and the id stays as it is.
    return parameters.codec_id == AV_CODEC_ID_NONE && parameters.codec_type == AVMEDIA_TYPE_SUBTITLE &&
                   header.starts_with(WebVtt)
               ? AV_CODEC_ID_WEBVTT
               : parameters.codec_id;
}
const PcmFormat* FindPcmFormat(const CMediaType& type)
{
    const WAVEFORMATEX* wave = type.WaveFormat();
    const bool isFloat = type.subtype == MEDIASUBTYPE_IEEE_FLOAT;
    if (!wave || type.majortype != MEDIATYPE_Audio || (!isFloat && type.subtype != MEDIASUBTYPE_PCM))
        return nullptr;
    // wBitsPerSample is the room that a sample takes, not its valid bits: 24 valid bits in 32 are
    // found as 32-bit integers.
    return FindPcm([&](const PcmFormat& row) { return row.isFloat == isFloat && row.bits == wave->wBitsPerSample; });
}

// The parameters are copied, so the caller's may go away afterwards. Copy and frame rate must be
// in place before the makers run, as these read them from the stream.
MediaStream StreamFromParameters(const AVCodecParameters& parameters, AVRational timeBase, AVRational frameRate)
{
    MediaStream stream;
    stream.parameters = CStreamParameters(parameters);
    stream.timeBase = timeBase;
    stream.frameRate = frameRate;
    if (parameters.codec_type == AVMEDIA_TYPE_VIDEO)
        MakeVideoType(stream, stream.type);
    else if (parameters.codec_type == AVMEDIA_TYPE_AUDIO)
        MakeAudioType(stream, stream.type);
    else
        MakeSubtitleType(stream, stream.type);
    return stream;
}

bool HasPictures(const AM_MEDIA_TYPE& type)
{
    return type.majortype == MEDIATYPE_Video && FindPixelLayout(type.subtype);
}

// The format block decides the kind, not the major type: a video record, else a wave record, else
// subtitles or plain data. The time base stays at 100 ns, as media types don't tell one.
MediaStream StreamFromType(const AM_MEDIA_TYPE& source)
{
    MediaStream stream;
    stream.type = source;
    // Reads from the copy in the result, so the pointers into the format block don't depend on the
    // caller's type.
    const CMediaType& type = stream.type;
    AVCodecParameters& p = *stream.parameters;

    const VIDEOINFOHEADER2* extended = type.VideoInfo2();
    const VIDEOINFOHEADER* plain = type.VideoInfo();
    if (extended || plain)
    {
        const BITMAPINFOHEADER& bitmap = extended ? extended->bmiHeader : plain->bmiHeader;
        p.codec_type = AVMEDIA_TYPE_VIDEO;
        p.width = ClampToInt(bitmap.biWidth);
        // The height is negative for pictures stored from the top down; -576 gives 576. Widening
        // first keeps the smallest LONG from overflowing when its sign is turned.
        p.height = ClampToInt(std::abs(static_cast<int64_t>(bitmap.biHeight)));
        const REFERENCE_TIME duration = extended ? extended->AvgTimePerFrame : plain->AvgTimePerFrame;
        // 400000 gives 25/1. A rounded duration doesn't lead back to the exact rate: 333667 gives
        // 10000000/333667, not 30000/1001.
        if (duration > 0)
            av_reduce(&stream.frameRate.num, &stream.frameRate.den, 10'000'000, duration, 10'000'000);
        p.sample_aspect_ratio = {1, 1};
        // The reverse of MakeVideoType: a picture of 4:3 at 720x576 gives 2304:2160, so pixels of
        // 16:15. If any of the four numbers is 0, the pixels stay square.
        if (extended && extended->dwPictAspectRatioX && extended->dwPictAspectRatioY && p.width && p.height)
            av_reduce(&p.sample_aspect_ratio.num, &p.sample_aspect_ratio.den,
                      static_cast<int64_t>(extended->dwPictAspectRatioX) * p.height,
                      static_cast<int64_t>(extended->dwPictAspectRatioY) * p.width, INT_MAX);
        // The older record says nothing about fields, so the order stays unknown with it.
        if (extended)
            p.field_order = !(extended->dwInterlaceFlags & AMINTERLACE_IsInterlaced) ? AV_FIELD_PROGRESSIVE
                            : extended->dwInterlaceFlags & AMINTERLACE_Field1First   ? AV_FIELD_TT
                                                                                     : AV_FIELD_BB;
        if (const PixelLayout* picture = FindPixelLayout(type.subtype))
        {
            // The codec tag and the bits per coded sample stay 0 here, which is how MakeVideoType
            // tells decoded pictures from a container's raw ones.
            p.codec_id = AV_CODEC_ID_RAWVIDEO;
            p.format = picture->format;
        }
        else
        {
            p.codec_id = FindCodec(type, AVMEDIA_TYPE_VIDEO);
            p.codec_tag = type.subtype.Data1;
            // The two records differ in length, and the codec's data begin right behind the one in
            // use.
            const size_t header = extended ? sizeof(*extended) : sizeof(*plain);
            SetExtraData(p, type.pbFormat + header, type.cbFormat - header);
        }
    }
    else if (const WAVEFORMATEX* wave = type.WaveFormat())
    {
        p.codec_type = AVMEDIA_TYPE_AUDIO;
        p.sample_rate = ClampToInt(wave->nSamplesPerSec);
        // A first choice from the number of channels; a fitting speaker mask replaces it below.
        SetUsualLayout(&p.ch_layout, wave->nChannels);
        p.block_align = wave->nBlockAlign;
        p.bit_rate = static_cast<int64_t>(wave->nAvgBytesPerSec) * 8;
        p.bits_per_coded_sample = wave->wBitsPerSample;
        if (const PcmFormat* pcm = FindPcmFormat(type))
        {
            p.codec_id = pcm->codec;
            p.format = pcm->format;
            // The tag alone isn't enough: the block must also be long enough for the mask to be
            // read.
            if (wave->wFormatTag == WAVE_FORMAT_EXTENSIBLE && type.cbFormat >= sizeof(WAVEFORMATEXTENSIBLE))
            {
                const DWORD mask = reinterpret_cast<const WAVEFORMATEXTENSIBLE*>(wave)->dwChannelMask;
                // A mask counts only with one bit for each channel: 0x3F fits six channels, while
                // 0 or a mask for another number leaves the usual layout.
                if (std::popcount(mask) == wave->nChannels)
                    av_channel_layout_from_mask(&p.ch_layout, mask);
            }
        }
        else
        {
            p.codec_id = FindCodec(type, AVMEDIA_TYPE_AUDIO);
            p.codec_tag = wave->wFormatTag;
            // cbSize may claim more than the block holds, so what really follows the record is the
            // limit.
            SetExtraData(p, type.pbFormat + sizeof(*wave),
                         std::min<size_t>(wave->cbSize, type.cbFormat - sizeof(*wave)));
        }
    }
    else
    {
        // No code list exists for subtitles, so only the table and our own subtypes can give a
        // codec here.
        const bool isSubtitle = FindCodec(type, AVMEDIA_TYPE_SUBTITLE) != AV_CODEC_ID_NONE;
        p.codec_type = isSubtitle ? AVMEDIA_TYPE_SUBTITLE : AVMEDIA_TYPE_DATA;
        p.codec_id = isSubtitle ? FindCodec(type, AVMEDIA_TYPE_SUBTITLE) : AV_CODEC_ID_NONE;
        DWORD offset = 0;
        if (type.formattype == FORMAT_VobSubTrack && type.cbFormat >= sizeof(offset))
        {
            std::memcpy(&offset, type.pbFormat, sizeof(offset));
            // The offset must point behind itself and not past the block. If it equals the block's
            // length, there is no text and SetExtraData does nothing.
            if (offset >= sizeof(offset) && offset <= type.cbFormat)
                SetExtraData(p, type.pbFormat + offset, type.cbFormat - offset);
        }
    }
    return stream;
}

// Leaves tag and coded bits at 0, so that MakeVideoType finds a picture layout; for YUV420P that
// is YV12.
MediaStream VideoStream(int width, int height, AVRational sampleAspect, AVRational frameRate, DWORD interlaceFlags)
{
    CStreamParameters parameters;
    parameters->codec_type = AVMEDIA_TYPE_VIDEO;
    parameters->codec_id = AV_CODEC_ID_RAWVIDEO;
    parameters->format = AV_PIX_FMT_YUV420P;
    parameters->width = width;
    parameters->height = height;
    parameters->sample_aspect_ratio = sampleAspect;
    parameters->field_order = !(interlaceFlags & AMINTERLACE_IsInterlaced) ? AV_FIELD_PROGRESSIVE
                              : interlaceFlags & AMINTERLACE_Field1First   ? AV_FIELD_TT
                                                                           : AV_FIELD_BB;
    return StreamFromParameters(*parameters, MediaTimeBase, frameRate);
}

// Three channels become left, right and centre; other numbers, or a failure there, get the
// library's default.
void SetUsualLayout(AVChannelLayout* layout, int channels)
{
    // The library would take three for stereo and bass.
    if (channels != 3 || av_channel_layout_from_mask(layout, AV_CH_LAYOUT_SURROUND) < 0)
        av_channel_layout_default(layout, channels);
}

// Only widths with a row in PcmFormats work: 20 bits or 16-bit float throw E_INVALIDARG. A channel
// mask whose bits don't match the number of channels, such as the default 0, gives way to the
// usual layout.
MediaStream PcmStream(int sampleRate, int channels, int bits, bool isFloat, uint64_t channelMask)
{
    const PcmFormat* pcm = FindPcm([&](const PcmFormat& row) { return row.bits == bits && row.isFloat == isFloat; });
    if (!pcm)
        AtlThrow(E_INVALIDARG);
    CStreamParameters parameters;
    parameters->codec_type = AVMEDIA_TYPE_AUDIO;
    parameters->codec_id = pcm->codec;
    parameters->format = pcm->format;
    parameters->sample_rate = sampleRate;
    parameters->bits_per_coded_sample = bits;
    if (std::popcount(channelMask) == channels)
        av_channel_layout_from_mask(&parameters->ch_layout, channelMask);
    else
        SetUsualLayout(&parameters->ch_layout, channels);
    // One tick of this time base is one sample of each channel, so times can be counted in samples
    // without rounding.
    return StreamFromParameters(*parameters, {1, sampleRate});
}

// Sets only the type; the parameters stay as the library allocates them, without a codec.
MediaStream ByteStream(REFGUID subtype)
{
    MediaStream stream;
    stream.type = CMediaType(&MEDIATYPE_Stream);
    stream.type.subtype = subtype;
    return stream;
}
