#include "platform/host/rasters/AxisAlignedGrid.h"

namespace tovi {

Grid AxisAlignedGrid(const BasicRasterDataset::Description& about) {
  const Grid datasetGrid{about.extent, about.native.columns, about.native.rows, about.reference};
  if (!MovesPixels(about.transform) || datasetGrid.extent.IsEmpty()) return datasetGrid;

  const WKSEnvelope& box = about.native.extent;
  WKSPoint corners[] = {{box.xmin, box.ymax}, {box.xmax, box.ymax}, {box.xmin, box.ymin}, {box.xmax, box.ymin}};
  if (Failed(about.transform->TransformPoints(toviNativeToMap, std::size(corners), corners))) return datasetGrid;
  const auto& [upperLeft, upperRight, lowerLeft, lowerRight] = corners;

  constexpr double tolerance = 1e-3;  // in cells
  const auto isHorizontal = [&](WKSPoint a, WKSPoint b) {
    return std::fabs(a.y - b.y) < tolerance * datasetGrid.CellHeight();
  };
  const auto isVertical = [&](WKSPoint a, WKSPoint b) {
    return std::fabs(a.x - b.x) < tolerance * datasetGrid.CellWidth();
  };
  if (isHorizontal(upperLeft, upperRight) && isHorizontal(lowerLeft, lowerRight) && isVertical(upperLeft, lowerLeft) &&
      isVertical(upperRight, lowerRight))
    return datasetGrid;

  const double across = std::fabs(lowerRight.x - upperLeft.x), down = std::fabs(lowerRight.y - upperLeft.y);
  const bool hasDiagonal = across > 0 && down > 0;  // also false if a corner has no position
  const double diagonal =
      hasDiagonal ? std::hypot(across, down) : std::hypot(datasetGrid.extent.Width(), datasetGrid.extent.Height());
  const double cell = diagonal / std::hypot(datasetGrid.columns, datasetGrid.rows);
  return cell > 0 ? SnapGrid(datasetGrid.extent, cell, cell, datasetGrid.reference, /*rounding=*/0.5) : datasetGrid;
}

}  // namespace tovi
