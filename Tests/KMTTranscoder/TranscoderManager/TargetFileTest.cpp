#include "KMTTranscoder/TranscoderManager/TargetFile.h"
#include "Support/ProcessState.h"
#include "Support/TempFolder.h"

#include <gtest/gtest.h>

#include <csignal>
#include <deque>
#include <sched.h>
#include <sys/mount.h>
#include <sys/stat.h>
#include <sys/wait.h>
#include <unistd.h>

TEST(TargetFile, StandsInPlaceUnlessAFileIsThere)
{
    const TempFolder folder;
    const std::wstring path = folder / L"a.wav";
    CTargetFile target(path);
    ASSERT_EQ(target.Prepare(), S_OK);
    EXPECT_EQ(target.GetWritePath(), path);
    target.Discard();
    EXPECT_FALSE(PathFileExistsW(path.c_str()));

    ASSERT_EQ(target.Prepare(), S_OK);
    ASSERT_EQ(target.Keep(), S_OK);
    target.Discard(); // too late
    EXPECT_TRUE(PathFileExistsW(path.c_str()));
    EXPECT_TRUE(FAILED(CTargetFile(folder / L"nowhere/a.wav").Prepare()));
    EXPECT_EQ(CTargetFile(L"").Prepare(), S_OK);
}

TEST(TargetFile, TakesThePlaceOfTheFileBehindALink)
{
    const TempFolder folder;
    std::filesystem::create_directory(folder.Path() / "real");
    const std::wstring real = folder.Write(L"real/a.old", "earlier"), link = folder / L"a.wav";
    std::filesystem::create_symlink("real/a.old", folder.Path() / "a.wav");
    std::filesystem::permissions(folder.Path() / "real/a.old", std::filesystem::perms(0600));
    folder.Write(L"real/unfinished 1.wav", "somebody else's");

    CTargetFile dropped(link), kept(link);
    ASSERT_EQ(dropped.Prepare(), S_OK);
    EXPECT_EQ(dropped.GetWritePath(), folder / L"real/unfinished 2.wav");
    dropped.Discard();
    ASSERT_EQ(kept.Prepare(), S_OK);
    EXPECT_EQ(std::filesystem::status(folder.Path() / "real/unfinished 2.wav").permissions(),
              std::filesystem::perms(0600));
    folder.Write(L"real/unfinished 2.wav", "new");
    EXPECT_EQ(ReadBytes(link), "earlier");
    ASSERT_EQ(kept.Keep(), S_OK);
    EXPECT_EQ(ReadBytes(real), "new");
    EXPECT_TRUE(std::filesystem::is_symlink(folder.Path() / "a.wav"));
    EXPECT_EQ(std::filesystem::status(folder.Path() / "real/a.old").permissions(), std::filesystem::perms(0600));
    EXPECT_FALSE(PathFileExistsW((folder / L"real/unfinished 2.wav").c_str()));
}

// Containers have such files. They keep their place, so they are written over.
TEST(TargetFile, StaysWholeUntilItIsCopiedOverAMountedFile)
{
    for (const bool endsProcess : {false, true})
    {
        const TempFolder folder;
        const std::string mounted = Utf8FromWide(folder.Write(L"earlier", "a longer film"));
        const std::wstring path = folder.Write(L"a.wav", "");
        const pid_t child = fork();
        if (!child)
        {
            if (unshare(CLONE_NEWUSER | CLONE_NEWNS) != 0 ||
                mount(mounted.c_str(), Utf8FromWide(path).c_str(), nullptr, MS_BIND, nullptr) != 0)
                _exit(2);
            CTargetFile target(path);
            target.Prepare();
            std::ofstream(Utf8FromWide(target.GetWritePath())) << "new film";
            const FileSizeLimit limit(4);
            if (endsProcess)
                std::signal(SIGXFSZ, [](int) {
                    DeleteUnfinishedFiles();
                    _exit(0);
                });
            const bool isKept = SUCCEEDED(target.Keep());
            target.Discard();
            _exit(isKept || endsProcess);
        }
        int status = 0;
        waitpid(child, &status, 0);
        if (WEXITSTATUS(status) == 2)
            GTEST_SKIP() << "mounting isn't allowed here";
        EXPECT_EQ(status, 0);
        EXPECT_EQ(ReadBytes(folder / L"earlier"), "new nger film");
        EXPECT_EQ(ReadBytes(folder / L"unfinished 1.wav"), "new film");
    }
}

