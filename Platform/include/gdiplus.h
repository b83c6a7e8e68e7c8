// The imaging library: pictures are read, turned, scaled and written. An object is for one thread at a time.
#pragma once

#include <objbase.h>

#include <memory>

inline constexpr INT PixelFormat32bppRGB = 0x22009;
inline constexpr ULONG PropertyTagOrientation = 0x0112;
inline constexpr WORD PropertyTagTypeShort = 3;

namespace Gdiplus
{
enum Status
{
    Ok = 0,
    GenericError = 1,
    InvalidParameter = 2,
    OutOfMemory = 3,
    PropertyNotFound = 19
};
// Turned clockwise first, then flipped.
enum RotateFlipType
{
    RotateNoneFlipNone,
    Rotate90FlipNone,
    Rotate180FlipNone,
    Rotate270FlipNone,
    RotateNoneFlipX,
    Rotate90FlipX,
    Rotate180FlipX,
    Rotate270FlipX
};
enum InterpolationMode
{
    InterpolationModeDefault,
    InterpolationModeLowQuality,
    InterpolationModeHighQuality,
    InterpolationModeBilinear,
    InterpolationModeBicubic,
    InterpolationModeNearestNeighbor,
    InterpolationModeHighQualityBilinear,
    InterpolationModeHighQualityBicubic
};

struct GdiplusStartupInput
{
    UINT GdiplusVersion = 1;
    void* DebugEventCallback = nullptr;
    BOOL SuppressBackgroundThread = FALSE, SuppressExternalCodecs = FALSE;
};
Status GdiplusStartup(ULONG_PTR* token, const GdiplusStartupInput* input, void* output);
void GdiplusShutdown(ULONG_PTR token);

struct PropertyItem
{
    ULONG id, length;
    WORD type;
    void* value;
};

struct ImageCodecInfo
{
    CLSID Clsid;
    const WCHAR* MimeType;
};
Status GetImageEncodersSize(UINT* count, UINT* size);
Status GetImageEncoders(UINT count, UINT size, ImageCodecInfo* encoders);

inline constexpr GUID EncoderQuality = "{1D5BE4B5-FA4A-452D-9CDD-5DB35105E7EB}"_guid; // of JPEG: 0 to 100
inline constexpr ULONG EncoderParameterValueTypeLong = 4;
struct EncoderParameter
{
    GUID Guid;
    ULONG NumberOfValues, Type;
    void* Value;
};
struct EncoderParameters
{
    UINT Count;
    EncoderParameter Parameter[1];
};

// The only property is the orientation. No image has more than 100 million pixels.
class Image
{
public:
    virtual ~Image();
    Status GetLastStatus() const { return m_status; } // the first failure
    UINT GetWidth() const;
    UINT GetHeight() const;
    Status RotateFlip(RotateFlipType type);
    UINT GetPropertyItemSize(ULONG id) const; // with its value; 0: there is none
    Status GetPropertyItem(ULONG id, UINT size, PropertyItem* item);
    Status RemovePropertyItem(ULONG id);
    Status Save(IStream* stream, const CLSID* encoder, const EncoderParameters* parameters);

protected:
    friend class Graphics;
    struct Content;
    Image();
    Status Record(Status status);

    std::unique_ptr<Content> m_content;
    Status m_status = Ok;
};

class Bitmap : public Image
{
public:
    explicit Bitmap(IStream* stream);
    Bitmap(INT width, INT height, INT format); // black
};

// Draws on a bitmap that was made by its size.
class Graphics
{
public:
    explicit Graphics(Image* target) : m_target(target) {}
    void SetInterpolationMode(InterpolationMode mode) { m_mode = mode; }
    // The whole image, laid on black, into a rectangle within the target. At its own size it is copied.
    Status DrawImage(Image* image, INT x, INT y, INT width, INT height);

private:
    Image* m_target;
    InterpolationMode m_mode = InterpolationModeDefault;
};
} // namespace Gdiplus
