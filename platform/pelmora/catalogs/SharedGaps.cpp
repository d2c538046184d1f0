/*
 * Finds the one number that marks missing pixels in rasters that are joined, and lends it to
 * stored rasters that state none. The calls have an order: first Add for the numbers that are
 * stated, then PutOn for a view, and Message only after PutOn has accepted that raster. Once two
 * stated numbers differ, m_differ stays set and PutOn refuses from then on.
 */
#include "platform/pelmora/catalogs/SharedGaps.h"

#include <algorithm>
#include <cmath>

#include "platform/host/pixels/PixelRows.h"
#include "platform/host/pixels/PixelType.h"
#include "platform/pelmora/arguments/Chain.h"
#include "platform/pelmora/binding/RasterFunction.h"

namespace tovi {
namespace {

// Nobody measures -9999 or 1e20, but smaller numbers, like the 0 around images, may be values where no file says that
// they are none.
constexpr double leastFillNumber = 999;

// The dataset of a file, also behind the function that makes an item of it; null for what functions have computed.
const BasicRasterDataset* StoredBehind(const BandOf& band) {
  if (!band.dataset->About().isComputed) return band.dataset.Get();
  FunctionParts parts;
  GetFunctionParts(band.dataset->Identity(), parts);
  const auto function = parts.function.Query<BasicFunction>();
  // Identity functions may be nested, and the search goes down through the first band of the first
  // input each time. Any other function ends it with null.
  if (!function || TextView(function->About().name) != u"IdentityFunction" || function->Inputs().empty())
    return nullptr;
  const RasterView& input = function->Inputs().front()->view;
  return input.bands.empty() ? nullptr : StoredBehind(input.bands.front());
}

}  // namespace

void SharedGaps::Add(const Variant& noData) {
  double number = 0;
  // NaN is left out because it differs even from itself: a second NaN would set m_differ.
  if (IsEmpty(noData) || !NoDataOfBand(noData, 0, number) || std::isnan(number)) return;
  m_differ = m_differ || (m_number && *m_number != number);
  m_number = number;
}

bool SharedGaps::PutOn(RasterView& view) const {
  const auto [lowest, highest] = QueryMinMax(view.pixelType);
  const auto isStored = [](const BandOf& band) { return StoredBehind(band) != nullptr; };
  // A number that the pixel type cannot hold marks nothing: -9999 fits signed 16-bit pixels, but
  // not unsigned 8-bit ones.
  if (!m_number || m_differ || std::fabs(*m_number) < leastFillNumber || *m_number < lowest || *m_number > highest ||
      !IsEmpty(view.noData) || !std::ranges::all_of(view.bands, isStored))
    return false;
  view.noData = Variant(*m_number);
  return true;
}

String SharedGaps::Message(const Raster& raster) const {
  constexpr std::int32_t samplesOfSide = 256;
  const ComPtr<Raster> sample = raster.Copy();
  // The copy must not treat the number as missing already, or the search below could not rely on
  // finding it as a value. Without a filter and with the nearest pixel, values are not mixed
  // either.
  sample->view.noData = Variant();
  sample->view.filter = nullptr;
  sample->view.ChooseMethod(rstNearest);
  Grid& grid = sample->view.grid;
  grid.columns = std::min(grid.columns, samplesOfSide);
  grid.rows = std::min(grid.rows, samplesOfSide);
  const auto pixels = PixelBlock::Create(grid.columns, grid.rows, 1, rstF64);
  if (Failed(sample->Read(0, 0, *pixels))) return {};
  const auto* const values = reinterpret_cast<const double*>(pixels->Pixels(0));
  if (std::find(values, values + pixels->Count(), m_number) == values + pixels->Count()) return {};
  const BasicRasterDataset* const dataset = StoredBehind(raster.view.bands.front());
  return FormatString(u"%s states no number for missing pixels. %g counts as missing in it, as in the other rasters.",
                      dataset->About().path, m_number.value_or(0));
}

}  // namespace tovi
