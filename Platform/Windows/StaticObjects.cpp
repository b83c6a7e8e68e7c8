// The static objects of a library are destroyed when it is unloaded, and never when the process ends: other threads may
// use them to the last moment. This file is compiled into both libraries.
#include <WorkInProgress.h>

#include <atomic>
#include <memory>

namespace
{
struct Destruction
{
    void (*destroy)(void*);
    void* object;
    Destruction* before;
};
constinit std::atomic<Destruction*> latest = nullptr;

[[gnu::destructor(101)]] void Unload() // the last of the library's own
{
    while (latest && !IsProcessEnding())
    {
        const std::unique_ptr<Destruction> destruction(latest);
        latest = destruction->before;
        destruction->destroy(destruction->object);
    }
}
} // namespace

// The compiler calls this for each static object. Within the library it takes the place of the system's function, whose
// objects are destroyed in both cases.
extern "C" [[gnu::visibility("hidden")]] int __cxa_atexit(void (*destroy)(void*), void* object, void*)
{
    auto* const destruction = new Destruction{destroy, object, latest};
    while (!latest.compare_exchange_weak(destruction->before, destruction))
        ;
    return 0;
}
