#include "platform/parallel/Lazy.h"

#include <chrono>

#include "platform/parallel/Edits.h"
#include "platform/parallel/Threads.h"

namespace tovi {

HRESULT Once::Run(FunctionRef<HRESULT()> work) {
  if (m_isDone) return S_OK;
  const ReadLock hold;  // avoids a deadlock: an edit may need the value, while the work waits for the edit
  constexpr auto patience = std::chrono::milliseconds(20);  // between checks for cancellation
  std::unique_lock lock(m_mutex);
  while (!m_ended.wait_for(lock, patience, [&] { return !m_isRunning; }))
    if (IsCancelled()) return E_CANCELLED;
  if (m_isDone) return S_OK;
  m_isRunning = true;
  lock.unlock();
  const HRESULT result = Guard(work);
  lock.lock();
  m_isRunning = false;
  m_isDone = Succeeded(result);
  m_ended.notify_all();
  return result;
}

}  // namespace tovi
