// The family's filters: class ids, the interfaces they are set up with, and their records. Slots count the three
// methods of IUnknown as 0 to 2.
#pragma once

#include <KavoSlot.h>
#include <dshow.h>

// -------------------------------------------------------------------------------------------- found on many filters
struct IDataFlowControl : IUnknown
{
    static constexpr IID iid = "{425E4188-0E62-4FB8-9144-151D10B2A2AC}"_guid;
    // The sample being delivered is still finished, so one may arrive downstream after this call.
    virtual HRESULT PauseDataFlow() = 0; // the delivering thread waits after the current sample
    virtual HRESULT ResumeDataFlow() = 0;
};
namespace KavoDigital
{
// SetLanguageInfo and GetLanguageInfo aren't virtual. They take no slots and only forward, so an
// implementer writes just the two virtual methods.
struct IKDLanguage : IUnknown
{
    static constexpr IID iid = "{4411A710-F481-42C8-AF7F-7CA9C4F97DEE}"_guid;
    virtual HRESULT SetLanguage(const WCHAR* language, const WCHAR* name) = 0; // null: unchanged
    // The pointers lead into the pin's own memory. Don't free them, and copy the texts if they
    // have to outlast the pin or a later SetLanguage.
    virtual HRESULT GetLanguage(const WCHAR** language, const WCHAR** name) = 0; // the pin's own texts
    HRESULT SetLanguageInfo(const WCHAR* language, const WCHAR* name) { return SetLanguage(language, name); }
    HRESULT GetLanguageInfo(const WCHAR** language, const WCHAR** name) { return GetLanguage(language, name); }
};
} // namespace KavoDigital
struct IKavoFilterSettings : IUnknown
{
    static constexpr IID iid = "{047F48BA-BFCC-411A-A7AC-54094E6D97C8}"_guid;
    virtual HRESULT SetSetting(INT id, INT value) = 0;
};
// GetChapterCount is in slot 7 and GetChapter in slot 13. The name and language come back as
// BSTRs, which the caller frees with SysFreeString.
struct IKavoChapters : IUnknown
{
    static constexpr IID iid = "{DDEF5F04-8E26-4F27-A757-6A685721099B}"_guid;
    KAVO_SLOT(3)
    KAVO_SLOT(4)
    KAVO_SLOT(5)
    KAVO_SLOT(6)
    virtual HRESULT GetChapterCount(LONG* count) = 0;
    KAVO_SLOT(8)
    KAVO_SLOT(9)
    KAVO_SLOT(10)
    KAVO_SLOT(11)
    KAVO_SLOT(12)
    virtual HRESULT GetChapter(LONG index, BSTR* name, BSTR* language, LONGLONG* start, LONGLONG* end) = 0; // 100 ns
};

// --------------------------------------------------------------------------------------------------------- sources
inline constexpr CLSID CLSID_KavoFileSource = "{065C46E9-C13D-4245-9675-0C0B7BDFC2F3}"_guid;
inline constexpr CLSID CLSID_WMAsfReader = "{187463A0-5BB7-11D3-ACBE-0080C75E246E}"_guid;
inline constexpr CLSID CLSID_KavoPhotoSource = "{D764FB17-666B-499A-99CD-809CB3C976EB}"_guid;
// Asked for, never there
inline constexpr CLSID CLSID_KavoSeamlessAudioSource = "{D457BFFE-DDD2-417E-872D-C9C9F80F43EA}"_guid;
// Creating one of these has to be an attempt whose failure is expected, with another source to
// fall back on.
inline constexpr CLSID CLSID_KavoAudioCDFilter = "{A02B494A-FBE9-4CCD-A07F-3748625CF28A}"_guid;
inline constexpr CLSID CLSID_TiVoSource = "{A65FA79B-2D2C-42BD-BAB2-D474B8F01248}"_guid;
inline constexpr CLSID CLSID_StreamBufferSource = "{C9F5FE02-F851-4EB5-99EE-AD602AF1E619}"_guid;
struct IKavoIStreamFileSource : IUnknown
{
    static constexpr IID iid = "{2DBDA901-72DD-465D-9EFE-95A448AF873C}"_guid;
    // The counterpart for streams of IFileSourceFilter::Load, with an IStream in place of the path
    // and the same media type argument.
    virtual HRESULT OpenStream(IStream* stream, const AM_MEDIA_TYPE* type) = 0;
};
struct IKavoIStreamFileSourceFlag : IUnknown
{
    static constexpr IID iid = "{A127AC2B-144E-4FF5-801E-00294A734B64}"_guid;
    virtual HRESULT SetFlag(INT id, INT value) = 0;
};
inline constexpr CLSID CLSID_KMStreamAddressProvider = "{3AB164CB-BD06-440B-A475-79387CAB8B13}"_guid;
// Turns a stream or a path into a text address, for components that can only be given a name. The
// caller frees the returned BSTR.
struct IKMStreamAddressProvider : IUnknown
{
    static constexpr IID iid = "{3B0894CC-4B27-43C2-A371-FB0661AE0416}"_guid;
    virtual HRESULT GetAddressForStream(IStream* stream, BSTR* address) = 0;
    virtual HRESULT GetAddressForPath(BSTR path, BSTR* address) = 0;
};

