#include "platform/toolkit/binding/LevelUnits.h"

#include "platform/host/geometry/Units.h"
#include "platform/toolkit/arguments/Opening.h"
#include "platform/toolkit/arguments/TypedArguments.h"
#include "platform/toolkit/binding/RasterFunction.h"

namespace tovi {
namespace {

struct ConvertedDimension {
  String name, unit;            // the unit in which it is shown
  double size;                  // size of the dimension's own unit, in the unit in which it is shown
  std::set<double> shown, own;  // levels of the first raster, and of this one
};

const CubeDimension* FindLevels(const CubeInfo& cube, TextView name) {
  for (const CubeVariable& variable : cube.variables)
    if (const CubeDimension* const found = variable.Find(name); found && !found->IsTime()) return found;
  return nullptr;
}

std::set<double> NumbersOn(const CubeInfo& cube, TextView name) {
  std::set<double> numbers;
  for (const CubeVariable& variable : cube.variables)
    if (const CubeDimension* const dimension = variable.Find(name))
      for (const DimensionValue& value : dimension->values)
        for (const double number : {value.start, value.end, value.centre})
          if (!std::isnan(number)) numbers.insert(number);
  return numbers;
}

std::vector<ConvertedDimension> FindOtherUnits(const CubeInfo& first, const CubeInfo& other) {
  std::vector<ConvertedDimension> found;
  for (const CubeVariable& variable : other.variables)
    for (const CubeDimension& dimension : variable.dimensions) {
      const CubeDimension* const same = dimension.IsTime() ? nullptr : FindLevels(first, dimension.name);
      if (!same || std::ranges::count(found, dimension.name, &ConvertedDimension::name) > 0) continue;
      const String unit = same->properties.Text(c_name_MdInfo_Dimension_Unit),
                   own = dimension.properties.Text(c_name_MdInfo_Dimension_Unit);
      if (const double size = SizeInUnit(own, unit); size > 0 && !AreSameUnits(own, unit))
        found.push_back({dimension.name, unit, size, NumbersOn(first, same->name), NumbersOn(other, dimension.name)});
    }
  return found;
}

// Converts a number. If only rounding separates the result from a known number, returns the known one.
double Convert(double value, double factor, const std::set<double>& known) {
  const double converted = value * factor, rounding = std::fabs(converted) * 1e-6;
  const auto near = known.lower_bound(converted - rounding);
  return near != known.end() && *near <= converted + rounding ? *near : converted;
}
void Convert(std::vector<DimensionValue>& values, double factor, const std::set<double>& known) {
  for (DimensionValue& value : values)
    for (double* const number : {&value.start, &value.end, &value.centre}) *number = Convert(*number, factor, known);
}

struct Args : ArgumentsInterface {
  ARGUMENT_WITHOUT_ACCESSORS(IUnknown*, Raster)
  ARGUMENT_WITHOUT_ACCESSORS(IUnknown*, Like)  // the raster with the wanted units
};

class LevelUnitsFunction final : public RasterFunction {
 public:
  HRESULT Bind(Binding& binding) override {
    ComPtr<Raster> like;
    RETURN_IF_FAILED(binding.Open(Args::Raster, m_input));
    RETURN_IF_FAILED(OpenRaster(Args::Like.Value(binding), like));
    const ComPtr<MultidimensionalInfo> first = like->Slices(), slices = m_input.raster->Slices();
    if (!first || !slices) return binding.Refuse(Args::Raster, E_NOT_MULTIDIMENSIONAL);
    m_dimensions = FindOtherUnits(first->cube, slices->cube);
    const auto shown = Make<MultidimensionalInfo>(slices->cube);
    for (CubeVariable& variable : shown->cube.variables)
      for (const ConvertedDimension& converted : m_dimensions)
        if (CubeDimension* const dimension = variable.Find(converted.name)) {
          Convert(dimension->values, converted.size, converted.shown);
          dimension->properties.Put(c_name_MdInfo_Dimension_Unit, Variant(converted.unit));
        }
    return binding.Describe(m_input,
                            {.values = ResultValues::AllFromInput, .slices = shown, .onlyRequestedBands = true});
  }

  HRESULT Read(const Request& request, PixelBlock& out) const override {
    if (!request.reader) return m_input.Read(request, out);
    const ComPtr<Raster> reader = request.reader->Copy();
    for (SliceDefinition::Entry& entry : reader->view.slices.entries)
      for (const ConvertedDimension& converted : m_dimensions)
        if (EqualNoCase(entry.dimension, converted.name)) Convert(entry.values, 1 / converted.size, converted.own);
    return m_input.Read({request.column, request.row, reader, request.grid}, out);
  }

 private:
  Input m_input;
  std::vector<ConvertedDimension> m_dimensions;
};

constexpr FunctionClass about{
    .clsid = GuidOfName(u"LevelUnits"),
    .name = u"LevelUnits",
    .title = u"Level Units Function",
    .description = u"Shows levels in the unit of another raster.",
    .make = MakeFunction<LevelUnitsFunction>,
    .rows = rowsOf<Args>,
    .isListedForUsers = false,
};
const ClassRegistration entry(about.clsid, about.name, FunctionRow<about>.create);

}  // namespace

HRESULT ConvertLevelsToUnitsOf(const Raster& first, Raster& other) {
  const ComPtr<MultidimensionalInfo> like = first.Slices(), otherSlices = other.Slices();
  if (!like || !otherSlices || FindOtherUnits(like->cube, otherSlices->cube).empty()) return S_FALSE;
  ComPtr<Raster> shown;
  RETURN_IF_FAILED(ApplyFunction({u"LevelUnits", {{u"Raster", other.Copy()}, {u"Like", first.Copy()}}}, shown));
  other.view.bands = shown->view.bands;
  other.view.transform = shown->view.transform;
  other.view.slices = shown->view.slices;
  return S_OK;
}

}  // namespace tovi
