// The filters that change pictures, one setting interface each.
#include "Media/BurntSubtitles.h"
#include "PictureStage.h"
#include "Media/StillPicture.h"

#include <algorithm>
#include <climits>

namespace Media
{
namespace
{
// Sets the aspect alone: the picture isn't touched for it.
void SetAspect(PictureSteps& steps, int64_t x, int64_t y)
{
    int reducedX = 0, reducedY = 0;
    // Brings the 64-bit products down to int: 1920:1080 becomes 16:9.
    av_reduce(&reducedX, &reducedY, x, y, INT_MAX);
    steps.aspectX = reducedX;
    steps.aspectY = reducedY;
    // Stretching fills the whole size, so that the new aspect doesn't lead to bars.
    steps.placement = KaPlacement_Stretch;
}

class MediaTypeAdjustment : public With<PictureStage, IKDCrop>
{
public:
    MediaTypeAdjustment(IUnknown* outer, HRESULT*)
        : With(L"Media Type Adjustment", outer, KavoDigital::CLSID_KavoDigital_MediaTypeAdjustment)
    {
    }
    HRESULT Enable() override { return S_OK; } // what was set is always in force
    HRESULT SetCropRectangle(const RECT* rectangle, LONG aspectX, LONG aspectY) override
    {
        // Null is allowed and takes the crop away. A rectangle must hold at least one pixel and
        // have no negative corner; whether it fits the source can't be told yet.
        if (rectangle && (rectangle->left < 0 || rectangle->top < 0 || rectangle->left >= rectangle->right ||
                          rectangle->top >= rectangle->bottom))
            return E_INVALIDARG;
        return Change([&] {
            m_crop = rectangle ? *rectangle : RECT{};
            m_aspectX = aspectX;
            m_aspectY = aspectY;
        });
    }

protected:
    // The aspect is that of the whole source.
    void AddSteps(const PictureFormat& source, PictureSteps& steps) override
    {
        // Set before the early return, so that a crop also works without an aspect, and before
        // GetPart, which needs it.
        steps.crop = m_crop;
        if (m_aspectX <= 0 || m_aspectY <= 0)
            return;
        const RECT part = steps.GetPart(source);
        steps.width = part.right - part.left; // also when it turns out late that the pictures have fields
        steps.height = part.bottom - part.top;
        // The aspect of the whole source is scaled to the part that remains. With 16:9 for 720x576
        // and a crop to 720x432, this is 16*720*576 to 9*432*720, or 64:27. The casts come first
        // because such products can exceed 32 bits: 1920*1920*1080 already does.
        SetAspect(steps, int64_t(m_aspectX) * steps.width * source.height,
                  int64_t(m_aspectY) * steps.height * source.width);
    }

private:
    RECT m_crop{};
    // Zero or less in either one means that the aspect isn't touched.
    LONG m_aspectX = 0, m_aspectY = 0;
};

class ColorspaceConverter : public With<PictureStage, IKaColorspace>
{
public:
    ColorspaceConverter(IUnknown* outer, HRESULT*) : With(L"Kavo Colorspace Converter", outer, CLSID_KaColorspace) {}
    HRESULT ResetColorspace() override
    {
        return Change([&] { m_isYV12Only = false; });
    }
    HRESULT AddColorspace(KaColorspaceType type) override
    {
        // YV12 is the one type that can be asked for, and it narrows the list of outputs to that
        // format. Others are refused and leave the list as it was.
        return type == KaColorspaceType_YV12 ? Change([&] { m_isYV12Only = true; }) : E_INVALIDARG;
    }

protected:
    // No step is needed: the format chosen at the output goes into the chain in
    // PictureStage::Process, and the conversion follows from that.
    void AddSteps(const PictureFormat&, PictureSteps&) override {}
    std::vector<AVPixelFormat> GetPixelFormats() override
    {
        if (m_isYV12Only)
            return PictureStage::GetPixelFormats();
        // Best first: the receiver is offered planar 4:2:0 before the packed formats.
        return {AV_PIX_FMT_YUV420P, AV_PIX_FMT_YUYV422, AV_PIX_FMT_UYVY422, AV_PIX_FMT_BGR24, AV_PIX_FMT_BGR0};
    }

private:
    bool m_isYV12Only = false;
};

class Deinterlacer : public With<PictureStage, IKaDeinterlace>
{
public:
    Deinterlacer(IUnknown* outer, HRESULT*) : With(L"Kavo Deinterlacer", outer, CLSID_KaDeinterlace) {}
    HRESULT SetEnabled(BOOL enabled) override
    {
        return Change([&] { m_isEnabled = enabled != FALSE; });
    }
    HRESULT SetMethod(KaDeinterlaceMethod method) override
    {
        return Change([&] { m_method = method; });
    }
    HRESULT SetFieldOrder(LONG, LONG) override { return S_OK; } // each picture tells its own

protected:
    void AddSteps(const PictureFormat&, PictureSteps& steps) override
    {
        // When switched off, the field keeps the default of PictureSteps.
        if (m_isEnabled)
            steps.deinterlace = m_method;
    }

private:
    // On from the beginning, so that a graph that never touches the settings still deinterlaces.
    bool m_isEnabled = true;
    KaDeinterlaceMethod m_method = KaDeinterlace_InterpolateAdaptive;
};

// Serves FramerateConverter and VideoProcessor. The duration of a picture is counted in parts of a
// second, timeBase of them to the second: 400,000 at a base of 10,000,000 stands for 25 pictures a
// second. Without a method, or with a value of zero or less, the steps stay untouched and the rate
// remains that of the source.
void SetRate(PictureSteps& steps, LONG method, int64_t timeBase, int64_t duration)
{
    if (method == KaFramerate_None || timeBase <= 0 || duration <= 0)
        return;
    steps.frameRate = GetFrameRate(timeBase, duration);
    // Every method but this one leaves interpolation off.
    steps.isInterpolated = method == KaFramerate_Interpolate;
}

class FramerateConverter : public With<PictureStage, IKaFramerateConversion>
{
public:
    FramerateConverter(IUnknown* outer, HRESULT*) : With(L"FrameRate Converter", outer, CLSID_KaFramerate) {}
    HRESULT SetFrameDuration(REFERENCE_TIME duration) override
    {
        // Zero is allowed and turns the conversion off, since SetRate then returns early.
        return duration >= 0 ? Change([&] { m_duration = duration; }) : E_INVALIDARG;
    }
    HRESULT SetMethod(KaFramerateConversionMethod method) override
    {
        return Change([&] { m_method = method; });
    }

protected:
    void AddSteps(const PictureFormat&, PictureSteps& steps) override
    {
        // The denominator of the media time base is the number of REFERENCE_TIME units in a
        // second, the unit of m_duration.
        SetRate(steps, m_method, MediaTimeBase.den, m_duration);
    }

private:
    REFERENCE_TIME m_duration = 0;
    KaFramerateConversionMethod m_method = KaFramerate_Standard;
};

class Resizer : public With<PictureStage, IKaResize>
{
public:
    Resizer(IUnknown* outer, HRESULT*) : With(L"Kavo Resize", outer, CLSID_KaResize) {}
    HRESULT SetTarget(LONG width, LONG height, LONG aspectX, LONG aspectY, KaResizeMethod method,
                      KaFramePlacement placement) override
    {
        // Zero passes, as it is also the value before any target is set.
        if (width < 0 || height < 0)
            return E_INVALIDARG;
        // All six values are replaced in one step under the lock, so that no reader sees half of
        // an old target and half of a new one.
        return Change([&] { m_target = {width, height, aspectX, aspectY, method, placement}; });
    }
    HRESULT GetTarget(LONG* width, LONG* height, LONG* aspectX, LONG* aspectY, KaResizeMethod* method,
                      KaFramePlacement* placement) override
    {
        // All pointers are tested before the first is written to, so that a failed call leaves the
        // caller's variables alone.
        if (!width || !height || !aspectX || !aspectY || !method || !placement)
            return E_POINTER;
        const CAutoLock lock(&m_settingsLock);
        *width = m_target.width;
        *height = m_target.height;
        *aspectX = m_target.aspectX;
        *aspectY = m_target.aspectY;
        *method = m_target.method;
        *placement = m_target.placement;
        return S_OK;
    }

protected:
    void AddSteps(const PictureFormat&, PictureSteps& steps) override
    {
        steps.width = m_target.width;
        steps.height = m_target.height;
        steps.aspectX = m_target.aspectX;
        steps.aspectY = m_target.aspectY;
        steps.method = m_target.method;
        steps.placement = m_target.placement;
    }

private:
    struct
    {
        LONG width, height, aspectX, aspectY;
        KaResizeMethod method;
        KaFramePlacement placement;
    } m_target{0, 0, 0, 0, KaResize_Bicubic, KaPlacement_Letterbox};
};

class VideoProcessor : public With<PictureStage, IKaVideoProc>
{
public:
    VideoProcessor(IUnknown* outer, HRESULT*) : With(L"KavoVideoProc", outer, CLSID_KaVideoProc) {}
    HRESULT SetConfig(KaVideoProcConfig* config) override
    {
        if (!config)
            return E_POINTER;
        // The structure is copied, so the caller may reuse its own afterwards. Only negative sizes
        // are refused here; the other fields are judged in AddSteps, where unknown values fall
        // back to a default.
        return config->width < 0 || config->height < 0 ? E_INVALIDARG : Change([&] { m_config = *config; });
    }

protected:
    void AddSteps(const PictureFormat& source, PictureSteps& steps) override
    {
        // Indexed by the resize number of the configuration. The first entry is never read, as the
        // test asks for more than 0; it keeps the others at their numbers. So 3 gives Lanczos,
        // while 0, 5 or a negative number leaves the method as it was.
        constexpr KaResizeMethod methods[] = {KaResize_Bicubic, KaResize_Bilinear, KaResize_Bicubic, KaResize_Lanczos,
                                              KaResize_SuperResolution};
        if (m_config.resize > 0 && m_config.resize < static_cast<LONG>(std::size(methods)))
            steps.method = methods[m_config.resize];
        // Stands after the table, so that it wins over the resize number.
        if (m_config.aisrModel) // no model runs here: the sharpest method stands in
            steps.method = KaResize_Lanczos;
        // Only 1 stretches; any other number gives bars.
        steps.placement = m_config.placement == 1 ? KaPlacement_Stretch : KaPlacement_Letterbox;
        steps.width = m_config.width;
        steps.height = m_config.height;
        // The configuration holds the shape of one pixel, but the steps want that of the whole
        // picture, so it is multiplied by the size. Pixels of 64:45 at 720x576 give 46080:25920,
        // or 16:9. A side of 0 is taken from the source. Unless both numbers are positive, the
        // aspect isn't set.
        if (m_config.pixelAspectX > 0 && m_config.pixelAspectY > 0)
        {
            int x = 0, y = 0;
            av_reduce(&x, &y, int64_t(m_config.pixelAspectX) * (m_config.width ? m_config.width : source.width),
                      int64_t(m_config.pixelAspectY) * (m_config.height ? m_config.height : source.height), INT_MAX);
            steps.aspectX = x;
            steps.aspectY = y;
        }
        SetRate(steps, m_config.frameRateMethod, m_config.timeBase, m_config.frameDuration);
        // Written in every case: numbers other than 2 and 4 give weave, which leaves both fields
        // in one picture.
        steps.deinterlace = m_config.deinterlace == 2   ? KaDeinterlace_Blend
                            : m_config.deinterlace == 4 ? KaDeinterlace_MotionAdaptive
                                                        : KaDeinterlace_Weave;
    }

private:
    KaVideoProcConfig m_config{};
};

class Watermark : public With<PictureStage, IKDWatermark>
{
public:
    Watermark(IUnknown* outer, HRESULT*) : With(L"Watermark", outer, CLSID_WatermarkFilter) {}
    HRESULT PutSettings(KDWatermarkSettings* settings) override
    {
        constexpr ULONG fromStream = 2;
        if (!settings)
            return E_POINTER;
        // The size must match exactly, so that a structure of another layout is turned away before
        // its other fields are used.
        if (settings->size != sizeof(KDWatermarkSettings) || settings->sourceKind != fromStream || !settings->stream)
            return E_INVALIDARG;
        // Takes a reference of its own before the lock. After the swap this variable holds the old
        // stream, which is thus released only when Change has let go of the lock.
        CComPtr<IStream> stream(settings->stream);
        return Change([&] {
            m_stream.Swap(stream);
            m_place = {settings->left, settings->top, settings->right, settings->bottom};
            m_isEnabled = settings->enabled != 0;
        });
    }

protected:
    // The mark changes neither size nor format, so there is nothing to say here. Loading it is
    // left to AddDetails, which is asked once for a run and not with every question about outputs.
    void AddSteps(const PictureFormat&, PictureSteps&) override {}
    void AddDetails(const PictureFormat& result, REFERENCE_TIME, PictureSteps& steps) override
    {
        if (!m_isEnabled)
            return;
        FramePtr picture;
        // Process holds the settings lock around this call, so PutSettings can't exchange the
        // stream while it is being read.
        const HRESULT hr = LoadPicture(m_stream, &picture);
        // AddDetails returns nothing, so a mark that can't be loaded is reported by throwing; the
        // call runs inside the Guarded block of Process.
        if (FAILED(hr))
            AtlThrow(hr);
        steps.mark = std::move(picture);
        steps.markPlace = m_place;
        // Taken from the result and not from the source, so that the mark gets the matrix of the
        // pictures it is laid on.
        steps.markMatrix = GetSourceColors(result).matrix;
    }

private:
    CComPtr<IStream> m_stream;
    RECT m_place{};
    bool m_isEnabled = false;
};

// Also made outside of a graph, for its list of files.
class SubtitleStage : public With<PictureStage, IKaSubtitleFilter>
{
public:
    SubtitleStage(IUnknown* outer, HRESULT*) : With(L"Kavo Subtitle", outer, CLSID_KaSubtitle) {}
    HRESULT AddFile(BSTR path, LONGLONG begin, LONGLONG end, LONG delay) override
    {
        if (!path || !*path)
            return E_INVALIDARG;
        // Growing the list or copying the path can throw, hence Guarded; setters of plain numbers
        // do without it. Files are appended, and the last one is what SetFramerateConversion works
        // on.
        return Guarded([&] { return Change([&] { m_files.push_back({path, begin, end, delay}); }); });
    }
    HRESULT GetEntryCount(LONG* count) override
    {
        if (!count)
            return E_POINTER;
        const CAutoLock lock(&m_settingsLock);
        *count = static_cast<LONG>(m_files.size());
        return S_OK;
    }
    HRESULT GetEntryName(LONG index, BSTR* name) override
    {
        if (!name)
            return E_POINTER;
        *name = nullptr;
        // The index is tested for being negative before the cast, which would turn -1 into a huge
        // number. The caller gets a copy of the path and has to free it as any BSTR.
        return Guarded([&] {
            const CAutoLock lock(&m_settingsLock);
            return index >= 0 && static_cast<size_t>(index) < m_files.size()
                       ? CComBSTR(m_files[static_cast<size_t>(index)].path).CopyTo(name)
                       : E_INVALIDARG;
        });
    }
    HRESULT SetFontColor(ULONG color) override
    {
        return Change([&] { m_font.color = color; });
    }
    HRESULT SetFontName(const WCHAR* name) override
    {
        if (!name || !*name)
            return E_INVALIDARG;
        return Guarded([&] { return Change([&] { m_font.name = name; }); });
    }
    HRESULT SetFontSize(FLOAT size) override
    {
        // The comparison also turns away a value that isn't a number, as it is false for those.
        return size > 0 ? Change([&] { m_font.size = static_cast<double>(size); }) : E_INVALIDARG;
    }
    HRESULT SetFramerateConversion(double from, double to) override
    {
        // Works on the file added last, so it has to follow the AddFile of that file and come
        // before the next one. Without any file there is nothing to set the rates on.
        const CAutoLock lock(&m_settingsLock);
        if (m_files.empty())
            return E_UNEXPECTED;
        m_files.back().fromRate = from;
        m_files.back().toRate = to;
        return S_OK;
    }

protected:
    void AddSteps(const PictureFormat&, PictureSteps&) override {}
    void AddDetails(const PictureFormat& result, REFERENCE_TIME start, PictureSteps& steps) override
    {
        // Subtitle files count from the start of the source, but pictures from the start of the
        // segment. With a start of 60 s, a line at 62 s belongs to the picture at 2 s.
        const HRESULT hr = AddSubtitles(m_files, m_font, start, result, &steps);
        if (FAILED(hr))
            AtlThrow(hr);
    }

private:
    // The place in this list is the index that GetEntryName takes. Entries are only ever added, so
    // an index stays valid for the life of the filter.
    std::vector<SubtitleFile> m_files;
    SubtitleFont m_font;
};

// The id and name of each row repeat those that the class passes on in its constructor, so a
// change has to be made in both places.
const ClassRegistration registration(std::vector<ClassEntry>{
    {KavoDigital::CLSID_KavoDigital_MediaTypeAdjustment, CreateComponent<MediaTypeAdjustment>,
     L"Media Type Adjustment"},
    {CLSID_KaColorspace, CreateComponent<ColorspaceConverter>, L"Kavo Colorspace Converter", 0x200000},
    {CLSID_KaDeinterlace, CreateComponent<Deinterlacer>, L"Kavo Deinterlacer"},
    {CLSID_KaFramerate, CreateComponent<FramerateConverter>, L"FrameRate Converter"},
    {CLSID_KaResize, CreateComponent<Resizer>, L"Kavo Resize"},
    {CLSID_KaVideoProc, CreateComponent<VideoProcessor>, L"KavoVideoProc"},
    {CLSID_WatermarkFilter, CreateComponent<Watermark>, L"Watermark"},
    {CLSID_KaSubtitle, CreateComponent<SubtitleStage>, L"Kavo Subtitle"}});
} // namespace
} // namespace Media
