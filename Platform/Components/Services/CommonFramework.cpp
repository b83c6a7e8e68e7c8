// The common framework: string lists, property holders and property collections.
#include "Properties.h"

#include "DirectShow/Objects.h"

#include <ClassTable.h>

namespace Services
{
namespace
{
// ---------------------------------------------------------------------------------------------------------- values
constexpr const wchar_t* TypeNames[] = {L"KMCF.PVT.Long", L"KMCF.PVT.Double", L"KMCF.PVT.String",
                                        L"KMCF.PVT.Dimension"}; // in the order of PropertyValue

void Give(LONG value, LONG* out)
{
    *out = value;
}
void Give(double value, double* out)
{
    *out = value;
}
// Detach keeps the temporary from freeing the string, which now belongs to the caller.
void Give(const std::wstring& value, BSTR* out)
{
    *out = CComBSTR(value).Detach();
}

// What the values have in common: they are their own type object.
template <class Interface, size_t Type>
class ValueBase : public CComObjectRoot, public Interface, public IKMCFPropertyType
{
public:
    BEGIN_COM_MAP(ValueBase)
    COM_INTERFACE_ENTRY(Interface)
    COM_INTERFACE_ENTRY(IKMCFPropertyValue)
    COM_INTERFACE_ENTRY(IKMCFPropertyType)
    END_COM_MAP()

    using Content = std::variant_alternative_t<Type, PropertyValue>;
    // Has the very type of the alternative at index Type, so MakeValue can assign straight from a
    // PropertyValue. Because of the braces, a value made without content reads as zero or empty
    // text until it is set.
    Content content{};

