/*
 * Has a network tried by a child process, so that a file which crashes OpenCV ends only the child.
 * The file lies in memory and becomes the child's standard input, and the answer comes back
 * through a pipe from its standard output: one line of findings, or the reason of a failure.
 * TextOf writes that line and ReadFindings parses it, both with the same format string.
 */
#include "platform/welmax/Trial.h"

#include <dlfcn.h>
#include <fcntl.h>
#include <spawn.h>
#include <sys/mman.h>
#include <sys/wait.h>
#include <unistd.h>

#include <cerrno>
#include <csignal>
#include <cstdio>
#include <stdexcept>

namespace tovi::welmax {
namespace {

class Descriptor {
 public:
  explicit Descriptor(int number = -1) : number(number) {}
  ~Descriptor() { Close(); }
  Descriptor(const Descriptor&) = delete;
  Descriptor& operator=(const Descriptor&) = delete;
  void Close() {
    if (number >= 0) close(number);
    number = -1;
  }
  int number;
};

// Beside this library.
std::string TrialProgram() {
  // Of /opt/a/libx.so the 7 characters /opt/a/ stay. Without a slash rfind gives npos, npos + 1 is
  // 0, and the bare program name remains.
  Dl_info about{};
  dladdr(reinterpret_cast<const void*>(&TryInOtherProcess), &about);
  const std::string library = about.dli_fname ? about.dli_fname : "";
  return library.substr(0, library.rfind('/') + 1) + "network_trial";
}

bool WriteAll(int target, std::string_view bytes) {
  while (!bytes.empty()) {
    const ssize_t written = write(target, bytes.data(), bytes.size());
    if (written < 0 && errno == EINTR) continue;
    // A result of 0 counts as a failure too, or the loop would never end.
    if (written <= 0) return false;
    bytes.remove_prefix(static_cast<std::size_t>(written));
  }
  return true;
}

std::string ReadAll(int source) {
  std::string text;
  char piece[512];
  for (;;) {
    const ssize_t count = read(source, piece, sizeof(piece));
    if (count < 0 && errno == EINTR) continue;
    if (count <= 0) return text;
    text.append(piece, static_cast<std::size_t>(count));
  }
}

constexpr const char* findingsFormat = "works %d %d %d %d %d %d %d";

// A text that is no line of findings gives fewer than 7 conversions and so false; `out` may then
// be partly filled.
bool ReadFindings(const std::string& text, Findings& out) {
  constexpr int fields = 7;
  return std::sscanf(text.c_str(), findingsFormat, &out.batch, &out.classes, &out.scores.width, &out.scores.height,
                     &out.spacing, &out.reach.width, &out.reach.height) == fields;
}

}  // namespace

std::string TextOf(const Findings& findings) {
  // Seven ints of at most 11 characters, each after a space, and the word before them take 89
  // characters, so the final zero fits too.
  char text[100];
  const auto& [batch, classes, scores, spacing, reach] = findings;
  std::snprintf(text, sizeof(text), findingsFormat, batch, classes, scores.width, scores.height, spacing, reach.width,
                reach.height);
  return text;
}

Findings TryInOtherProcess(std::string_view file) {
  const Descriptor model(memfd_create("network", MFD_CLOEXEC));
  int ends[2];
  if (model.number < 0 || !WriteAll(model.number, file) || pipe2(ends, O_CLOEXEC) != 0)
    throw std::runtime_error("There is no room to try the network.");
  const Descriptor answer(ends[0]);
  Descriptor question(ends[1]);
  posix_spawn_file_actions_t actions;
  posix_spawn_file_actions_init(&actions);
  // The copies that dup2 makes lose the close-on-exec flag, while the originals keep it and vanish
  // in the child.
  posix_spawn_file_actions_adddup2(&actions, question.number, STDOUT_FILENO);
  posix_spawn_file_actions_adddup2(&actions, model.number, STDIN_FILENO);
  posix_spawn_file_actions_addopen(&actions, STDERR_FILENO, "/dev/null", O_WRONLY, 0);
  std::string program = TrialProgram(), threads = std::to_string(cv::getNumThreads());
  char* const words[] = {program.data(), threads.data(), nullptr};
  pid_t child = 0;
  const int result = posix_spawn(&child, program.c_str(), &actions, nullptr, words, environ);
  posix_spawn_file_actions_destroy(&actions);
  if (result != 0) throw std::runtime_error("The program " + program + " does not start.");
  // While this process holds the writing end, ReadAll would never see the end of the answer.
  question.Close();
  // Reading comes before waiting: a child whose answer is larger than the pipe would otherwise
  // block, and waitpid with it.
  const std::string text = ReadAll(answer.number);
  int status = 0;
  while (waitpid(child, &status, 0) < 0 && errno == EINTR) {}
  // A process that was ended says nothing.
  if (text.empty() && WIFSIGNALED(status) && (WTERMSIG(status) == SIGXCPU || WTERMSIG(status) == SIGALRM))
    throw std::runtime_error("The network is damaged, or takes minutes for one window.");
  if (text.empty()) throw std::runtime_error("The network is damaged: running it fails.");
  Findings found;
  if (!ReadFindings(text, found)) throw std::runtime_error(text);
  return found;
}

}  // namespace tovi::welmax
