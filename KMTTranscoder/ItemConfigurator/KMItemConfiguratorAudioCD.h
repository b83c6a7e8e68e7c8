// An audio CD as items: a root for the disc and a child for each audio track.
#pragma once

#include "KMTTranscoder/ItemConfigurator/KMItemConfiguratorBase.h"
#include "Runtime/KMRuntimeLogger.h"

#include <KavoDiscs.h>

#include <functional>

class CTranscoderProgress;

inline constexpr LONG BlocksPerSecond = 75; // of an audio CD

// The disc in a drive, or that of an image. A failure gives the root its code.
HRESULT OpenAudioCd(BSTR bstrPath, CTranscoderProgress& root, CComPtr<IKMCdRipDiscAccess>& pCdRipDiscAccess,
                    const KMRuntimeLogger::Location& caller = KMRuntimeLogger::Location::current());
// In their order, until one fails. Data tracks count in the index.
HRESULT ForEachAudioTrack(IKMCdRipDiscInfo* pDiscInfo,
                          const std::function<HRESULT(IKMCdRipTrackInfo*, LONG index)>& use);
// Where its tracks lie and what they are called: the same text means the same disc.
HRESULT DescribeAudioCd(IKMCdRipDiscInfo* pDiscInfo, std::wstring& description);
// The values of a disc or a track under the engine's keys, in place of the map's or merged into them.
HRESULT TakeCdMetaData(IKMCFPropertyView* pView, CMetaDataMap& map, bool replace = true);

class CKMItemConfiguratorAudioCDRoot : public CKMItemConfiguratorBase
{
public:
    // A disc gives its whole tree or none.
    static HRESULT Create(IKMCdRipDiscInfo* pDiscInfo, CKMItemConfiguratorAudioCDRoot** ppRoot);
    HRESULT Initialize(IKMCdRipDiscInfo* pDiscInfo);
};

class CKMItemConfiguratorAudioCD : public CKMItemConfiguratorBase
{
public:
    HRESULT Initialize(IKMCdRipTrackInfo* pTrackInfo, LONG trackIndex);

    LONG m_nTrackIndex = 0; // on the disc, where data tracks count too
};
