// The stages of a graph: a source factory builds its beginning, every transform factory extends it, one encoder
// factory, chosen by the profile type, ends it with the sink filter. Small objects then bind the sink to its target.
//
// The registry owns all of them and calls them under its lock. The pin lists pass from stage to stage: the source's
// output pins, then the pins behind the filters of each transform.
#pragma once

#include "Helper/DirectShowHelper.h"
#include "Interfaces/KMTItems.h"
#include "Interfaces/KMTOptions.h"
#include "KMTTranscoder/ProfileSchema/ProfileWrapper.h"

#include <map>
#include <memory>
#include <string>

using DirectShowHelper::PinList;
struct IKMPCSequentialReader;

// What a stage builds its part for. Failed calls are logged with these names.
struct GraphTask
{
    IKMTranscoderOptions* pOptions;
    IKMRTTObjectInfo* pObjectInfo;
    const wchar_t* wszProfileType;
    CProfileWrapper& profileWrapper;
    IGraphBuilder* pGraph = nullptr; // null when a factory is only asked whether it can
};
// The caller's lists.
struct GraphPins
{
    PinList &video, &audio, &subpicture;
};

class IKMTEncoderGraphFactory
{
public:
    virtual ~IKMTEncoderGraphFactory() = default;
    virtual bool CanCreateEncoderGraph(const GraphTask& task) = 0;
    virtual HRESULT CreateEncoderGraph(const GraphTask& task, const GraphPins& pins, IBaseFilter** ppSinkFilter) = 0;
    virtual bool CanValidateProfile(IKMTranscoderOptions* pOptions, IKMRTTObjectInfo* pObjectInfo,
                                    const wchar_t* wszProfileType, IKMTranscoderProfile* pProfile) = 0;
    virtual HRESULT ValidateProfile(IKMTranscoderOptions* pOptions, IKMRTTObjectInfo* pObjectInfo,
                                    const wchar_t* wszProfileType, IKMTranscoderProfile* pProfile) = 0;
};

// The same for realtime sessions: one object for each realtime profile name. These fit the profile itself to the
// session.
class IKMTEncoderGraphFactoryRealtime
{
public:
    virtual ~IKMTEncoderGraphFactoryRealtime() = default;
    virtual bool CanCreateEncoderGraph(IKMTranscoderOptions* pOptions, IKMRTTObjectInfo* pObjectInfo,
                                       IKMTranscoderProfile* pProfile) = 0;
    virtual HRESULT CreateEncoderGraph(const GraphTask& task, const GraphPins& pins, IBaseFilter** ppSinkFilter) = 0;
    virtual bool CanValidateProfile(IKMTranscoderOptions* pOptions, IKMRTTObjectInfo* pObjectInfo,
                                    IKMTranscoderProfile* pProfile) = 0;
    virtual HRESULT ValidateProfile(IKMTranscoderOptions* pOptions, IKMRTTObjectInfo* pObjectInfo,
                                    IKMTranscoderProfile* pProfile) = 0;
};

class IKMTSourceGraphFactory
{
public:
    virtual ~IKMTSourceGraphFactory() = default;
    virtual bool IsSourceSupported(const GraphTask& task) = 0;
    virtual HRESULT CreateSourceGraph(const GraphTask& task, const GraphPins& pins) = 0;
    virtual bool CanValidateProfile(IKMTranscoderOptions* pOptions, IKMRTTObjectInfo* pObjectInfo,
                                    const wchar_t* wszProfileType, IKMTranscoderProfile* pProfile) = 0;
    virtual HRESULT ValidateProfile(IKMTranscoderOptions* pOptions, IKMRTTObjectInfo* pObjectInfo,
                                    const wchar_t* wszProfileType, IKMTranscoderProfile* pProfile) = 0;
};

class IKMTTransformGraphFactory
{
public:
    virtual ~IKMTTransformGraphFactory() = default;
    virtual HRESULT CreateTransformGraph(const GraphTask& task, const GraphPins& pins) = 0;
    virtual bool CanValidateProfile(IKMTranscoderOptions*, IKMRTTObjectInfo* pObjectInfo,
                                    IKMTranscoderProfile* pProfile)
    {
        return pObjectInfo && pProfile;
    }
    virtual HRESULT ValidateProfile(IKMTranscoderOptions*, IKMRTTObjectInfo*, IKMTranscoderProfile*) { return S_OK; }
};

