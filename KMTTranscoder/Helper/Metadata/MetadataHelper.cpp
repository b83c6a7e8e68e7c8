/*
 * Reads tags, durations and stream counts from media files, and writes tags back to files or
 * streams, through entry points loaded at run time from KaMetaData.dll. A CMetaDataAccess object
 * serves one call: it gets a handler, extracts into a container, offers the general and per-stream
 * properties, and gives the handler back when it goes out of scope. Extraction has to come before
 * reading, SetValues or writing, because it creates the containers these work on. Reading copies
 * general properties into a MetadataList by the key table; writing sends list values the other way
 * through the same table.
 */
#include "KMTTranscoder/Helper/Metadata/MetadataHelper.h"

#include "Interfaces/KMTItems.h"
#include "KMTTranscoder/Helper/Metadata/MetadataContainers.h"
#include "Runtime/Foundation.h"
#include "Runtime/KMRuntimeLogger.h"

#include <KavoMetaDataErrors.h>
#include <comutils.h>

#include <limits>

using KMRuntimeLogger::Location;

namespace
{
constexpr wchar_t DurationKey[] = L"KMDS.MetaData.Duration";
constexpr wchar_t DurationPreciseKey[] = L"KMDS.MetaData.DurationPrecise";
constexpr wchar_t StreamTypeKey[] = L"KMDS.MetaData.StreamType";
constexpr wchar_t StreamFormatKey[] = L"KMDS.MetaData.StreamFormat";
constexpr wchar_t StreamLanguageKey[] = L"KMDS.MetaData.StreamLanguage";

// Receives a text from the library and is itself the string that keeps it, so GetString can return
// it directly. A null text becomes an empty one, since assigning a null pointer to a std::wstring
// is undefined.
struct CStringReceiver : KaMetaData::IStringReceiver, std::wstring
{
    LONG Receive(const WCHAR* text) override
    {
        assign(text ? text : L"");
        return 1;
    }
};

// The result of the library call is ignored: if the receiver is never called, the text stays
// empty.
std::wstring GetString(KaMetaData::IPropertyContainer* properties, const wchar_t* key)
{
    CStringReceiver text;
    properties->GetString(key, &text);
    return text;
}

// Drops the fraction and clamps to 0 through the largest LONG, because casting a double outside
// the range of LONG is undefined. NaN fails the comparison and gives 0 as well.
LONG Truncate(double value)
{
    return value > 0 ? static_cast<LONG>(std::min<double>(value, std::numeric_limits<LONG>::max())) : 0;
}

// In whole seconds; 0 when it isn't there.
LONG GetDuration(KaMetaData::IPropertyContainer* properties)
{
    if (properties->HasProperty(DurationKey))
        return properties->GetInt32(DurationKey);
    // Adding 0.5 before truncation rounds to the nearest second: 61.5 becomes 62, 0.4 becomes 0. A
    // negative duration ends up as 0, which callers take as unknown.
    return properties->HasProperty(DurationPreciseKey) ? Truncate(properties->GetDouble(DurationPreciseKey) + 0.5) : 0;
}

// Both pointers stay null when the library can't be loaded, and either may be null when its export
// is absent; CMetaDataAccess asks for a handler only if both were found.
struct MetaDataExports
{
    KaMetaData::GetMetaDataHandler2Function getHandler = nullptr;
    KaMetaData::ReleaseMetaDataHandler2Function releaseHandler = nullptr;

