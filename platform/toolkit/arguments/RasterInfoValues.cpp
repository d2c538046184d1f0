/*
 * Turns argument values into raster infos in two ways. CopyOfRasterInfo makes a new description
 * from an info, from JSON or from a raster that it opens. RasterInfoOf instead treats a raster as
 * a pattern for cells, which it reads with DescribeCells, and uses CopyOfRasterInfo only for JSON.
 */
#include "platform/toolkit/arguments/RasterInfoValues.h"

#include "platform/host/documents/JsonConverter.h"
#include "platform/toolkit/arguments/Opening.h"
#include "platform/toolkit/arguments/TypedArguments.h"
#include "platform/toolkit/inputs/FunctionHelper.h"

namespace tovi {

HRESULT CopyOfRasterInfo(const VARIANT& value, ComPtr<IRasterInfo3>& out) {
  if (const auto info = ObjectOf<IRasterInfo3>(value)) return CloneAs<IRasterInfo3>(info.Get(), &out);
  std::int32_t members = 0;
  // A JSON object without members describes nothing, so it goes on to OpenRaster, whose result
  // then decides.
  if (const auto json = ObjectOf<IJSONObject>(value); json && Succeeded(json->get_Count(&members)) && members > 0) {
    ComPtr<IUnknown> read;
    RETURN_IF_FAILED(ObjectFromJSON(json, u"RasterInfo", read));
    out = read.Query<IRasterInfo3>();
    return out ? S_OK : E_INVALIDARG;
  }
  ComPtr<Raster> raster;
  RETURN_IF_FAILED(OpenRaster(value, raster));
  const auto helper = Create<IRasterFunctionHelper>(CLSID_RasterFunctionHelper);
  if (!helper) return REGDB_E_CLASSNOTREG;
  RETURN_IF_FAILED(helper->Init(static_cast<IRaster*>(raster)));
  return helper->get_RasterInfo(&out);
}

bool DescribesInfo(const VARIANT& value) { return ObjectOf<IRasterInfo>(value) || ObjectOf<IJSONObject>(value); }

// An info in the argument is returned itself and not as a copy, so a change to the result also
// changes the argument's object. Null means that the value is empty, or that it could be neither
// read nor opened.
ComPtr<IRasterInfo> RasterInfoOf(const VARIANT& value) {
  ComPtr<IRasterInfo> info = ObjectOf<IRasterInfo>(value);
  ComPtr<IRasterInfo3> read;
  ComPtr<Raster> raster;
  if (info || IsEmpty(value)) return info;
  if (DescribesInfo(value)) {
    if (Succeeded(CopyOfRasterInfo(value, read))) info = read;
  } else if (Succeeded(OpenRaster(value, raster)) && Succeeded(DescribeCells(raster, info))) {
    info->put_BandCount(0);  // not set, because the raster is only an example for the cells
  }
  return info;
}

HRESULT DescribeCells(IRaster* raster, ComPtr<IRasterInfo>& out) {
  const auto model = Query<Raster>(raster);
  if (!model) return E_INVALIDARG;
  const auto info = Create<IRasterInfo>(CLSID_RasterInfo);
  if (!info) return REGDB_E_CLASSNOTREG;
  const Grid& grid = model->view.grid;
  const ComPtr<IEnvelope> extent = MakeEnvelope(grid.extent, grid.reference);
  // The raster's own grid is the native one here, so an identity transform goes with two equal
  // extents.
  info->put_GeodataXform(MakeIdentityTransform(grid.reference));
  info->put_Extent(extent);
  info->put_CellSize(Make<Pnt>(grid.CellWidth(), grid.CellHeight()));
  info->put_BandCount(model->BandCount());
  info->put_NativeExtent(extent);
  info->put_NativeSpatialReference(grid.reference);
  out = info;
  return S_OK;
}

// For unsigned 8-bit pixels from 0 to 255, the results are 0 + 255 / 3 = 85 and 0 + 510 / 3 = 170,
// both away from the ends of the range.
PixelRange CheckerboardValues(rstPixelType type) {
  if (!IsInteger(type) || type == rstU1 || PixelSize(type) > 2) return {0, 1};
  const auto [low, high] = QueryMinMax(type);
  return {low + (high - low) / 3, low + 2 * (high - low) / 3};
}

}  // namespace tovi
