// Replaces the compiler's __cxa_atexit within this library, so that no static object is ever destroyed: threads may
// still be reading while the process ends.
extern "C" [[gnu::visibility("hidden")]] int __cxa_atexit(void (*)(void*), void*, void*) noexcept { return 0; }
