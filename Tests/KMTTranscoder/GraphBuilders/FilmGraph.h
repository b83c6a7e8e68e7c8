// Whole graphs from the registry, for a little film with flash and beep.
#pragma once

#include "KMTTranscoder/GraphBuilders/KMTTranscoderDirectShowGraphFactoryRegistry.h"
#include "KMTTranscoder/Helper/KMTObjectInfo.h"
#include "Runtime/ObjectMediaType.h"
#include "Support/FlashAndBeep.h"
#include "Support/FakeItems.h"
#include "Support/MediaGraph.h"

// Makes a short film file, builds a graph for it through the factory registry and runs it to a new
// file. Build chains the source, transform and encoder parts, passing the same pin lists from one
// to the next, and keeps the sink. Run needs that sink and uses it up, so each Run takes a Build
// before it.
class FilmGraph : public testing::Test
{
protected:
    FilmGraph() { folder.Make("film.mkv", std::string(TestPicture) + Sound + "-c:v libx264 -c:a flac"); }

    CComPtr<IKMRTTObjectInfo> Source(const std::string& name) const
    {
        const std::wstring path = folder.WidePath(name);
        CComPtr<IKMRTTObjectInfo> source;
        EXPECT_EQ(CreateObjectInfoFromSource(path.c_str(), nullptr, nullptr,
                                             CObjectMediaType::FromUri(path.c_str()).Serialize().c_str(), 0, &source),
                  S_OK);
        return source;
    }
    // hasStages: false as behind a timeline.
    HRESULT Build(CProfileWrapper profile, const std::string& name = "film.mkv", bool hasStages = true)
    {
        graph = std::make_unique<MediaGraph>();
        const CComPtr<IKMRTTObjectInfo> source = Source(name);
        PinList video, audio, subpicture, none;
        EXPECT_EQ(registry->BuildSourceGraph(item->options, source, profile, graph->Get(), video, audio, subpicture),
                  S_OK);
        // The picture is decoded here, and the decoder's pin takes the place of the source's. The
        // transform part below then gets an empty video list, so it leaves this pin alone, while
        // the encoder part still receives it.
        if (!hasStages)
            video = {Decode(graph->Get(), video.at(0))};
        const HRESULT hr = registry->AppendTransformGraph(item->options, source, profile, graph->Get(),
                                                          hasStages ? video : none, audio);
        // The encoder part is added only when the transform part succeeded; otherwise the caller
        // sees the first failure and the sink isn't set.
        return FAILED(hr) ? hr
                          : registry->AppendEncoderGraph(item->options, source, profile, graph->Get(), video, audio,
                                                         subpicture, &sink);
    }
    std::string Run(const std::string& name)
    {
        EXPECT_EQ(registry->SetOutputUri(sink, CComBSTR(folder.WidePath(name))), S_OK);
        EXPECT_EQ(graph->RunToEnd(), S_OK);
        // Sink and graph are let go before the path is returned, so that no filter still holds the
        // file when the caller opens it.
        sink = nullptr;
        graph.reset();
        return folder.Path(name);
    }

    const MediaFolder folder;
    const CGraphFactoryRegistryHolder registry;
    const CComPtr<CComObject<FakeItem>> item = Make<FakeItem>();
    std::unique_ptr<MediaGraph> graph;
    CComPtr<IBaseFilter> sink;
};