// The engine implements this and the source filter calls it, so the order of the methods is a
// binary contract between the two. Adding, removing or moving one breaks the other side without a
// compiler error.
struct IKMMAAudioSampleSequence : IUnknown // the engine's
{
    static constexpr IID iid = "{AD02DA6F-EE77-42F6-B345-EE690564EC5D}"_guid;
    virtual HRESULT GetFormat(LONG* sampleRate, LONG* channels, LONG* bitsPerSample) = 0;
    // Counts are in frames, not bytes: 1024 frames of 16-bit stereo are 1024 * 2 * 2 = 4096 bytes.
    // The number delivered comes back in read and may differ from the number asked for; the end
    // has its own query.
    virtual HRESULT Read(LONG frames, IUnknown* sample, LONG* read) = 0; // the sample object has its data in slot 3
    virtual HRESULT SetPosition(LONGLONG position) = 0;
    virtual HRESULT GetPosition(LONGLONG* position) = 0;
    virtual HRESULT GetLength(LONGLONG* length) = 0;
    // VARIANT_BOOL has -1 for true, so test against VARIANT_FALSE and don't compare with 1 or
    // TRUE.
    virtual HRESULT IsEndOfSequence(VARIANT_BOOL* end) = 0;
};
// SetSequence is in slot 12, after nine placeholders. It connects the engine's sequence to the
// source filter.
struct IKMLpcmSourceSequence : IUnknown
{
    static constexpr IID iid = "{9C7BCE78-7351-44BB-A12C-F2600FBB838F}"_guid;
    KAVO_SLOT(3)
    KAVO_SLOT(4)
    KAVO_SLOT(5)
    KAVO_SLOT(6)
    KAVO_SLOT(7)
    KAVO_SLOT(8)
    KAVO_SLOT(9)
    KAVO_SLOT(10)
    KAVO_SLOT(11)
    virtual HRESULT SetSequence(IKMMAAudioSampleSequence* sequence) = 0;
};
// The format goes over in three separate calls, in slots 3, 5 and 7. Channels come first here,
// whereas IKMMAAudioSampleSequence::GetFormat returns the sample rate first; both are LONG, so
// swapped values would compile.
struct IKMLpcmSourceFormat : IUnknown
{
    static constexpr IID iid = "{9400E7AA-ABFB-473C-BA36-373464487066}"_guid;
    virtual HRESULT SetChannels(LONG channels) = 0;
    KAVO_SLOT(4)
    virtual HRESULT SetSampleRate(LONG sampleRate) = 0;
    KAVO_SLOT(6)
    virtual HRESULT SetBitsPerSample(LONG bits) = 0;
};
struct IKMLpcmSourceGracenote : IUnknown
{
    static constexpr IID iid = "{F4BA2456-5612-4B50-A7A3-679BFB6DE32E}"_guid;
    virtual HRESULT SetConfiguration(IUnknown* configuration) = 0;
};

// ------------------------------------------------------------------------------------------------------- splitters
inline constexpr CLSID CLSID_KavoMP4Splitter = "{E5DE60A7-8C6A-4D84-8F6E-DDA41935161E}"_guid;
inline constexpr CLSID CLSID_KavoMPEG2Splitter = "{775A0198-C348-4C22-B339-E7EF14C72CA9}"_guid;
inline constexpr CLSID CLSID_KavoOggSplitter = "{E5C438A0-3224-4019-A442-A68D6838E792}"_guid;
inline constexpr CLSID CLSID_KavoFLVSplitter = "{540B80BB-1744-4B2B-8F63-673ABFBBB5FC}"_guid;
inline constexpr CLSID CLSID_KavoMKVSplitter = "{10000001-BA81-4F53-B8C3-5BA0C6643688}"_guid;
inline constexpr CLSID CLSID_KavoESParser = "{6C2DA972-C8F1-4124-9C08-A4535B2D20CF}"_guid;
inline constexpr CLSID CLSID_AviSplitter = "{1B544C20-FD0B-11CE-8C63-00AA0044B51E}"_guid;
inline constexpr CLSID CLSID_WaveParser = "{D51BD5A1-7548-11CF-A520-0080C77EF58A}"_guid;
inline constexpr CLSID CLSID_KavoDVSplitter = "{FD000F57-10FA-4358-8512-8A6B7A3146A2}"_guid;
// Asked for, never there
inline constexpr CLSID CLSID_KavoSMVSplitter = "{6741C9BA-5755-42E0-9728-9C410B8146FC}"_guid;
inline constexpr CLSID CLSID_MidiParser = "{D51BD5A2-7548-11CF-A520-0080C77EF58A}"_guid;
inline constexpr CLSID CLSID_MPEG1Splitter = "{336475D0-942A-11CE-A870-00AA002FEAB5}"_guid;
inline constexpr CLSID CLSID_MPEG2Demultiplexer = "{AFB6C280-2C41-11D3-8A60-0000F81E0E4A}"_guid;

