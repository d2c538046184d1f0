#include "platform/host/multidimensional/Merging.h"

#include <algorithm>

#include "platform/host/multidimensional/Aggregation.h"
#include "platform/host/multidimensional/MultidimensionalDefinition.h"
#include "platform/host/multidimensional/MultidimensionalInfo.h"

namespace tovi {
namespace {

// ---- informations

// The values of all dimensions of one name: those of any, or those that each has.
std::vector<DimensionValue> MergeValues(std::span<const CubeDimension* const> dimensions, bool isUnion) {
  std::vector<DimensionValue> merged;
  for (const DimensionValue& value : dimensions.front()->values)
    if (isUnion || std::ranges::all_of(dimensions, [&](const CubeDimension* d) { return d->Holds(value); }))
      merged.push_back(value);
  if (!isUnion) return merged;
  for (const CubeDimension* dimension : dimensions.subspan(1))
    for (const DimensionValue& value : dimension->values)
      if (!dimensions.front()->Holds(value)) merged.push_back(value);
  SortValues(merged);
  return merged;
}

// One variable that stands for one of each raster. It may be left without slices.
CubeVariable MergeVariables(std::span<const CubeVariable* const> variables, bool isUnion) {
  CubeVariable merged = *variables.front();
  for (const CubeVariable* variable : variables)
    merged.slicesInBlock = std::max(merged.slicesInBlock, variable->slicesInBlock);
  for (const CubeVariable* variable : variables.subspan(1))
    for (const CubeDimension& dimension : variable->dimensions)
      if (!merged.Find(dimension.name)) merged.Add(dimension);
  for (CubeDimension& dimension : merged.dimensions) {
    std::vector<const CubeDimension*> shared;
    for (const CubeVariable* variable : variables)
      if (const CubeDimension* own = variable->Find(dimension.name)) shared.push_back(own);
    if (shared.size() > 1) dimension.PutValues(MergeValues(shared, isUnion));
  }
  return merged;
}

// ---- definitions

bool IsWithin(const DimensionValue& inner, const DimensionValue& outer) {
  return outer.start <= inner.start && inner.end <= outer.end;
}

// What two pairs have in common; false for nothing.
bool Intersect(const DimensionValue& a, const DimensionValue& b, DimensionValue& out) {
  if (RECURRING(a.start) != RECURRING(b.start)) {
    const DimensionValue &season = RECURRING(a.start) ? a : b, &time = RECURRING(a.start) ? b : a;
    out = time;
    return SeasonOf(PositionOf(time), season.start) == season.end;
  }
  if (a.IsAt(b)) {
    out = a.twin != 0 ? a : b;
    return a.twin == b.twin || a.twin == 0 || b.twin == 0;
  }
  if (IsWithin(a, b)) {
    out = a;
    return true;
  }
  if (IsWithin(b, a)) {
    out = b;
    return true;
  }
  out = {std::max(a.start, b.start), std::min(a.end, b.end)};
  return !RECURRING(a.start) && out.start < out.end;
}

// What a definition asks of one variable: alternatives on each dimension.
struct Constraints {
  String variable;
  std::vector<SliceDefinition::Entry> dimensions = {};

