/*
 * Checks when files begun with CUnfinishedFile disappear: with their objects, at a normal exit, or
 * at a signal once CleanUpOnSignals has been called. Work brings five objects into different
 * states and then runs the ending it is given. Endings that kill the process run in a child of a
 * death test, and the parent then looks at what is left in the folder they share.
 */
#include "Support/TempFolder.h"

#include <UnfinishedFiles.h>
#include <gtest/gtest.h>

#include <csignal>
#include <sched.h>
#include <sys/wait.h>
#include <unistd.h>

namespace
{
struct UnfinishedFiles : testing::Test
{
    std::wstring Make(const char* name) const { return WideFromUtf8(folder.Write(name, "a part")); }
    // What a process would do that begins four files and one folder, and keeps one of them.
    template <class End> void Work(const End& end) const
    {
        CUnfinishedFile begun, moved, kept, replaced, tree;
        begun.Begin([&] { return Make("begun"); });
        moved.Begin([&] { return Make("moved"); });
        // The object still knows the old name, which now leads nowhere; the file under its new
        // name has to stay.
        std::filesystem::rename(folder.Path("moved"), folder.Path("moved away"));
        kept.Begin([&] { return Make("kept"); });
        kept.Keep();
        replaced.Begin([&] { return Make("replaced"); });
        // The name now belongs to a different file from the one begun, so removing by name alone
        // would delete a foreign file.
        std::filesystem::rename(Utf8FromWide(Make("new")), folder.Path("replaced"));
        tree.Begin([&] {
            std::filesystem::create_directory(folder.Path("tree"));
            Make("tree/a");
            Make("tree/b");
            return folder / L"tree";
        });
        // Runs while the five objects are alive. If it returns, their destructors do the removing.
        end();
    }
    void ExpectOthers() const
    {
        EXPECT_EQ(NamesIn(folder.Path()), (std::vector<std::string>{"kept", "moved away", "replaced"}));
    }

    const TempFolder folder;
};
} // namespace

TEST_F(UnfinishedFiles, GoWithTheirObjectsAndWithTheProcess)
{
    Work([] {});
    ExpectOthers();
    for (const int signal : {SIGHUP, SIGINT, SIGPIPE, SIGTERM})
    {
        const auto endBySignal = [&] {
            // A signal can be inherited as ignored, as under nohup, so the default is set before
            // CleanUpOnSignals looks at it.
            std::signal(signal, SIG_DFL);
            CleanUpOnSignals();
            Work([=] { raise(signal); });
        };
        EXPECT_EXIT(endBySignal(), testing::KilledBySignal(signal), "");
        ExpectOthers();
    }
    EXPECT_EXIT(Work([] { std::exit(0); }), testing::ExitedWithCode(0), "");
    ExpectOthers();
}

// Which gets only the signals that it handles.
TEST_F(UnfinishedFiles, GoWithTheFirstProcessOfAContainer)
{
    const auto runContainer = [&] {
        // CLONE_NEWPID takes effect for children, not for the caller, so the fork below creates
        // process 1 of the new namespace.
        if (unshare(CLONE_NEWUSER | CLONE_NEWPID) != 0)
            _exit(0); // not allowed here
        const pid_t child = fork();
        if (!child)
        {
            CleanUpOnSignals();
            // Has to be survived: ending here would give another status than the 128 + 15 = 143
            // expected for SIGTERM. Process 1 cannot be killed by a signal's default action, so it
            // has to exit by itself.
            raise(SIGPIPE);
            Work([] { raise(SIGTERM); });
        }
        int status = 0;
        waitpid(child, &status, 0);
        _exit(WIFEXITED(status) && WEXITSTATUS(status) == 128 + SIGTERM ? 0 : 1);
    };
    EXPECT_EXIT(runContainer(), testing::ExitedWithCode(0), "");
    EXPECT_FALSE(std::filesystem::exists(folder.Path("begun")));
}

TEST_F(UnfinishedFiles, StayWhereAnotherProcessOrTheClientDecides)
{
    // The forked child inherits objects and handlers, but its end must not remove the parent's
    // files. _exit skips destructors and exit handlers, so the parent removes nothing either.
    const auto forkAndGoOn = [&] {
        CleanUpOnSignals();
        if (const pid_t child = fork())
            waitpid(child, nullptr, 0);
        else
            raise(SIGTERM);
        _exit(std::filesystem::exists(folder.Path("begun")) ? 0 : 1);
    };
    EXPECT_EXIT(Work(forkAndGoOn), testing::ExitedWithCode(0), "");
    const auto handleAlone = [&] {
        // A handler installed before CleanUpOnSignals keeps the signal for itself, and the files
        // stay.
        std::signal(SIGTERM, [](int) { _exit(3); });
        CleanUpOnSignals();
        Work([] { raise(SIGTERM); });
    };
    EXPECT_EXIT(handleAlone(), testing::ExitedWithCode(3), "");
    EXPECT_TRUE(std::filesystem::exists(folder.Path("begun")));
    // Removed so that the last check cannot be met by this leftover.
    std::filesystem::remove(folder.Path("begun"));
    EXPECT_EXIT(Work([] { raise(SIGTERM); }), testing::KilledBySignal(SIGTERM), ""); // nobody has asked
    EXPECT_TRUE(std::filesystem::exists(folder.Path("begun")));
}
