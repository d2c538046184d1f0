// Ends the program early: after a signal, without memory, or in a crash. Unfinished files are removed.
#pragma once

#include <cstdint>

namespace tovi::render {

// Call this first. If memory runs out, the program ends with a message and status 1. A crash stays a crash, but the
// user is told if the system has refused something before.
void PrepareEarlyEnd();

// From now on, signals cancel the work of `threads` threads, and then kill the program.
void StopOnSignals(std::int32_t threads);
bool IsStopped();

[[noreturn]] void EndForLackOfMemory();
// The output is complete, so the program succeeds even if a library runs out of memory while it closes its files.
void IgnoreLaterFailures();

}  // namespace tovi::render
