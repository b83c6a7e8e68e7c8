// The functions of every box in the schema, each defined beside the record's other operations.
#pragma once

#include "Mp4/KM4FBoxes.h"

// file and movie level
extern const KM4FBoxFunctions KM4FFtypBox, KM4FProfBox, KM4FMoovBox, KM4FMdatBox, KM4FMoofBox;
extern const KM4FBoxFunctions KM4FMvhdBox, KM4FIodsBox, KM4FCmovBox, KM4FMvexBox, KM4FUdtaBox, KM4FMovieUsmtBox;
extern const KM4FBoxFunctions KM4FQuickTimeMetaBox;
// user data and PSP metadata
extern const KM4FBoxFunctions KM4FChplBox, KM4FTagsBox, KM4FItunesMetaBox, KM4FKdrmBox, KM4FMtdfBox, KM4FMtdtBox;
// track level
extern const KM4FBoxFunctions KM4FTkhdBox, KM4FTrefBox, KM4FTrackUsmtBox, KM4FElstBox, KM4FMdhdBox, KM4FHdlrBox;
extern const KM4FBoxFunctions KM4FVmhdBox, KM4FSmhdBox, KM4FHmhdBox, KM4FNmhdBox, KM4FDrefBox, KM4FStblBox;
// sample tables
extern const KM4FBoxFunctions KM4FStsdBox, KM4FSttsBox, KM4FCttsBox, KM4FStscBox, KM4FStszBox, KM4FStz2Box, KM4FStcoBox,
    KM4FCo64Box, KM4FStssBox;
// codec configurations inside sample entries
extern const KM4FBoxFunctions KM4FEsdsBox, KM4FAvcCBox, KM4FMvcCBox, KM4FBtrtBox, KM4FDvc1Box, KM4FD263Box, KM4FFielBox,
    KM4FPaspBox, KM4FColrBox, KM4FHvcCBox, KM4FIpodBox;
extern const KM4FBoxFunctions KM4FDamrBox, KM4FDawpBox, KM4FEmptyConfigBox, KM4FDac3Box, KM4FDec3Box, KM4FEndaBox,
    KM4FDdtsBox, KM4FAlacBox, KM4FChanBox, KM4FFtabBox;