    HRESULT GetType(IKMCFPropertyType** type) override
    {
        return CComPtr<IKMCFPropertyType>(static_cast<IKMCFPropertyType*>(this)).CopyTo(type);
    }
    HRESULT GetTypeName(BSTR* name) override
    {
        return name ? Guarded([&] { return Give(std::wstring(TypeNames[Type]), name), S_OK; }) : E_POINTER;
    }
};

// Plain is the type the interface speaks, Content the one that is stored. They are the same for
// LONG and double, but a string comes and goes as BSTR and is kept as std::wstring, hence the two
// branches in SetValue.
template <class Interface, size_t Type, class Plain> class Value : public ValueBase<Interface, Type>
{
public:
    using ObjectLock = CComObjectRoot::ObjectLock;
    HRESULT GetValue(Plain* out) override
    {
        const ObjectLock lock(this);
        return out ? Guarded([&] { return Give(this->content, out), S_OK; }) : E_POINTER;
    }
    HRESULT SetValue(Plain value) override
    {
        const ObjectLock lock(this);
        return Guarded([&] {
            if constexpr (std::is_same_v<Plain, BSTR>)
                this->content = CComBSTR(value).Text();
            else
                this->content = value;
            return S_OK;
        });
    }
};
using LongValue = Value<IKMCFPropertyValueLong, 0, LONG>;
using DoubleValue = Value<IKMCFPropertyValueDouble, 1, double>;
using StringValue = Value<IKMCFPropertyValueString, 2, BSTR>;

// Keeps both sides in one SIZE and shows them as Long values under their names. What goes in or
// out is a copy, so a changed width counts only after SetSubValue.
class DimensionValue : public ValueBase<IKMCFPropertyValueDimension, 3>
{
public:
    HRESULT GetSubValue(BSTR name, IKMCFPropertyValue** value) override
    {
        if (!value)
            return E_POINTER;
        *value = nullptr;
        return Guarded([&] {
            const LONG* const side = Side(name);
            if (!side)
                return E_INVALIDARG;
            const auto copy = MakeObject<LongValue>();
            const ObjectLock lock(this);
            copy->content = *side;
            return copy.QueryInterface(value);
        });
    }
    HRESULT SetSubValue(BSTR name, IKMCFPropertyValue* value) override
    {
        return Guarded([&] {
            LONG* const side = Side(name);
            // A null value, one that isn't a Long and an unknown name all end as E_INVALIDARG,
            // with the content as it was.
            const CComQIPtr<IKMCFPropertyValueLong> number(value);
            LONG length = 0;
            const HRESULT hr = side && number ? number->GetValue(&length) : E_INVALIDARG;
            // Taken only now, because GetValue above may run code of a foreign object, which then
            // doesn't happen under this lock.
            const ObjectLock lock(this);
            if (SUCCEEDED(hr))
                *side = length;
            return hr;
        });
    }

private:
    LONG* Side(BSTR name)
    {
        // Compared exactly: "width" finds nothing. The pointer leads into content, so what it
        // points to is read and written only under the lock.
        const std::wstring text = CComBSTR(name).Text();
        return text == L"Width" ? &content.cx : text == L"Height" ? &content.cy : nullptr;
    }
};

using AnyValue = std::variant<LongValue, DoubleValue, StringValue, DimensionValue>;
// Type is the position in PropertyValue, and AnyValue lists the classes in the same order; it
// serves only as that list. Null content leaves the new value at its zeros.
template <size_t Type> CComPtr<IKMCFPropertyValue> MakeValue(const PropertyValue* content)
{
    const auto value = MakeObject<std::variant_alternative_t<Type, AnyValue>>();
    if (content)
        value->content = std::get<Type>(*content);
    return value.p;
}
using ValueMaker = CComPtr<IKMCFPropertyValue> (*)(const PropertyValue* content);
// Indexed by PropertyValue::index(): a SIZE has index 3, so MakeValue<3> wraps it in a
// DimensionValue.
constexpr ValueMaker ValueMakers[] = {MakeValue<0>, MakeValue<1>, MakeValue<2>, MakeValue<3>};
// A new alternative of PropertyValue doesn't compile until it has a maker. It needs a name at the
// same position in TypeNames too, on which CreateValue relies.
static_assert(std::size(ValueMakers) == std::variant_size_v<PropertyValue>);

// The content of any value, ours or not.
template <class Interface, class Plain> bool Take(IKMCFPropertyValue* value, Plain* out)
{
    // Asks for the interface and not for a class, so values that somebody else implements can be
    // read as well.
    const CComQIPtr<Interface> typed(value);
    return typed && SUCCEEDED(typed->GetValue(out));
}
HRESULT ReadValue(IKMCFPropertyValue* value, PropertyValue* out)
{
    // The first kind that answers wins, in the order Long, Double, String, Dimension. A GetValue
    // that fails just leads on to the next kind. out is assigned only on success.
    LONG number = 0;
    double real = 0;
    CComBSTR text;
    if (Take<IKMCFPropertyValueLong>(value, &number))
        *out = number;
    else if (Take<IKMCFPropertyValueDouble>(value, &real))
        *out = real;
    else if (Take<IKMCFPropertyValueString>(value, &text))
        *out = text.Text();
    else if (const CComQIPtr<IKMCFPropertyValueDimension> dimension(value); dimension)
    {
        // The sides are fetched one by one, and each must be a Long. 1920 by 1080 arrives as
        // SIZE{1920, 1080}; one side that can't be read spoils the whole.
        CComPtr<IKMCFPropertyValue> width, height;
        SIZE size{};
        if (FAILED(dimension->GetSubValue(CComBSTR(L"Width"), &width)) ||
            FAILED(dimension->GetSubValue(CComBSTR(L"Height"), &height)) ||
            !Take<IKMCFPropertyValueLong>(width, &size.cx) || !Take<IKMCFPropertyValueLong>(height, &size.cy))
            return E_INVALIDARG;
        *out = size;
    }
    else
        return E_INVALIDARG;
    return S_OK;
}

// ----------------------------------------------------------------------------------------------------- collections
using Variants = NamedValues<CComVariant>;

// Walks over a copy of the entries that PropertyCollection::GetEnumerator puts in before it hands
// the object out. It starts in front of the first entry, so Next must come before GetName and
// GetValue.
class ViewEnumerator : public CComObjectRoot, public IKMCFPropertyViewEnumerator
{
public:
    BEGIN_COM_MAP(ViewEnumerator)
    COM_INTERFACE_ENTRY(IKMCFPropertyViewEnumerator)
    END_COM_MAP()

    HRESULT Next(VARIANT_BOOL* current) override
    {
        if (!current)
            return E_POINTER;
        const ObjectLock lock(this);
        // Stops one behind the end: with two entries, four calls take m_next to 1, 2, 3, 3 and
        // give true, true, false, false.
        m_next = std::min(m_next + 1, entries.size() + 1);
        *current = m_next <= entries.size() ? VARIANT_TRUE : VARIANT_FALSE;
        return S_OK;
    }
    HRESULT GetName(BSTR* name) override
    {
        return Read(name, [&](const auto& entry) { return Give(entry.name, name), S_OK; });
    }
    HRESULT GetValue(VARIANT* value) override
    {
        // VariantCopy clears its target first, so the caller must pass an initialized VARIANT.
        // PropertyCollection::Read needs the same.
        return Read(value, [&](const auto& entry) { return VariantCopy(value, &entry.value); });
    }

    Variants entries;

private:
    template <class Reader> HRESULT Read(void* out, const Reader& read)
    {
        if (!out)
            return E_POINTER;
        const ObjectLock lock(this);
        // m_next is one more than the index: 1 means entries[0]. In front of the first entry and
        // behind the last there is nothing to read.
        return m_next == 0 || m_next > entries.size() ? E_FAIL : Guarded([&] { return read(entries[m_next - 1]); });
    }

