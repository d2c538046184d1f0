// Ends the program early: after a signal, without memory, or in a crash. Unfinished files are removed.
#pragma once

#include <cstdint>

namespace tovi::render {

// Call this first. If memory runs out, the program then ends with a message and status 1. Before a crash, the program
// prints the last error that the system returned, for example that the disk is full.
void PrepareEarlyEnd();

// From now on, signals cancel the work and then end the program. `threads` is only for the advice if memory runs out.
void StopOnSignals(std::int32_t threads);
bool IsStopped();

[[noreturn]] void EndForLackOfMemory();
// The output is complete, so the program succeeds even if a library runs out of memory while it closes its files.
void IgnoreLaterFailures();

}  // namespace tovi::render
