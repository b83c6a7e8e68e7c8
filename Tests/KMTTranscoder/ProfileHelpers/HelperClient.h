// A profile helper as a settings dialog uses it, with answers as texts.
#pragma once

#include "Support/TypedProfiles.h"

#include <KMTProfileHelpers.h>

#include <string>
#include <vector>

inline constexpr ProfileHelperKind AudioVideo = ProfileHelperKind_AudioVideo, AudioOnly = ProfileHelperKind_AudioOnly;

CComPtr<IKMTProfileHelperFactory> HelperFactory();
// Every type with every kind that lists it, and FLV.
std::vector<std::pair<std::wstring, ProfileHelperKind>> AllHelperTypes();
std::string Show(const VARIANT& value);

class HelperClient
{
public:
    struct Property
    {
        CComPtr<IKMTranscoderProfileHelper> helper;
        CComBSTR name;
        std::string path; // "Channels" of the profile, "Audio/Channels" of an extension
        HelperValueType type{};
        HelperRestrictionKind kind{};

        // The values of a list, both ends of a range, the booleans that can be set.
        std::vector<CComVariant> Offers() const;
        std::vector<std::string> Dependencies() const;
    };
    // "path=value" with blanks between them.
    using Settings = std::string;

    explicit HelperClient(const std::wstring& type, ProfileHelperKind kind = AudioVideo);
    IKMTranscoderProfileHelper* operator->() const { return helper; }

    std::vector<Property> Properties() const; // with those of the extensions
    Property Find(const std::string& path) const;
    void Set(const Settings& settings) const;       // without adjusting
    std::string Get(const std::string& path) const; // "refused" when it can't be read
    std::string Offers(const std::string& path) const;
    CComPtr<IKMTranscoderProfile> Profile() const;
    std::wstring Xml() const { return TypedProfiles::Save(Profile()); }

    CComPtr<IKMTranscoderProfileHelper> helper;
};

// A default profile whose XML has other texts in some elements: "element=text" with blanks between them.
CComPtr<IKMTranscoderProfile> ProfileWith(const wchar_t* type, const std::string& elements);
