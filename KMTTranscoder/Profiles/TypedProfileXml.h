// The XML text of a typed profile: its record, then its extensions. The text doesn't say which type it is.
#pragma once

#include "KMTTranscoder/Profiles/ProfileExtensions.h"
#include "KMTTranscoder/Profiles/ProfileRecord.h"

HRESULT SaveProfileToXml(ProfileRecord& record, CKMTranscoderProfileExtensions& extensions, BSTR* pXml);
// After a failure the profile holds some of the values.
HRESULT LoadProfileFromXml(ProfileRecord& record, CKMTranscoderProfileExtensions& extensions, BSTR xml);
