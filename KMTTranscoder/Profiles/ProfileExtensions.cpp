/*
 * Defines the groups of settings that profiles share, makes them by key and keeps a profile's set
 * of them. Each group is a record of fields; CKMTranscoderProfileExtensionTemplate turns a record
 * into a COM object that can save, load and clone itself, and Kinds ties it to its key. The set
 * maps keys to such objects and reaches them through IKMProfileExtensionSerialize. In an archive
 * it stands as a count followed by pairs of key and extension, and loading has to read them in
 * just that order. Archives cross the COM interface as a raw pointer in a VARIANT.
 */
#include "KMTTranscoder/Profiles/ProfileExtensions.h"

#include "KMTTranscoder/ProfileSchema/PictureLimits.h"
#include "KMTTranscoder/Profiles/ProfileRecord.h"
#include "Runtime/Foundation.h"

#include <comutils.h>

#include <boost/archive/xml_wiarchive.hpp>
#include <boost/archive/xml_woarchive.hpp>
#include <boost/serialization/string.hpp>

#include <stdexcept>

using boost::serialization::make_nvp;

namespace
{
// ---------------------------------------------------------------------------------------------------------- records
class CKMTranscoderProfileExtensionAudio_inner : public ProfileRecordOf<IKMTranscoderProfileExtensionAudio>
{
    // Each field adds itself to the record in its constructor, and members are constructed in the
    // order of their declaration. That is how the order of these lines becomes the order in the
    // archive, so moving a line changes the format.
    PROFILE_FIELD(ProfileInteger, SampleRate, "sample_rate", 48000)
    PROFILE_FIELD(ProfileInteger, Channels, "channels", 2)
    PROFILE_FIELD(ProfileInteger, BitsPerSample, "bitspersample", 16)
};

class CKMTranscoderProfileExtensionVideo_inner : public ProfileRecordOf<IKMTranscoderProfileExtensionVideo>
{
    PROFILE_FIELD(ProfileText, DeinterlaceFlag, "deinterlaceflag", L"Always")
    PROFILE_FIELD(ProfileText, DeinterlaceMethod, "deinterlace_method", L"Weave")
    PROFILE_FIELD(ProfileText, FramerateConvertorMethod, "framerate_convertor_method", L"Standard")
    PROFILE_FIELD(ProfileText, ResizerFramePlacement, "frame_replacement_method", L"Letterbox")
    PROFILE_FIELD(ProfileText, ResizerMethod, "resizer_method", L"Bilinear")
    PROFILE_FIELD(ProfileText, AspectRatioFlag, "aspect_ratio_flag", L"Keep")
    PROFILE_FIELD(ProfileInteger, AspectRatioX, "aspectratiox", 4)
    PROFILE_FIELD(ProfileInteger, AspectRatioY, "aspectratioy", 3)
};

class CKMTranscoderProfileExtensionResize_inner : public ProfileRecordOf<IKMTranscoderProfileExtensionResize>
{
    PROFILE_FIELD(ProfileInteger, MinWidth, "min_width", 16)
    PROFILE_FIELD(ProfileInteger, MaxWidth, "max_width", 4096)
    PROFILE_FIELD(ProfileInteger, MinHeight, "min_height", 16)
    PROFILE_FIELD(ProfileInteger, MaxHeight, "max_height", 4096)
};

class CKMTranscoderProfileExtensionColorCorrection_inner
    : public ProfileRecordOf<IKMTranscoderProfileExtensionColorCorrection>
{
    // Without a default in the line the field starts with an empty value, which is 0 for an
    // integer.
    PROFILE_FIELD(ProfileInteger, Contrast, "color_correction_contrast")
    PROFILE_FIELD(ProfileInteger, Luminance, "color_correction_luminance")
    PROFILE_FIELD(ProfileInteger, Saturation, "color_correction_saturation")
};

class CKMTranscoderProfileExtensionDenoise_inner : public ProfileRecordOf<IKMTranscoderProfileExtensionDenoise>
{
    PROFILE_FIELD(ProfileInteger, Strength, "denoise_strength", NeutralDenoiseStrength)
};

class CKMTranscoderProfileExtensionTsMuxer_inner : public ProfileRecordOf<IKMTranscoderProfileExtensionTsMuxer>
{
    // Stored as 0 or 1 but handed out as a VARIANT_BOOL: setting VARIANT_TRUE, which is -1, stores
    // 1, and getting it gives -1 again. Without a default it starts as VARIANT_FALSE.
    PROFILE_FIELD(ProfileShortBoolean, TTSMode, "tsmuxer_tts_mode")
};

class CKMTranscoderProfileExtensionKDASP_inner : public ProfileRecordOf<IKMTranscoderProfileExtensionKavoDigitalASP>
{
    PROFILE_FIELD(ProfileShortBoolean, FourMotionVectors, "fourmv")
    PROFILE_FIELD(ProfileShortBoolean, UnrestrictedMotionVectors, "umv")
    PROFILE_FIELD(ProfileShortBoolean, BidirectionalPrediction, "bvop")
    PROFILE_FIELD(ProfileShortBoolean, QuarterPixel, "qpel")
    PROFILE_FIELD(ProfileInteger, MaxHorizontalMotionRange, "max_h_motion_range", 128)
    PROFILE_FIELD(ProfileInteger, MaxVerticalMotionRange, "max_v_motion_range", 128)
};

class CKMTranscoderProfileExtensionKDAVC_inner : public ProfileRecordOf<IKMTranscoderProfileExtensionKavoDigitalAVC>
{
    PROFILE_FIELD(ProfileShortBoolean, MacroBlocks, "macro_blocks")
    PROFILE_FIELD(ProfileShortBoolean, BidirectionalPrediction, "bidirectional_prediction")
    PROFILE_FIELD(ProfileShortBoolean, Deblocking, "deblocking")
    PROFILE_FIELD(ProfileShortBoolean, CABAC, "cabac")
    PROFILE_FIELD(ProfileShortBoolean, WeightedPrediction, "weighted_prediction")
    PROFILE_FIELD(ProfileShortBoolean, EightTransform, "eight_transform")
    PROFILE_FIELD(ProfileInteger, MaxMotionRangeX, "max_motion_range_x", 128)
    PROFILE_FIELD(ProfileInteger, MaxMotionRangeY, "max_motion_range_y", 128)
    PROFILE_FIELD(ProfileInteger, MaxReferenceFrames, "max_reference_frames", 3)
};

class CKMTranscoderProfileExtensionKDHEVC_inner : public ProfileRecordOf<IKMTranscoderProfileExtensionKavoDigitalHEVC>
{
    // PROFILE_FIELD would add two accessors marked override; this line only registers the field.
    // It still takes the first place in the archive, so removing it would shift what is read for
    // this extension.
    ProfileShortBoolean m_MacroBlocks{*this, "macro_blocks"}; // only stored
    PROFILE_FIELD(ProfileShortBoolean, BidirectionalPrediction, "bidirectional_prediction")
    PROFILE_FIELD(ProfileShortBoolean, Deblocking, "deblocking")
    PROFILE_FIELD(ProfileShortBoolean, WeightedPrediction, "weighted_prediction")
    PROFILE_FIELD(ProfileInteger, MaxReferenceFrames, "max_reference_frames", 3)
};

class CKMTranscoderProfileExtensionKDFourCC_inner
    : public ProfileRecordOf<IKMTranscoderProfileExtensionKavoDigitalFourCC>
{
    PROFILE_FIELD(ProfileText, FourCC, "fourcc")
};

// ---------------------------------------------------------------------------------------------------------- objects
// Archives number classes in the order in which they appear: so each kind of extension is a class to them.
template <class Extension> struct ExtensionItem
{
    ProfileRecord& record;
    // The archive's type picks the overload of the record: an output archive saves the fields, an
    // input archive loads them.
    template <class Archive> void serialize(Archive& archive, unsigned version) { record.serialize(archive, version); }
};

// Makes a COM object of a record: the record brings the fields, the accessors and the interface,
// and this class adds the reference count, the interface map and the storing. One template serves
// all kinds, so a new kind needs no code here.
template <class Record>
class CKMTranscoderProfileExtensionTemplate : public CComObjectRootEx<CComMultiThreadModel>,
                                              public Record,
                                              public IKMProfileExtensionSerialize
{
public:
    using Interface = typename Record::Interface;
    BEGIN_COM_MAP(CKMTranscoderProfileExtensionTemplate)
    COM_INTERFACE_ENTRY(Interface)
    COM_INTERFACE_ENTRY(IKMProfileExtensionSerialize)
    END_COM_MAP()

    HRESULT Save(VARIANT archive, LONG) override
    try
    {
        // The variant must carry the address of an xml_woarchive, as ToVariant packs it for the
        // set's serialize. The cast back from void* is only valid for exactly that type; Load
        // needs an xml_wiarchive in the same way.
        const ExtensionItem<Record> item{*this};
        *static_cast<boost::archive::xml_woarchive*>(archive.byref) << make_nvp("extension", item);
        return S_OK;
    }
    KM_END_METHOD

    HRESULT Load(VARIANT archive, LONG) override
    try
    {
        // Loading compares this name with the one in the text, which saving does not do. For a
        // name of 20 letters it looks far beyond the nine letters of "extension", and the zeros
        // that fill the array keep that inside it.
        static constexpr ElementName element = "extension";
        ExtensionItem<Record> item{*this};
        *static_cast<boost::archive::xml_wiarchive*>(archive.byref) >> make_nvp(element.text, item);
        return S_OK;
    }
    KM_END_METHOD

    HRESULT Clone(IKMProfileExtensionSerialize** ppClone) override
    try
    {
        KM_OUT(ppClone);
        CComPtr<CComObject<CKMTranscoderProfileExtensionTemplate>> clone;
        KM_TRY(CComUtils::CreateComObject<CKMTranscoderProfileExtensionTemplate>(&clone));
        // Records cannot be copied by assignment, so the values go over field by field. That needs
        // both sides to have the same fields in the same order, which holds because the clone is
        // of the same class.
        clone->ProfileRecord::CopyFrom(*this);
        *ppClone = clone.Detach();
        return S_OK;
    }
    KM_END_METHOD
};

using CKMTranscoderProfileExtensionAudio =
    CKMTranscoderProfileExtensionTemplate<CKMTranscoderProfileExtensionAudio_inner>;
using CKMTranscoderProfileExtensionVideo =
    CKMTranscoderProfileExtensionTemplate<CKMTranscoderProfileExtensionVideo_inner>;
using CKMTranscoderProfileExtensionResize =
    CKMTranscoderProfileExtensionTemplate<CKMTranscoderProfileExtensionResize_inner>;
using CKMTranscoderProfileExtensionColorCorrection =
    CKMTranscoderProfileExtensionTemplate<CKMTranscoderProfileExtensionColorCorrection_inner>;
using CKMTranscoderProfileExtensionDenoise =
    CKMTranscoderProfileExtensionTemplate<CKMTranscoderProfileExtensionDenoise_inner>;
using CKMTranscoderProfileExtensionTsMuxer =
    CKMTranscoderProfileExtensionTemplate<CKMTranscoderProfileExtensionTsMuxer_inner>;
using CKMTranscoderProfileExtensionKDASP =
    CKMTranscoderProfileExtensionTemplate<CKMTranscoderProfileExtensionKDASP_inner>;
using CKMTranscoderProfileExtensionKDAVC =
    CKMTranscoderProfileExtensionTemplate<CKMTranscoderProfileExtensionKDAVC_inner>;
using CKMTranscoderProfileExtensionKDHEVC =
    CKMTranscoderProfileExtensionTemplate<CKMTranscoderProfileExtensionKDHEVC_inner>;
using CKMTranscoderProfileExtensionKDFourCC =
    CKMTranscoderProfileExtensionTemplate<CKMTranscoderProfileExtensionKDFourCC_inner>;

template <class Extension> HRESULT Create(IUnknown** ppExtension)
{
    CComPtr<CComObject<Extension>> extension;
    KM_TRY(CComUtils::CreateComObject<Extension>(&extension));
    *ppExtension = extension->GetUnknown();
    // GetUnknown adds no reference. Letting go of the pointer without a release leaves its single
    // reference to the caller; without this line the object would be destroyed on return.
    extension.Detach();
    return S_OK;
}

// Ties each key to the function that makes its extension. A new kind needs its record, its alias
// and a row here, or CreateExtensionByKey will not find it.
constexpr struct
{
    const wchar_t* key;
    HRESULT (*create)(IUnknown** ppExtension);
} Kinds[] = {
    {KMT_PROFILEEXTENSION_AUDIO, Create<CKMTranscoderProfileExtensionAudio>},
    {KMT_PROFILEEXTENSION_VIDEO, Create<CKMTranscoderProfileExtensionVideo>},
    {KMT_PROFILEEXTENSION_RESIZE, Create<CKMTranscoderProfileExtensionResize>},
    {KMT_PROFILEEXTENSION_COLORCORRECTION, Create<CKMTranscoderProfileExtensionColorCorrection>},
    {KMT_PROFILEEXTENSION_DENOISE, Create<CKMTranscoderProfileExtensionDenoise>},
    {KMT_PROFILEEXTENSION_TSMUXER, Create<CKMTranscoderProfileExtensionTsMuxer>},
    {KMT_PROFILEEXTENSION_KAVODIGITAL_ASP, Create<CKMTranscoderProfileExtensionKDASP>},
    {KMT_PROFILEEXTENSION_KAVODIGITAL_AVC, Create<CKMTranscoderProfileExtensionKDAVC>},
    {KMT_PROFILEEXTENSION_KAVODIGITAL_HEVC, Create<CKMTranscoderProfileExtensionKDHEVC>},
    {KMT_PROFILEEXTENSION_KAVODIGITAL_FOURCC, Create<CKMTranscoderProfileExtensionKDFourCC>},
};

// A null BSTR becomes the empty key, because making a std::wstring from a null pointer is
// undefined.
std::wstring ToKey(BSTR key)
{
    return key ? key : L"";
}

// The serialize functions return nothing and archives report errors by throwing, so a failed
// HRESULT has to become an exception. Its code is lost on the way.
void Check(HRESULT hr)
{
    if (FAILED(hr))
        throw std::runtime_error("a profile extension failed");
}

// Carries only an address and owns nothing: the archive must outlive the call that gets the
// variant, and the address means something only within this process.
VARIANT ToVariant(void* archive)
{
    VARIANT variant{};
    variant.vt = VT_PTR;
    variant.byref = archive;
    return variant;
}
} // namespace

