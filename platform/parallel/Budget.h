// Memory that many threads want at once, where each can wait until others have given back theirs.
#pragma once

#include <condition_variable>
#include <list>
#include <mutex>

#include "platform/runtime/NotCopied.h"
#include "platform/runtime/Result.h"

namespace tovi {

class Budget {
 public:
  explicit Budget(std::int64_t bytes) : m_bytes(bytes) {}

  // What a thread has of a budget, until this object ends. Who has a share must not wait for a thread that may want
  // one.
  class Share : NotCopied {
   public:
    ~Share();

   private:
    friend Budget;
    Budget* m_budget = nullptr;
    std::int64_t m_bytes = 0;
  };
  // Waits until so much is free, in the order of those who ask, unless the work is cancelled. A share larger than the
  // whole budget comes when nobody else has any.
  HRESULT Take(std::int64_t bytes, Share& out);

 private:
  const std::int64_t m_bytes;
  std::int64_t m_taken = 0;
  std::list<const Share*> m_waiting;  // the first one comes next
  std::mutex m_mutex;
  std::condition_variable m_changed;
};

}  // namespace tovi
