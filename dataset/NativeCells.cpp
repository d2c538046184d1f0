#include "dataset/NativeCells.h"

namespace tovi {

std::optional<Grid> NativeCellsOf(IRasterInfo3& info) {
  PointPair cell;
  const ComPtr<IGeodataXform> transform = CallGetter(&info, &IRasterInfo::get_GeodataXform);
  const ComPtr<IEnvelope> extent = CallGetter(&info, &IRasterInfo::get_NativeExtent);
  if (const auto native = Query<IRasterInfoImpl>(&info)) native->GetNativeCellSize(&cell.x, &cell.y);
  if (!MovesPixels(transform) || CoordsOf(extent).IsEmpty() || !(cell.x > 0 && cell.y > 0)) return std::nullopt;
  return SnapGrid(CoordsOf(extent), cell.x, cell.y, ReferenceOf(extent), /*rounding=*/0.5);
}

}  // namespace tovi
