// An item of the list: a file, a track of an audio CD or a timeline, with a typed or a generic profile and no children.
#pragma once

#include "KMTTranscoder/ItemConfigurator/KMItemConfiguratorFile.h"
#include "KMTTranscoder/Options/MetaDataOptions.h"
#include "KMTTranscoder/Options/ProfileOptions.h"
#include "KMTTranscoder/ProfileSchema/ProfileWrapper.h"

#include <KavoDiscs.h>

class CKMTranscoderItem;

class CKMTranscoderItemConfigurator : public CKMItemConfiguratorSourceFile
{
public:
    static HRESULT CreateTranscoderItemConfigurator(BSTR wszSourceFileUri, CKMTranscoderItemConfigurator** ppObj);
    static HRESULT CreateTranscoderItemConfigurator(IKMCdRipDiscAccess* pDiscAccess, LONG trackIndex,
                                                    CKMTranscoderItemConfigurator** ppObj);
    static HRESULT CreateTranscoderItemConfigurator(IUnknown* pTimelineStream, BSTR bstrKaeEffectsBasePath,
                                                    LONG timelineIndex, CKMTranscoderItemConfigurator** ppObj);

    // How clients count it.
    enum class Kind
    {
        File,
        Timeline,
    };

    HRESULT FinalConstruct();
    HRESULT Initialize(BSTR wszSourceFileUri);
    HRESULT Initialize(IKMCdRipDiscAccess* pDiscAccess, LONG trackIndex);
    HRESULT Initialize(IUnknown* pTimelineStream, BSTR bstrKaeEffectsBasePath, LONG timelineIndex);

    HRESULT GetChild(BSTR, IKMTranscoderItemConfigurator**) override { return E_INVALIDARG; }

    // A track's place on its disc from 1, a timeline's number from 0, or what a file's tags say.
    LONG GetTrackNumber() const { return m_pSourceInfo->GetSource().trackNumber; }
    bool IsAudioCD() const { return m_kind == SourceKind::AudioCdTrack; }
    bool IsVideo() const { return m_bIsVideo; }
    // The engine reads the profile here: reading the generic profile option drops a typed profile.
    CProfileWrapper GetProfileWrapper() const
    {
        const ProfilePair profile = m_chosenProfile.Get();
        return {profile.typed, profile.generic};
    }

    // Of a file's sounds, in their order.
    const std::vector<std::wstring>& GetAudioLanguages() const { return m_audioLanguages; }

    // What depends on the kind of source.
    Kind GetKind() const;
    std::vector<std::wstring> GetSourceUris() const; // of its files; the list itself knows those of a disc
    std::wstring GetDefaultTargetName();
    HRESULT GiveSourceTo(CKMTranscoderItem* pTranscoderItem,
                         const KMRuntimeLogger::Location& caller = KMRuntimeLogger::Location::current());

    // For tracks.
    HRESULT GetTrackInfo(IKMCdRipTrackInfo** ppTrackInfo) const;
    HRESULT ReloadMetaDataFromDisc();
    HRESULT TakeMetaDataFromSource(IGracenoteDiscMetaData* pSource, bool replace);

private:
    enum class SourceKind
    {
        File,
        AudioCdTrack,
        Timeline,
    };

    HRESULT AddPictureOptions(bool hasAudio, const KMRuntimeLogger::Location& location =
                                                 KMRuntimeLogger::Location::current()); // logs as its caller
    HRESULT SetSupportedProfileTypes(bool hasVideo, bool hasAudio);
    // The end of every Initialize.
    HRESULT DescribeSource(SourceKind kind, IKMRTTObjectInfo* pObjectInfo, LONGLONG seconds, LONG videoStreams,
                           LONG audioStreams);

    SourceKind m_kind{};
    CComPtr<IKaTimeline> m_pTimeline;
    CComBSTR m_bstrKaeEffectsBasePath;
    CComPtr<IKMCdRipDiscAccess> m_pCdRipDiscAccess;
    CChosenProfile m_chosenProfile;
    CComPtr<COptionGenericProfileEx> m_pGenericProfile;
    CComPtr<COptionSetEncoderProfileEx> m_pEncoderProfile;
    CComPtr<COptionGetSourceInfo> m_pSourceInfo;
    std::vector<std::wstring> m_audioLanguages;
    bool m_bIsVideo = false;
};
