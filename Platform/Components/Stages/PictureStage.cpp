/*
 * Turns the settings of a derived filter into a picture chain and sends the pictures through it.
 * GetOutputs and Process both collect steps with AddSteps and have PictureChain work out the
 * result, so that the offered types agree with the pictures that come. The chain is built with the
 * first unit of a run and kept until the stop. Process and OnInputEnd feed it, and GiveReady
 * delivers what it has finished.
 */
#include "PictureStage.h"

namespace Media
{
HRESULT PictureStage::CheckInput(int, const CMediaType& type)
{
    return HasPictures(type) ? S_OK : S_FALSE;
}

std::vector<MediaStream> PictureStage::GetOutputs()
{
    const MediaStream input = InputStream(0);
    if (input.parameters->codec_id != AV_CODEC_ID_RAWVIDEO)
        return {};
    const CAutoLock lock(&m_settingsLock);
    const PictureFormat source = GetPictureFormat(input);
    PictureSteps steps;
    AddSteps(source, steps);
    PictureFormat result;
    const HRESULT hr = PictureChain::GetResult(steps, source, &result);
    // The return type has no room for an error, so it is thrown.
    if (FAILED(hr))
        AtlThrow(hr);
    std::vector<MediaStream> outputs;
    // One output for each pixel format, in the order of preference; they differ in nothing else.
    for (const AVPixelFormat format : GetPixelFormats())
    {
        CStreamParameters parameters;
        parameters->codec_type = AVMEDIA_TYPE_VIDEO;
        parameters->codec_id = AV_CODEC_ID_RAWVIDEO;
        parameters->format = format;
        parameters->width = result.width;
        parameters->height = result.height;
        parameters->sample_aspect_ratio = result.pixelAspect;
        parameters->field_order = result.fieldOrder;
        CopyColors(*input.parameters, *parameters);
        // An input that leaves its matrix open gets all three colour values written out. A
        // receiver might otherwise guess them from the size, which the steps may have changed.
        if (parameters->color_space == AVCOL_SPC_UNSPECIFIED)
        {
            const PictureColors colors = GetColorsAtNewSize(source, result.width, result.height);
            parameters->color_primaries = colors.primaries;
            parameters->color_trc = colors.transfer;
            parameters->color_space = colors.matrix;
        }
        outputs.push_back(StreamFromParameters(*parameters, MediaTimeBase, result.frameRate));
        outputs.back().averageRate = result.averageRate;
    }
    return outputs;
}

HRESULT PictureStage::Process(int, MediaUnit unit)
{
    return Guarded([&]() -> HRESULT {
        if (!m_chain)
        {
            const CAutoLock lock(&m_settingsLock);
            const MediaStream input = InputStream(0);
            const PictureFormat source = GetPictureFormat(input);
            PictureFormat result;
            PictureSteps steps;
            AddSteps(source, steps);
            const HRESULT hr = PictureChain::GetResult(steps, source, &result);
            if (FAILED(hr))
                return hr;
            // The order counts: details need the finished format, and the pixel format agreed on
            // at the output goes in last, so that no step can override it.
            AddDetails(result, SegmentStart(), steps);
            steps.pixelFormat = static_cast<AVPixelFormat>(OutputStream().parameters->format);
            m_chain = std::make_unique<PictureChain>(steps, input.frameRate);
        }
        const HRESULT hr = m_chain->Put(unit.frame.get(), unit.timeBase);
        return SUCCEEDED(hr) ? GiveReady() : hr;
    });
}

HRESULT PictureStage::OnInputEnd(int)
{
    // A null picture tells the chain that no more will come. If no chain was ever built, there is
    // nothing to give out.
    const HRESULT hr = m_chain ? m_chain->Put(nullptr, MediaTimeBase) : S_FALSE;
    return hr == S_OK ? GiveReady() : hr;
}

HRESULT PictureStage::GiveReady()
{
    FramePtr picture;
    HRESULT taken = S_OK;
    // One picture put in may yield none or several, so the chain is emptied each time. Times count
    // from the segment start: for a segment from 10 s to 15 s, pictures at 5 s or later are
    // skipped.
    while ((taken = m_chain->Take(&picture)) == S_OK)
    {
        // A new rate repeats the last picture for as long as it stands, which may be beyond the end of a range.
        if (ToMediaTime(picture->pts, m_chain->TimeBase()) >= SegmentStop() - SegmentStart())
            continue;
        const HRESULT hr = Deliver(std::move(picture), m_chain->TimeBase());
        if (hr != S_OK)
            return hr;
    }
    // A success code other than S_OK from Take only means that nothing more is ready.
    return FAILED(taken) ? taken : S_OK;
}
} // namespace Media