    MetaDataExports()
    {
        const HMODULE library = LoadLibraryW(L"KaMetaData.dll"); // stays loaded
        if (!library)
            return;
        getHandler =
            reinterpret_cast<KaMetaData::GetMetaDataHandler2Function>(GetProcAddress(library, "GetMetaDataHandler2"));
        releaseHandler = reinterpret_cast<KaMetaData::ReleaseMetaDataHandler2Function>(
            GetProcAddress(library, "ReleaseMetaDataHandler2"));
    }
};

// One use of the metadata library. Failures are logged for the function that the location names.
class CMetaDataAccess
{
public:
    explicit CMetaDataAccess(const Location& caller = Location::current()) : m_caller(caller)
    {
        // Initialized once per process, by the first object constructed, and shared by later ones.
        // A failed load is remembered too and not tried again.
        static const MetaDataExports exports;
        // Without the release function a handler could not be given back, so none is requested.
        // m_handler then stays null, and SwitchOn and Extract answer E_POINTER.
        if (exports.getHandler && exports.releaseHandler)
        {
            m_handler = exports.getHandler();
            m_release = exports.releaseHandler;
        }
    }
    ~CMetaDataAccess()
    {
        if (m_handler)
            m_release(m_handler);
    }
    // A copy would release the same handler a second time.
    CMetaDataAccess(const CMetaDataAccess&) = delete;
    CMetaDataAccess& operator=(const CMetaDataAccess&) = delete;

    KaMetaData::IMetaDataHandler* operator->() const { return m_handler; }
    KaMetaData::IMetaDataContainer* Data() const { return m_data; }
    KaMetaData::IPropertyContainer* General() const { return m_general; }

    // Sets one option to "on" by way of a property container made just for this call. Options that
    // affect extraction must be switched on before it, those for writing before the write.
    HRESULT SwitchOn(const wchar_t* option)
    {
        if (!m_handler)
            return E_POINTER;
        const CComPtr<KaMetaData::IPropertyContainer> options(KaMetaData::CPropertyContainerImpl::Create());
        return options->SetString(option, L"on") ? m_handler->SetOptions(options) : E_FAIL;
    }

    HRESULT ExtractFromFile(const wchar_t* path)
    {
        CComPtr<IStream> stream;
        KM_TRY(OpenFile(path, &stream));
        return Extract(stream, L"pMetaDataHandler->ExtractMetaDataFromStream(NULL, pFileStream, pMetaDataContainer)");
    }
    HRESULT ExtractFromStream(IStream* stream)
    {
        return Extract(stream, L"pMetaDataHandler->ExtractMetaDataFromStream(NULL, pStream, pMetaDataContainer)");
    }

    // Calls visit with the properties of each stream.
    template <class Visit> HRESULT ForEachStream(Visit&& visit) const
    {
        int count = 0;
        KM_TRY(Check(m_data->GetStreamCount(&count), L"pMetaDataContainer->GetStreamCount(&nStreamCount)"));
        for (int i = 0; i < count; ++i)
        {
            CComPtr<KaMetaData::IPropertyContainer> stream;
            KM_TRY(Check(m_data->GetStreamMetaData(i, &stream),
                         L"pMetaDataContainer->GetStreamMetaData(nStreamIndex, &pStreamPropertyContainer)"));
            visit(stream.p);
        }
        return S_OK;
    }

    // Changes only the general container in memory; the target changes when the caller writes
    // Data(). Needs a successful extraction first, since m_general is null until then.
    void SetValues(const MetadataList& list)
    {
        // The inner loop goes on after a match, so a system key with several rows in the table
        // sets each of their library keys. A key without a row is passed over.
        for (const auto& [key, value] : list)
            for (const MetadataKey& row : GetMetadataKeyTable())
            {
                if (key != row.systemKey)
                    continue;
                LONG number = 0;
                CComBSTR text;
                if (row.isNumber)
                {
                    CComUtils::VariantCopyTo(value, &number);
                    m_general->SetInt32(row.libraryKey, number);
                }
                else
                {
                    CComUtils::VariantCopyTo(value, &text);
                    m_general->SetString(row.libraryKey, text ? text.m_str : L"");
                }
            }
    }

private:
    HRESULT Check(HRESULT hr, const wchar_t* text) const { return KMRuntimeLogger::CheckCall(hr, text, m_caller); }

