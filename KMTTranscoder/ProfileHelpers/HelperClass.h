// A class of profile helpers is data: a table with a row for each property. CKMTranscoderProfileHelperTemplate answers
// from it.
#pragma once

#include "KMTTranscoder/ProfileHelpers/Restriction.h"

#include <span>

namespace ProfileHelpers
{
// The two settings that a KavoDigital helper keeps for itself. They aren't the profile's and load nothing.
struct ExtraProfile
{
    CComBSTR path;
    bool useOnly = false;
};

// The settings as one call sees them. After the first failure all read as 0 or empty, and `result` keeps it.
struct Settings
{
    IUnknown* pOwner;               // of the helper's own properties: the profile or an extension
    IKMTranscoderProfile* pProfile; // on which restrictions depend
    ExtraProfile& extra;
    HRESULT result = S_OK;

    // Runs a step unless an earlier one failed.
    template <class Step> void Try(Step&& step)
    {
        if (SUCCEEDED(result))
            result = step();
    }
    template <class I, class T> auto Read(HRESULT (I::*getter)(T*))
    {
        std::conditional_t<std::is_same_v<T, BSTR>, CComBSTR, T> value{};
        Call(getter, &value);
        return value;
    }
    template <class I, class Parameter, class Argument>
    void Call(HRESULT (I::*method)(Parameter), const Argument& argument)
    {
        const CComQIPtr<I> object(std::is_base_of_v<IKMTranscoderProfile, I> ? static_cast<IUnknown*>(pProfile)
                                                                             : pOwner);
        Try([&] { return object ? (object.p->*method)(argument) : E_POINTER; });
    }

    struct Audio
    {
        LONG sampleRate = 0, channels = 0, bitsPerSample = 0;
    };
    Audio ReadAudioExtension();
};

// Where a property's value is kept. Without functions the property is listed, but has no value.
struct Field
{
    HelperValueType type;
    Value (*get)(Settings&) = nullptr;
    void (*set)(Settings&, const Value&) = nullptr;
};

// Stored: what the setter takes; Held: the alternative of Value for it.
template <auto Getter, auto Setter, class Stored, class Held> constexpr Field MakeField(HelperValueType type)
{
    return {type, [](Settings& settings) { return Value(Held(settings.Read(Getter))); },
            [](Settings& settings, const Value& value) {
                if constexpr (std::is_same_v<Stored, VARIANT_BOOL>)
                    settings.Call(Setter, std::get<bool>(value) ? VARIANT_TRUE : VARIANT_FALSE);
                else
                    settings.Call(Setter, std::get<Held>(value));
            }};
}
#define HELPER_FIELD(I, Name, Stored, Held, Type) MakeField<&I::Get##Name, &I::Set##Name, Stored, Held>(Type)
#define TEXT_FIELD(I, Name) HELPER_FIELD(I, Name, BSTR, CComBSTR, HelperValueType_String)
#define LONG_FIELD(I, Name) HELPER_FIELD(I, Name, LONG, LONG, HelperValueType_Long)
#define BOOL_FIELD(I, Name) HELPER_FIELD(I, Name, VARIANT_BOOL, bool, HelperValueType_Boolean)
#define FLAG_FIELD(I, Name) HELPER_FIELD(I, Name, LONG, bool, HelperValueType_Boolean) // stored as 1 or 0
#define DOUBLE_FIELD(I, Name) HELPER_FIELD(I, Name, double, double, HelperValueType_Double)
#define GUID_FIELD(I, Name) HELPER_FIELD(I, Name, GUID, GUID, HelperValueType_Guid)

// A restriction that is fixed, or computed at every query.
struct Allowed
{
    using Compute = std::function<Restriction(Settings&)>;

