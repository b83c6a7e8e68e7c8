#include "Helper/SourceFilters.h"

#include "Helper/AsfStreamWrapper.h"
#include "Helper/DirectShowHelper.h"
#include "Runtime/Foundation.h"
#include "Runtime/KMFUri.h"
#include "Runtime/KMRuntimeLogger.h"
#include "Runtime/ObjectMediaType.h"
#include "Runtime/Streams.h"

#include <KavoFilters.h>

namespace DirectShowHelper
{
namespace
{
// clang-format off
constexpr FilterCandidate SourceCandidates[] = {
    {.m_clsid = CLSID_KavoFileSource, .m_strName = L"Kavo File Source (Async.)", .m_pfnNext = AddSplitter,
     .m_bNextRequired = true, .m_dPriority = 2.0, .m_bStreamCapable = true, .m_bLocalOnly = false},
    {.m_strKey = L"CONTAINER.KSLA", .m_clsid = CLSID_KavoSeamlessAudioSource,
     .m_strName = L"Kavo Seamless Audio Source", .m_dPriority = 1.0},
    {.m_strKey = L"audio/x-ksla", .m_clsid = CLSID_KavoSeamlessAudioSource,
     .m_strName = L"Kavo Seamless Audio Source", .m_dPriority = 1.0, .m_bContinueOnFailure = false},
    {.m_clsid = CLSID_KavoPhotoSource, .m_strName = L"Kavo Photo Source",
     .m_dPriority = 1.0, .m_bStreamCapable = true, .m_bLocalOnly = false},
    {.m_strKey = L"CONTAINER.TIVO", .m_clsid = CLSID_TiVoSource, .m_strName = L"TiVo Source",
     .m_pfnNext = AddSplitter, .m_bNextRequired = true, .m_dPriority = 1.0},
    {.m_strKey = L"video/x-tivo", .m_clsid = CLSID_TiVoSource, .m_strName = L"TiVo Source",
     .m_pfnNext = AddSplitter, .m_bNextRequired = true, .m_dPriority = 1.0, .m_bContinueOnFailure = false},
    {.m_strKey = L"CONTAINER.DVR_MS", .m_clsid = CLSID_StreamBufferSource, .m_strName = L"Stream Buffer Source Filter",
     .m_dPriority = 2.0, .m_bContinueOnFailure = false},
    {.m_strKey = L"video/x-ms-dvr", .m_clsid = CLSID_StreamBufferSource, .m_strName = L"Stream Buffer Source Filter",
     .m_dPriority = 2.0, .m_bContinueOnFailure = false},
    {.m_clsid = CLSID_WMAsfReader, .m_strName = L"WM ASF Reader", .m_dPriority = 1.0, .m_bLocalOnly = false},
    {.m_strKey = L"CONTAINER.LPCM", .m_strName = L"Kavo Multiple Audio Source",
     .m_pfnCreate = AddMultipleAudioSource, .m_dPriority = 1.0, .m_bStreamCapable = true, .m_bLocalOnly = false},
    {.m_strKey = L"audio/l16", .m_strName = L"Kavo Multiple Audio Source",
     .m_pfnCreate = AddMultipleAudioSource, .m_dPriority = 1.0, .m_bStreamCapable = true, .m_bLocalOnly = false},
    {.m_strKey = L"CONTAINER.CDDA", .m_clsid = CLSID_KavoAudioCDFilter, .m_strName = L"Kavo Audio CD Filter",
     .m_dPriority = 1.0},
    {.m_strKey = L"audio/cdda", .m_clsid = CLSID_KavoAudioCDFilter, .m_strName = L"Kavo Audio CD Filter",
     .m_dPriority = 1.0, .m_bContinueOnFailure = false},
};
constexpr FilterCandidate SourceCandidatesOfWindows7[] = {
    {.m_strKey = L"CONTAINER.WTV", .m_clsid = CLSID_StreamBufferSource, .m_strName = L"Stream Buffer Source Filter",
     .m_dPriority = 2.0, .m_bContinueOnFailure = false},
    {.m_strKey = L"video/wtv", .m_clsid = CLSID_StreamBufferSource, .m_strName = L"Stream Buffer Source Filter",
     .m_dPriority = 2.0, .m_bContinueOnFailure = false},
};
constexpr FilterCandidate SplitterCandidates[] = {
    {.m_clsid = CLSID_KavoMPEG2Splitter, .m_strName = L"Kavo MPEG2 Splitter", .m_dPriority = 1.0},
    {.m_clsid = CLSID_KavoOggSplitter, .m_strName = L"Kavo Ogg Splitter", .m_dPriority = 1.0},
    {.m_clsid = CLSID_KavoFLVSplitter, .m_strName = L"Kavo FLV Splitter"},
    {.m_clsid = CLSID_KavoMKVSplitter, .m_strName = L"Kavo MKV Splitter"},
    {.m_clsid = CLSID_KavoSMVSplitter, .m_strName = L"Kavo SMV Splitter"},
    {.m_clsid = CLSID_MPEG1Splitter, .m_strName = L"MPEG Splitter"},
    {.m_clsid = CLSID_MPEG2Demultiplexer, .m_strName = L"MPEG2 Demultiplexer"},
    {.m_clsid = CLSID_AviSplitter, .m_strName = L"AVI Splitter", .m_pfnNext = AddDVSplitter},
    {.m_clsid = CLSID_KavoMP4Splitter, .m_strName = L"Kavo MP4 Splitter",
     .m_pfnPostAdd = ConfigureKavoMP4Splitter, .m_pfnNext = AddDVSplitter, .m_dPriority = 1.0},
    {.m_clsid = CLSID_WaveParser, .m_strName = L"Wave Parser"},
    {.m_clsid = CLSID_MidiParser, .m_strName = L"Midi Parser"},
    {.m_clsid = CLSID_KavoESParser, .m_strName = L"Kavo ES Parser"},
    {.m_strKey = L"CONTAINER.DV", .m_clsid = CLSID_KavoESParser, .m_strName = L"Kavo ES Parser",
     .m_pfnNext = AddDVSplitter, .m_dPriority = 1.0},
    {.m_strKey = L"video/x-dv", .m_clsid = CLSID_KavoESParser, .m_strName = L"Kavo ES Parser",
     .m_pfnNext = AddDVSplitter, .m_dPriority = 1.0},
    {.m_strKey = L"CONTAINER.AIFF", .m_clsid = CLSID_KavoESParser, .m_strName = L"Kavo ES Parser",
     .m_dPriority = 1.0, .m_bContinueOnFailure = false},
    {.m_strKey = L"audio/aiff", .m_clsid = CLSID_KavoESParser, .m_strName = L"Kavo ES Parser",
     .m_dPriority = 1.0, .m_bContinueOnFailure = false},
};
// clang-format on

// What both searches share: the candidates are tried in order until one works; one that doesn't leaves the graph again.
// Log lines name the function that makes the search.
class CFilterSearch
{
public:
    // On success the filter to go on from.
    HRESULT Run(std::vector<FilterCandidate> candidates, IBaseFilter** ppFilter)
    {
        OrderFilterCandidates(candidates, m_mediaType.c_str());
        for (const FilterCandidate& candidate : candidates)
        {
            if (!IsApplicable(candidate) || !IsCandidateFor(candidate, m_mediaType.c_str()))
                continue;
            if (SUCCEEDED(Try(candidate, ppFilter)))
                return S_OK;
            if (!candidate.m_bContinueOnFailure)
                break;
        }
        return E_FAIL;
    }

protected:
    CFilterSearch(const wchar_t* kind, IGraphBuilder* pGraph, const std::wstring& mediaType,
                  IFilterConfigurationCallback* pCallback, const KMRuntimeLogger::Location& location)
        : m_pGraph(pGraph), m_mediaType(mediaType), m_location(location), m_kind(kind), m_pCallback(pCallback)
    {
    }
    ~CFilterSearch() = default;
    virtual bool IsApplicable(const FilterCandidate&) const { return true; }
    virtual HRESULT AddByClsid(const FilterCandidate& candidate, IBaseFilter** ppFilter) = 0;
    virtual HRESULT Open(const FilterCandidate& candidate, IBaseFilter* pFilter) = 0;