// -------------------------------------------------------------------------------------------------------- decoding
struct IKaConfigurationCallbacks : IUnknown // the engine's
{
    static constexpr IID iid = "{696F13ED-9B00-4767-A9A9-A182385FB708}"_guid;
    // Only this call can turn a filter down, so success has to be returned for class ids the
    // engine doesn't care about.
    virtual HRESULT BeforeFilterAdded(const CLSID* clsid) = 0; // a failure: not this one
    virtual HRESULT AfterFilterAdded(const CLSID* clsid, IBaseFilter* filter) = 0;
    virtual HRESULT PostConfigureFilter(const CLSID* clsid, IBaseFilter* filter, LONG_PTR data) = 0;
    // Both reserved notifications are pure virtual and hold slots 6 and 7. An implementing class
    // has to define them even if they do nothing.
    virtual HRESULT ReservedNotification1(LONG_PTR a, LONG_PTR b, LONG_PTR c) = 0;
    virtual HRESULT ReservedNotification2(LONG_PTR a, LONG_PTR b) = 0;
};
inline constexpr CLSID CLSID_KaDSSrcGraphBuilder = "{448B4617-3F4B-4DCA-8911-9482DB4F1B34}"_guid;
// SetFiltergraph and AddCallbacks come before Decode: the graph is where the filters go, and
// callbacks added later would miss those already inserted. Decode takes the pins to be decoded and
// answers with an enumerator of the resulting pins, which the caller releases.
struct IKaDSSrcGraphBuilder : IUnknown
{
    static constexpr IID iid = "{82284714-2C87-4384-B6D6-A3E04504F0FC}"_guid;
    KAVO_SLOT(3)
    KAVO_SLOT(4)
    KAVO_SLOT(5)
    KAVO_SLOT(6)
    virtual HRESULT SetFiltergraph(IGraphBuilder* graph) = 0;
    KAVO_SLOT(8)
    virtual HRESULT AddCallbacks(IKaConfigurationCallbacks* callbacks) = 0;
    KAVO_SLOT(10)
    KAVO_SLOT(11)
    virtual HRESULT Decode(IEnumPins* in, IEnumPins** out) = 0;
};
inline constexpr CLSID CLSID_ChangeableEnumPins = "{E9F8570B-C6B3-4B5E-8D6B-9A606517B1AE}"_guid;
// An enumerator that the caller fills itself. As it derives from IEnumPins, it can be passed
// straight to Decode as the input. The four methods of IEnumPins take slots 3 to 6, so Add is in
// slot 7.
struct IChangeableEnumPins : IEnumPins
{
    static constexpr IID iid = "{6982BF55-81F1-4D34-B865-82D7B6D961C3}"_guid;
    virtual HRESULT Add(IPin* pin) = 0;
};
inline constexpr CLSID CLSID_KavoAudioDecoder2 = "{090A8B7A-6EA9-4426-830F-665E9B4420B4}"_guid;
inline constexpr CLSID CLSID_KavoVideoDecoderNew = "{F0016656-2D9F-48AD-86A3-A162A3DF4D32}"_guid;
inline constexpr CLSID CLSID_KavoVideoDecoderOld = "{F8777E65-5755-4E49-9237-8D98F0C2499F}"_guid;
// Asked for, never there
inline constexpr CLSID CLSID_KavoAudioDecoder = "{138130AF-A79B-45D5-B4AA-87697457BA87}"_guid;
inline constexpr CLSID CLSID_KavoVideoDecoderHD = "{8E7AD997-9170-4EFE-826F-BA52DD9160B3}"_guid;
inline constexpr CLSID CLSID_SystemVideoDecoder = "{212690FB-83E5-4526-8FD7-74478B7939CD}"_guid;
inline constexpr CLSID CLSID_KavoQuicktimeAudioDecoder = "{05E032C2-C4D8-4F21-8272-5179BAAE41B7}"_guid;
inline constexpr CLSID CLSID_KavoQuicktimeVideoDecoder = "{8F7A50F6-6B6D-4C26-81CE-92CCBC3E411F}"_guid;
inline constexpr CLSID CLSID_AVIDec = "{CF49D4E0-1115-11CE-B03A-0020AF0BA770}"_guid;
inline constexpr CLSID CLSID_ACMWrapper = "{6A08CF80-0E18-11CF-A24D-0020AFD79767}"_guid;
// For protected recordings: each is found through a device category and serves pins of one subtype.
inline constexpr CLSID CLSID_DecryptTagging = "{C4C4C4F2-0049-4E2B-98FB-9537F6CE516D}"_guid;
inline constexpr GUID CATEGORY_DecryptTagging = "{C4C4C4FC-0049-4E2B-98FB-9537F6CE516D}"_guid;
inline constexpr GUID MEDIASUBTYPE_DecryptTagging = "{C4C4C4D0-0049-4E2B-98FB-9537F6CE516D}"_guid;
// A second set of the same form. Its subtype must not be paired with the category above, or the
// pin would be offered to a filter that doesn't serve it.
inline constexpr CLSID CLSID_PBDADTFilter = "{09144FD6-BB29-11DB-96F1-005056C00008}"_guid;
inline constexpr GUID CATEGORY_PBDADTFilter = "{4A56AF32-C21F-11DB-96FA-005056C00008}"_guid;
inline constexpr GUID MEDIASUBTYPE_PBDADTFilter = "{46ADBD28-6FD0-4796-93B2-155C51DC048D}"_guid;
struct IFallbackHandling : IUnknown
{
    static constexpr IID iid = "{31BA6C97-D6A3-4005-A984-6D66EDAC2864}"_guid;
    // A BOOL of Windows, as in the other switches of this section, not the VARIANT_BOOL of the
    // engine's interfaces.
    virtual HRESULT SetAbortOnMissingFallback(BOOL abort) = 0;
};
struct IVideoDecoderDXVA : IUnknown
{
    static constexpr IID iid = "{B5F6BB08-6E01-456D-8967-DA5B0F769B64}"_guid;
    virtual HRESULT SetEnabled(BOOL enabled) = 0;
};
struct ISubpictureDisplay : IUnknown
{
    static constexpr IID iid = "{94656E09-DF12-44A1-B97D-371F66B08D40}"_guid;
    virtual HRESULT FirstMode() = 0;
    virtual HRESULT SecondMode() = 0;
};

// ------------------------------------------------------------------------------------------------- sound processor
inline constexpr CLSID CLSID_KaSoundProc = "{F162AD9F-87DC-49AE-B697-F688E51D4E9D}"_guid;
inline constexpr CLSID CLSID_KaSoundSwitch = "{0467531F-455B-4EDB-826D-F0BD37F09483}"_guid;
// The calls sit in slots 4, 6 and 8. A WAVEFORMATEX may be followed by cbSize more bytes, so the
// pointer has to lead to the whole format and not to a copy of its fixed part.
struct IKaSoundProcOutput : IUnknown
{
    static constexpr IID iid = "{69BB27D5-9B6F-492C-A853-0B2F577C8748}"_guid;
    KAVO_SLOT(3)
    virtual HRESULT SetOutputFormat(WAVEFORMATEX* format) = 0;
    KAVO_SLOT(5)
    virtual HRESULT SetAmpFactor(FLOAT factor) = 0;
    KAVO_SLOT(7)
    virtual HRESULT EnableConversion(BOOL enable) = 0;
};
// The mix modes travel as plain LONG, so the compiler won't notice an up-mix code passed to
// SetDownMixMode. Of KaMixMode, 502 to 504 are for mixing up and 505 to 512 for mixing down.
struct IKaSoundProcMixer : IUnknown
{
    static constexpr IID iid = "{E54E02D7-A077-4E32-8740-61D584C40AA8}"_guid;
    virtual HRESULT SetSpeakerConfig(BOOL headphone, DWORD mask) = 0;
    virtual HRESULT SetUpMixMode(LONG reserved, LONG code) = 0;
    virtual HRESULT SetDownMixMode(LONG reserved, LONG code) = 0;
};
struct IKaSoundProcRealtime : IUnknown
{
    static constexpr IID iid = "{1B4E1E82-CA5D-4F23-9529-7470FF2ED30F}"_guid;
    KAVO_SLOT(3)
    virtual HRESULT SetRealtime(LONG on) = 0;
};
enum KaMixMode : LONG
{
    // None is 501, not 0, so a zeroed variable is no valid mode.
    KaMix_None = 501,
    KaUpMix_Plain = 502,
    KaUpMix_Music = 503,
    KaUpMix_Movie = 504,
    KaDownMix_Music = 505,
    KaDownMix_MusicMaxx = 506,
    KaDownMix_Movie = 507,
    KaDownMix_MovieMaxx = 508,
    KaDownMix_Headphone = 509,
    KaDownMix_HeadphoneMaxx = 510,
    KaDownMix_VirtualSpeaker = 511,
    KaDownMix_VirtualSpeakerMaxx = 512,
};

