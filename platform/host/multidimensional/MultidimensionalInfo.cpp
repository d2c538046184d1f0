/*
 * Keeps the description of a multidimensional dataset, its variables with their dimensions, values
 * and properties, in one CubeInfo that the methods read or edit in place. A variable name is first
 * turned into pointers into that cube, so one call can edit the same dimension in several
 * variables, while the getters for a single dimension answer from the first match. DropDimensions,
 * Subset and Aggregate leave the object alone and wrap a changed copy in a new one; Merge, Update
 * and Assign change it. Methods that take another info object need one of this same class, because
 * they read its cube directly. CubeOf and InformationOf open that cube to other code.
 */
#include "platform/host/multidimensional/MultidimensionalInfo.h"

#include "platform/host/multidimensional/Aggregation.h"
#include "platform/host/multidimensional/MultidimensionalDefinition.h"
#include "platform/names/Names.h"

namespace tovi {

// Returns the variables that a name selects; none for an unknown one.
static std::vector<CubeVariable*> SelectVariables(CubeInfo& cube, const char16_t* name) {
  // The pointers lead into cube.variables, so they must be used before variables are added or
  // removed.
  std::vector<CubeVariable*> found;
  for (CubeVariable& variable : cube.variables)
    if (IsAnyVariable(View(name)) || variable.name == View(name)) found.push_back(std::addressof(variable));
  return found;
}

static std::vector<CubeDimension*> SelectDimensions(CubeInfo& cube, const char16_t* dimension,
                                                    const char16_t* variable) {
  // Variables without the dimension are skipped, so an empty result can mean an unknown variable
  // or an unknown dimension. The order is that of the variables in the cube, which decides what
  // callers get from front().
  std::vector<CubeDimension*> found;
  for (CubeVariable* owner : SelectVariables(cube, variable))
    if (CubeDimension* match = owner->Find(View(dimension))) found.push_back(match);
  return found;
}

// Returns the attributes of one variable, or of the whole dataset; null for an unknown variable.
static OwnProperties* FindProperties(CubeInfo& cube, const char16_t* name) {
  // A variable found by this name wins; the dataset's own properties are the answer only if there
  // is none and the name stands for any variable.
  if (CubeVariable* variable = cube.Find(View(name))) return std::addressof(variable->properties);
  return IsAnyVariable(View(name)) ? std::addressof(cube.properties) : nullptr;
}

// Caps the count instead of letting it wrap: 3,000,000,000 becomes 2,147,483,647.
static std::int32_t ToCount(std::int64_t count) {
  return static_cast<std::int32_t>(std::min<std::int64_t>(count, std::numeric_limits<std::int32_t>::max()));
}

// Splits the values into two arrays of equal length, where position i of both describes value i. A
// point 5 and a range 10 to 20 give starts 5, 10 and ends 5, 20.
static HRESULT CopyValuesToOut(std::span<const DimensionValue> values, IDoubleArray** starts, IDoubleArray** ends) {
  std::vector<double> first, last;
  for (const DimensionValue& value : values) {
    first.push_back(value.start);
    last.push_back(value.end);
  }
  CopyToOut(MakeDoubleArray(first), starts);
  return CopyToOut(MakeDoubleArray(last), ends);
}

static HRESULT CopyInfoToOut(CubeInfo cube, IMultidimensionalInfo3** out) {
  return CopyToOut(Make<MultidimensionalInfo>(std::move(cube)), out);
}

// The result points into the object and holds no reference to it, so the caller must keep the
// object alive while using it. An info without variables counts as no cube and gives null.
const CubeInfo* CubeOf(IUnknown* info) {
  const auto object = Query<MultidimensionalInfo>(info);
  return object && !object->cube.variables.empty() ? std::addressof(object->cube) : nullptr;
}

// Accepts the same objects as CubeOf, but returns a counted reference, which keeps the object
// alive.
ComPtr<MultidimensionalInfo> InformationOf(IUnknown* info) {
  return CubeOf(info) ? Query<MultidimensionalInfo>(info) : nullptr;
}

// ---- variables

HRESULT MultidimensionalInfo::AddVariable(const char16_t* name, IPropertySet* properties) {
  // Names must be unique, because the other methods find a variable by name alone.
  if (View(name).empty() || cube.Find(View(name))) return E_INVALIDARG;
  return Guard([&] {
    CubeVariable variable{.name = name};
    if (properties) variable.properties.Adopt(properties);
    cube.variables.push_back(std::move(variable));
  });
}

HRESULT MultidimensionalInfo::GetVariableProperties(const char16_t* name, IPropertySet** out) {
  const OwnProperties* found = FindProperties(cube, name);
  return found ? CopyToOut(found->Set(), out) : SetOut(nullptr, out, E_INVALIDARG);
}

HRESULT MultidimensionalInfo::PutVariableProperties(const char16_t* name, IPropertySet* properties) {
  OwnProperties* found = FindProperties(cube, name);
  if (!found) return E_INVALIDARG;
  found->Adopt(properties);
  return S_OK;
}

// The name is compared as it stands, so unlike in the dimension methods, a name for any variable
// doesn't select them all here.
HRESULT MultidimensionalInfo::RemoveVariable(const char16_t* name) {
  return std::erase_if(cube.variables, [&](const CubeVariable& v) { return v.name == View(name); }) > 0 ? S_OK
                                                                                                        : E_INVALIDARG;
}

HRESULT MultidimensionalInfo::get_VariableNames(IStringArray** out) {
  return Guard([&] { return CopyToOut(MakeStringArray(ListOf(cube.variables, &CubeVariable::name)), out); });
}

HRESULT MultidimensionalInfo::RenameVariable(const char16_t* oldName, const char16_t* newName,
                                             IPropertySet* properties) {
  CubeVariable* variable = cube.Find(View(oldName));
  if (!variable || View(newName).empty()) return E_INVALIDARG;
  // If another variable already has the new name, that one stays as it is, the old one is removed
  // and the given properties go unused. Finding the same variable again is no clash, so renaming
  // it to its own name still updates its properties.
  if (const CubeVariable* present = cube.Find(View(newName)); present && present != variable)
    return RemoveVariable(oldName);
  return Guard([&] {
    variable->name = newName;
    if (properties) variable->properties.Adopt(properties);
  });
}

// ---- dimensions

HRESULT MultidimensionalInfo::AddDimension(const char16_t* dimension, const char16_t* variable,
                                           IPropertySet* properties) {
  const std::vector<CubeVariable*> owners = SelectVariables(cube, variable);
  if (View(dimension).empty() || owners.empty()) return E_INVALIDARG;
  return Guard([&] {
    for (CubeVariable* owner : owners) {
      CubeDimension* target = owner->Find(View(dimension));
      // A dimension that is already there is kept with its values; only its properties are
      // replaced, and only if some are given.
      if (!target) target = owner->Add({.name = dimension});
      if (!properties) continue;
      // Several variables get a copy each, because their values may differ later.
      if (owners.size() == 1) target->properties.Adopt(properties);
      else target->properties = OwnProperties(properties);
    }
  });
}

HRESULT MultidimensionalInfo::GetDimensionNames(const char16_t* variable, IStringArray** out) {
  return Guard([&] {
    const std::vector<CubeVariable*> owners = SelectVariables(cube, variable);
    // Asking for any variable in an empty cube succeeds with an empty array; only an unknown name
    // is an error.
    if (owners.empty() && !IsAnyVariable(View(variable))) return SetOut(nullptr, out, E_INVALIDARG);
    std::vector<String> names;
    // Merges the names in order of first appearance, ignoring case: variables with (StdTime, Z)
    // and (stdtime, X) give StdTime, Z, X.
    for (const CubeVariable* owner : owners)
      for (const CubeDimension& dimension : owner->dimensions)
        if (!ContainsNoCase(names, dimension.name)) names.push_back(dimension.name);
    return CopyToOut(MakeStringArray(names), out);
  });
}

HRESULT MultidimensionalInfo::GetDimensionProperties(const char16_t* dimension, const char16_t* variable,
                                                     IPropertySet** out) {
  const std::vector<CubeDimension*> found = SelectDimensions(cube, dimension, variable);
  return found.empty() ? SetOut(nullptr, out, E_INVALIDARG) : CopyToOut(found.front()->properties.Set(), out);
}

HRESULT MultidimensionalInfo::GetDimensionValues(const char16_t* dimension, const char16_t* variable,
                                                 IDoubleArray** starts, IDoubleArray** ends) {
  // Both outputs are required, and are cleared first so that a failed lookup leaves null in them.
  if (!starts || !ends) return E_POINTER;
  *starts = *ends = nullptr;
  return Guard([&] {
    const std::vector<CubeDimension*> found = SelectDimensions(cube, dimension, variable);
    return found.empty() ? E_INVALIDARG : CopyValuesToOut(found.front()->values, starts, ends);
  });
}

HRESULT MultidimensionalInfo::SetDimensionValues(const char16_t* dimension, const char16_t* variable,
                                                 IDoubleArray* starts, IDoubleArray* ends) {
  return Guard([&]() -> HRESULT {
    const std::vector<CubeDimension*> found = SelectDimensions(cube, dimension, variable);
    // Without ends each value is a point that ends where it starts. Starts 0, 10 with ends 5, 15
    // give the ranges 0 to 5 and 10 to 15; without ends, the points 0 and 10.
    const std::vector<double> first = ElementsOf(starts), last = ends ? ElementsOf(ends) : first;
    // Checked before any dimension is touched, so a rejected call changes nothing. An empty array
    // of starts is accepted, a null one is not.
    if (found.empty() || !starts || first.size() != last.size()) return E_INVALIDARG;
    std::vector<DimensionValue> values;
    for (std::size_t i = 0; i < first.size(); ++i) values.push_back({first[i], last[i]});
    NumberEqualValues(values);  // so that equal values stay apart
    for (CubeDimension* target : found) target->PutValues(values);
    return S_OK;
  });
}

HRESULT MultidimensionalInfo::AddDimensionValue(const char16_t* dimension, const char16_t* variable, double start,
                                                double end) {
  return Guard([&] {
    const std::vector<CubeDimension*> found = SelectDimensions(cube, dimension, variable);
    for (CubeDimension* target : found) target->Insert({start, end});
    return found.empty() ? E_INVALIDARG : S_OK;
  });
}

HRESULT MultidimensionalInfo::RemoveDimension(const char16_t* dimension, const char16_t* variable) {
  bool isFound = false;
  // The |= doesn't short-circuit, so the dimension is removed from each selected variable. It is
  // enough that one of them had it.
  for (CubeVariable* owner : SelectVariables(cube, variable)) isFound |= owner->Remove(View(dimension));
  return isFound ? S_OK : E_INVALIDARG;
}

HRESULT MultidimensionalInfo::DropDimensions(IStringArray* dimensions, IMultidimensionalInfo3** out) {
  return Guard([&] {
    // Works on a copy, so this object keeps its dimensions. Names that no variable has are
    // ignored.
    CubeInfo copy = cube;
    for (const String& name : ElementsOf(dimensions))
      for (CubeVariable& variable : copy.variables) variable.Remove(name);
    return CopyInfoToOut(std::move(copy), out);
  });
}

HRESULT MultidimensionalInfo::RenameDimension(const char16_t* variable, const char16_t* oldName,
                                              const char16_t* newName) {
  if (View(newName).empty()) return E_INVALIDARG;
  return Guard([&]() -> HRESULT {
    bool isFound = false;
    for (CubeVariable* owner : SelectVariables(cube, variable)) {
      CubeDimension* dimension = owner->Find(View(oldName));
      if (!dimension) continue;
      // Names stay unique within a variable. Finding the same dimension again is allowed, as when
      // only the case of its name changes.
      if (const CubeDimension* present = owner->Find(View(newName)); present && present != dimension)
        return E_INVALIDARG;
      isFound = true;
      // A separate copy, because a time dimension is removed from its variable below before the
      // renamed one is added.
      CubeDimension renamed = *dimension;
      renamed.properties.Adopt(dimension->properties.Set());  // the same object, because callers may have it
      // Must run while renamed.name is still the old name, which is kept as the alias. A change of
      // case alone records none.
      if (!EqualNoCase(renamed.name, View(newName)))
        renamed.properties.Put(c_name_MdInfo_Dimension_Alias, renamed.name);
      // The unit of the source no longer applies to the values.
      if (dimension->IsTime() && !EqualNoCase(dimension->name, View(newName)) && !dimension->IsRecurring())
        DeclareStdTime(renamed);
      // Set only now, because the alias above needs the old name, and before IsTime is asked about
      // the renamed dimension.
      renamed.name = newName;
      if (!renamed.IsTime()) {
        *dimension = std::move(renamed);
      } else {  // time must be first
        owner->Remove(dimension->name);
        owner->Add(std::move(renamed));
      }
    }
    // Finding nothing to rename is S_FALSE, not an error, even for an unknown variable.
    return isFound ? S_OK : S_FALSE;
  });
}

// ---- slices

HRESULT MultidimensionalInfo::get_SliceCount(std::int32_t* out) { return SetOut(ToCount(cube.SliceCount()), out); }

HRESULT MultidimensionalInfo::GetSlices(const char16_t* variable, std::int32_t index, IArray** out) {
  return Guard([&] {
    const ComPtr<IArray> slices = MakeObjectArray();
    // An empty definition restricts nothing, so this walks all slices and filters them below. A
    // negative index asks for all of them. Indices count within a variable, so index 2 for any
    // variable can return a slice from several. No match gives an empty array.
    for (const Slice& slice : MatchSlices(cube, {}).Slices()) {
      const bool isWanted = IsAnyVariable(View(variable)) || cube.variables[slice.variable].name == View(variable);
      if (isWanted && slice.index >= 0 && (index < 0 || slice.index == index))
        slices->Add(MakeDefinition(cube.DefinitionOf(slice)).Query<IUnknown>());
    }
    return CopyToOut(slices, out);
  });
}

HRESULT MultidimensionalInfo::Subset(IMultidimensionalDefinition* definition, IMultidimensionalInfo3** out) {
  // A null definition restricts nothing. The tovi:: is needed, because the plain name would find
  // this method instead of the free function.
  return Guard([&] { return CopyInfoToOut(tovi::Subset(cube, ValueOf(definition)), out); });
}

HRESULT MultidimensionalInfo::Aggregate(IAggregationDefinition* definition, IMultidimensionalInfo3** out) {
  return GuardOut(out, [&]() -> HRESULT {
    if (!definition) return E_INVALIDARG;
    // Filled apart from the cube, so a failed aggregation neither changes this object nor returns
    // a half-built one.
    CubeInfo aggregated;
    RETURN_IF_FAILED(tovi::Aggregate(cube, ValuesOf(definition), aggregated));
    return CopyInfoToOut(std::move(aggregated), out);
  });
}

HRESULT MultidimensionalInfo::Merge(IMultidimensionalInfo* other) {
  const auto source = Query<MultidimensionalInfo>(other);
  if (!source) return E_INVALIDARG;
  return Guard([&] { cube.Add(source->cube); });
}

// Matches dimensions by name but not variables: each dimension in the other info goes to all
// variables here, and is added where absent. If two of its variables describe Z, first with 0 and
// then with 0, 10, Z ends up with 0, 10 everywhere.
HRESULT MultidimensionalInfo::Update(IMultidimensionalInfo* other) {
  const auto source = Query<MultidimensionalInfo>(other);
  if (!source) return E_INVALIDARG;
  return Guard([&] {
    // A copy, because the other info may be this object, and adding dimensions would then disturb
    // the lists being looped over.
    const CubeInfo updates = source->cube;
    for (CubeVariable& variable : cube.variables)
      for (const CubeVariable& described : updates.variables)
        for (const CubeDimension& update : described.dimensions) {
          CubeDimension* target = variable.Find(update.name);
          if (!target) target = variable.Add({.name = update.name});
          target->values = update.values;
          target->properties = update.properties;
        }
  });
}

// ---- values

HRESULT MultidimensionalInfo::ConvertDimensionText(const char16_t* dimension, const char16_t* variable,
                                                   const char16_t* text, double* out) {
  if (!out) return E_POINTER;
  const std::vector<CubeDimension*> found = SelectDimensions(cube, dimension, variable);
  DimensionValue value{};
  // The first matching dimension decides how the text is read. Of a text that means a range, only
  // the start is returned, and on failure the output isn't written.
  if (found.empty() || Failed(ParseDimensionValue(*found.front(), View(text), value))) return E_INVALIDARG;
  *out = value.start;
  return S_OK;
}

HRESULT MultidimensionalInfo::GenerateDimensionValues(const char16_t* dimension, double minimum, double maximum,
                                                      double duration, double interval, toviTimeUnits unit,
                                                      VARIANT_BOOL ranges, IDoubleArray** starts, IDoubleArray** ends) {
  if (!starts || !ends) return E_POINTER;
  *starts = *ends = nullptr;
  return Guard([&]() -> HRESULT {
    GeneratedValues how{minimum, maximum, duration, interval, unit, ranges != VARIANT_FALSE};
    // A dimension of this name in any variable supplies bounds; if there is none, the caller's
    // minimum and maximum stand.
    if (const auto found = SelectDimensions(cube, dimension, u"*"); !found.empty()) how.TakeBoundsFrom(*found.front());
    std::vector<DimensionValue> values;
    RETURN_IF_FAILED(tovi::GenerateDimensionValues(how, values));
    RETURN_IF_FAILED(CopyValuesToOut(values, starts, ends));
    // CopyValuesToOut always fills both arrays. For points the ends are released and returned as
    // null, which SetDimensionValues in turn reads as points.
    if (!how.ranges) {
      (*ends)->Release();
      *ends = nullptr;
    }
    return S_OK;
  });
}

HRESULT MultidimensionalInfo::put_Layout(std::int32_t value) {
  // Checked before the cast, so layout never takes another value from here, and a rejected one
  // leaves it unchanged.
  if (value != LayoutSlices && value != LayoutSeries) return E_INVALIDARG;
  layout = static_cast<MultidimensionalLayout>(value);
  return S_OK;
}

// ---- copies

HRESULT MultidimensionalInfo::Clone(IClone** out) {
  // Only the cube is handed on; the layout of this object is not.
  return Guard([&] { return CopyToOut(Make<MultidimensionalInfo>(cube), out); });
}

HRESULT MultidimensionalInfo::Assign(IClone* source) {
  const auto other = Query<MultidimensionalInfo>(source);
  if (!other) return E_INVALIDARG;
  return Guard([&] {
    // The copy is complete before the old cube is replaced, so an exception while copying leaves
    // the old one in place. The layout isn't taken from the source but goes back to slices.
    cube = CubeInfo(other->cube);
    layout = LayoutSlices;
  });
}

HRESULT MultidimensionalInfo::IsEqual(IClone* other, VARIANT_BOOL* out) {
  const auto info = Query<MultidimensionalInfo>(other);
  // Compares the cubes only, so a different layout doesn't matter. An object of another class is
  // unequal, not an error.
  return SetOut(ToVariantBool(info && info->cube == cube), out);
}

namespace {
// Constructed during static initialization, so no code has to call it by name.
const ClassRegistration MultidimensionalInfoClass(MultidimensionalInfo::clsid, c_xml_type_MultidimensionalInfo,
                                                  CreateObject<MultidimensionalInfo>);
}

}  // namespace tovi
