#include "functions/multidimensional/VariableAttributes.h"

#include <algorithm>
#include <optional>

#include "platform/host/rasters/BandSummaries.h"
#include "platform/host/rasters/StatisticsLists.h"
#include "platform/parallel/FunctionRef.h"

namespace tovi {
namespace {

struct Packing {
  double scale = 1, offset = 0;

  double Unpack(double stored) const { return stored * scale + offset; }
};

// Two numbers of a text like "{0,100}", else those of the two single attributes.
std::optional<PixelRange> RangeOf(TextView range, TextView low, TextView high) {
  const std::vector<String> items = Split(range, u"{;,}");
  const bool isPair = items.size() >= 2;
  const PixelRange found{ToDouble(isPair ? items[0] : low), ToDouble(isPair ? items[1] : high)};
  return std::isnan(found.low) || std::isnan(found.high) ? std::nullopt : std::optional(found);
}

std::optional<PixelRange> StatedRange(IPropertySet* attributes, const Packing& packing) {
  String low, high, range;
  if (Succeeded(GetPropertyText(attributes, u"valid_min", low))) GetPropertyText(attributes, u"valid_max", high);
  const bool isActual = Succeeded(GetPropertyText(attributes, u"actual_range", range));
  if (!isActual && Failed(GetPropertyText(attributes, u"valid_range", range)) && (low.empty() || high.empty()))
    return std::nullopt;
  std::optional<PixelRange> found = RangeOf(range, low, high);
  if (found && !isActual) found = {packing.Unpack(found->low), packing.Unpack(found->high)};
  return found;
}

using StatisticsList = std::vector<ComPtr<IRasterStatistics>>;  // of each band

// Those that the file has stored of a slice, else those of about a thousand of its columns and rows. They are of packed
// numbers.
StatisticsList StatisticsOfSlice(const String& path, const Packing& packing) {
  constexpr std::int32_t sampleSide = 1000;
  ComPtr<BasicRasterDataset> slice;
  if (path.empty() || Failed(OpenRasterDataset(path, slice))) return {};
  const ComPtr<Raster> raster = slice->FullRaster();
  const auto skip = [](std::int32_t size) { return std::max(1, (size + sampleSide - 1) / sampleSide); };
  std::vector<BandSummary> computed;
  if (!slice->Statistics(0) &&
      Failed(ComputeSummaries(
          *raster,
          {.skipX = skip(raster->view.grid.columns), .skipY = skip(raster->view.grid.rows), .secondPass = false},
          computed)))
    return {};
  StatisticsList list;
  for (std::int32_t band = 0; band < raster->BandCount(); ++band) {
    const BandStatistics packed =
        computed.empty() ? RecordOf(slice->Statistics(band)) : computed[static_cast<std::size_t>(band)].statistics;
    if (!packed.isValid) continue;
    const auto [low, high] = std::minmax({packing.Unpack(packed.minimum), packing.Unpack(packed.maximum)});
    list.push_back(
        MakeStatistics({.isValid = true, .minimum = low, .maximum = high, .mean = packing.Unpack(packed.mean)}));
  }
  return list;
}

HRESULT PutStatistics(const CubeInfo& cube, IRasterInfo3& info,
                      FunctionRef<StatisticsList(const Packing& packing, std::int32_t bands)> withoutRange) {
  if (cube.variables.size() != 1) return S_OK;
  IPropertySet* const attributes = cube.variables[0].properties.Set();
  Packing packing;
  GetDoubleProperty(attributes, u"scale_factor", packing.scale);
  GetDoubleProperty(attributes, u"add_offset", packing.offset);
  std::int32_t bands = 0;
  info.get_BandCount(&bands);
  StatisticsList list;
  if (const std::optional<PixelRange> range = StatedRange(attributes, packing))
    for (std::int32_t band = 0; band < bands; ++band)
      list.push_back(MakeStatistics({.isValid = true, .minimum = range->low, .maximum = range->high}));
  else list = withoutRange(packing, bands);
  for (std::int32_t band = 0; band < std::min(bands, static_cast<std::int32_t>(list.size())); ++band)
    if (const auto& statistics = list[static_cast<std::size_t>(band)])
      RETURN_IF_FAILED(info.put_Statistics(band, statistics));
  return S_OK;
}

}  // namespace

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
