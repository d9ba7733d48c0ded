#pragma once

#include <atomic>

/// For the stubs of cmake/write-stubs, from any thread: loads the library for good, finds the function in it, and keeps
/// its address in `pointer`. If either is missing, an `Error` reaches the code that called the function.
extern "C" void *loadLibraryFunction(const char *library, const char *function, std::atomic<void *> *pointer);
