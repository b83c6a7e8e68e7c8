// What the helpers say of their default profiles once these were read. A line is
//     name type/restriction unit: values or ends of the range, step <- dependencies
extern const char* const DefaultProperties = R"(
KMT.ProfileType.KavoDigital.Generic, kind 1
  UseExtraProfile 1/5:
  UseOnlyExtraProfile 3/4: 0 -1 <- UseExtraProfile
  BasicProfileGUID 5/3: {90000001-E965-440D-9C3E-E04704629F99} {C000000B-E965-440D-9C3E-E04704629F99} {A0000001-E965-440D-9C3E-E04704629F99} {90000005-E965-440D-9C3E-E04704629F99} {B000000B-E965-440D-9C3E-E04704629F99} {C0000009-E965-440D-9C3E-E04704629F99} {D0000008-E965-440D-9C3E-E04704629F99} {80000004-E965-440D-9C3E-E04704629F99} {80000002-E965-440D-9C3E-E04704629F99} {70000003-E965-440D-9C3E-E04704629F99} <- UseExtraProfile UseOnlyExtraProfile
  RateControl 1/3: cbr vbr abr 2_pass
  VideoEncodingType 1/3: avc hevc mpeg4 mjpg <- UseExtraProfile UseOnlyExtraProfile BasicProfileGUID
  ResolutionX 2/1 pixel: 0 4096, step 2 <- UseExtraProfile UseOnlyExtraProfile BasicProfileGUID VideoEncodingType
  ResolutionY 2/1 pixel: 0 4096, step 2 <- UseExtraProfile UseOnlyExtraProfile BasicProfileGUID VideoEncodingType
  FrameRate 4/3: 1 5 10 15 20 22 25 29.97 30 45 60 <- UseExtraProfile UseOnlyExtraProfile BasicProfileGUID VideoEncodingType
  VideoBitrate 2/1 bitsPerSec: 16000 200000000, step 1000 <- UseExtraProfile UseOnlyExtraProfile BasicProfileGUID VideoEncodingType
  AudioEncodingType 1/3: aac ac3 mp3 mp2 <- UseExtraProfile UseOnlyExtraProfile BasicProfileGUID
  AudioEncodingMode 1/3: lc he ps <- UseExtraProfile UseOnlyExtraProfile BasicProfileGUID AudioEncodingType
  Channels 2/3: 1 2 6 8 <- UseExtraProfile UseOnlyExtraProfile BasicProfileGUID AudioEncodingType AudioEncodingMode
  SampleRate 2/3: 8000 11025 12000 16000 22050 24000 32000 44100 48000 64000 88200 96000 <- UseExtraProfile UseOnlyExtraProfile BasicProfileGUID AudioEncodingType AudioEncodingMode Channels
  AudioBitrate 2/1 bitsPerSec: 64000 320000, step 1000 <- UseExtraProfile UseOnlyExtraProfile BasicProfileGUID RateControl AudioEncodingType AudioEncodingMode SampleRate Channels
  ColorCorrection/Contrast 2/1: -256 256, step 1
  ColorCorrection/Luminance 2/1: -256 256, step 1
  ColorCorrection/Saturation 2/1: -256 256, step 1
  Denoise/Strength 2/1: 0 100, step 1
  ASP/Is4MotionVectors 3/4: 0 <- UseExtraProfile UseOnlyExtraProfile BasicProfileGUID VideoEncodingType
  ASP/IsUnrestrictedMotionVectors 3/4: 0 <- UseExtraProfile UseOnlyExtraProfile BasicProfileGUID VideoEncodingType
  ASP/IsBidirectionalPrediction 3/4: 0 -1 <- UseExtraProfile UseOnlyExtraProfile BasicProfileGUID VideoEncodingType
  ASP/IsQuarterPixel 3/4: 0 <- UseExtraProfile UseOnlyExtraProfile BasicProfileGUID VideoEncodingType
  AVC/IsBidirectionalPrediction 3/4: 0 -1 <- UseExtraProfile UseOnlyExtraProfile BasicProfileGUID VideoEncodingType
  AVC/IsDeblocking 3/4: 0 -1 <- UseExtraProfile UseOnlyExtraProfile BasicProfileGUID VideoEncodingType
  AVC/IsCABAC 3/4: 0 -1 <- UseExtraProfile UseOnlyExtraProfile BasicProfileGUID VideoEncodingType
  AVC/IsWeightedPrediction 3/4: 0 -1 <- UseExtraProfile UseOnlyExtraProfile BasicProfileGUID VideoEncodingType
  AVC/Is4MotionVectors 3/4: 0 -1 <- UseExtraProfile UseOnlyExtraProfile BasicProfileGUID VideoEncodingType
  AVC/MaxReferenceFrames 2/1: 1 4, step 1 <- UseExtraProfile UseOnlyExtraProfile BasicProfileGUID VideoEncodingType
  FourCC/FourCC 1/0:
  HEVC/IsBidirectionalPrediction 3/4: 0 -1 <- UseExtraProfile UseOnlyExtraProfile BasicProfileGUID VideoEncodingType
  HEVC/IsDeblocking 3/4: 0 -1 <- UseExtraProfile UseOnlyExtraProfile BasicProfileGUID VideoEncodingType
  HEVC/IsCABAC 3/4: 0 -1 <- UseExtraProfile UseOnlyExtraProfile BasicProfileGUID VideoEncodingType
  HEVC/IsWeightedPrediction 3/4: 0 -1 <- UseExtraProfile UseOnlyExtraProfile BasicProfileGUID VideoEncodingType
  HEVC/Is4MotionVectors 3/4: 0 -1 <- UseExtraProfile UseOnlyExtraProfile BasicProfileGUID VideoEncodingType
  HEVC/MaxReferenceFrames 2/1: 1 4, step 1 <- UseExtraProfile UseOnlyExtraProfile BasicProfileGUID VideoEncodingType
