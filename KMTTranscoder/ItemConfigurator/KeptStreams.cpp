/*
 * Finds out which source streams a job converts. CollectUsedStreams walks the item's nodes and
 * gathers those marked as used, GetStreamLimits asks the profile how many of each kind fit, and
 * GetKeptStreams sorts and cuts the lists accordingly. CountUsedStreams gives just the numbers,
 * for the size estimate. Files and discs differ in two ways: a disc without chosen video and audio
 * falls back to its first streams, and its streams aren't sorted here.
 */
#include "KMTTranscoder/ItemConfigurator/KeptStreams.h"

#include "KMTTranscoder/Helper/EncoderCapabilities/KDProfiles.h"
#include "KMTTranscoder/Options/ItemTree.h"
#include "KMTTranscoder/Options/OptionContainer.h"
#include "KMTTranscoder/ProfileSchema/TargetFormats.h"
#include "Runtime/Foundation.h"
#include "Runtime/KMRuntimeLogger.h"

#include <algorithm>

namespace
{
using Streams = std::vector<KeptStream>;

// Files and discs have types of their own for what their nodes are; the last word is the same.
struct NodeType
{
    // The part after the last dot of the type text, empty if no type was found.
    std::wstring word;
    bool isOfDisc = false;
};
NodeType GetNodeType(IKMTranscoderItemConfigurator* node)
{
    CComPtr<IKMCFPropertyView> metaData;
    CComBSTR type;
    // The first key that has a value decides, and any key but the general one marks a disc.
    if (SUCCEEDED(node->GetItemMetaData(&metaData)))
        for (const wchar_t* const key : {KMT_METADATA_ITEM_TYPE, KMT_DVDITEM_METADATA_TYPE, KMT_BDITEM_METADATA_TYPE})
            if (SUCCEEDED(GetMetaDataValue(metaData, key, &type)))
            {
                const std::wstring text = type.Text();
                // Without a dot rfind gives npos, and npos + 1 wraps to 0, so the whole text is
                // the word.
                return {text.substr(text.rfind(L'.') + 1), key != KMT_METADATA_ITEM_TYPE};
            }
    return {};
}

// The use option is required, while a missing order option leaves the order at 0.
HRESULT ReadOptions(KeptStream& stream, LONG& used)
{
    CComPtr<IKMTranscoderOptionUseItem> useItem;
    CComPtr<IKMTranscoderOptionSetOrder> setOrder;
    KM_TRY(GetOptionById(stream.node.p, KMT_OPTION_USEITEM, &useItem));
    KM_TRY(useItem->GetUseItem(&used));
    return SUCCEEDED(GetOptionById(stream.node.p, KMT_OPTION_SETORDER, &setOrder)) ? setOrder->GetOrder(&stream.order)
                                                                                   : S_OK;
}

// A title has its own streams, or those of its chapters when it is split.
HRESULT CollectUsedStreams(IKMTranscoderItemConfigurator* node, KeptStreams& streams)
{
    const NodeType type = GetNodeType(node);
    const bool isTitle = type.word == L"Title";
    const bool isSplit = isTitle && IsSplitByChapter(node);
    struct Kind
    {
        // The list of used streams belongs to the caller and grows across the recursion; the list
        // of all streams is for this node alone. Subpictures and subtitles share one used list but
        // number their places separately.
        std::wstring_view word;
        Streams& used;
        Streams all;
    } kinds[] = {{L"StreamVideo", streams.video, {}},
                 {L"StreamAudio", streams.audio, {}},
                 {L"StreamSubpicture", streams.subpicture, {}},
                 {L"StreamSubtitle", streams.subpicture, {}}};
    LONG count = 0;
    KM_TRY(node->GetChildCount(&count));
    for (LONG i = 0; i < count; ++i)
    {
        CComPtr<IKMTranscoderItemConfigurator> child;
        KM_TRY(GetChildAt(node, i, &child));
        if (!child)
            return E_FAIL;
        const auto kind = std::ranges::find(kinds, GetNodeType(child).word, &Kind::word);
        if (kind == std::end(kinds))
        {
            // Chapters of a title that isn't split are passed over, since the title's own streams
            // cover them. Other containers are always searched.
            if (isSplit || !isTitle)
                KM_TRY(CollectUsedStreams(child, streams));
            continue;
        }
        // For a split title the chapters supply the streams, so its own would count twice.
        if (isSplit)
            continue;
        LONG used = 0;
        // The place is taken before the push, so it counts unused streams too: if the first of two
        // audio nodes is off, the second keeps place 1.
        KeptStream stream{child, kind->all.size()};
        KM_TRY(ReadOptions(stream, used));
        kind->all.push_back(stream);
        if (used)
            kind->used.push_back(stream);
    }
    streams.videoNodes = kinds[0].all.size();
    streams.audioNodes = kinds[1].all.size();
    streams.subpictureNodes = kinds[2].all.size() + kinds[3].all.size();
    // The streams of a disc start unused.
    if (type.isOfDisc && streams.video.empty() && streams.audio.empty())
        for (const Kind& kind : {kinds[0], kinds[1]})
            if (!kind.all.empty())
                kind.used.push_back(kind.all.front());
    return S_OK;
}
} // namespace

