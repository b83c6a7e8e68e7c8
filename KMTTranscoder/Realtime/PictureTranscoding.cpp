/*
 * Scales a still picture and encodes it anew with GDI+, as a realtime profile asks. The entry
 * points share no state: each reads the profile into fresh Settings.
 * CanCreateValidProfileFromProfile tells whether source and profile suit, ModifyProfile writes a
 * definite size and colour depth back into the profile, and Transcode draws the opened source onto
 * a canvas of that size and encodes it into bytes. Transcode works out no size itself, so a
 * profile that leaves it open must go through ModifyProfile first.
 */
#include "KMTTranscoder/Realtime/PictureTranscoding.h"

#include "Helper/GDIPlusHelper.h"
#include "KMTTranscoder/GraphBuilders/Source/SourceParts.h"
#include "KMTTranscoder/GraphBuilders/SourceInfo.h"
#include "KMTTranscoder/ProfileSchema/RealtimeFormats.h"
#include "Runtime/Foundation.h"
#include "Runtime/KMCFPropertyAccessor.h"
#include "Runtime/ObjectMediaType.h"

#include <KavoServices.h>

#include <algorithm>

using namespace Gdiplus;

namespace PictureTranscoding
{
namespace
{
struct Size
{
    LONG width = 0, height = 0;
    bool IsEmpty() const { return width < 1 || height < 1; }
};
constexpr Size Pal{720, 576}, Ntsc{720, 480};
constexpr LONG ColorDepth = 32;

struct Settings
{
    HRESULT Read(IKMTranscoderProfile* pProfile)
    {
        const CComQIPtr<IKMTranscoderProfileRealTime> pRealtime(pProfile);
        if (!pRealtime)
            return E_NOINTERFACE;
        KM_TRY(pRealtime->GetProfileName(&name));
        KM_TRY(pRealtime->GetTvFormat(&tvFormat));
        KM_TRY(pRealtime->GetResolutionX(&size.width));
        KM_TRY(pRealtime->GetResolutionY(&size.height));
        KM_TRY(pRealtime->GetQuality(&quality));
        // The result is not checked: if the getter fails and writes nothing, depth stays 0, which
        // HasUsableDepth accepts.
        pRealtime->GetImageColorDepth(&depth);
        return pRealtime->GetKeepAspectRatio(&keepsAspect);
    }
    bool HasUsableDepth() const { return depth == 0 || depth == ColorDepth; }