KMT.ProfileType.Video.MPEG, kind 1
  VideoEncodingType 1/3: KDX_TYPE_MPEG1 KDX_TYPE_VCD KDX_TYPE_MPEG2 KDX_TYPE_SVCD KDX_TYPE_DVD KDX_TYPE_HD_DVD KDX_TYPE_BD_HDMV KDX_TYPE_BD_SESF KDX_TYPE_BD_CSESF
  VideoFormat 1/3: KDX_FORMAT_PAL KDX_FORMAT_NTSC
  CodingComplexity 1/3: KDX_COMPLEXITY_HIGHEST KDX_COMPLEXITY_HIGH KDX_COMPLEXITY_MIDDLE KDX_COMPLEXITY_LOW KDX_COMPLEXITY_LOWEST <- VideoEncodingType
  ResolutionX 2/3 pixel: 0 16 ...(129) 2048 <- VideoEncodingType VideoFormat
  ResolutionY 2/3 pixel: 0 16 ...(129) 2048 <- VideoEncodingType VideoFormat ResolutionX
  AspectRatio 1/3: KDX_ASPECT_RATIO_4_3 KDX_ASPECT_RATIO_16_9 KDX_ASPECT_RATIO_AUTOMATIC <- VideoEncodingType ResolutionX
  GOPLength 2/3: 10 11 12 13 14 15 <- VideoEncodingType VideoFormat
  FrameDistance 2/3: 1 3 <- VideoEncodingType VideoFormat GOPLength
  VBRFlag 3/4: 0 <- VideoEncodingType
  ProgEncodingFlag 3/4: -1 <- VideoEncodingType ResolutionX
  TopFieldFirstFlag 3/4: 0 <- VideoEncodingType ResolutionX ProgEncodingFlag
  DeinterlaceFlag 3/4: -1 <- VideoEncodingType ResolutionX ProgEncodingFlag
  VideoBitrateMax 2/3 bitsPerSec: 10000000 <- VideoEncodingType ResolutionX
  VideoBitrateAverage 2/1 bitsPerSec: 1000 10000000, step 1000 <- VideoEncodingType ResolutionX VideoBitrateMax
  AudioEncodingType 1/3: KDX_MPEG_AUDIO <- VideoEncodingType
  AudioBitrate 2/3 bitsPerSec: 64000 96000 128000 160000 192000 224000 256000 288000 320000 352000 384000 416000 448000 <- VideoEncodingType AudioEncodingType
  Video/DeinterlaceFlag 1/3: None Always
  Video/DeinterlaceMethod 1/3: Weave Blend Interpolate InterpolateAdaptive MotionAdaptive <- DeinterlaceFlag
  Video/FramerateConvertorMethod 1/3: Standard Interpolate
  Video/ResizerFramePlacement 1/3: Letterbox Stretch PanAndScan
  Video/ResizerMethod 1/3: Bilinear Bicubic Lanczos SimpleBilinear SimpleBicubic SimpleLanczos Superresolution
  Video/AspectRatioFlag 1/3: Keep Auto Force
  Video/AspcetRatioX 2/1: 1 1, step 1 <- AspectRatioFlag
  Video/AspcetRatioY 2/1: 1 1, step 1 <- AspectRatioFlag
