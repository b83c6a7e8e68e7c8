/*
 * Opens a source through the URI access factory, extracts its metadata and boils that down to a
 * SourceFacts. ReadSourceFacts has Extract do the opening, then reads the general properties and
 * after them those of one stream after the other. What can't be read keeps its default, so a
 * failure doesn't throw but leaves zeros and empty lists. The outcome of the opening itself is
 * kept in the facts, apart from what the metadata says.
 */
#include "Source.h"

#include <comutils.h>

namespace
{
// Returns null when a step fails, but what the earlier steps put into facts stays. facts.opened is
// set by CreateStream alone: a failure before it leaves S_OK there, so S_OK doesn't prove that
// anything was read.
CComPtr<IKMDSObjectMetaData> Extract(const std::wstring& uri, SourceFacts& facts)
{
    CComPtr<IKMDSUriAccessFactory> access;
    CComVariant accessor;
    CComPtr<IStream> stream;
    CComPtr<IKMDSObjectMetaDataFactory> factory;
    CComPtr<IKMDSObjectMetaData> data;
    CComPtr<IKMDSMetaDataExtractor> extractor;
    // The chain stops at the first failure, so each step can use the pointers that the steps
    // before it have filled.
    const bool isRead = SUCCEEDED(access.CoCreateInstance(CLSID_KMDSUriAccessFactory)) &&
                        SUCCEEDED(access->OpenUriAs(CComBSTR(uri), CComBSTR(KMDS_ACCESSOR_CREATE_STREAM), &accessor)) &&
                        SUCCEEDED(CComUtils::CopyVariantToComPointer(&accessor, &facts.opener)) &&
                        SUCCEEDED(facts.opened = facts.opener->CreateStream(&stream)) &&
                        SUCCEEDED(factory.CoCreateInstance(CLSID_KMDSObjectMetaDataFactory)) &&
                        SUCCEEDED(factory->CreateObjectMetaData(&data)) &&
                        SUCCEEDED(extractor.CoCreateInstance(CLSID_KMDSMetaDataExtractor)) &&
                        SUCCEEDED(extractor->Extract(nullptr, stream, data));
    return isRead ? data : nullptr;
}

// The height of a stream's picture, or 0 when it has none. A missing property leaves a null
// pointer, and the queries that follow then give null too, so no step needs its own error path.
LONG ReadLines(IKMCFPropertyHolder* stream)
{
    CComPtr<IKMCFPropertyValue> size, height;
    LONG lines = 0;
    stream->GetValue(CComBSTR(L"KMDS.MetaData.Resolution"), &size);
    if (const CComQIPtr<IKMCFPropertyValueDimension> sides(size); sides)
        sides->GetSubValue(CComBSTR(L"Height"), &height);
    if (const CComQIPtr<IKMCFPropertyValueLong> number(height); number)
        number->GetValue(&lines);
    return lines;
}
} // namespace

SourceFacts ReadSourceFacts(const std::wstring& uri)
{
    SourceFacts facts;
    const CComPtr<IKMDSObjectMetaData> data = Extract(uri, facts);
    CComPtr<IKMCFPropertyHolder> holder;
    // The caller still gets the opener and the result of the opening.
    if (!data || FAILED(data->GetGeneralMetaData(&holder)))
        return facts;
    if (const CComQIPtr<IKMCFTypedContainer> general(holder); general)
    {
        CComBSTR container;
        general->GetDouble(CComBSTR(L"KMDS.MetaData.DurationPrecise"), &facts.seconds);
        general->GetString(CComBSTR(L"KMDS.MetaData.ContainerFormat"), &container);
        // Pairs of a property and the member that takes it, so that a further flag needs just one
        // more line here.
        for (const auto& [name, fact] : {std::pair(L"KMDS.MetaData.TellsLength", &SourceFacts::tellsLength),
                                         {L"KMDS.MetaData.IsCutOff", &SourceFacts::isCutOff},
                                         {L"KMDS.MetaData.HasChapters", &SourceFacts::hasChapters},
                                         {L"KMDS.MetaData.HasCoverArt", &SourceFacts::hasCover}})
        {
            LONG isTrue = 0;
            facts.*fact = SUCCEEDED(general->GetLong(CComBSTR(name), &isTrue));
        }
        // A failed GetString leaves the string empty, which counts as an unknown container.
        facts.isMedia = container.Length() > 0;
        if (CComBSTR unread; SUCCEEDED(general->GetString(CComBSTR(L"KMDS.MetaData.UnreadSubtitles"), &unread)))
            facts.subtitles.emplace_back(unread.Text());
    }
    // The streams are counted by asking: the first index that fails ends the loop.
    for (LONG i = 0; SUCCEEDED(data->GetStreamMetaData(i, &holder)); ++i)
    {
        const CComQIPtr<IKMCFTypedContainer> stream(holder);
        CComBSTR type;
        if (!stream || FAILED(stream->GetString(CComBSTR(L"KMDS.MetaData.StreamType"), &type)))
            continue;
        // One image stream marks the whole source. The stream still goes on to the last branch
        // below, where its lines are read like those of a video.
        facts.isPhoto |= type == L"IMAGE";
        double seconds = 0;
        stream->GetDouble(CComBSTR(L"KMDS.MetaData.DurationPrecise"), &seconds);
        if (type == L"SUBTITLE")
            facts.subtitles.emplace_back(L"text");
        else if (type == L"SUBPICTURE")
        {
            CComBSTR format;
            stream->GetString(CComBSTR(L"KMDS.MetaData.StreamFormat"), &format);
            facts.subtitles.emplace_back(format.Text());
        }
        else if (type == L"AUDIO")
        {
            facts.soundSeconds.push_back(seconds);
            // The new entry starts as 0 and stays so when the property is missing. Thus
            // channelsOfTracks and soundSeconds keep one entry for each audio stream, at the same
            // index.
            stream->GetLong(CComBSTR(L"KMDS.MetaData.Channels"), &facts.channelsOfTracks.emplace_back());
            // The first track with a known channel count settles the format. With tracks of 0, 6
            // and 2 channels, the second overwrites what the first left, and the third finds 6 and
            // is skipped.
            if (facts.channels)
                continue;
            facts.channels = facts.channelsOfTracks.back();
            stream->GetLong(CComBSTR(L"KMDS.MetaData.SampleRate"), &facts.sampleRate);
            stream->GetLong(CComBSTR(L"KMDS.MetaData.BitsPerSample"), &facts.bitsPerSample);
        }
        else if (const LONG lines = ReadLines(holder))
        {
            // Whatever is left counts as a picture if it has a height, whatever its type is
            // called. As above, the first one settles lines and aspect, and later ones add just
            // their length.
            facts.pictureSeconds.push_back(seconds);
            if (facts.lines)
                continue;
            facts.lines = lines;
            stream->GetDouble(CComBSTR(L"KMDS.MetaData.AspectRatio"), &facts.aspect);
        }
    }
    return facts;
}
