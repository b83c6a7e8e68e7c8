/*
 * Answers questions about a profile from one of two sources: named properties of a generic
 * profile, or the interfaces and extensions of a typed one. Most getters test for the generic
 * profile first and turn to the typed one only without it. Generic reads go through GetSection,
 * which picks the container, and ReadProperty, which takes the value from it. Typed reads try
 * interfaces until the profile has one, and format traits come from table rows found by the
 * profile's type or name.
 */
#include "KMTTranscoder/ProfileSchema/ProfileWrapper.h"

#include "KMTTranscoder/ProfileSchema/ProfileReading.h"
#include "KMTTranscoder/ProfileSchema/RealtimeFormats.h"
#include "KMTTranscoder/ProfileSchema/TargetFormats.h"

#include <algorithm>

using namespace ProfileReading;

// --------------------------------------------------------------------------------------------------------- reading
HRESULT ProfileReading::VariantCopyTo(const VARIANT& value, double* out)
{
    if (!out)
        return E_INVALIDARG;
    CComVariant number;
    // Text is converted by the user's locale, so the decimal sign it may contain depends on the
    // settings of the machine. A failed conversion returns here and leaves the output untouched.
    KM_TRY(VariantChangeTypeEx(&number, &value, LOCALE_USER_DEFAULT, VARIANT_ALPHABOOL, VT_R8));
    *out = number.dblVal;
    return S_OK;
}

HRESULT ProfileReading::GetSection(const CProfileWrapper& profile, const wchar_t* name, LONG audioStream,
                                   IKMProfilePropertyContainer** ppSection)
{
    CComPtr<IKMTranscoderProfileGeneric> pProfile;
    // Callers must have made sure that there is a generic profile: this call succeeds with null as
    // well, and the pointer is used without a test.
    KM_TRY(profile.GetGenericProfile(&pProfile));
    const std::wstring_view property(name);
    if (property.starts_with(L"KMT.GeneralProperty."))
        return pProfile->GetGeneralProperties(ppSection);
    if (property.starts_with(L"KMT.VideoProperty."))
        return pProfile->GetVideoStreamProperties(0, ppSection);
    // All names without the two prefixes above count as audio properties. With two streams, stream
    // 1 is read as asked, while stream 2 isn't below the count and falls back to stream 0.
    LONG count = 0;
    KM_TRY(pProfile->GetAudioStreamCount(&count));
    return pProfile->GetAudioStreamProperties(audioStream < count ? audioStream : 0, ppSection);
}

HRESULT ProfileReading::ReadProperty(const CProfileWrapper& profile, const wchar_t* name, LONG audioStream,
                                     CComVariant& value)
{
    CComPtr<IKMProfilePropertyContainer> section;
    KM_TRY(GetSection(profile, name, audioStream, &section));
    // The name serves twice: its prefix has chosen the container, and the whole of it is the key
    // inside.
    return section->GetValue(CComBSTR(name), &value);
}

// ------------------------------------------------------------------------------------------------ the profile itself
HRESULT CProfileWrapper::QueryOldProfile(REFIID id, void** out) const
{
    KM_OUT(out);
    return m_pTypedProfile ? m_pTypedProfile->QueryInterface(id, out) : E_POINTER;
}

HRESULT CProfileWrapper::GetGenericProfile(IKMTranscoderProfileGeneric** ppProfile) const
{
    // CopyTo adds a reference for the caller. It returns success for a null pointer too, so the
    // result alone doesn't tell that there is a profile.
    return m_pGenericProfile.CopyTo(ppProfile);
}

HRESULT CProfileWrapper::GetProfileType(BSTR* pType) const
{
    KM_OUT(pType);
    if (m_pGenericProfile)
        m_pGenericProfile->GetType(pType);
    else if (m_pTypedProfile)
        m_pTypedProfile->GetType(pType);
    else
        return E_POINTER;
    return S_OK;
}

const TargetFormat& CProfileWrapper::GetTargetFormat() const
{
    CComBSTR type;
    GetProfileType(&type);
    return FindTargetFormat(type.Text());
}

