// What people expect of a film, and a new generic profile hasn't. Set these first: a container or codec that can't have
// them all would become another.
#pragma once

#include <KMTProfileProperties.h>
#include <KMTProfiles.h>
#include <atlbase.h>

#include <span>
#include <utility>

using PictureSetting = std::pair<const wchar_t*, const wchar_t*>;

// For MP4 and its kin, and for Windows Media.
inline constexpr PictureSetting FilmSettings[] = {
    // As the source.
    {KMTVideoProperty::Width, L"0"},
    {KMTVideoProperty::Height, L"0"},
    // Browsers and phones show interlaced pictures with combs.
    {KMTVideoProperty::SignalType, KMTSignalType::Progressive},
    {KMTVideoProperty::Deinterlacing, KMTDeinterlacing::InterpolateAdaptive},
    {KMTVideoProperty::Resizing, KMTResizing::Bicubic}, // sharper than a new profile has it
};
// For MP4 and its kin. Whoever adds a Bitrate sets BitrateMode.Average before it: by itself it becomes a constant one,
// with which films get less than they may have, and look it after each cut.
inline constexpr PictureSetting EncoderSettings[] = {
    {KMTVideoProperty::FrameRate, L"0"}, // as the source
    // A new profile leaves these tools of the encoder alone: its files are up to twice as large.
    {KMTVideoProperty::BiPrediction, L"1"},
    {KMTVideoProperty::MaxConsecutiveBFrames, L"3"},
    {KMTVideoProperty::MaxReferenceFrames, L"3"},
    {KMTVideoProperty::Cabac, L"1"},
    {KMTVideoProperty::Deblocking, L"1"},
    {KMTVideoProperty::WeightedPrediction, L"1"},
    {KMTVideoProperty::EightTransformation, L"1"},
    {KMTVideoProperty::PsychoVisualPicture, L"1"},
    {KMTVideoProperty::PsychoVisualMacroBlock, L"1"},
};

inline HRESULT SetPictures(IKMTranscoderProfileGeneric* profile, std::span<const PictureSetting> settings)
{
    CComPtr<IKMProfilePropertyContainer> pictures;
    HRESULT hr = settings.empty() ? S_OK : profile->GetVideoStreamProperties(0, &pictures);
    for (const auto& [name, value] : settings)
    {
        if (SUCCEEDED(hr))
            hr = pictures->SetValue(CComBSTR(name), CComVariant(value));
    }
    return hr;
}
