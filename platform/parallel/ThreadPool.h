// The threads that help those with much to do, one set for the whole process.
#pragma once

#include <cstdint>

#include "platform/parallel/FunctionRef.h"
#include "platform/runtime/Provided.h"

namespace tovi {

// Calls take(part) for each of 0 … parts, on this thread and at most threads - 1 others, and returns when all calls
// have. This thread waits for no helper that has not begun, so calls may come from many threads at once, and from
// inside each other. `take` must not throw.
void ShareOut(std::int64_t parts, std::int32_t threads, FunctionRef<void(std::int64_t part)> take);

// All work answers E_CANCELLED from now on, as the process ends.
void CancelAll() noexcept;

// What each of the threads does first. To be set before any work is shared out.
void SetThreadStart(void (*start)());
// The same, of what the library itself needs on them.
extern Provided<void()> readyThread;  // for GDAL

}  // namespace tovi
