/*
 * Exercises waiting on events, semaphores, mutexes, threads and processes, first within one
 * process and then through names shared with another. Helpers start threads and programs and
 * collect their results, and waits that should succeed are mostly bounded by Patience, so that a
 * lost signal becomes a failure instead of a hang. For the shared names the test program starts
 * itself again with one disabled test as the other side, and passes it the name in an environment
 * variable. Many steps rest on what an earlier wait has taken, so their order matters.
 */
#include "Support/TempFolder.h"
#include "Support/Waiting.h"

#include <BuiltInModules.h>
#include <comutils.h>

#include <gtest/gtest.h>

#include <thread>

namespace
{

// A manual event stays signalled until ResetEvent; otherwise one successful wait takes the signal.
CAutoHandle Event(bool manual, bool signalled = false, LPCWSTR name = nullptr)
{
    return CAutoHandle(CreateEventW(nullptr, manual, signalled, name));
}

uintptr_t Start(unsigned (*main)(void*), void* argument = nullptr)
{
    return _beginthreadex(nullptr, 0, main, argument, 0, nullptr);
}

// Takes the line by value because CreateProcessW may write into it. The caller owns the returned
// process handle. On failure the result is null and the last error is left for the caller to read.
HANDLE StartProgram(std::wstring line, DWORD* id = nullptr)
{
    PROCESS_INFORMATION process{};
    STARTUPINFOW startup{sizeof(startup)};
    if (!CreateProcessW(nullptr, line.data(), nullptr, nullptr, FALSE, 0, nullptr, nullptr, &startup, &process))
        return nullptr;
    CloseHandle(process.hThread);
    if (id)
        *id = process.dwProcessId;
    return process.hProcess;
}

// Waits first, since a running process has no final code yet, and closes the handle, which must
// not be used afterwards.
DWORD ExitCode(HANDLE process)
{
    DWORD code = 0;
    EXPECT_EQ(WaitForSingleObject(process, Patience), WAIT_OBJECT_0);
    EXPECT_TRUE(GetExitCodeProcess(process, &code));
    CloseHandle(process);
    return code;
}

// Waits in another thread and tells with what result it ended.
std::future<DWORD> WaitAside(HANDLE handle)
{
    // The thread gets a plain copy of the handle, so its owner has to stay alive until the future
    // has been read.
    return StartWaiting([handle] { return WaitForSingleObject(handle, Patience); });
}
} // namespace

TEST(Waiting, TakesAnAutoResetSignalOnce)
{
    const CAutoHandle automatic = Event(false), manual = Event(true);
    SetEvent(automatic);
    SetEvent(manual);
    EXPECT_EQ(WaitForSingleObject(automatic, 0), WAIT_OBJECT_0);
    EXPECT_EQ(WaitForSingleObject(automatic, 10), WAIT_TIMEOUT);
    EXPECT_EQ(WaitForSingleObject(manual, 0), WAIT_OBJECT_0);
    EXPECT_EQ(WaitForSingleObject(manual, 0), WAIT_OBJECT_0);
    ResetEvent(manual);
    EXPECT_EQ(WaitForSingleObject(manual, 0), WAIT_TIMEOUT);
}

TEST(Waiting, MixesAllKindsOfObjects)
{
    const CAutoHandle event = Event(true), semaphore(CreateSemaphoreW(nullptr, 0, 2, nullptr)),
                      mutex(CreateMutexW(nullptr, FALSE, nullptr)),
                      thread(reinterpret_cast<HANDLE>(Start([](void*) { return 7u; }))),
                      process(StartProgram(L"/bin/true"));
    // Both have ended from here on, so the results below do not depend on timing.
    EXPECT_EQ(WaitForSingleObject(thread, Patience), WAIT_OBJECT_0);
    EXPECT_EQ(WaitForSingleObject(process, Patience), WAIT_OBJECT_0);
    const HANDLE all[] = {event, semaphore, thread, mutex, process};
    // Thread, mutex and process are signalled at 2, 3 and 4, event and semaphore are not.
    EXPECT_EQ(WaitForMultipleObjects(5, all, FALSE, Patience), WAIT_OBJECT_0 + 2); // the lowest one
    EXPECT_EQ(WaitForMultipleObjects(5, all, TRUE, 10), WAIT_TIMEOUT);
    ReleaseSemaphore(semaphore, 1, nullptr);
    EXPECT_EQ(WaitForMultipleObjects(5, all, FALSE, Patience), WAIT_OBJECT_0 + 1);
    // The wait before has taken the one count, so waiting for all objects needs a new one.
    ReleaseSemaphore(semaphore, 1, nullptr);
    SetEvent(event);
    // Success takes the semaphore's count and the mutex together; the next line shows that the
    // count is back at 0.
    EXPECT_EQ(WaitForMultipleObjects(5, all, TRUE, Patience), WAIT_OBJECT_0);
    EXPECT_EQ(WaitForSingleObject(semaphore, 0), WAIT_TIMEOUT);

    // The event is still set, but one bad handle has to fail the whole call even though the first
    // could satisfy it.
    const HANDLE bad[] = {event, reinterpret_cast<HANDLE>(uintptr_t{3})};
    EXPECT_EQ(WaitForMultipleObjects(2, bad, FALSE, 0), WAIT_FAILED);
    EXPECT_EQ(GetLastError(), static_cast<DWORD>(ERROR_INVALID_HANDLE));
    EXPECT_EQ(MsgWaitForMultipleObjects(0, nullptr, FALSE, 5, QS_ALLINPUT), WAIT_TIMEOUT);
}

