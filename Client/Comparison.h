// The target beside its source.
#pragma once

#include "Arguments.h"
#include "Source.h"

// Tells the user what of the source hasn't come through.
void ReportLosses(const Arguments& arguments, const SourceFacts& source, const SourceFacts& target);
