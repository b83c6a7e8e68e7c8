// Tests wait for conditions, not for times: the machine may be slow and busy.
#pragma once

#include <windows.h>

#include <gtest/gtest.h>

#include <atomic>
#include <fstream>
#include <future>
#include <string>
#include <utility>

// Milliseconds: far beyond what a passing test waits for, and within the time that a test has.
inline constexpr int Patience = 600'000;

// False when it doesn't come true in time.
template <class Condition> [[nodiscard]] bool Eventually(Condition&& condition, DWORD milliseconds = Patience)
{
    for (const DWORD begin = GetTickCount(); !condition(); Sleep(1))
    {
        if (GetTickCount() - begin > milliseconds)
            return false;
    }
    return true;
}

// The value that is read twice, so many milliseconds apart.
template <class Read> auto WaitUntilStill(Read&& read, DWORD milliseconds)
{
    auto value = read();
    EXPECT_TRUE(Eventually([&] {
        Sleep(milliseconds);
        const auto before = std::exchange(value, read());
        return before == value;
    })) << "it never rests";
    return value;
}

// Makes a call on another thread, and returns when that sleeps in it or has ended.
template <class Call> auto StartWaiting(Call call)
{
    std::atomic<DWORD> thread{0};
    auto result = std::async(std::launch::async, [&thread, call] {
        thread = GetCurrentThreadId();
        return call();
    });
    EXPECT_TRUE(Eventually([&] { return thread != 0; }));
    EXPECT_TRUE(Eventually([&] {
        std::ifstream file("/proc/self/task/" + std::to_string(thread) + "/stat");
        std::string state;
        return !(file.ignore(1000, ')') >> state) || state == "S";
    }));
    return result;
}
