// The property schema of generic profiles.
//
// A schema object holds the values of one profile, for its general section and for each of its streams, and keeps them
// within what the profile type allows.
#pragma once

#include "KMTTranscoder/ProfileSchema/Rules.h"

#include <compare>
#include <memory>
#include <mutex>
#include <span>

namespace KMTProfile
{
enum StreamKind : LONG
{
    StreamKind_General = 0,
    StreamKind_Video = 1,
    StreamKind_Audio = 2,
    StreamKind_Subpicture = 3,
};
// The prefix of a property's name tells where it belongs.
StreamKind GetStreamKind(std::wstring_view propertyName);

struct PropertyKey
{
    StreamKind kind;
    LONG streamIndex;
    std::wstring_view name;
    auto operator<=>(const PropertyKey&) const = default;
};

class ProfileBase;

// What all profiles of a type have in common; doesn't change once it's in use.
struct ProfileDefinition
{
    std::vector<StreamKind> defaultStreams;
    std::map<std::wstring_view, ProfilePropertyRestriction> descriptions;
    RuleList rules;
    // Properties whose allowed values depend on what is installed: asked anew each time, in place of the rules.
    std::map<std::wstring_view, ProfilePropertyRestriction (*)()> installedValues;
    // How many audio or subpicture streams a profile can have; null: one audio stream, no subpictures.
    LONG (*getMaxStreamCount)(const ProfileBase& profile, StreamKind kind) = nullptr;
};
using ProfileDefinitionPtr = std::shared_ptr<const ProfileDefinition>;

class ProfileBase
{
public:
    explicit ProfileBase(ProfileDefinitionPtr definition) : m_definition(std::move(definition)) {}

    // Taken by the profile and its containers: clients change settings while jobs read them.
    std::recursive_mutex m_lock;

    std::shared_ptr<ProfileBase> Copy() const;

    // Adds a stream with all properties of the kind; nothing when the type has none.
    void CreateStreamProperties(StreamKind kind);
    void CreateDefaultStreams();
    // The streams after it move down.
    void RemoveStream(StreamKind kind, LONG index);
    LONG GetStreamCount(StreamKind kind) const;
    LONG GetMaxStreamCount(StreamKind kind) const;

    // The names and values of a stream in the order of the names; null when there is no such stream.
    using Stream = std::map<std::wstring_view, PropertyValue>;
    const Stream* FindStream(StreamKind kind, LONG index) const;
    const PropertyValue* FindProperty(const PropertyKey& key) const;

    // All values that the type knows for a property, whatever the other settings are; null for an unknown name.
    const ProfilePropertyRestriction* GetPropertyDescription(std::wstring_view name) const;
    // What can be set without changing the settings that the property depends on; nothing when those don't fit.
    std::optional<ProfilePropertyRestriction> GetAllowedValues(const PropertyKey& key) const;

    // Other properties follow the new value: those that depend on it, and where it doesn't go with the settings that it
    // depends on, those too. A value that the type doesn't know changes nothing; after any other failure it stays.
    bool SetValue(const PropertyKey& key, const PropertyValue& value);
    // Without any check; Validate follows when all values are there. False when there is no such property.
    bool AssignValue(const PropertyKey& key, const PropertyValue& value);
    // Makes the dependent properties fit those that they depend on; false when nothing fits.
    bool Validate();

private:
    PropertyValue* FindPropertyToChange(const PropertyKey& key);
    std::vector<PropertyKey> FindRulesForProperty(const PropertyKey& key) const;
    std::set<PropertyKey> EvaluateRules(const PropertyKey& key) const;
    PropertyValues GetValues(const std::vector<PropertyKey>& keys) const;
    bool PropagateRules(const PropertyKey& key);
    bool AdjustConditions(const PropertyKey& key, const std::vector<PropertyKey>& conditions);

    ProfileDefinitionPtr m_definition;
    std::map<StreamKind, std::vector<Stream>> m_streams;
};

// Values that are only shown.
bool IsReadOnlyProperty(std::wstring_view name);

// A schema object without streams; null for an unknown type.
std::shared_ptr<ProfileBase> CreateProfileSchema(std::wstring_view typeKey);
} // namespace KMTProfile