// --------------------------------------------------------------------------------------------------- video filters
enum KaColorspaceType : LONG
{
    KaColorspaceType_YV12 = 1,
};
// Weave is 0 but still a method. Switching the filter off is a separate matter, done with
// IKaDeinterlace::SetEnabled.
enum KaDeinterlaceMethod : LONG
{
    KaDeinterlace_Weave = 0,
    KaDeinterlace_Blend = 1,
    KaDeinterlace_Interpolate = 2,
    KaDeinterlace_InterpolateAdaptive = 3,
    KaDeinterlace_MotionAdaptive = 4,
};
enum KaFramerateConversionMethod : LONG
{
    KaFramerate_None = 0,
    KaFramerate_Standard = 1,
    KaFramerate_Interpolate = 2,
};
enum KaFramePlacement : LONG
{
    KaPlacement_Letterbox = 0,
    KaPlacement_Stretch = 1,
    KaPlacement_PanAndScan = 2,
};
// KaVideoProcConfig::resize numbers these methods differently: bilinear is 0 here and 1 there,
// super resolution 6 here and 4 there. Adding one isn't a general conversion.
enum KaResizeMethod : LONG
{
    KaResize_Bilinear = 0,
    KaResize_Bicubic = 1,
    KaResize_Lanczos = 2,
    KaResize_SimpleBilinear = 3,
    KaResize_SimpleBicubic = 4,
    KaResize_SimpleLanczos = 5,
    KaResize_SuperResolution = 6,
};

namespace KavoDigital
{
inline constexpr CLSID CLSID_KavoDigital_MediaTypeAdjustment = "{00000011-E965-440D-9C3E-E04704629F99}"_guid;
inline constexpr CLSID CLSID_KavoDigital_DMOWrapper = "{00000014-E965-440D-9C3E-E04704629F99}"_guid;
} // namespace KavoDigital
// SetCropRectangle is in slot 6 and separate from Enable. Its aspect describes the picture before
// cropping: a 16:9 source is passed as 16 and 9 even if the crop leaves a wider picture.
struct IKDCrop : IUnknown
{
    static constexpr IID iid = "{DA683E3E-C644-46A3-AAEB-23A60B5BADC5}"_guid;
    virtual HRESULT Enable() = 0;
    KAVO_SLOT(4)
    KAVO_SLOT(5)
    // Edges in source pixels, display aspect of the uncropped source; null rectangle: only the aspect changes.
    virtual HRESULT SetCropRectangle(const RECT* rectangle, LONG aspectX, LONG aspectY) = 0;
};
inline constexpr CLSID CLSID_KaColorspace = "{43853932-E07F-41F3-97F8-9596B96BE782}"_guid;
// The accepted types are built up by calls: ResetColorspace first, then AddColorspace once for
// each type. Without the reset, earlier types could stay in the list.
struct IKaColorspace : IUnknown
{
    static constexpr IID iid = "{C50D7E90-6771-4184-B6B2-1342ECD675FD}"_guid;
    virtual HRESULT ResetColorspace() = 0;
    virtual HRESULT AddColorspace(KaColorspaceType type) = 0;
};
inline constexpr CLSID CLSID_KaDeinterlace = "{7B06BD3A-A226-4268-B9FF-3175C567EB0B}"_guid;
// Enabling, method and field order are three independent calls in slots 3, 5 and 7, so choosing a
// method doesn't by itself say whether the filter is on.
struct IKaDeinterlace : IUnknown
{
    static constexpr IID iid = "{F9D58CCC-FE63-4306-9B99-5C44CC7BB8B1}"_guid;
    virtual HRESULT SetEnabled(BOOL enabled) = 0;
    KAVO_SLOT(4)
    virtual HRESULT SetMethod(KaDeinterlaceMethod method) = 0;
    KAVO_SLOT(6)
    virtual HRESULT SetFieldOrder(LONG order, LONG reserved) = 0;
};
inline constexpr CLSID CLSID_KaFramerate = "{7E6348C9-3315-4B81-8E66-129BBC6F446F}"_guid;
// The duration is in units of 100 ns: 25 frames per second are 10000000 / 25 = 400000, and
// 30000/1001 frames per second round to 333667.
struct IKaFramerateConversion : IUnknown
{
    static constexpr IID iid = "{D89C8A20-258F-43BB-8DEA-BD145EEDFDD2}"_guid;
    virtual HRESULT SetFrameDuration(REFERENCE_TIME duration) = 0;
    KAVO_SLOT(4)
    virtual HRESULT SetMethod(KaFramerateConversionMethod method) = 0;
};
inline constexpr CLSID CLSID_KaResize = "{3D0A27C9-B4D6-487B-AFE4-E3CABD4B81F9}"_guid;
// Size, aspect, method and placement are set in one call, so a caller that wants to change just
// one reads the rest with GetTarget first. That is in slot 5, not next to SetTarget.
struct IKaResize : IUnknown
{
    static constexpr IID iid = "{A2EEFBFB-CB52-4376-B625-B51D8EA0BDAC}"_guid;
    virtual HRESULT SetTarget(LONG width, LONG height, LONG aspectX, LONG aspectY, KaResizeMethod method,
                              KaFramePlacement placement) = 0;
    KAVO_SLOT(4)
    virtual HRESULT GetTarget(LONG* width, LONG* height, LONG* aspectX, LONG* aspectY, KaResizeMethod* method,
                              KaFramePlacement* placement) = 0;
};
inline constexpr CLSID CLSID_KaVideoProc = "{ED28721A-AF98-463B-972C-7708E4CC3B1A}"_guid;
// One record holds the work of the separate resize, frame rate and deinterlace filters, with codes
// of its own. The enums above can't be stored here unconverted: blend is 1 in KaDeinterlaceMethod
// and 2 here, while motion adaptive is 4 in both.
struct KaVideoProcConfig
{
    LONG reserved0[4];
    LONG resize;    // 1 bilinear, 2 bicubic, 3 lanczos, 4 super resolution, 0 other
    LONG placement; // 1 stretch, 0 other
    LONG reserved1[2];
    LONG width, height;
    // This is the shape of a pixel, not of the picture. A 720 x 576 picture shown at 16:9 has 16/9
    // * 576/720 = 64/45.
    LONG pixelAspectX, pixelAspectY;
    LONG reserved2[2];
    LONG frameRateMethod; // 1 standard, 2 interpolate
    // The frame time takes two numbers here, unlike the single 100 ns value of
    // IKaFramerateConversion::SetFrameDuration.
    LONG timeBase, frameDuration;
    LONG reserved3[3];
    LONG deinterlace; // 1 weave, 2 blend, 4 motion adaptive, 0 off or other
    LONG reserved4[2];
    LONG aisrHardware, aisrModel;
    // The two halves have the types of LowPart and HighPart in the Windows LUID, so an adapter's
    // LUID can be copied over field by field.
    DWORD aisrLuidLow;
    LONG aisrLuidHigh;
    LONG aisrEngine;
};
// The record carries no size or version, so a shifted field would be read as another setting. The
// offsets are checked after each reserved gap; for example, 32 for width is four reserved, two
// used and two reserved LONGs.
static_assert(sizeof(KaVideoProcConfig) == 112 && offsetof(KaVideoProcConfig, width) == 32 &&
              offsetof(KaVideoProcConfig, frameRateMethod) == 56 && offsetof(KaVideoProcConfig, deinterlace) == 80 &&
              offsetof(KaVideoProcConfig, aisrHardware) == 92);
