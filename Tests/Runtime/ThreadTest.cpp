#include "Runtime/Foundation.h"
#include "Runtime/RunnableThread.h"

#include <gtest/gtest.h>

#include <pthread.h>
#include <stdexcept>

namespace
{
struct Worker
{
    LONG Work()
    {
        char name[16] = {};
        pthread_getname_np(pthread_self(), name, sizeof name);
        threadName = name;
        go.Wait(INFINITE);
        if (fail)
            throw std::runtime_error("work");
        return 7;
    }

    CWindowsEvent go;
    std::string threadName;
    bool fail = false;
};
} // namespace

TEST(RunnableThread, RunsOnceAtATime)
{
    Worker worker;
    CComThreadRunnableAdapter<Worker> adapter(&worker, &Worker::Work);
    CRunnableThread thread(&adapter, "Event Handler Thread");
    EXPECT_FALSE(thread.Wait(0));
    ASSERT_TRUE(thread.Start());
    EXPECT_FALSE(thread.Start());
    EXPECT_FALSE(thread.Wait(0));
    EXPECT_TRUE(thread.IsRunning());
    worker.go.Set();
    EXPECT_TRUE(thread.Wait());
    EXPECT_EQ(thread.GetExitCode(), 7u);
    EXPECT_FALSE(thread.IsRunning());
    EXPECT_EQ(worker.threadName, "Event Handler T");

    worker.fail = true;
    ASSERT_TRUE(thread.Start());
    worker.go.Set();
    EXPECT_TRUE(thread.Wait());
    EXPECT_EQ(static_cast<HRESULT>(thread.GetExitCode()), E_FAIL) << "no exception leaves a thread";
}

TEST(ParallelThread, StopsOnItsSignal)
{
    DWORD woken = 1;
    KMFParallel::CKMFThread thread([&](HANDLE stop) { return woken = WaitForSingleObject(stop, INFINITE); });
    EXPECT_TRUE(thread.Stop(0));
    ASSERT_TRUE(thread.Start());
    EXPECT_FALSE(thread.Start());
    EXPECT_TRUE(thread.Stop(10000));
    EXPECT_EQ(woken, WAIT_OBJECT_0);
    EXPECT_FALSE(thread.IsRunning());
}