HRESULT CreateExtensionByKey(BSTR key, IUnknown** ppExtension)
{
    if (!ppExtension)
        return E_POINTER;
    for (const auto& kind : Kinds)
        if (IsEqualString(kind.key, key))
            return kind.create(ppExtension);
    // *ppExtension is not written on this path, so a caller can recognise an unknown key only if
    // the pointer was null before the call.
    return S_OK;
}

// ---------------------------------------------------------------------------------------------------- a profile's set
HRESULT CKMTranscoderProfileExtensions::GetCount(LONG* pCount) const
{
    KM_OUT(pCount);
    *pCount = static_cast<LONG>(m_extensions.size());
    return S_OK;
}

HRESULT CKMTranscoderProfileExtensions::GetKey(LONG index, BSTR* pKey) const
{
    // The test for negative values comes first, since -1 cast to size_t would be a huge number.
    // With three extensions, 0 to 2 are valid. Adding a key can shift the indexes of those that
    // sort after it.
    if (index < 0 || static_cast<size_t>(index) >= m_extensions.size())
        return E_INVALIDARG;
    KM_OUT(pKey);
    return CopyText(std::next(m_extensions.begin(), index)->first.c_str(), pKey);
}

HRESULT CKMTranscoderProfileExtensions::Get(BSTR key, VARIANT* pExtension) const
try
{
    KM_OUT(pExtension);
    const auto found = m_extensions.find(ToKey(key));
    if (found == m_extensions.end())
        return E_FAIL;
    KM_TRY(VariantClear(pExtension));
    // The CComVariant takes a reference of its own and Detach moves it to the caller, who must
    // clear the variant. The set keeps its own reference.
    return CComVariant(found->second.p).Detach(pExtension);
}
KM_END_METHOD

