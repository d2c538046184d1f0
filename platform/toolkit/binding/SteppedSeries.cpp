#include "platform/toolkit/binding/SteppedSeries.h"

#include "platform/host/multidimensional/SourceTime.h"
#include "platform/toolkit/arguments/TypedArguments.h"
#include "platform/toolkit/binding/RasterFunction.h"

namespace tovi {
namespace {

// Returns whether the dimension is a time, or the lead time of a forecast.
bool CountsTime(const CubeDimension& dimension) {
  return dimension.IsTime() ||
         SourceTimeUnit(dimension.properties.Text(c_name_MdInfo_Dimension_Unit)) != toviTimeUnknown;
}

struct Args : ArgumentsInterface {
  ARGUMENT_WITHOUT_ACCESSORS(IUnknown*, Raster)
  ARGUMENT_WITHOUT_ACCESSORS(std::int32_t, Steps)
};

// Only functions use this class, on rasters that they have already opened, so it is never saved.
class SteppedSeriesFunction final : public RasterFunction {
 public:
  HRESULT Bind(Binding& binding) override {
    RETURN_IF_FAILED(binding.Open(Args::Raster, m_input));
    m_slices = m_input.raster->Slices();
    if (!m_slices) return binding.Refuse(Args::Raster, E_NOT_MULTIDIMENSIONAL);
    m_steps = Args::Steps(binding);
    return binding.Describe(m_input, {.values = ResultValues::AllFromInput, .onlyRequestedBands = true});
  }

  HRESULT Read(const Request& request, PixelBlock& out) const override {
    const CubeInfo& cube = m_slices->cube;
    const SliceDefinition wanted = request.reader ? request.reader->view.slices : SliceDefinition();
    const std::vector<Slice> shown = MatchSlices(cube, wanted).Slices(/*limit=*/1);
    if (shown.empty()) {
      out.Clear();
      return S_OK;
    }
    return m_input.FixedTo(StepFrom(cube, shown[0], m_steps)).Read(request, out);
  }

 private:
  Input m_input;
  ComPtr<MultidimensionalInfo> m_slices;
  std::int32_t m_steps = 0;
};

constexpr FunctionClass about{
    .clsid = GuidOfName(u"SteppedSeries"),
    .name = u"SteppedSeries",
    .title = u"Stepped Series Function",
    .description = u"Replaces each slice by a previous or later slice.",
    .make = MakeFunction<SteppedSeriesFunction>,
    .rows = rowsOf<Args>,
    .isListedForUsers = false,
};

const ClassRegistration entry(about.clsid, about.name, FunctionRow<about>.create);

}  // namespace

SliceDefinition StepFrom(const CubeInfo& cube, Slice slice, std::int32_t steps) {
  const std::vector<CubeDimension>& dimensions = cube.variables[slice.variable].dimensions;
  std::optional<std::size_t> along;
  for (std::size_t i = dimensions.size(); i-- > 0;) {
    if (dimensions[i].values.size() < 2) continue;
    const bool isTime = CountsTime(dimensions[i]);
    if (isTime || !along) along = i;
    if (isTime) break;
  }
  if (along) {
    const std::int64_t last = std::ssize(dimensions[*along].values) - 1;
    std::size_t& place = slice.values[*along];
    place = static_cast<std::size_t>(std::clamp<std::int64_t>(static_cast<std::int64_t>(place) + steps, 0, last));
  }
  return {.entries = cube.DefinitionOf(slice).entries};  // without the index of the original slice
}

HRESULT StepAlongSeries(const ComPtr<Raster>& series, std::int32_t steps, ComPtr<Raster>& out) {
  return ApplyFunction({u"SteppedSeries", {{u"Raster", series}, {u"Steps", Variant(steps)}}}, out);
}

}  // namespace tovi
