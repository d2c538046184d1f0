// Counts calls inside each other, for walks over objects that may hold themselves.
#pragma once

namespace tovi {

class Nesting {
 public:
  explicit Nesting(int& depth) noexcept : m_depth(++depth) {}
  ~Nesting() { --m_depth; }
  Nesting(const Nesting&) = delete;
  Nesting& operator=(const Nesting&) = delete;

 private:
  int& m_depth;
};

}  // namespace tovi
