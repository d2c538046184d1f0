#include "platform/parallel/Budget.h"

#include <chrono>

#include "platform/parallel/Threads.h"

namespace tovi {

HRESULT Budget::Reserve(std::int64_t bytes, Share& out) {
  constexpr auto patience = std::chrono::milliseconds(20);  // between checks for cancellation
  std::unique_lock lock(m_mutex);
  const auto position = m_waiting.insert(m_waiting.end(), &out);
  const auto isFree = [&] {
    return m_waiting.front() == &out && (m_reservedBytes == 0 || m_reservedBytes + bytes <= m_maximumBytes);
  };
  bool isCancelled = false;
  while (!isCancelled && !m_changed.wait_for(lock, patience, isFree)) isCancelled = IsCancelled();
  m_waiting.erase(position);
  m_changed.notify_all();  // there may be enough left for the next one
  if (isCancelled) return E_CANCELLED;
  m_reservedBytes += bytes;
  out.m_budget = this;
  out.m_bytes = bytes;
  return S_OK;
}

Budget::Share::~Share() {
  if (!m_budget) return;
  const std::lock_guard lock(m_budget->m_mutex);
  m_budget->m_reservedBytes -= m_bytes;
  m_budget->m_changed.notify_all();
}

}  // namespace tovi