    size_t m_next = 0; // the entry behind the current one
};

// The view is the collection itself: what is added later is seen there too.
class PropertyCollection : public CComObjectRoot, public IKMCFPropertyCollection, public IKMCFPropertyView
{
public:
    BEGIN_COM_MAP(PropertyCollection)
    COM_INTERFACE_ENTRY(IKMCFPropertyCollection)
    COM_INTERFACE_ENTRY(IKMCFPropertyView)
    END_COM_MAP()

    HRESULT Add(BSTR name, VARIANT value) override
    {
        return Guarded([&] {
            const ObjectLock lock(this);
            m_entries.Set(CComBSTR(name).Text(), CComVariant(value));
            return S_OK;
        });
    }
    HRESULT GetView(IKMCFPropertyView** out) override { return CComPtr<IKMCFPropertyView>(this).CopyTo(out); }

    HRESULT Read(BSTR name, VARIANT* value) override
    {
        if (!value)
            return E_POINTER;
        return Guarded([&] {
            const ObjectLock lock(this);
            const CComVariant* const found = m_entries.Find(CComBSTR(name).Text());
            return found ? VariantCopy(value, found) : E_INVALIDARG;
        });
    }
    HRESULT GetEnumerator(IKMCFPropertyViewEnumerator** out) override
    {
        if (!out)
            return E_POINTER;
        *out = nullptr;
        return Guarded([&] {
            const auto enumerator = MakeObject<ViewEnumerator>();
            const ObjectLock lock(this);
            // Unlike the view, the enumerator gets a copy. What is added later doesn't show there,
            // and a walk can go on while others call Add.
            enumerator->entries = m_entries;
            return enumerator.QueryInterface(out);
        });
    }

private:
    Variants m_entries;
};

// --------------------------------------------------------------------------------------------------------- holders
class PropertyHolder : public CComObjectRoot, public IKMCFPropertyHolder, public IKMCFTypedContainer
{
public:
    BEGIN_COM_MAP(PropertyHolder)
    COM_INTERFACE_ENTRY(IKMCFPropertyHolder)
    COM_INTERFACE_ENTRY(IKMCFTypedContainer)
    END_COM_MAP()

    HRESULT GetValue(BSTR name, IKMCFPropertyValue** value) override
    {
        if (!value)
            return E_POINTER;
        *value = nullptr;
        return Guarded([&] {
            const ObjectLock lock(this);
            // A missing name is no error here: the result is S_OK with a null value, where the
            // typed getters return E_INVALIDARG. What is found goes out as a copy, so changes to
            // it reach the holder only through SetValue.
            if (const PropertyValue* const found = m_values.Find(CComBSTR(name).Text()))
                *value = ValueMakers[found->index()](found).Detach();
            return S_OK;
        });
    }
    HRESULT CreateValue(BSTR type, IKMCFPropertyValue** value) override
    {
        if (!value)
            return E_POINTER;
        *value = nullptr;
        return Guarded([&] {
            // The position of the name is also the index of the maker: "KMCF.PVT.String" stands at
            // 2, and MakeValue<2> makes an empty StringValue. The holder doesn't keep the new
            // value; that takes a SetValue.
            const auto found = std::ranges::find(TypeNames, CComBSTR(type).Text());
            if (found == std::end(TypeNames))
                return E_INVALIDARG;
            *value = ValueMakers[found - TypeNames](nullptr).Detach();
            return S_OK;
        });
    }
    HRESULT SetValue(BSTR name, IKMCFPropertyValue* value) override
    {
        return Guarded([&] {
            PropertyValue content;
            // Read before Set takes the lock, since the value may be a foreign object. Only its
            // content is kept, so the caller may change or release it afterwards.
            const HRESULT hr = value ? ReadValue(value, &content) : E_POINTER;
            return FAILED(hr) ? hr : Set(name, content);
        });
    }
    HRESULT GetPropertyCollection(IKMCFPropertyCollection** out) override
    {
        if (!out)
            return E_POINTER;
        *out = nullptr;
        return Guarded([&] {
            const auto collection = MakeObject<PropertyCollection>();
            const ObjectLock lock(this);
            for (const auto& [name, value] : m_values)
            {
                // Numbers and text fit into a VARIANT. A dimension doesn't, so it goes in as a
                // value object, which the reader has to ask for Width and Height.
                CComVariant plain;
                if (const auto* number = std::get_if<LONG>(&value))
                    plain = CComVariant(*number);
                else if (const auto* real = std::get_if<double>(&value))
                    plain = CComVariant(*real);
                else if (const auto* text = std::get_if<std::wstring>(&value))
                    plain = CComVariant(CComBSTR(*text));
                else
                    plain = CComVariant(ValueMakers[value.index()](&value).p);
                // Takes the collection's lock while the holder's is held. Nobody else knows the
                // new collection yet, so the two can't block each other.
                collection->Add(CComBSTR(name), plain);
            }
            return collection.QueryInterface(out);
        });
    }

