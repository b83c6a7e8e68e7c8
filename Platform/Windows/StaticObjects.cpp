// Static objects are destroyed when their library is unloaded. When the process ends they stay, for the threads of jobs
// and streams use them to the last moment. The engine has its own copy of this file.
#include "StaticObjects.h"

#include <atomic>
#include <chrono>
#include <dlfcn.h>
#include <memory>

// A name that no other library exports.
#ifdef KMTTranscoder_EXPORTS
#define LIBRARY_MARK "KMTTranscoderLibrary"
#else
#define LIBRARY_MARK "PlatformLibrary"
#endif
extern const char libraryMark asm(LIBRARY_MARK);
const char libraryMark = 0;

extern "C" int __cxa_finalize(void* library);

namespace
{
struct Destruction
{
    void (*destroy)(void*);
    void* object;
    Destruction* before;
};
constinit std::atomic<Destruction*> latest = nullptr;
constinit bool isUnloading = false, cameWithTheProgram = false;
constinit std::shared_timed_mutex foreignObjects;

// For good: the libraries that this one needs have their end next.
void LeaveForeignObjects()
{
    constexpr std::chrono::seconds patience{2}; // the thread that ends the process may hold it itself
    static_cast<void>(foreignObjects.try_lock_for(patience));
}

void DestroyWhenUnloading(void*)
{
    if (!isUnloading)
        LeaveForeignObjects();
    while (isUnloading && latest)
    {
        const std::unique_ptr<Destruction> destruction(latest);
        latest = destruction->before;
        destruction->destroy(destruction->object);
    }
}

// The program's scope has the libraries that came with it. One that is being opened isn't there yet.
bool CameWithTheProgram()
{
    void* const program = dlopen(nullptr, RTLD_LAZY);
    Dl_info found{}, own{};
    const bool isFound = dladdr(dlsym(program, LIBRARY_MARK), &found) && dladdr(&latest, &own);
    dlclose(program);
    return isFound && found.dli_fbase == own.dli_fbase;
}

// "exit" calls what is registered here before it ends the libraries, and then it destroys nothing. Unloading finds it
// still there. A library that came with the program is never unloaded, so it registers nothing.
[[gnu::constructor]] void Load()
{
    using Register = int(void (*)(void*), void*, void*);
    cameWithTheProgram = CameWithTheProgram();
    if (!cameWithTheProgram)
        reinterpret_cast<Register*>(dlsym(RTLD_DEFAULT, "__cxa_atexit"))(DestroyWhenUnloading, nullptr, &isUnloading);
}

// The last of the library's own, for others may use its objects.
[[gnu::destructor(101)]] void Unload()
{
    if (cameWithTheProgram)
        LeaveForeignObjects();
    isUnloading = true;
    __cxa_finalize(&isUnloading);
    isUnloading = false;
}
} // namespace

std::shared_lock<std::shared_timed_mutex> UseForeignObjects()
{
    return {foreignObjects, std::try_to_lock};
}

// Takes the place of the system's function within the library: the compiler calls it for each static object.
extern "C" [[gnu::visibility("hidden")]] int __cxa_atexit(void (*destroy)(void*), void* object, void*)
{
    auto* const destruction = new Destruction{destroy, object, latest};
    while (!latest.compare_exchange_weak(destruction->before, destruction))
        ;
    return 0;
}
