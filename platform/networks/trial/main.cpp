// A separate program, because damaged networks may crash OpenCV. Loads the network from standard input, runs it, and
// prints its properties or the reason for a failure. Prints nothing after a crash.
#include <sys/mman.h>
#include <sys/prctl.h>
#include <sys/resource.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <csignal>
#include <cstdlib>
#include <cstring>
#include <fstream>

#include "platform/networks/Welmax.h"

static void Limit(__rlimit_resource resource, rlim_t most) {
  rlimit limit{};
  getrlimit(resource, &limit);
  limit.rlim_cur = std::min(limit.rlim_max, most);
  setrlimit(resource, &limit);
}

// Returns the size of the address space in pages, including reserved ones.
static rlim_t PagesInUse() {
  rlim_t pages = 0;
  std::ifstream("/proc/self/statm") >> pages;
  return pages;
}

int main(int count, char** arguments) {
  constexpr rlim_t mostSeconds = 60;  // for each thread; large networks need half of it
  const int threads = count > 1 ? std::max(std::atoi(arguments[1]), 1) : 1;
  prctl(PR_SET_PDEATHSIG, SIGKILL);
  Limit(RLIMIT_CORE, 0);
  Limit(RLIMIT_CPU, mostSeconds * static_cast<rlim_t>(threads));
  Limit(RLIMIT_AS,
        (PagesInUse() + static_cast<rlim_t>(sysconf(_SC_PHYS_PAGES))) * static_cast<rlim_t>(sysconf(_SC_PAGESIZE)));
  alarm(10 * mostSeconds);  // of real time, unlike RLIMIT_CPU

  const int answer = dup(STDOUT_FILENO);
  dup2(STDERR_FILENO, STDOUT_FILENO);  // keeps messages of libraries out of the answer
  struct stat about {};
  fstat(STDIN_FILENO, &about);
  const auto size = static_cast<std::size_t>(about.st_size);
  const void* const file = mmap(nullptr, size, PROT_READ, MAP_PRIVATE, STDIN_FILENO, 0);
  if (file == MAP_FAILED) return EXIT_FAILURE;
  Welmax_SetThreadCount(threads);
  const char* const text = Welmax_TryModel(file, about.st_size);
  const bool isWritten = write(answer, text, std::strlen(text)) > 0;
  _exit(isWritten ? EXIT_SUCCESS : EXIT_FAILURE);
}
