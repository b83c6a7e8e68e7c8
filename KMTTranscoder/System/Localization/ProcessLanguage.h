// A process tells its language to others through shared memory. No lock: callers take turns.
// Not used by the engine itself.
#pragma once

#include <windows.h>

// At most 10 characters; they can be read until the next publication, ClosePublishedLanguage or the end of the process.
bool PublishProcessLanguage(const std::wstring& text);
bool ReadProcessLanguage(std::wstring& out, DWORD processId = GetCurrentProcessId());
void ClosePublishedLanguage();
