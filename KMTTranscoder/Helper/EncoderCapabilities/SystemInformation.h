// What the system-information component tells about the machine's encoders.
#pragma once

#include <windows.h>

#include <string>
#include <utility>
#include <vector>

using SystemEntries = std::vector<std::pair<std::wstring, std::wstring>>; // name and value

// Appends them in the component's order. Fails when there is no component, or it has no list.
HRESULT ReadSystemInformation(SystemEntries& entries);
