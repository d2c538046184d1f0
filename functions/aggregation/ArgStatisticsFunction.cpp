// Returns which raster or band has the largest, smallest, median or given value, or how many values are in a range.
#include "functions/aggregation/ArgStatisticsFunctionArguments.h"
#include "functions/aggregation/StackStatistics.h"
#include "module/ObjectMap.h"
#include "platform/host/multidimensional/Aggregation.h"
#include "platform/host/stored/UncachedRead.h"
#include "platform/toolkit/binding/MainVariable.h"
#include "platform/toolkit/inputs/Parts.h"

namespace tovi {
namespace {

using Args = ArgStatisticsFunctionArguments;

// An input, and the position of its first band. The next bands have the next positions.
struct PlacedInput {
  Input input;
  std::int32_t position;
};

// Where a raster that is fixed to one slice lies on a dimension.
struct SliceCoordinate {
  const CubeDimension* dimension = nullptr;  // null for other rasters
  double value = noNumber;
};
// Returns the coordinate on the named dimension or, if the name is empty, on the first one.
SliceCoordinate CoordinateOf(const Raster& raster, TextView name) {
  const BasicRasterDataset* const dataset = raster.view.Dataset();
  if (!raster.view.slicesAreFixed || !dataset || !dataset->About().slices) return {};
  const CubeInfo& cube = dataset->About().slices->cube;
  const std::vector<Slice> selected = MatchSlices(cube, raster.view.slices).Slices(/*limit=*/1);
  if (selected.empty()) return {};
  const std::vector<CubeDimension>& dimensions = cube.variables[selected[0].variable].dimensions;
  for (std::size_t i = 0; i < dimensions.size(); ++i)
    if (name.empty() || dimensions[i].IsCalled(name))
      return {&dimensions[i], StartsOf(dimensions[i])(dimensions[i].values[selected[0].values[i]])};
  return {};
}

// Returns the date of a raster without slices; noNumber if it states none.
double AcquisitionDateOf(const Raster& raster) {
  Variant date = raster.Property(c_name_AcquisitionDate);
  return !IsEmpty(date) && Succeeded(date.ChangeType(VT_DATE)) ? date.dblVal : noNumber;
}

HRESULT ReadLayers(const StackStatistic& statistic, const std::vector<PlacedInput>& inputs, const Request& request,
                   PixelBlock& out) {
  constexpr std::int64_t mostBytes = 64 << 20;  // for all layers, per reading thread
  std::int64_t bytesOfPixel = 0;
  for (const PlacedInput& layer : inputs)
    bytesOfPixel += layer.input.BandCount() * static_cast<std::int64_t>(PixelSize(layer.input.PixelType()));
  std::vector<ComPtr<PixelBlock>> blocks(inputs.size());  // reused, since most parts have the same size
  return ReadInParts(
      request, out, PartSizeWithin(mostBytes, bytesOfPixel), [&](const Request& part, PixelBlock& block) {
        // Caching is useless if many files take turns.
        const UncachedRead uncached(bytesOfPixel * block.Count());
        std::vector<StackLayer> layers;
        for (std::size_t i = 0; i < inputs.size(); ++i) {
          const auto& [input, position] = inputs[i];
          if (!blocks[i] || blocks[i]->Width() != block.Width() || blocks[i]->Height() != block.Height())
            blocks[i] = PixelBlock::ForReading(block.Width(), block.Height(), input.BandCount(), input.PixelType());
          blocks[i]->SetAllValid();
          RETURN_IF_FAILED(input.Read(part, *blocks[i]));
          for (std::int32_t band = 0; band < input.BandCount(); ++band)
            layers.push_back({*blocks[i], band, position + band});
        }
        return ComputeStackStatistic(statistic, layers, block);
      });
}

class ArgStatisticsFunction final : public RasterFunction {
 public:
  HRESULT Bind(Binding& binding) override;
  HRESULT Read(const Request& request, PixelBlock& out) const override;
  std::int32_t SliceCount() const { return m_sliceCount; }

