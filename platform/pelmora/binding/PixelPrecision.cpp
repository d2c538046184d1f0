#include "platform/pelmora/binding/PixelPrecision.h"

#include "platform/pelmora/binding/RasterFunction.h"
#include "platform/pelmora/writing/Saving.h"

namespace tovi {
static bool AreNotedAsSingles(BasicRasterDataset& file, std::int32_t band) {
  Variant note;
  return file.GetBandProperty(precisionNote, band, &note) == S_OK && To<std::int32_t>(note) == bitsOfSingles;
}

// Formulas and means are computed in a wider type than their inputs have, but this does not make them more precise.
static bool AreSingles(const BandOf& band, std::set<const BasicRasterDataset*>& known) {
  BasicRasterDataset& dataset = *band.dataset;
  if (dataset.About().isEndless || !known.insert(&dataset).second) return false;
  if (dataset.About().pixelType != rstF64) return dataset.About().pixelType == rstF32;
  if (!dataset.About().isComputed) return AreNotedAsSingles(dataset, band.index);
  const ComPtr<BasicFunction> function = FunctionBehind(dataset);
  if (!function) return false;
  const OutputDescription& description = function->GetOutputDescription();
  const bool areOther = AreOther(description.numbers) && description.numbers != Numbers::FromFormula;
  if (areOther && description.pixelType != rstUnknown) return false;
  const auto isSingle = [&](const BandOf& own) { return AreSingles(own, known); };
  // The items of a mosaic are not among its inputs.
  const std::vector<ComPtr<BasicRasterDataset>> listed = datasetsListedBy(function->Identity());
  return std::ranges::any_of(listed,
                             [&](const auto& item) {
                               return isSingle({item, 0});
                             }) ||
         AnyBand(function->Inputs(), isSingle);
}

decltype(datasetsListedBy) datasetsListedBy;

bool AreSingles(const Raster& pixels) {
  if (pixels.view.pixelType != rstF64) return pixels.view.pixelType == rstF32;
  std::set<const BasicRasterDataset*> known;
  return std::ranges::any_of(pixels.view.bands,
                             [&](const BandOf& band) { return band.dataset && AreSingles(band, known); });
}
const Provider precision(holdsSingles, AreSingles);

}  // namespace tovi
