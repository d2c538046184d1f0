#include "platform/host/multidimensional/OneSeries.h"

#include <algorithm>

namespace tovi {
namespace {

// Null for a variable that has none, or is missing.
const CubeDimension* TimeOf(const CubeVariable* variable) {
  if (!variable) return nullptr;
  const auto found = std::ranges::find_if(variable->dimensions, &CubeDimension::IsTime);
  return found == variable->dimensions.end() || found->values.empty() ? nullptr : std::addressof(*found);
}

double BeginOf(const CubeInfo* cube) {
  const CubeDimension* const time = cube->variables.empty() ? nullptr : TimeOf(&cube->variables.front());
  return time ? time->values.front().start : 0;
}

// Whether a raster has a slice of its own for a time that it shares with another. A single slice goes with all times.
bool HasOwn(const CubeDimension& time, const DimensionValue& value) {
  return !value.isMeeting || !time.SeasonsWith(value).empty() || !time.PeriodWith(value).empty();
}

// Whether most slices have no partner in the other raster.
bool FollowEachOther(const CubeInfo* one, const CubeInfo* other, const MergeRules& rules) {
  const CubeInfo* const both[] = {one, other};
  const CubeInfo merged = MergeCubes(both, rules);
  return std::ranges::all_of(merged.variables, [&](const CubeVariable& variable) {
    const CubeDimension *const met = TimeOf(&variable), *const time = TimeOf(one->Find(variable.name)),
                               *const otherTime = TimeOf(other->Find(variable.name));
    if (!met || !time || !otherTime) return false;  // another variable goes with each slice of a series
    const auto shared = std::ranges::count_if(
        met->values, [&](const DimensionValue& value) { return HasOwn(*time, value) && HasOwn(*otherTime, value); });
    return 2 * shared < std::min(std::ssize(time->values), std::ssize(otherTime->values));
  });
}

}  // namespace

bool AreOneSeries(std::span<const CubeInfo* const> cubes, const MergeRules& rules) {
  std::vector<const CubeInfo*> ordered(cubes.begin(), cubes.end());
  std::ranges::stable_sort(ordered, {}, BeginOf);
  return std::ranges::adjacent_find(ordered, [&](const CubeInfo* one, const CubeInfo* next) {
           return !FollowEachOther(one, next, rules);
         }) == ordered.end();
}

}  // namespace tovi
