// Finds the connected regions of an image: neighbouring pixels that are alike have one label.
#pragma once

#include <cstdint>
#include <vector>

namespace tovi {

enum class Neighbours {
  Four,   // that share a side
  Eight,  // that share a side or a corner
};

namespace detail {

// Labels that turn out to belong together, as trees whose roots are the smallest of them.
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
  // Numbers the trees in the order of their roots; afterwards Parent gives the number. Returns how many there are.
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

  std::vector<std::int32_t> m_parents{0};  // label 0 is for pixels of no region
};

}  // namespace detail

// Writes a label for each of width × height pixels (fewer than 2^31): 1, 2, … by the first pixel of a region in row
// order, 0 for pixels of no region. `belongs(pixel)` says whether a pixel has a region, `areAlike(pixel, neighbour)`
// whether it has that of a neighbour. Returns the number of pixels with each label.
template <class Belongs, class AreAlike>
std::vector<std::int64_t> LabelRegions(std::int32_t width, std::int32_t height, Neighbours neighbours,
                                       const Belongs& belongs, const AreAlike& areAlike, std::int32_t* labels) {
  detail::LabelForest forest;
  std::int64_t pixel = 0;
  for (std::int32_t row = 0; row < height; ++row)
    for (std::int32_t column = 0; column < width; ++column, ++pixel) {
      std::int32_t label = 0;
      const auto look = [&](std::int64_t neighbour) {
        const std::int32_t other = labels[neighbour];
        if (other == 0 || other == label || !areAlike(pixel, neighbour)) return;
        label = label == 0 ? other : forest.Join(label, other);
      };
      if (belongs(pixel)) {
        if (column > 0) look(pixel - 1);
        if (row > 0) look(pixel - width);
        if (row > 0 && neighbours == Neighbours::Eight) {
          if (column > 0) look(pixel - width - 1);
          if (column < width - 1) look(pixel - width + 1);
        }
        if (label == 0) label = forest.Add();
      }
      labels[pixel] = label;
    }

  std::vector<std::int64_t> sizes(static_cast<std::size_t>(forest.Number()) + 1);
  for (std::int64_t i = 0; i < pixel; ++i) {
    labels[i] = forest.Parent(labels[i]);
    ++sizes[static_cast<std::size_t>(labels[i])];
  }
  return sizes;
}

}  // namespace tovi