    // Goes from the factory to an accessor in a variant, from there to the stream creator, and
    // then to the stream. A creator that reports success but delivers no stream counts as
    // E_POINTER.
    HRESULT OpenFile(const wchar_t* path, IStream** stream) const
    {
        CComPtr<IKMDSUriAccessFactory> factory;
        CComVariant accessor;
        CComPtr<IKMDSCreateStream2> createStream;
        KM_TRY(Check(factory.CoCreateInstance(CLSID_KMDSUriAccessFactory),
                     L"pUriAccessFactory.CoCreateInstance(__uuidof(KMDSUriAccessFactory))"));
        KM_TRY(Check(factory->OpenUriAs(CComBSTR(path), CComBSTR(KMDS_ACCESSOR_CREATE_STREAM), &accessor),
                     L"pUriAccessFactory->OpenUriAs(CComBSTR(path), CComBSTR(KMDS_ACCESSOR_CREATESTREAM), "
                     L"&vCreateStream)"));
        KM_TRY(Check(CComUtils::CopyVariantToComPointer(&accessor, &createStream),
                     L"CComUtils::CopyVariantToComPointer(&vCreateStream, &pCreateStream)"));
        KM_TRY(Check(createStream->CreateStreamEx2(SC_UseDefault, stream),
                     L"pCreateStream->CreateStreamEx2( SC_UseDefault, &pFileStream)"));
        return *stream ? S_OK : E_POINTER;
    }

    HRESULT Extract(IStream* stream, const wchar_t* text)
    {
        // Checked here as well as in SwitchOn, because extraction may run without any option
        // having been set.
        if (!m_handler)
            return E_POINTER;
        m_data = KaMetaData::CMetaDataContainerImpl::Create();
        KM_TRY(Check(m_handler->ExtractMetaDataFromStream(nullptr, stream, m_data), text));
        // Taking the address of a CComPtr expects it to be empty, so one object is meant for one
        // extraction.
        return Check(m_data->GetGeneralMetaData(&m_general),
                     L"pMetaDataContainer->GetGeneralMetaData(&pPropertyContainer)");
    }

    // Passed to each Check, so a failure inside a helper is logged for the function that made the
    // object.
    Location m_caller;
    KaMetaData::IMetaDataHandler* m_handler = nullptr;
    KaMetaData::ReleaseMetaDataHandler2Function m_release = nullptr;
    CComPtr<KaMetaData::IMetaDataContainer> m_data;
    CComPtr<KaMetaData::IPropertyContainer> m_general;
};

constexpr wchar_t ThoroughExtraction[] = L"MDExtOpt.ThoroughExtraction";
constexpr wchar_t DisableID3v2Unsync[] = L"MDWrtOpt.DisableID3v2Unsync";

// Properties that are absent leave the list as it was. If several rows share a system key, the
// last one present wins.
void ReadGeneral(KaMetaData::IPropertyContainer* general, MetadataList& list)
{
    for (const MetadataKey& row : GetMetadataKeyTable())
        if (general->HasProperty(row.libraryKey))
            list[row.systemKey] = row.isNumber ? CComVariant(general->GetInt32(row.libraryKey))
                                               : CComVariant(GetString(general, row.libraryKey).c_str());
}

// Formats and languages are pushed even when empty, so the audio lists grow in step with each
// other. Streams of other types are not counted.
void CountStream(KaMetaData::IPropertyContainer* stream, StreamCountInfo& info)
{
    const std::wstring type = GetString(stream, StreamTypeKey);
    if (type == L"VIDEO")
    {
        ++info.videoStreamCount;
        info.videoFormats.push_back(GetString(stream, StreamFormatKey));
    }
    else if (type == L"AUDIO")
    {
        ++info.audioStreamCount;
        info.audioLanguages.push_back(GetString(stream, StreamLanguageKey));
        info.audioFormats.push_back(GetString(stream, StreamFormatKey));
    }
    else if (type == L"SUBPICTURE" || type == L"SUBTITLE")
    {
        ++info.subpictureStreamCount;
        info.subpictureLanguages.push_back(GetString(stream, StreamLanguageKey));
    }
}
} // namespace

HRESULT MetadataHelper::ExtractMetadataFromFile(const wchar_t* strUri, MetadataList& metaDataList,
                                                StreamCountInfo& streamCount, bool skipThoroughExtraction)
