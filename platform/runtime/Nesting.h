// Counts calls inside each other, for walks over objects that may hold themselves.
#pragma once

#include "platform/runtime/NotCopied.h"

namespace tovi {

class Nesting : NotCopied {
 public:
  explicit Nesting(int& depth) noexcept : m_depth(++depth) {}
  ~Nesting() { --m_depth; }

 private:
  int& m_depth;
};

}  // namespace tovi
