// Finds which references are nearest to a sample, of thousands and for millions of samples.
#pragma once

#include <cstdint>
#include <limits>
#include <span>
#include <vector>

namespace tovi {

// References that are near each other lie together in groups of eight. So do the boxes around these groups, and so on
// up to a single group. Most of them are too far from a sample to be looked at.
class NearestReferences {
 public:
  struct Neighbour {
    double distance = std::numeric_limits<double>::infinity();  // squared
    std::int32_t reference = -1;
  };

  // Only the first features of each reference count. One with a number that is not finite is near nothing.
  NearestReferences(const std::vector<std::vector<double>>& references, std::int32_t features);

  // Feature f of sample i is at values[f * stride + i]. `out` has room for so many neighbours of each sample: the
  // nearest come first, and of references at one distance those that stand before others. Where there are too few, the
  // last ones stay without a reference.
  void Find(const double* values, std::int64_t stride, std::int64_t count, std::int64_t neighbours,
            Neighbour* out) const;

 private:
  struct Level {
    std::int32_t groups = 0;
    std::vector<double> lows, highs;  // of each group eight numbers for each feature; references need no highs
  };

  void Arrange(const std::vector<std::vector<double>>& references, std::span<std::int32_t> places) const;
  Level MakeLevel(std::size_t members) const;
  std::size_t PlaceIn(std::size_t member, std::int64_t feature) const;
  void AddReferences(const std::vector<std::vector<double>>& references);
  void AddBoxes();

  const std::int64_t m_features;
  std::vector<std::int32_t> m_references;  // in the order of the lowest level
  std::vector<Level> m_levels;             // the references, then boxes
};

}  // namespace tovi
