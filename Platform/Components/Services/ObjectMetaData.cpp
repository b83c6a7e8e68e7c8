// Object metadata, and the extractor that fills it from a stream.
#include "FileProperties.h"
#include "Tags.h"

#include "DirectShow/Objects.h"

#include <ClassTable.h>

namespace Services
{
namespace
{
// Failure leaves as an ATL exception and not as a result, so the holder can be used within an
// expression, as AddStream does inside Guarded.
CComPtr<IKMCFPropertyHolder> NewHolder()
{
    CComPtr<IKMCFPropertyHolder> holder;
    const HRESULT hr = CreatePropertyHolder(&holder);
    if (FAILED(hr))
        AtlThrow(hr);
    return holder;
}

class ObjectMetaData : public CComObjectRoot, public IKMDSObjectMetaData
{
public:
    BEGIN_COM_MAP(ObjectMetaData)
    COM_INTERFACE_ENTRY(IKMDSObjectMetaData)
    END_COM_MAP()

    HRESULT FinalConstruct()
    {
        m_general = NewHolder();
        return S_OK;
    }

    HRESULT GetGeneralMetaData(IKMCFPropertyHolder** out) override { return m_general.CopyTo(out); }
    HRESULT GetStreamMetaData(LONG index, IKMCFPropertyHolder** out) override
    {
        if (!out)
            return E_POINTER;
        *out = nullptr;
        // AddStream can move the vector's elements to new memory, so they are read under the lock.
        const ObjectLock lock(this);
        // Valid are 0 to count - 1: with two streams 2 is refused, and so is -1, which has a
        // meaning in AddStream only.
        if (index < 0 || static_cast<size_t>(index) >= m_streams.size())
            return E_INVALIDARG;
        // The caller gets another reference to the holder itself, so what it sets there changes
        // this object. Fill relies on that.
        return m_streams[static_cast<size_t>(index)].CopyTo(out);
    }
    HRESULT GetStreamCount(LONG* count) override
    {
        if (!count)
            return E_POINTER;
        const ObjectLock lock(this);
        *count = static_cast<LONG>(m_streams.size());
        return S_OK;
    }
    HRESULT AddStream(LONG index) override
    {
        return Guarded([&] {
            const ObjectLock lock(this);
            const auto count = static_cast<LONG>(m_streams.size());
            // -1 and the count itself both append. With three streams 0 to 3 and -1 pass; 4 is
            // refused, for it would leave a gap.
            if (index < -1 || index > count)
                return E_INVALIDARG;
            // A stream put in front of others moves their indexes up by one.
            m_streams.insert(m_streams.begin() + (index < 0 ? count : index), NewHolder());
            return S_OK;
        });
    }

private:
    // Set once in FinalConstruct and not exchanged afterwards, so GetGeneralMetaData hands it out
    // without the lock.
    CComPtr<IKMCFPropertyHolder> m_general;
    std::vector<CComPtr<IKMCFPropertyHolder>> m_streams;
};

class ObjectMetaDataFactory : public CComObjectRoot, public IKMDSObjectMetaDataFactory
{
public:
    BEGIN_COM_MAP(ObjectMetaDataFactory)
    COM_INTERFACE_ENTRY(IKMDSObjectMetaDataFactory)
    END_COM_MAP()

    HRESULT CreateObjectMetaData(IKMDSObjectMetaData** out) override
    {
        return CreateComponent<ObjectMetaData>(nullptr, IKMDSObjectMetaData::iid, reinterpret_cast<void**>(out));
    }
};

HRESULT Fill(const PropertyList& list, IKMCFPropertyHolder* holder)
{
    HRESULT hr = holder ? S_OK : E_POINTER;
    // The first failure ends the loop; the entries before it stay in the holder.
    for (auto entry = list.begin(); SUCCEEDED(hr) && entry != list.end(); ++entry)
        hr = SetProperty(holder, entry->name, entry->value);
    return hr;
}

// Streams are added behind those that are there.
HRESULT Fill(const Media::MediaFacts& facts, IKMDSObjectMetaData* object)
{
    const FileProperties file = DescribeFile(facts);
    CComPtr<IKMCFPropertyHolder> holder;
    LONG count = 0;
    HRESULT hr = object->GetGeneralMetaData(&holder);
    if (SUCCEEDED(hr))
        hr = Fill(file.general, holder);
    if (SUCCEEDED(hr))
        hr = object->GetStreamCount(&count);
    // count runs along as the index of the stream that AddStream(-1) has just put at the end: an
    // object with two streams gets its new ones as 2, 3 and so on. That holds only while nobody
    // else adds streams to it.
    for (auto stream = file.streams.begin(); SUCCEEDED(hr) && stream != file.streams.end(); ++stream, ++count)
    {
        hr = object->AddStream(-1);
        if (SUCCEEDED(hr))
            hr = object->GetStreamMetaData(count, &holder);
        if (SUCCEEDED(hr))
            hr = Fill(*stream, holder);
    }
    return hr;
}

// Always extracts everything: the names that are asked for come with it.
class MetaDataExtractor : public CComObjectRoot, public IKMDSMetaDataExtractor
{
public:
    BEGIN_COM_MAP(MetaDataExtractor)
    COM_INTERFACE_ENTRY(IKMDSMetaDataExtractor)
    END_COM_MAP()

    HRESULT Extract(IUnknown*, IUnknown* source, IKMDSObjectMetaData* out) override
    {
        if (!source || !out)
            return E_POINTER;
        const CComQIPtr<IStream> stream(source);
        if (!stream)
            return E_NOINTERFACE;
        return Guarded([&] {
            Media::MediaFacts facts;
            // The facts are read before the object is touched: when the stream can't be read, the
            // caller's object stays as it was.
            const HRESULT hr = ReadFacts(stream, &facts);
            return FAILED(hr) ? hr : Fill(facts, out);
        });
    }
};

const ClassRegistration registration({
    {CLSID_KMDSObjectMetaDataFactory, CreateComponent<ObjectMetaDataFactory>, L"KMDSObjectMetaDataFactory"},
    {CLSID_KMDSMetaDataExtractor, CreateComponent<MetaDataExtractor>, L"KMDSMetaDataExtractor"},
});
} // namespace

HRESULT CreateObjectMetaData(const Media::MediaFacts& facts, IKMDSObjectMetaData** out)
{
    if (!out)
        return E_POINTER;
    *out = nullptr;
    return Guarded([&] {
        // The caller gets the object only once it is filled; after a failed Fill its pointer stays
        // null.
        const auto object = MakeObject<ObjectMetaData>();
        const HRESULT hr = Fill(facts, object);
        return FAILED(hr) ? hr : object.QueryInterface(out);
    });
}
} // namespace Services
