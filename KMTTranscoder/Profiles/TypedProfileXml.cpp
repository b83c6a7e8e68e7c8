/*
 * Turns a profile record and its extensions into Boost XML text and back. Saving walks the fields
 * in list order, then the extensions, and puts a fixed header and trailer round the result.
 * Loading checks the text first and then reads the same elements in the same order. Exceptions of
 * the archive end in the two outer functions.
 */
#include "KMTTranscoder/Profiles/TypedProfileXml.h"

#include "Runtime/Foundation.h"

#include <boost/archive/xml_wiarchive.hpp>
#include <boost/archive/xml_woarchive.hpp>
#include <boost/serialization/string.hpp>

#include <algorithm>
#include <iterator>
#include <locale>
#include <sstream>

using boost::serialization::make_nvp;

namespace
{
constexpr ElementName ProfileElement = "profile", ExtensionsElement = "extensions", IdElement = "guid";

// Written by hand: the archive would put its library's version there, and stored profiles say 13.
constexpr wchar_t Header[] = L"<?xml version=\"1.0\" encoding=\"UTF-8\" standalone=\"yes\" ?>\n"
                             L"<!DOCTYPE boost_serialization>\n"
                             L"<boost_serialization signature=\"serialization::archive\" version=\"13\">\n";
// Serves both ways: it ends saved text, and gives the reading archive an end to find.
constexpr wchar_t Trailer[] = L"</boost_serialization>\n";

// An id is an element of its own with the text inside.
struct IdItem
{
    GUID& id;
    void serialize(boost::archive::xml_woarchive& archive, unsigned)
    {
        // An id in text form has 38 characters, and 39 with the final zero.
        wchar_t form[40];
        StringFromGUID2(id, form, static_cast<int>(std::size(form)));
        const std::wstring text(form);
        archive << make_nvp(IdElement.text, text);
    }
    void serialize(boost::archive::xml_wiarchive& archive, unsigned)
    {
        std::wstring text;
        archive >> make_nvp(IdElement.text, text);
        // An id that cannot be read becomes GUID_NULL, and loading goes on.
        if (FAILED(CLSIDFromString(text.c_str(), &id)))
            id = GUID_NULL;
    }
};

// The archive compares the names of elements without looking at their length.
bool HasLongNames(const std::wstring& text)
{
    // The count starts at the bracket and takes in the slash of an end tag: "<guid>" counts 5 and
    // "</guid>" 6. A tag that is never closed counts to the end of the text.
    for (size_t tag = text.find(L'<'); tag != std::wstring::npos; tag = text.find(L'<', tag + 1))
        if (std::min(text.find_first_of(L" \t\r\n>", tag), text.size()) - tag >= ElementName::Room)
            return true;
    return false;
}
bool HasOnlyCharacters(const std::wstring& text)
{
    // Matters where wchar_t has 32 bits: a value can then be negative or beyond the last Unicode
    // code point.
    return std::ranges::all_of(text, [](wchar_t c) { return c >= 0 && c <= 0x10FFFF; });
}
} // namespace

template <class Stored, class Access>
void TypedProfileField<Stored, Access>::Save(boost::archive::xml_woarchive& archive) const
{
    // Guards this field only, so a profile saved during changes can mix old and new values.
    const std::lock_guard lock(m_lock);
    if constexpr (std::is_same_v<Stored, GUID>)
    {
        // IdItem needs a GUID it could write to, and m_value is const in this method.
        GUID id = m_value;
        const IdItem item{id};
        archive << make_nvp(m_element.text, item);
    }
    else
        archive << make_nvp(m_element.text, m_value);
}

// Takes no lock. CreateTypedProfile loads a profile before it hands it out.
template <class Stored, class Access>
void TypedProfileField<Stored, Access>::Load(boost::archive::xml_wiarchive& archive)
{
    if constexpr (std::is_same_v<Stored, GUID>)
    {
        IdItem item{m_value};
        archive >> make_nvp(m_element.text, item);
    }
    else
        archive >> make_nvp(m_element.text, m_value);
}

// Save and Load are defined in this file only, so a new kind of field needs a line in this list to
// link.
template class TypedProfileField<LONG>;
template class TypedProfileField<double>;
template class TypedProfileField<std::wstring, BSTR>;
template class TypedProfileField<GUID>;
template class TypedProfileField<bool, VARIANT_BOOL>;
template class TypedProfileField<LONG, VARIANT_BOOL>;
template class TypedProfileField<int16_t, VARIANT_BOOL>;

// The other record must have the same fields in the same order, as they are paired by index.
void ProfileRecord::CopyFrom(const ProfileRecord& other)
{
    for (size_t i = 0; i < m_fields.size(); ++i)
        m_fields[i]->CopyFrom(*other.m_fields[i]);
}

void ProfileRecord::serialize(boost::archive::xml_woarchive& archive, unsigned)
{
    for (const ProfileField* field : m_fields)
        field->Save(archive);
}

void ProfileRecord::serialize(boost::archive::xml_wiarchive& archive, unsigned)
{
    for (ProfileField* field : m_fields)
        field->Load(archive);
}

HRESULT SaveProfileToXml(ProfileRecord& record, CKMTranscoderProfileExtensions& extensions, BSTR* pXml)
try
{
    std::wostringstream stream;
    // Keeps the numbers independent of the program's locale: 192000 gets no separators, and
    // fractions have a point.
    stream.imbue(std::locale::classic());
    // With no_header the archive leaves out its end element too, hence the Trailer below.
    boost::archive::xml_woarchive archive(stream, boost::archive::no_header);
    archive << make_nvp(ProfileElement.text, std::as_const(record));
    archive << make_nvp(ExtensionsElement.text, std::as_const(extensions));
    *pXml = CComBSTR(Header + stream.str() + Trailer).Detach();
    return S_OK;
}
KM_END_METHOD

HRESULT LoadProfileFromXml(ProfileRecord& record, CKMTranscoderProfileExtensions& extensions, BSTR xml)
try
{
    // The archive needs an end to read, also where the text has none.
    const std::wstring text = std::wstring(xml) + L"\n" + Trailer;
    // Has to happen before the archive sees the text.
    if (HasLongNames(text) || !HasOnlyCharacters(text))
        return E_FAIL;
    // Declared before the archive and so destroyed after it, as the archive's destructor still
    // reads from it.
    std::wistringstream stream(text);
    stream.imbue(std::locale::classic());
    boost::archive::xml_wiarchive archive(stream);
    archive >> make_nvp(ProfileElement.text, record);
    archive >> make_nvp(ExtensionsElement.text, extensions);
    // Its destructor reads an end too, and throws without one: the last may have stood in for that of the extensions.
    stream.clear();
    stream.str(Trailer);
    return S_OK;
}
KM_END_METHOD
