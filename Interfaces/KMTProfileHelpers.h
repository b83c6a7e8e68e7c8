// Profile helpers present a typed profile, or one of its extensions, as named properties with their allowed values:
// what a settings dialog for lists is built from. Files and discs take generic profiles, whose
// IKMProfilePropertyContainer tells the same. Realtime profiles have no helper.
//
// A helper is used by one thread at a time. Names and keys are compared character by character.
#pragma once

#include "KMTProfiles.h"

inline constexpr CLSID CLSID_KMTProfileHelperFactory = "{DA1923A5-2F78-4F8A-9530-6DFDD6D922ED}"_guid;

// The output that a helper is for. It matters for the types KavoDigital.Generic and WindowsMedia.Generic, which refuse
// None.
enum ProfileHelperKind : LONG
{
    ProfileHelperKind_None = 0,
    ProfileHelperKind_AudioVideo = 1,
    ProfileHelperKind_AudioOnly = 2,
};

enum HelperValueType : LONG
{
    HelperValueType_String = 1,  // VT_BSTR
    HelperValueType_Long = 2,    // VT_I4
    HelperValueType_Boolean = 3, // set as VT_BOOL or VT_I2, read as VT_I2: -1 or 0
    HelperValueType_Double = 4,  // VT_R8
    HelperValueType_Guid = 5,    // VT_BSTR with braces
};

enum HelperRestrictionKind : LONG
{
    HelperRestrictionKind_None = 0,
    HelperRestrictionKind_Range = 1,
    HelperRestrictionKind_List = 3,
    HelperRestrictionKind_Boolean = 4,
    HelperRestrictionKind_FreeValue = 5,
};

enum HelperBoolMode : LONG
{
    HelperBoolMode_Any = 0,
    HelperBoolMode_TrueOnly = 1,
    HelperBoolMode_FalseOnly = 2,
    HelperBoolMode_Unavailable = 3, // has no meaning with the other settings; any value is taken
};

struct IKMTranscoderProfileHelper : IUnknown
{
    static constexpr IID iid = "{03536269-A83D-4A79-8B89-0DE5E7DDAAC1}"_guid;
    virtual HRESULT GetPropertyCount(LONG* pCount) = 0;
    // The helper's own names, not those of KMTProfileProperties.h. HEVC's "IsCABAC" and "Is4MotionVectors" are empty.
    virtual HRESULT GetPropertyName(LONG index, BSTR* pName) = 0;
    // In these two an unknown name is E_UNEXPECTED, in all others E_INVALIDARG. The unit is "pixel", "bitsPerSec" or
    // null.
    virtual HRESULT GetPropertyInfo(BSTR name, HelperValueType* pType, HelperRestrictionKind* pKind) = 0;
    virtual HRESULT GetPropertyUnit(BSTR name, BSTR* pUnit) = 0;
    // The properties whose values change what this one allows. They can be those of an extension or of the parent.
    virtual HRESULT GetDependencyCount(BSTR name, LONG* pCount) = 0;
    virtual HRESULT GetDependencyName(BSTR name, LONG index, BSTR* pDependency) = 0;

    // What is allowed with the profile's settings as they are now. A new one for MP4 takes no size and no frame rate
    // before its "VideoEncodingType" was read or set. Whole numbers are multiples of the step, or 0. Most need pStep.
    virtual HRESULT GetLongRange(BSTR name, LONG* pMinimum, LONG* pMaximum, LONG* pStep) = 0;
    virtual HRESULT GetDoubleRange(BSTR name, double* pMinimum, double* pMaximum, double* pStep) = 0;
    // A list can be empty or repeat values, and not every list refuses an index past its end. A "FrameRate" of 0, the
    // source's, is allowed without being listed.
    virtual HRESULT GetValueCount(BSTR name, LONG* pCount) = 0;
    virtual HRESULT GetStringValue(BSTR name, LONG index, BSTR* pValue) = 0;
    virtual HRESULT GetLongValue(BSTR name, LONG index, LONG* pValue) = 0;
    virtual HRESULT GetDoubleValue(BSTR name, LONG index, double* pValue) = 0;
    virtual HRESULT GetGuidValue(BSTR name, LONG index, GUID* pValue) = 0;
    // For display: with KavoDigital the name of an encoder profile. What isn't known gives null and GUID_NULL.
    virtual HRESULT GuidToString(GUID value, BSTR* pText) = 0;
    virtual HRESULT StringToGuid(BSTR text, GUID* pValue) = 0;
    virtual HRESULT GetBoolMode(BSTR name, HelperBoolMode* pMode) = 0;

    // All extensions of the profile; for sound alone some of them have no helper. Extensions have none of their own.
    virtual HRESULT GetExtensionCount(LONG* pCount) = 0;
    virtual HRESULT GetExtensionKey(LONG index, BSTR* pKey) = 0;
    // Ask again after SetProfile. The helpers of video codecs answer E_POINTER once this one is gone.
    virtual HRESULT GetExtensionHelper(BSTR key, IKMTranscoderProfileHelper** ppHelper) = 0;
    // The property whose value decides whether the extension is supported; empty when there is none.
    virtual HRESULT GetExtensionInfo(BSTR key, BSTR* pProperty) = 0;
    virtual HRESULT IsExtensionSupported(BSTR key, VARIANT_BOOL* pSupported) = 0;

    // A value that isn't allowed is E_INVALIDARG; with adjust an allowed one is stored and put into *pValue.
    virtual HRESULT SetValue(BSTR name, VARIANT* pValue, VARIANT_BOOL adjust) = 0;
    // Reading repairs: a stored value that isn't allowed is adjusted in the profile. *pValue must be initialized.
    virtual HRESULT GetValue(BSTR name, VARIANT* pValue) = 0;
    // A new helper has a default profile of its type. It works on the given profile itself, not on a copy.
    virtual HRESULT SetProfile(IKMTranscoderProfile* pProfile) = 0;
    virtual HRESULT GetProfile(IKMTranscoderProfile** ppProfile) = 0;
};

struct IKMTProfileHelperFactory : IUnknown
{
    static constexpr IID iid = "{3ED9ECCB-995B-4E3B-A9EA-B38498343AE0}"_guid;
    virtual HRESULT GetKindCount(LONG* pCount) = 0;
    virtual HRESULT GetKind(LONG index, ProfileHelperKind* pKind) = 0;
    // Video.FLV has a helper although neither kind lists it; Realtime has none.
    virtual HRESULT GetProfileTypeCount(ProfileHelperKind kind, LONG* pCount) = 0;
    virtual HRESULT GetProfileTypeKey(ProfileHelperKind kind, LONG index, BSTR* pTypeKey) = 0;
    virtual HRESULT CreateHelper(BSTR typeKey, ProfileHelperKind kind, IKMTranscoderProfileHelper** ppHelper) = 0;
};
