/*
 * Brings the extents and cell sizes of several rasters into one reference and folds them, raster
 * by raster, into a single grid. ComputeSpatialReference chooses that reference first, the two
 * Combine functions then apply the chosen rules, and snapping comes last, after both extent and
 * cell have proved positive.
 */
#include "platform/pelmora/kernels/CommonGrid.h"

#include <algorithm>

#include "platform/host/geometry/Projecting.h"

namespace tovi {
namespace {

WKSEnvelope CombineExtents(const WKSEnvelope& soFar, const WKSEnvelope& next, std::int32_t extentType) {
  switch (extentType) {
    case toviExtentIntersection: return Intersection(soFar, next);
    case toviExtentUnion: return Union(soFar, next);
    // Codes 0 and -1 both end here and keep the first raster's extent, from which the loop starts.
    default: return soFar;
  }
}

// For the mean this is the sum.
PointPair CombineCells(PointPair soFar, PointPair next, std::int32_t cellsizeType) {
  switch (cellsizeType) {
    case toviCellsizeSmallest: return {std::min(soFar.x, next.x), std::min(soFar.y, next.y)};
    case toviCellsizeLargest: return {std::max(soFar.x, next.x), std::max(soFar.y, next.y)};
    case toviCellsizeMean: return {soFar.x + next.x, soFar.y + next.y};
    default: return soFar;
  }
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
  PointPair cell{};
  for (std::size_t i = 0; i < rasters.size(); ++i) {
    const Grid& grid = rasters[i]->view.grid;
    WKSEnvelope ownExtent = grid.extent;
    PointPair ownCell{grid.CellWidth(), grid.CellHeight()};
    RETURN_IF_FAILED(Project(ownExtent, grid.reference, reference));
    // Needs the extent in the raster's own reference, so it takes the grid's and not ownExtent,
    // which the line above has already projected.
    RETURN_IF_FAILED(ProjectCellSize(grid.extent, grid.reference, reference, ownCell));
    extent = i == 0 ? ownExtent : CombineExtents(extent, ownExtent, extentType);
    cell = i == 0 ? ownCell : CombineCells(cell, ownCell, cellsizeType);
  }
  if (cellsizeType == toviCellsizeMean) {
    // Up to here the cell is a sum: widths of 10, 20 and 30 arrive as 60 and become 20.
    cell.x /= static_cast<double>(rasters.size());
    cell.y /= static_cast<double>(rasters.size());
  }
  // Negating the comparison makes NaN fail too, here and for the cell.
  if (!(extent.Width() > 0 && extent.Height() > 0)) return E_NO_COMMON_EXTENT;
  if (!(cell.x > 0 && cell.y > 0)) return E_CELL_SIZE;
  out = SnapGrid(extent, cell.x, cell.y, reference, rounding);
  return S_OK;
}

}  // namespace tovi
