// The source of image files: a film of one second that shows the picture, upright and decoded.
#include "LoadedByPath.h"
#include "Media/Component.h"
#include "Media/ExifOrientation.h"
#include "Media/PictureChain.h"
#include "Media/StillPicture.h"

namespace Media
{
namespace
{
constexpr int Pictures = 25; // the same one again and again: players end a film where its last picture begins
constexpr AVRational Rate{Pictures, 1}, TimeBase{1, Pictures};

HRESULT MakeUpright(FramePtr& picture, const std::optional<ExifOrientation>& orientation)
{
    constexpr int Rotations[] = {0, 0, 180, 180, 270, 90, 90, 270}; // of what is mirrored before
    PictureSteps steps;
    if (orientation && orientation->type == 3 && orientation->value >= 1 && orientation->value <= 8)
    {
        steps.rotation = Rotations[orientation->value - 1];
        steps.isMirrored =
            orientation->value == 2 || orientation->value == 4 || orientation->value == 5 || orientation->value == 7;
    }
    steps.more = "scale=flags=bicubic+accurate_rnd"; // the library's short cuts change colours by some steps
    av_frame_remove_side_data(picture.get(), AV_FRAME_DATA_DISPLAYMATRIX);
    picture->pts = 0;
    PictureChain chain(steps, Rate);
    HRESULT hr = chain.Put(picture.get(), TimeBase);
    if (SUCCEEDED(hr))
        hr = chain.Put(nullptr, TimeBase);
    if (SUCCEEDED(hr))
        hr = chain.Take(&picture);
    return hr == S_FALSE ? E_FAIL : hr;
}

class PhotoSource : public With<LoadedByPathOrStream, IKavoIStreamFileSourceFlag>
{
public:
    PhotoSource(IUnknown* outer, HRESULT*) : With(L"Kavo Photo Source", outer, CLSID_KavoPhotoSource, false) {}

    HRESULT OpenStream(IStream* stream, const AM_MEDIA_TYPE*) override
    {
        if (!stream)
            return E_POINTER;
        return m_picture ? E_UNEXPECTED : Guarded([&] { return Show(stream); });
    }
    HRESULT SetFlag(INT, INT) override { return S_OK; }

protected:
    HRESULT Read(int* output, MediaUnit* unit) override
    {
        if (m_next >= Pictures)
            return S_FALSE;
        FramePtr picture = NewFrame();
        Check(av_frame_ref(picture.get(), m_picture.get()));
        picture->pts = m_next++;
        Duration(*picture) = 1;
        *output = 0;
        *unit = MediaUnit(std::move(picture), TimeBase);
        return S_OK;
    }
    HRESULT Seek(REFERENCE_TIME position) override
    {
        m_next = av_rescale_q_rnd(position, MediaTimeBase, TimeBase, AV_ROUND_UP);
        return S_OK;
    }

private:
    HRESULT Show(IStream* stream)
    {
        FramePtr picture;
        CComPtr<IByteReader> file;
        HRESULT hr = LoadPicture(stream, &picture);
        if (SUCCEEDED(hr))
            hr = CreateStreamReader(stream, &file);
        if (SUCCEEDED(hr))
            hr = MakeUpright(picture, ReadExifOrientation(file));
        if (FAILED(hr))
            return hr;
        const AVRational pixel = picture->sample_aspect_ratio;
        const MediaStream shown =
            VideoStream(picture->width, picture->height, pixel.num > 0 ? pixel : AVRational{1, 1}, Rate);
        shown.parameters->color_space = AVCOL_SPC_SMPTE170M; // at any size: as JPEGs are, and what becomes of RGB
        m_picture = std::move(picture);
        SetDuration(ToMediaTime(Pictures, TimeBase));
        return AddOutput(L"Video", shown);
    }

    FramePtr m_picture; // set before there is a pin
    int64_t m_next = 0;
};

const ClassRegistration registration(ClassEntry{CLSID_KavoPhotoSource, CreateComponent<PhotoSource>,
                                                L"Kavo Photo Source"});
} // namespace
} // namespace Media