TEST(Waiting, ReleasesEveryoneWhoWaitsWhenTheSignalIsTakenBackAtOnce)
{
    const CAutoHandle event = Event(true);
    auto first = WaitAside(event), second = WaitAside(event);
    // Means something only if both threads are already waiting. They have to be released although
    // the event is reset before they may have run again.
    SetEvent(event);
    ResetEvent(event);
    EXPECT_EQ(first.get(), WAIT_OBJECT_0);
    EXPECT_EQ(second.get(), WAIT_OBJECT_0);
}

TEST(Waiting, CountsSemaphores)
{
    const CAutoHandle semaphore(CreateSemaphoreW(nullptr, 1, 3, nullptr));
    LONG before = -1;
    // Goes from 1 to the maximum of 3 and reports the 1. A further release would make 4; it is
    // refused and changes nothing, so exactly three waits succeed.
    EXPECT_TRUE(ReleaseSemaphore(semaphore, 2, &before));
    EXPECT_EQ(before, 1);
    EXPECT_FALSE(ReleaseSemaphore(semaphore, 1, &before));
    for (int i = 0; i < 3; ++i)
        EXPECT_EQ(WaitForSingleObject(semaphore, 0), WAIT_OBJECT_0);
    EXPECT_EQ(WaitForSingleObject(semaphore, 0), WAIT_TIMEOUT);
}

TEST(Waiting, GivesMutexesToOneThreadAtATime)
{
    // Created as owned, so the wait below makes two levels of ownership. Two releases free the
    // mutex, and the third fails because this thread no longer holds it.
    const CAutoHandle mutex(CreateMutexW(nullptr, TRUE, nullptr));
    EXPECT_EQ(WaitForSingleObject(mutex, 0), WAIT_OBJECT_0); // a second time for the same thread
    auto other = WaitAside(mutex);
    EXPECT_TRUE(ReleaseMutex(mutex));
    EXPECT_TRUE(ReleaseMutex(mutex));
    EXPECT_FALSE(ReleaseMutex(mutex));
    EXPECT_EQ(other.get(), WAIT_OBJECT_0);
    // That thread has ended without giving it back.
    EXPECT_EQ(WaitForSingleObject(mutex, Patience), WAIT_ABANDONED);
    // An abandoned mutex still goes to the waiter, who has to release it. The loss is reported
    // once, and the next wait succeeds normally.
    EXPECT_TRUE(ReleaseMutex(mutex));
    EXPECT_EQ(WaitForSingleObject(mutex, 0), WAIT_OBJECT_0);
    ReleaseMutex(mutex);
}

TEST(Waiting, StandsManyThreads)
{
    // A turn goes round: whoever gets a signal passes it on, while all count under one mutex.
    constexpr int threads = 8, rounds = 500;
    const CAutoHandle mutex(CreateMutexW(nullptr, FALSE, nullptr)), turn = Event(false), stop = Event(true);
    int count = 0;
    std::vector<std::thread> all;
    for (int i = 0; i < threads; ++i)
        all.emplace_back([&] {
            // The stop event comes first because the lowest signalled handle wins. Any result but
            // index 1 ends the loop, a time-out too, so a lost turn shows as too low a count.
            const HANDLE handles[] = {stop, turn};
            while (WaitForMultipleObjects(2, handles, FALSE, Patience) == WAIT_OBJECT_0 + 1)
            {
                WaitForSingleObject(mutex, INFINITE);
                const bool isLast = ++count == rounds;
                ReleaseMutex(mutex);
                // The turn is an auto-reset event and wakes one thread, while stop is manual and
                // releases them all. After the 500th count no turn is passed on, so the count
                // cannot go beyond it.
                SetEvent(isLast ? stop : turn);
            }
        });
    SetEvent(turn);
    for (std::thread& thread : all)
        thread.join();
    EXPECT_EQ(count, rounds);
}