struct IKaVideoProc : IUnknown
{
    static constexpr IID iid = "{07D39A8D-B849-4E27-AEC9-E34B1A2A6BA1}"_guid;
    KAVO_SLOT(3)
    virtual HRESULT SetConfig(KaVideoProcConfig* config) = 0;
};
inline constexpr CLSID CLSID_WatermarkFilter = "{0000000D-E965-440D-9C3E-E04704629F99}"_guid;
#pragma pack(push, 4)
// The caller fills in size. As the stream isn't counted, the caller has to hold its own reference
// for as long as the filter may read from it.
struct KDWatermarkSettings
{
    ULONG size;       // 288
    ULONG sourceKind; // 2: stream
    IStream* stream;  // not counted
    BYTE reserved[252];
    LONG left, top, right, bottom;
    LONG enabled;
};
#pragma pack(pop)
// Both numbers need 8-byte pointers: 4 + 4 + 8 + 252 puts left at 268, and five more LONGs end at
// 288. With 4-byte pointers left would move to 264 and the build would stop here.
static_assert(sizeof(KDWatermarkSettings) == 288 && offsetof(KDWatermarkSettings, left) == 268);
struct IKDWatermark : IUnknown
{
    static constexpr IID iid = "{54C90D90-1F36-486E-AC4A-A28A38B07622}"_guid;
    KAVO_SLOT(3)
    virtual HRESULT PutSettings(KDWatermarkSettings* settings) = 0;
};
inline constexpr CLSID CLSID_KaSubtitle = "{274BE561-F2B8-4823-96C0-32509B1AB91A}"_guid;
// A second name for the same class id, so comparing a filter's id with either name gives the same
// answer.
inline constexpr CLSID CLSID_KaSubtitleFilter = CLSID_KaSubtitle;
// Milliseconds set this apart from the 100 ns used elsewhere in this header: one second is 1000
// here and 10000000 in IKavoChapters. The setters are spread over slots 9 to 21, with placeholders
// between them.
struct IKaSubtitleFilter : IUnknown // times in milliseconds, end 0 = open
{
    static constexpr IID iid = "{80FB7247-54CE-49AE-9A08-0E1A9DBC76E2}"_guid;
    virtual HRESULT AddFile(BSTR path, LONGLONG begin, LONGLONG end, LONG delay) = 0;
    virtual HRESULT GetEntryCount(LONG* count) = 0;
    virtual HRESULT GetEntryName(LONG index, BSTR* name) = 0;
    KAVO_SLOT(6)
    KAVO_SLOT(7)
    KAVO_SLOT(8)
    virtual HRESULT SetFontColor(ULONG color) = 0; // 0x00RRGGBB
    KAVO_SLOT(10)
    virtual HRESULT SetFontName(const WCHAR* name) = 0;
    KAVO_SLOT(12)
    KAVO_SLOT(13)
    virtual HRESULT SetFontSize(FLOAT size) = 0;
    // The placeholders from here on put SetFramerateConversion in slot 21. It acts on the file
    // added last, so it has to be called after that AddFile and before the next one.
    KAVO_SLOT(15)
    KAVO_SLOT(16)
    KAVO_SLOT(17)
    KAVO_SLOT(18)
    KAVO_SLOT(19)
    KAVO_SLOT(20)
    virtual HRESULT SetFramerateConversion(double from, double to) = 0; // for the last file
};
inline constexpr CLSID CLSID_VideoAnalyzer = "{45EFC186-34BE-4751-A9C0-464E906EEE05}"_guid;
struct VideoAnalysisResults
{
    // The caller has to set this before GetResults, because it tells the filter which layout the
    // record has.
    ULONG cbSize; // 56, set by the caller
    LONG reserved;
    REFERENCE_TIME AvgTimePerFrame;
    LONG Telecined, Interlaced, TopFieldFirst;
    LONG Width, Height;
    // The order is top, left, right, bottom, not the left, top, right, bottom of a RECT. Copy the
    // fields by name, never as a block.
    LONG CropTop, CropLeft, CropRight, CropBottom;
    LONG reserved2;
};
// Two LONGs ahead of the 8-byte frame time keep it aligned at 8 without padding. From 16 on come
// ten LONGs, which gives 56, with CropBottom as the ninth at 48.
static_assert(sizeof(VideoAnalysisResults) == 56 && offsetof(VideoAnalysisResults, CropBottom) == 48);
struct IKMVideoAnalysisResults : IUnknown
{
    static constexpr IID iid = "{BF5025B0-E4DE-4665-943C-6D100D6503BF}"_guid;
    virtual HRESULT GetResults(VideoAnalysisResults* results) = 0;
};

