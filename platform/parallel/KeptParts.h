// What was read from large files, part by part, for as long as memory allows.
#pragma once

#include <memory>

#include "platform/parallel/Lazy.h"

namespace tovi {

// A member of whatever reads the parts, which are numbered. Those that all objects keep share one budget of memory: the
// ones that were not used for the longest time go first, and are built anew when somebody wants them again.
class KeptParts {
 public:
  KeptParts();
  ~KeptParts();
  KeptParts(const KeptParts&) = delete;
  KeptParts& operator=(const KeptParts&) = delete;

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

}  // namespace tovi