    HRESULT SetString(BSTR name, BSTR value) override
    {
        return Guarded([&] { return Set(name, CComBSTR(value).Text()); });
    }
    HRESULT SetLong(BSTR name, LONG value) override
    {
        return Guarded([&] { return Set(name, value); });
    }
    HRESULT SetDimension(BSTR name, LONG width, LONG height) override
    {
        return Guarded([&] { return Set(name, SIZE{width, height}); });
    }
    HRESULT GetString(BSTR name, BSTR* value) override { return Get<std::wstring>(name, value); }
    HRESULT GetLong(BSTR name, LONG* value) override { return Get<LONG>(name, value); }
    HRESULT GetDouble(BSTR name, double* value) override { return Get<double>(name, value); }
    HRESULT HasProperty(BSTR name, VARIANT_BOOL* has) override
    {
        if (!has)
            return E_POINTER;
        return Guarded([&] {
            const ObjectLock lock(this);
            *has = m_values.Find(CComBSTR(name).Text()) ? VARIANT_TRUE : VARIANT_FALSE;
            return S_OK;
        });
    }

private:
    HRESULT Set(BSTR name, PropertyValue value)
    {
        const ObjectLock lock(this);
        m_values.Set(CComBSTR(name).Text(), std::move(value));
        return S_OK;
    }
    // Nothing is converted: after SetLong, GetDouble returns DISP_E_TYPEMISMATCH, though
    // HasProperty says yes. out is emptied first, so that it is defined after a failure too.
    template <class Content, class Plain> HRESULT Get(BSTR name, Plain* out)
    {
        if (!out)
            return E_POINTER;
        *out = {};
        return Guarded([&] {
            const ObjectLock lock(this);
            const PropertyValue* const found = m_values.Find(CComBSTR(name).Text());
            if (!found || !std::holds_alternative<Content>(*found))
                return found ? DISP_E_TYPEMISMATCH : E_INVALIDARG;
            Give(std::get<Content>(*found), out);
            return S_OK;
        });
    }

    NamedValues<PropertyValue> m_values; // both faces read and write this
};

// ----------------------------------------------------------------------------------------------------- string list
class StringList : public CComObjectRoot, public IKMCFStringList, public IKMCFConstStringList
{
public:
    BEGIN_COM_MAP(StringList)
    COM_INTERFACE_ENTRY(IKMCFStringList)
    COM_INTERFACE_ENTRY(IKMCFConstStringList)
    END_COM_MAP()

    HRESULT Add(BSTR text) override
    {
        return Guarded([&] {
            const ObjectLock lock(this);
            m_texts.push_back(CComBSTR(text).Text());
            return S_OK;
        });
    }
    HRESULT GetConstAccessor(IKMCFConstStringList** out) override
    {
        // The accessor is the list itself, so texts added later show there too.
        return CComPtr<IKMCFConstStringList>(this).CopyTo(out);
    }
    HRESULT GetCount(LONG* count) override
    {
        if (!count)
            return E_POINTER;
        const ObjectLock lock(this);
        *count = static_cast<LONG>(m_texts.size());
        return S_OK;
    }
    HRESULT GetItem(LONG index, BSTR* text) override
    {
        if (!text)
            return E_POINTER;
        *text = nullptr;
        const ObjectLock lock(this);
        if (index < 0 || static_cast<size_t>(index) >= m_texts.size())
            return E_INVALIDARG;
        return Guarded([&] { return Give(m_texts[static_cast<size_t>(index)], text), S_OK; });
    }

private:
    std::vector<std::wstring> m_texts;
};

// PropertyHolder has no entry here; CreatePropertyHolder makes it.
const ClassRegistration registration({
    {CLSID_KMCFStringList, CreateComponent<StringList>, L"KMCFStringList"},
    {CLSID_KMCFPropertyCollection, CreateComponent<PropertyCollection>, L"KMCFPropertyCollection"},
});
} // namespace

HRESULT CreatePropertyHolder(IKMCFPropertyHolder** out)
{
    return CreateComponent<PropertyHolder>(nullptr, IKMCFPropertyHolder::iid, reinterpret_cast<void**>(out));
}

HRESULT SetProperty(IKMCFPropertyHolder* holder, const std::wstring& name, const PropertyValue& value)
{
    // Goes through the interface, so the holder may be of any class; a PropertyHolder unpacks the
    // value again in ReadValue. The value object is released after SetValue, so a holder that
    // wants to keep it must add a reference.
    return Guarded([&] { return holder->SetValue(CComBSTR(name), ValueMakers[value.index()](&value)); });
}
} // namespace Services