const RealtimeFormat& CProfileWrapper::GetRealtimeFormat() const
{
    // Stays empty with a generic profile, and also without any: CComQIPtr makes null from null, so
    // ReadField finds no interface and writes nothing.
    CComBSTR name;
    if (!m_pGenericProfile)
        ReadField(m_pTypedProfile.p, &name, &IKMTranscoderProfileRealTime::GetProfileName);
    return FindRealtimeFormat(name.Text());
}

HRESULT CProfileWrapper::GetXml(BSTR* pXml) const
{
    KM_OUT(pXml);
    // The typed profile hands out its type along with the XML; it is dropped here.
    CComBSTR type;
    if (m_pGenericProfile)
        return m_pGenericProfile->SaveToXml(pXml);
    return m_pTypedProfile ? m_pTypedProfile->GetXml(&type, pXml) : E_POINTER;
}

bool CProfileWrapper::IsKdProfile() const
{
    // A generic profile is known by its type key, a typed one by the interface it has.
    CComBSTR type;
    if (m_pGenericProfile)
        return SUCCEEDED(GetProfileType(&type)) && IsEqualString(type, KMT_PROFILETYPE_KAVODIGITAL_GENERIC);
    return CComQIPtr<IKMTranscoderProfileKavoDigital>(m_pTypedProfile).p != nullptr;
}

bool CProfileWrapper::IsRealtimeProfile() const
{
    // Looks at the typed profile even when there is a generic one, so callers for whom the generic
    // one decides must test for that first.
    return CComQIPtr<IKMTranscoderProfileRealTime>(m_pTypedProfile).p != nullptr;
}

bool CProfileWrapper::IsMpegVideo() const
{
    // The two flags can be joined because a profile fills one row at most: realtime profiles get
    // an empty target row, all others an empty realtime row.
    return GetTargetFormat().isMpegVideo || GetRealtimeFormat().isMpegVideo;
}

bool CProfileWrapper::HasSquarePixels() const
{
    return GetTargetFormat().hasSquarePixels || GetRealtimeFormat().hasSquarePixels;
}

// The typed profile of WMA leaves the pictures to its encoder, which takes none.
bool CProfileWrapper::IsAudioOnlyProfile() const
{
    const TargetFormat& format = GetTargetFormat();
    return format.source == TargetFormat::Sound && format.HasGenericProfile();
}

bool CProfileWrapper::GetTtsMode() const
{
    // A missing extension or a failed read counts as off. The test for a profile must come first,
    // since ReadExtension calls it without one.
    VARIANT_BOOL mode = VARIANT_FALSE;
    return m_pTypedProfile &&
           SUCCEEDED(ReadExtension(m_pTypedProfile.p, KMT_PROFILEEXTENSION_TSMUXER,
                                   &IKMTranscoderProfileExtensionTsMuxer::GetTTSMode, &mode)) &&
           mode == VARIANT_TRUE;
}

HRESULT CProfileWrapper::GetSignalType(CComBSTR& signalType, KaDeinterlaceMethod& deinterlaceMethod) const
{
    CComBSTR method;
    if (m_pGenericProfile)
    {
        // Both properties are needed: if either can't be read, its error is returned and the
        // deinterlace method stays as the caller set it.
        KM_TRY(ReadProperty(*this, KMTVideoProperty::SignalType, 0, &signalType));
        KM_TRY(ReadProperty(*this, KMTVideoProperty::Deinterlacing, 0, &method));
        deinterlaceMethod = Lookup<KaDeinterlaceMethod>(method);
        return S_OK;
    }
    // Without any profile this is a success that writes neither output.
    if (!m_pTypedProfile)
        return S_OK;

    // These defaults stand when the profile lacks the interface, so a typed profile that is
    // neither MPEG nor realtime comes out as progressive. An MPEG profile whose flag is 0, or a
    // realtime one with deinterlacing off, gives PassThrough.
    LONG progressive = 1;
    VARIANT_BOOL deinterlace = VARIANT_TRUE;
    ReadField(m_pTypedProfile.p, &progressive, &IKMTranscoderProfileMPEG::GetProgEncodingFlag);
    ReadField(m_pTypedProfile.p, &deinterlace, &IKMTranscoderProfileRealTime::GetVideoDeinterlace);
    signalType = progressive && deinterlace ? KMTSignalType::Progressive : KMTSignalType::PassThrough;
    // The result may be ignored: without the extension the method stays null, and LookupOr then
    // gives Blend.
    ReadExtension(m_pTypedProfile.p, KMT_PROFILEEXTENSION_VIDEO,
                  &IKMTranscoderProfileExtensionVideo::GetDeinterlaceMethod, &method);
    deinterlaceMethod = LookupOr(method, KaDeinterlace_Blend);
    // No player removes combs from pictures that are marked as progressive, and every typed profile begins so.
    if (deinterlaceMethod == KaDeinterlace_Weave)
        deinterlaceMethod = KaDeinterlace_InterpolateAdaptive;
    return S_OK;
}

