// Finds the nearest references to a sample, for thousands of references and millions of samples.
#pragma once

#include <cstdint>
#include <limits>
#include <span>
#include <vector>

namespace tovi {

// A tree of bounding boxes: references near each other form groups of eight, and so do the boxes around these groups,
// up to a single group. Most boxes are too far from a sample to be searched.
class NearestReferences {
 public:
  struct Neighbour {
    double distance = std::numeric_limits<double>::infinity();  // squared
    std::int32_t reference = -1;
  };

  // Uses only the first `features` numbers of each reference. A reference with NaN or infinity is never found.
  NearestReferences(const std::vector<std::vector<double>>& references, std::int32_t features);

  // Feature f of sample i is at values[f * stride + i]. `out` has room for `neighbours` of each sample, beginning with
  // the nearest. Equally near ones keep the order of the references. If there are too few, the last have no reference.
  void Find(const double* values, std::int64_t stride, std::int64_t count, std::int64_t neighbours,
            Neighbour* out) const;

 private:
  struct Level {
    std::int32_t groups = 0;
    std::vector<double> lows, highs;  // eight numbers for each feature of a group; no highs for references
  };

  void SortIntoGroups(const std::vector<std::vector<double>>& references, std::span<std::int32_t> indices) const;
  Level MakeLevel(std::size_t members) const;
  // Returns the index of a member's number in the lists of its level.
  std::size_t IndexInLevel(std::size_t member, std::int64_t feature) const;
  void AddReferences(const std::vector<std::vector<double>>& references);
  void AddBoxes();

  const std::int64_t m_features;
  std::vector<std::int32_t> m_references;  // in the order of the lowest level
  std::vector<Level> m_levels;             // the references, then the boxes around them
};

}  // namespace tovi
