/*
 * Decodes the first picture of a TIFF file with libtiff and offers its pixels as a raw stream.
 * OpenTiff wraps the reader in an AVIOContext, through which OpenFile lets the library read;
 * Convert then checks the size, gets four bytes per pixel, undoes the multiplication by alpha and
 * turns the picture upright. PixelSource takes over the finished pixels and hands them out as
 * bytes. Raw pixels have no header, so their size and format go into the options, which must be
 * used to open the stream. The library's handle borrows the context and has to be closed before
 * it.
 */
#include "TiffPicture.h"

#include "PixelLimit.h"

#include <tiffio.h>

#include <algorithm>
#include <cstring>
#include <memory>
#include <string>
#include <vector>

extern "C"
{
#include <libavutil/pixdesc.h>
}

namespace Media
{
namespace
{
struct TiffPicture
{
    int width = 0, height = 0;
    AVRational pixelAspect{1, 1};
    AVPixelFormat format = AV_PIX_FMT_NONE; // of four bytes
    // Row by row from the top, without padding between rows.
    std::vector<uint32_t> pixels;
};

class PixelSource : public IoSource
{
public:
    explicit PixelSource(std::vector<uint32_t> pixels) : m_pixels(std::move(pixels)) {}
    int Read(uint8_t* data, int size) override
    {
        // Seek takes any position, so this can be negative where it lies behind the end; that
        // gives the end of the file, too.
        const int64_t part = std::min<int64_t>(size, GetSize() - position);
        if (part <= 0)
            return AVERROR_EOF;
        std::memcpy(data, reinterpret_cast<const uint8_t*>(m_pixels.data()) + position, static_cast<size_t>(part));
        position += part;
        return static_cast<int>(part);
    }
    int64_t Seek(int64_t to) override { return position = to; }
    int64_t GetSize() override { return static_cast<int64_t>(m_pixels.size() * sizeof(uint32_t)); }

private:
    const std::vector<uint32_t> m_pixels;
};

constexpr int64_t MostBytes = MostPixels * 8; // of a part that the library reads at once: four channels of 16 bits

tmsize_t ReadBytes(thandle_t io, void* buffer, tmsize_t size)
{
    // avio_read may give less than it is asked for and takes an int, hence the loop and the parts
    // of at most 1 GB. An error or the end returns what has come so far; the cause stays in the
    // context, where OpenTiff looks for it.
    tmsize_t total = 0;
    while (total < size)
    {
        const int part = avio_read(static_cast<AVIOContext*>(io), static_cast<unsigned char*>(buffer) + total,
                                   static_cast<int>(std::min<tmsize_t>(size - total, 1 << 30)));
        if (part <= 0)
            break;
        total += part;
    }
    return total;
}

struct TiffCloser
{
    void operator()(TIFF* file) const { TIFFClose(file); }
};
using TiffPtr = std::unique_ptr<TIFF, TiffCloser>;

TiffPtr OpenFile(AVIOContext* io)
{
    const std::unique_ptr<TIFFOpenOptions, decltype(&TIFFOpenOptionsFree)> options(TIFFOpenOptionsAlloc(),
                                                                                   TIFFOpenOptionsFree);
    if (!options)
        return nullptr;
    // Returning 1 tells the library that the message is dealt with, so that it doesn't go on to
    // the global handlers.
    constexpr auto keepSilent = [](TIFF*, void*, const char*, const char*, va_list) { return 1; };
    // A damaged file can claim parts of any size; beyond this the library refuses to allocate.
    TIFFOpenOptionsSetMaxSingleMemAlloc(options.get(), MostBytes);
    TIFFOpenOptionsSetErrorHandlerExtR(options.get(), keepSilent, nullptr);
    TIFFOpenOptionsSetWarningHandlerExtR(options.get(), keepSilent, nullptr);
    // Nothing is written, and closing does nothing, for the context belongs to the caller. Without
    // functions for mapping all data comes through ReadBytes.
    return TiffPtr(TIFFClientOpenExt(
        "", "r", io, ReadBytes, [](thandle_t, void*, tmsize_t) -> tmsize_t { return 0; },
        [](thandle_t self, toff_t offset, int whence) {
            return static_cast<toff_t>(
                avio_seek(static_cast<AVIOContext*>(self), static_cast<int64_t>(offset), whence));
        },
        [](thandle_t) { return 0; },
        [](thandle_t self) {
            // A negative error would become a huge size in the unsigned type.
            return static_cast<toff_t>(std::max<int64_t>(0, avio_size(static_cast<AVIOContext*>(self))));
        },
        nullptr, nullptr, options.get()));
}

// The library gives colours as they look on black; pictures here have them as they are.
uint32_t Uncover(uint32_t pixel)
{
    const uint32_t alpha = TIFFGetA(pixel);
    if (alpha == 0 || alpha == 255)
        return alpha ? pixel : 0;
    const auto uncover = [alpha](uint32_t colour) {
        // Divides by alpha with rounding: 64 at alpha 128 gives (64 * 255 + 64) / 128 = 128. The
        // limit is for colours above their alpha, which would run into the next byte.
        return std::min<uint32_t>(255, (colour * 255 + alpha / 2) / alpha);
    };
    return uncover(TIFFGetR(pixel)) | uncover(TIFFGetG(pixel)) << 8 | uncover(TIFFGetB(pixel)) << 16 | alpha << 24;
}

AVRational GetPixelAspect(TIFF* file)
{
    float across = 0, down = 0; // pixels in a unit of length
    // Written as !(x > 0), the test also catches values that aren't numbers.
    if (!TIFFGetField(file, TIFFTAG_XRESOLUTION, &across) || !TIFFGetField(file, TIFFTAG_YRESOLUTION, &down) ||
        !(across > 0) || !(down > 0))
        return {1, 1};
    // More pixels in a unit make a pixel smaller in that direction, so the fraction is upside
    // down: 200 across and 100 down give 1:2, a pixel half as wide as it is high.
    const AVRational aspect = av_d2q(static_cast<double>(down) / across, 1000);
    // An extreme ratio can be rounded to 0 or to a fraction without a denominator.
    return aspect.num > 0 && aspect.den > 0 ? aspect : AVRational{1, 1};
}

// What the library turns itself are only flips, so it is asked for the rows as they are stored.
void TurnUpright(const std::vector<uint32_t>& stored, int orientation, TiffPicture& picture)
{
    // From this value on the stored rows are columns of the upright picture.
    const bool isOnSide = orientation >= ORIENTATION_LEFTTOP;
    const bool isFromRight = orientation == ORIENTATION_TOPRIGHT || orientation == ORIENTATION_BOTRIGHT ||
                             orientation == ORIENTATION_RIGHTTOP || orientation == ORIENTATION_RIGHTBOT;
    const bool isFromBottom = orientation == ORIENTATION_BOTRIGHT || orientation == ORIENTATION_BOTLEFT ||
                              orientation == ORIENTATION_RIGHTBOT || orientation == ORIENTATION_LEFTBOT;
    // Kept before the swap, for it is still the length of a stored row.
    const int storedWidth = picture.width;
    if (isOnSide)
    {
        std::swap(picture.width, picture.height);
        std::swap(picture.pixelAspect.num, picture.pixelAspect.den);
    }
    picture.pixels.resize(stored.size());
    auto pixel = picture.pixels.begin();
    for (int y = 0; y < picture.height; ++y)
    {
        for (int x = 0; x < picture.width; ++x)
        {
            // Goes through the upright picture and finds the stored pixel for each place. With
            // ORIENTATION_RIGHTTOP, 3 x 2 stored pixels become 2 x 3: for x = 0, y = 0 right is 1
            // and down 0, so row 1, column 0 is taken, index 3.
            const int right = isFromRight ? picture.width - 1 - x : x, down = isFromBottom ? picture.height - 1 - y : y;
            const int row = isOnSide ? right : down, column = isOnSide ? down : right;
            *pixel++ = stored[static_cast<size_t>(row) * storedWidth + column];
        }
    }
}

bool Convert(TIFF* file, TiffPicture& picture)
{
    uint32_t width = 0, height = 0;
    // Divided instead of multiplied, so that the product of two large numbers can't overflow.
    if (!TIFFGetField(file, TIFFTAG_IMAGEWIDTH, &width) || !TIFFGetField(file, TIFFTAG_IMAGELENGTH, &height) ||
        width == 0 || height == 0 || width > MostPixels / height)
        return false;
    char message[1024];
    TIFFRGBAImage image{};
    // The 1 makes the library stop at the first error instead of going on with damaged data.
    if (!TIFFRGBAImageBegin(&image, file, 1, message))
        return false;
    const std::unique_ptr<TIFFRGBAImage, decltype(&TIFFRGBAImageEnd)> end(&image, TIFFRGBAImageEnd);
    // Asking for the orientation that the file has keeps the library from flipping; TurnUpright
    // does all of it.
    image.req_orientation = image.orientation;
    // Debian's library refuses plain tiles where it chooses the buffer itself, unless they are multiples of 1 KB.
    std::vector<uint8_t> tile;
    uint16_t compression = COMPRESSION_NONE;
    TIFFGetFieldDefaulted(file, TIFFTAG_COMPRESSION, &compression);
    if (TIFFIsTiled(file) && compression == COMPRESSION_NONE)
    {
        const tmsize_t size = TIFFTileSize(file);
        if (size <= 0 || size > MostBytes)
            return false;
        tile.resize(static_cast<size_t>(size));
        // The library keeps the pointer, so the buffer must live until the pixels have been read.
        if (!TIFFReadBufferSetup(file, tile.data(), size))
            return false;
    }
    std::vector<uint32_t> stored(static_cast<size_t>(width) * height);
    if (!TIFFRGBAImageGet(&image, stored.data(), width, height))
        return false;

    // The library takes any fourth channel for transparency, also a saved selection.
    uint16_t extraChannels = 0;
    const uint16_t* kinds = nullptr;
    const bool hasSelection = TIFFGetField(file, TIFFTAG_EXTRASAMPLES, &extraChannels, &kinds) && extraChannels > 0 &&
                              kinds[0] == EXTRASAMPLE_UNSPECIFIED;
    const bool hasAlpha = image.alpha && !hasSelection;
    const bool isGrey = image.photometric == PHOTOMETRIC_MINISBLACK || image.photometric == PHOTOMETRIC_MINISWHITE;
    // Grey with alpha that isn't multiplied in is taken as it comes; dividing it would make it too
    // bright.
    if (hasAlpha && !(isGrey && image.alpha == EXTRASAMPLE_UNASSALPHA))
        std::ranges::transform(stored, stored.begin(), Uncover);
    picture.width = static_cast<int>(width);
    picture.height = static_cast<int>(height);
    picture.pixelAspect = GetPixelAspect(file);
    // Both formats are defined by the 32-bit number, with red in its lowest byte, as the library
    // packs it. The second one ignores the top byte.
    picture.format = hasAlpha ? AV_PIX_FMT_BGR32 : AV_PIX_FMT_0BGR32;
    // Values out of the standard's range count as upright.
    if (image.orientation > ORIENTATION_TOPLEFT && image.orientation <= ORIENTATION_LEFTBOT)
        TurnUpright(stored, image.orientation, picture);
    else
        picture.pixels = std::move(stored);
    return true;
}
} // namespace

bool IsTiff(std::span<const BYTE> head)
{
    // The lengths are given because the marks contain zeros, at which a plain literal would end.
    // They are both byte orders of the classic and of the big format.
    constexpr std::string_view marks[] = {{"II*\0", 4}, {"MM\0*", 4}, {"II+\0", 4}, {"MM\0+", 4}};
    return std::ranges::any_of(marks, [&](std::string_view mark) {
        return head.size() >= mark.size() && std::equal(mark.begin(), mark.end(), head.begin());
    });
}

HRESULT OpenTiff(IByteReader* file, IoPtr* pixels, Dictionary& options, AVRational* pixelAspect)
{
    TiffPicture picture;
    const IoPtr io = OpenReaderIo(file);
    // Declared after the context, so it is closed before the context goes.
    const TiffPtr tiff = OpenFile(io.get());
    const bool isRead = tiff && Convert(tiff.get(), picture);
    // A failure of the reader itself comes first, or it would look like a damaged file. Reaching
    // the end too early is damage, so it is left to the next test.
    if (io->error < 0 && io->error != AVERROR_EOF)
        return HResultFromAv(io->error);
    if (!isRead)
        return HRESULT_FROM_WIN32(ERROR_INVALID_DATA);
    options.Set("video_size", (std::to_string(picture.width) + "x" + std::to_string(picture.height)).c_str());
    options.Set("pixel_format", av_get_pix_fmt_name(picture.format));
    *pixelAspect = picture.pixelAspect;
    *pixels = OpenIo(std::make_unique<PixelSource>(std::move(picture.pixels)), false, true);
    return S_OK;
}
} // namespace Media
