// Calls inside each other, for walks over objects that may hold themselves.
#pragma once

#include <algorithm>
#include <vector>

#include "platform/runtime/NotCopied.h"

namespace tovi {

// Counts them.
class Nesting : NotCopied {
 public:
  explicit Nesting(int& depth) noexcept : m_depth(++depth) {}
  ~Nesting() { --m_depth; }

 private:
  int& m_depth;
};

// Remembers what this thread opens or binds, each for the one before it. Each use has a type of key to itself.
template <class Key>
class Descent : NotCopied {
 public:
  explicit Descent(Key key) : isCycle(std::ranges::count(s_keys, key) > 0) { s_keys.push_back(std::move(key)); }
  ~Descent() { s_keys.pop_back(); }
  const bool isCycle;

 private:
  static inline thread_local std::vector<Key> s_keys;
};

}  // namespace tovi
