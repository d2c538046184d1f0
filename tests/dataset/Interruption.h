// Runs something again and again, and disturbs it at one of its calls to the system that change files: the process is
// killed there, or the call fails as on a full disk.
#pragma once

#include <functional>

namespace tovi::test {

enum class Outcome { Success, Failure, Killed };

// Each run happens in a process of its own. `prepare` puts the files in order before it; `check` looks at what the run
// left. It ends when a run was not disturbed any more, and gives the number of runs that were.
int InterruptEachWrite(const std::function<void()>& prepare, const std::function<bool()>& action,
                       const std::function<void(Outcome)>& check);

}  // namespace tovi::test
