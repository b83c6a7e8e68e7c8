#include "KMTTranscoder/GraphBuilders/EncoderSetup/WriterCallbacks.h"

#include "Interfaces/KMTProfileValues.h"
#include "Helper/DirectShowHelper.h"
#include "KMTTranscoder/Helper/EncoderCapabilities/KMTWindowsMedia.h"
#include "Runtime/Foundation.h"
#include "Runtime/KMRuntimeLogger.h"

#include <comutils.h>

namespace KMTWindowsMedia
{
namespace
{
// 0: not interlaced.
BYTE GetContentType(const wchar_t* signalType)
{
    constexpr BYTE Interlaced = 0x80, TopFirst = 0x40, BottomFirst = 0x20;
    if (IsEqualString(signalType, KMTSignalType::TopFieldFirst))
        return Interlaced | TopFirst;
    return IsEqualString(signalType, KMTSignalType::BottomFieldFirst) ? Interlaced | BottomFirst : 0;
}

// Neither callback has a lock: their members are set before they are attached.
class CWMStatusCallback : public CComObjectRootEx<CComMultiThreadModel>, public IWMStatusCallback
{
public:
    BEGIN_COM_MAP(CWMStatusCallback)
    COM_INTERFACE_ENTRY(IWMStatusCallback)
    END_COM_MAP()

    HRESULT OnStatus(WMT_STATUS status, HRESULT hr, WMT_ATTR_DATATYPE, BYTE*, void*) override
    {
        if (status == WMT_ERROR && m_onError)
            m_onError(hr);
        return S_OK;
    }

    std::function<void(HRESULT)> m_onError;
};

class CWMBufferPassCallback : public CComObjectRootEx<CComMultiThreadModel>, public IAMWMBufferPassCallback
{
public:
    BEGIN_COM_MAP(CWMBufferPassCallback)
    COM_INTERFACE_ENTRY(IAMWMBufferPassCallback)
    END_COM_MAP()

    HRESULT Notify(INSSBuffer3* pSample, IPin*, REFERENCE_TIME*, REFERENCE_TIME*) override
    {
        if (BYTE contentType = GetContentType(m_bstrSignalType); contentType && pSample)
            pSample->SetProperty(WM_SampleExtensionGUID_ContentType, &contentType, sizeof contentType);
        return S_OK;
    }

    CComBSTR m_bstrSignalType;
};
} // namespace

bool IsInterlacedSignal(const wchar_t* signalType)
{
    return GetContentType(signalType) != 0;
}

HRESULT AdviseStatusCallback(IBaseFilter* pWriter, std::function<void(HRESULT)> onError, IWMStatusCallback** ppCallback)
{
    KM_OUT(ppCallback);
    if (!pWriter)
        return E_POINTER;
    CComPtr<CComObject<CWMStatusCallback>> pCallback;
    KM_TRY(CComUtils::CreateComObject(&pCallback));
    pCallback->m_onError = std::move(onError);
    KM_TRY(pCallback.QueryInterface(ppCallback));

    CComPtr<IWMWriterAdvanced2> pAdvanced;
    DWORD count = 0;
    KM_TRY(GetWriterAdvanced(pWriter, &pAdvanced));
    KM_TRY(pAdvanced->GetSinkCount(&count));
    for (DWORD i = 0; i < count; ++i)
    {
        CComPtr<IWMWriterSink> pSink;
        CComPtr<IWMRegisterCallback> pRegister;
        KM_TRY(pAdvanced->GetSink(i, &pSink));
        KM_TRY(pSink.QueryInterface(&pRegister));
        KM_TRY(pRegister->Advise(pCallback, nullptr));
    }
    return S_OK;
}

HRESULT SetBufferPassCallback(IBaseFilter* pWriter, BSTR signalType, IAMWMBufferPassCallback** ppCallback)
{
    KM_OUT(ppCallback);
    if (!pWriter)
        return E_POINTER;
    CComPtr<IPin> pPin;
    CComPtr<CComObject<CWMBufferPassCallback>> pCallback;
    CComPtr<IAMWMBufferPass> pBufferPass;
    KM_TRY(DirectShowHelper::FindFirstVideoPin(pWriter, PINDIR_INPUT, &pPin));
    KM_TRY(CComUtils::CreateComObject(&pCallback));
    pCallback->m_bstrSignalType = signalType;
    KM_TRY(pCallback.QueryInterface(ppCallback));
    KM_TRY(pPin.QueryInterface(&pBufferPass));
    return pBufferPass->SetNotify(pCallback);
}
} // namespace KMTWindowsMedia
