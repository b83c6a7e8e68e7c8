// The names of the properties of generic profiles. Which ones a profile has depends on its type: its containers list
// them.
//
// A value changes others that don't go with it, so the order counts. A new MP4 profile has HE-AAC, whose stereo ends at
// 128 kbit/s: Bitrate=192000 alone gives six channels. Set the sound's Encoding before its Bitrate, and for M4A
// BitrateMode. Switches such as Cabac take 1, not `true`.
//
// A new MP4 profile keeps interlaced pictures, which browsers show with combs, and makes files up to twice as large as
// need be: Client/FilmSettings.h has better values.
#pragma once

namespace KMTGeneralProperty
{
inline constexpr wchar_t KDProfileType[] = L"KMT.GeneralProperty.KDProfileType";
// Two passes want BitrateMode.Average and a Bitrate. With BitrateMode.Variable the quality counts, and there is one.
inline constexpr wchar_t EncodingPass[] = L"KMT.GeneralProperty.EncodingPass";
inline constexpr wchar_t HardwareAcceleration[] = L"KMT.GeneralProperty.HardwareAcceleration";
inline constexpr wchar_t FourCC[] = L"KMT.GeneralProperty.FourCC";
inline constexpr wchar_t DevAudioCT[] = L"KMT.GeneralProperty.DevAudioCT";
// Of KMT_PROFILETYPE_DVD_RECOMPILATION. A run keeps the settings of its start.
//   TargetSize    The most bytes of the whole folder; 0: no limit. What fits is copied without encoding. A size that
//                 can't be reached fails the job.
//   SplitSize     The most bytes of a title's VOB file, in whole sectors, never above the default; 0: the default. With
//                 less than a sector, SetProfile answers E_INVALIDARG. If a title set needs more than nine files, the
//                 job fails.
//   Threads       The most threads that decode and encode; 0: automatic.
//   QualityFocus  The longest title (MainMovie), or else the other titles, keep a larger share of their bytes.
//   AecMode       How pictures are encoded again. None: plainly. Sharp: with trellis quantisation; SharpMax: also with
//                 the costly choice of macroblock types. Smooth, SmoothMax: with less or more noise reduction.
//   Puo           0: every prohibition of a user operation is cleared. 1: they stay.
//   LayerBreak    0: the source's pause at its layer break is made seamless. 1: it stays. No new break is placed.
//   KeepMenus     1: menus and commands are copied, and count towards the size. 0: both are gone, and the disc starts
//                 with its first title.
inline constexpr wchar_t TargetSize[] = L"KMT.GeneralProperty.TargetSize";
inline constexpr wchar_t SplitSize[] = L"KMT.GeneralProperty.SplitSize";
inline constexpr wchar_t Threads[] = L"KMT.GeneralProperty.Threads";
inline constexpr wchar_t QualityFocus[] = L"KMT.GeneralProperty.QualityFocus";
inline constexpr wchar_t AecMode[] = L"KMT.GeneralProperty.AecMode";
inline constexpr wchar_t Puo[] = L"KMT.GeneralProperty.Puo";
inline constexpr wchar_t LayerBreak[] = L"KMT.GeneralProperty.LayerBreak";
inline constexpr wchar_t KeepMenus[] = L"KMT.GeneralProperty.KeepMenus";
} // namespace KMTGeneralProperty

