/*
 * Builds and adjusts the names of output files. The functions share no state and create no file;
 * only FileExists, MakeUniqueFileName and HasEnoughDiskSpace ask the file system, the others just
 * work on the text or profile that they get.
 */
#include "KMTTranscoder/TranscoderManager/TargetNaming.h"

#include "Interfaces/KMTItems.h"
#include "KMTTranscoder/Options/MetaDataMap.h"
#include "KMTTranscoder/ProfileSchema/RealtimeFormats.h"
#include "KMTTranscoder/ProfileSchema/TargetFormats.h"
#include "Runtime/KMRuntimeLogger.h"
#include "Runtime/Paths.h"

#include <algorithm>

std::wstring GetDefaultTrackName(LONG number, CMetaDataMap& metaData, TrackNameForm form)
{
    std::wstring name = KMRuntimeLogger::FormatString(L"Track %02d", number);
    // A missing or empty tag drops its punctuation too: track 3 with only an artist gives "Track
    // 03 (Artist)".
    const auto append = [&](const wchar_t* key, const wchar_t* format) {
        if (CComBSTR text; SUCCEEDED(metaData.GetMetaDataValue(key, &text)) && text.Length())
            name += KMRuntimeLogger::FormatString(format, text);
    };
    append(KMT_METADATA_TITLE, L" - %s");
    append(KMT_METADATA_ARTIST, L" (%s)");
    if (form == TrackNameForm::Long)
    {
        append(KMT_METADATA_COMPOSER, L" - %s");
        append(KMT_METADATA_GENRE, L" - %s");
    }
    return name;
}

std::wstring CutFileName(std::wstring name, const std::wstring& extension)
{
    // For ".mp3", 4 bytes go to the extension and 7 to the number, which leaves 244 for the name.
    // The min keeps the unsigned subtraction from wrapping: an overlong extension leaves no room,
    // and the name becomes empty.
    constexpr size_t longest = 255, number = sizeof " (1000)" - 1; // bytes
    const size_t room = longest - std::min(longest, Utf8FromWide(extension).size() + number);
    const auto isAccent = [](wchar_t c) { return c >= 0x300 && c < 0x370; }; // of the character before it
    size_t end = 0, bytes = 0;
    for (; end < name.size(); ++end)
        if (bytes += Utf8FromWide({&name[end], 1}).size(); bytes > room)
            break;
    // When the cut falls before an accent, its base character goes too, so that no letter loses
    // its accent. A name that fits whole is left alone.
    while (end > 0 && end < name.size() && isAccent(name[end]))
        --end;
    name.resize(end);
    return name;
}

void AppendPathSeparator(std::wstring& path)
{
    path = Paths::WithSeparator(path);
}

std::wstring EnsureExtension(const wchar_t* name, const wchar_t* extension)
{
    if (!name || !extension)
        return {};
    std::wstring result(name);
    // "clip.AVI" stays for ".avi", but for ".mp4" it becomes "clip.AVI.mp4": a different extension
    // is kept, not replaced.
    if (_wcsicmp(Paths::Extension(result).c_str(), extension) != 0)
        result += extension;
    return result;
}

std::wstring MakeUniqueFileName(const wchar_t* path)
{
    if (!path)
        return {};
    const std::wstring base = Paths::WithoutExtension(path), extension = Paths::Extension(path);
    // The path itself is never tried, even if it is free.
    for (int number = 2;; ++number)
    {
        const std::wstring name = KMRuntimeLogger::FormatString(L"%s (%d)%s", base, number, extension);
        if (!FileExists(name.c_str()))
            return name;
    }
}

std::wstring GetExtensionForProfile(const CProfileWrapper& profile, MediaKind kind)
{
    const TargetFormat& format = profile.GetTargetFormat();
    // Comes first: without a profile type the realtime format decides, whatever the kind.
    if (!*format.profileType)
        return profile.GetRealtimeFormat().extension;
    if (kind == MediaKind::Audio)
        return format.soundExtension ? format.soundExtension : format.extension;
    return profile.IsKdProfile() ? FindTargetContainer(profile.GetKdProfileType()).extension : format.extension;
}

std::wstring GetFileTitle(const wchar_t* path)
{
    return path ? Paths::FileName(Paths::WithoutExtension(path)) : std::wstring();
}

bool HasEnoughDiskSpace(const wchar_t* path)
{
    constexpr ULONGLONG Enough = 1024 * 1024;
    if (!path)
        return true;
    const std::wstring folder = Paths::Folder(path);
    ULARGE_INTEGER available{};
    return !GetDiskFreeSpaceExW(folder.empty() ? path : folder.c_str(), &available, nullptr, nullptr) ||
           available.QuadPart >= Enough;
}

bool FileExists(const wchar_t* path)
{
    return path && PathFileExistsW(path);
}

std::wstring ReplaceIllegalFileNameChars(const wchar_t* text, bool isBareName)
{
    std::wstring result(text ? text : L"");
    if (!isBareName && result.starts_with(L'/'))
        return result;
    // Only a drive or UNC path keeps its separators. Its first two characters are skipped so that
    // the colon of "C:" survives: "C:\a?b" becomes "C:\a_b", while "a/b" becomes "a_b".
    const bool isPath = !isBareName && result.size() >= 2 && (result[1] == L':' || result.starts_with(L"\\\\"));
    const std::wstring_view illegal = isPath ? L"<>:\"|*?" : L"<>:\"|*?/\\";
    std::replace_if(
        result.begin() + (isPath ? 2 : 0), result.end(),
        [illegal](wchar_t c) { return c < 32 || illegal.find(c) != illegal.npos; }, L'_');
    return result;
}
