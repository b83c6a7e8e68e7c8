// What a session learns from the output pins of its source.
#pragma once

#include "Helper/DirectShowHelper.h"

class COptionGetSourceInfo;

// While another sound remains.
void LeaveOutDts(DirectShowHelper::PinList& audioPinList);
// Whether there are pictures and sound, the size of the first pictures, and a record for each sound.
HRESULT DescribeSourcePins(const DirectShowHelper::PinList& videoPinList, const DirectShowHelper::PinList& audioPinList,
                           COptionGetSourceInfo& sourceInfo);