try
{
    if (!strUri)
        return E_POINTER;
    streamCount.videoStreamCount = streamCount.audioStreamCount = streamCount.subpictureStreamCount = 0;
    // An unavailable library shows at the first SwitchOn, or at extraction when the thorough
    // option is skipped.
    CMetaDataAccess access;
    if (!skipThoroughExtraction)
        KM_TRY(access.SwitchOn(ThoroughExtraction));
    KM_TRY(access.ExtractFromFile(strUri));
    ReadGeneral(access.General(), metaDataList);
    LONG duration = GetDuration(access.General());
    // The result is kept instead of returned at once, so that a duration already found still
    // reaches the list when a later stream fails. The general duration has precedence; otherwise
    // the first stream with a nonzero one supplies it: none in general, 0 for video and 61 for
    // audio give 61.
    const HRESULT hr = access.ForEachStream([&](KaMetaData::IPropertyContainer* stream) {
        if (!duration)
            duration = GetDuration(stream);
        CountStream(stream, streamCount);
    });
    if (duration)
        metaDataList[KMT_METADATA_DURATION] = CComVariant(static_cast<ULONG>(duration));
    return hr;
}
KM_END_METHOD

HRESULT MetadataHelper::ExtractAudioDurationFromFilePrecise(const wchar_t* path, LONG* pMilliseconds)
try
{
    if (!path || !pMilliseconds)
        return E_POINTER;
    *pMilliseconds = 0;
    CMetaDataAccess access;
    KM_TRY(access.SwitchOn(ThoroughExtraction));
    KM_TRY(access.ExtractFromFile(path));
    // Later audio streams are tried only while the result is 0. Milliseconds are cut, not rounded:
    // 1.2508 seconds give 1250.
    KM_TRY(access.ForEachStream([&](KaMetaData::IPropertyContainer* stream) {
        if (!*pMilliseconds && GetString(stream, StreamTypeKey) == L"AUDIO")
            *pMilliseconds = Truncate(stream->GetDouble(DurationPreciseKey) * 1000.0);
    }));
    return *pMilliseconds ? S_OK : E_FAIL;
}
KM_END_METHOD

HRESULT MetadataHelper::WriteMetadataToFile(const wchar_t* path, const MetadataList& metaDataList)
try
{
    if (!path)
        return E_POINTER;
    if (metaDataList.empty())
        return S_OK;
    CMetaDataAccess access;
    // Extracting the present tags first is what lets the others survive, as the whole container is
    // written back.
    KM_TRY(access.ExtractFromFile(path));
    access.SetValues(metaDataList);
    const HRESULT hr =
        SUCCEEDED(access.SwitchOn(DisableID3v2Unsync)) ? access->WriteToFile(path, access.Data()) : E_FAIL;
    // Any other result, even a success code other than S_OK, leads to a second attempt through a
    // read-write stream on the same file. So does a failure to set the option, in which case the
    // write by path is never tried. A damaged file is reported without that attempt.
    if (hr == S_OK || hr == KAMETADATA_E_FILE_DAMAGED)
        return hr;
    CComPtr<IStream> stream;
    KM_TRY(SHCreateStreamOnFileW(path, STGM_READWRITE, &stream));
    return stream ? access->WriteToStream(stream, access.Data()) : E_POINTER;
}
KM_END_METHOD

HRESULT MetadataHelper::WriteMetadataToStream(IStream* pStream, const MetadataList& metaDataList)
try
{
    if (!pStream)
        return E_POINTER;
    if (metaDataList.empty())
        return S_OK;
    CMetaDataAccess access;
    KM_TRY(access.ExtractFromStream(pStream));
    access.SetValues(metaDataList);
    // Unlike the file version, a failure to set the option ends the call here, before anything is
    // written.
    KM_TRY(access.SwitchOn(DisableID3v2Unsync));
    return access->WriteToStream(pStream, access.Data());
}
KM_END_METHOD
