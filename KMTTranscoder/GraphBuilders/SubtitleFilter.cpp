/*
 * Puts a subtitle filter behind a video pin and loads it with the files and font of the
 * transcoding options. GetEnabledSubtitleOption decides whether there is anything to draw, and its
 * null result with S_OK is how callers learn that there isn't. AppendSubtitleFilter then adds the
 * filter, connects it, moves the caller's pin to its output and leaves the settings to
 * ConfigureSubtitleFilter, which also serves callers that have inserted a filter by themselves.
 */
#include "KMTTranscoder/GraphBuilders/SubtitleFilter.h"

#include "KMTTranscoder/Helper/SubtitleFiles.h"
#include "KMTTranscoder/Options/OptionContainer.h"

#include <KavoFilters.h>

namespace
{
void SetFont(IKaSubtitleFilter* pSettings, IKMTranscoderOptionSubtitle* pOption)
{
    // Each value falls back by itself: Arial, white, size 32. A name that was read but is null
    // counts as missing.
    CComBSTR name;
    LONG color = 0, size = 0;
    pSettings->SetFontName(SUCCEEDED(pOption->GetFontName(&name)) && name ? name.m_str : L"Arial");
    pSettings->SetFontColor(SUCCEEDED(pOption->GetFontColor(&color)) ? static_cast<ULONG>(color) : 0xFFFFFF);
    // Goes through ULONG first, so the size is taken as unsigned: 24 becomes 24.0.
    pSettings->SetFontSize(SUCCEEDED(pOption->GetFontSize(&size)) ? static_cast<FLOAT>(static_cast<ULONG>(size)) : 32);
}
} // namespace

HRESULT GraphBuilders::GetEnabledSubtitleOption(IKMTranscoderOptions* pOptions, IKMTranscoderOptionSubtitle** ppOption)
{
    KM_OUT(ppOption);
    CComPtr<IKMTranscoderOptionSubtitle> pOption;
    VARIANT_BOOL enabled = VARIANT_FALSE;
    // A missing option is no error: enabled stays false and the caller gets null with S_OK. Only
    // an option that exists but can't tell its state fails.
    if (SUCCEEDED(GetOptionById(pOptions, KMT_OPTION_SUBTITLE, &pOption)))
        KM_TRY(pOption->GetSubtitleEnabled(&enabled));
    return enabled ? pOption.CopyTo(ppOption) : S_OK;
}

HRESULT GraphBuilders::ConfigureSubtitleFilter(IBaseFilter* pFilter, IKMTranscoderOptionSubtitle* pOption)
{
    CComPtr<IKaSubtitleFilter> pSettings;
    KM_TRY(pFilter->QueryInterface(&pSettings));
    const std::vector<SubtitleFile> files = ReadSubtitleFiles(pOption);
    for (size_t i = 0; i < files.size(); ++i)
    {
        const auto& [path, begin, end, delay, fromRate, toRate] = files[i];
        if (SUCCEEDED(pSettings->AddFile(path, begin, end, delay))) // the rates are those of the last file taken
            pSettings->SetFramerateConversion(fromRate, toRate);
        // One font serves all files, so it is set once, in the first round, even if that file was
        // refused. Without files the filter keeps its own font.
        if (i == 0)
            SetFont(pSettings, pOption);
    }
    return S_OK;
}

HRESULT GraphBuilders::AppendSubtitleFilter(IKMTranscoderOptions* pOptions, IGraphBuilder* pGraph, CComPtr<IPin>& pVPin,
                                            const KMRuntimeLogger::Location& location)
{
    CComPtr<IKMTranscoderOptionSubtitle> pOption;
    CComPtr<IBaseFilter> pSubtitleFilter;
    KM_TRY(GetEnabledSubtitleOption(pOptions, &pOption));
    // A filter that is already in the graph ends it here with the pin unmoved, so subtitles aren't
    // drawn twice.
    if (!pOption || SUCCEEDED(DirectShowHelper::FindFilterByCLSID(pGraph, CLSID_KaSubtitle, &pSubtitleFilter)))
        return S_OK;
    KM_CHECK_CALL_AT(location,
                     DirectShowHelper::AddFilterByCLSID(pGraph, CLSID_KaSubtitle, L"Kavo Subtitle", &pSubtitleFilter));
    KM_CHECK_CALL_AT(location, DirectShowHelper::ConnectPinToFirstUnconnectedPinByMajorType(
                                   pGraph, pVPin, pSubtitleFilter, MEDIATYPE_NULL));
    KM_CHECK_CALL_AT(location, DirectShowHelper::FindFirstUnconnectedPinByMajorType(pSubtitleFilter, PINDIR_OUTPUT,
                                                                                    MEDIATYPE_NULL, &pVPin));
    ConfigureSubtitleFilter(pSubtitleFilter, pOption);
    return S_OK;
}
