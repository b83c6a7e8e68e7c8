// Small helps around the imaging library.
#pragma once

#include <gdiplus.h>

#include <cstdlib>
#include <memory>

namespace GDIPlusHelper
{
// The library is started while this lives.
class CGDIPlus
{
public:
    CGDIPlus();
    virtual ~CGDIPlus();
    CGDIPlus(const CGDIPlus&) = delete;
    CGDIPlus& operator=(const CGDIPlus&) = delete;
    bool IsInitialized() const { return m_isInitialized; }

private:
    ULONG_PTR m_token = 0;
    bool m_isInitialized = false;
};

using PropertyItemPtr = std::unique_ptr<Gdiplus::PropertyItem, void (*)(void*)>;
PropertyItemPtr GetPropertyItem(Gdiplus::Image* image, ULONG id); // null: there is none
// Turns the image upright and removes its orientation. False for a value that means nothing.
bool ApplyExifOrientation(Gdiplus::Image* image);
HRESULT GetEncoderClsid(const wchar_t* mimeType, CLSID* clsid);
} // namespace GDIPlusHelper