// Plug-ins
inline constexpr CLSID CLSID_KDColorDMO = "{A4D3E27E-67BD-491F-8702-FAE9FE07C6D6}"_guid;
// The class ids of the two plug-ins differ only in the last digit, as do the ids of their
// interfaces below, so a slip when copying is easy to overlook.
inline constexpr CLSID CLSID_KDDenoiseDMO = "{A4D3E27E-67BD-491F-8702-FAE9FE07C6D7}"_guid;
// The plug-in is tuned through this interface, while its IMediaObject goes to IKDDMOWrapper, which
// makes it usable as a filter in a graph. Both pointers belong to the same object.
struct IKDColorDMO : IUnknown // -256 to 256, 0 neutral
{
    static constexpr IID iid = "{3EEC3ADF-DEA4-4914-85EC-E2C95006C59E}"_guid;
    virtual HRESULT SetLuminance(LONG value) = 0;
    virtual HRESULT SetContrast(LONG value) = 0;
    virtual HRESULT SetSaturation(LONG value) = 0;
};
// Zero is the lower end here, whereas the colour values have their neutral zero in the middle of
// the range.
struct IKDDenoiseDMO : IUnknown // 0 to 100
{
    static constexpr IID iid = "{3EEC3ADF-DEA4-4914-85EC-E2C95006C59F}"_guid;
    virtual HRESULT SetStrength(LONG value) = 0;
};
// Declares no methods, so nothing beyond IUnknown can be called through it, but the pointer and
// the id are enough to query and hand over the object. Including the system's own header with the
// full interface would define the name twice.
struct IMediaObject : IUnknown // only passed on to the wrapper
{
    static constexpr IID iid = "{D8AD0F58-5494-4102-97C5-EC798E59BCF4}"_guid;
};
struct IKDDMOWrapper : IUnknown
{
    static constexpr IID iid = "{AF45931F-8C5C-423A-B239-DD166F457114}"_guid;
    virtual HRESULT SetMediaObject(IMediaObject* object) = 0;
};

