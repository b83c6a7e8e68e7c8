// Files that several jobs or programs want to make: which one has the name, and whether it is finished.
#pragma once

#include <windows.h>

// Is the open file the one of that name?
bool IsSameFile(HANDLE file, LPCWSTR path);
// Tells everybody who opens the file that it isn't finished, until that is taken back or this handle is closed.
void MarkUnfinished(HANDLE file, bool isUnfinished = true);
bool IsUnfinished(HANDLE file); // by a handle of somebody else; false where the file system can't tell
// Each file gets the other's name, in one step. False where the file system can't do that.
bool SwapFiles(LPCWSTR one, LPCWSTR other);
