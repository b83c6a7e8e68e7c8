// The metadata library "KaMetaData.dll": reads what is in a file into the caller's containers, and writes its tags.
#include "FileProperties.h"
#include "Tags.h"

#include "Media/Library.h"

#include <BuiltInModules.h>

#include <climits>

namespace Services
{
namespace
{
using namespace KaMetaData;

// A reference that one of the caller's objects handed out.
template <class T> struct CallerRelease
{
    // Gives the reference back through the object itself, which belongs to the caller's module and
    // must not be deleted here. std::unique_ptr doesn't call this for null.
    void operator()(T* object) const { object->Release(); }
};
using ContainerPtr = std::unique_ptr<IPropertyContainer, CallerRelease<IPropertyContainer>>;

struct TextReceiver : IStringReceiver
{
    LONG Receive(const WCHAR* received) override
    {
        // The text is copied because the pointer is only lent for the call. Null becomes empty
        // text, and so does a property for which Receive is never called.
        text = received ? received : L"";
        return 1;
    }
    std::wstring text;
};

HRESULT GetGeneral(IMetaDataContainer* data, ContainerPtr* out)
{
    IPropertyContainer* container = nullptr;
    const HRESULT hr = data ? data->GetGeneralMetaData(&container) : E_POINTER;
    // Taken over even when the call failed, so that a reference handed out anyway is released.
    // Success without a container becomes E_POINTER, which lets callers use the container after
    // checking the result alone.
    out->reset(container);
    return SUCCEEDED(hr) && !container ? E_POINTER : hr;
}

// ---------------------------------------------------------------------------------------------------------- reading
void Fill(const PropertyList& list, IPropertyContainer& out)
{
    // The kind of the stored value picks the setter, so a reader has to ask for a property with
    // the matching getter.
    for (const auto& [name, value] : list)
    {
        if (const auto* number = std::get_if<LONG>(&value))
            out.SetInt32(name.c_str(), *number);
        else if (const auto* real = std::get_if<double>(&value))
            out.SetDouble(name.c_str(), *real);
        else if (const auto* text = std::get_if<std::wstring>(&value))
            out.SetString(name.c_str(), text->c_str());
        else if (const auto* size = std::get_if<SIZE>(&value))
            out.SetIntPair(name.c_str(), {size->cx, size->cy});
    }
}

// Numbered from 0 for each role: "CoverArtFrontImage.0".
void FillPictures(const Media::MediaFacts& facts, IPropertyContainer& out)
{
    // A role that isn't in the map yet starts at 0. Two front covers and one back cover get 0 and
    // 1 for the front and 0 for the back. Image, type and description of a picture share the
    // number.
    std::map<std::wstring, int> counts;
    for (const Media::PictureFacts& picture : facts.pictures)
    {
        const std::wstring number = L"." + std::to_wstring(counts[picture.role]++);
        const std::wstring role = MetaDataPrefix + picture.role;
        out.SetBytes((role + L"Image" + number).c_str(), picture.data->data(),
                     static_cast<ULONG>(picture.data->size()));
        out.SetString((role + L"MimeType" + number).c_str(), picture.mimeType.c_str());
        out.SetString((role + L"Description" + number).c_str(), picture.description.c_str());
    }
}

// Files without an index tell their length only roughly, from the size and the bit rate. This reads them through.
HRESULT MeasureSound(IStream* stream, Media::MediaFacts& facts)
{
    CComPtr<IByteReader> reader;
    Media::Input input;
    HRESULT hr = Media::CreateStreamReader(stream, &reader);
    if (SUCCEEDED(hr))
        hr = input.Open(reader);
    if (FAILED(hr))
        return hr;
    // If the length was guessed from the bit rate, every sound stream is measured; otherwise only
    // those without a length.
    const bool isGuess = input->duration_estimation_method == AVFMT_DURATION_FROM_BITRATE;
    const auto isOpen = [&](const Media::StreamFacts& sound) {
        return sound.kind == Media::StreamKind::Audio && (isGuess || sound.duration == 0);
    };
    // Leaves before the loop, which would read the whole file.
    if (std::ranges::none_of(facts.streams, isOpen))
        return S_OK;
    std::vector<int64_t> lengths(input->nb_streams);
    const PacketPtr packet = Media::NewPacket();
    while ((hr = input.Read(packet.get())) == S_OK)
    {
        // Some formats show further streams only while they are read, so an index can lie beyond
        // the vector. Such packets aren't counted.
        if (static_cast<size_t>(packet->stream_index) < lengths.size())
            lengths[static_cast<size_t>(packet->stream_index)] += std::max<int64_t>(packet->duration, 0);
        // The same packet takes the next read, so its data must be released first.
        av_packet_unref(packet.get());
    }
    for (Media::StreamFacts& sound : facts.streams)
    {
        const auto index = static_cast<size_t>(sound.index);
        // 441,000 ticks of a 1/44100 time base are 10 seconds and become 100'000'000. A stream
        // without any counted duration keeps what the probe said.
        if (isOpen(sound) && index < lengths.size() && lengths[index] > 0)
            sound.duration = av_rescale_q(lengths[index], input->streams[index]->time_base, MediaTimeBase);
    }
    return FAILED(hr) ? hr : S_OK;
}

// ---------------------------------------------------------------------------------------------------------- handler
class Handler final : public IMetaDataHandler
{
public:
    HRESULT ExtractMetaDataFromStream(void*, IStream* source, IMetaDataContainer* out) override
    {
        return Guarded([&] {
            ContainerPtr container;
            Media::MediaFacts facts;
            // The container comes first, so that a missing one fails before the file is read. No
            // property is set until reading has succeeded.
            HRESULT hr = GetGeneral(out, &container);
            if (SUCCEEDED(hr))
                hr = ReadFacts(source, &facts);
            if (SUCCEEDED(hr) && m_isThorough)
                hr = MeasureSound(source, facts);
            if (FAILED(hr))
                return hr;
            const FileProperties file = DescribeFile(facts);
            Fill(file.general, *container);
            FillPictures(facts, *container);
            // Streams the caller already has are kept. If there is one, count starts at 1, and the
            // first stream of the file is inserted at the end and then fetched as number 1.
            int count = 0;
            hr = out->GetStreamCount(&count);
            for (auto stream = file.streams.begin(); SUCCEEDED(hr) && stream != file.streams.end(); ++stream, ++count)
            {
                IPropertyContainer* added = nullptr;
                hr = out->InsertStreamMetaData(INT_MAX);
                if (SUCCEEDED(hr))
                    hr = out->GetStreamMetaData(count, &added);
                // Releases the container of the round before; in the first round that is the
                // general one, which is no longer needed.
                container.reset(added);
                if (SUCCEEDED(hr))
                    Fill(*stream, *container);
            }
            return hr;
        });
    }

