#include "Helper/FilterCandidates.h"

#include "Runtime/Foundation.h"
#include "Runtime/KMRuntimeLogger.h"
#include "Runtime/ObjectMediaType.h"
#include "Runtime/StringManager.h"

#include <KavoFilters.h>
#include <KavoServices.h>

#include <algorithm>
#include <initializer_list>
#include <optional>

namespace DirectShowHelper
{
namespace
{
// What is known about media types, those that have all in common in one row.
struct MediaTypes
{
    std::initializer_list<CLSID> filters; // the first choices
    std::optional<GUID> subtype;          // of the byte stream; GUID_NULL: known, but without a name of its own
    std::initializer_list<const wchar_t*> keys;
};
constexpr std::nullopt_t Unknown = std::nullopt;
constexpr MediaTypes TypesOfSources[] = {
    {{CLSID_KavoFileSource, CLSID_KavoMP4Splitter},
     GUID_NULL,
     {L"video/mp4", L"video/quicktime", L"audio/mp4", L"audio/quicktime", L"CONTAINER.MPEG4", L"CONTAINER.MOV"}},
    {{CLSID_KavoFileSource, CLSID_KavoMP4Splitter},
     Unknown,
     {L"video/x-3gpp", L"video/x-3gpp2", L"CONTAINER.3GPP", L"CONTAINER.3GPP2"}},
    {{CLSID_KavoFileSource, CLSID_KavoMP4Splitter, CLSID_AviSplitter},
     MEDIASUBTYPE_Avi,
     {L"video/avi", L"CONTAINER.AVI"}},
    {{CLSID_KavoFileSource, CLSID_KavoMPEG2Splitter}, MEDIASUBTYPE_MPEG1System, {L"video/mpeg", L"CONTAINER.MPEG1"}},
    {{CLSID_KavoFileSource, CLSID_KavoMPEG2Splitter},
     MEDIASUBTYPE_MPEG2_PROGRAM,
     {L"video/mpeg2", L"video/mp2p", L"CONTAINER.MPEG2_PS"}},
    {{CLSID_KavoFileSource, CLSID_KavoMPEG2Splitter},
     MEDIASUBTYPE_MPEG2_TRANSPORT,
     {L"video/mp2t", L"CONTAINER.MPEG2_TS", L"CONTAINER.MPEG2_TTS"}},
    {{CLSID_KavoFileSource, CLSID_KavoMPEG2Splitter}, MEDIASUBTYPE_MPEG1Audio, {L"audio/mpeg"}},
    {{CLSID_KavoFileSource, CLSID_KavoMPEG2Splitter}, Unknown, {L"video/mpeg-2"}},
    {{CLSID_TiVoSource, CLSID_KavoMPEG2Splitter}, Unknown, {L"video/x-tivo", L"CONTAINER.TIVO"}},
    {{CLSID_KavoFileSource, CLSID_KavoESParser},
     MEDIASUBTYPE_MPEG1Audio,
     {L"audio/mp1", L"audio/mp2", L"audio/x-aac", L"CONTAINER.MP1", L"CONTAINER.MP2", L"CONTAINER.MP3",
      L"CONTAINER.AAC_ADIF", L"CONTAINER.AAC_ADTS"}},
    {{CLSID_KavoFileSource, CLSID_KavoESParser}, MEDIASUBTYPE_DOLBY_AC3, {L"audio/x-ac3", L"CONTAINER.AC3"}},
    {{CLSID_KavoFileSource, CLSID_KavoESParser}, MEDIASUBTYPE_WAVE, {L"audio/wav", L"CONTAINER.WAVE"}},
    {{CLSID_KavoFileSource, CLSID_KavoESParser}, MEDIASUBTYPE_AIFF, {L"audio/aiff", L"CONTAINER.AIFF"}},
    {{CLSID_KavoFileSource, CLSID_KavoESParser}, GUID_NULL, {L"video/x-dv", L"CONTAINER.DV"}},
    {{CLSID_KavoFileSource, CLSID_KavoESParser},
     Unknown,
     {L"video/H264", L"audio/aac", L"audio/mp3", L"audio/amr", L"audio/amr-wb", L"audio/x-flac", L"CONTAINER.AMR",
      L"CONTAINER.AWB", L"CONTAINER.FLAC", L"CONTAINER.H264"}},
    {{CLSID_KavoFileSource, CLSID_KavoOggSplitter},
     MEDIASUBTYPE_Ogg,
     {L"video/ogg", L"video/x-ogg", L"audio/ogg", L"audio/x-ogg", L"application/ogg", L"application/x-ogg",
      L"CONTAINER.OGG"}},
    {{CLSID_KavoFileSource, CLSID_KavoFLVSplitter}, Unknown, {L"video/x-flv", L"CONTAINER.FLV"}},
    {{CLSID_KavoFileSource, CLSID_KavoMKVSplitter},
     Unknown,
     {L"video/x-matroska", L"audio/x-matroska", L"CONTAINER.MATROSKA"}},
    {{CLSID_KavoFileSource, CLSID_KavoSMVSplitter}, Unknown, {L"video/x-smv", L"CONTAINER.SMV"}},
    {{CLSID_KavoFileSource, CLSID_MidiParser}, MEDIATYPE_Midi, {L"audio/midi", L"CONTAINER.MIDI"}},
    {{CLSID_StreamBufferSource}, GUID_NULL, {L"video/x-ms-dvr", L"video/wtv", L"CONTAINER.DVR_MS", L"CONTAINER.WTV"}},
    {{CLSID_WMAsfReader}, GUID_NULL, {L"video/x-ms-wmv", L"video/x-ms-asf", L"audio/x-ms-wma", L"CONTAINER.ASF"}},
    {{CLSID_WMAsfReader}, Unknown, {L"audio/x-ms-asf"}},
    {{CLSID_KavoAudioCDFilter}, Unknown, {L"audio/x-cda", L"CONTAINER.CDDA"}},
    {{GUID_NULL}, GUID_NULL, {L"audio/l16"}}, // the candidates make their filter themselves
    {{GUID_NULL}, Unknown, {L"CONTAINER.LPCM"}},
    {{CLSID_KavoSeamlessAudioSource}, Unknown, {L"audio/x-ksla", L"CONTAINER.KSLA"}},
    {{}, MEDIASUBTYPE_MPEG1System, {L"video/mp1s"}},
    {{},
     GUID_NULL,
     {L"audio/x-atrac3", L"audio/x-quicktime", L"audio/x-pn-realaudio", L"audio/basic", L"audio/lpcm", L"video/mp4v-es",
      L"video/x-pn-realmedia", L"video/x-motion-jpeg", L"video/x-quicktime"}},
};

// Null for other media types. isSame compares two texts.
template <class IsSame> const MediaTypes* FindMediaType(const std::wstring& key, IsSame isSame)
{
    const auto row = std::ranges::find_if(TypesOfSources, [&](const MediaTypes& types) {
        return std::ranges::any_of(types.keys, [&](const wchar_t* other) { return isSame(key.c_str(), other); });
    });
    return row == std::end(TypesOfSources) ? nullptr : row;
}

// The container format of an object media type, else the MIME type.
std::wstring GetKey(LPCWSTR mediaType)
{
    CObjectMediaType object;
    return object.Deserialize(mediaType) ? object.GetContainerFormat() : NormalizeMediaTypeText(mediaType);
}

// The metadata library knows which MIME types mean the same. It stays loaded.
KaMetaData::IMimeTypeDictionary* GetMimeTypeDictionary()
{
    static KaMetaData::IMimeTypeDictionary* const dictionary = []() -> KaMetaData::IMimeTypeDictionary* {
        const HMODULE library = LoadLibraryW(L"KaMetaData.dlL");
        const FARPROC address = library ? GetProcAddress(library, "GetMimeTypeDictionary") : nullptr;
        return address ? reinterpret_cast<KaMetaData::GetMimeTypeDictionaryFunction>(address)() : nullptr;
    }();
    return dictionary;
}
} // namespace

std::wstring NormalizeMediaTypeText(LPCWSTR mediaType)
{
    if (IsEmptyString(mediaType))
        return {};
    return CObjectMediaType().Deserialize(mediaType) ? mediaType : CStringTokenizer(mediaType, L";")[0];
}

bool MediaTypeMatches(LPCWSTR key, LPCWSTR mediaType)
{
    if (IsEmptyString(key) || IsEmptyString(mediaType))
        return IsEqualString(key, mediaType);
    if (auto* dictionary = GetMimeTypeDictionary())
        return dictionary->IsSame(key, mediaType) != 0;
    return _wcsicmp(key, mediaType) == 0;
}

bool IsCandidateFor(const FilterCandidate& candidate, LPCWSTR mediaType)
{
    if (IsEmptyString(candidate.m_strKey))
        return true;
    CObjectMediaType object;
    if (object.Deserialize(mediaType))
        return _wcsicmp(candidate.m_strKey, object.GetContainerFormat().c_str()) == 0;
    return MediaTypeMatches(candidate.m_strKey, mediaType);
}

HRESULT OrderFilterCandidates(std::vector<FilterCandidate>& candidates, LPCWSTR mediaType)
{
    if (!mediaType)
        return E_POINTER;
    const MediaTypes* const types =
        FindMediaType(GetKey(mediaType), [](auto* a, auto* b) { return _wcsicmp(a, b) == 0; });
    const auto isPreferred = [&](const FilterCandidate& row) {
        return types && std::ranges::find(types->filters, row.m_clsid) != types->filters.end();
    };
    const auto others = std::stable_partition(candidates.begin(), candidates.end(), isPreferred);
    const auto byPriority = [](const auto& a, const auto& b) { return a.m_dPriority > b.m_dPriority; };
    std::stable_sort(candidates.begin(), others, byPriority);
    std::stable_sort(others, candidates.end(), byPriority);
    return S_OK;
}

HRESULT GetAMMediaTypeFromMediaType(LPCWSTR mediaType, AM_MEDIA_TYPE** ppType)
{
    if (IsEmptyString(mediaType))
        return E_INVALIDARG;
    if (!ppType)
        return E_POINTER;
    if (*ppType)
        return E_UNEXPECTED;
    const std::wstring key = GetKey(mediaType);
    const MediaTypes* const types = FindMediaType(key, [](auto* a, auto* b) { return wcscmp(a, b) == 0; });
    if (!types || !types->subtype)
        return E_FAIL;
    AM_MEDIA_TYPE type{};
    type.majortype = MEDIATYPE_Stream;
    type.subtype = *types->subtype;
    *ppType = CreateMediaType(&type);
    if (!*ppType)
        return E_FAIL;
    KM_LOG(Info, L"Mediatype %s mapped to subtype %s", key, GuidToText(type.subtype));
    return S_OK;
}
} // namespace DirectShowHelper