KMT.ProfileType.Video.WindowsMedia, kind 1
  EncodingPass 2/3: 1 2
  Quality 4/1: 0 1, step 0.1
  VideoBitrateMode 1/3: cbr qb <- EncodingPass
  VideoBitrate 2/1 bitsPerSec: 100000 50000000, step 1000
  ResolutionX 2/1 pixel: 0 2048, step 4
  ResolutionY 2/1 pixel: 0 2048, step 4
  FrameRate 4/3: 1 5 10 15 20 24 25 29.97 30 45 60
  UseAdvanceProfile 3/4: 0 -1
  AudioBitrateMode 1/3: cbr qb <- EncodingPass
  AudioBitrate 2/3 bitsPerSec: 32000 48000 64000 96000 128000 160000 192000 256000 320000 32000 48000 64000 96000 128000 160000 192000 256000 320000 <- EncodingPass AudioBitrateMode SampleRate Channels BitsPerSample
  SampleRate 2/3: 8000 11025 16000 22050 32000 44100 48000 <- EncodingPass AudioBitrateMode
  Channels 2/3: 1 2 <- EncodingPass AudioBitrateMode SampleRate
  Audio/BitsPerSample 2/3: 16 16 16 16 16 16 16 16 16 16 16 16 16 16 16 16 16 16 <- AudioBitrateMode SampleRate Channels
KMT.ProfileType.WindowsMedia.Generic, kind 1
  EncodingPass 2/3: 1 2
  VideoDeviceConformanceTemplate 1/3: auto SP@LL SP@ML SP MP@LL MP@ML MP@HL MP CP
  VideoBitrateMode 1/3: cbr qb <- EncodingPass
  VideoBitrate 2/1 bitsPerSec: 100000 50000000, step 1000 <- EncodingPass VideoBitrateMode VideoDeviceConformanceTemplate
  VideoQuality 4/1: 1 1, step 0.01 <- EncodingPass VideoBitrateMode
  ResolutionX 2/1 pixel: 0 2048, step 4 <- VideoDeviceConformanceTemplate
  ResolutionY 2/1 pixel: 0 2048, step 4
  FrameRate 4/3: 1 5 10 15 20 24 25 29.97 30 45 60 <- VideoDeviceConformanceTemplate
  AudioDeviceConformanceTemplate 1/3: auto L1 L2 L3 L S3 S2 M1 M2 M <- VideoDeviceConformanceTemplate
  AudioBitrateMode 1/3: cbr qb <- EncodingPass
  AudioBitrate 2/3 bitsPerSec: 32000 48000 64000 96000 128000 160000 192000 256000 320000 32000 48000 64000 96000 128000 160000 192000 256000 320000 <- EncodingPass AudioBitrateMode SampleRate Channels BitsPerSample AudioDeviceConformanceTemplate
  AudioQuality 4/3: 1 <- EncodingPass AudioBitrateMode SampleRate Channels BitsPerSample AudioDeviceConformanceTemplate
  Audio/SampleRate 2/3: 44100 <- EncodingPass AudioBitrateMode
  Audio/Channels 2/3: 1 2 6 <- EncodingPass AudioBitrateMode SampleRate
  Audio/BitsPerSample 2/3: 16 24 <- EncodingPass AudioBitrateMode SampleRate Channels
