// Values that are computed only once, when the first read needs them.
#pragma once

#include <atomic>
#include <condition_variable>
#include <mutex>
#include <optional>

#include "platform/parallel/FunctionRef.h"
#include "platform/runtime/Result.h"

namespace tovi {

// Runs work until it succeeds once. One thread works at a time, and the others wait for it, unless they are cancelled.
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

// A value that readers share, built on demand. Only success is remembered: if a reader is cancelled or runs out of
// memory, the next one builds the value again.
//   const Table* table = nullptr;
//   RETURN_IF_FAILED(m_table.Get(table, [&](Table& newTable) { return BuildTable(newTable); }));
template <class T>
class Lazy {
 public:
  // The pointer stays valid, and the value unchanged, as long as this object exists.
  HRESULT Get(const T*& out, FunctionRef<HRESULT(T&)> build) const {
    RETURN_IF_FAILED(m_once.Run([&] {
      m_value.reset();
      return build(m_value.emplace());
    }));
    out = &*m_value;
    return S_OK;
  }
  // Null until the value is built.
  const T* IfBuilt() const { return m_once.IsDone() ? &*m_value : nullptr; }

 private:
  mutable Once m_once;
  mutable std::optional<T> m_value;
};

}  // namespace tovi
