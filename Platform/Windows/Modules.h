#pragma once

#include <windows.h>

#include <vector>

using DllGetClassObjectFunction = HRESULT (*)(REFCLSID clsid, REFIID id, void** out);

// The class objects' entry points of all libraries that are loaded in this process.
std::vector<DllGetClassObjectFunction> GetClassObjectExports();
