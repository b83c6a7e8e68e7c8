/*
 * Checks file handles, path queries, moves, temporary files and streams on real files in temporary
 * folders. Failing calls matter as much as the others: the tests compare the exact error code and
 * then make sure that nothing on disk has changed. The stream tests run twice, on a file and on
 * memory, and expect the same behaviour from both.
 */
#include "Support/TempFolder.h"

#include <PlatformSettings.h>
#include <atlbase.h>

#include <gtest/gtest.h>

namespace
{
HANDLE Open(const std::wstring& path, DWORD access, DWORD disposition, DWORD flags = 0)
{
    return CreateFileW(path.c_str(), access, FILE_SHARE_READ, nullptr, disposition, flags, nullptr);
}
} // namespace

TEST(Files, ReadAndWriteAtTheirPosition)
{
    const TempFolder folder;
    const std::wstring path = folder / L"ü.bin";
    const HANDLE file = Open(path, GENERIC_READ | GENERIC_WRITE, CREATE_ALWAYS);
    ASSERT_NE(file, INVALID_HANDLE_VALUE);
    DWORD count = 0;
    EXPECT_TRUE(WriteFile(file, "0123456789", 10, &count, nullptr));
    EXPECT_EQ(count, 10u);
    char buffer[16]{};
    // Reading at the end is a success with a count of 0, not an error.
    EXPECT_TRUE(ReadFile(file, buffer, 16, &count, nullptr)); // at the end
    EXPECT_EQ(count, 0u);
    // Four bytes before the end of ten is position 6; the read that follows asks for 16 and gets
    // the 4 that are left.
    EXPECT_EQ(SetFilePointer(file, -4, nullptr, FILE_END), 6u);
    EXPECT_TRUE(ReadFile(file, buffer, 16, &count, nullptr));
    EXPECT_EQ(std::string(buffer, count), "6789");

    // The upper 32 bits of the position: 2 * 2^32 + 5 is 0x200000005. Moving there does not change
    // the file; SetEndOfFile then makes it that long.
    LONG high = 2; // beyond 4 GB
    EXPECT_EQ(SetFilePointer(file, 5, &high, FILE_BEGIN), 5u);
    EXPECT_EQ(high, 2);
    EXPECT_TRUE(SetEndOfFile(file));
    LARGE_INTEGER size{};
    EXPECT_TRUE(GetFileSizeEx(file, &size));
    EXPECT_EQ(size.QuadPart, 0x200000005);
    EXPECT_EQ(SetFilePointer(file, -1, nullptr, FILE_BEGIN), INVALID_SET_FILE_POINTER);
    EXPECT_TRUE(CloseHandle(file));
    EXPECT_FALSE(ReadFile(file, buffer, 1, &count, nullptr));
    EXPECT_EQ(GetLastError(), static_cast<DWORD>(ERROR_INVALID_HANDLE));
}

TEST(Files, OpenAsAsked)
{
    const TempFolder folder;
    const std::wstring there = folder.Write(L"there", "old"), missing = folder / L"missing";
    struct Case
    {
        std::wstring path;
        DWORD access, disposition, error;
    };
    const Case cases[] = {
        {missing, GENERIC_READ, OPEN_EXISTING, ERROR_FILE_NOT_FOUND},
        {there, GENERIC_WRITE, CREATE_NEW, ERROR_FILE_EXISTS},
        {there + L"/below", GENERIC_READ, OPEN_EXISTING, ERROR_PATH_NOT_FOUND},
        {WideFromUtf8(folder.Path().native()), GENERIC_READ, OPEN_EXISTING, ERROR_ACCESS_DENIED},
        {L"C:\\x.mp4", GENERIC_WRITE, CREATE_ALWAYS, ERROR_PATH_NOT_FOUND},
        {L"", GENERIC_READ, OPEN_EXISTING, ERROR_INVALID_NAME},
    };
    for (const Case& c : cases)
    {
        EXPECT_EQ(Open(c.path, c.access, c.disposition), INVALID_HANDLE_VALUE);
        // Read straight after the failed call, since any further call may change the last error.
        EXPECT_EQ(GetLastError(), c.error) << Utf8FromWide(c.path);
    }
    // None of the refused attempts may have emptied or replaced the file.
    EXPECT_EQ(ReadBytes(there), "old");

    const HANDLE file = Open(there, GENERIC_READ, OPEN_EXISTING);
    EXPECT_FALSE(WriteFile(file, "x", 1, nullptr, nullptr));
    EXPECT_EQ(GetLastError(), static_cast<DWORD>(ERROR_ACCESS_DENIED));
    CloseHandle(file);

    // The file exists under its name while the handle is open and vanishes when it is closed.
    const HANDLE passing = Open(missing, GENERIC_WRITE, CREATE_NEW, FILE_FLAG_DELETE_ON_CLOSE);
    EXPECT_TRUE(PathFileExistsW(missing.c_str()));
    CloseHandle(passing);
    EXPECT_FALSE(PathFileExistsW(missing.c_str()));
}

