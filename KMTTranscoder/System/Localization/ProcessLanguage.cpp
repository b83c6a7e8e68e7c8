#include "KMTTranscoder/System/Localization/ProcessLanguage.h"

#include "KMTTranscoder/System/Localization/Utf16.h"

#include <comutils.h>

namespace
{
constexpr DWORD Size = 20; // bytes

struct CViewCloser
{
    static void Free(void* view) { UnmapViewOfFile(view); }
};
using CAutoView = CAutoDestructor<void*, CViewCloser>;

CAutoHandle g_publication;

std::wstring GetMappingName(DWORD processId)
{
    return FormatText(L"KavoAppLanguage_%d", processId);
}
} // namespace

bool PublishProcessLanguage(const std::wstring& text)
{
    ClosePublishedLanguage();
    g_publication = CreateFileMappingW(INVALID_HANDLE_VALUE, nullptr, PAGE_READWRITE, 0, Size,
                                       GetMappingName(GetCurrentProcessId()).c_str());
    const CAutoView view(MapViewOfFile(g_publication, FILE_MAP_WRITE, 0, 0, Size));
    if (!view)
        return false;
    // All of it is written: a reader may have kept the memory, with a longer text in it.
    std::vector<unsigned char> bytes = Utf16FromWide(text);
    bytes.resize(Size);
    std::memcpy(view, bytes.data(), Size);
    return true;
}

bool ReadProcessLanguage(std::wstring& out, DWORD processId)
{
    const CAutoHandle mapping(OpenFileMappingW(FILE_MAP_READ, FALSE, GetMappingName(processId).c_str()));
    const CAutoView view(MapViewOfFile(mapping, FILE_MAP_READ, 0, 0, Size));
    if (!view)
        return false;
    const std::wstring text = WideFromUtf16({static_cast<const unsigned char*>(view.Get()), Size});
    out = text.substr(0, text.find(L'\0'));
    return true;
}

// Also when the process ends: the name would stay behind.
[[gnu::destructor]] void ClosePublishedLanguage()
{
    g_publication.Reset();
}
