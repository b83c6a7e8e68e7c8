// One file through the engine.
#pragma once

#include "Arguments.h"

#include <csignal>

// Returns when the target is whole. A signal handler may set `cancel`.
void Transcode(const Arguments& arguments, const volatile std::sig_atomic_t& cancel);
