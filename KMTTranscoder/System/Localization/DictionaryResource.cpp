// The library's own dictionary, in the form that CMergedLocalizationDictionary stores: the name of the component.
#include "KMTTranscoder/System/Localization/Dictionaries.h"

#include <BuiltInModules.h>

namespace
{
// clang-format off
#define KEY "\x0D\0\0\0" "KMTTranscoder"
constexpr char Bytes[] =
    "\x24\0\0\0" "Multiglossary merged dictionary file"
    "\0\0\0\x01"     // version
    "\x01\0\0\0" KEY // one key
    "\x19\0\0\0"     // in 25 languages
    "CHS" KEY "CHT" KEY "CSY" KEY "DAN" KEY "DEU" KEY "ELL" KEY "ESL" KEY "ESP" KEY
    "FIN" KEY "FRA" KEY "HUN" KEY "ITA" KEY "JPN" KEY "KOR" KEY "NLD" KEY "NOR" KEY
    "PLK" KEY "PTB" KEY "PTG" KEY "RUS" KEY "SKY" KEY "SLV" KEY "SVE" KEY
    "THA" "\x16\0\0\0" "\265\321\307\341\273\305\247\303\313\321\312\312\327\350\315\242\315\247 KMT" // code page 874
    "TRK" "\x11\0\0\0" "KMT D\366n\374\376t\374r\374c\374s\374"; // code page 1254
#undef KEY
// clang-format on
constexpr size_t Size = sizeof(Bytes) - 1;
static_assert(Size == 582);

const ResourceRegistration registration(DictionaryResourceType, IDR_DICTIONARY, Bytes, Size);
} // namespace
