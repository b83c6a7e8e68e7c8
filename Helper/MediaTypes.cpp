// What kind of media a type or a pin stands for, and how large its picture is.
#include "Helper/DirectShowHelper.h"

#include "Runtime/KMRuntimeLogger.h"

#include <algorithm>
#include <cstdlib>

namespace DirectShowHelper
{
namespace
{
template <size_t Count> bool IsOneOf(REFGUID id, const GUID (&ids)[Count])
{
    return std::find(ids, ids + Count, id) != ids + Count;
}

constexpr GUID AsfAudioMedia = "{F8699E40-5B4D-11CF-A8FD-00805F5C442B}"_guid;
constexpr GUID AsfVideoMedia = "{BC19EFC0-5B4D-11CF-A8FD-00805F5C442B}"_guid;

constexpr GUID PesAudioSubtypes[] = {
    MEDIASUBTYPE_MPEG2_AUDIO,
    MEDIASUBTYPE_DOLBY_AC3,
    MEDIASUBTYPE_DVD_LPCM_AUDIO,
    MEDIASUBTYPE_DTS,
    MEDIASUBTYPE_SDDS,
    "{A8C7F2A6-FD00-44E1-9882-E1475281F2AE}"_guid,
    "{84F2FF79-C7D6-48D3-9FE4-41325357E16C}"_guid,
    "{00A76D9A-4C3E-4FF6-8AF1-B740F0ABECC0}"_guid,
    "{C0538EBB-77E5-4485-A920-9DF56B9F6B4B}"_guid,
};
constexpr GUID TextSubtitleSubtypes[] = {MEDIASUBTYPE_UTF8, MEDIASUBTYPE_SSA, MEDIASUBTYPE_ASS, MEDIASUBTYPE_USF,
                                         MEDIASUBTYPE_TextKind};

constexpr GUID PictureSubtitleSubtypes[] = {MEDIASUBTYPE_VOBSUB, MEDIASUBTYPE_PGS, MEDIASUBTYPE_DVB_SUBTITLES};

HRESULT PinHasMediaTypeOf(IPin* pPin, bool (*isOfKind)(REFGUID, REFGUID), VARIANT_BOOL* pResult)
{
    KM_OUT(pResult);
    *pResult = VARIANT_FALSE;
    if (!pPin)
        return E_POINTER;
    CMediaTypeEnumerator types(pPin);
    GUID major, sub;
    while (!*pResult && SUCCEEDED(types.Next(&major, &sub)))
        *pResult = isOfKind(major, sub) ? VARIANT_TRUE : VARIANT_FALSE;
    return S_OK;
}

struct PictureFormat
{
    LONG width, height, aspectX, aspectY;
};

// The part of the frame that the source rectangle leaves; a rectangle that is empty or outside leaves all of it.
PictureFormat ReadFormat(const VIDEOINFOHEADER2& info)
{
    const LONGLONG height = std::abs(LONGLONG{info.bmiHeader.biHeight});
    RECT frame{0, 0, info.bmiHeader.biWidth, static_cast<LONG>(std::min<LONGLONG>(height, INT32_MAX))};
    RECT visible;
    if (!IsRectEmpty(&info.rcSource) && IntersectRect(&visible, &frame, &info.rcSource))
        frame = visible;
    return {frame.right - frame.left, frame.bottom - frame.top, static_cast<LONG>(info.dwPictAspectRatioX),
            static_cast<LONG>(info.dwPictAspectRatioY)};
}

HRESULT GetPictureFormat(IPin* pPin, PictureFormat& format)
{
    if (!pPin)
        return E_POINTER;
    CMediaTypeEnumerator types(pPin);
    AM_MEDIA_TYPE* pType = nullptr;
    while (SUCCEEDED(types.Next(&pType)))
    {
        const bool isVideo = IsVideoMediaType(pType->majortype, pType->subtype) && pType->pbFormat;
        bool found = false;
        if (isVideo && pType->formattype == FORMAT_VideoInfo && pType->cbFormat >= sizeof(VIDEOINFOHEADER))
        {
            const auto& header = reinterpret_cast<const VIDEOINFOHEADER*>(pType->pbFormat)->bmiHeader;
            format = {header.biWidth, header.biHeight, header.biWidth, header.biHeight};
            found = true;
        }
        else if (isVideo && pType->formattype == FORMAT_VideoInfo2 && pType->cbFormat >= sizeof(VIDEOINFOHEADER2))
        {
            format = ReadFormat(*reinterpret_cast<const VIDEOINFOHEADER2*>(pType->pbFormat));
            found = true;
        }
        DeleteMediaType(pType);
        if (found)
            return S_OK;
    }
    return E_FAIL;
}
} // namespace

bool IsAudioMediaType(REFGUID major, REFGUID sub)
{
    return (major == MEDIATYPE_Audio && sub != GUID_NULL) || (major == MEDIATYPE_ASFStream && sub == AsfAudioMedia) ||
           (major == MEDIATYPE_MPEG2_PES && IsOneOf(sub, PesAudioSubtypes));
}

bool IsVideoMediaType(REFGUID major, REFGUID sub)
{
    return major == MEDIATYPE_Video || (major == MEDIATYPE_ASFStream && sub == AsfVideoMedia);
}

bool IsSubpictureMediaType(REFGUID major, REFGUID sub)
{
    return (sub == MEDIASUBTYPE_DVD_SUBPICTURE &&
            (major == MEDIATYPE_DVD_ENCRYPTED_PACK || major == MEDIATYPE_Stream)) ||
           (major == MEDIATYPE_Subtitle && IsOneOf(sub, PictureSubtitleSubtypes));
}

bool IsTextSubtitleMediaType(REFGUID major, REFGUID sub)
{
    return (major == MEDIATYPE_Subtitle || major == MEDIATYPE_Text) && IsOneOf(sub, TextSubtitleSubtypes);
}

CMediaTypeEnumerator::CMediaTypeEnumerator(IPin* pPin)
{
    if (pPin)
        pPin->EnumMediaTypes(&m_pEnum);
}

HRESULT CMediaTypeEnumerator::Next(AM_MEDIA_TYPE** ppType)
{
    KM_OUT(ppType);
    if (!m_pEnum)
        return E_POINTER;
    ULONG fetched = 0;
    const HRESULT hr = m_pEnum->Next(1, ppType, &fetched);
    if (hr == S_OK && fetched == 1 && *ppType)
        return S_OK;
    DeleteMediaType(std::exchange(*ppType, nullptr));
    return FAILED(hr) ? hr : E_FAIL;
}

HRESULT CMediaTypeEnumerator::Next(GUID* pMajor, GUID* pSub)
{
    AM_MEDIA_TYPE* pType = nullptr;
    KM_TRY(Next(&pType));
    *pMajor = pType->majortype;
    *pSub = pType->subtype;
    DeleteMediaType(pType);
    return S_OK;
}

HRESULT PinHasAudioMediaType(IPin* pPin, VARIANT_BOOL* pResult)
{
    return PinHasMediaTypeOf(pPin, IsAudioMediaType, pResult);
}

HRESULT PinHasVideoMediaType(IPin* pPin, VARIANT_BOOL* pResult)
{
    return PinHasMediaTypeOf(pPin, IsVideoMediaType, pResult);
}

HRESULT PinHasSubpictureMediaType(IPin* pPin, VARIANT_BOOL* pResult)
{
    return PinHasMediaTypeOf(pPin, IsSubpictureMediaType, pResult);
}

HRESULT PinHasTextSubtitleMediaType(IPin* pPin, VARIANT_BOOL* pResult)
{
    return PinHasMediaTypeOf(pPin, IsTextSubtitleMediaType, pResult);
}

HRESULT IsSubtitlePin(IPin* pPin, VARIANT_BOOL* pResult)
{
    const auto isSubtitle = [](REFGUID major, REFGUID sub) {
        return IsSubpictureMediaType(major, sub) || IsTextSubtitleMediaType(major, sub);
    };
    return PinHasMediaTypeOf(pPin, isSubtitle, pResult);
}

bool PinSupportsMediaType(IPin* pPin, REFGUID major, REFGUID sub)
{
    if (major == GUID_NULL && sub == GUID_NULL)
        return true;
    CMediaTypeEnumerator types(pPin);
    GUID offeredMajor, offeredSub;
    while (SUCCEEDED(types.Next(&offeredMajor, &offeredSub)))
    {
        if ((major == GUID_NULL || major == offeredMajor) && (sub == GUID_NULL || sub == offeredSub))
            return true;
    }
    return false;
}

HRESULT GetVideoDimension(IPin* pPin, LONG& width, LONG& height)
{
    PictureFormat format;
    KM_TRY(GetPictureFormat(pPin, format));
    width = format.width;
    height = format.height;
    return S_OK;
}

HRESULT GetVideoFormatProperties(IPin* pPin, INT& width, INT& height, INT& aspectX, INT& aspectY)
{
    PictureFormat format;
    KM_TRY(GetPictureFormat(pPin, format));
    width = format.width;
    height = format.height;
    aspectX = format.aspectX;
    aspectY = format.aspectY;
    return S_OK;
}
} // namespace DirectShowHelper
