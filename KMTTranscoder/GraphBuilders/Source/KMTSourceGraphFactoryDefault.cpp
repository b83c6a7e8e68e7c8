// The source part for ordinary sources: a file, a URI or a stream.
#include "KMTTranscoder/GraphBuilders/Source/SourceParts.h"
#include "KMTTranscoder/Options/OptionContainer.h"
#include "Runtime/Foundation.h"
#include "Runtime/KMRuntimeLogger.h"
#include "Runtime/ObjectMediaType.h"

namespace
{
// Takes the sources that carry no special flag. It has no demands on a profile beyond valid
// arguments and leaves the profile as it is.
class CKMTSourceGraphFactoryDefault : public IKMTSourceGraphFactory
{
public:
    bool IsSourceSupported(const GraphTask& task) override
    {
        // Starts at 0, so an object that fails without writing any flags counts as an ordinary
        // source.
        LONG kind = 0;
        task.pObjectInfo->get_SourceFlags(&kind);
        return kind == 0;
    }
    HRESULT CreateSourceGraph(const GraphTask& task, const GraphPins& pins) override;
    bool CanValidateProfile(IKMTranscoderOptions*, IKMRTTObjectInfo* pObjectInfo, const wchar_t* wszProfileType,
                            IKMTranscoderProfile* pProfile) override
    {
        return SUCCEEDED(CheckArguments(pObjectInfo, wszProfileType, pProfile));
    }
    HRESULT ValidateProfile(IKMTranscoderOptions* pOptions, IKMRTTObjectInfo* pObjectInfo,
                            const wchar_t* wszProfileType, IKMTranscoderProfile* pProfile) override
    {
        // Checked here first so that the caller gets the exact error; CanValidateProfile makes the
        // same check but reduces it to yes or no.
        KM_TRY(CheckArguments(pObjectInfo, wszProfileType, pProfile));
        return CanValidateProfile(pOptions, pObjectInfo, wszProfileType, pProfile) ? S_OK : E_FAIL;
    }

private:
    // Logs in the caller's name.
    static HRESULT CheckArguments(IKMRTTObjectInfo* pObjectInfo, const wchar_t* wszProfileType,
                                  IKMTranscoderProfile* pProfile,
                                  const KMRuntimeLogger::Location& caller = KMRuntimeLogger::Location::current())
    {
        // The default argument is evaluated where CheckArguments is called, so the location handed
        // to these macros is that of the calling method.
        KM_CHECK_POINTER_AT(caller, pObjectInfo);
        KM_CHECK_POINTER_AT(caller, pProfile);
        return IsEmptyString(wszProfileType) ? E_INVALIDARG : S_OK;
    }
};

// Chapters of the source go into the item's option, unless the client has set its own.
void CopyChapters(IKMTranscoderOptions* pOptions, const GraphBuilders::ChapterList& chapterList,
                  const KMRuntimeLogger::Location& location = KMRuntimeLogger::Location::current())
{
    // Missing chapters or a missing option are no error: the function returns nothing, and the
    // graph is built without them. A count other than zero means the option already has chapters,
    // and these are neither replaced nor mixed with the source's.
    CComPtr<IKMTranscoderOptionChapters> pOptionChapters;
    LONG count = 0;
    if (chapterList.empty() || FAILED(GetOptionById(pOptions, KMT_OPTION_CHAPTERS, &pOptionChapters)) ||
        FAILED(pOptionChapters->GetChapterCount(&count)) || count != 0)
        return;
    // The first failure ends the copying; chapters added before it stay in the option.
    for (const GraphBuilders::ChapterInfo& chapter : chapterList)
        if (FAILED(KMRuntimeLogger::CheckCall(
                pOptionChapters->AddChapter(chapter.m_bstrName, chapter.m_bstrLanguage, chapter.m_rtStart,
                                            chapter.m_rtEnd),
                L"pOptionChapters->AddChapter(it->m_bstrName, it->m_bstrLanguage, it->m_rtStart, it->m_rtEnd)",
                location)))
            return;
}
} // namespace

// Opens the source, adds its filter and collects the unconnected pins by kind, then narrows the
// lists to what the profile and options want. What remains in the lists is what later parts of the
// graph can connect to.
HRESULT CKMTSourceGraphFactoryDefault::CreateSourceGraph(const GraphTask& task, const GraphPins& pins)
{
    KM_TRACE_SCOPE();
    const auto& [pOptions, pObjectInfo, wszProfileType, profileWrapper, pGraph] = task;
    const auto& [videoPinList, audioPinList, subpicturePinList] = pins;
    HRESULT hr = S_OK;
    KM_HRESULT_SCOPE(&hr);
    // The checks sit in a lambda because their macros return on failure: this way they leave just
    // the lambda, and the result lands in hr, which the scope object above watches through its
    // address.
    hr = [&]() -> HRESULT {
        KM_CHECK_POINTER(pObjectInfo);
        KM_CHECK_POINTER(pGraph);
        return S_OK;
    }();
    if (FAILED(hr))
        return hr;
    // Cleared after the argument checks, so a call with bad arguments leaves the caller's lists
    // untouched, while any other starts without pins of an earlier source.
    videoPinList.clear();
    audioPinList.clear();
    subpicturePinList.clear();

    // Declared outside the lambda because the media type is needed again below, after the filter
    // has been added.
    GraphBuilders::OpenedSource source;
    GraphBuilders::ChapterList chapterList;
    hr = [&]() -> HRESULT {
        KM_TRY(GraphBuilders::OpenSource(pObjectInfo, L"pObjectInfo", source));
        const auto& [bstrUri, bstrMediaType, pStream] = source;
        KM_CHECK_CALL(GraphBuilders::AddSourceFilter(pGraph, bstrUri, bstrMediaType, pStream, profileWrapper,
                                                     videoPinList, audioPinList, subpicturePinList, chapterList));
        return S_OK;
    }();
    // Comes before the video list may be emptied, as it takes that list too. It doesn't touch hr,
    // so subtitles don't decide whether the source part succeeds.
    GraphBuilders::AddExternalSubtitles(pOptions, pGraph, videoPinList, subpicturePinList);

    CObjectMediaType mediaType;
    if ((mediaType.Deserialize(source.bstrMediaType) && mediaType.HasSlideShow()) ||
        profileWrapper.IsAudioOnlyProfile())
    {
        // Takes the pins off the list, not the filter out of the graph, so the picture is simply
        // left unconnected. The return also skips the chapters, which therefore aren't copied for
        // slide shows or audio-only profiles.
        videoPinList.clear();
        return hr;
    }
    if (SUCCEEDED(hr))
        hr = GraphBuilders::ApplyAudioOnlyOption(pOptions, profileWrapper, videoPinList);
    // Last, so that a source part that failed leaves the client's chapter option as it was.
    if (SUCCEEDED(hr))
        CopyChapters(pOptions, chapterList);
    return hr;
}

std::unique_ptr<IKMTSourceGraphFactory> GraphBuilders::CreateSourceGraphFactoryDefault()
{
    return std::make_unique<CKMTSourceGraphFactoryDefault>();
}