// Bitrates are bits a second, sizes pixels, lengths of groups pictures. The defaults are those of a new profile.
//   Bitrate          MPEG lowers an average one to 0.75 bit a pixel; BitrateMode.Constant keeps it. With
//                    BitrateMode.Variable there is none: Windows Media takes one, and ignores it.
//   EncodingQuality  From 0 to 1, the best and largest; 0.6 in MP4 and its family, which have six steps, else 1. It
//                    counts with BitrateMode.Variable, with which only MP4's family begins. In MPEG it is how long
//                    motion is looked for, at the same size.
//   Width, Height    0: as the source. In WMV and MPEG one 0 leaves the whole size open, as it does in typed FLV
//                    profiles and all realtime ones: set both.
//   AspectRatioX, AspectRatioY
//                    The shape of the whole picture, such as 16 and 9, into which FramePlacement fits the source: first
//                    with black bars. 0 and 0, the default: the source's shape before it is cropped; -1 and -1: the
//                    one after it, which MP4 and its family always take.
//   Contrast, Luminance, Saturation
//                    From -256, the least, to 256; 0, the default: as the source.
//   DenoiseStrength  From 0 to 100, the most; up to 50, the default, it does nothing.
namespace KMTVideoProperty
{
inline constexpr wchar_t Encoding[] = L"KMT.VideoProperty.Encoding";
inline constexpr wchar_t BitrateMode[] = L"KMT.VideoProperty.BitrateMode";
inline constexpr wchar_t Bitrate[] = L"KMT.VideoProperty.Bitrate";
inline constexpr wchar_t MaxBitrate[] = L"KMT.VideoProperty.MaxBitrate";
inline constexpr wchar_t EncodingQuality[] = L"KMT.VideoProperty.EncodingQuality";
inline constexpr wchar_t Width[] = L"KMT.VideoProperty.Width";
inline constexpr wchar_t Height[] = L"KMT.VideoProperty.Height";
inline constexpr wchar_t AspectRatioX[] = L"KMT.VideoProperty.AspectRatioX";
inline constexpr wchar_t AspectRatioY[] = L"KMT.VideoProperty.AspectRatioY";
inline constexpr wchar_t SquarePixel[] = L"KMT.VideoProperty.SquarePixel";
inline constexpr wchar_t FrameRate[] = L"KMT.VideoProperty.FrameRate";
inline constexpr wchar_t FramerateConversion[] = L"KMT.VideoProperty.FramerateConversion";
inline constexpr wchar_t SignalType[] = L"KMT.VideoProperty.SignalType";
inline constexpr wchar_t Deinterlacing[] = L"KMT.VideoProperty.Deinterlacing";
inline constexpr wchar_t Resizing[] = L"KMT.VideoProperty.Resizing";
inline constexpr wchar_t FramePlacement[] = L"KMT.VideoProperty.FramePlacement";
inline constexpr wchar_t Contrast[] = L"KMT.VideoProperty.Contrast";
inline constexpr wchar_t Luminance[] = L"KMT.VideoProperty.Luminance";
inline constexpr wchar_t Saturation[] = L"KMT.VideoProperty.Saturation";
inline constexpr wchar_t DenoiseStrength[] = L"KMT.VideoProperty.DenoiseStrength";
inline constexpr wchar_t MinGopSize[] = L"KMT.VideoProperty.MinGopSize";
inline constexpr wchar_t MaxGopSize[] = L"KMT.VideoProperty.MaxGopSize";
inline constexpr wchar_t MaxConsecutiveBFrames[] = L"KMT.VideoProperty.MaxConsecutiveBFrames";
inline constexpr wchar_t MaxReferenceFrames[] = L"KMT.VideoProperty.MaxReferenceFrames";
inline constexpr wchar_t FourMotionVectors[] = L"KMT.VideoProperty.4MotionVectors";
inline constexpr wchar_t UnrestrictedMotionVectors[] = L"KMT.VideoProperty.UnrestrictedMotionVectors";
inline constexpr wchar_t QuarterPixel[] = L"KMT.VideoProperty.QuarterPixel";
inline constexpr wchar_t BiPrediction[] = L"KMT.VideoProperty.BiPrediction";
inline constexpr wchar_t Deblocking[] = L"KMT.VideoProperty.Deblocking";
inline constexpr wchar_t DeblockingStrength[] = L"KMT.VideoProperty.DeblockingStrength";
inline constexpr wchar_t Cabac[] = L"KMT.VideoProperty.Cabac";
inline constexpr wchar_t WeightedPrediction[] = L"KMT.VideoProperty.WeightedPrediction";
inline constexpr wchar_t EightTransformation[] = L"KMT.VideoProperty.8x8Transformation";
inline constexpr wchar_t MpegQuantization[] = L"KMT.VideoProperty.MpegQuantization";
inline constexpr wchar_t GlobalMotionCompensation[] = L"KMT.VideoProperty.GlobalMotionCompensation";
inline constexpr wchar_t PsychoVisualPicture[] = L"KMT.VideoProperty.PsychoVisualPicture";
inline constexpr wchar_t PsychoVisualMacroBlock[] = L"KMT.VideoProperty.PsychoVisualMacroBlock";
inline constexpr wchar_t Threads[] = L"KMT.VideoProperty.Threads";
inline constexpr wchar_t AisrModel[] = L"KMT.VideoProperty.AISR.Model";
inline constexpr wchar_t AisrHwa[] = L"KMT.VideoProperty.AISR.HWA";
inline constexpr wchar_t AisrHwaEngine[] = L"KMT.VideoProperty.AISR.HWA_ENGINE";
inline constexpr wchar_t AisrLuidLow[] = L"KMT.VideoProperty.AISR.LUID.low";
inline constexpr wchar_t AisrLuidHigh[] = L"KMT.VideoProperty.AISR.LUID.high";
} // namespace KMTVideoProperty

//   AmpFactor         What the samples are multiplied with, from 0, silence, to 5. 2 is 6 dB louder; what becomes too
//                     loud is cut off. 1, the default: as the source.
//   Quality           From 0 to 1, the best and the default. In Ogg and Windows Media it counts with
//                     BitrateMode.Variable; in AAC it chooses the bitrate; in MP3 it is the encoder's effort.
//   VbrQuality        Of MP3 with BitrateMode.Variable: from 0 (V9) to 1 (V0), the default.
//   CompressionLevel  Of FLAC: from 0 to 1, the smallest files and the most work; 0.4 is the default.
namespace KMTAudioProperty
{
inline constexpr wchar_t Encoding[] = L"KMT.AudioProperty.Encoding";
inline constexpr wchar_t EncodingPass[] = L"KMT.AudioProperty.EncodingPass";
inline constexpr wchar_t BitrateMode[] = L"KMT.AudioProperty.BitrateMode";
inline constexpr wchar_t Bitrate[] = L"KMT.AudioProperty.Bitrate";
inline constexpr wchar_t Quality[] = L"KMT.AudioProperty.Quality";
inline constexpr wchar_t VbrQuality[] = L"KMT.AudioProperty.VbrQuality";
inline constexpr wchar_t CompressionLevel[] = L"KMT.AudioProperty.CompressionLevel";
inline constexpr wchar_t Channels[] = L"KMT.AudioProperty.Channels";
inline constexpr wchar_t SampleRate[] = L"KMT.AudioProperty.SampleRate";
inline constexpr wchar_t BitsPerSample[] = L"KMT.AudioProperty.BitsPerSample";
inline constexpr wchar_t PassThrough[] = L"KMT.AudioProperty.PassThrough";
inline constexpr wchar_t UpMixing[] = L"KMT.AudioProperty.UpMixing";
inline constexpr wchar_t DownMixing[] = L"KMT.AudioProperty.DownMixing";
inline constexpr wchar_t AmpFactor[] = L"KMT.AudioProperty.AmpFactor";
} // namespace KMTAudioProperty
