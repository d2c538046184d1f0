// Threads may still read while the process ends, and would meet static objects that are gone. So this library registers
// no destructors for them: the compiler does that with the function of this name, and finds this one instead.
extern "C" [[gnu::visibility("hidden")]] int __cxa_atexit(void (*)(void*), void*, void*) noexcept { return 0; }
