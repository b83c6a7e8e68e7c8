// XML in UTF-8, with a byte-order mark.
#pragma once

extern const char ProductTable[]; // generations, their product lines, and the applications of each
extern const char ModuleTable[];  // the file names of the family's modules
