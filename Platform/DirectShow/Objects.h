// Small objects that this folder hands out: enumerators over copies, and how they are made.
#pragma once

#include <atlcom.h>
#include <streams.h>

// A new object that doesn't keep the engine's module loaded, with one reference.
template <class T> CComPtr<CComObjectNoLock<T>> MakeObject()
{
    CComObjectNoLock<T>* object = nullptr;
    const HRESULT hr = CComObjectNoLock<T>::Construct(&object);
    if (FAILED(hr))
        AtlThrow(hr);
    return object;
}

// Next, Skip and Reset of an enumerator, under the object's lock. Policy: the interface (Interface), what is kept
// (Stored), what is handed out (Item) and how the one becomes the other (HandOut; null: no memory).
template <class Policy> class CListCursor : public CComObjectRoot, public Policy::Interface
{
    using Item = typename Policy::Item;

public:
    using List = std::vector<typename Policy::Stored>;

    HRESULT Next(ULONG count, Item* out, ULONG* fetched) override
    {
        if (fetched)
            *fetched = 0;
        if (!out || (!fetched && count > 1))
            return E_POINTER;
        ObjectLock lock(this);
        ULONG handed = 0;
        for (; handed < count && m_position < m_items->size(); ++handed)
        {
            out[handed] = Policy::HandOut((*m_items)[m_position]);
            if (!out[handed])
                break;
            ++m_position;
        }
        if (fetched)
            *fetched = handed;
        std::fill(out + handed, out + count, nullptr);
        return handed == count ? S_OK : S_FALSE;
    }
    HRESULT Skip(ULONG count) override
    {
        ObjectLock lock(this);
        const size_t left = m_items->size() - m_position;
        m_position += std::min<size_t>(count, left);
        return count <= left ? S_OK : S_FALSE;
    }
    HRESULT Reset() override
    {
        ObjectLock lock(this);
        m_position = 0;
        return S_OK;
    }

protected:
    std::shared_ptr<const List> m_items; // shared with clones
    size_t m_position = 0;
};

// Hands out items of a list that was copied when the enumerator was made.
template <class Policy> class CListEnumerator : public CListCursor<Policy>
{
    using Interface = typename Policy::Interface;
    using List = typename CListCursor<Policy>::List;

public:
    BEGIN_COM_MAP(CListEnumerator)
    COM_INTERFACE_ENTRY(Interface)
    END_COM_MAP()

    static HRESULT Create(std::shared_ptr<const List> items, size_t position, Interface** out)
    {
        return Guarded([&] {
            auto object = MakeObject<CListEnumerator>();
            object->m_items = std::move(items);
            object->m_position = position;
            *out = object.Detach();
            return S_OK;
        });
    }
    static HRESULT Create(List items, Interface** out)
    {
        if (!out)
            return E_POINTER;
        *out = nullptr;
        return Guarded([&] { return Create(std::make_shared<const List>(std::move(items)), 0, out); });
    }

    HRESULT Clone(Interface** out) override
    {
        if (!out)
            return E_POINTER;
        *out = nullptr;
        const CComObjectRoot::ObjectLock lock(this);
        return Create(this->m_items, this->m_position, out);
    }
};

// Lists of objects: each is handed out with a reference.
template <class EnumInterface, class Object> struct ObjectListPolicy
{
    using Interface = EnumInterface;
    using Item = Object*;
    using Stored = CComPtr<Object>;
    static Object* HandOut(const Stored& stored)
    {
        stored->AddRef();
        return stored.p;
    }
};
using CPinEnumerator = CListEnumerator<ObjectListPolicy<IEnumPins, IPin>>;
using CFilterEnumerator = CListEnumerator<ObjectListPolicy<IEnumFilters, IBaseFilter>>;
using CMonikerEnumerator = CListEnumerator<ObjectListPolicy<IEnumMoniker, IMoniker>>;

struct MediaTypeListPolicy
{
    using Interface = IEnumMediaTypes;
    using Item = AM_MEDIA_TYPE*;
    using Stored = CMediaType;
    static AM_MEDIA_TYPE* HandOut(const Stored& stored) { return CreateMediaType(&stored); }
};
using CMediaTypeListEnumerator = CListEnumerator<MediaTypeListPolicy>;

// A text for a caller who frees it with CoTaskMemFree; null: no memory.
LPWSTR CopyTaskText(std::wstring_view text);