HRESULT CKMTranscoderProfileExtensions::Put(BSTR key, const VARIANT& extension)
try
{
    CComPtr<IUnknown> object;
    KM_TRY(CComUtils::CopyVariantToComPointer(&extension, &object));
    // The conversion comes first, so a variant without a usable object leaves the set unchanged.
    // An existing entry is replaced, a new key is added.
    m_extensions[ToKey(key)] = object;
    return S_OK;
}
KM_END_METHOD

HRESULT CKMTranscoderProfileExtensions::CopyFrom(const CKMTranscoderProfileExtensions& source)
try
{
    // All work is done on a second map that still shares the old objects, and the swap at the end
    // cannot fail. Keys that only this set has are kept: audio and video here with video and
    // resize in the source give the old audio object and clones of video and resize.
    auto copies = m_extensions;
    for (const auto& [key, extension] : source.m_extensions)
    {
        CComPtr<IKMProfileExtensionSerialize> original, copy;
        KM_TRY(extension.QueryInterface(&original));
        KM_TRY(original->Clone(&copy));
        CComPtr<IUnknown>& target = copies[key];
        // Emptied first because the smart pointer expects to be null when its address is taken.
        // The old object lives on, since m_extensions still holds it until the swap.
        target = nullptr;
        KM_TRY(copy.QueryInterface(&target));
    }
    m_extensions.swap(copies);
    return S_OK;
}
KM_END_METHOD

