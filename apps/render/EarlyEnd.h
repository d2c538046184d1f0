// Ends the program early: after a signal, without memory, or in a crash. Unfinished files are removed.
#pragma once

#include <cstdint>

namespace tovi::render {

// Call this first. If memory runs out, the program then ends with a message and status 1. A program that crashes shows
// the last error of the system before, for example that the disk is full.
void PrepareEarlyEnd();

// From now on, signals cancel the work of `threads` threads, and then kill the program.
void StopOnSignals(std::int32_t threads);
bool IsStopped();

[[noreturn]] void EndForLackOfMemory();
// The output is complete, so the program succeeds even if a library runs out of memory while it closes its files.
void IgnoreLaterFailures();

}  // namespace tovi::render
