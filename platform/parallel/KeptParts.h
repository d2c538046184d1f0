// What was read from large files, part by part, for as long as memory allows.
#pragma once

#include <algorithm>
#include <list>
#include <memory>

#include "platform/parallel/Lazy.h"
#include "platform/runtime/NotCopied.h"

namespace tovi {

// A member of whatever reads the parts, which are numbered. Those that all objects keep share one budget of memory: the
// ones that were not used for the longest time go first, and are built anew when somebody wants them again.
class KeptParts : NotCopied {
 public:
  KeptParts();
  ~KeptParts();

  // Whether nobody else is building the part: it is there, or left to the caller. Readers that want the same parts ask
  // for such ones first, and so share the work.
  bool Take(std::size_t number) const;
  // `build` fills a new part and tells its bytes. Readers that want the same one wait for the first.
  template <class T>
  HRESULT Get(std::size_t number, std::shared_ptr<const T>& out,
              FunctionRef<HRESULT(T& fresh, std::size_t& bytes)> build) const {
    const std::shared_ptr<Part> part = Find(number);
    RETURN_IF_FAILED(part->once.Run([&]() -> HRESULT {
      const auto fresh = std::make_shared<T>();
      std::size_t bytes = 0;
      RETURN_IF_FAILED(build(*fresh, bytes));
      part->value = fresh;
      Count(*part, bytes);
      return S_OK;
    }));
    out = std::static_pointer_cast<const T>(part->value);
    return S_OK;
  }

 private:
  struct Pool;
  struct Part {
    Once once;
    std::atomic<bool> isTaken{false};
    std::shared_ptr<const void> value;
    std::size_t bytes = 0;  // 0 until it is built
  };
  static const std::shared_ptr<Pool>& SharedPool();
  std::shared_ptr<Part> Find(std::size_t number) const;
  void Count(Part& part, std::size_t bytes) const;

  const std::shared_ptr<Pool> m_pool;  // lives until its last user has gone
};

// The parts for each of the keys that were used last, like the views of those who read.
template <class Key>
class KeptPartsByKey {
 public:
  std::shared_ptr<const KeptParts> Find(Key wanted) const {
    constexpr std::size_t mostKeys = 64;
    const std::lock_guard lock(m_mutex);
    const auto found = std::ranges::find_if(m_kept, [&](const auto& kept) { return kept.first == wanted; });
    if (found != m_kept.end()) {
      m_kept.splice(m_kept.begin(), m_kept, found);
    } else {
      m_kept.emplace_front(std::move(wanted), std::make_shared<const KeptParts>());
      if (m_kept.size() > mostKeys) m_kept.pop_back();
    }
    return m_kept.front().second;
  }

 private:
  mutable std::mutex m_mutex;
  mutable std::list<std::pair<Key, std::shared_ptr<const KeptParts>>> m_kept;  // the last used first
};

}  // namespace tovi