// Whoever finishes first has the name. The other one, and whoever is cancelled, leave that file alone.
TEST(TargetFile, LeavesWhatOthersHaveFinished)
{
    for (const bool hasEarlier : {false, true})
        for (const size_t first : {0, 1})
            for (const bool isCancelled : {false, true})
            {
                SCOPED_TRACE(testing::Message() << hasEarlier << first << isCancelled);
                const TempFolder folder;
                const std::wstring path = folder / L"a.wav";
                if (hasEarlier)
                    folder.Write(L"a.wav", "earlier");
                CTargetFile jobs[] = {CTargetFile(path), CTargetFile(path)};
                for (CTargetFile& job : jobs)
                {
                    ASSERT_EQ(job.Prepare(), S_OK);
                    std::ofstream(Utf8FromWide(job.GetWritePath())) << &job - jobs;
                }
                CTargetFile& other = jobs[1 - first];
                if (isCancelled)
                    other.Discard();
                EXPECT_EQ(jobs[first].Keep(), S_OK);
                if (!isCancelled)
                {
                    EXPECT_TRUE(FAILED(other.Keep()));
                    other.Discard();
                }
                EXPECT_EQ(ReadBytes(path), std::to_string(first));
                EXPECT_EQ(NamesIn(folder.Path()), std::vector<std::string>{"a.wav"});
            }
}

TEST(TargetFile, KeepsSeveralTogetherOrNone)
{
    for (const bool isLost : {false, true})
    {
        const TempFolder folder;
        std::deque<CTargetFile> targets;
        std::vector<CTargetFile*> all;
        for (const wchar_t* const name : {L"1", L"2", L"3"})
        {
            if (*name != L'2')
                folder.Write(name, "earlier");
            all.push_back(&targets.emplace_back(folder / name));
            ASSERT_EQ(targets.back().Prepare(), S_OK);
            std::ofstream(Utf8FromWide(targets.back().GetWritePath())) << "new";
        }
        if (isLost)
            std::filesystem::rename(folder.Write("other", "somebody else's"), folder.Path("3"));
        EXPECT_EQ(SUCCEEDED(CTargetFile::KeepAll(all)), !isLost);
        for (CTargetFile& target : targets)
            target.Discard();
        EXPECT_EQ(ReadBytes(folder / L"1"), isLost ? "earlier" : "new");
        EXPECT_EQ(ReadBytes(folder / L"3"), isLost ? "somebody else's" : "new");
        EXPECT_EQ(NamesIn(folder.Path()).size(), isLost ? 2 : 3);
    }
}

TEST(TargetFile, KnowsAClosedFileAgain)
{
    const TempFolder folder;
    CTargetFile lost(folder / L"a.wav"), kept(folder / L"b.wav");
    for (CTargetFile* const part : {&lost, &kept})
    {
        ASSERT_EQ(part->Prepare(), S_OK);
        std::ofstream(Utf8FromWide(part->GetWritePath())) << "ours";
        part->Close();
        EXPECT_TRUE(part->IsThere());
    }
    std::filesystem::rename(folder.Write("new", "somebody else's"), folder.Path("a.wav"));
    EXPECT_FALSE(lost.IsThere());
    lost.Discard();
    EXPECT_EQ(kept.Keep(), S_OK);
    EXPECT_EQ(NamesIn(folder.Path()), (std::vector<std::string>{"a.wav", "b.wav"}));
}