 private:
  HRESULT ReadArguments(const Binding& binding);
  bool UsesRange() const { return m_statistic.type == toviLongestRun || m_statistic.type == toviRangeCount; }
  HRESULT ChooseInputType(const Binding& binding);
  // Returns the slices that are compared with each other; null if the output keeps them.
  ComPtr<MultidimensionalInfo> StackedSlices(const Input& input) const {
    return m_keepsSlices ? nullptr : input.raster->Slices();
  }
  HRESULT ChooseSlices(Binding& binding, ComPtr<MultidimensionalInfo>& output);
  void ReturnValuesOf(const CubeDimension& dimension);
  void DescribeValues(Binding& binding) const;
  bool GivesUndefinedClass() const;
  bool HasMeans() const;
  void WarnOfAmbiguousTies(const Binding& binding) const;
  void WarnOfSharedPositions(const Binding& binding) const;
  std::int64_t StackLength() const;
  rstPixelType OutputType() const;
  SeriesAxis AxisIn(const Input& input, const Request& request) const;
  std::vector<PlacedInput> Layers(const Request& request, std::vector<double>& values) const;

  std::vector<Input> m_inputs;
  StackStatistic m_statistic;
  // For multidimensional rasters. Without a dimension, all slices of a variable are one stack.
  std::int32_t m_sliceCount = 0;
  String m_dimension;
  bool m_keepsSlices = false, m_givesDimensionValues = false, m_isAlongTime = false, m_givesDates = false;
  CubeDimension m_returnedDimension;  // the dimension whose values are returned
  String m_unit;                      // of the dimension's values, if they are returned
};

HRESULT ArgStatisticsFunction::Bind(Binding& binding) {
  RETURN_IF_FAILED(ReadArguments(binding));
  RETURN_IF_FAILED(binding.OpenList(Args::Rasters, m_inputs));
  RETURN_IF_FAILED(binding.ShareGrid(m_inputs, {.sharesSlices = m_keepsSlices}));
  RETURN_IF_FAILED(SharePacking(binding, m_inputs));
  RETURN_IF_FAILED(ChooseInputType(binding));
  Output output{.bands = 1, .pixelDecision = PixelDecision::Results};
  if (!m_keepsSlices) RETURN_IF_FAILED(ChooseSlices(binding, output.slices.emplace()));
  output.values = HasMeans() ? ResultValues::NewQuantity : ResultValues::Codes;
  output.pixelType = OutputType();
  if (!m_unit.empty()) output.unit = m_unit;
  binding.NameBands({u"Band_1"});  // because the output shows none of the input's wavelengths
  RETURN_IF_FAILED(binding.Describe(m_inputs.front(), output));
  DescribeValues(binding);
  WarnOfAmbiguousTies(binding);
  WarnOfSharedPositions(binding);
  return S_OK;
}

// Makes the output contain values of this dimension, like dates, instead of positions.
void ArgStatisticsFunction::ReturnValuesOf(const CubeDimension& dimension) {
  const bool isRecurring = To<bool>(dimension.properties.Get(c_name_MdInfo_Dimension_Recurring));
  m_givesDimensionValues = true;
  m_isAlongTime = dimension.IsTime();
  m_givesDates = m_isAlongTime && !isRecurring;
  m_unit = m_givesDates    ? String(unitOfStdTime)
           : m_isAlongTime ? String()
                           : dimension.properties.Text(c_name_MdInfo_Dimension_Unit);
  m_returnedDimension = dimension;
}

// Warns if the code for ties is also a position, like 100 in a series of 120 days.
void ArgStatisticsFunction::WarnOfAmbiguousTies(const Binding& binding) const {
  const std::int32_t code = m_statistic.undefinedClass;
  if (!GivesUndefinedClass() || m_givesDimensionValues || code >= StackLength()) return;
  binding.Warn(
      FormatString(u"%d is a position, and also the code for ties. UndefinedClass=-1 makes ties NoData.", code));
}

// Warns if several multidimensional inputs follow each other in time, because positions start at 0 in each input.
void ArgStatisticsFunction::WarnOfSharedPositions(const Binding& binding) const {
  const bool givesPositions = m_statistic.type <= toviArgMedian || m_statistic.type == toviOccurrence;
  if (m_keepsSlices || !givesPositions) return;
  std::vector<DimensionValue> periods;
  for (const Input& input : m_inputs) {
    const ComPtr<MultidimensionalInfo> slices = input.raster->Slices();
    const CubeDimension* const times = slices ? slices->cube.variables.front().Find(c_name_StdTime) : nullptr;
    if (times && times->values.size() > 1) periods.push_back({times->values.front().start, times->values.back().end});
  }
  const auto areApart = [](const DimensionValue& a, const DimensionValue& b) {
    return a.end < b.start || b.end < a.start;
  };
  if (std::ranges::adjacent_find(periods, areApart) != periods.end())
    binding.Warn(u"Positions start at 0 in each raster. Use Rasters='a.nc;b.nc' to read the files as one series.");
}

// Whether pixels may get the code for ties (UndefinedClass) among their results.
bool ArgStatisticsFunction::GivesUndefinedClass() const {
  constexpr toviArgStatisticsType withTies[] = {toviArgMax,      toviArgMin,      toviOccurrence,
                                                toviArgMaxValue, toviArgMinValue, toviOccurrenceValue};
  return m_statistic.undefinedClass >= 0 && m_statistic.allowsTies &&
         std::ranges::find(withTies, m_statistic.type) != std::end(withTies);
}

// Whether results can be averaged, like counts, dates and depths. Positions, months and the code for ties cannot.
bool ArgStatisticsFunction::HasMeans() const {
  const bool isRecurring = m_isAlongTime && !m_givesDates;
  return UsesRange() || (m_givesDimensionValues && !isRecurring && !GivesUndefinedClass());
}

void ArgStatisticsFunction::DescribeValues(Binding& binding) const {
  if (!m_givesDates) return;
  binding.DefineKeyProperty(c_name_DataType, Variant(m_dimension));  // tells hosts that the pixels are dates
  if (m_statistic.type != toviArgMedianValue)
    binding.DefineKeyProperty(Args::UndefinedClass, Variant(m_statistic.undefinedClass));
}

HRESULT ArgStatisticsFunction::ReadArguments(const Binding& binding) {
  const StackStatistic defaults;
  binding.Typed<IArgStatisticsFunctionArguments>()->get_ArgStatisticsType(&m_statistic.type);
  if (m_statistic.type < toviArgMax || m_statistic.type > toviOccurrenceValue)
    return binding.Refuse(Args::ArgStatisticsType, E_NOTIMPL);
  m_statistic.low = Args::MinValue.IfGiven(binding).value_or(defaults.low);
  m_statistic.high = Args::MaxValue.IfGiven(binding).value_or(defaults.high);
  if (UsesRange() && m_statistic.low > m_statistic.high) return binding.Refuse(Args::MinValue, E_INVALIDARG);
  m_statistic.searchedValue = Args::WantedValue.IfGiven(binding).value_or(defaults.searchedValue);
  m_statistic.comparison = Args::ComparisonType(binding);
  m_statistic.undefinedClass = Args::UndefinedClass(binding);
  m_statistic.usesLastOccurrence = Args::UseLastOccurrence(binding);
  m_statistic.allowsTies = Args::AllowTies(binding);
  m_statistic.ignoresNoData = Args::IgnoreNoData(binding);
  m_keepsSlices = Args::KeepSlices(binding);
  return S_OK;
}

// Chooses a type that can hold the values of all inputs. In a narrower type, different values could become equal.
HRESULT ArgStatisticsFunction::ChooseInputType(const Binding& binding) {
  rstPixelType type = m_inputs.front().PixelType();
  for (const Input& input : m_inputs) {
    if (!IsReal(input.PixelType())) return binding.Refuse(Args::Rasters, E_NOTIMPL);
    if (!Holds(type, input.PixelType())) type = CommonPixelType(type, input.PixelType());
  }
  for (const Input& input : m_inputs) {
    input.raster->view.pixelType = type;
    if (m_statistic.precision.IsExact()) m_statistic.precision = PixelPrecision(*input.raster);
  }
  return S_OK;
}

// The output keeps the other dimensions of the first raster that has slices.
HRESULT ArgStatisticsFunction::ChooseSlices(Binding& binding, ComPtr<MultidimensionalInfo>& output) {
  const toviArgStatisticsType type = m_statistic.type;
  const bool returnsValues = type == toviOccurrenceValue || (type >= toviArgMaxValue && type <= toviArgMedianValue);
  const auto first = std::ranges::find_if(m_inputs, [](const Input& input) { return input.raster->Slices(); });
  if (first == m_inputs.end()) {
    const SliceCoordinate coordinate = CoordinateOf(*m_inputs.front().raster, Args::Dimension(binding));
    if (!coordinate.dimension && !Args::Dimension(binding).empty())
      return binding.Refuse(
          Args::Dimension, E_INVALIDARG,
          FormatString(u"The rasters have no dimension %s. RasterCollection joins dated files to a series.",
                       Args::Dimension(binding)));
    if (coordinate.dimension && returnsValues) {
      m_dimension = coordinate.dimension->name;
      ReturnValuesOf(*coordinate.dimension);
    }
    return S_OK;
  }
  CubeInfo cube = first->raster->Slices()->cube;
  m_sliceCount = static_cast<std::int32_t>(cube.SliceCount());
  if (m_sliceCount > 0 && first->BandCount() > 1)
    return binding.Refuse(Args::Rasters, E_INVALIDARG, u"It has several bands. Select one with ExtractBand.");
  m_dimension = Args::Dimension(binding);
  for (const CubeVariable& variable : cube.variables)
    if (m_dimension.empty() && returnsValues && !variable.dimensions.empty())
      m_dimension = variable.dimensions.front().name;
  m_givesDimensionValues = returnsValues && !m_dimension.empty();
  if (m_dimension.empty()) {
    WarnOfJoinedDimensions(binding, cube);
    for (CubeVariable& variable : cube.variables) variable.dimensions.clear();
    if (cube.variables.size() > 1) output = Make<MultidimensionalInfo>(std::move(cube));
    return S_OK;
  }

  bool isFound = false;
  for (CubeVariable& variable : cube.variables) {
    const CubeDimension* const dimension = variable.Find(m_dimension);
    if (!dimension) continue;
    if (!isFound && m_givesDimensionValues) ReturnValuesOf(*dimension);
    isFound = true;
    variable.dimensions.erase(variable.dimensions.begin() + (dimension - variable.dimensions.data()));
  }
  if (!isFound) return binding.Refuse(Args::Dimension, E_INVALIDARG, NoSuchDimension(cube, m_dimension));
  // Variables without another dimension are single layers now. Readers can still choose between them.
  if (cube.SliceCount() > 0 || cube.variables.size() > 1) output = Make<MultidimensionalInfo>(std::move(cube));
  return S_OK;
}

// Returns the maximum number of values per pixel.
std::int64_t ArgStatisticsFunction::StackLength() const {
  std::int64_t length = 0;
  for (const Input& input : m_inputs) {
    const ComPtr<MultidimensionalInfo> slices = StackedSlices(input);
    std::size_t longest = 1;
    if (slices)
      for (const CubeVariable& variable : slices->cube.variables) {
        const CubeDimension* const along = variable.Find(m_dimension);
        if (along) longest = std::max(longest, along->values.size());
        else if (m_dimension.empty()) longest = std::max(longest, static_cast<std::size_t>(variable.SliceCount()));
      }
    length += input.BandCount() * static_cast<std::int64_t>(longest);
  }
  return length;
}

// The type must hold all positions and the code for ties. Hosts expect 16 bits if the first input has many slices.
rstPixelType ArgStatisticsFunction::OutputType() const {
  if (m_givesDimensionValues) return rstF64;
  const std::int64_t length =
      std::max<std::int64_t>(StackLength(), GivesUndefinedClass() ? m_statistic.undefinedClass : 0);
  if (length > std::numeric_limits<std::int16_t>::max()) return rstS32;
  const std::int64_t expected =
      std::int64_t{m_inputs.front().BandCount()} * std::max(m_sliceCount, 1) * std::ssize(m_inputs);
  return std::max(length, expected) < 256 ? rstU8 : rstS16;
}

SeriesAxis ArgStatisticsFunction::AxisIn(const Input& input, const Request& request) const {
  return m_dimension.empty() ? AllSlicesOf(input, request) : AxisOf(input, m_dimension, request);
}

HRESULT ArgStatisticsFunction::Read(const Request& request, PixelBlock& out) const {
  StackStatistic statistic = m_statistic;
  if (m_sliceCount == 0 || m_inputs.size() > 1) {
    const std::vector<PlacedInput> layers = Layers(request, statistic.valuesOfPositions);
    return ReadLayers(statistic, layers, request, out);
  }
  const SeriesAxis axis = AxisIn(m_inputs.front(), request);
  if (m_givesDimensionValues)
    std::ranges::transform(axis.values, std::back_inserter(statistic.valuesOfPositions), StartsOf(m_returnedDimension));
  return MapSeriesRuns(m_inputs.front(), axis, request, out, RuleOf(statistic),
                       [&](const SeriesRun& run) { ComputeSeriesStatistic(statistic, run); });
}

// Numbers the bands across all rasters, including rasters with a single slice, like files of one date each. Rasters
// with several slices each start at 0 again, so they share positions. If values of the dimension are returned, each
// layer has its own position, and `values` receives the value of each position.
std::vector<PlacedInput> ArgStatisticsFunction::Layers(const Request& request, std::vector<double>& values) const {
  std::vector<PlacedInput> layers;
  const auto add = [&](const Input& input, std::int32_t position, double value) {
    if (m_givesDimensionValues) {
      position = static_cast<std::int32_t>(values.size());
      values.resize(values.size() + static_cast<std::size_t>(input.BandCount()), value);
    }
    layers.push_back({input, position});
  };
  const auto startOf = StartsOf(m_returnedDimension);
  std::int32_t bands = 0;
  for (const Input& input : m_inputs) {
    const ComPtr<MultidimensionalInfo> slices = StackedSlices(input);
    if (!slices) {
      const SliceCoordinate coordinate = CoordinateOf(*input.raster, m_dimension);
      add(input, bands,
          coordinate.dimension ? coordinate.value
          : m_isAlongTime      ? AcquisitionDateOf(*input.raster)
                               : noNumber);
      bands += input.BandCount();
      continue;
    }
    const SeriesAxis axis = AxisIn(input, request);
    const std::vector<Slice> stacked = MatchSlices(slices->cube, axis.slices).Slices();
    const std::int32_t first = stacked.size() == 1 ? bands++ : 0;
    for (std::size_t i = 0; i < stacked.size(); ++i)
      add(input.FixedTo(slices->cube.DefinitionOf(stacked[i])), first + static_cast<std::int32_t>(i),
          startOf(axis.values[i]));
  }
  return layers;
}

class ArgStatisticsObject final : public FunctionObject<ArgStatisticsFunction, IRasterAggregationFunction> {
 public:
  using FunctionObject::FunctionObject;
  HRESULT get_SliceCount(std::int32_t* out) override {
    return WhenBound([out](const ArgStatisticsFunction& bound) { return SetOut(bound.SliceCount(), out); });
  }
};

constexpr FunctionClass about{
    .clsid = "1060105D-FB17-4F7E-8F87-FBB434B60099"_guid,
    .name = u"ArgStatisticsFunction",
    .title = u"ArgStatistics Function",
    .description = u"Compute arg statistics including ArgMax, ArgMin, ArgMedian, Duration, and etc.",
    .help = u"Date or position of a series' maximum or minimum, or time in a range.",
    .arguments = IArgStatisticsFunctionArguments::iid,
    .firstDocumentVersion = 6,
};

const FunctionEntry<about, Args, ArgStatisticsObject> entry({.clsid = "E0D53473-7242-489B-96BB-785E50486A87"_guid,
                                                             .supportsErrorInfo = false});

}  // namespace
}  // namespace tovi
