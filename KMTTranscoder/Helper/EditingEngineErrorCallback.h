// Brings the errors that the editing engine meets in a timeline to the client, and its answer back.
#pragma once

#include "KMTTranscoder/Options/OptionCallbackRegistry.h"
#include "Runtime/WatchedVariable.h"

#include <KavoDiscs.h>
#include <dshow.h>

#include <functional>
#include <mutex>

// Called on the editing engine's threads. The lock guards the way to the owner and is held while the owner is told.
class CEditingEngineErrorCallback : public CComObjectRootEx<CComMultiThreadModel>,
                                    public IKaEditingEngineErrorEventHandler
{
public:
    BEGIN_COM_MAP(CEditingEngineErrorCallback)
    COM_INTERFACE_ENTRY(IKaEditingEngineErrorEventHandler)
    END_COM_MAP()

    // Gives a new callback to the graph's timeline source; a graph without one is no failure, its callback just hears
    // nothing. stop is called when the client, or else the option, wants the run to end: once, and never after Detach.
    static HRESULT Install(IFilterGraph* pGraph, COptionCallbackRegistry* pCallbackRegistry,
                           IKMTranscoderOptionEEActionOnError* pEEActionOnError, std::function<void()> stop,
                           CEditingEngineErrorCallback** ppCallback);
    // The same for whoever passes the errors on itself.
    static HRESULT Create(COptionCallbackRegistry* pCallbackRegistry,
                          IKMTranscoderOptionEEActionOnError* pEEActionOnError, std::function<void()> stop,
                          CEditingEngineErrorCallback** ppCallback);
    // Before the owner goes away.
    void Detach();

    HRESULT OnEditingEngineErrorText(const WCHAR* text, LONG number, LONG errorCode, BSTR context) override;
    HRESULT OnEditingEngineErrorId(GUID id, LONG errorCode, BSTR context) override;

private:
    HRESULT OnEditingEngineError(LONG errorCode, const WCHAR* text, GUID id, LONG number, BSTR context);
    bool HasOwner();

    CComPtr<COptionCallbackRegistry> m_pCallbackRegistry;
    CComPtr<IKMTranscoderOptionEEActionOnError> m_pEEActionOnError;
    std::mutex m_lock;
    std::function<void()> m_stop;
    KMRuntimeLogger::CObjectLifetime m_lifetime{this, L"CEditingEngineErrorCallback"};
};
