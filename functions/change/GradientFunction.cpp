// The gradient of values: from a pixel to its neighbour, or from a slice to the next one along a dimension.
#include "module/ObjectMap.h"
#include "platform/host/geometry/Projecting.h"
#include "platform/host/multidimensional/Aggregation.h"
#include "platform/host/multidimensional/SliceNames.h"
#include "platform/runtime/ErrorInfo.h"
#include "platform/toolkit/binding/BandDescriptions.h"
#include "platform/toolkit/loops/Neighbourhood.h"

namespace tovi {
namespace {

// Units by which differences are divided.
namespace gradientUnits {
constexpr const char16_t *byDefault = u"DEFAULT",  // differences are not divided
    *cellSize = u"CELLSIZE", *dimensionInterval = u"DIMENSION_INTERVAL", *hour = u"PER_HOUR", *day = u"PER_DAY",
                         *month = u"PER_MONTH", *year = u"PER_YEAR", *decade = u"PER_DECADE";
constexpr const char16_t* all[] = {byDefault, cellSize, dimensionInterval, hour, day, month, year, decade};
constexpr const char16_t* ofSpace[] = {byDefault, cellSize};
constexpr const char16_t* ofTime[] = {byDefault, hour, day, month, year, decade};
constexpr const char16_t* ofSeasons[] = {byDefault};
constexpr const char16_t* ofOtherDimensions[] = {byDefault, dimensionInterval};
}  // namespace gradientUnits

struct IGradientFunctionArguments : ArgumentsInterface {
  static constexpr GUID iid = "9E9EF810-E0A6-4A4C-867A-CDC185D98F50"_guid;
  ARGUMENT(IUnknown*, Raster, .help = u"A raster with one band.")
  ARGUMENT(String, GradientDimension, .text = u"X",
           .help =
               u"The direction of the gradient: X, Y or XY from a pixel to the next one, or a dimension of the raster, "
               u"such as StdTime, from slice to slice. Y runs southwards. If the next pixel is NoData or outside the "
               u"raster, the gradient is 0.")
  ARGUMENT(String, DenominatorUnit, .text = gradientUnits::byDefault, .texts = gradientUnits::all,
           .help =
               u"The divisor of the difference: none, the cell size (in map units, or in metres if the map is in "
               u"degrees), or the distance between slices.")
};

using Args = FunctionArguments<IGradientFunctionArguments>;

constexpr double metersPerDegree = 111000;

// Time steps in days or hours count as whole numbers if they differ by less, because dates have rounding errors.
constexpr double roundingNoise = 1e-6;

double SnapToOne(double units) { return std::fabs(units - 1) < roundingNoise ? 1 : units; }

// Returns the number of units between two times. Months and years count as one unit whatever their length. 0.083333333
// is a month in years.
double UnitsIn(double days, TextView unit) {
  const double whole = std::trunc(days + roundingNoise);
  const bool isMonth = whole >= 28 && whole <= 31;
  if (EqualNoCase(unit, gradientUnits::hour)) return SnapToOne(24 * days);
  if (EqualNoCase(unit, gradientUnits::day)) return SnapToOne(days);
  if (EqualNoCase(unit, gradientUnits::month)) return isMonth ? 1 : days / 30.5;
  if (EqualNoCase(unit, gradientUnits::year))
    return whole == 365 || whole == 366 ? 1 : isMonth ? 0.083333333 : days / 365;
  if (EqualNoCase(unit, gradientUnits::decade))
    return whole == 3650 || whole == 3660 ? 1 : isMonth ? 0.0083333333 : days / 3650;
  return 1;
}

class GradientFunction final : public RasterFunction {
 public:
  HRESULT Bind(Binding& binding) override;
  HRESULT Read(const Request& request, PixelBlock& out) const override;

 private:
  enum class Direction { X, Y, XY, AlongDimension };
  HRESULT CheckUnit(const Binding& binding) const;
  bool IsAlongTime() const {
    const CubeDimension* const along =
        m_outputSlices.variables.empty() ? nullptr : m_outputSlices.variables[0].Find(m_dimension);
    return along && along->IsTime();
  }
  HRESULT ChooseSlices(const Binding& binding, Output& output);
  HRESULT DropLastSlices(const Binding& binding);
  HRESULT MeasureCells(const Binding& binding);
  HRESULT ReadNeighbours(const Request& request, PixelBlock& out) const;
  HRESULT ReadSlices(const Request& request, PixelBlock& out) const;

