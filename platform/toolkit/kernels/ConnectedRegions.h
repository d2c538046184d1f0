// Finds the connected regions of an image: similar neighbouring pixels get the same label.
#pragma once

#include <algorithm>
#include <cstdint>
#include <vector>

namespace tovi {

enum class Neighbours {
  Four,   // neighbours share a side
  Eight,  // neighbours share a side or a corner
};

struct LabelledRegion {
  std::int64_t pixels = 0;
  std::int64_t first = 0;  // its first pixel in row-major order
};

namespace detail {

// Equivalent labels, as a disjoint-set forest. The root of each tree is its smallest label.
class LabelForest {
 public:
  std::int32_t Add() {
    const auto label = static_cast<std::int32_t>(m_parents.size());
    m_parents.push_back(label);
    return label;
  }
  std::int32_t Join(std::int32_t a, std::int32_t b) {
    a = Root(a);
    b = Root(b);
    return a < b ? Parent(b) = a : Parent(a) = b;
  }
  // Numbers the trees in the order of their roots, and returns their count. Afterwards, Parent returns these numbers.
  std::int32_t Number() {
    std::int32_t count = 0;
    for (std::int32_t label = 1; label < static_cast<std::int32_t>(m_parents.size()); ++label)
      Parent(label) = Parent(label) == label ? ++count : Parent(Parent(label));
    return count;
  }
  std::int32_t& Parent(std::int32_t label) { return m_parents[static_cast<std::size_t>(label)]; }

 private:
  std::int32_t Root(std::int32_t label) {
    while (Parent(label) != label) label = Parent(label) = Parent(Parent(label));
    return label;
  }

  std::vector<std::int32_t> m_parents{0};  // label 0 is for pixels without a region
};

// Similar successive pixels of a row, from `begin` to `end`, which is exclusive.
struct Run {
  std::int32_t begin, end, label;
};

}  // namespace detail

// Writes a label for each of width × height pixels (fewer than 2^31): 1, 2, … in the order of each region's first
// pixel, and 0 for pixels without a region. `belongs(pixel)` returns whether a pixel belongs to a region,
// `areAlike(pixel, neighbour)` whether it belongs to that of a neighbour. Returns the region for each label.
template <class Belongs, class AreAlike>
std::vector<LabelledRegion> LabelRegions(std::int32_t width, std::int32_t height, Neighbours neighbours,
                                         const Belongs& belongs, const AreAlike& areAlike, std::int32_t* labels) {
  using detail::Run;
  const std::int32_t reach = neighbours == Neighbours::Eight ? 1 : 0;
  detail::LabelForest forest;
  std::vector<Run> above, runs;
  const auto areConnected = [&](std::int64_t start, const Run& run, const Run& other) {
    for (std::int32_t column = std::max(run.begin, other.begin - reach); column < std::min(run.end, other.end + reach);
         ++column)
      for (std::int32_t columnAbove = std::max(column - reach, other.begin);
           columnAbove < std::min(column + reach + 1, other.end); ++columnAbove)
        if (areAlike(start + column, start - width + columnAbove)) return true;
    return false;
  };
  for (std::int64_t start = 0; start < std::int64_t{width} * height; start += width) {
    std::swap(above, runs);
    runs.clear();
    std::size_t nearest = 0;  // the first run above that does not end before the current one
    for (std::int32_t column = 0; column < width;) {
      if (!belongs(start + column)) {
        labels[start + column++] = 0;
        continue;
      }
      Run run{column, column + 1, 0};
      while (run.end < width && belongs(start + run.end) && areAlike(start + run.end, start + run.end - 1)) ++run.end;
      while (nearest < above.size() && above[nearest].end + reach <= run.begin) ++nearest;
      for (std::size_t i = nearest; i < above.size() && above[i].begin < run.end + reach; ++i)
        if (above[i].label != run.label && areConnected(start, run, above[i]))
          run.label = run.label == 0 ? above[i].label : forest.Join(run.label, above[i].label);
      if (run.label == 0) run.label = forest.Add();
      std::fill(labels + start + run.begin, labels + start + run.end, run.label);
      runs.push_back(run);
      column = run.end;
    }
  }

  std::vector<LabelledRegion> regions(static_cast<std::size_t>(forest.Number()) + 1);
  for (std::int64_t i = 0, count = std::int64_t{width} * height; i < count;) {
    const std::int32_t label = labels[i], whole = forest.Parent(label);
    const std::int64_t first = i;
    while (i < count && labels[i] == label) labels[i++] = whole;
    LabelledRegion& region = regions[static_cast<std::size_t>(whole)];
    if (region.pixels == 0) region.first = first;
    region.pixels += i - first;
  }
  return regions;
}

}  // namespace tovi
