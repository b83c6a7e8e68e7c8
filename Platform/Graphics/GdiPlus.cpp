/*
 * Provides GDI+ images on top of FFmpeg frames. A Bitmap is decoded from a stream or starts as a
 * black RGB24 canvas, Graphics copies other images onto such a canvas, and Save hands the pixels
 * to the encoder chosen by its CLSID. Turning an image only changes a note in its Content; the
 * pixels are turned when Save or DrawImage calls Render. Attempt makes a Status of what fails
 * below, and Record keeps an image's first failure.
 */
#include "Media/ExifOrientation.h"
#include "Media/StillPicture.h"
#include "Pixels.h"

#include <algorithm>
#include <cstring>

using namespace Media;

namespace Gdiplus
{
namespace
{
// Save finds a row by its Clsid and GetImageEncoders lists the infos in this order, so a new
// format needs just a row with a Clsid of its own.
constexpr struct Encoder
{
    ImageCodecInfo info;
    HRESULT (*write)(const AVFrame&, int quality, IStream*);
} Encoders[] = {
    {{"{7C1B52E0-3A64-4D19-9B57-0E6F2A81C401}"_guid, L"image/bmp"}, WriteBmp},
    {{"{7C1B52E0-3A64-4D19-9B57-0E6F2A81C402}"_guid, L"image/jpeg"}, WriteJpeg},
    {{"{7C1B52E0-3A64-4D19-9B57-0E6F2A81C403}"_guid, L"image/png"}, WritePng},
};
constexpr UINT EncoderCount = std::size(Encoders);

template <class Work> Status Attempt(Work work)
{
    const HRESULT hr = Guarded(work);
    return SUCCEEDED(hr)         ? Ok
           : hr == E_OUTOFMEMORY ? OutOfMemory
           : hr == E_INVALIDARG  ? InvalidParameter
                                 : GenericError;
}

// Only the first parameter is looked at, and its value must be a LONG. Without one, or with
// another Guid there, the usual quality applies.
int GetQuality(const EncoderParameters* parameters)
{
    constexpr int Usual = 75;
    const bool isGiven = parameters && parameters->Count > 0 && parameters->Parameter[0].Guid == EncoderQuality;
    return isGiven ? *static_cast<const LONG*>(parameters->Parameter[0].Value) : Usual;
}
} // namespace

// The libraries below need no start.
Status GdiplusStartup(ULONG_PTR* token, const GdiplusStartupInput* input, void*)
{
    if (!token || !input || input->GdiplusVersion != 1)
        return InvalidParameter;
    *token = 1;
    return Ok;
}

void GdiplusShutdown(ULONG_PTR) {}

Status GetImageEncodersSize(UINT* count, UINT* size)
{
    *count = EncoderCount;
    *size = EncoderCount * sizeof(ImageCodecInfo);
    return Ok;
}

Status GetImageEncoders(UINT count, UINT size, ImageCodecInfo* encoders)
{
    // The count must be exactly the one from GetImageEncodersSize, while the buffer may be larger
    // than needed.
    if (count != EncoderCount || size < count * sizeof(ImageCodecInfo))
        return InvalidParameter;
    std::ranges::transform(Encoders, encoders, &Encoder::info);
    return Ok;
}

struct Image::Content
{
    FramePtr picture = NewFrame();            // as it was decoded
    // The lowest two bits count quarter turns clockwise, and RotateNoneFlipX (4) stands for a
    // mirroring from left to right after them.
    RotateFlipType turn = RotateNoneFlipNone; // still to be done
    std::optional<ExifOrientation> orientation;

