#include "platform/pelmora/kernels/CommonGrid.h"

#include <algorithm>

namespace tovi {
namespace {

// The bounds of one cell at the raster's centre in another reference.
HRESULT ProjectedCell(const Grid& grid, ISpatialReference* reference, double& width, double& height) {
  const double x = (grid.extent.xmin + grid.extent.xmax) / 2, y = (grid.extent.ymin + grid.extent.ymax) / 2;
  WKSEnvelope cell{x, y, x + grid.CellWidth(), y + grid.CellHeight()};
  if (!IsValidSpatialReference(grid.reference) || !IsValidSpatialReference(reference) ||
      IsSameSpatialReference(grid.reference, reference)) {
    width = grid.CellWidth();
    height = grid.CellHeight();
    return S_OK;
  }
  RETURN_IF_FAILED(Project(cell, grid.reference, reference));
  width = cell.Width();
  height = cell.Height();
  return S_OK;
}

}  // namespace

ComPtr<ISpatialReference> ComputeSpatialReference(std::span<const ComPtr<Raster>> rasters) {
  for (const ComPtr<Raster>& raster : rasters)
    if (IsValidSpatialReference(raster->view.grid.reference)) return raster->view.grid.reference;
  return nullptr;
}

HRESULT ComputeCommonGrid(std::span<const ComPtr<Raster>> rasters, std::int32_t extentType, std::int32_t cellsizeType,
                          double rounding, Grid& out) {
  if (rasters.empty() || extentType < -1 || extentType > toviExtentUnion || cellsizeType < -1 ||
      cellsizeType > toviCellsizeMean)
    return E_INVALIDARG;
  const ComPtr<ISpatialReference> reference = ComputeSpatialReference(rasters);
  WKSEnvelope extent;
  double width = 0, height = 0;
  for (std::size_t i = 0; i < rasters.size(); ++i) {
    const Grid& grid = rasters[i]->view.grid;
    WKSEnvelope box = grid.extent;
    double w = 0, h = 0;
    RETURN_IF_FAILED(Project(box, grid.reference, reference));
    RETURN_IF_FAILED(ProjectedCell(grid, reference, w, h));
    if (i == 0) {
      extent = box;
      width = w;
      height = h;
      continue;
    }
    if (extentType == toviExtentIntersection) extent = Intersection(extent, box);
    else if (extentType == toviExtentUnion) extent = Union(extent, box);
    if (cellsizeType == toviCellsizeSmallest) {
      width = std::min(width, w);
      height = std::min(height, h);
    } else if (cellsizeType == toviCellsizeLargest) {
      width = std::max(width, w);
      height = std::max(height, h);
    } else if (cellsizeType == toviCellsizeMean) {
      width += w;
      height += h;
    }
  }
  if (cellsizeType == toviCellsizeMean) {
    width /= static_cast<double>(rasters.size());
    height /= static_cast<double>(rasters.size());
  }
  if (!(extent.Width() > 0 && extent.Height() > 0)) return E_NO_COMMON_EXTENT;
  if (!(width > 0 && height > 0)) return E_CELL_SIZE;
  out = SnapGrid(extent, width, height, reference, rounding);
  return S_OK;
}

}  // namespace tovi
