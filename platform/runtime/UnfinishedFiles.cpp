#include "platform/runtime/UnfinishedFiles.h"

#include <utility>

namespace tovi {
namespace {

// Never destroyed, because other threads may still write while the process ends.
struct Known {
  std::recursive_mutex mutex;
  std::list<std::function<void()>> discards;
};
Known& All() {
  static Known& all = *new Known;
  return all;
}

}  // namespace

UnfinishedFiles::MoveLock UnfinishedFiles::LockMoves() { return MoveLock(All().mutex); }

UnfinishedFiles::UnfinishedFiles(std::function<void()> discard) {
  const MoveLock lock = LockMoves();
  m_discard = All().discards.insert(All().discards.end(), std::move(discard));
}

UnfinishedFiles::~UnfinishedFiles() {
  const MoveLock lock = LockMoves();
  All().discards.erase(m_discard);
}

void UnfinishedFiles::DiscardAll() {
  LockMoves().release();  // stays locked until the process ends
  for (const std::function<void()>& discard : All().discards) discard();
}

}  // namespace tovi
