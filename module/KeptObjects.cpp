// Threads may still read while the process ends, and must not meet destroyed static objects. So this library registers
// no destructors: the compiler does that by calling the function of this name, and finds this empty one.
extern "C" [[gnu::visibility("hidden")]] int __cxa_atexit(void (*)(void*), void*, void*) noexcept { return 0; }
