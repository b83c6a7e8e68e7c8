/*
 * Describes a media object by its container and the formats of its streams, and answers questions
 * about them. FromUri asks URI access for a text and parses it with Deserialize, while
 * FromObjectMetaData has metadata extracted and passes it to FromMetaDataContainer. Streams are
 * kept by index, and the tests for audio, video and image look only at stream 0, so the order in
 * which streams are stored decides their answers.
 */
#include "Runtime/ObjectMediaType.h"
#include "Runtime/KMCFPropertyAccessor.h"
#include "Runtime/StringManager.h"

#include <KavoServices.h>
#include <comutils.h>

#include <array>
#include <vector>

namespace
{
constexpr wchar_t ContainerFormatKey[] = L"KMDS.MetaData.ContainerFormat";
constexpr wchar_t StreamFormatKey[] = L"KMDS.MetaData.StreamFormat";
constexpr wchar_t StreamTypeKey[] = L"KMDS.MetaData.StreamType";

std::wstring ReadOrUnknown(const CKMCFPropertyAccessor& properties, const wchar_t* key)
{
    // A missing property is no failure: a container without a format becomes "CONTAINER.UNKNOWN",
    // for which IsValid still holds.
    return properties.HasProperty(key) ? properties.GetString(key) : L"UNKNOWN";
}
} // namespace

std::wstring CObjectMediaType::Serialize() const
{
    std::wstring text = m_container + L"{";
    for (ULONG i = 0; i < m_streamCount; ++i)
        text.append(i ? L"," : L"").append(GetStreamFormat(i));
    return text + L"}";
}

bool CObjectMediaType::Deserialize(const wchar_t* text)
{
    if (!text)
        return false;
    const std::wstring value(text);
    // The first opening and the last closing brace count. Text behind the closing one is ignored,
    // and "}{" is refused because it closes before it opens.
    const size_t open = value.find(L'{'), close = value.rfind(L'}');
    if (open == value.npos || close == value.npos || close < open)
        return false;
    // The text is cut up before any member changes, after the last test that can refuse it.
    const CStringTokenizer pieces(value.substr(open + 1, close - open - 1).c_str(), L",");
    m_container = value.substr(0, open);
    m_streamCount = static_cast<ULONG>(pieces.GetCount());
    m_streams.clear();
    for (ULONG i = 0; i < m_streamCount; ++i)
        m_streams[i] = pieces[i];
    return true;
}

// The streams stand by kind (video, audio, image, others), inside a kind in the order of the source.
CObjectMediaType CObjectMediaType::FromMetaDataContainer(IKMDSObjectMetaData* pMetaData)
{
    CObjectMediaType type;
    CComPtr<IKMCFPropertyHolder> pGeneral;
    if (!pMetaData || FAILED(pMetaData->GetGeneralMetaData(&pGeneral)))
        return type;
    type.m_container = L"CONTAINER." + ReadOrUnknown(CKMCFPropertyAccessor(pGeneral), ContainerFormatKey);

    LONG count = 0;
    pMetaData->GetStreamCount(&count);
    type.m_streamCount = count > 0 ? static_cast<ULONG>(count) : 0;

    constexpr std::array<const wchar_t*, 3> kinds = {L"VIDEO", L"AUDIO", L"IMAGE"};
    std::array<std::vector<std::wstring>, kinds.size() + 1> formats;
    for (LONG i = 0; i < count; ++i)
    {
        CComPtr<IKMCFPropertyHolder> pStream;
        // The formats enter m_streams only after this loop, so leaving here keeps the container
        // and the full count but no entries, and each stream's format reads as empty.
        if (FAILED(pMetaData->GetStreamMetaData(i, &pStream)))
            return type;
        const CKMCFPropertyAccessor properties(pStream);
        const std::wstring kind = ReadOrUnknown(properties, StreamTypeKey);
        // A kind outside the list runs group up to kinds.size(), which is the extra last vector
        // for the others.
        size_t group = 0;
        while (group < kinds.size() && kind != kinds[group])
            ++group;
        formats[group].push_back(kind + L"." + ReadOrUnknown(properties, StreamFormatKey));
    }
    // A source with AUDIO, VIDEO, AUDIO is numbered with VIDEO as 0 and the two AUDIO as 1 and 2,
    // so IsVideo holds although sound came first.
    ULONG index = 0;
    for (const auto& group : formats)
        for (const std::wstring& format : group)
            type.m_streams[index++] = format;
    return type;
}

CObjectMediaType CObjectMediaType::FromObjectMetaData(IUnknown* pSource)
{
    CComPtr<IKMCFStringList> pNames;
    if (!pSource || FAILED(pNames.CoCreateInstance(CLSID_KMCFStringList)))
        return {};
    // These are the properties that FromMetaDataContainer reads back; another one read there needs
    // its name here too.
    for (const wchar_t* name : {ContainerFormatKey, StreamFormatKey, StreamTypeKey})
        if (FAILED(pNames->Add(CComBSTR(name))))
            return {};
    CComPtr<IKMDSObjectMetaDataFactory> pFactory;
    CComPtr<IKMDSObjectMetaData> pMetaData;
    CComPtr<IKMDSMetaDataExtractor> pExtractor;
    if (FAILED(pFactory.CoCreateInstance(CLSID_KMDSObjectMetaDataFactory)) ||
        FAILED(pFactory->CreateObjectMetaData(&pMetaData)) ||
        FAILED(pExtractor.CoCreateInstance(CLSID_KMDSMetaDataExtractor)) ||
        FAILED(pExtractor->Extract(pNames, pSource, pMetaData)))
        return {};
    return FromMetaDataContainer(pMetaData);
}

CObjectMediaType CObjectMediaType::FromUri(const wchar_t* uri)
{
    CObjectMediaType type;
    CComPtr<IKMDSUriAccessFactory> pFactory;
    CComVariant accessor;
    CComPtr<IKMDSGetObjectMediaType> pGetMediaType;
    CComBSTR text;
    // Each step needs the one before, and the chain stops at the first failure with type still
    // empty. Deserialize also leaves it empty when it refuses the text, so its result isn't
    // needed.
    if (uri && SUCCEEDED(pFactory.CoCreateInstance(CLSID_KMDSUriAccessFactory)) &&
        SUCCEEDED(pFactory->OpenUriAs(CComBSTR(uri), CComBSTR(KMDS_ACCESSOR_GET_OBJECT_MEDIA_TYPE), &accessor)) &&
        SUCCEEDED(CComUtils::CopyVariantToComPointer(&accessor, &pGetMediaType)) &&
        SUCCEEDED(pGetMediaType->GetObjectMediaType(1, &text)))
        type.Deserialize(text);
    return type;
}

std::wstring CObjectMediaType::GetStreamFormat(ULONG index) const
{
    // A lookup with [] would insert missing entries and isn't possible in a const method.
    const auto found = m_streams.find(index);
    return found == m_streams.end() ? std::wstring() : found->second;
}

bool CObjectMediaType::FirstStreamIs(const wchar_t* type) const
{
    return m_streamCount > 0 && GetStreamFormat(0).starts_with(type);
}

bool CObjectMediaType::IsMpeg2ProgramStream() const
{
    return m_container == L"CONTAINER.MPEG2_PS" && m_streamCount > 0 && GetStreamFormat(0) == L"VIDEO.MPEG2";
}

bool CObjectMediaType::HasSlideShow() const
{
    for (const auto& [index, format] : m_streams)
        if (index < m_streamCount && format.starts_with(L"SLIDESHOW"))
            return true;
    return false;
}
