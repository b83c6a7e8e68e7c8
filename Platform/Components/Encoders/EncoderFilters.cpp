// Picture encoders as filters of their own, for muxers behind them. Parameter sets tell them what to do; size, rate and
// aspect are those of the pictures that come.
#include "Components/KavoDigital/EncoderSettings.h"
#include "Components/KavoDigital/Profile.h"

#include "Media/Component.h"
#include "Media/FilmColors.h"
#include "PictureEncoderFilter.h"

#include <KavoEncoder.h>

namespace Encoder
{
namespace
{
// A row is the whole difference between the filters here: EncoderFilter is written once and takes
// its class id, codec and settings groups from its row. It keeps only a reference to that row,
// which holds because the table is constexpr at namespace scope and lives as long as the module.
struct EncoderRow
{
    CLSID clsid;
    const wchar_t* name;
    PictureCodec codec;
    const char *group, *beside;  // of its settings
    REFERENCE_TIME longestStand; // who joins the stream waits no longer for a picture; 0: as usual
};
constexpr EncoderRow Encoders[] = {
    {KavoDigital::CLSID_KavoDigital_AVCSharedEnc,
     L"Kavo AVC Software Encoder",
     {"avc", AV_CODEC_ID_H264, "avc"},
     "avcenc",
     "avcenc.0",
     5'000'000},
    // The only kind of short-header MPEG-4 that Flash files know.
    {KavoDigital::CLSID_KavoDigital_MPEG4Enc, L"MPEG4 Encoder", {"h263", AV_CODEC_ID_FLV1, "mpeg4"}, "mpeg4enc", "", 0},
};

// GetOutputs describes the stream from the input and the settings alone; OnStart then opens the
// encoder and makes the chain, and the base class moves the pictures through both.
class EncoderFilter : public Media::With<Media::PictureEncoderFilter, ParamSetHolder>
{
public:
    EncoderFilter(IUnknown* outer, const EncoderRow& row) : With(row.name, outer, row.clsid), m_row(row) {}

protected:
    std::vector<MediaStream> GetOutputs() override
    {
        const MediaStream input = InputStream(0);
        if (input.parameters->codec_id != AV_CODEC_ID_RAWVIDEO)
            return {};
        CStreamParameters parameters = input.parameters;
        parameters->codec_id = m_row.codec.codec;
        // The tag came with the raw input and would name the wrong format for the encoded stream.
        parameters->codec_tag = 0;
        parameters->bit_rate = ReadSettings().bitrate; // muxers need it before they start
        return {StreamFromParameters(*parameters, MediaTimeBase, input.frameRate)};
    }

    HRESULT OnStart() override
    {
        return Guarded([&] {
            const MediaStream input = InputStream(0);
            const Media::PictureFormat source = Media::GetPictureFormat(input);
            const int step = Media::PictureEncoder::GetSizeStep(m_row.codec.codec);
            Media::PictureSteps steps;
            Media::PictureEncoder::SetNeeds(m_row.codec.codec, steps);
            // Both sides must be multiples of the step, so what is over is cut off at the right
            // and the bottom: with a step of 2, 853 x 481 becomes 852 x 480.
            if (source.width % step || source.height % step)
                steps.crop = {0, 0, source.width - source.width % step, source.height - source.height % step};
            Media::PictureFormat result;
            HRESULT hr = Media::PictureChain::GetResult(steps, source, &result);
            if (FAILED(hr))
                return hr;
            Media::SetFilmColors(m_row.codec.codec, "flv", source, steps, result);
            if (m_row.longestStand)
                result.longestStand = m_row.longestStand;
            // The encoder is opened with the format that GetResult foretells, before there is a
            // chain; the chain then gets the same result, so that its pictures match what the
            // encoder was opened for.
            hr = m_encoder.Open(ReadSettings(), result);
            if (FAILED(hr))
                return hr;
            m_chain = std::make_unique<Media::PictureChain>(steps, input.frameRate, result);
            CStreamParameters parameters;
            // Taken from the codec context once it is open, so this has to follow Open. It
            // replaces the parameters that GetOutputs could only derive from the input.
            Media::Check(avcodec_parameters_from_context(parameters.Get(), &m_encoder.Codec()));
            SetOutputParameters(*parameters);
            return S_OK;
        });
    }

private:
    Media::PictureEncoderSettings ReadSettings()
    {
        const CComPtr<IParamSet> set = Set();
        // The rate control mode is asked for without a group, unlike the other settings, which
        // come from the groups of the row.
        const auto mode = static_cast<KDRateControlMode>(GetNumber(set, RateControlKey, nullptr));
        Media::PictureEncoderSettings settings;
        ReadEncoderSettings(m_row.codec, {set, m_row.group, m_row.beside}, mode, settings);
        return settings;
    }

    const EncoderRow& m_row;
};

const ClassRegistration registration(Media::MakeEntries<EncoderFilter, EncoderRow>(Encoders));
} // namespace
} // namespace Encoder
