// Lets a client add profiles of its own to those of the KavoDigital encoder.
#pragma once

#include "Interfaces/KMTOptions.h"
#include "KMTTranscoder/Options/OptionObject.h"

#include <source_location>

class COptionKavoDigitalExtraProfile : public COptionObject<IKMTranscoderOptionKavoDigitalExtraProfile>
{
public:
    HRESULT GetExtraProfilePath(BSTR* pPath) override;
    HRESULT SetExtraProfilePath(BSTR path) override;
    HRESULT GetUseOnlyExtraProfile(VARIANT_BOOL* pOnlyExtra) override
    {
        return Get(m_bUseOnlyExtraProfile, pOnlyExtra);
    }
    HRESULT SetUseOnlyExtraProfile(VARIANT_BOOL onlyExtra) override;

private:
    HRESULT LoadProfiles(const std::source_location& caller = std::source_location::current());

    CComBSTR m_bstrExtraProfilePath;
    VARIANT_BOOL m_bUseOnlyExtraProfile = VARIANT_FALSE;
};
