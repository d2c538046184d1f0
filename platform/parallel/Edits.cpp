#include "platform/parallel/Edits.h"

#include <pthread.h>

#include <atomic>
#include <chrono>
#include <thread>

namespace tovi {
namespace {

using namespace std::chrono_literals;

// An edit that waits goes before new reads. Else there would always be another one.
pthread_rwlock_t gate = PTHREAD_RWLOCK_WRITER_NONRECURSIVE_INITIALIZER_NP;
pthread_mutex_t queue = PTHREAD_MUTEX_INITIALIZER;  // of edits that wait
thread_local int depth = 0;                         // of scopes that the thread is in

// Threads that have passed the gate, by the era in which they did, even or odd.
std::atomic<int> inside[2];
std::atomic<unsigned> era{0};
thread_local unsigned ownEra = 0;

void NoteEntry() noexcept {
  ownEra = era % 2;
  ++inside[ownEra];
}
void Enter() noexcept {
  pthread_rwlock_rdlock(&gate);
  NoteEntry();
}
void Leave() noexcept {
  --inside[ownEra];
  pthread_rwlock_unlock(&gate);
}

// A forked process has none of the other threads, which would never leave what they were reading.
const int opensGateAfterFork = pthread_atfork(nullptr, nullptr, [] {
  gate = PTHREAD_RWLOCK_WRITER_NONRECURSIVE_INITIALIZER_NP;
  queue = PTHREAD_MUTEX_INITIALIZER;
  inside[0] = inside[1] = 0;
  if (depth > 0) Enter();
});

// Others must not stand still because one read takes long: they go on until those that are in progress now have ended.
// Only where long reads follow each other without a break, each attempt keeps new ones waiting for longer.
void CloseGate() noexcept {
  pthread_mutex_lock(&queue);
  for (auto patience = 100ms;; patience *= 2) {
    const auto deadline = std::chrono::system_clock::now() + patience;
    const auto second = std::chrono::floor<std::chrono::seconds>(deadline);
    const timespec end{std::chrono::system_clock::to_time_t(second), (deadline - second) / 1ns};
    if (pthread_rwlock_timedwrlock(&gate, &end) == 0) break;
    for (const unsigned before = era++ % 2; inside[before] > 0;) std::this_thread::sleep_for(5ms);
  }
  pthread_mutex_unlock(&queue);
  NoteEntry();
}

}  // namespace

ReadHold::ReadHold() noexcept {
  if (depth++ == 0) Enter();
}
ReadHold::~ReadHold() {
  if (--depth == 0) Leave();
}

// The gate comes before any other lock that a Bind may need, like Python's.
EditScope::EditScope(bool isInUse) noexcept {
  if (depth++ > 0) return;
  if (isInUse) CloseGate();
  else Enter();
}
EditScope::~EditScope() {
  if (--depth == 0) Leave();
}

bool IsHolding() noexcept { return depth > 0; }

HelperScope::HelperScope(bool holds) noexcept : m_holds(holds) { depth += m_holds; }
HelperScope::~HelperScope() { depth -= m_holds; }

}  // namespace tovi
