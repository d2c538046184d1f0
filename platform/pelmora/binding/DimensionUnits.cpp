#include "platform/pelmora/binding/DimensionUnits.h"

#include "platform/host/geometry/Units.h"
#include "platform/host/multidimensional/Aggregation.h"
#include "platform/pelmora/arguments/Opening.h"
#include "platform/pelmora/arguments/TypedArguments.h"
#include "platform/pelmora/binding/RasterFunction.h"

namespace tovi {
namespace {

// A dimension that two cubes name differently, or count in different units.
struct Restated {
  String own, shown;              // the other cube's name, and that of the first
  String unit;                    // of the first cube; empty where both count alike
  double size;                    // of the other cube's unit, in that
  std::set<double> first, other;  // the numbers that the cubes have
};

const CubeDimension* FindDimension(const CubeInfo& cube, TextView name) {
  for (const CubeVariable& variable : cube.variables)
    if (const CubeDimension* const found = variable.Find(name)) return found;
  return nullptr;
}

// What a dimension measures, in the words of climate and forecast data. Empty where the file does not tell. Months of
// any year meet times in their own way.
String QuantityOf(const CubeDimension& dimension) {
  if (AsSeasons(dimension).IsTime()) return {};
  if (const String stated = dimension.properties.Text(u"standard_name"); !stated.empty()) return stated;
  const String unit = dimension.properties.Text(c_name_MdInfo_Dimension_Unit);
  if (SizeInUnit(unit, u"Pa") > 0) return u"air_pressure";
  const bool isDownward = EqualNoCase(dimension.properties.Text(u"positive"), u"down");
  return isDownward && SizeInUnit(unit, u"m") > 0 ? u"depth" : u"";
}

// The only one that measures the same. Files call depths "depth", "lev" or "deptht".
const CubeDimension* FindQuantity(const CubeInfo& cube, const String& quantity) {
  const CubeDimension* found = nullptr;
  for (const CubeVariable& variable : cube.variables)
    for (const CubeDimension& dimension : variable.dimensions) {
      if (quantity.empty() || QuantityOf(dimension) != quantity) continue;
      if (found && found->name != dimension.name) return nullptr;
      found = &dimension;
    }
  return found;
}

// The first cube's dimension that another one's is the same as.
const CubeDimension* FindLike(const CubeInfo& first, const CubeInfo& other, const CubeDimension& dimension) {
  if (dimension.IsTime()) return nullptr;
  if (const CubeDimension* const found = FindDimension(first, dimension.name)) return found;
  const String quantity = QuantityOf(dimension);
  const CubeDimension* const found = FindQuantity(other, quantity) ? FindQuantity(first, quantity) : nullptr;
  return found && !FindDimension(other, found->name) ? found : nullptr;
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

std::vector<Restated> DifferingDimensions(const CubeInfo& first, const CubeInfo& other) {
  std::vector<Restated> found;
  for (const CubeVariable& variable : other.variables)
    for (const CubeDimension& dimension : variable.dimensions) {
      const CubeDimension* const like = FindLike(first, other, dimension);
      if (!like || std::ranges::find(found, dimension.name, &Restated::own) != found.end()) continue;
      const String unit = like->properties.Text(c_name_MdInfo_Dimension_Unit),
                   own = dimension.properties.Text(c_name_MdInfo_Dimension_Unit);
      const bool areAlike = !NamesUnit(unit) || !NamesUnit(own) || AreSameUnits(unit, own);
      const double size = areAlike ? 1 : SizeInUnit(own, unit);
      const bool isNamedAlike = like->AnswersTo(dimension.name);
      if (size > 0 && !(areAlike && isNamedAlike))
        found.push_back({dimension.name, isNamedAlike ? dimension.name : like->name, areAlike ? String() : unit, size,
                         NumbersOn(first, like->name), NumbersOn(other, dimension.name)});
    }
  return found;
}

// A product that is one of the known numbers but for its rounding, is that number.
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
  ARGUMENT_ROW(IUnknown*, Raster)
  ARGUMENT_ROW(IUnknown*, Like)
};

// It is applied to what functions have opened, so that it stands in no document.
class DimensionUnitsFunction final : public RasterFunction {
 public:
  HRESULT Bind(Binding& binding) override {
    ComPtr<Raster> like;  // only its dimensions count
    RETURN_IF_FAILED(binding.Open(Args::Raster, m_input));
    RETURN_IF_FAILED(OpenRaster(Args::Like.Value(binding), like));
    const ComPtr<MultidimensionalInfo> first = like->Slices(), own = m_input.raster->Slices();
    if (!first || !own) return binding.Refuse(Args::Raster, E_NOT_MULTIDIMENSIONAL);
    m_dimensions = DifferingDimensions(first->cube, own->cube);
    const auto shown = Make<MultidimensionalInfo>(own->cube);
    for (CubeVariable& variable : shown->cube.variables)
      for (const Restated& restated : m_dimensions) {
        CubeDimension* const dimension = variable.Find(restated.own);
        if (!dimension) continue;
        if (restated.shown != restated.own) {
          dimension->name = restated.shown;
          dimension->properties.Put(c_name_MdInfo_Dimension_Alias, Variant(restated.own));
        }
        if (restated.unit.empty()) continue;
        Convert(dimension->values, restated.size, restated.first);
        dimension->properties.Put(c_name_MdInfo_Dimension_Unit, Variant(restated.unit));
      }
    RETURN_IF_FAILED(binding.Describe(m_input, {.numbers = Numbers::All, .picksBands = true}));
    return binding.info->put_MdInfo(shown->Identity());
  }

  HRESULT Read(const Request& request, PixelBlock& out) const override {
    if (!request.output) return m_input.Read(request, out);
    const ComPtr<Raster> reader = request.output->Copy();
    for (SliceDefinition::Entry& entry : reader->view.slices.entries)
      for (const Restated& restated : m_dimensions) {
        if (!EqualNoCase(entry.dimension, restated.shown) && !EqualNoCase(entry.dimension, restated.own)) continue;
        entry.dimension = restated.own;
        if (!restated.unit.empty()) Convert(entry.values, 1 / restated.size, restated.other);
        break;
      }
    return m_input.Read({request.column, request.row, reader, request.grid}, out);
  }

 private:
  Input m_input;
  std::vector<Restated> m_dimensions;
};

constexpr FunctionClass about{
    .clsid = GuidOfName(u"DimensionUnits"),
    .name = u"DimensionUnits",
    .title = u"Dimension Units Function",
    .description = u"Shows dimensions under the names and in the units of another raster.",
    .make = MakeFunction<DimensionUnitsFunction>,
    .rows = rowsOf<Args>,
    .isOffered = false,
};

const LayerClass entry(about.clsid, about.name, FunctionRow<about>.create);

}  // namespace

HRESULT TakeDimensionUnitsOf(const Raster& first, Raster& other) {
  const ComPtr<MultidimensionalInfo> like = first.Slices(), own = other.Slices();
  if (!like || !own || DifferingDimensions(like->cube, own->cube).empty()) return S_FALSE;
  ComPtr<Raster> shown;
  RETURN_IF_FAILED(ApplyFunction({u"DimensionUnits", {{u"Raster", other.Copy()}, {u"Like", first.Copy()}}}, shown));
  // What the view says of cells and methods stays with it.
  other.view.bands = shown->view.bands;
  other.view.transform = shown->view.transform;
  other.view.slices = shown->view.slices;
  return S_OK;
}

}  // namespace tovi