    template <class... Arguments> void LogInfo(const wchar_t* format, const Arguments&... arguments) const
    {
        if (KMRuntimeLogger::IsLoggerAvailable())
            KMRuntimeLogger::LogSite(KMRuntimeLogger::Severity::Info, m_location,
                                     [&] { return KMRuntimeLogger::FormatString(format, arguments...); });
    }

    IGraphBuilder* const m_pGraph;
    const std::wstring m_mediaType;
    const KMRuntimeLogger::Location m_location;

private:
    HRESULT Try(const FilterCandidate& candidate, IBaseFilter** ppFilter)
    {
        LogInfo(L"Trying %s filter: %s", m_kind, candidate.m_strName);
        CComPtr<IBaseFilter> pFilter, pNext;
        HRESULT hr = candidate.m_clsid == GUID_NULL ? candidate.m_pfnCreate(m_pGraph, &pFilter)
                                                    : AddByClsid(candidate, &pFilter);
        if (SUCCEEDED(hr))
            hr = SetUp(candidate, pFilter, &pNext);
        if (FAILED(hr))
        {
            if (pFilter)
                m_pGraph->RemoveFilter(pFilter);
            LogInfo(L"Failed to use filter: %s", candidate.m_strName);
            return hr;
        }
        *ppFilter = pNext ? pNext.Detach() : pFilter.Detach();
        LogInfo(L"Using filter: %s", candidate.m_strName);
        return S_OK;
    }
    HRESULT SetUp(const FilterCandidate& candidate, IBaseFilter* pFilter, IBaseFilter** ppNext)
    {
        if (candidate.m_pfnPostAdd)
            KM_TRY(candidate.m_pfnPostAdd(pFilter, m_mediaType.c_str()));
        if (m_pCallback)
            m_pCallback->ConfigureFilter(candidate.m_clsid, pFilter);
        KM_TRY(Open(candidate, pFilter));
        if (m_pCallback)
            m_pCallback->PostConfigureFilter(candidate.m_clsid, pFilter);
        if (!candidate.m_pfnNext)
            return S_OK;
        const HRESULT hr = candidate.m_pfnNext(m_pGraph, pFilter, m_mediaType.c_str(), m_pCallback, ppNext);
        return candidate.m_bNextRequired ? hr : S_OK;
    }

