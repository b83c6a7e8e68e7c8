// Other libraries destroy their static objects when the process ends, while jobs may be using them.
#pragma once

#include <mutex>
#include <shared_mutex>

// Held by whoever uses such a library: the end of the process waits for it, for a while. Not owned once that has begun;
// the library must be left alone then.
std::shared_lock<std::shared_timed_mutex> UseForeignObjects();