TEST(TargetFile, RefusesPipesAndFoldersAndLeavesThem)
{
    const TempFolder folder;
    ASSERT_EQ(mkfifo((folder.Path() / "pipe.wav").c_str(), 0600), 0);
    std::filesystem::create_directory(folder.Path() / "folder.wav");
    for (const wchar_t* name : {L"pipe.wav", L"folder.wav"})
    {
        CTargetFile target(folder / name);
        ASSERT_EQ(target.Prepare(), E_ACCESSDENIED);
        EXPECT_EQ(target.GetWritePath(), folder / name);
        target.Discard();
        EXPECT_TRUE(PathFileExistsW((folder / name).c_str()));
    }
}

TEST(TargetFile, TellsThatItCouldNotTakeAllBytes)
{
    const TempFolder folder;
    CTargetFile target(folder / L"a.wav");
    const auto write = [&](bool byStream) {
        const FileSizeLimit limit(4);
        CComPtr<IStream> stream;
        CAutoHandle file(
            CreateFileW(target.GetWritePath().c_str(), GENERIC_WRITE, 0, nullptr, OPEN_EXISTING, 0, nullptr));
        if (!byStream)
            return WriteFile(file, "too long", 8, nullptr, nullptr) != FALSE;
        EXPECT_EQ(SHCreateStreamOnFileW(target.GetWritePath().c_str(), STGM_WRITE, &stream), S_OK);
        return SUCCEEDED(stream->Write("too long", 8, nullptr));
    };
    for (const bool byStream : {false, true})
    {
        ASSERT_EQ(target.Prepare(), S_OK);
        EXPECT_EQ(target.GuessErrorCode(), KMT_Error_CannotUseSource);
        EXPECT_FALSE(write(byStream));
        EXPECT_EQ(target.GuessErrorCode(), KMT_Error_NotValidTarget);
        target.Discard();
    }
}

// Network folders do that.
TEST(TargetFile, IsNotKeptWhenClosingItFails)
{
    const TempFolder folder;
    CTargetFile target(folder / L"a.wav");
    ASSERT_EQ(target.Prepare(), S_OK);
    const int next = dup(0);
    close(next);
    const HANDLE file =
        CreateFileW(target.GetWritePath().c_str(), GENERIC_WRITE, 0, nullptr, OPEN_EXISTING, 0, nullptr);
    close(next); // the number of that file
    CloseHandle(file);
    EXPECT_TRUE(FAILED(target.Keep()));
}

TEST(ProtectedFiles, AreKnownUnderAnyName)
{
    namespace fs = std::filesystem;
    const TempFolder folder;
    const fs::path root = folder.Path();
    for (const char* const name : {"disc/VIDEO_TS", "other"})
        fs::create_directories(root / name);
    for (const wchar_t* const name : {L"a.wav", L"b.wav", L"disc/VIDEO_TS/1.vob", L"other/a.wav", L"gone.wav"})
        folder.Write(name, "x");
    fs::create_hard_link(root / "a.wav", root / "hard.wav");
    fs::create_symlink("../a.wav", root / "other/link.wav");
    fs::create_symlink("../other/a.wav", root / "disc/out.wav");
    fs::create_directory_symlink("disc", root / "folder");

    CProtectedFiles files;
    for (const wchar_t* const name : {L"a.wav", L"b.wav", L"later.wav", L"gone.wav", L"disc"})
        files.Protect(folder / name);
    const auto check = [&](std::initializer_list<const wchar_t*> names, bool isProtected) {
        for (const wchar_t* const name : names)
            EXPECT_EQ(files.IsProtected(folder / name), isProtected) << Utf8FromWide(name);
    };
    check({L"a.wav", L"other/../a.wav", L"hard.wav", L"other/link.wav", L"disc", L"disc/VIDEO_TS/1.vob",
           L"folder/VIDEO_TS/1.vob", L"disc/out.wav"},
          true);
    check({L"other/a.wav", L"other", L"later.wav", L"none.wav", L"disc/none.wav"}, false);

    // Others go on with their files meanwhile.
    folder.Write(L"later.wav", "x");
    fs::rename(root / "other/a.wav", root / "b.wav");
    fs::rename(root / "gone.wav", root / "moved.wav");
    check({L"later.wav", L"b.wav"}, true);
    check({L"moved.wav"}, false);
}
