// Tells for each pixel which of several rasters, or of a raster's bands, holds the largest, the smallest, the median or
// some other value, or how many hold a value in a range.
#include "functions/aggregation/ArgStatisticsFunctionArguments.h"
#include "functions/aggregation/StackStatistics.h"
#include "module/ObjectMap.h"

namespace tovi {
namespace {

using Args = ArgStatisticsFunctionArguments;

class ArgStatisticsFunction final : public RasterFunction {
 public:
  HRESULT Bind(Binding& binding) override;
  HRESULT Read(const Request& request, PixelBlock& out) const override;
  std::int32_t SliceCount() const { return 0; }

 private:
  HRESULT ReadArguments(const Binding& binding);
  HRESULT ChooseInputType(const Binding& binding);

  std::vector<Input> m_inputs;
  StackStatistic m_statistic;
};

HRESULT ArgStatisticsFunction::Bind(Binding& binding) {
  RETURN_IF_FAILED(ReadArguments(binding));
  RETURN_IF_FAILED(binding.OpenList(Args::Rasters, m_inputs));
  RETURN_IF_FAILED(binding.ShareGrid(m_inputs));
  RETURN_IF_FAILED(ChooseInputType(binding));
  const std::int64_t mostValues = std::int64_t{m_inputs.front().BandCount()} * std::ssize(m_inputs);
  return binding.Describe(
      m_inputs.front(),
      {.pixelType = mostValues < 256 ? rstU8 : rstS16, .bands = 1, .newValues = true, .hasMeans = false});
}

HRESULT ArgStatisticsFunction::ReadArguments(const Binding& binding) {
  const BasicFunctionArguments& arguments = binding.arguments;
  const StackStatistic byDefault;
  binding.Typed<IArgStatisticsFunctionArguments>()->get_ArgStatisticsType(&m_statistic.type);
  if (m_statistic.type < toviArgMax || m_statistic.type > toviOccurrenceValue)
    return binding.Refuse(Args::ArgStatisticsType, E_NOTIMPL);
  m_statistic.low = Args::MinValue.IfGiven(arguments).value_or(byDefault.low);
  m_statistic.high = Args::MaxValue.IfGiven(arguments).value_or(byDefault.high);
  const bool usesRange = m_statistic.type == toviDuration || m_statistic.type == toviRangeCount;
  if (usesRange && m_statistic.low > m_statistic.high) return binding.Refuse(Args::MinValue, E_INVALIDARG);
  m_statistic.value = Args::WantedValue.IfGiven(arguments).value_or(byDefault.value);
  m_statistic.comparison = Args::ComparisonType(arguments);
  m_statistic.undefinedClass = Args::UndefinedClass(arguments);
  m_statistic.usesLastOccurrence = Args::UseLastOccurrence(arguments);
  m_statistic.allowsTies = Args::AllowTies(arguments);
  m_statistic.ignoresNoData = Args::IgnoreNoData(arguments);
  return S_OK;
}

// All inputs are read in the first one's type, unless it cannot hold the values of another: limited to its range, they
// would pass for equal.
HRESULT ArgStatisticsFunction::ChooseInputType(const Binding& binding) {
  rstPixelType type = m_inputs.front().PixelType();
  for (const Input& input : m_inputs) {
    if (!IsReal(input.PixelType())) return binding.Refuse(Args::Rasters, E_NOTIMPL);
    if (!Holds(type, input.PixelType())) type = CommonPixelType(type, input.PixelType());
  }
  for (const Input& input : m_inputs) input.raster->view.pixelType = type;
  return S_OK;
}

HRESULT ArgStatisticsFunction::Read(const Request& request, PixelBlock& out) const {
  std::vector<ComPtr<PixelBlock>> blocks(m_inputs.size());
  for (std::size_t i = 0; i < m_inputs.size(); ++i)
    RETURN_IF_FAILED(m_inputs[i].Read(request, out, m_inputs[i].BandCount(), m_inputs[i].PixelType(), blocks[i]));
  return ComputeStackStatistic(m_statistic, blocks, out);
}

class ArgStatisticsObject final : public FunctionObject<ArgStatisticsFunction, IRasterAggregationFunction> {
 public:
  using FunctionObject::FunctionObject;
  HRESULT get_SliceCount(std::int32_t* out) override {
    return WhenBound([out](const ArgStatisticsFunction& bound) { return Answer(bound.SliceCount(), out); });
  }
};

constexpr FunctionClass about{
    .clsid = "1060105D-FB17-4F7E-8F87-FBB434B60099"_guid,
    .name = u"ArgStatisticsFunction",
    .title = u"ArgStatistics Function",
    .description = u"Compute arg statistics including ArgMax, ArgMin, ArgMedian, Duration, and etc.",
    .make = MakeFunction<ArgStatisticsFunction>,
    .arguments = IArgStatisticsFunctionArguments::iid,
    .documentVersion = 6,
};

const ObjectMapEntry entry(FunctionRow<about, ArgStatisticsObject>, CATID_RasterFunction);
const ObjectMapEntry argumentsEntry(ArgumentsOf<about, Args>(
    {.clsid = "E0D53473-7242-489B-96BB-785E50486A87"_guid, .namesErrorSource = false, .documentVersion = 6}));

}  // namespace
}  // namespace tovi
