// What tests replace of the system below: its version, its machine, where the user's files are.
#pragma once

#include <windows.h>

#include <map>
#include <string>

struct PlatformSettings
{
    OSVERSIONINFOEXW version{sizeof(OSVERSIONINFOEXW), 6, 1, 7601, 2, {}, 0, 0, 0, 1, 0};
    WORD processorArchitecture = 9; // AMD64
    bool isWow64 = false;
    std::map<int, int> systemMetrics;                    // absent: 0
    std::wstring applicationDataFolder;                  // empty: the user's
    std::wstring registryFile;                           // empty: one below the user's application data
    std::wstring language;                               // as in LANG ("de_DE"); empty: that of the environment
    std::wstring renderDeviceFolder = L"/sys/class/drm"; // where the kernel lists the graphics adapters
};

// Puts settings in force until it is destroyed:
//
//     PlatformSettingsScope scope([&](PlatformSettings& settings) { settings.version.dwMajorVersion = 5; });
class PlatformSettingsScope
{
public:
    template <class Change> explicit PlatformSettingsScope(Change change) : m_before(Get())
    {
        PlatformSettings settings = m_before;
        change(settings);
        Set(std::move(settings));
    }
    ~PlatformSettingsScope() { Set(std::move(m_before)); }
    PlatformSettingsScope(const PlatformSettingsScope&) = delete;
    PlatformSettingsScope& operator=(const PlatformSettingsScope&) = delete;

    static PlatformSettings Get();
    static void Set(PlatformSettings settings);

private:
    PlatformSettings m_before;
};
