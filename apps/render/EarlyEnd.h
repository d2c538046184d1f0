// How the program ends before its time: when a signal tells it to, or when the system refuses it memory
// or files and a library does not notice. What it was writing is removed.
#pragma once

namespace tovi::render {

// The first that the program does. Where a library goes on without memory or a file that it did not get, and so
// crashes, the program ends with a message and status 1. Other faults stay what they are.
void PrepareEarlyEnd();

// From now on signals cancel the work, and the program then dies of them.
void StopOnSignals();
bool IsStopped();

[[noreturn]] void EndForLackOfMemory();
// The output is in its place: a library that gets no memory while it closes its files does no harm.
void SucceedWhateverFollows();

}  // namespace tovi::render
