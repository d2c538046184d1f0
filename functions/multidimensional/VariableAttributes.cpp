#include "functions/multidimensional/VariableAttributes.h"

#include "platform/host/rasters/StatisticsLists.h"
#include "platform/toolkit/inputs/InputSample.h"

namespace tovi {

// Returns the two numbers in `range`, a text like "{0,100}". If it does not contain two, returns `low` and `high`.
static std::optional<PixelRange> RangeOf(TextView range, TextView low, TextView high) {
  const std::vector<String> items = Split(range, u"{;,}");
  const bool isPair = items.size() >= 2;
  const PixelRange found{ToDouble(isPair ? items[0] : low), ToDouble(isPair ? items[1] : high)};
  return std::isnan(found.low) || std::isnan(found.high) ? std::nullopt : std::optional(found);
}

static std::optional<PixelRange> StatedRange(IPropertySet* attributes, const Packing& packing) {
  String low, high, range;
  if (Succeeded(GetPropertyText(attributes, u"valid_min", low))) GetPropertyText(attributes, u"valid_max", high);
  const bool isActual = Succeeded(GetPropertyText(attributes, u"actual_range", range));
  if (!isActual && Failed(GetPropertyText(attributes, u"valid_range", range)) && (low.empty() || high.empty()))
    return std::nullopt;
  std::optional<PixelRange> found = RangeOf(range, low, high);
  // By convention, only actual_range has unpacked values.
  if (found && !isActual) found = {packing.Unpack(found->low), packing.Unpack(found->high)};
  return found;
}

using StatisticsList = std::vector<ComPtr<IRasterStatistics>>;  // one for each band

// Returns the statistics that the file stores for a slice or, if there are none, those of a sample. Converts them from
// packed numbers.
static StatisticsList StatisticsOfSlice(const String& path, const Packing& packing) {
  ComPtr<BasicRasterDataset> slice;
  if (path.empty() || Failed(OpenRasterDataset(path, slice))) return {};
  Input input;
  input.raster = slice->FullRaster();
  std::vector<BandSummary> sampled;
  if (!slice->Statistics(/*band=*/0) && Failed(SummarizeSample(input, /*tails=*/{}, sampled))) return {};
  StatisticsList list;
  for (std::int32_t band = 0; band < input.BandCount(); ++band) {
    list.emplace_back();
    BandStatistics values =
        sampled.empty() ? RecordOf(slice->Statistics(band)) : sampled[static_cast<std::size_t>(band)].statistics;
    if (!values.isValid) continue;
    const auto [low, high] = std::minmax({packing.Unpack(values.minimum), packing.Unpack(values.maximum)});
    values.minimum = low;
    values.maximum = high;
    values.mean = packing.Unpack(values.mean);
    values.standardDeviation *= std::fabs(packing.scale);
    values.covariances.clear();  // they are those of packed numbers
    list.back() = MakeStatistics(values);
  }
  return list;
}

static HRESULT PutStatistics(const CubeInfo& cube, IRasterInfo3& info,
                             FunctionRef<StatisticsList(const Packing& packing, std::int32_t bands)> readStatistics) {
  if (cube.variables.size() != 1) return S_OK;
  IPropertySet* const attributes = cube.variables[0].properties.Set();
  Packing packing;
  GetDoubleProperty(attributes, u"scale_factor", packing.scale);
  GetDoubleProperty(attributes, u"add_offset", packing.offset);
  const std::int32_t bands = CallGetter(&info, &IRasterInfo::get_BandCount);
  StatisticsList list;
  if (const std::optional<PixelRange> range = StatedRange(attributes, packing))
    for (std::int32_t band = 0; band < bands; ++band)
      list.push_back(MakeStatistics({.isValid = true, .minimum = range->low, .maximum = range->high}));
  else list = readStatistics(packing, bands);
  for (std::int32_t band = 0; band < std::min(bands, static_cast<std::int32_t>(list.size())); ++band)
    if (const auto& statistics = list[static_cast<std::size_t>(band)])
      RETURN_IF_FAILED(info.put_Statistics(band, statistics));
  return S_OK;
}

HRESULT ReadVariableAttributes(const CubeInfo& cube, const BasicRasterDataset& source, IRasterInfo3& info) {
  if (cube.variables.empty()) return S_FALSE;
  return PutStatistics(cube, info, [&](const Packing&, std::int32_t bands) {
    return StatisticsList(static_cast<std::size_t>(bands), source.StatisticsOf(cube.variables[0].name));
  });
}

HRESULT ReadVariableAttributes(const CubeInfo& cube, const String& firstPath, IRasterInfo3& info) {
  if (cube.variables.empty()) return S_FALSE;
  double noData = std::nan("");
  for (const CubeVariable& variable : cube.variables)
    if (Failed(GetDoubleProperty(variable.properties.Set(), u"_FillValue", noData)))
      GetDoubleProperty(variable.properties.Set(), u"missing_value", noData);
  if (!std::isnan(noData)) RETURN_IF_FAILED(info.put_NoData(Variant(noData)));
  return PutStatistics(cube, info,
                       [&](const Packing& packing, std::int32_t) { return StatisticsOfSlice(firstPath, packing); });
}

}  // namespace tovi
