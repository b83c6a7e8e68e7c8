#pragma once

#include <ClassTable.h>

// Names an entry of the class table: a property bag with "FriendlyName" and "CLSID", and the filter itself. May throw.
CComPtr<IMoniker> MakeClassMoniker(const ClassEntry& entry);