// Only the value 1 means split; a missing option or a failed read means not split.
bool IsSplitByChapter(IKMTranscoderItemConfigurator* node)
{
    CComPtr<IKMTranscoderOptionSpliteByChapter> option;
    LONG split = 0;
    return SUCCEEDED(GetOptionById(node, KMT_OPTION_SPLITEBYCHAPTER, &option)) &&
           SUCCEEDED(option->GetSplitByChapter(&split)) && split == 1;
}

HRESULT GetKeptStreams(IKMTranscoderItemConfigurator* item, const CProfileWrapper& profile, KeptStreams& streams)
{
    StreamLimits limits;
    KM_TRY(CollectUsedStreams(item, streams));
    KM_TRY(GetStreamLimits(profile, limits));
    const bool isOfDisc = GetNodeType(item).isOfDisc;
    const auto limit = [&](Streams& kind, LONG maximum) {
        // The sort is stable, so streams with equal order stay as they are in the tree. Orders 2,
        // 0, 1 with a limit of 2 keep the streams with 0 and 1.
        if (!isOfDisc)
            std::ranges::stable_sort(kind, {}, &KeptStream::order);
        // Only ever shortens the list; a negative limit counts as 0.
        kind.resize(std::min<size_t>(kind.size(), std::max<LONG>(0, maximum)));
    };
    limit(streams.video, limits.video);
    limit(streams.audio, limits.audio);
    limit(streams.subpicture, limits.subpicture);
    return S_OK;
}

// Adds to the caller's numbers instead of setting them, so they must be initialized. On failure
// they stay untouched.
HRESULT CountUsedStreams(IKMTranscoderItemConfigurator* item, const CProfileWrapper& profile, LONG* video, LONG* audio)
{
    KeptStreams streams;
    KM_TRY(GetKeptStreams(item, profile, streams));
    *video += static_cast<LONG>(streams.video.size());
    *audio += static_cast<LONG>(streams.audio.size());
    return S_OK;
}

HRESULT GetStreamLimits(const CProfileWrapper& profile, StreamLimits& limits)
{
    CComPtr<IKMTranscoderProfileGeneric> generic;
    // A bool stored as a number: at most one video stream is kept.
    limits.video = profile.GetTargetFormat().HasPictures();
    // Without a generic profile the old one decides. It allows one audio stream unless it is a KD
    // profile, whose own count applies, and leaves the subpicture limit as it was.
    if (FAILED(profile.GetGenericProfile(&generic)) || !generic)
    {
        if (!profile.GetOldProfile())
            return E_POINTER;
        limits.audio =
            profile.IsKdProfile()
                ? KDHelper::GetAudioStreamCount(KDHelper::GetKDProfiles().FindProfile(profile.GetKdProfileType()))
                : 1;
        return S_OK;
    }
    KM_TRY(generic->GetMaxAudioStreamCount(&limits.audio));
    return generic->GetMaxSubpictureStreamCount(&limits.subpicture);
}
