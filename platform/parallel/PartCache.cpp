/*
 * Keeps the parts of all caches in one pool behind one mutex: a list ordered by last use, and a
 * map from cache and number into that list. Find moves a part to the front, or adds an empty one,
 * and builds nothing. RecordSize counts the bytes of a new part and drops old ones from the back.
 * Readers share ownership, so a dropped part lives until its last reader lets go.
 */
#include "platform/parallel/PartCache.h"

#include <map>

#include "platform/runtime/UsableMemory.h"

namespace tovi {

struct PartCache::Pool {
  std::size_t mostBytes = MemoryUpTo(std::size_t{256} << 20);
  using Key = std::pair<const PartCache*, std::size_t>;
  struct Entry {
    Key key;
    std::shared_ptr<Part> part;
  };

  std::mutex mutex;
  std::list<Entry> entries;  // most recently used first
  std::map<Key, std::list<Entry>::iterator> positions;
  std::size_t bytes = 0;

  std::list<Entry>::iterator Drop(std::list<Entry>::iterator entry) {
    bytes -= entry->part->bytes;
    // The map goes first, because the key lives in the list entry.
    positions.erase(entry->key);
    return entries.erase(entry);
  }
};

const std::shared_ptr<PartCache::Pool>& PartCache::SharedPool() {
  static const auto pool = std::make_shared<Pool>();
  return pool;
}

PartCache::PartCache() : m_pool(SharedPool()) {}

PartCache::~PartCache() {
  const std::lock_guard lock(m_pool->mutex);
  // Keys sort by cache first, so the parts of this cache are neighbours. The position moves on
  // before Drop erases its node.
  auto position = m_pool->positions.lower_bound({this, /*number=*/0});
  while (position != m_pool->positions.end() && position->first.first == this) m_pool->Drop((position++)->second);
}

std::shared_ptr<PartCache::Part> PartCache::Find(std::size_t number) const {
  const std::lock_guard lock(m_pool->mutex);
  const Pool::Key key{this, number};
  auto& entries = m_pool->entries;
  if (const auto found = m_pool->positions.find(key); found != m_pool->positions.end()) {
    // Splicing keeps iterators valid, so `positions` needs no change.
    entries.splice(entries.begin(), entries, found->second);
  } else {
    entries.push_front({key, std::make_shared<Part>()});
    m_pool->positions[key] = entries.begin();
  }
  return entries.front().part;
}

bool PartCache::Claim(std::size_t number) const {
  const std::shared_ptr<Part> part = Find(number);
  return part->once.IsDone() || !part->isClaimed.exchange(true);
}

void PartCache::RecordSize(Part& part, std::size_t bytes) const {
  constexpr std::size_t partsAtOnce = 16;  // else reading across large parts would unpack them repeatedly
  // Parts of 32 MiB need 512 MiB, for example. The limit only ever grows.
  const std::size_t needed = MemoryUpTo(partsAtOnce * bytes);
  const std::lock_guard lock(m_pool->mutex);
  m_pool->mostBytes = std::max(m_pool->mostBytes, needed);
  part.bytes = bytes;
  m_pool->bytes += bytes;
  // Parts with 0 bytes are not built yet and stay, as does the new one.
  for (auto entry = m_pool->entries.end(); m_pool->bytes > m_pool->mostBytes && entry != m_pool->entries.begin();) {
    --entry;
    if (entry->part->bytes > 0 && entry->part.get() != &part) entry = m_pool->Drop(entry);
  }
}

}  // namespace tovi
