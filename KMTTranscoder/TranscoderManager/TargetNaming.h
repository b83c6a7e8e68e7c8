// How the files are called that transcoders write. Null texts give an empty one.
#pragma once

#include "KMTTranscoder/ProfileSchema/ProfileWrapper.h"

#include <string>

enum class MediaKind
{
    Video = 1,
    Audio = 2,
};

class CMetaDataMap;
enum class TrackNameForm
{
    Short, // "Track 01 - Title (Artist)", as far as the track has them
    Long,  // and " - Composer - Genre"
};
std::wstring GetDefaultTrackName(LONG number, CMetaDataMap& metaData, TrackNameForm form);

// At a whole character, so that the name with its extension, and a number like " (1000)", is one that file systems
// take.
std::wstring CutFileName(std::wstring name, const std::wstring& extension);
void AppendPathSeparator(std::wstring& path);
// Appends the extension unless the name ends with it, in whatever case.
std::wstring EnsureExtension(const wchar_t* name, const wchar_t* extension);
// "clip (2).avi", or the first higher number that no file has.
std::wstring MakeUniqueFileName(const wchar_t* path);
// With its dot; empty for a profile that writes no file.
std::wstring GetExtensionForProfile(const CProfileWrapper& profile, MediaKind kind);
std::wstring GetFileTitle(const wchar_t* path); // without folder and extension
// Less than 1 MiB means no; a volume that can't be asked means yes.
bool HasEnoughDiskSpace(const wchar_t* path);
bool FileExists(const wchar_t* path);
// Puts underscores in place of characters that a file name can't have everywhere. A path that begins with '/' stays as
// it is; a bare name is never taken for a path.
std::wstring ReplaceIllegalFileNameChars(const wchar_t* text, bool isBareName = false);
