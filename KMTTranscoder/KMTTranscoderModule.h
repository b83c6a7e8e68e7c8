// What the library knows about itself: its folder, and the plug-in libraries that it loaded.
#pragma once

#include <atlcom.h>

#include <map>
#include <string>

class CKMTTranscoderModuleBase
{
public:
    const wchar_t* GetModuleDirectory(); // with its separator at the end
    // Loaded once for each spelling of a name and kept until the library goes; null when it can't be loaded. No lock:
    // callers hold the graph factory registry's.
    HMODULE LoadLibraryCached(const wchar_t* fileName);
    void FreeLibraries();

    HMODULE m_hModule = nullptr;

private:
    std::wstring m_strModuleDirectory;
    std::map<std::wstring, HMODULE> m_libraries;
};

// Null until the library is loaded.
extern CKMTTranscoderModuleBase* g_pKMTTranscoderModuleBase;