TEST(Files, AnswerQuestionsAboutPaths)
{
    const TempFolder folder;
    const std::wstring file = folder.Write(L"file", "x"), root = WideFromUtf8(folder.Path().native());
    EXPECT_EQ(GetFileAttributesW(root.c_str()), static_cast<DWORD>(FILE_ATTRIBUTE_DIRECTORY));
    EXPECT_TRUE(PathIsDirectoryW(root.c_str()));
    EXPECT_FALSE(PathIsDirectoryW(file.c_str()));
    EXPECT_EQ(GetFileAttributesW(nullptr), INVALID_FILE_ATTRIBUTES);
    EXPECT_TRUE(IsSameFile((root + L"/./file").c_str(), file.c_str()));
    EXPECT_FALSE(IsSameFile(root.c_str(), file.c_str()));
    EXPECT_FALSE(IsSameFile(L"C:\\a", L"C:\\a"));

    // Just the last part of the path is created; a missing parent is an error.
    EXPECT_FALSE(CreateDirectoryW((folder / L"a/b").c_str(), nullptr));
    EXPECT_EQ(GetLastError(), static_cast<DWORD>(ERROR_PATH_NOT_FOUND));
    EXPECT_TRUE(CreateDirectoryW((folder / L"a").c_str(), nullptr));
    EXPECT_FALSE(CreateDirectoryW((folder / L"a").c_str(), nullptr));
    EXPECT_EQ(GetLastError(), static_cast<DWORD>(ERROR_ALREADY_EXISTS));

    ULARGE_INTEGER free{}, freeBelow{};
    EXPECT_TRUE(GetDiskFreeSpaceExW(L"", &free, nullptr, nullptr));
    // The file and its folders need not exist: a program may ask before it creates them and gets
    // the space of the file system they would be on.
    EXPECT_TRUE(GetDiskFreeSpaceExW((folder / L"no/such/file.mp4").c_str(), &freeBelow, nullptr, nullptr));
    EXPECT_GT(freeBelow.QuadPart, 0u);
    const std::pair<const wchar_t*, UINT> drives[] = {
        {L"", DRIVE_FIXED}, {L"/", DRIVE_FIXED}, {L"\\\\srv\\", DRIVE_REMOTE}, {L"C:\\", DRIVE_NO_ROOT_DIR}};
    for (const auto& [path, type] : drives)
        EXPECT_EQ(GetDriveTypeW(path), type) << path;
}

TEST(Files, MoveOverOthersOnlyWhenAllowed)
{
    const TempFolder folder;
    const std::wstring from = folder.Write(L"from", "new"), to = folder.Write(L"to", "old");
    EXPECT_FALSE(MoveFileExW(from.c_str(), to.c_str(), 0));
    EXPECT_EQ(ReadBytes(to), "old");
    EXPECT_TRUE(MoveFileExW(from.c_str(), to.c_str(), MOVEFILE_REPLACE_EXISTING));
    EXPECT_EQ(ReadBytes(to), "new");
    EXPECT_FALSE(PathFileExistsW(from.c_str()));
}

// There the bytes are copied, as over a file that is mounted by itself.
TEST(Files, MoveToOtherFileSystems)
{
    const TempFolder folder;
    // /dev/shm is a file system in memory, so a plain rename from the temporary folder cannot
    // work. The target is created here already, which is why a move without the flag fails even
    // the first time.
    const std::wstring to = MakeTempFile(L"/dev/shm", L"KM");
    // The contents get shorter each time: without cutting the target, "new" over "longer" would
    // leave "newger".
    for (const char* const content : {"longer", "new", ""})
    {
        const std::wstring from = folder.Write(L"from", content);
        EXPECT_FALSE(MoveFileExW(from.c_str(), to.c_str(), 0));
        EXPECT_TRUE(MoveFileExW(from.c_str(), to.c_str(), MOVEFILE_REPLACE_EXISTING));
        EXPECT_EQ(ReadBytes(to), content);
        EXPECT_FALSE(PathFileExistsW(from.c_str()));
    }
    DeleteFileW(to.c_str());
}

TEST(Files, HaveTemporaryNamesThatExist)
{
    const TempFolder folder;
    // The first file is really created, which keeps the second call from getting the same name.
    const std::wstring first = MakeTempFile(folder / L"", L"KM"), second = MakeTempFile(folder / L"", L"KM");
    EXPECT_NE(first, second);
    EXPECT_TRUE(std::wstring(PathFindFileNameW(first.c_str())).starts_with(L"KM"));
    EXPECT_TRUE(PathFileExistsW(first.c_str()) && PathFileExistsW(second.c_str()));
    // An empty text reports the failure; the folder is not created.
    EXPECT_EQ(MakeTempFile(folder / L"missing", L"KM"), L"");
    EXPECT_TRUE(GetTempFolder().ends_with(L'/'));
}

