/*
 * Cleans and outlines masks by letting GDAL work directly on the memory of the cells. Both
 * functions wrap the cells in a CellDataset, whose single band is null if any step of its setup
 * failed, and hand that band to a GDAL algorithm. Sieving writes back into the caller's cells,
 * while outlining works on a copy. Empty grids succeed without calling GDAL.
 */
#include "platform/radar/SAROceanUtil.h"

#include <gdal_alg.h>
#include <gdal_priv.h>
#include <ogrsf_frmts.h>

#include "platform/host/geometry/Shape.h"

namespace tovi::SAROceanUtil {
namespace {

// A GDAL dataset that uses the memory of the cells.
class CellDataset {
 public:
  // The cells must outlive this object and keep their size, because the band stores only their
  // address. The const_cast lets GDAL write to them, which EnforceMinPatchSize relies on.
  explicit CellDataset(const MaskCells& cells) {
    GDALDriver* const memory = GetGDALDriverManager()->GetDriverByName("MEM");
    if (!memory) return;
    m_dataset.reset(
        memory->Create("", static_cast<int>(cells.width), static_cast<int>(cells.height), 0, GDT_Byte, nullptr));
    // CPLPrintPointer does not terminate its text, so the last byte of the zeroed buffer is kept
    // out of its reach.
    char address[32] = {};
    CPLPrintPointer(address, const_cast<std::uint8_t*>(cells.data.data()), sizeof address - 1);
    CPLStringList options;
    options.SetNameValue("DATAPOINTER", address);
    if (m_dataset && m_dataset->AddBand(GDT_Byte, options.List()) != CE_None) m_dataset.reset();
  }
  GDALRasterBand* Band() const { return m_dataset ? m_dataset->GetRasterBand(1) : nullptr; }

 private:
  GDALDatasetUniquePtr m_dataset;
};

}  // namespace

HRESULT MaskUtilities::EnforceMinPatchSize(MaskCells& cells, std::int32_t minimumCells) {
  constexpr int fourNeighbours = 4;
  // Each patch has at least one cell, so a minimum of 1 changes nothing.
  if (minimumCells <= 1 || cells.data.empty()) return S_OK;
  const CellDataset dataset(cells);
  GDALRasterBand* const band = dataset.Band();
  if (!band) return E_FAIL;
  const CPLErr result = GDALSieveFilter(band, nullptr, band, minimumCells, fourNeighbours, nullptr, nullptr, nullptr);
  // Flushing brings blocks that GDAL still caches into the cells before the dataset goes away.
  return result == CE_None && band->FlushCache() == CE_None ? S_OK : E_FAIL;
}

HRESULT MaskUtilities::buildIndexSpacePolygons(const MaskCells& cells, std::uint8_t value, ComPtr<IGeometry>& out) {
  out = nullptr;
  if (cells.data.empty()) return S_OK;
  // Cells with the value become 1. They are also the mask, so that no other cells are outlined.
  MaskCells isSelected = cells;
  // Comparing also makes value 0 work, which a mask would otherwise leave out: 0 0 7 becomes 1 1
  // 0.
  for (std::uint8_t& cell : isSelected.data) cell = cell == value;
  const CellDataset dataset(isSelected);
  GDALDriver* const memory = GetGDALDriverManager()->GetDriverByName("Memory");
  const GDALDatasetUniquePtr shapes(memory ? memory->Create("", 0, 0, 0, GDT_Unknown, nullptr) : nullptr);
  OGRLayer* const layer = shapes ? shapes->CreateLayer("", nullptr, wkbPolygon) : nullptr;
  if (!layer || !dataset.Band()) return E_FAIL;
  if (GDALPolygonize(dataset.Band(), dataset.Band(), layer, -1, nullptr, nullptr, nullptr) != CE_None) return E_FAIL;
  OGRMultiPolygon areas;
  // addGeometry copies the shape, so the feature may be freed after each step.
  for (const OGRFeatureUniquePtr& feature : *layer) areas.addGeometry(feature->GetGeometryRef());
  if (!areas.IsEmpty()) out = MakeGeometry(&areas, /*reference=*/nullptr);
  return S_OK;
}

}  // namespace tovi::SAROceanUtil