// -------------------------------------------------------------------------------------------------- audio encoders
inline constexpr CLSID CLSID_KaAudioEnc = "{75223F34-AD98-4B9F-AC9F-E001E8EC0472}"_guid;
// The values have gaps at 5, 6 and 11, so a loop from first to last would also produce codes
// without a format.
enum KaAudioEncFormat : LONG
{
    KaAudioEnc_LPCM = 0,
    KaAudioEnc_AAC_HE = 1,
    KaAudioEnc_AAC_LC = 2,
    KaAudioEnc_AAC_PS = 3,
    KaAudioEnc_AC3 = 4,
    KaAudioEnc_MP2 = 7,
    KaAudioEnc_MP3 = 8,
    KaAudioEnc_MP3Pro = 9,
    KaAudioEnc_AIFF = 10,
    KaAudioEnc_AAC_Auto = 12,
    KaAudioEnc_Vorbis = 13,
    KaAudioEnc_FLAC = 14,
    KaAudioEnc_AAC_HD = 15,
};
// Average and variable are the other way round in IKaMP3HDEnc::SetBitrateMode: variable is 2 here
// and 1 there.
enum KoEncBitrateMode : LONG
{
    KoEncBitrate_Constant = 0,
    KoEncBitrate_Average = 1,
    KoEncBitrate_Variable = 2,
};
struct IKaAudioEnc : IUnknown
{
    static constexpr IID iid = "{4784DC92-56B7-459F-A13C-5AF8210DDBD8}"_guid;
    KAVO_SLOT(3)
    virtual HRESULT SetEncodingFormat(KaAudioEncFormat format) = 0;
    KAVO_SLOT(5)
    virtual HRESULT SetBitrate(LONG bitsPerSecond) = 0;
};
// An interface with its own id, not derived from IKaAudioEnc, though the format and bitrate calls
// sit in the same slots 4 and 6. Query for it; a cast from the other pointer would reach for slots
// that need not exist.
struct IKaAudioEnc2 : IUnknown
{
    static constexpr IID iid = "{42EB866A-0FB0-44C9-B77D-628FE4276FD7}"_guid;
    KAVO_SLOT(3)
    virtual HRESULT SetEncodingFormat(KaAudioEncFormat format) = 0;
    KAVO_SLOT(5)
    virtual HRESULT SetBitrate(LONG bitsPerSecond) = 0;
    KAVO_SLOT(7)
    KAVO_SLOT(8)
    KAVO_SLOT(9)
    KAVO_SLOT(10)
    KAVO_SLOT(11)
    virtual HRESULT SetBitrateMode(KoEncBitrateMode mode) = 0;
    KAVO_SLOT(13)
    virtual HRESULT SetQuality(FLOAT quality) = 0; // -1: none given
    KAVO_SLOT(15)
    virtual HRESULT SetPass(LONG pass) = 0; // 0 single, 1 first of two, 2 second
    // SetPassFile follows in slot 18. Both passes of a two-pass run need the same path, because
    // the second works from what the first has written.
    KAVO_SLOT(17)
    virtual HRESULT SetPassFile(const WCHAR* path) = 0;
};
// Complements the format code, which has separate values for MP3 (8) and MP3Pro (9). A 1 stands
// for the plain kind, so the flag is the reverse of asking for Pro.
struct IKaAudioEncMp3 : IUnknown
{
    static constexpr IID iid = "{DDE47FCB-54A6-477E-A50D-B27589D325EC}"_guid;
    KAVO_SLOT(3)
    virtual HRESULT SetPlain(LONG plain) = 0; // 1 plain, 0 Pro
};
struct IKaAudioEncVbr : IUnknown
{
    static constexpr IID iid = "{FD5398B4-2C7E-4337-98E0-1A4B9A26C49E}"_guid;
    KAVO_SLOT(3)
    KAVO_SLOT(4)
    KAVO_SLOT(5)
    KAVO_SLOT(6)
    KAVO_SLOT(7)
    virtual HRESULT SetVbrQuality(FLOAT quality) = 0; // 0 to 1
    // Meant to be called twice: with a null buffer to learn the size, then with a buffer of that
    // many bytes.
    virtual HRESULT GetHeader(BYTE* buffer, ULONG* size) = 0; // null buffer: the size
};
struct IKaAudioEncFlac : IUnknown
{
    static constexpr IID iid = "{CD06ED4E-B282-4E93-92C9-71E2F9431CBB}"_guid;
    KAVO_SLOT(3)
    virtual HRESULT SetLevel(LONG level) = 0; // 0 to 4
};
inline constexpr CLSID CLSID_KaApeEnc = "{E6CF7F0C-515F-42FC-A4B0-07CD40AE3168}"_guid;
struct IKaApeEnc : IUnknown
{
    static constexpr IID iid = "{22038EC8-1CA2-406D-BE98-BDDA9DF766A1}"_guid;
    KAVO_SLOT(3)
    virtual HRESULT SetLevel(LONG level) = 0; // 0 to 4
};
inline constexpr CLSID CLSID_KaMP3HDEnc = "{934F5A9C-A479-4CA2-8F9C-61B8927A8565}"_guid;
// The modes are 0 constant, 1 variable and 2 average, so a KoEncBitrateMode can't be passed on
// directly: its 1 means average and would give variable.
struct IKaMP3HDEnc : IUnknown
{
    static constexpr IID iid = "{01DCAEDE-ACB2-4727-A5A5-178BD6052B34}"_guid;
    KAVO_SLOT(3)
    virtual HRESULT SetBitrateMode(LONG mode) = 0; // 0 constant, 1 variable, 2 average
    KAVO_SLOT(5)
    virtual HRESULT SetBitrate(LONG bitsPerSecond) = 0;
    // The quality level set after this slot counts downwards, with 1 the best, unlike the VBR
    // quality of IKaAudioEncVbr, which is a fraction from 0 to 1.
    KAVO_SLOT(7)
    virtual HRESULT SetQualityLevel(LONG level) = 0; // 1 best to 4
    // The duration set in slot 10 is in milliseconds: three minutes are 180000 here but 1800000000
    // in IKaWavePackagerDuration.
    KAVO_SLOT(9)
    virtual HRESULT SetDuration(LONG a, LONG b, LONGLONG milliseconds, LONG c) = 0;
};
inline constexpr CLSID CLSID_KaAudioQueue = "{F9FD008B-AC3D-4C91-B6B2-96DC4BAA3EAB}"_guid;

