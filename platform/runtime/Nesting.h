// Guards for nested calls, and for recursion over objects that may contain themselves.
#pragma once

#include <algorithm>
#include <vector>

#include "platform/runtime/NotCopied.h"

namespace tovi {

// Counts the depth of nested calls.
class DepthCounter : NotCopied {
 public:
  explicit DepthCounter(int& depth) noexcept : m_depth(++depth) {}
  ~DepthCounter() { --m_depth; }

 private:
  int& m_depth;
};

// Detects cycles in what this thread opens or binds recursively. Each use needs its own type of key.
template <class Key>
class CycleDetector : NotCopied {
 public:
  explicit CycleDetector(Key key) : isCycle(std::ranges::count(s_keys, key) > 0) { s_keys.push_back(std::move(key)); }
  ~CycleDetector() { s_keys.pop_back(); }
  const bool isCycle;

 private:
  static inline thread_local std::vector<Key> s_keys;
};

}  // namespace tovi