TEST(Threads, KeepTheirExitCode)
{
    unsigned id = 0;
    // The thread returns its own id, so the exit code can be compared with the id reported at its
    // start.
    const CAutoHandle thread(reinterpret_cast<HANDLE>(_beginthreadex(
        nullptr, 0, [](void*) { return GetCurrentThreadId(); }, nullptr, 0, &id)));
    EXPECT_EQ(WaitForSingleObject(thread, Patience), WAIT_OBJECT_0);
    DWORD code = 0;
    EXPECT_TRUE(GetExitCodeThread(thread, &code));
    EXPECT_EQ(code, id);
    EXPECT_NE(id, GetCurrentThreadId());
}

TEST(Threads, HaveTheirOwnValues)
{
    const DWORD index = TlsAlloc();
    ASSERT_NE(index, TLS_OUT_OF_INDEXES);
    int value = 0;
    EXPECT_TRUE(TlsSetValue(index, &value));
    // A new thread finds null under the index, not the pointer of the thread that allocated it.
    std::thread([index] { EXPECT_EQ(TlsGetValue(index), nullptr); }).join();
    EXPECT_EQ(TlsGetValue(index), &value);
    EXPECT_TRUE(TlsFree(index));
}

TEST(Processes, RunPrograms)
{
    const TempFolder folder;
    // Exits with its first argument if the second is exactly "a b", otherwise with 99. A result of
    // 5 therefore proves that the quoted program path and the quoted argument were both split
    // correctly.
    const std::wstring script = folder.Write(L"exit with.sh", "#!/bin/sh\n[ \"$2\" = 'a b' ] && exit $1\nexit 99\n");
    std::filesystem::permissions(Utf8FromWide(script), std::filesystem::perms::owner_all);
    DWORD id = 0;
    EXPECT_EQ(ExitCode(StartProgram(L"\"" + script + L"\" 5 \"a b\"", &id)), 5u);
    EXPECT_NE(id, GetCurrentProcessId());
    // A missing program has to be reported at the start, not through an exit code.
    EXPECT_EQ(StartProgram(L"/no/such/program"), nullptr);
    EXPECT_EQ(GetLastError(), static_cast<DWORD>(ERROR_FILE_NOT_FOUND));
}

TEST(Processes, RunBuiltInProgramsUntilAFileHasTheirName)
{
    std::wstring seen;
    // The function gets the command line unchanged, double space included, and its result becomes
    // the exit code. The name is matched without regard to case. It writes to a local variable,
    // which is read after ExitCode has waited for the end.
    const ProgramRegistration program(L"KavoTestHost.exe", [&seen](const std::wstring& line) {
        seen = line;
        return static_cast<DWORD>(E_ACCESSDENIED);
    });
    EXPECT_EQ(ExitCode(StartProgram(L"kavotesthost.exe  A=1")), static_cast<DWORD>(E_ACCESSDENIED));
    EXPECT_EQ(seen, L"kavotesthost.exe  A=1");
    const TempFolder folder;
    // The registration is still alive here, but the path names a real file, so the script runs and
    // gives 3.
    const std::wstring file = folder.Write(L"KavoTestHost.exe", "#!/bin/sh\nexit 3\n");
    std::filesystem::permissions(Utf8FromWide(file), std::filesystem::perms::owner_all);
    EXPECT_EQ(ExitCode(StartProgram(file)), 3u);
}

// ------------------------------------------------------------------------------------- names shared between processes
namespace
{
// The process id keeps test runs at the same time apart, and the name contains both kinds of
// slashes.
std::wstring Unique(const wchar_t* name)
{
    return FormatText(L"Kavo\\Test/%s.%d", name, GetCurrentProcessId());
}

// Runs a test of this program that is only meant for this, in a process of its own.
HANDLE RunOther(const std::string& test, const std::wstring& name)
{
    // Set in this process, because the started one inherits the environment. The "DISABLED_"
    // prefix keeps the helper tests out of a normal run, and the filter picks a single one.
    setenv("KAVO_TEST_NAME", Utf8FromWide(name).c_str(), 1);
    return StartProgram(L"\"" + GetModuleFileName(nullptr) +
                        L"\" --gtest_also_run_disabled_tests --gtest_brief=1 --gtest_filter=Other.DISABLED_" +
                        WideFromUtf8(test));
}

std::wstring NameFromParent(const wchar_t* suffix = L"")
{
    const char* name = getenv("KAVO_TEST_NAME");
    return WideFromUtf8(name ? name : "") + suffix;
}
} // namespace