TEST(Files, KeepApplicationDataWhereTheSettingsSay)
{
    const TempFolder folder;
    const PlatformSettingsScope scope(
        [&](PlatformSettings& settings) { settings.applicationDataFolder = folder / L"data/"; });
    std::wstring path;
    EXPECT_EQ(GetSpecialFolder(CSIDL_APPDATA, &path), S_OK);
    // The slash at the end of the setting is removed.
    EXPECT_EQ(path, folder / L"data");
    EXPECT_FALSE(PathIsDirectoryW(path.c_str())) << "loading the engine asks for it, and must leave no trace";
}

// The parameter chooses the kind of stream: true for a file, false for memory. m_folder is
// declared first so that the stream is released before its folder is deleted.
class Streams : public testing::TestWithParam<bool>
{
protected:
    void SetUp() override
    {
        const HRESULT hr = GetParam()
                               ? SHCreateStreamOnFileW(m_folder.Write(L"stream", "").c_str(), STGM_READWRITE, &m_stream)
                               : CreateStreamOnHGlobal(GlobalAlloc(0x22, 0), TRUE, &m_stream);
        ASSERT_EQ(hr, S_OK);
    }
    std::string ReadAll(IStream* stream)
    {
        std::string all;
        // Smaller than the test data on purpose, so several reads have to continue where the last
        // one stopped. A count of 0 ends the loop.
        char buffer[3];
        for (ULONG count = 0; SUCCEEDED(stream->Read(buffer, sizeof(buffer), &count)) && count > 0;)
            all.append(buffer, count);
        return all;
    }

    TempFolder m_folder;
    CComPtr<IStream> m_stream;
};
INSTANTIATE_TEST_SUITE_P(, Streams, testing::Bool(), [](const auto& test) { return test.param ? "File" : "Memory"; });

TEST_P(Streams, ReadWhatWasWritten)
{
    ULONG count = 0;
    EXPECT_EQ(m_stream->Write("0123456789", 10, &count), S_OK);
    EXPECT_EQ(count, 10u);
    ULARGE_INTEGER position{};
    EXPECT_EQ(m_stream->Seek({-4}, STREAM_SEEK_END, &position), S_OK);
    EXPECT_EQ(position.QuadPart, 6u);
    CComPtr<IStream> clone;
    // Cloned at position 6 and read after the original has reached the end, so a shared position
    // would give an empty text.
    EXPECT_EQ(m_stream->Clone(&clone), S_OK);
    EXPECT_EQ(ReadAll(m_stream), "6789");
    EXPECT_EQ(ReadAll(clone), "6789"); // has a position of its own
    // The position is 10 after reading, so 11 back would lie before the start. Below, 3 is not a
    // valid origin.
    EXPECT_TRUE(FAILED(m_stream->Seek({-11}, STREAM_SEEK_CUR, nullptr)));
    EXPECT_TRUE(FAILED(m_stream->Seek({0}, 3, nullptr)));

    // The stream grows from 10 to 12 bytes and the new ones are zero. Read from position 9, that
    // gives the last digit and two zeros, hence the explicit length of 3.
    EXPECT_EQ(m_stream->SetSize({12}), S_OK);
    EXPECT_EQ(m_stream->Seek({9}, STREAM_SEEK_SET, nullptr), S_OK);
    EXPECT_EQ(ReadAll(m_stream), std::string("9\0\0", 3));
    STATSTG stat{};
    EXPECT_EQ(m_stream->Stat(&stat, STATFLAG_NONAME), S_OK);
    EXPECT_EQ(stat.type, static_cast<DWORD>(STGTY_STREAM));
    EXPECT_EQ(stat.cbSize.QuadPart, 12u);
    EXPECT_EQ(stat.pwcsName, nullptr);
}

TEST_P(Streams, AreCopied)
{
    const std::string data(40000, 'x');
    EXPECT_EQ(m_stream->Write(data.data(), 40000, nullptr), S_OK);
    m_stream->Seek({100}, STREAM_SEEK_SET, nullptr);
    CComPtr<IStream> target;
    ASSERT_EQ(CreateStreamOnHGlobal(nullptr, TRUE, &target), S_OK);
    ULARGE_INTEGER read{}, written{};
    // Asking for more than there is copies up to the end: 40000 bytes less the 100 skipped are
    // 39900.
    EXPECT_EQ(m_stream->CopyTo(target, {UINT64_MAX}, &read, &written), S_OK);
    EXPECT_EQ(read.QuadPart, 39900u);
    EXPECT_EQ(written.QuadPart, 39900u);
}
