/*
 * Holds the property values of a profile's streams and keeps them consistent with the rules of its
 * definition. SetValue stores a value first and then looks at what the rules allow: if it fits,
 * PropagateRules corrects the dependents; if not, AdjustConditions changes the settings it depends
 * on and Validate corrects the rest. To load many values, AssignValue is called for each and
 * Validate once at the end. The methods here don't take m_lock, so callers sharing a profile
 * between threads must hold it.
 */
#include "KMTTranscoder/ProfileSchema/ProfileBase.h"

#include "KMTTranscoder/ProfileSchema/TargetFormats.h"

#include <KMTProfileProperties.h>

#include <algorithm>

namespace KMTProfile
{
StreamKind GetStreamKind(std::wstring_view propertyName)
{
    if (propertyName.starts_with(L"KMT.GeneralProperty."))
        return StreamKind_General;
    if (propertyName.starts_with(L"KMT.VideoProperty."))
        return StreamKind_Video;
    if (propertyName.starts_with(L"KMT.AudioProperty."))
        return StreamKind_Audio;
    // There is no error case: a name with none of the three prefixes counts as a subpicture
    // property.
    return StreamKind_Subpicture;
}

bool IsReadOnlyProperty(std::wstring_view name)
{
    // SetValue and AssignValue don't consult this.
    return name == KMTVideoProperty::SquarePixel;
}

std::shared_ptr<ProfileBase> ProfileBase::Copy() const
{
    // Built through the constructor because the mutex can't be copied: the copy has its own lock,
    // shares the definition and gets its own stream maps.
    auto copy = std::make_shared<ProfileBase>(m_definition);
    copy->m_streams = m_streams;
    return copy;
}

// --------------------------------------------------------------------------------------------------------- streams
void ProfileBase::CreateStreamProperties(StreamKind kind)
{
    Stream stream;
    for (const auto& [name, description] : m_definition->descriptions)
        if (GetStreamKind(name) == kind)
            stream.emplace(name, description.defaultValue);
    // A kind without properties gets no entry, so its stream count stays 0. The limit of
    // GetMaxStreamCount isn't checked here.
    if (!stream.empty())
        m_streams[kind].push_back(std::move(stream));
}

void ProfileBase::CreateDefaultStreams()
{
    // A kind that is listed twice gets two streams. Streams are appended, so a second call would
    // add another set.
    for (const StreamKind kind : m_definition->defaultStreams)
        CreateStreamProperties(kind);
}

void ProfileBase::RemoveStream(StreamKind kind, LONG index)
{
    // FindStream rejects negative and too large indexes, so erase gets a valid position. Keys and
    // pointers to this or later streams of the kind must not be used afterwards.
    if (FindStream(kind, index))
        m_streams[kind].erase(m_streams[kind].begin() + index);
}

LONG ProfileBase::GetStreamCount(StreamKind kind) const
{
    const auto streams = m_streams.find(kind);
    return streams == m_streams.end() ? 0 : static_cast<LONG>(streams->second.size());
}

LONG ProfileBase::GetMaxStreamCount(StreamKind kind) const
{
    switch (kind)
    {
    case StreamKind_General:
        return 1;
    case StreamKind_Video:
        // The default streams are also the limit for video: a type that lists none can't have any.
        return std::ranges::count(m_definition->defaultStreams, StreamKind_Video);
    case StreamKind_Audio:
    case StreamKind_Subpicture:
        if (m_definition->getMaxStreamCount)
            return m_definition->getMaxStreamCount(*this, kind);
        return kind == StreamKind_Audio ? 1 : 0;
    }
    return 0;
}

const ProfileBase::Stream* ProfileBase::FindStream(StreamKind kind, LONG index) const
{
    // The range test comes first because at() throws for a kind without an entry; the count is 0
    // then and at() isn't reached.
    return index >= 0 && index < GetStreamCount(kind) ? &m_streams.at(kind)[index] : nullptr;
}

const PropertyValue* ProfileBase::FindProperty(const PropertyKey& key) const
{
    const Stream* stream = FindStream(key.kind, key.streamIndex);
    if (!stream)
        return nullptr;
    const auto value = stream->find(key.name);
    return value == stream->end() ? nullptr : &value->second;
}

PropertyValue* ProfileBase::FindPropertyToChange(const PropertyKey& key)
{
    // The cast is sound because this method isn't const, so the values found belong to an object
    // that may be changed.
    return const_cast<PropertyValue*>(FindProperty(key));
}

// ----------------------------------------------------------------------------------------------------------- rules
const ProfilePropertyRestriction* ProfileBase::GetPropertyDescription(std::wstring_view name) const
{
    const auto description = m_definition->descriptions.find(name);
    return description == m_definition->descriptions.end() ? nullptr : &description->second;
}

// The conditions of a property: those before it in the rules. They belong to the same audio stream, to the video or to
// the general section.
std::vector<PropertyKey> ProfileBase::FindRulesForProperty(const PropertyKey& key) const
{
    // Only the first rule of two or more entries that names the property is read. With a rule of
    // A, B, C the conditions of C are A and B, and A has none. All rules for a property should
    // therefore have the same names before it.
    const auto rule = std::ranges::find_if(m_definition->rules, [&key](const Rule& candidate) {
        return candidate.size() >= 2 && RuleRestrictionFor(candidate, key.name);
    });
    std::vector<PropertyKey> conditions;
    if (rule == m_definition->rules.end())
        return conditions;
    // Needs no test for the end, as the rule found above contains the name.
    for (auto entry = rule->begin(); entry->name != key.name; ++entry)
    {
        const StreamKind kind = GetStreamKind(entry->name);
        conditions.push_back({kind, kind == StreamKind_Audio ? key.streamIndex : 0, entry->name});
    }
    return conditions;
}

// The dependents of a property: those right after it in any rule.
std::set<PropertyKey> ProfileBase::EvaluateRules(const PropertyKey& key) const
{
    std::set<PropertyKey> dependents;
    for (const Rule& rule : m_definition->rules)
    {
        // Only the direct successor is taken: for A, B, C a change of A yields B, and
        // PropagateRules gets to C by recursion. The set merges a dependent that several rules
        // name.
        auto entry = std::ranges::find(rule, key.name, &RuleEntry::name);
        if (entry == rule.end() || ++entry == rule.end())
            continue;
        const StreamKind kind = GetStreamKind(entry->name);
        dependents.insert({kind, kind == StreamKind_General ? 0 : key.streamIndex, entry->name});
    }
    return dependents;
}

PropertyValues ProfileBase::GetValues(const std::vector<PropertyKey>& keys) const
{
    PropertyValues values;
    // Keys without a value, such as those of a stream that doesn't exist, are left out. The result
    // is keyed by name alone, so the stream index is lost.
    for (const PropertyKey& key : keys)
        if (const PropertyValue* value = FindProperty(key))
            values.emplace(key.name, *value);
    return values;
}

std::optional<ProfilePropertyRestriction> ProfileBase::GetAllowedValues(const PropertyKey& key) const
{
    // Installed values take precedence over rules and description. The function is called on each
    // query, so the result can differ between calls.
    if (const auto installed = m_definition->installedValues.find(key.name);
        installed != m_definition->installedValues.end())
        return installed->second();
    const std::vector<PropertyKey> conditions = FindRulesForProperty(key);
    if (!conditions.empty())
        return CollectAllowedValues(m_definition->rules, key.name, GetValues(conditions));
    const ProfilePropertyRestriction* description = GetPropertyDescription(key.name);
    return description ? std::optional(*description) : std::nullopt;
}

// Gives the dependents of a property, and theirs, values that fit.
bool ProfileBase::PropagateRules(const PropertyKey& key)
{
    const std::set<PropertyKey> dependents = EvaluateRules(key);
    if (dependents.empty())
        return true;
    // The dependent's conditions are those of this property plus the property itself: in A, B, C a
    // change of B lets A and B decide about C.
    std::vector<PropertyKey> conditions = FindRulesForProperty(key);
    conditions.push_back(key);
    const PropertyValues conditionValues = GetValues(conditions);
    for (const PropertyKey& dependent : dependents)
    {
        // A dependent in a stream that doesn't exist is skipped, and its own dependents aren't
        // visited through it.
        PropertyValue* value = FindPropertyToChange(dependent);
        if (!value)
            continue;
        const auto allowed = CollectAllowedValues(m_definition->rules, dependent.name, conditionValues);
        if (!allowed)
            return false;
        // A value that still fits is kept, so the user's choice is lost only where it has to be.
        if (!allowed->Accepts(*value))
            *value = allowed->defaultValue;
        // Runs even if the dependent kept its value, because later entries also depend on the
        // first property. The rules must not order two properties both ways, or the recursion
        // wouldn't end.
        if (!PropagateRules(dependent))
            return false;
    }
    return true;
}

// Changes what a property depends on so that its value fits. Of the rules that accept the value the one is taken that
// keeps the longest leading run of the conditions; the others get its defaults.
bool ProfileBase::AdjustConditions(const PropertyKey& key, const std::vector<PropertyKey>& conditions)
{
    // The property and all conditions must exist, since they are dereferenced without a test;
    // SetValue sees to that.
    const PropertyValue& value = *FindProperty(key);
    const Rule* best = nullptr;
    size_t bestMismatch = 0;
    for (const Rule& rule : m_definition->rules)
    {
        if (!RuleAccepts(rule, key.name, value))
            continue;
        size_t mismatch = 0; // counted from 1
        bool complete = true;
        // Goes on after the first mismatch to make sure that the rule names every condition, which
        // the loop at the end relies on.
        for (size_t i = 0; i < conditions.size() && complete; ++i)
        {
            const ProfilePropertyRestriction* condition = RuleRestrictionFor(rule, conditions[i].name);
            complete = condition != nullptr;
            if (complete && mismatch == 0 && !condition->Accepts(*FindProperty(conditions[i])))
                mismatch = i + 1;
        }
        // With three conditions, a rule that first fails at the third (3) beats one that fails at
        // the first (1), so the first two settings stay. On a tie the earlier rule wins; a rule
        // without mismatch (0) is never taken.
        if (complete && mismatch > bestMismatch)
        {
            best = &rule;
            bestMismatch = mismatch;
        }
    }
    if (!best)
        return false;
    for (const PropertyKey& condition : conditions)
    {
        const ProfilePropertyRestriction* restriction = RuleRestrictionFor(*best, condition.name);
        if (PropertyValue* current = FindPropertyToChange(condition); !restriction->Accepts(*current))
            *current = restriction->defaultValue;
    }
    return true;
}

// ---------------------------------------------------------------------------------------------------------- values
bool ProfileBase::SetValue(const PropertyKey& key, const PropertyValue& value)
{
    const ProfilePropertyRestriction* description = GetPropertyDescription(key.name);
    // The order matters: the value is written only after the description has accepted it.
    if (!description || !description->Accepts(value) || !AssignValue(key, value))
        return false;
    const auto allowed = GetAllowedValues(key);
    if (!allowed)
        return false;
    if (allowed->Accepts(value))
        return PropagateRules(key);
    std::vector<PropertyKey> conditions = FindRulesForProperty(key);
    // AdjustConditions can't handle conditions without a value. If none remain, there is nothing
    // to adjust and Validate follows directly.
    std::erase_if(conditions, [this](const PropertyKey& condition) { return !FindProperty(condition); });
    if (!conditions.empty() && !AdjustConditions(key, conditions))
        return false;
    // The changed conditions can have other dependents than this property, so the whole profile is
    // gone through.
    return Validate();
}

bool ProfileBase::AssignValue(const PropertyKey& key, const PropertyValue& value)
{
    // Replaces existing values only; a name that the stream lacks is not added.
    PropertyValue* current = FindPropertyToChange(key);
    if (current)
        *current = value;
    return current != nullptr;
}

bool ProfileBase::Validate()
{
    for (const auto& [kind, streams] : m_streams)
        for (size_t i = 0; i < streams.size(); ++i)
            for (const auto& [name, value] : streams[i])
            {
                const PropertyKey key{kind, static_cast<LONG>(i), name};
                // Starts only at properties without conditions, as the recursion reaches those
                // after them. Values are replaced in place and no entries are added or removed, so
                // the loops stay valid. Corrections made before a failure remain.
                if (FindRulesForProperty(key).empty() && !PropagateRules(key))
                    return false;
            }
    return true;
}

std::shared_ptr<ProfileBase> CreateProfileSchema(std::wstring_view typeKey)
{
    const TargetFormat& format = FindTargetFormat(typeKey);
    // The definition is requested on each call and shared by the schema, so an earlier schema
    // keeps its own even if a later call gets another.
    return format.HasGenericProfile() ? std::make_shared<ProfileBase>(format.getDefinition()) : nullptr;
}
} // namespace KMTProfile