TEST(Other, DISABLED_AnswersEvent)
{
    const CAutoHandle question(OpenEventW(0, FALSE, NameFromParent(L"?").c_str()));
    // Asks for a manual event, but the parent has already made an automatic one under this name,
    // and that kind stays.
    const CAutoHandle answer = Event(true, false, NameFromParent(L"!").c_str());
    // Has to follow the creation directly, before another call changes the last error. It proves
    // that the parent's event was opened rather than a new one made.
    ASSERT_EQ(GetLastError(), static_cast<DWORD>(ERROR_ALREADY_EXISTS));
    ASSERT_EQ(WaitForSingleObject(question, Patience), WAIT_OBJECT_0);
    SetEvent(answer);
}

TEST(NamedObjects, CarryEventsBetweenProcesses)
{
    const std::wstring name = Unique(L"event");
    // Both events have to exist before the other process starts, since it opens the question
    // without creating it.
    const CAutoHandle question = Event(false, false, (name + L"?").c_str());
    EXPECT_EQ(GetLastError(), 0u);
    const CAutoHandle answer = Event(false, false, (name + L"!").c_str());
    const HANDLE other = RunOther("AnswersEvent", name);
    SetEvent(question);
    EXPECT_EQ(WaitForSingleObject(answer, Patience), WAIT_OBJECT_0);
    EXPECT_EQ(WaitForSingleObject(answer, 0), WAIT_TIMEOUT); // the first creator decided the kind
    EXPECT_EQ(ExitCode(other), 0u);
}

TEST(Other, DISABLED_ChangesMappingAndKeepsMutex)
{
    const CAutoHandle mapping(OpenFileMappingW(FILE_MAP_ALL_ACCESS, FALSE, NameFromParent().c_str()));
    char* view = static_cast<char*>(MapViewOfFile(mapping, FILE_MAP_ALL_ACCESS, 0, 0, 0));
    ASSERT_NE(view, nullptr);
    const HANDLE mutex = CreateMutexW(nullptr, FALSE, NameFromParent().c_str());
    ASSERT_EQ(WaitForSingleObject(mutex, Patience), WAIT_OBJECT_0);
    strcpy(view, "changed");
    _exit(0); // with the mutex in hand
}

TEST(NamedObjects, ShareMemoryAndMutexesBetweenProcesses)
{
    const std::wstring name = Unique(L"memory");
    EXPECT_EQ(OpenFileMappingW(FILE_MAP_READ, FALSE, name.c_str()), nullptr);
    EXPECT_EQ(GetLastError(), static_cast<DWORD>(ERROR_FILE_NOT_FOUND));
    // Owned from the start, which holds the other process back until the release below. Mutex and
    // mapping carry the same name, so each kind of object needs names of its own.
    const CAutoHandle mutex(CreateMutexW(nullptr, TRUE, name.c_str()));
    char* view = nullptr;
    {
        const CAutoHandle mapping(
            CreateFileMappingW(INVALID_HANDLE_VALUE, nullptr, PAGE_READWRITE, 0, 20, name.c_str()));
        EXPECT_EQ(GetLastError(), 0u);
        view = static_cast<char*>(MapViewOfFile(mapping, FILE_MAP_ALL_ACCESS, 0, 0, 20));
        ASSERT_NE(view, nullptr);
        EXPECT_EQ(std::string(view, 20), std::string(20, '\0'));
    }
    // The view keeps the mapping.
    const HANDLE other = RunOther("ChangesMappingAndKeepsMutex", name);
    // The other process is still waiting for the mutex, so it has neither ended nor written
    // anything.
    EXPECT_EQ(WaitForSingleObject(other, 200), WAIT_TIMEOUT);
    EXPECT_STREQ(view, "");
    ReleaseMutex(mutex);
    EXPECT_EQ(ExitCode(other), 0u);
    EXPECT_STREQ(view, "changed");
    EXPECT_EQ(WaitForSingleObject(mutex, Patience), WAIT_ABANDONED);
    ReleaseMutex(mutex);

    EXPECT_TRUE(UnmapViewOfFile(view));
    // The same address cannot be unmapped twice. With the last view gone the mapping is gone too,
    // and its name can no longer be opened.
    EXPECT_FALSE(UnmapViewOfFile(view));
    EXPECT_EQ(OpenFileMappingW(FILE_MAP_READ, FALSE, name.c_str()), nullptr);
}
