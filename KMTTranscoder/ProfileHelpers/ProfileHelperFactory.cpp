// Which helpers there are, and the factory that makes them for clients.
#include "KMTTranscoder/ObjectMap.h"
#include "KMTTranscoder/ProfileHelpers/ProfileHelperTemplate.h"
#include "Runtime/Foundation.h"
#include "Runtime/KMRuntimeLogger.h"
#include "Runtime/StringManager.h"

#include <algorithm>

namespace ProfileHelpers
{
namespace
{
using Classes = std::span<const HelperClass* const>;

// The position in this array is the index that GetProfileTypeKey takes, so a new entry in the
// middle shifts the numbers clients see for those after it.
constexpr const HelperClass* AudioVideoClasses[] = {
    &CKMTranscoderProfileHelperKavoDigital,
    &CKMTranscoderProfileHelperMPEG,
    &CKMTranscoderProfileHelperWMV,
    &CKMTranscoderProfileHelperWindowsMedia,
};
// KavoDigital and WindowsMedia stand in both arrays as the same class objects. What differs for
// them is decided later, when the helper is created for a kind.
constexpr const HelperClass* AudioOnlyClasses[] = {
    &CKMTranscoderProfileHelperKavoDigital, &CKMTranscoderProfileHelperMP3,  &CKMTranscoderProfileHelperAAC,
    &CKMTranscoderProfileHelperWave,        &CKMTranscoderProfileHelperWMA,  &CKMTranscoderProfileHelperWindowsMedia,
    &CKMTranscoderProfileHelperOGGVorbis,   &CKMTranscoderProfileHelperFlac, &CKMTranscoderProfileHelperAIFF,
    &CKMTranscoderProfileHelperAC3,
};
// CreateHelper finds this one by its key, but no kind counts or names it.
constexpr const HelperClass* UnlistedClasses[] = {&CKMTranscoderProfileHelperFLV};
// Searched by key alone, so the order here carries no index that a client could see.
constexpr const HelperClass* ExtensionClasses[] = {
    &CKMTranscoderProfileExtensionHelperAudio,   &CKMTranscoderProfileExtensionHelperResize,
    &CKMTranscoderProfileExtensionHelperKDASP,   &CKMTranscoderProfileExtensionHelperKDAVC,
    &CKMTranscoderProfileExtensionHelperKDHEVC,  &CKMTranscoderProfileExtensionHelperKDFourCC,
    &CKMTranscoderProfileExtensionHelperVideo,   &CKMTranscoderProfileExtensionHelperColorCorrection,
    &CKMTranscoderProfileExtensionHelperDenoise, &CKMTranscoderProfileExtensionHelperTsMuxer,
};

// The row number is the index of GetKind: 0 gives AudioVideo and 1 gives AudioOnly.
constexpr struct
{
    ProfileHelperKind kind;
    Classes classes;
} Kinds[] = {{ProfileHelperKind_AudioVideo, AudioVideoClasses}, {ProfileHelperKind_AudioOnly, AudioOnlyClasses}};

// Empty for what is no kind.
Classes GetClassesOfKind(ProfileHelperKind kind)
{
    const auto found = std::ranges::find_if(Kinds, [kind](const auto& row) { return row.kind == kind; });
    return found == std::end(Kinds) ? Classes() : found->classes;
}

// The lists are searched in the order given and the first match wins. A class that stands in two
// lists is the same object in both, so either hit gives the same answer.
const HelperClass* FindClass(std::initializer_list<Classes> lists, const wchar_t* key)
{
    for (const Classes classes : lists)
    {
        for (const HelperClass* pClass : classes)
        {
            if (IsEqualString(pClass->key, key))
                return pClass;
        }
    }
    return nullptr;
}

// Has no state: any thread can use it.
class CKMTProfileHelperFactory : public CComObjectRootEx<CComMultiThreadModel>,
                                 public CComCoClass<CKMTProfileHelperFactory, &CLSID_KMTProfileHelperFactory>,
                                 public IKMTProfileHelperFactory
{
    BEGIN_COM_MAP(CKMTProfileHelperFactory)
    COM_INTERFACE_ENTRY(IKMTProfileHelperFactory)
    END_COM_MAP()

public:
    HRESULT GetKindCount(LONG* pCount) override
    {
        KM_OUT(pCount);
        *pCount = static_cast<LONG>(std::size(Kinds));
        return S_OK;
    }
    HRESULT GetKind(LONG index, ProfileHelperKind* pKind) override
    {
        // The index is judged before the pointer: a bad index gives E_INVALIDARG even when pKind
        // is null.
        if (index < 0 || index >= std::ssize(Kinds))
            return E_INVALIDARG;
        KM_OUT(pKind);
        *pKind = Kinds[index].kind;
        return S_OK;
    }
    HRESULT GetProfileTypeCount(ProfileHelperKind kind, LONG* pCount) override
    {
        const Classes classes = GetClassesOfKind(kind);
        // An unknown kind still writes a count of 0, and its E_INVALIDARG goes before the
        // E_POINTER for a missing pCount.
        if (pCount)
            *pCount = static_cast<LONG>(classes.size());
        return classes.empty() ? E_INVALIDARG : pCount ? S_OK : E_POINTER;
    }
    HRESULT GetProfileTypeKey(ProfileHelperKind kind, LONG index, BSTR* pTypeKey) override
    {
        const Classes classes = GetClassesOfKind(kind);
        // The same precedence as in GetProfileTypeCount: an unknown kind is reported before a null
        // pointer.
        if (!pTypeKey)
            return classes.empty() ? E_INVALIDARG : E_POINTER;
        *pTypeKey = nullptr;
        // For an unknown kind the span is empty, so no index passes. For AudioVideo 0 to 3 are
        // good, for AudioOnly 0 to 9.
        if (index < 0 || index >= std::ssize(classes))
            return E_INVALIDARG;
        return CopyStringToBSTR(pTypeKey, classes[index]->key);
    }
    HRESULT CreateHelper(BSTR typeKey, ProfileHelperKind kind, IKMTranscoderProfileHelper** ppHelper) override
    try
    {
        KM_OUT(ppHelper);
        // The kind does not narrow the search: the MP3 key is found with AudioVideo too. It
        // matters only in CreateFormatHelper, and there only for a class with a video part.
        const HelperClass* const pClass = FindClass({AudioVideoClasses, AudioOnlyClasses, UnlistedClasses}, typeKey);
        return pClass ? CKMTranscoderProfileHelperTemplate::CreateFormatHelper(*pClass, kind, ppHelper) : E_INVALIDARG;
    }
    KM_END_METHOD
};
} // namespace

// Null means that no helper class has this key. CreateExtensionHelper turns that into
// E_INVALIDARG.
const HelperClass* FindExtensionHelperClass(const wchar_t* extensionKey)
{
    return FindClass({ExtensionClasses}, extensionKey);
}
} // namespace ProfileHelpers

HRESULT CreateKMTProfileHelperFactory(void* pOuter, REFIID id, void** out)
{
    // The creator class comes from CComCoClass, which allows aggregation, so a pOuter that is not
    // null makes an aggregated object.
    return ProfileHelpers::CKMTProfileHelperFactory::_CreatorClass::CreateInstance(pOuter, id, out);
}
