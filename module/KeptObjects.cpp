// Keeps the static objects of this library until the process has ended, because other threads may still use them. The
// compiler registers the destructor of each static object by calling `__cxa_atexit`. In this library, it calls this
// empty function instead of that of the C library.
extern "C" [[gnu::visibility("hidden")]] int __cxa_atexit(void (*)(void*), void*, void*) noexcept { return 0; }
