// How the program ends before its time: when a signal tells it to, when there is no memory, or in a crash. What it was
// writing is removed.
#pragma once

#include <cstdint>

namespace tovi::render {

// The first that the program does. Without memory it ends with a message and status 1. A crash stays one, and the user
// is told when the system had refused something before.
void PrepareEarlyEnd();

// From now on signals cancel the work of so many threads, and the program then dies of them.
void StopOnSignals(std::int32_t threads);
bool IsStopped();

[[noreturn]] void EndForLackOfMemory();
// The output is in its place: a library that gets no memory while it closes its files does no harm.
void SucceedWhateverFollows();

}  // namespace tovi::render