HRESULT CProfileWrapper::GetSignalType(CComBSTR& signalType) const
{
    KaDeinterlaceMethod unused;
    return GetSignalType(signalType, unused);
}

// ------------------------------------------------------------------------------------------------- general settings
LONG CProfileWrapper::GetEncodingPass() const
{
    if (!m_pGenericProfile)
    {
        CComBSTR mode;
        // S_FALSE means that the profile lacks the interface, and the search goes on. Any other
        // result, even a failure, settles it here: for WMA everything but "cbr" and "qb" means two
        // passes.
        if (ReadField(m_pTypedProfile.p, &mode, &IKMTranscoderProfileWMA::GetBitrateMode) != S_FALSE)
            return IsEqualString(mode, L"cbr") || IsEqualString(mode, L"qb") ? 1 : 2;
        // The default is the reverse of that for WMA: only "2_pass" gives two, anything else one.
        if (ReadField(m_pTypedProfile.p, &mode, &IKMTranscoderProfileKavoDigital::GetRateControl) != S_FALSE)
            return IsEqualString(mode, L"2_pass") ? 2 : 1;
    }
    // Two passes spread a bitrate over the film. Where the quality counts, there is none, whatever the profile holds.
    else if (IsEqualString(ReadText(*this, KMTVideoProperty::BitrateMode, 0), KMTBitrateMode::Variable))
        return 1;
    // Generic AAC profiles keep their passes under another name, with the sound: they always run one.
    return ReadValue<LONG>(*this, KMTGeneralProperty::EncodingPass, 0, 1,
                           &IKMTranscoderProfileWindowsMedia::GetEncodingPass,
                           &IKMTranscoderProfileWMV::GetEncodingPass, &IKMTranscoderProfileAAC::GetEncodingPass);
}

std::wstring CProfileWrapper::GetHardwareAcceleration() const
{
    // No typed getter is named, so the text is null for every typed profile and the answer is
    // None.
    const CComBSTR value = ReadText(*this, KMTGeneralProperty::HardwareAcceleration, 0);
    return value ? value.Text() : KMTHardwareAcceleration::None;
}

GUID CProfileWrapper::GetAudioDeviceConformanceTemplate() const
{
    return Lookup<GUID>(ReadText(*this, KMTGeneralProperty::DevAudioCT, 0,
                                 &IKMTranscoderProfileWindowsMedia::GetAudioDeviceConformanceTemplate));
}

HRESULT CProfileWrapper::GetFourCC(BSTR* pFourCC) const
{
    if (m_pGenericProfile)
        return ReadProperty(*this, KMTGeneralProperty::FourCC, 0, pFourCC);
    // For other typed profiles this succeeds without writing, so the caller must set the string to
    // null beforehand.
    if (!CComQIPtr<IKMTranscoderProfileKavoDigital>(m_pTypedProfile))
        return S_OK;
    return ReadExtension(m_pTypedProfile.p, KMT_PROFILEEXTENSION_KAVODIGITAL_FOURCC,
                         &IKMTranscoderProfileExtensionKavoDigitalFourCC::GetFourCC, pFourCC);
}

GUID CProfileWrapper::GetKdProfileType() const
{
    // Remains the answer for typed profiles without the interface; text in a generic profile that
    // can't be parsed as a GUID is brought back to it below.
    GUID id = GUID_NULL;
    if (!m_pGenericProfile)
        ReadField(m_pTypedProfile.p, &id, &IKMTranscoderProfileKavoDigital::GetBaseProfile);
    else if (FAILED(CLSIDFromString(ReadText(*this, KMTGeneralProperty::KDProfileType, 0), &id)))
        id = GUID_NULL;
    return id;
}
