// The helper threads of the process, shared by all work that is split into parts.
#pragma once

#include <cstdint>

#include "platform/parallel/FunctionRef.h"
#include "platform/runtime/Provided.h"

namespace tovi {

// Calls runPart(part) for all parts from 0 to parts - 1, on this thread and at most threads - 1 others, and returns
// after all calls. It never waits for a helper that has not started, so many threads may call it at once, and calls may
// be nested. `runPart` must not throw.
void RunParts(std::int64_t parts, std::int32_t threads, FunctionRef<void(std::int64_t part)> runPart);

// From now on, all work returns E_CANCELLED. For the end of the process.
void CancelAll() noexcept;

// Sets a function that each helper thread calls when it starts. Call this before the first RunParts.
void SetThreadStart(void (*start)());
extern ProvidedFunction<void()> prepareThreadForGdal;  // also called by each helper thread

}  // namespace tovi