    HRESULT WriteToStream(IStream* target, IMetaDataContainer* data) override
    {
        return Guarded([&] {
            ContainerPtr container;
            const HRESULT hr = GetGeneral(data, &container);
            if (FAILED(hr))
                return hr;
            TagList tags;
            for (int i = 0, count = container->GetCount(); i < count; ++i)
            {
                // New in each round, so that no text is carried over from the property before.
                TextReceiver key, text;
                container->GetPropertyName(i, &key);
                if (!key.text.starts_with(MetaDataPrefix))
                    continue;
                // std::size counts the terminating zero as well, hence the 1: the prefix has 14
                // characters, the array 15.
                const std::wstring name = key.text.substr(std::size(MetaDataPrefix) - 1);
                // A number that is 0 or negative leaves the text empty, but the tag still goes
                // into the list. Names that aren't tags, such as Duration, are passed on to
                // WriteTags as well.
                if (!IsNumberTag(name))
                    container->GetString(key.text.c_str(), &text);
                else if (const LONG number = container->GetInt32(key.text.c_str()); number > 0)
                    text.text = std::to_wstring(number);
                tags[name] = text.text;
            }
            return WriteTags(target, tags);
        });
    }
    HRESULT WriteToFile(const WCHAR* path, IMetaDataContainer* data) override
    {
        if (!path)
            return E_POINTER;
        CComPtr<IStream> stream;
        const HRESULT hr = SHCreateStreamOnFileW(path, STGM_READWRITE, &stream);
        return FAILED(hr) ? hr : WriteToStream(stream, data);
    }

    // "MDWrtOpt.DisableID3v2Unsync" asks for what is always so.
    HRESULT SetOptions(IPropertyContainer* options) override
    {
        if (!options)
            return E_POINTER;
        return Guarded([&] {
            TextReceiver value;
            options->GetString(L"MDExtOpt.ThoroughExtraction", &value);
            // Only exactly "on" switches it on. Each call decides anew, so options without this
            // entry switch it off again.
            m_isThorough = value.text == L"on";
            return S_OK;
        });
    }

private:
    // Has to be set before ExtractMetaDataFromStream, which then may read the file a second time
    // from end to end.
    bool m_isThorough = false;
};

IMetaDataHandler* GetMetaDataHandler2()
{
    // Null when memory is short. The handler isn't counted by references; the caller gives it back
    // through ReleaseMetaDataHandler2.
    return new (std::nothrow) Handler;
}
void ReleaseMetaDataHandler2(IMetaDataHandler* handler)
{
    // The cast holds only for handlers from GetMetaDataHandler2. Null is allowed, since delete
    // ignores it.
    delete static_cast<Handler*>(handler);
}
// Without one, media types are compared as texts.
IMimeTypeDictionary* GetMimeTypeDictionary()
{
    return nullptr;
}

// The casts drop the signatures, so the compiler won't notice when a function no longer fits what
// its callers expect under that name.
const ModuleRegistration library({L"KaMetaData.dll",
                                  {{"GetMetaDataHandler2", reinterpret_cast<FARPROC>(&GetMetaDataHandler2)},
                                   {"ReleaseMetaDataHandler2", reinterpret_cast<FARPROC>(&ReleaseMetaDataHandler2)},
                                   {"GetMimeTypeDictionary", reinterpret_cast<FARPROC>(&GetMimeTypeDictionary)}},
                                  {}});
} // namespace
} // namespace Services
