#include "tests/dataset/Interruption.h"

#include <fcntl.h>
#include <gtest/gtest.h>
#include <sched.h>
#include <signal.h>
#include <sys/ptrace.h>
#include <sys/syscall.h>
#include <sys/user.h>
#include <sys/wait.h>
#include <unistd.h>

#include <cerrno>

namespace tovi::test {
namespace {

enum class Harm { Kill, Fail };

bool ChangesFiles(const user_regs_struct& registers) {
  constexpr unsigned long long writing = O_WRONLY | O_RDWR | O_CREAT | O_TRUNC;
  switch (registers.orig_rax) {
    case SYS_write:
    case SYS_pwrite64:
    case SYS_writev:
    case SYS_ftruncate:
    case SYS_fsync:
    case SYS_rename:
    case SYS_renameat:
    case SYS_renameat2:
    case SYS_unlink:
    case SYS_unlinkat:
    case SYS_rmdir:
    case SYS_mkdir:
    case SYS_link:
    case SYS_copy_file_range:
    case SYS_sendfile: return true;
    case SYS_open: return (registers.rsi & writing) != 0;
    case SYS_openat: return (registers.rdx & writing) != 0;
    default: return false;
  }
}

// Continues a stopped process until its next system call. False if it has ended.
bool Continue(pid_t child, int& status) {
  int signal = 0;
  for (;;) {
    if (ptrace(PTRACE_SYSCALL, child, nullptr, signal) != 0 || waitpid(child, &status, 0) != child) return false;
    if (!WIFSTOPPED(status)) return false;
    if (WSTOPSIG(status) == (SIGTRAP | 0x80)) return true;
    signal = WSTOPSIG(status);
  }
}

// Runs the action in a new process, and disturbs the call with this number among those that change files. Returns false
// if there were fewer such calls.
bool RunDisturbed(const std::function<bool()>& action, int call, Harm harm, Outcome& outcome) {
  const pid_t child = fork();
  if (child == 0) {
    // Runs on one processor, and so without helper threads, because fork copies only the calling thread.
    cpu_set_t one;
    CPU_ZERO(&one);
    CPU_SET(sched_getcpu(), &one);
    sched_setaffinity(0, sizeof one, &one);
    ptrace(PTRACE_TRACEME, 0, nullptr, nullptr);
    raise(SIGSTOP);
    _exit(action() ? 0 : 1);
  }
  int status = 0;
  waitpid(child, &status, 0);
  ptrace(PTRACE_SETOPTIONS, child, nullptr, PTRACE_O_TRACESYSGOOD | PTRACE_O_EXITKILL);
  bool disturbed = false;
  while (Continue(child, status)) {  // stopped before a system call
    user_regs_struct registers;
    ptrace(PTRACE_GETREGS, child, nullptr, &registers);
    const bool isTarget = !disturbed && ChangesFiles(registers) && call-- == 0;
    disturbed = disturbed || isTarget;
    if (isTarget && harm == Harm::Kill) {
      kill(child, SIGKILL);
      waitpid(child, &status, 0);
      break;
    }
    if (isTarget) {
      registers.orig_rax = ~0ull;  // skips the call
      ptrace(PTRACE_SETREGS, child, nullptr, &registers);
    }
    if (!Continue(child, status)) break;  // stops after the call
    if (isTarget) {
      registers.rax = static_cast<unsigned long long>(-ENOSPC);
      ptrace(PTRACE_SETREGS, child, nullptr, &registers);
    }
  }
  outcome = WIFSIGNALED(status) ? Outcome::Killed : WEXITSTATUS(status) == 0 ? Outcome::Success : Outcome::Failure;
  return disturbed;
}

}  // namespace

int InterruptEachWrite(const std::function<void()>& prepare, const std::function<bool()>& action,
                       const std::function<void(Outcome)>& check) {
  int runs = 0;
  for (const Harm harm : {Harm::Kill, Harm::Fail})
    for (int call = 0;; ++call) {
      SCOPED_TRACE((harm == Harm::Kill ? "killed at call " : "failing call ") + std::to_string(call));
      prepare();
      Outcome outcome = Outcome::Killed;
      const bool disturbed = RunDisturbed(action, call, harm, outcome);
      check(outcome);
      if (!disturbed || ::testing::Test::HasFatalFailure()) {
        EXPECT_EQ(outcome, Outcome::Success);
        break;
      }
      ++runs;
    }
  return runs;
}

}  // namespace tovi::test
