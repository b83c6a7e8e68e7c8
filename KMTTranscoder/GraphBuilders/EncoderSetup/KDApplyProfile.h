// Writes what a job asks for into the encoder profile that it will run with.
#pragma once

#include "KMTTranscoder/ProfileSchema/ProfileWrapper.h"

#include <KavoEncoder.h>

namespace KDHelper
{
// pKDProfile is the job's own copy of an encoder profile; pOptions may be null. After a failure the rest is still
// written with the values at hand, and the first failure is returned.
HRESULT ApplyProfile(const CProfileWrapper& profileWrapper, IKMTranscoderOptions* pOptions, IUnknown* pKDProfile,
                     int videoStreamCount, int audioStreamCount);

// Its steps for one video stream. isInterlacing: 1 when the stream will be encoded interlaced.
HRESULT ApplyVideoSize(const CProfileWrapper& profileWrapper, IUnknown* pKDProfile, const CComBSTR& codec,
                       int streamIndex);
HRESULT ApplyAisr(const CProfileWrapper& profileWrapper, IUnknown* pKDProfile, const CComBSTR& codec, int streamIndex);
HRESULT ApplySignalType(const CProfileWrapper& profileWrapper, IUnknown* pKDProfile, const CComBSTR& codec,
                        int* isInterlacing, int streamIndex);
HRESULT ApplyVideoBitrate(const CProfileWrapper& profileWrapper, IUnknown* pKDProfile, const CComBSTR& codec,
                          const int* isInterlacing, int streamIndex);

// Steps that share the result of the whole: after a failure they don't ask the profile any more, but write all the
// same.
void ApplyFrameRate(const CProfileWrapper& profileWrapper, IUnknown* pKDProfile, const CComBSTR& codec, HRESULT& hr);
void ApplyCodecSettings(const CProfileWrapper& profileWrapper, IUnknown* pKDProfile, const CComBSTR& codec,
                        HRESULT& hr);
void ApplyAudioStream(const CProfileWrapper& profileWrapper, IUnknown* pKDProfile, int streamIndex, HRESULT& hr);
HRESULT ApplyAcceleration(const CProfileWrapper& profileWrapper, IUnknown* pKDProfile);

// Writes to a working profile: an acceleration ("NVIDIA CUDA", "1"), and the part of the source's picture to encode, as
// edges in pixels.
HRESULT SetHWA(IUnknown* pKDProfile, BSTR key, BSTR value);
HRESULT SetCroppingRectangle(const CProfileWrapper& profileWrapper, IUnknown* pKDProfile, LONG top, LONG left,
                             LONG right, LONG bottom);

// The object has the parameter set that the encoder ran with.
void DeleteTwoPassFiles(IUnknown* pObject, unsigned videoStreamCount, unsigned audioStreamCount);
} // namespace KDHelper

// Not used by the engine.
HRESULT GetSubtitleOptionFromVariant(const VARIANT& value, IKMTranscoderOptionSubtitle** ppOption);