    HelperRestrictionKind kind = HelperRestrictionKind_None;
    std::variant<Restriction, Compute> restriction;
};
inline Allowed Range(decltype(Allowed::restriction) range)
{
    return {HelperRestrictionKind_Range, std::move(range)};
}
inline Allowed List(decltype(Allowed::restriction) list)
{
    return {HelperRestrictionKind_List, std::move(list)};
}
inline Allowed Boolean(decltype(Allowed::restriction) mode)
{
    return {HelperRestrictionKind_Boolean, std::move(mode)};
}

inline constexpr wchar_t Pixel[] = L"pixel";
inline constexpr wchar_t BitsPerSec[] = L"bitsPerSec";

using Names = std::vector<std::wstring_view>;

struct PropertyInfo
{
    std::wstring_view name;
    Field field;
    Allowed allowed;
    Names dependencies;
    const wchar_t* unit = nullptr;
};
using PropertyTable = std::vector<PropertyInfo>;

// What a helper has only with ProfileHelperKind_AudioVideo.
struct VideoExtension
{
    const wchar_t* key;
    const wchar_t* property = L""; // decides whether it is supported
};
struct VideoPart
{
    std::span<const std::wstring_view> properties;
    std::span<const VideoExtension> extensions; // their helpers are made once and follow SetProfile
};

struct HelperClass
{
    const wchar_t* key; // of the profile type or the extension
    IID iid;            // of its typed interface
    PropertyTable (*getProperties)() = nullptr;
    bool needsStep = false; // as in Restriction, for all ranges

    // Helpers of profile types.
    PropertyTable (*getAudioProperties)() = nullptr; // what the helper of the Audio extension has with this type
    const VideoPart* pVideoPart = nullptr;           // null: the kind doesn't matter
    bool needsDefaultProfile = false;                // without one it isn't created, where others have no properties
    std::optional<bool> (*isExtensionSupported)(Settings&, const wchar_t* key) = nullptr; // nothing: as usual
    HRESULT (*guidToString)(REFGUID, BSTR*) = nullptr;
    GUID (*stringToGuid)(BSTR) = nullptr;

    // Helpers of extensions.
    bool holdsProfile = true;     // else restrictions depend on the parent's profile
    bool onlyInVideoPart = false; // never made because a profile happens to carry the extension
    bool hasValues = true;        // else SetValue and GetValue are E_NOTIMPL
};

extern const HelperClass CKMTranscoderProfileHelperAAC, CKMTranscoderProfileHelperAC3, CKMTranscoderProfileHelperAIFF,
    CKMTranscoderProfileHelperFlac, CKMTranscoderProfileHelperFLV, CKMTranscoderProfileHelperKavoDigital,
    CKMTranscoderProfileHelperMP3, CKMTranscoderProfileHelperMPEG, CKMTranscoderProfileHelperOGGVorbis,
    CKMTranscoderProfileHelperWave, CKMTranscoderProfileHelperWindowsMedia, CKMTranscoderProfileHelperWMA,
    CKMTranscoderProfileHelperWMV;
extern const HelperClass CKMTranscoderProfileExtensionHelperAudio, CKMTranscoderProfileExtensionHelperColorCorrection,
    CKMTranscoderProfileExtensionHelperDenoise, CKMTranscoderProfileExtensionHelperKDASP,
    CKMTranscoderProfileExtensionHelperKDAVC, CKMTranscoderProfileExtensionHelperKDFourCC,
    CKMTranscoderProfileExtensionHelperKDHEVC, CKMTranscoderProfileExtensionHelperResize,
    CKMTranscoderProfileExtensionHelperTsMuxer, CKMTranscoderProfileExtensionHelperVideo;

// Null when there is none for the key.
const HelperClass* FindExtensionHelperClass(const wchar_t* extensionKey);

// Of FLV and Windows Media.
inline Restriction CommonFrameRates()
{
    return OneOf({1.0, 5.0, 10.0, 15.0, 20.0, 24.0, 25.0, 29.97, 30.0, 45.0, 60.0}, ListRule::ZeroPasses);
}
} // namespace ProfileHelpers
