// The streams of a Windows Media profile, from the installed codecs.
#pragma once

#include "KMTTranscoder/Helper/EncoderCapabilities/KMTWindowsMedia.h"
#include "KMTTranscoder/ProfileSchema/ProfileWrapper.h"
#include "Runtime/KMRuntimeLogger.h"

namespace KMTWindowsMedia
{
using GraphBuilders::WmEncodingBitrateMode;

// Each adds its stream to the profile as an encoder profile says: sound as number 1, pictures as number 2.
HRESULT ConfigVideo(CProfileWrapper& profileWrapper, IWMCodecInfo3* pWMCodecInfo, IWMProfile* pWMProfile);
HRESULT ConfigAudio(CProfileWrapper& profileWrapper, IWMCodecInfo3* pWMCodecInfo, IWMProfile* pWMProfile);

// The first format of an Encoding value; E_FAIL when there is none.
HRESULT FindVideoCodec(IWMCodecInfo3* pWMCodecInfo, BOOL bVBR, DWORD passes, const std::wstring& encoding, DWORD& codec,
                       DWORD& format, std::wstring& codecName);
HRESULT SetVBRProperties(IWMStreamConfig* pWMStreamConfig, WmEncodingBitrateMode mode, BOOL bVBR, double quality,
                         DWORD maxBitrate);

// ------------------------------------------------------------------------ what files and realtime streams have alike
bool IsVariable(WmEncodingBitrateMode mode);
// Shapes the formats that a codec lists. False: the codec doesn't have these settings.
bool SelectFormats(IWMCodecInfo3* pWMCodecInfo, REFGUID type, DWORD codec, BOOL bVBR, DWORD passes);
HRESULT ReadCodecName(IWMCodecInfo3* pWMCodecInfo, REFGUID type, DWORD codec, std::wstring& name);
HRESULT SetStreamProperty(IWMStreamConfig* pWMStreamConfig, const wchar_t* name, WMT_ATTR_DATATYPE type, DWORD value);

struct VideoStreamSettings
{
    WORD number;
    LONG bitrate, width, height;
    double frameRate; // 0 or less: 25
    double quality;
    WmEncodingBitrateMode mode;
};
// Fills in the stream of a codec's format. Failed calls are logged as the caller's.
HRESULT FillVideoStream(IWMStreamConfig* pWMStreamConfig, const VideoStreamSettings& settings,
                        const KMRuntimeLogger::Location& location = KMRuntimeLogger::Location::current());
HRESULT NameAudioStream(IWMStreamConfig* pWMStreamConfig,
                        const KMRuntimeLogger::Location& location = KMRuntimeLogger::Location::current());
} // namespace KMTWindowsMedia
