// The one object through which every graph of the engine is built: it picks the factories that fit a source and a
// profile and binds the sink of a finished graph to its target.
#pragma once

#include "KMTTranscoder/GraphBuilders/GraphFactories.h"
#include "Runtime/WatchedVariable.h"

#include <map>
#include <memory>
#include <string>
#include <vector>

// Its lock is held around every call of a factory, so graphs of parallel jobs are built one after the other.
class CKMTTranscoderDirectShowGraphFactoryRegistry
{
public:
    // Every successful Get needs its Release; the last one deletes the registry.
    static HRESULT GetTranscoderDirectShowGraphFactoryRegistry(
        CKMTTranscoderDirectShowGraphFactoryRegistry** ppRegistry);
    static ULONG ReleaseTranscoderDirectShowGraphFactoryRegistry();

    HRESULT BuildSourceGraph(IKMTranscoderOptions* pOptions, IKMRTTObjectInfo* pObjectInfo,
                             CProfileWrapper& profileWrapper, IGraphBuilder* pGraph, PinList& videoPinList,
                             PinList& audioPinList, PinList& subpicturePinList);
    HRESULT AppendTransformGraph(IKMTranscoderOptions* pOptions, IKMRTTObjectInfo* pObjectInfo,
                                 CProfileWrapper& profileWrapper, IGraphBuilder* pGraph, PinList& videoPinList,
                                 PinList& audioPinList);
    HRESULT AppendEncoderGraph(IKMTranscoderOptions* pOptions, IKMRTTObjectInfo* pObjectInfo,
                               CProfileWrapper& profileWrapper, IGraphBuilder* pGraph, PinList& videoPinList,
                               PinList& audioPinList, PinList& subpicturePinList, IBaseFilter** ppFileSinkFilter);
    bool IsSourceSupported(IKMTranscoderOptions* pOptions, IKMRTTObjectInfo* pObjectInfo,
                           CProfileWrapper& profileWrapper);
    bool IsEncodingSupported(IKMTranscoderOptions* pOptions, IKMRTTObjectInfo* pObjectInfo,
                             CProfileWrapper& profileWrapper);
    // A copy of the profile with what the source and the encoder can't do changed.
    HRESULT CreateValidProfileFromProfile(IKMTranscoderOptions* pOptions, IKMRTTObjectInfo* pObjectInfo,
                                          IKMTranscoderProfile* pProfile, IKMTranscoderProfile** ppProfileNew);
    HRESULT SetOutputStream(IBaseFilter* pFileSinkFilter, IStream* pStream);
    HRESULT SetOutputUri(IBaseFilter* pFileSinkFilter, BSTR bstrUri);
    HRESULT GetSequentialReader(IBaseFilter* pFileSinkFilter, IKMPCSequentialReader** ppReader);

private:
    CKMTTranscoderDirectShowGraphFactoryRegistry();

    std::vector<std::unique_ptr<IKMTSourceGraphFactory>> m_sourceFactories;
    std::vector<std::unique_ptr<IKMTTransformGraphFactory>> m_transformFactories;
    GraphBuilders::EncoderGraphFactories m_encoderFactories;
    std::vector<std::unique_ptr<IKMTSequentialReaderProvider>> m_readerProviders;
    std::vector<std::unique_ptr<IKMTStreamTargetConfigurator>> m_streamTargets;
    std::vector<std::unique_ptr<IKMTUriTargetConfigurator>> m_uriTargets;
    CComCriticalSection m_lock;
    KMRuntimeLogger::CObjectLifetime m_lifetime{this, L"CKMTTranscoderDirectShowGraphFactoryRegistry"};
};

// Holds the registry for a scope.
class CGraphFactoryRegistryHolder
{
public:
    CGraphFactoryRegistryHolder()
    {
        m_hr = CKMTTranscoderDirectShowGraphFactoryRegistry::GetTranscoderDirectShowGraphFactoryRegistry(&m_pRegistry);
    }
    ~CGraphFactoryRegistryHolder()
    {
        if (m_pRegistry)
            CKMTTranscoderDirectShowGraphFactoryRegistry::ReleaseTranscoderDirectShowGraphFactoryRegistry();
    }
    CGraphFactoryRegistryHolder(const CGraphFactoryRegistryHolder&) = delete;
    CGraphFactoryRegistryHolder& operator=(const CGraphFactoryRegistryHolder&) = delete;
    HRESULT Result() const { return m_hr; }
    CKMTTranscoderDirectShowGraphFactoryRegistry* operator->() const { return m_pRegistry; }
    explicit operator bool() const { return m_pRegistry != nullptr; }

private:
    CKMTTranscoderDirectShowGraphFactoryRegistry* m_pRegistry = nullptr;
    HRESULT m_hr;
};
