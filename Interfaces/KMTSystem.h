// What the engine knows about the machine and about languages. Each class is created by its id; lists are made then
// and never change. A class with _OutOfProcess gives the same object inside the DLL host and can't be aggregated.
#pragma once

#include <oleauto.h>

// ------------------------------------------------------------------------------------------ hardware acceleration
inline constexpr CLSID CLSID_KMHardwareAccelerationEnumerator = "{1CA47080-CF32-4312-A36A-8070A61072E0}"_guid;
inline constexpr CLSID CLSID_KMHardwareAccelerationEnumerator_OutOfProcess =
    "{4CFCB89E-90AF-4BD4-AF80-5AA89928B95C}"_guid;
// Names are the values that profiles take, such as "HardwareAcceleration.NVidiaCuda"; encoding on the processor isn't
// listed. An unknown name is not supported, and no error.
struct IKMHardwareAccelerationEnumerator : IUnknown
{
    static constexpr IID iid = "{5B663D90-45BD-4A6E-8792-EE43CA0B2208}"_guid;
    virtual HRESULT GetCount(LONG* pCount) = 0;
    virtual HRESULT GetName(LONG index, BSTR* pName) = 0;
    virtual HRESULT IsSupported(BSTR name, VARIANT_BOOL* pSupported) = 0;
    virtual HRESULT IsInterlacedSupported(BSTR name, VARIANT_BOOL* pSupported) = 0;
};

// This class and the next answer for their own interface only, not for its base.
inline constexpr CLSID CLSID_KMHardwareAccelerationEnumeratorEx = "{C761C2BE-2EF6-4E52-B2CB-60E392E09444}"_guid;
inline constexpr CLSID CLSID_KMHardwareAccelerationEnumeratorEx_OutOfProcess =
    "{9A339F49-2B0B-44B4-8CAA-7ABF14E27A12}"_guid;
struct IKMHardwareAccelerationEnumeratorEx : IKMHardwareAccelerationEnumerator
{
    static constexpr IID iid = "{78D9924C-8AF2-4884-B742-F17ACABCD47C}"_guid;
    virtual HRESULT IsUltraHDSupported(BSTR name, VARIANT_BOOL* pSupported) = 0;
};

inline constexpr CLSID CLSID_KMGeneralHWAEnumerator = "{9C5ADF91-93FD-68C9-7CE6-5901EB3900CD}"_guid;
inline constexpr CLSID CLSID_KMGeneralHWAEnumerator_OutOfProcess = "{36322333-0F94-18C7-E0CB-11F53FEF620D}"_guid;
struct IKMGeneralHWAEnumerator : IKMHardwareAccelerationEnumerator
{
    static constexpr IID iid = "{25F33440-B897-E249-0134-9A41487D6A6C}"_guid;
    virtual HRESULT IsUltraHDSupported(BSTR name, VARIANT_BOOL* pSupported) = 0;
    // codec: "HEVC". vendor: 2 NVIDIA, 4 ATI, else Intel. Sizes, added up: 1 full HD, 2 Ultra HD 4K, 4 Ultra HD 8K.
    virtual HRESULT IsHEVCSupported(BSTR codec, LONG vendor, LONG* pSizeMask) = 0;
};

// --------------------------------------------------------------------------------------------- system information
inline constexpr CLSID CLSID_KMTKDSystemEnumeratorHelper = "{7CC97DF5-A275-4B1D-9ED3-570DB584E712}"_guid;
// All that the system tells about its encoders, in its own words: ("Kavo Digital", "1") and so on.
struct IKMTKDSystemEnumeratorHelper : IUnknown
{
    static constexpr IID iid = "{09CFCE86-CEB0-4815-B7E9-59E3D7E967F3}"_guid;
    virtual HRESULT GetCount(LONG* pCount) = 0;
    virtual HRESULT GetName(LONG index, BSTR* pName) = 0;
    virtual HRESULT GetValue(LONG index, BSTR* pValue) = 0;
};

// ------------------------------------------------------------------------------------------------------ languages
inline constexpr CLSID CLSID_KMLanguageEnumerator = "{C8B83826-567E-430F-98BC-23649C75A63C}"_guid;
struct IKMLanguageEnumerator : IUnknown
{
    static constexpr IID iid = "{DFEA641D-5C5F-41BB-8362-8EEBBFAFEAEF}"_guid;
    virtual HRESULT GetCount(LONG* pCount) = 0;
    // In the order of the ISO 639-2/B codes. A code that a language lacks is empty; /T is there where it differs.
    virtual HRESULT GetLanguage(LONG index, BSTR* pIso639_1, BSTR* pIso639_1Withdrawn, BSTR* pIso639_2B,
                                BSTR* pIso639_2T, BSTR* pEnglishName) = 0;
};

// -------------------------------------------------------------------------------------------- AI super resolution
struct AisrNvidiaCapability
{
    LONG canSupportAISR, driverNeedUpdate, runtimeNeedInstall, engineNeedBuild;
    BSTR deviceName; // the caller frees it
};

// Can't be aggregated. One check at a time on an object.
inline constexpr CLSID CLSID_KMCheckGPUCapabilityAISR = "{1F8E22BC-4D11-49A0-AE68-42B184D4E50B}"_guid;
struct IKMCheckGPUCapabilityAISR : IUnknown
{
    static constexpr IID iid = "{E11DDBD5-AB5C-474D-A121-177F93223900}"_guid;
    // How many able adapters CheckCapability has found; the fastest comes first.
    virtual HRESULT GetResult(LONG* pCount) = 0;
    virtual HRESULT GetAdapterName(LONG index, BSTR* pName) = 0;
    virtual HRESULT GetAdapterLuid(LONG index, LUID* pLuid) = 0;
    // E_FAIL without a graphics device, or without "Pelmora.dll" beside the application.
    virtual HRESULT CheckCapability() = 0;
    // These two give E_FAIL without "Vintaro.dll".
    virtual HRESULT CheckCapabilityNvidia(AisrNvidiaCapability* pInfo) = 0;
    virtual HRESULT RunVintaro() = 0;
};
