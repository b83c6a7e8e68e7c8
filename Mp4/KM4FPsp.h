// Boxes that movies for the PSP carry beside the usual ones.
#pragma once

#include "Mp4/KM4FMovie.h"

KM4FPspAudioProfile* AddProfileAudioEntry(KM4FPspProfile* profile);
KM4FPspVideoProfile* AddProfileVideoEntry(KM4FPspProfile* profile);
KM4FMtdtEntry* AddMtdtEntry(KM4FMtdt* list);
KM4FError SetMtdtEntryData(KM4FMtdtEntry* entry, const uint8_t* bytes, uint32_t length);
