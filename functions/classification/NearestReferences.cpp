/*
 * Builds a tree of boxes over the references and searches it for the nearest ones. The constructor
 * drops references that are not finite, sorts the rest so that each run of eight lies close
 * together, copies their numbers into the lowest level and stacks levels of boxes on it until one
 * group is left. A search starts at that group and goes down, nearest box first, while the worst
 * neighbour kept so far rules out more and more boxes. All levels share one memory layout, so a
 * member's number in one level is its group's number in the level below.
 */
#include "functions/classification/NearestReferences.h"

#include <bit>

#include "platform/host/pixels/PixelRows.h"

namespace tovi {
namespace {

constexpr std::int32_t membersOfGroup = 8;
constexpr std::int32_t mostLevels = 12;  // enough for 8^12 references
constexpr double infinitelyFar = std::numeric_limits<double>::infinity();

// The distances of a group are computed in two halves, which fit into the vector registers of most processors.
constexpr std::int32_t membersOfHalf = membersOfGroup / 2;
typedef double HalfGroup __attribute__((vector_size(membersOfHalf * sizeof(double))));
// The numbers lie in vectors of double, which promise only the alignment of a double, while
// HalfGroup by itself would demand more. may_alias permits reading those doubles through the
// vector type.
typedef HalfGroup StoredHalf __attribute__((aligned(alignof(double)), may_alias));

struct GroupDistances {
  HalfGroup halves[2]{};
  // Member 5, for example, is element 1 of the second half.
  double Of(std::int32_t member) const { return halves[member / membersOfHalf][member % membersOfHalf]; }
};

// A group that is still to be searched.
struct PendingGroup {
  // Squared distance to the box around the group, hence a lower bound for everything inside it.
  double distance;
  std::int32_t level, group;
};

}  // namespace

// Sorting must come before AddReferences, which copies the numbers in the sorted order. 100
// references give levels of 13, 2 and 1 groups.
NearestReferences::NearestReferences(const std::vector<std::vector<double>>& references, std::int32_t features)
    : m_features(features) {
  for (std::int32_t i = 0; const std::vector<double>& reference : references) {
    const std::span<const double> used(reference.data(), static_cast<std::size_t>(features));
    if (std::ranges::all_of(used, [](double value) { return std::isfinite(value); })) m_references.push_back(i);
    ++i;
  }
  // Leaves m_levels empty, which Find checks. The loop below needs at least one level.
  if (m_references.empty()) return;
  SortIntoGroups(references, m_references);
  AddReferences(references);
  while (m_levels.back().groups > 1) AddBoxes();
}

// Splits the references at the feature with the widest range. All groups of a level are full, except the last.
void NearestReferences::SortIntoGroups(const std::vector<std::vector<double>>& references,
                                       std::span<std::int32_t> indices) const {
  if (indices.size() <= membersOfGroup) return;
  std::size_t widest = 0;
  // Below any real width, so that the first feature is taken even if all its values are equal.
  double width = -1;
  for (std::size_t feature = 0; feature < static_cast<std::size_t>(m_features); ++feature) {
    double low = infinitelyFar, high = -infinitelyFar;
    for (const std::int32_t position : indices) {
      const double value = references[static_cast<std::size_t>(position)][feature];
      low = std::min(low, value);
      high = std::max(high, value);
    }
    if (high - low <= width) continue;
    width = high - low;
    widest = feature;
  }
  // The left part gets the largest power of two of full groups that still leaves something for the
  // right: 100 references split into 64 and 36, and 36 into 32 and 4. Left parts therefore halve
  // evenly down to groups of eight, and only the very last group can be partly filled.
  const std::size_t left = std::bit_floor((indices.size() - 1) / membersOfGroup) * membersOfGroup;
  // A full sort is not needed: it is enough that no value on the left exceeds one on the right.
  std::ranges::nth_element(
      indices, indices.begin() + static_cast<std::ptrdiff_t>(left), {},
      [&](std::int32_t position) { return references[static_cast<std::size_t>(position)][widest]; });
  SortIntoGroups(references, indices.first(left));
  SortIntoGroups(references, indices.subspan(left));
}

// Unused members of the last group are infinitely far away.
NearestReferences::Level NearestReferences::MakeLevel(std::size_t members) const {
  // Rounds up, so 13 members take 2 groups.
  const std::size_t groups = (members + membersOfGroup - 1) / membersOfGroup;
  // The index of the first member past the end is also the length of the list.
  return {static_cast<std::int32_t>(groups),
          std::vector<double>(IndexInLevel(groups * membersOfGroup, /*feature=*/0), infinitelyFar),
          {}};
}

// The eight numbers of one feature are adjacent, as the vector registers need them. With 3
// features, feature 2 of member 10 is at (1 * 3 + 2) * 8 + 2 = 42.
std::size_t NearestReferences::IndexInLevel(std::size_t member, std::int64_t feature) const {
  const std::size_t group = member / membersOfGroup;
  return (group * static_cast<std::size_t>(m_features) + static_cast<std::size_t>(feature)) * membersOfGroup +
         member % membersOfGroup;
}

// A reference is a point, so one list is enough and `highs` stays empty.
void NearestReferences::AddReferences(const std::vector<std::vector<double>>& references) {
  Level level = MakeLevel(m_references.size());
  for (std::size_t i = 0; i < m_references.size(); ++i)
    for (std::int64_t feature = 0; feature < m_features; ++feature)
      level.lows[IndexInLevel(i, feature)] =
          references[static_cast<std::size_t>(m_references[i])][static_cast<std::size_t>(feature)];
  m_levels.push_back(std::move(level));
}

// Adds a level with one box for each group of the level that is now on top.
void NearestReferences::AddBoxes() {
  const Level& below = m_levels.back();
  const std::vector<double>& highs = below.highs.empty() ? below.lows : below.highs;
  const auto groups = static_cast<std::size_t>(below.groups);
  Level level = MakeLevel(groups);
  // Copies the infinite padding too, so that unused boxes are infinitely far away by both bounds.
  level.highs = level.lows;
  for (std::size_t group = 0; group < groups; ++group)
    for (std::int64_t feature = 0; feature < m_features; ++feature) {
      double low = infinitelyFar, high = -infinitelyFar;
      const std::size_t first = IndexInLevel(group * membersOfGroup, feature);
      for (std::size_t i = first; i < first + membersOfGroup; ++i) {
        low = std::min(low, below.lows[i]);
        // Padding must not stretch the box to infinity. The minimum above needs no such test.
        if (highs[i] != infinitelyFar) high = std::max(high, highs[i]);
      }
      level.lows[IndexInLevel(group, feature)] = low;
      level.highs[IndexInLevel(group, feature)] = high;
    }
  // Must stay last: `below` and `highs` refer into m_levels, and push_back may move its elements.
  m_levels.push_back(std::move(level));
}

// Walks the tree depth first for each sample, with a stack of pending groups instead of recursion.
// `neighbours` must be at least 1, since the last entry of each result serves as the search limit.
ALSO_FOR_AVX2 void NearestReferences::Find(const double* values, std::int64_t stride, std::int64_t count,
                                           std::int64_t neighbours, Neighbour* out) const {
  // The infinite distances also let any finite reference in until the list is full.
  std::fill_n(out, count * neighbours, Neighbour());
  if (m_levels.empty()) return;
  const double* sample = values;
  const Neighbour* farthest = nullptr;

  const auto measureReferences = [&](const double* members) {
    GroupDistances distances;
    for (std::int64_t feature = 0; feature < m_features; ++feature, members += membersOfGroup)
      for (std::int32_t half = 0; half < 2; ++half) {
        const HalfGroup difference = sample[feature * stride] - reinterpret_cast<const StoredHalf*>(members)[half];
        distances.halves[half] += difference * difference;
      }
    return distances;
  };
  // Adds and rounds in the same order as above, so that a box is never farther away than its references.
  const auto measureBoxes = [&](const double* lows, const double* highs) {
    GroupDistances distances;
    for (std::int64_t feature = 0; feature < m_features; ++feature, lows += membersOfGroup, highs += membersOfGroup)
      for (std::int32_t half = 0; half < 2; ++half) {
        const HalfGroup below = reinterpret_cast<const StoredHalf*>(lows)[half] - sample[feature * stride];
        const HalfGroup above = sample[feature * stride] - reinterpret_cast<const StoredHalf*>(highs)[half];
        const HalfGroup difference = below > above ? below : above;
        const HalfGroup outside = difference > 0 ? difference : HalfGroup{};
        distances.halves[half] += outside * outside;
      }
    return distances;
  };
  // Equal distances pass, because a reference with a lower index still replaces an equally far
  // one. NaN fails the comparison, so a sample with NaN finds nothing.
  const auto canBeNeighbour = [&](double distance) {
    return distance <= farthest->distance && distance < infinitelyFar;
  };
  // Keeps the list sorted by distance, then by index. Inserting 2 into 1, 4, 9 shifts 4 to the end
  // and drops 9.
  const auto insert = [&](double distance, std::int32_t reference) {
    const auto isNearer = [&](const Neighbour& other) {
      return distance < other.distance || (distance == other.distance && reference < other.reference);
    };
    std::int64_t position = neighbours;
    for (; position > 0 && isNearer(out[position - 1]); --position)
      if (position < neighbours) out[position] = out[position - 1];
    if (position < neighbours) out[position] = {distance, reference};
  };

  // Taking one group off and adding up to eight grows the stack by at most 7 for each level, so 12
  // levels need at most 1 + 11 * 7 = 78 entries.
  PendingGroup groups[mostLevels * membersOfGroup];  // the nearest group of the lowest level is last
  for (std::int64_t i = 0; i < count; ++i, ++sample, out += neighbours) {
    farthest = out + neighbours - 1;
    groups[0] = {0, static_cast<std::int32_t>(m_levels.size()) - 1, 0};
    for (std::int32_t pending = 1; pending > 0;) {
      const PendingGroup pendingGroup = groups[--pending];
      // The limit may have shrunk since the group was put on the stack, so it is tested again.
      if (!canBeNeighbour(pendingGroup.distance)) continue;
      const Level& level = m_levels[static_cast<std::size_t>(pendingGroup.level)];
      const std::int64_t first = pendingGroup.group * m_features * membersOfGroup;
      const std::int32_t firstMember = pendingGroup.group * membersOfGroup;
      if (pendingGroup.level == 0) {
        const GroupDistances distances = measureReferences(level.lows.data() + first);
        // Padding is infinitely far and fails the test, so m_references is never read past its
        // end.
        for (std::int32_t member = 0; member < membersOfGroup; ++member)
          if (canBeNeighbour(distances.Of(member)))
            insert(distances.Of(member), m_references[static_cast<std::size_t>(firstMember + member)]);
        continue;
      }
      const GroupDistances distances = measureBoxes(level.lows.data() + first, level.highs.data() + first);
      // Only the boxes added from here on are sorted, farthest first: 9, 1, 4 end up as 9, 4, 1,
      // and 1 is searched next. Finding near references early tightens the limit for the others.
      const std::int32_t earlier = pending;
      for (std::int32_t member = 0; member < membersOfGroup; ++member) {
        const double distance = distances.Of(member);
        if (!canBeNeighbour(distance)) continue;
        std::int32_t position = pending++;
        for (; position > earlier && groups[position - 1].distance < distance; --position)
          groups[position] = groups[position - 1];
        groups[position] = {distance, pendingGroup.level - 1, firstMember + member};
      }
    }
  }
}

}  // namespace tovi
