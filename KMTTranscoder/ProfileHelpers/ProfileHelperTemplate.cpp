// How a helper comes about, and what it holds: its profile and the helpers of the profile's extensions.
#include "KMTTranscoder/ProfileHelpers/ProfileHelperTemplate.h"

#include "KMTTranscoder/ObjectMap.h"
#include "KMTTranscoder/ProfileSchema/ProfileReading.h"

#include <algorithm>

namespace ProfileHelpers
{
using Helper = CKMTranscoderProfileHelperTemplate;

Settings::Audio Settings::ReadAudioExtension()
{
    // The extension must be fetched first, because the three reads after it go through that
    // pointer. Failures are collected in the settings, and the caller gets the struct with
    // whatever was read.
    Audio audio;
    CComPtr<IKMTranscoderProfileExtensionAudio> extension;
    Try([&] { return ProfileReading::GetExtension(pProfile, KMT_PROFILEEXTENSION_AUDIO, &extension); });
    Try([&] { return extension->GetSampleRate(&audio.sampleRate); });
    Try([&] { return extension->GetChannels(&audio.channels); });
    Try([&] { return extension->GetBitsPerSample(&audio.bitsPerSample); });
    return audio;
}

// ---------------------------------------------------------------------------------------------------------- creation
HRESULT Helper::CreateFormatHelper(const HelperClass& helperClass, ProfileHelperKind kind,
                                   IKMTranscoderProfileHelper** ppHelper)
{
    // The smart pointer releases the half-made helper on each early return; Detach at the end
    // passes the reference to the caller.
    CComPtr<Helper> helper;
    KM_TRY(CComUtils::CreateComObject<Helper>(&helper));
    // The class must be set before the profile is made, since its key names the profile and its
    // iid the owner interface.
    helper->m_pClass = &helperClass;
    // A failure here is fatal only for classes that need the default profile. Others still give a
    // helper, but its property table stays empty.
    const HRESULT hr = helper->CreateDefaultProfileForHelper();
    if (FAILED(hr) && helperClass.needsDefaultProfile)
        return hr;
    if (SUCCEEDED(hr) && helperClass.getProperties)
        helper->m_properties = helperClass.getProperties();
    // This comes after the table is filled, because for AudioOnly it removes rows from it. Classes
    // without a video part ignore the kind altogether.
    if (helperClass.pVideoPart)
        KM_TRY(helper->ApplyHelperKind(kind));
    *ppHelper = helper.Detach();
    return S_OK;
}

HRESULT Helper::CreateDefaultProfileForHelper()
{
    CComPtr<IKMTranscoderProfileFactory> factory;
    ProfilePtr profile;
    KM_TRY(CreateKMTranscoderProfileFactory(nullptr, IKMTranscoderProfileFactory::iid,
                                            reinterpret_cast<void**>(&factory)));
    KM_TRY(factory->CreateProfile(CComBSTR(m_pClass->key), nullptr, &profile));
    return TakeProfile(profile);
}

HRESULT Helper::ApplyHelperKind(ProfileHelperKind kind)
{
    const VideoPart& video = *m_pClass->pVideoPart;
    if (kind == ProfileHelperKind_AudioOnly)
    {
        // Each video property goes twice: as a row, and as a name in the dependencies of the rows
        // that remain. Otherwise GetDependencyName could name a property that GetPropertyInfo does
        // not know.
        for (const std::wstring_view name : video.properties)
        {
            std::erase_if(m_properties, [name](const PropertyInfo& property) { return property.name == name; });
            for (PropertyInfo& property : m_properties)
                std::erase(property.dependencies, name);
        }
        return S_OK;
    }
    if (kind != ProfileHelperKind_AudioVideo)
        return E_INVALIDARG;
    for (const VideoExtension& extension : video.extensions)
    {
        // CollectExtensionHelpers skips the extensions of the video part, so their helpers are
        // made here. The property noted beside each is what GetExtensionInfo answers.
        KM_TRY(CreateExtensionHelper(extension.key));
        m_extensionProperties[extension.key] = extension.property;
    }
    return S_OK;
}

HRESULT Helper::CreateExtensionHelper(const wchar_t* key)
{
    const HelperClass* const pClass = FindExtensionHelperClass(key);
    if (!pClass)
        return E_INVALIDARG;
    CComPtr<Helper> helper;
    KM_TRY(CComUtils::CreateComObject<Helper>(&helper));
    helper->m_pClass = pClass;
    helper->m_isExtension = true;
    // This is a weak link to the parent's holder, not to the profile in it, so the helper sees the
    // new profile when the parent takes another. A strong link is not needed to keep the parent's
    // data in step.
    helper->m_parentProfile = m_profile;
    // What audio values are allowed depends on the format, so the audio extension takes its table
    // from the parent's class and the others use their own.
    const bool isAudio = pClass == &CKMTranscoderProfileExtensionHelperAudio;
    if (const auto getProperties = isAudio ? m_pClass->getAudioProperties : pClass->getProperties)
        helper->m_properties = getProperties();
    // The helper enters the map only after this has succeeded, so an extension that the profile
    // lacks leaves no entry behind.
    KM_TRY(helper->SetProfile(Profile()));
    m_extensionHelpers[key] = helper.p;
    return S_OK;
}

// ----------------------------------------------------------------------------------------------------------- profile
HRESULT Helper::SetProfile(IKMTranscoderProfile* pProfile)
try
{
    if (!pProfile)
        return E_POINTER;
    // An extension helper takes the parent's profile without comparing types, since its key names
    // an extension and not a profile type.
    if (m_isExtension)
        return TakeExtension(pProfile);
    // A format helper that got no default profile can't be given one later.
    if (!Profile())
        return E_POINTER;
    CComBSTR type;
    KM_TRY(pProfile->GetType(&type));
    return IsEqualString(type, m_pClass->key) ? TakeProfile(pProfile) : E_INVALIDARG;
}
KM_END_METHOD

HRESULT Helper::GetProfile(IKMTranscoderProfile** ppProfile)
{
    KM_OUT(ppProfile);
    return Profile() ? m_profile->CopyTo(ppProfile) : E_POINTER;
}

// The content of the holder is replaced, not the holder, so the weak links of the extension
// helpers stay good. The helpers are gathered last because they read the new profile.
HRESULT Helper::TakeProfile(IKMTranscoderProfile* pProfile)
{
    *m_profile = pProfile;
    pProfile->QueryInterface(m_pClass->iid, reinterpret_cast<void**>(&m_pOwner));
    return CollectExtensionHelpers();
}

HRESULT Helper::TakeExtension(IKMTranscoderProfile* pProfile)
{
    if (m_pClass->holdsProfile)
        *m_profile = pProfile;
    // Dropped before the search, so that with a profile lacking this extension no setting of the
    // former one stays in use; SetValue and GetValue then answer E_POINTER.
    m_pOwner.Release();
    CComPtr<IUnknown> extension;
    KM_TRY(ProfileReading::GetExtension(pProfile, m_pClass->key, &extension));
    return extension->QueryInterface(m_pClass->iid, reinterpret_cast<void**>(&m_pOwner));
}

// -------------------------------------------------------------------------------------------------------- extensions
bool Helper::IsInVideoPart(const wchar_t* extensionKey) const
{
    return m_pClass->pVideoPart && std::ranges::any_of(m_pClass->pVideoPart->extensions, [=](const auto& extension) {
               return IsEqualString(extension.key, extensionKey);
           });
}

HRESULT Helper::CollectExtensionHelpers()
{
    // Helpers outside the video part are thrown away and made again from the new profile's own
    // list. Those of the video part stay the same objects and are only pointed at the new profile.
    std::erase_if(m_extensionHelpers, [this](const auto& entry) { return !IsInVideoPart(entry.first.c_str()); });
    for (const auto& [key, helper] : m_extensionHelpers)
        helper->SetProfile(Profile()); // the profile may lack this extension
    LONG count = 0;
    KM_TRY(Profile()->GetExtensionCount(&count));
    for (LONG i = 0; i < count; ++i)
    {
        CComBSTR key;
        KM_TRY(Profile()->GetExtensionKey(i, &key));
        // An extension marked onlyInVideoPart is passed over quietly when this class does not list
        // it. A key without any class is not: CreateExtensionHelper refuses it, and taking the
        // profile fails.
        const HelperClass* const pClass = FindExtensionHelperClass(key);
        if (!IsInVideoPart(key) && !(pClass && pClass->onlyInVideoPart))
            KM_TRY(CreateExtensionHelper(key));
    }
    return S_OK;
}

HRESULT Helper::GetExtensionCount(LONG* pCount)
{
    KM_OUT(pCount);
    // This counts the profile's extensions, not the helpers. A key listed here may have no helper,
    // and GetExtensionHelper then answers E_INVALIDARG.
    return Profile() ? Profile()->GetExtensionCount(pCount) : E_POINTER;
}

HRESULT Helper::GetExtensionKey(LONG index, BSTR* pKey)
{
    KM_OUT(pKey);
    return Profile() ? Profile()->GetExtensionKey(index, pKey) : E_POINTER;
}

HRESULT Helper::GetExtensionHelper(BSTR key, IKMTranscoderProfileHelper** ppHelper)
try
{
    KM_OUT(ppHelper);
    if (!Profile())
        return E_POINTER;
    const auto found = m_extensionHelpers.find(key ? key : L"");
    return found == m_extensionHelpers.end() ? E_INVALIDARG : found->second.CopyTo(ppHelper);
}
KM_END_METHOD

HRESULT Helper::GetExtensionInfo(BSTR key, BSTR* pProperty)
try
{
    KM_OUT(pProperty);
    if (!Profile())
        return E_POINTER;
    // An unknown key gives an empty text and S_OK.
    const auto found = m_extensionProperties.find(key ? key : L"");
    *pProperty = CComBSTR(found == m_extensionProperties.end() ? L"" : found->second.c_str()).Detach();
    return S_OK;
}
KM_END_METHOD

HRESULT Helper::IsExtensionSupported(BSTR key, VARIANT_BOOL* pSupported)
try
{
    KM_OUT(pSupported);
    if (!Profile())
        return E_POINTER;
    Settings settings = GetSettings();
    // Three outcomes: the class says yes, says no, or has no opinion. Without an opinion, an
    // extension that has a helper counts as supported and any other key is E_INVALIDARG.
    std::optional<bool> supported;
    if (m_pClass->isExtensionSupported)
        supported = m_pClass->isExtensionSupported(settings, key);
    if (!supported && !m_extensionHelpers.contains(key ? key : L""))
        return E_INVALIDARG;
    *pSupported = supported.value_or(true) ? VARIANT_TRUE : VARIANT_FALSE;
    return settings.result;
}
KM_END_METHOD
} // namespace ProfileHelpers