  SliceDefinition::Entry* Find(TextView dimension) {
    const auto found = std::ranges::find_if(
        dimensions, [&](const SliceDefinition::Entry& entry) { return EqualNoCase(entry.dimension, dimension); });
    return found == dimensions.end() ? nullptr : std::addressof(*found);
  }
  void Add(const SliceDefinition::Entry& entry) {
    if (entry.dimension.empty()) return;
    SliceDefinition::Entry* present = Find(entry.dimension);
    if (!present) {
      dimensions.push_back(entry);
      return;
    }
    for (const DimensionValue& value : entry.values)
      if (std::ranges::find(present->values, value) == present->values.end()) present->values.push_back(value);
  }
};

// Those of each variable that is named. What is asked of any variable holds for the named ones too.
std::vector<Constraints> ConstraintsOf(const SliceDefinition& definition) {
  std::vector<Constraints> all;
  const auto of = [&](const String& variable) -> Constraints& {
    const String name = IsAnyVariable(variable) ? u"*" : variable;
    const auto found = std::ranges::find_if(all, [&](const Constraints& c) { return c.variable == name; });
    return found == all.end() ? all.emplace_back(Constraints{name}) : *found;
  };
  for (const SliceDefinition::Entry& entry : definition.entries) of(entry.variable);
  for (Constraints& constraints : all)
    for (const SliceDefinition::Entry& entry : definition.entries)
      if (IsAnyVariable(entry.variable) || entry.variable == constraints.variable) constraints.Add(entry);
  return all;
}

bool Join(const Constraints& a, const Constraints& b, Constraints& out) {
  out = {a.variable == u"*" ? b.variable : a.variable, a.dimensions};
  for (const SliceDefinition::Entry& entry : b.dimensions) {
    SliceDefinition::Entry* shared = out.Find(entry.dimension);
    if (!shared || shared->values.empty()) {
      if (shared) shared->values = entry.values;
      else out.dimensions.push_back(entry);
      continue;
    }
    if (entry.values.empty()) continue;
    std::vector<DimensionValue> common;
    for (const DimensionValue& one : shared->values)
      for (const DimensionValue& other : entry.values)
        if (DimensionValue value{}; Intersect(one, other, value) && std::ranges::find(common, value) == common.end())
          common.push_back(value);
    if (common.empty()) return false;
    shared->values = std::move(common);
  }
  return true;
}

}  // namespace

CubeInfo MergeCubes(std::span<const CubeInfo* const> cubes, const MergeRules& rules) {
  std::vector<const CubeInfo*> described;
  for (const CubeInfo* cube : cubes)
    if (cube) described.push_back(cube);
  if (described.empty()) return {};
  if (described.size() == 1) return *described.front();

  const bool byPosition = PairsByPosition(described, rules);
  CubeInfo merged{.properties = described.front()->properties};
  for (std::size_t i = 0; i < described.front()->variables.size(); ++i) {
    const CubeVariable& first = described.front()->variables[i];
    std::vector<const CubeVariable*> paired;
    for (const CubeInfo* cube : described) {
      const bool hasPosition = i < cube->variables.size();
      const CubeVariable* own = !byPosition ? cube->Find(first.name) : hasPosition ? &cube->variables[i] : nullptr;
      if (own) paired.push_back(own);
    }
    if (paired.size() < described.size()) continue;
    CubeVariable variable = MergeVariables(paired, rules.unionDimension);
    if (variable.dimensions.empty() || variable.SliceCount() > 0) merged.variables.push_back(std::move(variable));
  }
  return merged;
}

bool PairsByPosition(std::span<const CubeInfo* const> cubes, const MergeRules& rules) {
  return !rules.matchVariable ||
         std::ranges::all_of(cubes, [](const CubeInfo* cube) { return !cube || cube->variables.size() == 1; });
}

bool Intersect(const SliceDefinition& a, const SliceDefinition& b, SliceDefinition& out) {
  if (a.entries.empty() || b.entries.empty()) {
    out = a.entries.empty() ? b : a;
    return true;
  }
  SliceDefinition common;
  const std::vector<Constraints> ofA = ConstraintsOf(a), ofB = ConstraintsOf(b);
  for (const Constraints& one : ofA)
    for (const Constraints& other : ofB) {
      // A wildcard meets a name that the other side knows too only through that name.
      const auto isNamed = [](const std::vector<Constraints>& all, const String& name) {
        return std::ranges::any_of(all, [&](const Constraints& c) { return c.variable == name; });
      };
      const bool isAny = one.variable == u"*", isOtherAny = other.variable == u"*";
      if (!isAny && !isOtherAny && one.variable != other.variable) continue;
      if (isAny != isOtherAny && isNamed(isAny ? ofA : ofB, isAny ? other.variable : one.variable)) continue;
      Constraints joined;
      if (!Join(one, other, joined)) continue;
      for (SliceDefinition::Entry& entry : joined.dimensions) {
        entry.variable = joined.variable;
        common.entries.push_back(std::move(entry));
      }
      if (joined.dimensions.empty()) common.entries.push_back({joined.variable});
    }
  out = std::move(common);
  return !out.entries.empty();
}

HRESULT IntersectDefinition(IMultidimensionalDefinition* a, IMultidimensionalDefinition* b,
                            IMultidimensionalDefinition** out) {
  if (!out) return E_POINTER;
  *out = nullptr;
  return Guard([&]() -> HRESULT {
    SliceDefinition common;
    if (!Intersect(ValueOf(a), ValueOf(b), common)) return S_FALSE;
    return !a && !b ? S_OK : HandOut(MakeDefinition(common), out);
  });
}

HRESULT FilterSliceIndexes(IArray* slices, IMultidimensionalDefinition* definition, ILongArray** out) {
  if (!out) return E_POINTER;
  *out = nullptr;
  return Guard([&]() -> HRESULT {
    // The slices describe the raster that they come from, so the usual rules can be asked.
    std::vector<SliceDefinition> listed;
    CubeInfo cube;
    for (const ComPtr<IUnknown>& slice : ElementsOf(slices)) {
      const auto object = slice.Query<IMultidimensionalDefinition>();
      if (!object) return E_INVALIDARG;
      CubeInfo one;
      for (const SliceDefinition::Entry& entry : listed.emplace_back(ValueOf(object)).entries) {
        if (!one.Find(entry.variable)) one.variables.push_back({.name = entry.variable});
        if (!entry.dimension.empty()) one.Find(entry.variable)->Add({.name = entry.dimension, .values = entry.values});
      }
      cube.Add(one);
    }
    const CubeInfo selected = Subset(cube, ValueOf(definition), Matching::Lenient);
    std::vector<std::int32_t> indexes;
    for (std::size_t i = 0; i < listed.size(); ++i) {
      const bool isSelected = std::ranges::all_of(listed[i].entries, [&](const SliceDefinition::Entry& entry) {
        const CubeVariable* variable = selected.Find(entry.variable);
        const CubeDimension* dimension = variable ? variable->Find(entry.dimension) : nullptr;
        return variable &&
               (entry.dimension.empty() ||
                (dimension && std::ranges::all_of(entry.values, [&](auto value) { return dimension->Holds(value); })));
      });
      if (isSelected) indexes.push_back(static_cast<std::int32_t>(i));
    }
    return HandOut(MakeLongArray(indexes), out);
  });
}

std::int32_t CompareMdimDefns(IMultidimensionalDefinition* a, IMultidimensionalDefinition* b) {
  return ValueOf(a) == ValueOf(b) ? 0 : 1;
}
std::int32_t CompareObject(IUnknown* a, IUnknown* b) { return IsSameObject(a, b) ? 0 : 1; }

ComPtr<IMultidimensionalDefinition> ConstructDefaultDefinition(IMultidimensionalInfo* info) {
  SliceDefinition definition;
  if (const CubeInfo* cube = CubeOf(info))
    for (const CubeVariable& variable : cube->variables) definition.entries.push_back({variable.name});
  return MakeDefinition(definition);
}

}  // namespace tovi