    const wchar_t* const m_kind;
    IFilterConfigurationCallback* const m_pCallback;
};

// ---------------------------------------------------------------------------------------------------------- source
// The root of a path that names another machine or a drive; native paths have none.
std::wstring GetRootName(const std::wstring& path)
{
    if (!PathIsUNCW(path.c_str()))
        return SplitPath(path).drive;
    return path.substr(0, path.find_first_of(L"\\/", 2));
}

class CSourceSearch : public CFilterSearch
{
public:
    CSourceSearch(IGraphBuilder* pGraph, IStream* pStream, const std::wstring& path, const std::wstring& mediaType,
                  IFilterConfigurationCallback* pCallback,
                  const KMRuntimeLogger::Location& location = KMRuntimeLogger::Location::current())
        : CFilterSearch(L"source", pGraph, mediaType, pCallback, location), m_pStream(pStream), m_path(path)
    {
        CObjectMediaType object;
        m_isImage = object.Deserialize(mediaType.c_str()) && object.IsImage();
        if (path.empty())
            return;
        if (const auto pUri = CKMFUri::Create(path.c_str()))
        {
            m_isLocal = pUri->m_bLocalFile;
            m_path = m_isLocal ? pUri->m_strLocalPath : pUri->m_strUri;
        }
        LogInfo(L"Path to File: %s", m_path);
    }

protected:
    bool IsApplicable(const FilterCandidate& candidate) const override
    {
        if (candidate.m_clsid == CLSID_KavoPhotoSource && !m_isImage)
            return false;
        return m_path.empty() ? m_pStream && candidate.m_bStreamCapable : m_isLocal || !candidate.m_bLocalOnly;
    }
    HRESULT AddByClsid(const FilterCandidate& candidate, IBaseFilter** ppFilter) override
    {
        KM_PROFILE_SCOPE(L"Adding Source Filter");
        return AddFilterByCLSID(m_pGraph, candidate.m_clsid, candidate.m_strName, ppFilter);
    }
    HRESULT Open(const FilterCandidate& candidate, IBaseFilter* pFilter) override
    {
        AM_MEDIA_TYPE* pMediaType = nullptr;
        GetAMMediaTypeFromMediaType(m_mediaType.c_str(), &pMediaType);
        const HRESULT hr =
            m_pStream && candidate.m_bStreamCapable ? OpenStream(pFilter, pMediaType) : OpenPath(pFilter, pMediaType);
        DeleteMediaType(pMediaType);
        return hr;
    }

private:
    HRESULT OpenStream(IBaseFilter* pFilter, const AM_MEDIA_TYPE* pMediaType)
    {
        KM_PROFILE_SCOPE(L"Opening Source Stream");
        CComPtr<IKavoIStreamFileSource> pKavoIStreamFileSource;
        KM_TRY(Check(pFilter->QueryInterface(&pKavoIStreamFileSource),
                     L"pSplitter.QueryInterface(&pKavoIStreamFileSource)"));
        m_pStream->Seek({0}, STREAM_SEEK_SET, nullptr);
        if (!m_path.empty())
        {
            const UINT drive = GetDriveTypeW(GetRootName(m_path).c_str());
            if (drive == DRIVE_REMOTE || drive == DRIVE_NO_ROOT_DIR)
            {
                CComPtr<IKavoIStreamFileSourceFlag> pKavoIStreamFileSourceFlag;
                KM_TRY(Check(pFilter->QueryInterface(&pKavoIStreamFileSourceFlag),
                             L"pSplitter.QueryInterface(&pKavoIStreamFileSourceFlag)"));
                pKavoIStreamFileSourceFlag->SetFlag(1, 0);
            }
        }
        return Check(pKavoIStreamFileSource->OpenStream(m_pStream, pMediaType),
                     L"pKavoIStreamFileSource->OpenStream(pStream,pMediaType)");
    }
    HRESULT OpenPath(IBaseFilter* pFilter, const AM_MEDIA_TYPE* pMediaType)
    {
        if (m_path.empty())
            return E_FAIL;
        KM_PROFILE_SCOPE(L"Opening Source URI");
        CComPtr<IFileSourceFilter> pFileSourceFilter;
        KM_TRY(Check(pFilter->QueryInterface(&pFileSourceFilter), L"pSplitter.QueryInterface(&pFileSourceFilter)"));
        return Check(pFileSourceFilter->Load(m_path.c_str(), pMediaType),
                     L"pFileSourceFilter->Load(sPath.c_str(),pMediaType)");
    }
    HRESULT Check(HRESULT hr, const wchar_t* text) const { return KMRuntimeLogger::CheckCall(hr, text, m_location); }

