#include "platform/parallel/Edits.h"

#include <pthread.h>

#include <chrono>
#include <thread>

namespace tovi {
namespace {

using namespace std::chrono_literals;

// An edit that waits goes before new reads. Else there would always be another one.
pthread_rwlock_t gate = PTHREAD_RWLOCK_WRITER_NONRECURSIVE_INITIALIZER_NP;
thread_local int depth = 0;  // of scopes that the thread is in

// A forked process has none of the other threads, which would never leave what they were reading.
const int opensGateAfterFork = pthread_atfork(nullptr, nullptr, [] {
  gate = PTHREAD_RWLOCK_WRITER_NONRECURSIVE_INITIALIZER_NP;
  if (depth > 0) pthread_rwlock_rdlock(&gate);
});

// Where a read takes long, others may begin for half of the time that an edit waits for it.
void CloseGate() noexcept {
  for (auto patience = 100ms;; patience *= 2) {
    const auto deadline = std::chrono::system_clock::now() + patience;
    const auto second = std::chrono::floor<std::chrono::seconds>(deadline);
    const timespec end{std::chrono::system_clock::to_time_t(second), (deadline - second) / 1ns};
    if (pthread_rwlock_timedwrlock(&gate, &end) == 0) return;
    std::this_thread::sleep_for(patience);
  }
}

}  // namespace

ReadHold::ReadHold() noexcept {
  if (depth++ == 0) pthread_rwlock_rdlock(&gate);
}
ReadHold::~ReadHold() {
  if (--depth == 0) pthread_rwlock_unlock(&gate);
}

// The gate comes before any other lock that a Bind may need, like Python's.
EditScope::EditScope(bool isInUse) noexcept {
  if (depth++ > 0) return;
  if (isInUse) CloseGate();
  else pthread_rwlock_rdlock(&gate);
}
EditScope::~EditScope() {
  if (--depth == 0) pthread_rwlock_unlock(&gate);
}

bool IsHolding() noexcept { return depth > 0; }

HelperScope::HelperScope(bool holds) noexcept : m_holds(holds) { depth += m_holds; }
HelperScope::~HelperScope() { depth -= m_holds; }

}  // namespace tovi