    // Plain pixels can be used as they lie in memory: Save writes them without a copy, and
    // DrawImage draws into them.
    bool IsPlain() const { return picture->format == AV_PIX_FMT_RGB24 && turn == RotateNoneFlipNone; }
};

Image::Image() : m_content(std::make_unique<Content>()) {}
Image::~Image() = default;

Status Image::Record(Status status)
{
    // The first failure stays, even if later calls succeed; the caller still gets the result of
    // this call.
    if (m_status == Ok)
        m_status = status;
    return status;
}

UINT Image::GetWidth() const
{
    // An odd value holds a quarter turn, which swaps the sides: 4000 by 3000 with turn 1 is 3000
    // wide.
    return m_content->turn % 2 ? m_content->picture->height : m_content->picture->width;
}

UINT Image::GetHeight() const
{
    return m_content->turn % 2 ? m_content->picture->width : m_content->picture->height;
}

Status Image::RotateFlip(RotateFlipType type)
{
    // Behind a flip, a turn goes the other way round.
    const int before = m_content->turn, more = type;
    // The mask drops the flip bit from the sum and brings a negative one back into 0 to 3. A flip
    // (4) followed by 90 degrees (1) gives 4 - 1 = 3 with the flip kept, so 7: 270 degrees, then
    // the flip.
    const int quarters = (before & RotateNoneFlipX ? before - more : before + more) & 3;
    m_content->turn = static_cast<RotateFlipType>(quarters | ((before ^ more) & RotateNoneFlipX));
    return Ok;
}

UINT Image::GetPropertyItemSize(ULONG id) const
{
    return id == PropertyTagOrientation && m_content->orientation ? sizeof(PropertyItem) + sizeof(WORD) : 0;
}

Status Image::GetPropertyItem(ULONG id, UINT size, PropertyItem* item)
{
    if (GetPropertyItemSize(id) == 0)
        return Record(PropertyNotFound);
    if (!item || size < GetPropertyItemSize(id))
        return Record(InvalidParameter);
    *item = {id, sizeof(WORD), m_content->orientation->type, item + 1};
    // The value lies directly behind the item in the caller's buffer, which is why the size asked
    // for covers both.
    std::memcpy(item->value, &m_content->orientation->value, sizeof(WORD));
    return Ok;
}

Status Image::RemovePropertyItem(ULONG id)
{
    if (GetPropertyItemSize(id) == 0)
        return Record(PropertyNotFound);
    m_content->orientation.reset();
    return Ok;
}

Status Image::Save(IStream* stream, const CLSID* id, const EncoderParameters* parameters)
{
    // A null id matches no row and so ends as InvalidParameter below.
    const auto encoder =
        std::ranges::find_if(Encoders, [&](const Encoder& row) { return id && row.info.Clsid == *id; });
    if (!stream || encoder == std::end(Encoders) || GetWidth() == 0)
        return Record(InvalidParameter);
    return Record(Attempt([&] {
        // The writers take RGB24 with nothing left to turn. The sizes passed are those after the
        // turn, as Render expects them.
        const FramePtr rendered = m_content->IsPlain() ? nullptr
                                                       : Render(*m_content->picture, m_content->turn, GetWidth(),
                                                                GetHeight(), InterpolationModeDefault);
        return encoder->write(rendered ? *rendered : *m_content->picture, GetQuality(parameters), stream);
    }));
}

Bitmap::Bitmap(IStream* stream)
{
    Record(Attempt([&] {
        CComPtr<IByteReader> reader;
        HRESULT hr = LoadPicture(stream, &m_content->picture);
        if (SUCCEEDED(hr))
            hr = CreateStreamReader(stream, &reader);
        // The orientation is only kept as a property here; the picture isn't turned by it.
        if (SUCCEEDED(hr))
            m_content->orientation = ReadExifOrientation(reader);
        return hr;
    }));
}

Bitmap::Bitmap(INT width, INT height, INT format)
{
    Record(format != PixelFormat32bppRGB ? InvalidParameter : Attempt([&] {
        m_content->picture = NewBlackPicture(width, height, AV_PIX_FMT_RGB24);
        return S_OK;
    }));
}

Status Graphics::DrawImage(Image* image, INT x, INT y, INT width, INT height)
{
    const AVFrame& canvas = *m_target->m_content->picture;
    // The widths are compared by subtraction because x + width could overflow. On a canvas 100
    // wide, x 60 leaves 40, so a width of 50 is refused. A width or height below 1 passes here and
    // is refused by NewBlackPicture.
    if (!image || image->GetWidth() == 0 || !m_target->m_content->IsPlain() || x < 0 || y < 0 ||
        width > canvas.width - x || height > canvas.height - y)
        return InvalidParameter;
    return Attempt([&] {
        const FramePtr drawn = Render(*image->m_content->picture, image->m_content->turn, width, height, m_mode);
        // Rows are copied singly because the two pictures can have different line sizes.
        for (ptrdiff_t row = 0; row < height; ++row)
            std::memcpy(canvas.data[0] + (y + row) * canvas.linesize[0] + x * 3,
                        drawn->data[0] + row * drawn->linesize[0], width * 3);
        return S_OK;
    });
}
} // namespace Gdiplus