    IStream* const m_pStream;
    std::wstring m_path; // as the filters load it
    bool m_isLocal = false;
    bool m_isImage = false;
};

bool IsWindowsMedia(const std::wstring& mediaType)
{
    CObjectMediaType object;
    if (object.Deserialize(mediaType.c_str()))
        return object.IsContainerASF();
    for (const wchar_t* type : {L"video/x-ms-asf", L"video/x-ms-wmv", L"audio/x-ms-wma"})
    {
        if (_wcsicmp(type, mediaType.c_str()) == 0)
            return true;
    }
    return false;
}

// The ASF reader opens no streams: it gets an address for one. A local file that it can read as it is keeps its path;
// without an address the path is empty afterwards. The provider lives until the reader has opened the address.
HRESULT PrepareWindowsMedia(IStream* pCallersStream, std::wstring& path, CComPtr<IKMStreamAddressProvider>& pProvider)
{
    CComPtr<IStream> pStream(pCallersStream), pWrapper;
    if (!pStream)
        KM_TRY(CreateStreamForUri(path.c_str(), KMStreamOpenSource, &pStream));
    HRESULT hr = S_OK;
    ULONGLONG sendTime = 0;
    if (SUCCEEDED(CAsfStreamWrapper::FindFirstSendTime(pStream, &sendTime)))
        hr = CAsfStreamWrapper::Create(pStream, &sendTime, &pWrapper);

    const auto pUri = CKMFUri::Create(path.c_str());
    if (!pWrapper && pUri && pUri->m_bLocalFile && !pUri->m_strLocalPath.empty())
    {
        path = pUri->m_strLocalPath;
        return S_OK;
    }
    CComBSTR address;
    if (SUCCEEDED(hr) && SUCCEEDED(pProvider.CoCreateInstance(CLSID_KMStreamAddressProvider)))
    {
        if (pWrapper || pCallersStream)
            pProvider->GetAddressForStream(pWrapper ? pWrapper.p : pCallersStream, &address);
        else
            pProvider->GetAddressForPath(CComBSTR(path), &address);
    }
    path = address.Text();
    return S_OK;
}

// -------------------------------------------------------------------------------------------------------- splitter
class CSplitterSearch : public CFilterSearch
{
public:
    CSplitterSearch(IGraphBuilder* pGraph, IBaseFilter* pUpstream, const std::wstring& mediaType,
                    IFilterConfigurationCallback* pCallback,
                    const KMRuntimeLogger::Location& location = KMRuntimeLogger::Location::current())
        : CFilterSearch(L"splitter", pGraph, mediaType, pCallback, location)
    {
        FindFirstUnconnectedPinByMajorType(pUpstream, PINDIR_OUTPUT, MEDIATYPE_NULL, &m_pOutput);
    }

protected:
    HRESULT AddByClsid(const FilterCandidate& candidate, IBaseFilter** ppFilter) override
    {
        KM_PROFILE_SCOPE(L"Adding Splitter Filter");
        return AddFilterByCLSID(m_pGraph, candidate.m_clsid, candidate.m_strName, ppFilter);
    }
    HRESULT Open(const FilterCandidate&, IBaseFilter* pFilter) override
    {
        KM_PROFILE_SCOPE(L"Connecting Splitter Filter's input pin");
        return ConnectPinToFirstUnconnectedPinByMajorTypeDirect(m_pGraph, m_pOutput, pFilter, MEDIATYPE_NULL);
    }

private:
    CComPtr<IPin> m_pOutput; // of the filter in front; null when it has none free
};
} // namespace

HRESULT AddSourceFilterToGraph(IGraphBuilder* pGraph, IStream* pStream, LPCWSTR path, LPCWSTR mediaType,
                               IFilterConfigurationCallback* pCallback, IBaseFilter** ppFilter)
{
    KM_OUT(ppFilter);
    if (!pGraph || (!pStream && !path))
        return E_POINTER;
    const std::wstring type = NormalizeMediaTypeText(mediaType);
    std::wstring openedPath = path ? path : L"";
    CComPtr<IKMStreamAddressProvider> pProvider;
    if (IsWindowsMedia(type))
        KM_TRY(PrepareWindowsMedia(pStream, openedPath, pProvider));

    std::vector<FilterCandidate> candidates(std::begin(SourceCandidates), std::end(SourceCandidates));
    if (IsWindows7OrLater())
        candidates.insert(candidates.end(), std::begin(SourceCandidatesOfWindows7),
                          std::end(SourceCandidatesOfWindows7));
    return CSourceSearch(pGraph, pStream, openedPath, type, pCallback).Run(std::move(candidates), ppFilter);
}

HRESULT AddMultipleAudioSource(IGraphBuilder* pGraph, IBaseFilter** ppFilter)
{
    KM_OUT(ppFilter);
    if (!pGraph)
        return E_POINTER;
    CComPtr<IKMPCCustomFilterFactory> pFactory;
    CComPtr<IUnknown> pSource;
    CComPtr<IBaseFilter> pFilter;
    KM_TRY(pFactory.CoCreateInstance(CLSID_KMPCCustomFilterFactory));
    KM_TRY(pFactory->CreateMultipleAudioSource(&pSource));
    KM_TRY(pSource.QueryInterface(&pFilter));
    KM_TRY(pGraph->AddFilter(pFilter, L"Kavo Multiple Audio Source"));
    *ppFilter = pFilter.Detach();
    return S_OK;
}

HRESULT AddSplitter(IGraphBuilder* pGraph, IBaseFilter* pUpstream, LPCWSTR mediaType,
                    IFilterConfigurationCallback* pCallback, IBaseFilter** ppSplitter)
{
    if (!pGraph || !pUpstream || !ppSplitter)
        return E_POINTER;
    return CSplitterSearch(pGraph, pUpstream, NormalizeMediaTypeText(mediaType), pCallback)
        .Run({std::begin(SplitterCandidates), std::end(SplitterCandidates)}, ppSplitter);
}

HRESULT AddDVSplitter(IGraphBuilder* pGraph, IBaseFilter* pUpstream, LPCWSTR, IFilterConfigurationCallback* pCallback,
                      IBaseFilter** ppSplitter)
{
    if (!pGraph || !pUpstream || !ppSplitter)
        return E_POINTER;
    CComPtr<IPin> pOutput;
    KM_TRY(FindFirstUnconnectedPinByMajorType(pUpstream, PINDIR_OUTPUT, MEDIATYPE_Interleaved, &pOutput));
    CComPtr<IBaseFilter> pSplitter;
    KM_TRY(AddFilterByCLSID(pGraph, CLSID_KavoDVSplitter, L"Kavo DV Splitter", &pSplitter));
    if (pCallback)
        pCallback->ConfigureFilter(CLSID_KavoDVSplitter, pSplitter);
    const HRESULT hr = ConnectPinToFirstUnconnectedPinByMajorTypeDirect(pGraph, pOutput, pSplitter, MEDIATYPE_NULL);
    if (FAILED(hr))
    {
        pGraph->RemoveFilter(pSplitter);
        return hr;
    }
    if (pCallback)
        pCallback->PostConfigureFilter(CLSID_KavoDVSplitter, pSplitter);
    *ppSplitter = pSplitter.Detach();
    return S_OK;
}

HRESULT ConfigureKavoMP4Splitter(IBaseFilter* pFilter, LPCWSTR)
{
    if (!pFilter)
        return E_POINTER;
    CComPtr<IKavoFilterSettings> pSettings;
    KM_TRY(pFilter->QueryInterface(&pSettings));
    return pSettings->SetSetting(2, 1);
}
} // namespace DirectShowHelper
