// The settings of typed profiles and of their extensions.
//
// A record lists its fields, one line each: a field's place in the list is its place in the XML text, and its accessors
// come with it. Nothing is checked: what is set is stored. Each field has its own lock: clients change settings while
// jobs read them.
#pragma once

#include "Runtime/Foundation.h"
#include "Runtime/KMRuntimeLogger.h"

#include <atlbase.h>

#include <algorithm>
#include <mutex>
#include <string>
#include <vector>

namespace boost::archive
{
class xml_wiarchive;
class xml_woarchive;
} // namespace boost::archive

// The archive compares it with names from a text, also with longer ones: so it has room behind it.
struct ElementName
{
    static constexpr size_t Room = 48;
    char text[Room]{};
    template <size_t Size> consteval ElementName(const char (&name)[Size])
    {
        static_assert(Size < Room);
        std::copy_n(name, Size, text);
    }
};

class ProfileField;

class ProfileRecord
{
public:
    ProfileRecord() = default;
    ProfileRecord(const ProfileRecord&) = delete;
    ProfileRecord& operator=(const ProfileRecord&) = delete;

    void Add(ProfileField* field) { m_fields.push_back(field); }
    void CopyFrom(const ProfileRecord& other); // a record of the same kind
    // Called by the archives. They throw.
    void serialize(boost::archive::xml_woarchive& archive, unsigned version);
    void serialize(boost::archive::xml_wiarchive& archive, unsigned version);

private:
    std::vector<ProfileField*> m_fields;
};

class ProfileField
{
public:
    ProfileField(ProfileRecord& record, const ElementName& element) : m_element(element) { record.Add(this); }
    virtual void CopyFrom(const ProfileField& other) = 0;
    virtual void Save(boost::archive::xml_woarchive& archive) const = 0;
    virtual void Load(boost::archive::xml_wiarchive& archive) = 0;

protected:
    ~ProfileField() = default;
    const ElementName m_element;
    mutable std::mutex m_lock;
};

// How a value is stored, and how the accessors give and take it.
template <class Stored, class Access = Stored> class TypedProfileField final : public ProfileField
{
public:
    using Value = Access;

    TypedProfileField(ProfileRecord& record, const ElementName& element, Stored value = {})
        : ProfileField(record, element), m_value(std::move(value))
    {
    }
    HRESULT Get(Value* pValue) const
    {
        KM_OUT(pValue);
        const std::lock_guard lock(m_lock);
        if constexpr (std::is_same_v<Value, BSTR>)
            return CopyText(m_value.c_str(), pValue);
        else if constexpr (std::is_same_v<Value, VARIANT_BOOL>)
            *pValue = m_value ? VARIANT_TRUE : VARIANT_FALSE;
        else
            *pValue = m_value;
        return S_OK;
    }
    HRESULT Set(Value value)
    {
        return Guarded([&] {
            const std::lock_guard lock(m_lock);
            if constexpr (std::is_same_v<Value, BSTR>)
                m_value = value ? value : L"";
            else if constexpr (std::is_same_v<Value, VARIANT_BOOL>)
                m_value = value ? 1 : 0;
            else
                m_value = value;
            return S_OK;
        });
    }

    void CopyFrom(const ProfileField& other) override
    {
        const auto& source = static_cast<const TypedProfileField&>(other);
        const std::lock_guard lock(source.m_lock);
        m_value = source.m_value;
    }
    void Save(boost::archive::xml_woarchive& archive) const override;
    void Load(boost::archive::xml_wiarchive& archive) override;

private:
    Stored m_value;
};
using ProfileInteger = TypedProfileField<LONG>;
using ProfileNumber = TypedProfileField<double>;
using ProfileText = TypedProfileField<std::wstring, BSTR>;
using ProfileId = TypedProfileField<GUID>;
using ProfileBoolean = TypedProfileField<bool, VARIANT_BOOL>;
using ProfileLongBoolean = TypedProfileField<LONG, VARIANT_BOOL>;     // stored as an integer
using ProfileShortBoolean = TypedProfileField<int16_t, VARIANT_BOOL>; // the same, so in extensions

// The field and the two accessors of the record's interface.
#define PROFILE_FIELD(Kind, Name, element, ...)                                                                        \
public:                                                                                                                \
    HRESULT Get##Name(Kind::Value* pValue) override                                                                    \
    {                                                                                                                  \
        return m_##Name.Get(pValue);                                                                                   \
    }                                                                                                                  \
    HRESULT Set##Name(Kind::Value value) override                                                                      \
    {                                                                                                                  \
        return m_##Name.Set(value);                                                                                    \
    }                                                                                                                  \
                                                                                                                       \
private:                                                                                                               \
    Kind m_##Name{*this, element, __VA_ARGS__};

// A record that answers an interface.
template <class T> class ProfileRecordOf : public T, public ProfileRecord
{
public:
    using Interface = T;
};
