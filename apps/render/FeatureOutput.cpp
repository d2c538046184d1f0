#include "apps/render/FeatureOutput.h"

#include "platform/host/tables/QueryFilter.h"
#include "platform/host/tables/TableFile.h"
#include "platform/pelmora/arguments/Chain.h"
#include "platform/pelmora/catalogs/Vectorization.h"
#include "platform/pelmora/texts/Complaints.h"
#include "platform/runtime/ErrorInfo.h"
#include "platform/runtime/FileNames.h"
#include "platform/runtime/Path.h"

namespace tovi::render {
namespace {

FunctionParts ChainOf(BasicRasterDataset& dataset) {
  FunctionParts chain;
  GetFunctionParts(dataset.Identity(), chain);
  return chain;
}

// The window on the map, a little smaller, so that features which only touch it stay out. Null for all.
ComPtr<IEnvelope> PlaceOfWindow(const PixelWindow& window, const Grid& grid) {
  constexpr double inset = 0.25;  // of a cell
  if (window.width < 1) return nullptr;
  const auto x = [&](double column) { return grid.extent.xmin + (window.column + column) * grid.CellWidth(); };
  const auto y = [&](double row) { return grid.extent.ymax - (window.row + row) * grid.CellHeight(); };
  return MakeEnvelope({x(inset), y(window.height - inset), x(window.width - inset), y(inset)}, grid.reference);
}

}  // namespace

bool AsksForFeatures(const Settings& settings, BasicRasterDataset& dataset) {
  const auto finder = ChainOf(dataset).function.Query<IVectorizationFunction>();
  if (!finder || !IsFeatureFormat(FromFileName(settings.out))) return false;
  ComPtr<IFields> fields;
  ClearErrors();
  if (Failed(finder->GetFields(&fields))) {
    if (!ErrorText().empty()) Complain(LibraryError());
    return false;  // every template has the interface, but only some answer
  }
  if (settings.width > 0 || settings.type != rstUnknown || settings.resampling)
    Complain("--size, --type and --resampling are for pixels, not for features.");
  return true;
}

void WarnOfMissingShapes(const Settings& settings, BasicRasterDataset& dataset) {
  if (ChainOf(dataset).function.Query<IDrawsLines>() && EqualNoCase(ExtensionOf(FromFileName(settings.out)), u"gpkg"))
    Warn(settings.out + " holds pixels, not shapes. gdal_contour makes lines of heights.");
}

void WriteFeatures(const Settings& settings, BasicRasterDataset& dataset, const ComPtr<Raster>& shown,
                   const std::vector<String>& inputFiles) {
  const auto filter = MakeQueryFilter({.geometry = PlaceOfWindow(settings.window, shown->view.grid)});
  const ComPtr<IPropertySet> properties = MakePropertySet();
  properties->SetProperty(slicesOfFeatures, Variant(static_cast<IRaster*>(shown)));
  const FunctionParts chain = ChainOf(dataset);
  const auto table = Create<IRasterFunctionTable>(CLSID_RasterFunctionTable);
  ComPtr<ICursor> features;
  Require(table->Init(u"", chain.function, chain.arguments, properties));
  Require(table.Query<ITable>()->Search(filter, VARIANT_TRUE, &features));
  Require(SaveFeatures(*features, FromFileName(settings.out), inputFiles));
}

}  // namespace tovi::render