void CKMTranscoderProfileExtensions::serialize(boost::archive::xml_woarchive& archive, unsigned version)
{
    const LONG count = static_cast<LONG>(m_extensions.size());
    // The count goes first because the loader needs it to know how many pairs follow.
    archive << make_nvp("count", count);
    for (const auto& [key, extension] : m_extensions)
    {
        CComPtr<IKMProfileExtensionSerialize> stored;
        Check(extension.QueryInterface(&stored));
        // The key goes before the extension: the loader has to know the kind before it can read
        // the fields.
        archive << make_nvp("id", key);
        Check(stored->Save(ToVariant(&archive), static_cast<LONG>(version)));
    }
}

void CKMTranscoderProfileExtensions::serialize(boost::archive::xml_wiarchive& archive, unsigned version)
{
    static constexpr ElementName countElement = "count", keyElement = "id";
    LONG count = 0;
    archive >> make_nvp(countElement.text, count);
    for (LONG i = 0; i < count; ++i)
    {
        std::wstring key;
        archive >> make_nvp(keyElement.text, key);
        // An extension that the set already has is loaded in place, so clients that hold the
        // object see the new values. The map itself gets no new entries here.
        const auto found = m_extensions.find(key);
        CComPtr<IUnknown> extension;
        if (found != m_extensions.end())
            extension = found->second;
        else // of another type of profile: read and forgotten
            Check(CreateExtensionByKey(CComBSTR(key), &extension));
        const CComQIPtr<IKMProfileExtensionSerialize> stored(extension);
        // A key that Kinds does not know either leaves the pointer null, and loading ends with an
        // exception: without the fields of its kind the element cannot be read past. Extensions
        // loaded before that keep their new values.
        Check(stored ? stored->Load(ToVariant(&archive), static_cast<LONG>(version)) : E_FAIL);
    }
}