KMT.ProfileType.KavoDigital.Generic, kind 2
  UseExtraProfile 1/5:
  UseOnlyExtraProfile 3/4: 0 -1 <- UseExtraProfile
  BasicProfileGUID 5/3: {90000001-E965-440D-9C3E-E04704629F99} {C000000B-E965-440D-9C3E-E04704629F99} {A0000001-E965-440D-9C3E-E04704629F99} {90000005-E965-440D-9C3E-E04704629F99} {B000000B-E965-440D-9C3E-E04704629F99} {C0000009-E965-440D-9C3E-E04704629F99} {D0000008-E965-440D-9C3E-E04704629F99} {80000004-E965-440D-9C3E-E04704629F99} {80000002-E965-440D-9C3E-E04704629F99} {70000003-E965-440D-9C3E-E04704629F99} <- UseExtraProfile UseOnlyExtraProfile
  RateControl 1/3: cbr vbr abr 2_pass
  AudioEncodingType 1/3: aac ac3 mp3 mp2 <- UseExtraProfile UseOnlyExtraProfile BasicProfileGUID
  AudioEncodingMode 1/3: lc he ps <- UseExtraProfile UseOnlyExtraProfile BasicProfileGUID AudioEncodingType
  Channels 2/3: 1 2 6 8 <- UseExtraProfile UseOnlyExtraProfile BasicProfileGUID AudioEncodingType AudioEncodingMode
  SampleRate 2/3: 8000 11025 12000 16000 22050 24000 32000 44100 48000 64000 88200 96000 <- UseExtraProfile UseOnlyExtraProfile BasicProfileGUID AudioEncodingType AudioEncodingMode Channels
  AudioBitrate 2/1 bitsPerSec: 64000 320000, step 1000 <- UseExtraProfile UseOnlyExtraProfile BasicProfileGUID RateControl AudioEncodingType AudioEncodingMode SampleRate Channels
  HEVC/IsBidirectionalPrediction 3/4: 0 <- UseExtraProfile UseOnlyExtraProfile BasicProfileGUID VideoEncodingType
  HEVC/IsDeblocking 3/4: 0 <- UseExtraProfile UseOnlyExtraProfile BasicProfileGUID VideoEncodingType
  HEVC/IsCABAC 3/4: 0 <- UseExtraProfile UseOnlyExtraProfile BasicProfileGUID VideoEncodingType
  HEVC/IsWeightedPrediction 3/4: 0 <- UseExtraProfile UseOnlyExtraProfile BasicProfileGUID VideoEncodingType
  HEVC/Is4MotionVectors 3/4: 0 <- UseExtraProfile UseOnlyExtraProfile BasicProfileGUID VideoEncodingType
  HEVC/MaxReferenceFrames 2/1: 1 1, step 1 <- UseExtraProfile UseOnlyExtraProfile BasicProfileGUID VideoEncodingType
KMT.ProfileType.Audio.Mp3, kind 2
  Mode 1/3: MP3_Normal MP3_MP3Pro MP3_Thomson_MP3Pro MP3_FHG_Surround
  AudioQuality 4/1: 0 1, step 1
  AudioBitrate 2/3 bitsPerSec: 112000 128000 160000 192000 224000 256000 320000 <- Mode Channels SampleRate
  Audio/Channels 2/3: 1 2
  Audio/SampleRate 2/3: 16000 22050 24000 32000 44100 48000 <- Mode Channels
KMT.ProfileType.Audio.AAC, kind 2
  EncodingMode 1/3: lc he auto
  AudioBitrateMode 1/3: vbr abr cbr
  AudioBitrate 2/1 bitsPerSec: 96000 96000, step 1000 <- EncodingMode AudioBitrateMode Channels SampleRate
  AudioQuality 4/1: 0 1, step 0.001 <- EncodingMode AudioBitrateMode Channels SampleRate
  EncodingPass 2/3: 1 <- AudioBitrateMode
  Audio/Channels 2/3: 1 2 6 8 <- EncodingMode
  Audio/SampleRate 2/3: 8000 11025 12000 16000 22050 24000 32000 44100 48000 64000 88200 96000 <- EncodingMode
