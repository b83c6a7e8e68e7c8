// The Windows Media runtime: whether it is there, which pictures it encodes, and where its ASF writer writes.
#include "KMTTranscoder/Helper/EncoderCapabilities/KMTWindowsMedia.h"

#include "Interfaces/KMTProfileValues.h"
#include "Runtime/KMRuntimeLogger.h"

#include <atlbase.h>

namespace KMTWindowsMedia
{
namespace
{
struct RuntimeState
{
    bool isAvailable = false;
    bool hasVC1 = false;
};

// Hands out the subtype of every format of every video codec until the visitor has seen enough (true) or a call fails.
template <class Visitor> void VisitVideoFormats(IWMCodecInfo3* pWMCodecInfo, Visitor&& visit)
{
    DWORD codecs = 0;
    if (FAILED(pWMCodecInfo->GetCodecInfoCount(WMMEDIATYPE_Video, &codecs)))
        return;
    for (DWORD codec = 0; codec < codecs; ++codec)
    {
        DWORD formats = 0;
        if (FAILED(pWMCodecInfo->GetCodecFormatCount(WMMEDIATYPE_Video, codec, &formats)))
            return;
        for (DWORD format = 0; format < formats; ++format)
        {
            CComPtr<IWMStreamConfig> pWMStreamConfig;
            DWORD length = 0;
            StreamMediaType type;
            if (FAILED(pWMCodecInfo->GetCodecFormatDesc(WMMEDIATYPE_Video, codec, format, &pWMStreamConfig, nullptr,
                                                        &length)) ||
                FAILED(type.Read(pWMStreamConfig)) || visit(type->subtype))
                return;
        }
    }
}

bool HasVC1()
{
    CComPtr<IWMProfileManager> pWMProfileManager;
    if (FAILED(WMCreateProfileManager(&pWMProfileManager)))
        return false;
    bool isFound = false;
    if (const CComQIPtr<IWMCodecInfo3> pWMCodecInfo(pWMProfileManager); pWMCodecInfo)
        VisitVideoFormats(pWMCodecInfo, [&](REFGUID subtype) {
            return isFound = subtype == WMMEDIASUBTYPE_WVC1 || subtype == WMMEDIASUBTYPE_WMVA;
        });
    return isFound;
}

// Asked once: a runtime that is installed later isn't seen.
const RuntimeState& GetRuntimeState()
{
    static const RuntimeState state = [] {
        const HMODULE module = LoadLibraryW(L"wmvcore.dll");
        if (!module)
            return RuntimeState{};
        FreeLibrary(module);
        EnumerateAudioFormats();
        return RuntimeState{true, HasVC1()};
    }();
    return state;
}
} // namespace

bool IsWindowsMediaAvailable()
{
    return GetRuntimeState().isAvailable;
}
bool IsVC1AdvancedProfileAvailable()
{
    return GetRuntimeState().hasVC1;
}

HRESULT SetEnumeration(IWMCodecInfo3* pWMCodecInfo, REFGUID type, DWORD codec, const wchar_t* name,
                       WMT_ATTR_DATATYPE dataType, DWORD value)
{
    return pWMCodecInfo->SetCodecEnumerationSetting(type, codec, name, dataType, reinterpret_cast<const BYTE*>(&value),
                                                    sizeof value);
}

bool IsAsfWriter(IBaseFilter* pFilter)
{
    return CComQIPtr<IConfigAsfWriter>(pFilter).p != nullptr;
}

HRESULT GetWriterAdvanced(IBaseFilter* pWriter, IWMWriterAdvanced2** ppAdvanced)
{
    CComPtr<IServiceProvider> pServiceProvider;
    if (!pWriter)
        return E_POINTER;
    KM_TRY(pWriter->QueryInterface(&pServiceProvider));
    return pServiceProvider->QueryService(IWMWriterAdvanced2::iid, ppAdvanced);
}

HRESULT RemoveAllSinks(IBaseFilter* pWriter)
{
    CComPtr<IWMWriterAdvanced2> pAdvanced;
    DWORD count = 0;
    KM_TRY(GetWriterAdvanced(pWriter, &pAdvanced));
    KM_TRY(pAdvanced->GetSinkCount(&count));
    // Removing one moves the others up, so all are taken first.
    std::vector<CComPtr<IWMWriterSink>> sinks(count);
    for (DWORD i = 0; i < count; ++i)
        KM_TRY(pAdvanced->GetSink(i, &sinks[i]));
    for (const CComPtr<IWMWriterSink>& pSink : sinks)
        KM_TRY(pAdvanced->RemoveSink(pSink));
    return S_OK;
}

HRESULT SetFileSink(IBaseFilter* pWriter, const wchar_t* path)
{
    if (!pWriter)
        return E_POINTER;
    if (!path || !*path)
        return E_INVALIDARG;
    CComPtr<IWMWriterFileSink> pFileSink;
    CComPtr<IWMWriterAdvanced2> pAdvanced;
    KM_TRY(RemoveAllSinks(pWriter));
    KM_TRY(WMCreateWriterFileSink(&pFileSink));
    KM_TRY(pFileSink->Open(path));
    KM_TRY(GetWriterAdvanced(pWriter, &pAdvanced));
    return pAdvanced->AddSink(pFileSink);
}

HRESULT ConfigMultiplePass(IBaseFilter* pWriter, BOOL enable)
{
    const CComQIPtr<IConfigAsfWriter2> pConfig(pWriter);
    DWORD value = 0;
    if (!pConfig)
        return E_POINTER;
    KM_TRY(pConfig->SetParam(AM_CONFIGASFWRITER_PARAM_MULTIPASS, static_cast<DWORD>(enable), 0));
    return pConfig->GetParam(AM_CONFIGASFWRITER_PARAM_MULTIPASS, &value, nullptr);
}

HRESULT StreamMediaType::Read(IWMStreamConfig* pStreamConfig)
{
    const CComQIPtr<IWMMediaProps> pWMMediaProps(pStreamConfig);
    if (!pWMMediaProps)
        return E_NOINTERFACE;
    DWORD size = 0;
    KM_TRY(pWMMediaProps->GetMediaType(nullptr, &size));
    m_bytes.resize(std::max<size_t>(size, sizeof(WM_MEDIA_TYPE)));
    return pWMMediaProps->GetMediaType(reinterpret_cast<WM_MEDIA_TYPE*>(m_bytes.data()), &size);
}

void GetInstalledVideoCodecs(std::set<std::wstring>& names)
{
    CComPtr<IWMProfileManager> pWMProfileManager;
    CComPtr<IWMCodecInfo3> pWMCodecInfo;
    if (FAILED(KM_CALL(WMCreateProfileManager(&pWMProfileManager))) ||
        FAILED(KM_CALL(pWMProfileManager.QueryInterface(&pWMCodecInfo))))
        return;
    VisitVideoFormats(pWMCodecInfo, [&](REFGUID subtype) {
        if (subtype == WMMEDIASUBTYPE_WVC1)
            names.insert(KMTVideoEncoding::Wmv9AdvancedProfile);
        else if (subtype == WMMEDIASUBTYPE_WMV3)
            names.insert(KMTVideoEncoding::Wmv9MainProfile);
        return false;
    });
}
} // namespace KMTWindowsMedia
