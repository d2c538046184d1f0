// Limits the memory that many threads use at once: each waits until the others have released enough.
#pragma once

#include <condition_variable>
#include <list>
#include <mutex>

#include "platform/runtime/NotCopied.h"
#include "platform/runtime/Result.h"

namespace tovi {

class Budget {
 public:
  explicit Budget(std::int64_t maximumBytes) : m_maximumBytes(maximumBytes) {}

  // A thread's share of a budget, released by the destructor. A thread that has a share must not wait for another
  // thread that may want one.
  class Share : NotCopied {
   public:
    ~Share();

   private:
    friend Budget;
    Budget* m_budget = nullptr;
    std::int64_t m_bytes = 0;
  };
  // Waits until this many bytes are free, first come, first served, unless the work is cancelled. A share larger than
  // the whole budget is granted when no other share is in use.
  HRESULT Reserve(std::int64_t bytes, Share& out);

 private:
  const std::int64_t m_maximumBytes;
  std::int64_t m_reservedBytes = 0;
  std::list<const Share*> m_waiting;  // the first one is served next
  std::mutex m_mutex;
  std::condition_variable m_changed;
};

}  // namespace tovi
