/*
 * Checks that an auto-reset event keeps a signal set before the wait, and that one successful wait
 * uses it up.
 */
#include <windows.h>

#include <gtest/gtest.h>

#include <thread>

TEST(Waiting, KeepsASignalGivenBeforeTheWait)
{
    const HANDLE event = CreateEventW(nullptr, FALSE, FALSE, nullptr);
    EXPECT_EQ(WaitForSingleObject(event, 0), WAIT_TIMEOUT);
    SetEvent(event);
    EXPECT_EQ(WaitForSingleObject(event, 0), WAIT_OBJECT_0);
    EXPECT_EQ(WaitForSingleObject(event, 10), WAIT_TIMEOUT);
    CloseHandle(event);
}
