// What VerQueryValueW gives for the root block "\\" of a version resource.
#pragma once

#include <windows.h>

struct VS_FIXEDFILEINFO
{
    DWORD dwSignature, dwStrucVersion;
    DWORD dwFileVersionMS, dwFileVersionLS;
    DWORD dwProductVersionMS, dwProductVersionLS;
};