    CComBSTR name, tvFormat;
    Size size;
    LONG depth = 0;
    double quality = 0;
    VARIANT_BOOL keepsAspect = VARIANT_FALSE;
};

// The smaller ratio makes both sides fit, enlarging where there is room: 1440 x 960 into 720 x 576
// gives min(0.5, 0.6) and so 720 x 480. Neither side of size may be 0, as both are divisors.
Size FitInto(Size size, Size frame)
{
    const double scale =
        std::min(static_cast<double>(frame.width) / size.width, static_cast<double>(frame.height) / size.height);
    // Fractions are cut off: 2000 x 1 into 100 x 100 has the scale 0.05 and a height of 0, which
    // is raised to 1.
    return {std::max(1, static_cast<LONG>(size.width * scale)), std::max(1, static_cast<LONG>(size.height * scale))};
}

// NTSC and PAL have fixed sizes whatever the stream says; other formats take the stream's
// resolution, or PAL's if that is empty. So the result is never empty and FitInto can divide by
// it.
Size GetReferenceSize(const wchar_t* tvFormat, IKMCFPropertyHolder* pStream)
{
    if (IsEqualString(tvFormat, L"NTSC"))
        return Ntsc;
    const auto [width, height] = CKMCFPropertyAccessor(pStream).GetDimension(L"KMDS.MetaData.Resolution");
    const Size size{width, height};
    return IsEqualString(tvFormat, L"PAL") || size.IsEmpty() ? Pal : size;
}

InterpolationMode ChooseInterpolation(double quality, bool isEnlarged)
{
    // Written as a negation so that NaN, for which both comparisons are false, lands here too.
    if (!(quality >= 0 && quality <= 1))
        return InterpolationModeLowQuality;
    if (quality <= 0.2)
        return InterpolationModeNearestNeighbor;
    if (quality <= 0.4)
        return InterpolationModeLowQuality;
    if (quality <= 0.6)
        return InterpolationModeHighQuality;
    if (quality <= 0.8)
        return isEnlarged ? InterpolationModeBicubic : InterpolationModeBilinear;
    return isEnlarged ? InterpolationModeHighQualityBicubic : InterpolationModeHighQualityBilinear;
}

// With the aspect kept, a 1440 x 960 picture on a 720 x 576 canvas is drawn as 720 x 480, starting
// at row 48. Otherwise both offsets are 0 and the picture is stretched over the canvas.
HRESULT DrawCentred(Bitmap& source, Bitmap& canvas, const Settings& settings)
{
    const Size size{static_cast<LONG>(source.GetWidth()), static_cast<LONG>(source.GetHeight())};
    const Size drawn = settings.keepsAspect ? FitInto(size, settings.size) : settings.size;
    Graphics graphics(&canvas);
    graphics.SetInterpolationMode(
        ChooseInterpolation(settings.quality, drawn.width > size.width && drawn.height > size.height));
    const Status status = graphics.DrawImage(&source, (settings.size.width - drawn.width) / 2,
                                             (settings.size.height - drawn.height) / 2, drawn.width, drawn.height);
    return status == Ok ? S_OK : E_FAIL;
}

HRESULT Encode(Bitmap& picture, const Settings& settings, std::vector<BYTE>& bytes)
{
    const wchar_t* const mimeType = FindRealtimeFormat(settings.name.Text()).mimeType;
    if (!mimeType)
        return E_FAIL;
    CLSID encoder{};
    CComPtr<IStream> pStream;
    KM_TRY(GDIPlusHelper::GetEncoderClsid(mimeType, &encoder));
    KM_TRY(CreateStreamOnHGlobal(nullptr, TRUE, &pStream));
    // Brings 0 to 1 onto the encoder's 0 to 100: 0.75 gives 75, values above 1 give 100, negative
    // ones and NaN give 0. The parameters hold only its address, so it must live until Save
    // returns.
    LONG quality = settings.quality > 0 ? static_cast<LONG>(std::min(settings.quality, 1.0) * 100) : 0;
    const EncoderParameters jpeg{1, {{EncoderQuality, 1, EncoderParameterValueTypeLong, &quality}}};
    if (picture.Save(pStream, &encoder, IsEqualString(mimeType, L"image/jpeg") ? &jpeg : nullptr) != Ok)
        return E_FAIL;
    STATSTG stat{};
    ULONG read = 0;
    KM_TRY(pStream->Stat(&stat, STATFLAG_NONAME));
    // Save leaves the position behind the written bytes, and Read starts at the position.
    KM_TRY(pStream->Seek({0}, STREAM_SEEK_SET, nullptr));
    bytes.resize(stat.cbSize.QuadPart);
    KM_TRY(pStream->Read(bytes.data(), static_cast<ULONG>(bytes.size()), &read));
    return read == bytes.size() ? S_OK : E_FAIL;
}
} // namespace

bool CanCreateValidProfileFromProfile(IKMRTTObjectInfo* pObjectInfo, IKMTranscoderProfile* pProfile)
{
    KM_PROFILE_SCOPE();
    CComBSTR bstrType, bstrMediaType;
    CObjectMediaType mediaType;
    Settings settings;
    // The tests stop at the first that fails, so depth and format are judged only after Read has
    // filled the settings. A format without a MIME type is refused, as Encode would fail on it.
    return pObjectInfo && SUCCEEDED(pProfile->GetType(&bstrType)) &&
           IsEqualString(bstrType, KMT_PROFILETYPE_REALTIME) && SUCCEEDED(pObjectInfo->get_MediaType(&bstrMediaType)) &&
           bstrMediaType.Length() > 0 && mediaType.Deserialize(bstrMediaType) && mediaType.IsImage() &&
           SUCCEEDED(settings.Read(pProfile)) && settings.HasUsableDepth() &&
           FindRealtimeFormat(settings.name.Text()).mimeType;
}

HRESULT ModifyProfile(IKMRTTObjectInfo* pObjectInfo, IKMTranscoderProfile* pProfile)
{
    KM_PROFILE_SCOPE();
    Settings settings;
    CComPtr<IKMDSObjectMetaData> pMetaData;
    CComPtr<IKMCFPropertyHolder> pStream;
    KM_TRY(settings.Read(pProfile));
    KM_TRY(pObjectInfo->get_ObjectMetaData(&pMetaData));
    if (!pMetaData)
        return E_FAIL;
    KM_TRY(GraphBuilders::FindStreamByType(pMetaData, L"IMAGE", &pStream));
    const Size reference = GetReferenceSize(settings.tvFormat, pStream);
    // For PAL with the aspect kept, a given 360 x 360 is a box to fit into: min(0.5, 0.625) makes
    // it 360 x 288. Without the aspect it stays 360 x 360.
    const Size size = settings.size.IsEmpty() ? reference
                      : settings.keepsAspect  ? FitInto(reference, settings.size)
                                              : settings.size;
    const CComQIPtr<IKMTranscoderProfileRealTime> pRealtime(pProfile);
    KM_TRY(pRealtime->SetResolutionX(size.width));
    KM_TRY(pRealtime->SetResolutionY(size.height));
    return settings.HasUsableDepth() ? pRealtime->SetImageColorDepth(ColorDepth) : E_FAIL;
}

HRESULT Transcode(IKMRTTObjectInfo* pObjectInfo, IKMTranscoderProfile* pValidProfile, std::vector<BYTE>& bytes)
{
    // Declared first to be destroyed last: the bitmaps below must be gone before GDI+ shuts down.
    const GDIPlusHelper::CGDIPlus gdiPlus;
    Settings settings;
    GraphBuilders::OpenedSource opened;
    KM_TRY(settings.Read(pValidProfile));
    KM_TRY(GraphBuilders::OpenSource(pObjectInfo, L"m_pObjectInfo", opened));
    if (!gdiPlus.IsInitialized() || !opened.pStream)
        return E_FAIL;
    Bitmap source(opened.pStream);
    if (source.GetLastStatus() != Ok)
        return E_FAIL;
    // Has to come before drawing, because a quarter turn swaps the width and height that
    // DrawCentred scales by.
    GDIPlusHelper::ApplyExifOrientation(&source);
    Bitmap canvas(settings.size.width, settings.size.height, PixelFormat32bppRGB);
    if (canvas.GetLastStatus() != Ok)
        return E_FAIL;
    KM_TRY(DrawCentred(source, canvas, settings));
    return Encode(canvas, settings, bytes);
}
} // namespace PictureTranscoding