  Input m_input;
  Direction m_direction = Direction::X;
  String m_dimension, m_divisorUnit;
  double m_cellWidth = 1, m_cellHeight = 1;
  CubeInfo m_inputSlices, m_outputSlices;  // for gradients along a dimension
};

HRESULT GradientFunction::Bind(Binding& binding) {
  RETURN_IF_FAILED(binding.Open(Args::Raster, m_input));
  if (m_input.BandCount() != 1) return binding.Refuse(Args::Raster, E_FAIL, u"The raster must have one band.");
  m_dimension = Args::GradientDimension(binding);
  m_divisorUnit = Args::DenominatorUnit(binding);
  m_direction = EqualNoCase(m_dimension, u"X")    ? Direction::X
                : EqualNoCase(m_dimension, u"Y")  ? Direction::Y
                : EqualNoCase(m_dimension, u"XY") ? Direction::XY
                                                  : Direction::AlongDimension;
  Output output{.values = ResultValues::NewQuantity,
                .cells = Cells::OfZoomedOutReader,
                .pixelType = m_input.PixelType() == rstF64 ? rstF64 : rstF32,
                .bands = m_direction == Direction::XY ? 2 : 1};
  RETURN_IF_FAILED(ChooseSlices(binding, output));
  RETURN_IF_FAILED(CheckUnit(binding));
  binding.NameBands({u"Band_1"});
  if (EqualNoCase(m_divisorUnit, gradientUnits::byDefault)) binding.KeepCommonUnit(UnitOf::Sums, {&m_input});
  RETURN_IF_FAILED(binding.Describe(m_input, output));
  return MeasureCells(binding);
}

// Rejects units that do not fit the direction. Recurring seasons have no distance in days.
HRESULT GradientFunction::CheckUnit(const Binding& binding) const {
  std::span<const char16_t* const> units = gradientUnits::ofSpace;
  if (m_direction == Direction::AlongDimension) units = gradientUnits::ofOtherDimensions;
  if (IsAlongTime()) {
    const bool isSeasonal = std::ranges::any_of(m_outputSlices.variables, [this](const CubeVariable& variable) {
      return RECURRING(variable.Find(m_dimension)->values.front().start);
    });
    units = isSeasonal ? gradientUnits::ofSeasons : std::span<const char16_t* const>(gradientUnits::ofTime);
  }
  if (ContainsNoCase(units, m_divisorUnit)) return S_OK;
  return binding.Refuse(Args::DenominatorUnit, E_GRADIENT_UNIT,
                        u"A gradient along " + m_dimension + u" takes " + Join(units, u", ") + u".");
}

// If the raster has no slices, the host may pass them as an argument.
HRESULT GradientFunction::ChooseSlices(const Binding& binding, Output& output) {
  ComPtr<MultidimensionalInfo> slices = m_input.raster->Slices();
  const bool hasSlices = slices != nullptr;
  if (!slices) slices = InformationOf(ObjectOf<IUnknown>(binding.arguments.Value(u"MultidimensionalInfo")));
  if (slices) m_inputSlices = m_outputSlices = slices->cube;
  if (m_direction == Direction::AlongDimension) {
    RETURN_IF_FAILED(DropLastSlices(binding));
    output.choosesSlices = true;
  } else if (hasSlices || !slices) {
    return S_OK;
  }
  output.slices = Make<MultidimensionalInfo>(m_outputSlices);
  return S_OK;
}

// The gradient between two slices belongs to the first one, so the last slice has none.
HRESULT GradientFunction::DropLastSlices(const Binding& binding) {
  std::erase_if(m_outputSlices.variables, [&](const CubeVariable& variable) { return !variable.Find(m_dimension); });
  if (m_outputSlices.variables.empty())
    return binding.Refuse(Args::GradientDimension, E_GRADIENT_DIMENSION, NoSuchDimension(m_inputSlices, m_dimension));
  for (CubeVariable& variable : m_outputSlices.variables) {
    CubeDimension& dimension = *variable.Find(m_dimension);
    std::vector<DimensionValue> values = dimension.values;
    if (!values.empty()) values.pop_back();
    dimension.PutValues(std::move(values));
  }
  std::erase_if(m_outputSlices.variables, [](const CubeVariable& variable) { return variable.SliceCount() == 0; });
  return m_outputSlices.variables.empty() ? binding.Refuse(/*argument=*/nullptr, E_EMPTY_SELECTION) : S_OK;
}

// Cells in degrees are measured at the equator of the Earth, or of another planet.
HRESULT GradientFunction::MeasureCells(const Binding& binding) {
  if (m_direction == Direction::AlongDimension || !EqualNoCase(m_divisorUnit, gradientUnits::cellSize)) return S_OK;
  ComPtr<ISpatialReference> reference;
  binding.info->get_SpatialReference(&reference);
  ComPtr<IPnt> cellSize;
  binding.info->get_CellSize(&cellSize);
  const NumberPair cell = cellSize ? CoordsOf(cellSize) : NumberPair{};
  if (!(cell.x > 0 && cell.y > 0)) return binding.Refuse(Args::Raster, E_CELL_SIZE);
  const double unit = IsGeographic(reference) ? metersPerDegree * RadiusRelativeToEarth(reference) : 1;
  m_cellWidth = cell.x * unit;
  m_cellHeight = cell.y * unit;
  return S_OK;
}

HRESULT GradientFunction::Read(const Request& request, PixelBlock& out) const {
  return m_direction == Direction::AlongDimension ? ReadSlices(request, out) : ReadNeighbours(request, out);
}

// The gradient is the change per cell of the raster, while neighbours on the reader's grid may be several cells apart.
// It is 0 if the neighbour is NoData or outside the raster.
HRESULT GradientFunction::ReadNeighbours(const Request& request, PixelBlock& out) const {
  const bool isPerCell = EqualNoCase(m_divisorUnit, gradientUnits::cellSize), isSingle = m_input.PixelType() == rstF32;
  const Grid &inputGrid = m_input.raster->view.grid, &requested = request.grid;
  const double width = (isPerCell ? m_cellWidth : 1) * (requested.CellWidth() / inputGrid.CellWidth()),
               height = (isPerCell ? m_cellHeight : 1) * (requested.CellHeight() / inputGrid.CellHeight());
  // Corrects for the latitude: degrees of longitude shrink towards the poles, and world maps stretch.
  std::vector<NumberPair> latitudeFactors(static_cast<std::size_t>(out.Height()), {1, 1});
  if (isPerCell) {
    const MapStretch stretch(inputGrid.reference);
    const bool isInDegrees = IsGeographic(inputGrid.reference);
    for (std::size_t row = 0; row < latitudeFactors.size(); ++row) {
      const double y = request.Y(static_cast<double>(row) + 0.5);
      if (isInDegrees) latitudeFactors[row].x = std::cos(y * std::numbers::pi / 180);
      else latitudeFactors[row] = {1 / stretch.At(y).x, 1 / stretch.At(y).y};
    }
  }
  const Direction direction = m_direction;  // so that the lambda does not capture `this`
  const Border border(direction == Direction::Y ? 0 : 1, direction == Direction::X ? 0 : 1);
  return MapWindows(FirstBandOf(m_input), request, out, border, Store::TruncateWrap,
                    [=, rows = latitudeFactors.data()](CellsAround<double> cells, At at) {
                      // With XY, the first band has the gradient along X, and the second the one along Y.
                      const bool isDown = direction == Direction::Y || at.band == 1;
                      const double next = isDown ? cells(0, 1) : cells(1, 0);
                      const double difference = next == next ? next - cells(0, 0) : 0;  // NaN: no neighbour
                      const NumberPair& factor = rows[at.row];
                      return (isSingle ? static_cast<float>(difference) : difference) /
                             (isDown ? height * factor.y : width * factor.x);
                    });
}

// A block can only contain one slice: the first one that the reader requests.
HRESULT GradientFunction::ReadSlices(const Request& request, PixelBlock& out) const {
  const SliceDefinition requested = request.reader ? request.reader->view.slices : SliceDefinition();
  const std::vector<Slice> first = MatchSlices(m_outputSlices, requested).Slices(/*limit=*/1);
  if (first.empty()) {
    out.Clear();
    return S_OK;
  }
  const CubeVariable& variable = *m_inputSlices.Find(m_outputSlices.variables[first[0].variable].name);
  Slice slice{.variable = static_cast<std::size_t>(&variable - m_inputSlices.variables.data()),
              .values = first[0].values,
              .index = SliceDefinition::noIndex};
  const CubeDimension& dimension = *variable.Find(m_dimension);
  const auto along = static_cast<std::size_t>(&dimension - variable.dimensions.data());
  const std::size_t position = slice.values[along];
  const auto startOf = StartsOf(dimension);
  const double interval = startOf(dimension.values[position + 1]) - startOf(dimension.values[position]);
  if (interval == 0)
    return ChainError(E_FAIL, {}, Args::GradientDimension, u"Two slices have the same value of the dimension.");

  ComPtr<PixelBlock> blocks[2];
  for (ComPtr<PixelBlock>& block : blocks) {
    const Input input = m_input.Copy();
    input.raster->view.slices = m_inputSlices.DefinitionOf(slice);
    RETURN_IF_FAILED(input.ReadNewBlock(request, out, /*bands=*/1, m_input.PixelType(), block));
    ++slice.values[along];
  }
  const bool isPerInterval = EqualNoCase(m_divisorUnit, gradientUnits::dimensionInterval);
  const double divisor = IsAlongTime() ? UnitsIn(interval, m_divisorUnit) : isPerInterval ? interval : 1;
  return MapValues({*blocks[0], *blocks[1]}, request, out, Store::TruncateWrap,
                   [divisor](double now, double next) { return (next - now) / divisor; });
}

constexpr FunctionClass about{
    .clsid = "29386868-E5E9-461C-976B-557590490C09"_guid,
    .name = u"GradientFunction",
    .description = u"Computes gradient on a given dimension.",
    .help = u"Gradient: the change from pixel to pixel, or over time or depth.",
    .firstDocumentVersion = 11,
    .streamVersions = {{.sinceDocumentVersion = 12}},
    .inputPropertiesNotPassedOn = bandDescriptions,
    .dataTypeProperty = c_value_Scientific,
};

const FunctionEntry<about, Args, GradientFunction> entry({.clsid = "4E5B6AD3-48ED-47BA-BB7D-4C021923563A"_guid,
                                                          .supportsErrorInfo = false});

}  // namespace
}  // namespace tovi
