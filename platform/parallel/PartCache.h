// Caches parts of large files, as long as memory allows.
#pragma once

#include <algorithm>
#include <list>
#include <memory>

#include "platform/parallel/Lazy.h"
#include "platform/runtime/NotCopied.h"

namespace tovi {

// A cache of numbered parts, for use as a member of the object that reads them. All caches share one memory limit: the
// least recently used parts are dropped first, and rebuilt on demand.
class PartCache : NotCopied {
 public:
  PartCache();
  ~PartCache();

  // Reserves a missing part for the caller, who then calls Get. Returns false if another thread has reserved the part:
  // get it last, because it may be complete by then. In this way, readers of the same parts share the work.
  bool Claim(std::size_t number) const;
  // Returns a part. If it is missing, `build` fills it and returns its size in bytes. Other readers of the part wait
  // meanwhile.
  template <class T>
  HRESULT Get(std::size_t number, std::shared_ptr<const T>& out,
              FunctionRef<HRESULT(T& newPart, std::size_t& bytes)> build) const {
    const std::shared_ptr<Part> part = Find(number);
    RETURN_IF_FAILED(part->once.Run([&]() -> HRESULT {
      const auto newPart = std::make_shared<T>();
      std::size_t bytes = 0;
      RETURN_IF_FAILED(build(*newPart, bytes));
      part->value = newPart;
      RecordSize(*part, bytes);
      return S_OK;
    }));
    out = std::static_pointer_cast<const T>(part->value);
    return S_OK;
  }

 private:
  struct Pool;
  struct Part {
    Once once;
    std::atomic<bool> isClaimed{false};
    std::shared_ptr<const void> value;
    std::size_t bytes = 0;  // 0 until it is built
  };
  static const std::shared_ptr<Pool>& SharedPool();
  std::shared_ptr<Part> Find(std::size_t number) const;
  void RecordSize(Part& part, std::size_t bytes) const;  // also drops old parts if the cache exceeds its limit

  const std::shared_ptr<Pool> m_pool;  // shared, so that it exists as long as any cache
};

// One cache for each of the most recently used keys, e.g. for each reader's view.
template <class Key>
class PartCacheByKey {
 public:
  std::shared_ptr<const PartCache> Find(Key wanted) const {
    constexpr std::size_t mostKeys = 64;
    const std::lock_guard lock(m_mutex);
    const auto found = std::ranges::find_if(m_kept, [&](const auto& kept) { return kept.first == wanted; });
    if (found != m_kept.end()) {
      m_kept.splice(m_kept.begin(), m_kept, found);
    } else {
      m_kept.emplace_front(std::move(wanted), std::make_shared<const PartCache>());
      if (m_kept.size() > mostKeys) m_kept.pop_back();
    }
    return m_kept.front().second;
  }

 private:
  mutable std::mutex m_mutex;
  mutable std::list<std::pair<Key, std::shared_ptr<const PartCache>>> m_kept;  // most recently used first
};

}  // namespace tovi
