#include "Helper/FilterCandidates.h"

#include "Runtime/Foundation.h"
#include "Runtime/KMRuntimeLogger.h"
#include "Runtime/ObjectMediaType.h"
#include "Runtime/StringManager.h"

#include <KavoFilters.h>
#include <KavoServices.h>

#include <algorithm>
#include <initializer_list>

namespace DirectShowHelper
{
namespace
{
using Keys = std::initializer_list<const wchar_t*>;

// The first choices for media types; letter case doesn't matter.
constexpr struct
{
    std::initializer_list<CLSID> filters;
    Keys keys;
} preferences[] = {
    {{CLSID_KavoFileSource, CLSID_KavoMP4Splitter},
     {L"video/mp4", L"video/quicktime", L"video/x-3gpp", L"video/x-3gpp2", L"audio/mp4", L"audio/quicktime",
      L"CONTAINER.MPEG4", L"CONTAINER.MOV", L"CONTAINER.3GPP", L"CONTAINER.3GPP2"}},
    {{CLSID_KavoFileSource, CLSID_KavoMP4Splitter, CLSID_AviSplitter}, {L"video/avi", L"CONTAINER.AVI"}},
    {{CLSID_KavoFileSource, CLSID_KavoMPEG2Splitter},
     {L"video/mpeg", L"video/mpeg2", L"video/mpeg-2", L"video/mp2t", L"video/mp2p", L"audio/mpeg", L"CONTAINER.MPEG1",
      L"CONTAINER.MPEG2_TS", L"CONTAINER.MPEG2_TTS", L"CONTAINER.MPEG2_PS"}},
    {{CLSID_TiVoSource, CLSID_KavoMPEG2Splitter}, {L"video/x-tivo", L"CONTAINER.TIVO"}},
    {{CLSID_KavoFileSource, CLSID_KavoESParser},
     {L"video/x-dv",     L"video/H264",    L"audio/aac",     L"audio/x-aac",        L"audio/mp3",
      L"audio/mp2",      L"audio/mp1",     L"audio/wav",     L"audio/aiff",         L"audio/x-ac3",
      L"audio/amr",      L"audio/amr-wb",  L"audio/x-flac",  L"CONTAINER.AAC_ADTS", L"CONTAINER.AAC_ADIF",
      L"CONTAINER.DV",   L"CONTAINER.MP1", L"CONTAINER.MP2", L"CONTAINER.MP3",      L"CONTAINER.WAVE",
      L"CONTAINER.AIFF", L"CONTAINER.AC3", L"CONTAINER.AMR", L"CONTAINER.AWB",      L"CONTAINER.FLAC",
      L"CONTAINER.H264"}},
    {{CLSID_KavoFileSource, CLSID_KavoOggSplitter},
     {L"video/ogg", L"video/x-ogg", L"audio/ogg", L"audio/x-ogg", L"application/ogg", L"application/x-ogg",
      L"CONTAINER.OGG"}},
    {{CLSID_KavoFileSource, CLSID_KavoFLVSplitter}, {L"video/x-flv", L"CONTAINER.FLV"}},
    {{CLSID_KavoFileSource, CLSID_KavoMKVSplitter}, {L"video/x-matroska", L"audio/x-matroska", L"CONTAINER.MATROSKA"}},
    {{CLSID_KavoFileSource, CLSID_KavoSMVSplitter}, {L"video/x-smv", L"CONTAINER.SMV"}},
    {{CLSID_KavoFileSource, CLSID_MidiParser}, {L"audio/midi", L"CONTAINER.MIDI"}},
    {{CLSID_StreamBufferSource}, {L"video/x-ms-dvr", L"video/wtv", L"CONTAINER.DVR_MS", L"CONTAINER.WTV"}},
    {{CLSID_WMAsfReader},
     {L"video/x-ms-wmv", L"video/x-ms-asf", L"audio/x-ms-wma", L"audio/x-ms-asf", L"CONTAINER.ASF"}},
    {{CLSID_KavoAudioCDFilter}, {L"audio/x-cda", L"CONTAINER.CDDA"}},
    {{GUID_NULL}, {L"audio/l16", L"CONTAINER.LPCM"}},
    {{CLSID_KavoSeamlessAudioSource}, {L"audio/x-ksla", L"CONTAINER.KSLA"}},
};

// What a byte stream of a media type is called; case-sensitive. GUID_NULL: known, but without a name of its own.
constexpr struct
{
    GUID subtype;
    Keys keys;
} subtypes[] = {
    {MEDIASUBTYPE_MPEG1Audio,
     {L"audio/mp1", L"audio/mp2", L"audio/mpeg", L"audio/x-aac", L"CONTAINER.MP1", L"CONTAINER.MP2", L"CONTAINER.MP3",
      L"CONTAINER.AAC_ADIF", L"CONTAINER.AAC_ADTS"}},
    {MEDIASUBTYPE_DOLBY_AC3, {L"audio/x-ac3", L"CONTAINER.AC3"}},
    {MEDIASUBTYPE_Ogg,
     {L"audio/x-ogg", L"audio/ogg", L"video/x-ogg", L"video/ogg", L"application/x-ogg", L"application/ogg",
      L"CONTAINER.OGG"}},
    {MEDIASUBTYPE_WAVE, {L"audio/wav", L"CONTAINER.WAVE"}},
    {MEDIASUBTYPE_AIFF, {L"audio/aiff", L"CONTAINER.AIFF"}},
    {MEDIATYPE_Midi, {L"audio/midi", L"CONTAINER.MIDI"}},
    {MEDIASUBTYPE_Avi, {L"video/avi", L"CONTAINER.AVI"}},
    {MEDIASUBTYPE_MPEG1System, {L"video/mp1s", L"video/mpeg", L"CONTAINER.MPEG1"}},
    {MEDIASUBTYPE_MPEG2_PROGRAM, {L"video/mpeg2", L"video/mp2p", L"CONTAINER.MPEG2_PS"}},
    {MEDIASUBTYPE_MPEG2_TRANSPORT, {L"video/mp2t", L"CONTAINER.MPEG2_TS", L"CONTAINER.MPEG2_TTS"}},
    {GUID_NULL,
     {L"audio/mp4", L"audio/x-atrac3", L"audio/quicktime", L"audio/x-quicktime", L"audio/x-pn-realaudio",
      L"audio/x-ms-wma", L"audio/basic", L"audio/lpcm", L"audio/l16"}},
    {GUID_NULL,
     {L"video/mp4v-es", L"video/mp4", L"video/x-pn-realmedia", L"video/x-ms-wmv", L"video/x-ms-asf", L"video/x-ms-dvr",
      L"video/wtv", L"video/x-dv", L"video/x-motion-jpeg", L"video/quicktime", L"video/x-quicktime"}},
    {GUID_NULL,
     {L"CONTAINER.MPEG4", L"CONTAINER.MOV", L"CONTAINER.ASF", L"CONTAINER.DVR_MS", L"CONTAINER.WTV", L"CONTAINER.DV"}},
};

bool IsPreferred(REFCLSID clsid, const std::wstring& key)
{
    const auto isKey = [&](const wchar_t* other) { return _wcsicmp(other, key.c_str()) == 0; };
    return std::any_of(std::begin(preferences), std::end(preferences), [&](const auto& row) {
        return std::find(row.filters.begin(), row.filters.end(), clsid) != row.filters.end() &&
               std::any_of(row.keys.begin(), row.keys.end(), isKey);
    });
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
    const std::wstring key = GetKey(mediaType);
    const auto others = std::stable_partition(candidates.begin(), candidates.end(),
                                              [&](const auto& row) { return IsPreferred(row.m_clsid, key); });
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
    for (const auto& row : subtypes)
    {
        if (std::find(row.keys.begin(), row.keys.end(), key) == row.keys.end())
            continue;
        AM_MEDIA_TYPE type{};
        type.majortype = MEDIATYPE_Stream;
        type.subtype = row.subtype;
        *ppType = CreateMediaType(&type);
        if (!*ppType)
            return E_FAIL;
        KM_LOG(Info, L"Mediatype %s mapped to subtype %s", key, GuidToText(row.subtype));
        return S_OK;
    }
    return E_FAIL;
}
} // namespace DirectShowHelper
