// One file through the engine.
#pragma once

#include "Arguments.h"

// Returns when the target is whole.
void Transcode(const Arguments& arguments);