class IKMTStreamTargetConfigurator
{
public:
    virtual ~IKMTStreamTargetConfigurator() = default;
    virtual bool CanConfigureStreamTarget(IBaseFilter* pSinkFilter) = 0;
    virtual HRESULT ConfigureStreamTarget(IBaseFilter* pSinkFilter, IStream* pStream) = 0;
};

class IKMTUriTargetConfigurator
{
public:
    virtual ~IKMTUriTargetConfigurator() = default;
    virtual bool CanConfigureUriTarget(IBaseFilter* pSinkFilter, BSTR bstrUri) = 0;
    virtual HRESULT ConfigureUriTarget(IBaseFilter* pSinkFilter, BSTR bstrUri) = 0;
};

class IKMTSequentialReaderProvider
{
public:
    virtual ~IKMTSequentialReaderProvider() = default;
    virtual bool CanProvideSequentialReader(IBaseFilter* pSinkFilter) = 0;
    virtual HRESULT ProvideSequentialReader(IBaseFilter* pSinkFilter, IKMPCSequentialReader** ppReader) = 0;
};

// What the encoder factories of one profile type have in common: how they are chosen and how they check a profile.
class CKMTEncoderGraphFactoryBase : public IKMTEncoderGraphFactory
{
public:
    CKMTEncoderGraphFactoryBase(const wchar_t* wszKey, ProfileHelperKind kind) : m_wszKey(wszKey), m_kind(kind) {}
    bool CanCreateEncoderGraph(const GraphTask& task) override;
    bool CanValidateProfile(IKMTranscoderOptions* pOptions, IKMRTTObjectInfo* pObjectInfo,
                            const wchar_t* wszProfileType, IKMTranscoderProfile* pProfile) override;
    HRESULT ValidateProfile(IKMTranscoderOptions* pOptions, IKMRTTObjectInfo* pObjectInfo,
                            const wchar_t* wszProfileType, IKMTranscoderProfile* pProfile) override;

protected:
    bool IsMyType(const wchar_t* wszProfileType) const;
    // The shared check of the profile's settings, once the arguments are in order.
    virtual HRESULT ValidateSettings(IKMTranscoderOptions* pOptions, IKMRTTObjectInfo* pObjectInfo,
                                     IKMTranscoderProfile* pProfile);

    const wchar_t* m_wszKey;
    ProfileHelperKind m_kind;
};

namespace GraphBuilders
{
// The job goes on with a copy of a typed profile, which the factory has validated; the client's stays as it is.
HRESULT TakeValidCopy(IKMTEncoderGraphFactory& factory, const GraphTask& task);

// The makers that the registry calls, in its order; each hands out a new object.
std::unique_ptr<IKMTSourceGraphFactory> CreateSourceGraphFactoryDefault();
std::unique_ptr<IKMTSourceGraphFactory> CreateSourceGraphFactoryRealtimeSource();
std::unique_ptr<IKMTSourceGraphFactory> CreateSourceGraphFactoryTimeline();
std::unique_ptr<IKMTTransformGraphFactory> CreateTransformGraphFactoryDecode();
std::unique_ptr<IKMTTransformGraphFactory> CreateTransformGraphFactoryVideo();
std::unique_ptr<IKMTTransformGraphFactory> CreateTransformGraphFactorySoundProc();
std::unique_ptr<IKMTEncoderGraphFactory> CreateEncoderGraphFactoryRealtime();
std::unique_ptr<IKMTEncoderGraphFactory> CreateEncoderGraphFactoryKavoDigital();
std::unique_ptr<IKMTEncoderGraphFactory> CreateEncoderGraphFactoryFLV();
std::unique_ptr<IKMTEncoderGraphFactory> CreateEncoderGraphFactoryMpegNew();
std::unique_ptr<IKMTEncoderGraphFactory> CreateEncoderGraphFactoryWindowsMedia();
using EncoderGraphFactories = std::map<std::wstring, std::unique_ptr<IKMTEncoderGraphFactory>>; // by profile type
EncoderGraphFactories CreateEncoderGraphFactoriesAudio();                                       // all formats of sound
std::unique_ptr<IKMTStreamTargetConfigurator> CreateStreamTargetConfiguratorCustomFileWriter();
std::unique_ptr<IKMTUriTargetConfigurator> CreateUriTargetConfiguratorWMAsfWriter();
std::unique_ptr<IKMTUriTargetConfigurator> CreateUriTargetConfiguratorIFileSinkFilter();
std::unique_ptr<IKMTSequentialReaderProvider> CreateSequentialReaderProviderCustomFileWriter();
std::unique_ptr<IKMTSequentialReaderProvider> CreateSequentialReaderProviderWmAsfWriter();
} // namespace GraphBuilders
