// One profile, typed or generic, as the engine reads it.
#pragma once

#include "Interfaces/KMTProfiles.h"

#include <atlbase.h>

// Copies share the profiles. When there is a generic profile, it alone answers.
class CProfileWrapper
{
public:
    CComPtr<IKMTranscoderProfile> m_pProfile;
    CComPtr<IKMTranscoderProfileGeneric> m_pGenericProfile;
};
