#include "functions/multidimensional/VariableAttributes.h"

#include <optional>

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

}  // namespace

HRESULT ReadVariableAttributes(const CubeInfo& cube, const BasicRasterDataset* source, IRasterInfo3& info) {
  if (cube.variables.empty()) return S_FALSE;
  double noData = std::nan("");
  for (const CubeVariable& variable : cube.variables)
    if (Failed(GetDoubleProperty(variable.properties.Set(), u"_FillValue", noData)))
      GetDoubleProperty(variable.properties.Set(), u"missing_value", noData);
  if (!source && !std::isnan(noData)) RETURN_IF_FAILED(info.put_NoData(Variant(noData)));
  if (cube.variables.size() != 1) return S_OK;
  IPropertySet* const attributes = cube.variables[0].properties.Set();
  Packing packing;
  GetDoubleProperty(attributes, u"scale_factor", packing.scale);
  GetDoubleProperty(attributes, u"add_offset", packing.offset);
  const std::optional<PixelRange> range = StatedRange(attributes, packing);
  const ComPtr<IRasterStatistics> stored = range || !source ? nullptr : source->StatisticsOf(cube.variables[0].name);
  std::int32_t bands = 0;
  info.get_BandCount(&bands);
  for (std::int32_t band = 0; (range || stored) && band < bands; ++band)
    RETURN_IF_FAILED(info.put_Statistics(
        band, range ? MakeStatistics({.isValid = true, .minimum = range->low, .maximum = range->high}) : stored));
  return S_OK;
}

}  // namespace tovi
