/*
 * Replaces an input of packed numbers by its measured values through a further function, unless
 * the formula gives the same result without that.
 */
#include "platform/pelmora/function/PackedValues.h"

#include <algorithm>

namespace tovi {

HRESULT Unpack(Binding& binding, Formula formula, std::int32_t outputBands, Input& input) {
  std::vector<std::pair<double, double>> packings;
  for (std::int32_t band = 0; band < input.BandCount(); ++band) {
    const Variant scale = input.raster->BandProperty(c_name_ValueScale, band);
    // A single band without a scale leaves the input and the output's properties as they were.
    if (IsEmpty(scale)) return S_OK;
    packings.emplace_back(To<double>(scale), To<double>(input.raster->BandProperty(c_name_ValueOffset, band)));
  }
  // This must also happen when the input stays as it is, since the output's values are unpacked
  // either way.
  for (std::int32_t band = 0; band < outputBands; ++band) {
    binding.DefineBandProperty(band, c_name_ValueScale, 1.0);
    binding.DefineBandProperty(band, c_name_ValueOffset, 0.0);
  }
  const auto changesNothing = [&](const std::pair<double, double>& packing) {
    return packing.second == 0 &&
           (formula == Formula::OfQuotients ? packing.first == packings[0].first : packing.first == 1);
  };
  if (std::ranges::all_of(packings, changesNothing)) return S_OK;
  return binding.OpenResult(input.argument, {u"ReflectanceFunction", {{u"Raster", input}, {u"Albedo", true}}}, input);
}

}  // namespace tovi