KMT.ProfileType.Audio.Wave, kind 2
  SampleRate 2/3: 8000 11025 22050 44100
  Channels 2/3: 1 2
  BitsPerSample 2/3: 8 16
KMT.ProfileType.Audio.WindowsMedia, kind 2
  AudioBitrateMode 1/3: cbr cbr_2pass qb vbr_average_bitrate vbr_max_bitrate
  SampleRate 2/3: 22050 22050 ...(120) 48000 <- AudioBitrateMode
  Channels 2/3: 1 1 ...(30) 2 <- AudioBitrateMode SampleRate
  AudioBitrate 2/3 bitsPerSec: 32000 48000 64000 96000 128000 160000 192000 256000 320000 32000 48000 64000 96000 128000 160000 192000 256000 320000 <- AudioBitrateMode SampleRate Channels BitsPerSample
  AudioQuality 4/3: 1 <- AudioBitrateMode SampleRate Channels BitsPerSample
  Audio/BitsPerSample 2/3: 16 16 16 16 16 16 16 16 16 16 16 16 16 16 16 16 16 16 <- AudioBitrateMode SampleRate Channels
KMT.ProfileType.WindowsMedia.Generic, kind 2
  EncodingPass 2/3: 1 2
  AudioDeviceConformanceTemplate 1/3: auto L1 L2 L3 L S3 S2 M1 M2 M
  AudioBitrateMode 1/3: cbr qb <- EncodingPass
  AudioBitrate 2/3 bitsPerSec: 32000 48000 64000 96000 128000 160000 192000 256000 320000 32000 48000 64000 96000 128000 160000 192000 256000 320000 <- EncodingPass AudioBitrateMode SampleRate Channels BitsPerSample AudioDeviceConformanceTemplate
  AudioQuality 4/3: 1 <- EncodingPass AudioBitrateMode SampleRate Channels BitsPerSample AudioDeviceConformanceTemplate
  Audio/SampleRate 2/3: 44100 <- EncodingPass AudioBitrateMode
  Audio/Channels 2/3: 1 2 6 <- EncodingPass AudioBitrateMode SampleRate
  Audio/BitsPerSample 2/3: 16 24 <- EncodingPass AudioBitrateMode SampleRate Channels
KMT.ProfileType.Audio.OGG.Vorbis, kind 2
  AudioBitrateMode 1/3: abr vbr
  AudioBitrate 2/3 bitsPerSec: 48000 56000 64000 80000 96000 112000 128000 160000 192000 224000 256000 320000 448000 <- AudioBitrateMode Channels SampleRate
  AudioQuality 4/1: 1 1, step 0.001 <- AudioBitrateMode
  Audio/Channels 2/3: 1 2 3 4 5 6
  Audio/SampleRate 2/3: 8000 11025 12000 16000 22050 24000 32000 44100 48000
KMT.ProfileType.Audio.Flac, kind 2
  Audio/Channels 2/3: 1 2
  Audio/SampleRate 2/3: 8000 11025 22050 24000 32000 44100 48000 64000 88200 96000
  Audio/BitsPerSample 2/3: 16
KMT.ProfileType.Audio.AIFF, kind 2
  Audio/Channels 2/3: 1 2
  Audio/SampleRate 2/3: 44100 48000
  Audio/BitsPerSample 2/3: 16
KMT.ProfileType.Audio.AC3, kind 2
  Audio/Channels 2/3: 1 2 5
  Audio/SampleRate 2/3: 48000
  Audio/BitsPerSample 2/3: 8 16 24 32
KMT.ProfileType.Video.FLV, kind 1
  ResolutionX 2/1 pixel: 0 2048, step 16
  ResolutionY 2/1 pixel: 0 2048, step 16
  FrameRate 4/3: 1 5 10 15 20 24 25 29.97 30 45 60
  VideoBitrate 2/1 bitsPerSec: 1000 30000000, step 1000
  AudioBitrate 2/3 bitsPerSec: 112000 128000 160000 192000 224000 256000 320000 <- Channels SampleRate
  Audio/Channels 2/3: 1 2
  Audio/SampleRate 2/3: 16000 22050 24000 32000 44100 48000 <- Channels
)";
