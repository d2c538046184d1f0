// What a function computes once, when the first read needs it.
#pragma once

#include <atomic>
#include <condition_variable>
#include <mutex>
#include <optional>

#include "platform/parallel/FunctionRef.h"
#include "platform/runtime/Result.h"

namespace tovi {

// Runs work until it has succeeded once. One thread works at a time; the others wait for it, unless they are cancelled.
class Once {
 public:
  HRESULT Run(FunctionRef<HRESULT()> work);
  bool IsDone() const { return m_isDone; }

 private:
  std::atomic<bool> m_isDone{false};
  bool m_isRunning = false;
  std::mutex m_mutex;
  std::condition_variable m_ended;
};

// A value that readers share. Only success is remembered: a reader that was cancelled or ran out of memory spoils
// nothing for the next, which builds the value anew.
//   const Table* table = nullptr;
//   RETURN_IF_FAILED(m_table.Get(table, [&](Table& fresh) { return BuildTable(fresh); }));
template <class T>
class Lazy {
 public:
  // The value stays where it is, and as it is, for as long as this object lives.
  HRESULT Get(const T*& out, FunctionRef<HRESULT(T&)> build) const {
    RETURN_IF_FAILED(m_once.Run([&] {
      m_value.reset();
      return build(m_value.emplace());
    }));
    out = &*m_value;
    return S_OK;
  }
  // Null until somebody has built it.
  const T* IfBuilt() const { return m_once.IsDone() ? &*m_value : nullptr; }

 private:
  mutable Once m_once;
  mutable std::optional<T> m_value;
};

}  // namespace tovi
