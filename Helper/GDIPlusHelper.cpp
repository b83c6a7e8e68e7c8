#include "Helper/GDIPlusHelper.h"

#include <cwchar>

using namespace Gdiplus;

namespace GDIPlusHelper
{
CGDIPlus::CGDIPlus()
{
    const GdiplusStartupInput input;
    m_isInitialized = GdiplusStartup(&m_token, &input, nullptr) == Ok;
}

CGDIPlus::~CGDIPlus()
{
    if (m_isInitialized)
        GdiplusShutdown(m_token);
}

PropertyItemPtr GetPropertyItem(Image* image, ULONG id)
{
    const UINT size = image->GetPropertyItemSize(id);
    PropertyItemPtr item(static_cast<PropertyItem*>(size ? std::malloc(size) : nullptr), std::free);
    if (item && image->GetPropertyItem(id, size, item.get()) != Ok)
        item.reset();
    return item;
}

bool ApplyExifOrientation(Image* image)
{
    constexpr RotateFlipType Undo[] = {RotateNoneFlipNone, RotateNoneFlipX,  Rotate180FlipNone, Rotate180FlipX,
                                       Rotate90FlipX,      Rotate90FlipNone, Rotate270FlipX,    Rotate270FlipNone};
    const PropertyItemPtr item = GetPropertyItem(image, PropertyTagOrientation);
    if (!item)
        return true;
    bool isDone = true;
    if (item->type == PropertyTagTypeShort)
    {
        const WORD value = *static_cast<const WORD*>(item->value);
        isDone = value >= 1 && value <= 8 && image->RotateFlip(Undo[value - 1]) == Ok;
    }
    image->RemovePropertyItem(PropertyTagOrientation);
    return isDone;
}

HRESULT GetEncoderClsid(const wchar_t* mimeType, CLSID* clsid)
{
    UINT count = 0, size = 0;
    if (GetImageEncodersSize(&count, &size) != Ok || size == 0)
        return E_FAIL;
    const std::unique_ptr<ImageCodecInfo[], void (*)(void*)> encoders(static_cast<ImageCodecInfo*>(std::malloc(size)),
                                                                      std::free);
    if (!encoders || GetImageEncoders(count, size, encoders.get()) != Ok)
        return E_FAIL;
    for (UINT i = 0; i < count; ++i)
    {
        if (std::wcscmp(encoders[i].MimeType, mimeType) == 0)
        {
            *clsid = encoders[i].Clsid;
            return S_OK;
        }
    }
    return E_FAIL;
}
} // namespace GDIPlusHelper
