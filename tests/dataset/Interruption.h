// Runs an action repeatedly, and disturbs it at each of its system calls that change files: the process is killed, or
// the call fails as if the disk were full.
#pragma once

#include <functional>

namespace tovi::test {

enum class Outcome { Success, Failure, Killed };

// Each run has its own process. `prepare` restores the files before it, and `check` examines the result. Ends after the
// first run without a disturbance, and returns the number of disturbed runs.
int InterruptEachWrite(const std::function<void()>& prepare, const std::function<bool()>& action,
                       const std::function<void(Outcome)>& check);

}  // namespace tovi::test