// ---------------------------------------------------------------------------------------- MPEG, muxers, packagers
inline constexpr CLSID CLSID_KavoMpegVideoEncoder = "{8258ED0D-5CEB-4024-A5DC-9717524372F4}"_guid;
// Reading the record with GetParams, changing fields and writing it back with SetParams keeps
// values the caller doesn't know, such as the reserved field.
struct MpegVideoEncoderParams
{
    LONG standard;   // 1 PAL, 2 NTSC
    LONG mpeg1;      // 1: MPEG-1, else MPEG-2
    // These are codes, not a ratio, and 99 leaves the choice to the picture. In the same way 9 in
    // frameRate is no rate but takes that of the source.
    LONG aspect;     // 2 = 4:3, 3 = 16:9, 99 from the picture
    LONG frameRate;  // code 1 to 8; 9: rate of the source
    LONG complexity; // 0 highest to 4 lowest
    LONG bitrateMode; // 1 constant, 2 variable
    LONG maxGop, maxBFrames;
    LONG signal; // 1 progressive, 2 top field first, 3 bottom field first, 4 other
    LONG averageBitrate, peakBitrate;
    LONG width, height;
    LONG reserved;
    LONG profile, level; // realtime only
};
// Sixteen LONGs. The record has no size field, so this is the check that notices an added or lost
// field.
static_assert(sizeof(MpegVideoEncoderParams) == 64);
struct IKDxMpegVideoEncoder : IUnknown
{
    static constexpr IID iid = "{A710711B-D826-4DDF-8B07-74D2D8EFE766}"_guid;
    virtual HRESULT GetParams(MpegVideoEncoderParams* params) = 0;
    virtual HRESULT SetParams(MpegVideoEncoderParams* params) = 0;
};
inline constexpr CLSID CLSID_KDxMpegEncoder = "{5F759B5E-E903-4478-8607-25A96BBA3BCB}"_guid;
// Resembles MpegVideoEncoderParams and has the same 64 bytes, but the fields differ. Passing one
// for the other through a cast would go unnoticed by both size checks.
struct MpegMuxerParams
{
    LONG kind; // 1 MPEG-1, 2 VCD, 3 MPEG-2, 4 SVCD, 5 DVD, 6 HD DVD, 7-9 Blu-ray kinds
    LONG standard;
    LONG reserved0;
    LONG averageVideoBitrate, peakVideoBitrate;
    LONG reserved1[5];
    LONG progressive, progressive2;
    LONG variableBitrate;
    LONG topFieldFirst;
    LONG audioKind;    // 0 MPEG, 1 AC-3, 2 LPCM
    // In kbit/s, whereas the audio encoders take bits per second: 192 here corresponds to 192000
    // in IKaAudioEnc::SetBitrate.
    LONG audioBitrate; // kbit/s
};
// Twelve LONGs come before variableBitrate, five of them in one reserved block, so its offset of
// 48 shows that the block has kept its length.
static_assert(sizeof(MpegMuxerParams) == 64 && offsetof(MpegMuxerParams, variableBitrate) == 48);
struct IKDxMpegEncoder : IUnknown
{
    static constexpr IID iid = "{9429226E-AC12-49F8-8ACF-909D7B25C1CE}"_guid;
    virtual HRESULT GetParams(MpegMuxerParams* params) = 0;
    virtual HRESULT SetParams(MpegMuxerParams* params) = 0;
};
inline constexpr CLSID CLSID_KavoTSMuxer = "{7C6FEAB0-DAB9-4216-81AC-1D9CACAC9E8D}"_guid;
struct IKaTSMuxer : IUnknown
{
    static constexpr IID iid = "{1BB05A9A-CB78-44F2-9233-4F0765D76092}"_guid;
    // A transport stream packet has 188 bytes; this mode puts four more in front of each, so the
    // file size and the packet positions change.
    virtual HRESULT SetTtsMode(LONG on) = 0; // 192-byte packets
};
inline constexpr CLSID CLSID_KavoFLVMuxer = "{DBEB0AC7-56B6-4ABD-991F-EC269DA582A0}"_guid;
// SetMode is in slot 4, unlike IKaTSMuxer, whose only method is in slot 3.
struct IKaFlvMuxer : IUnknown
{
    static constexpr IID iid = "{5C48769E-839F-4D50-96BC-D6B5007703C6}"_guid;
    KAVO_SLOT(3)
    virtual HRESULT SetMode(LONG mode) = 0;
};
struct IKaWavePackagerDuration : IUnknown
{
    static constexpr IID iid = "{6395BA9E-DBBD-41FA-BC44-FC0ABEB51BB8}"_guid;
    virtual HRESULT SetDuration(LONGLONG duration) = 0; // 100 ns
};

// ----------------------------------------------------------------------------------------------- custom file writer
inline constexpr CLSID CLSID_KaCustomFileWriter = "{AEBCD0FC-FEDB-41B9-88B4-0612384B2C39}"_guid;
// Only declared here, which is enough for the pointer below. Calling the reader needs its full
// definition.
struct IKMPCSequentialReader;
// This sink can also be read back through a reader that the caller gets from it and releases.
struct ICustomKavoDigitalFileWriterSink : IUnknown
{
    static constexpr IID iid = "{544AD652-0567-49CA-AFAF-72F179D67471}"_guid;
    virtual HRESULT CreateSequentialReader(IKMPCSequentialReader** out) = 0;
    virtual HRESULT SetSinkStream(IStream* stream) = 0;
};
// SetSinkStream is in slot 3 here and in slot 4 above, so the two interfaces can't stand in for
// each other. Query for one, then for the other.
struct ICustomFileWriterSink : IUnknown // sinks that take a stream but can't be read from
{
    static constexpr IID iid = "{C9015F3F-E7A8-439F-8DE8-249A4CF95AA4}"_guid;
    virtual HRESULT SetSinkStream(IStream* stream) = 0;
};

// ------------------------------------------------------------------------------------- custom filter factory, rest
inline constexpr CLSID CLSID_KMPCCustomFilterFactory = "{62E74080-0761-4109-BD93-A7D78C7A0D7E}"_guid;
// Makes filters that have no class id in use here. Each call answers with a plain IUnknown, from
// which the caller queries IBaseFilter and whatever interface it sets up, and which it releases.
struct IKMPCCustomFilterFactory : IUnknown
{
    static constexpr IID iid = "{66175998-076A-42F1-8DF5-296E21FC6E49}"_guid;
    virtual HRESULT CreateCustomFileWriterFilter(IUnknown** out) = 0;
    virtual HRESULT CreateMediaDetectFilter(IUnknown** out) = 0;
    KAVO_SLOT(5)
    virtual HRESULT CreateAdtsPackager(IUnknown** out) = 0;
    virtual HRESULT CreateWavePackager(IUnknown** out) = 0;
    KAVO_SLOT(8)
    virtual HRESULT CreateMultipleAudioSource(IUnknown** out) = 0;
    virtual HRESULT CreateTvStreamSource(IUnknown** out) = 0;
    virtual HRESULT CreateTvDemultiplexer(IUnknown** out) = 0;
    virtual HRESULT CreateAiffPackager(IUnknown** out) = 0;
};
// The engine brings two of these filters itself. Of several copies of the engine in one process the newest makes them.
using CustomFilterMaker = HRESULT (*)(IUnknown** out);
// Makers are plain function pointers and carry no state. A field left out stays null, so a record
// may offer just one of the two filters.
struct CustomFilterMakers
{
    CustomFilterMaker fileWriter = nullptr, mediaDetect = nullptr;
};
// Takes a pointer, not a copy in the signature, so the record should stay alive and unchanged
// until RemoveCustomFilterMakers has been called with the same pointer. A copy of the engine has
// to do that before it is unloaded, or the pointers would lead into code that is gone.
void AddCustomFilterMakers(const CustomFilterMakers* makers);
void RemoveCustomFilterMakers(const CustomFilterMakers* makers);
inline constexpr CLSID CLSID_MediaDetectRenderer = "{3EBFF946-23E1-43FC-8E92-FB2F24180D99}"_guid;
inline constexpr CLSID CLSID_NullRenderer = "{C1F400A4-3F08-11D3-9F0B-006008039E37}"_guid;
