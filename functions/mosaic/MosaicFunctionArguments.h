// Arguments of the mosaic function. Those without typed operations say what a host can also set on the function itself;
// where they are given, they count.
#pragma once

#include "functions/mosaic/MosaicOperators.h"
#include "platform/pelmora/catalogs/MosaicFunction.h"
#include "platform/pelmora/function/RasterInfo.h"
#include "platform/pelmora/function/TypedArguments.h"

namespace tovi {

inline constexpr Choice mosaicMethods[] = {
    {u"None", toviMosaicNone},           {u"Center", toviMosaicCenter},       {u"Nadir", toviMosaicNadir},
    {u"Viewpoint", toviMosaicViewpoint}, {u"Attribute", toviMosaicAttribute}, {u"LockRaster", toviMosaicLockRaster},
    {u"Northwest", toviMosaicNorthwest}, {u"Seamline", toviMosaicSeamline},
};

struct IMosaicFunctionArguments : ArgumentsInterface {
  static constexpr GUID iid = "1DEB3969-3E04-4328-8041-9B4F06B6A625"_guid;
  ARGUMENT(IUnknown*, Catalog, .kind = ArgumentKind::Table, .resolves = false)
  ARGUMENT(IUnknown*, Seamline, .kind = ArgumentKind::Table, .resolves = false)
  ARGUMENT(IUnknown*, Boundary, .kind = ArgumentKind::Geometry, .resolves = false)  // or a table: its first shape
  ARGUMENT(IUnknown*, DodgingTable, .kind = ArgumentKind::Table, .resolves = false)
  ARGUMENT(IRasterInfo*, RasterInfo, .resolves = false, .whenAbsent = S_OK)
  ARGUMENT(IUnknown*, StereoTable, .kind = ArgumentKind::Table, .resolves = false)
};
struct IMosaicFunctionArguments2 : Interface<IMosaicFunctionArguments> {
  static constexpr GUID iid = "25A76A1C-4592-49E1-93A5-7351B0C87389"_guid;
  ARGUMENT_PUT_FIRST(double, CellSizeTolerance, .fallback = 0.8)
  ARGUMENT_ROW(std::int32_t, MinimumPixelContribution, .fallback = 1, .low = 1, .raises = true)
  ARGUMENT_ROW(toviMosaicMethod, MosaicMethod, .choices = mosaicMethods)
  ARGUMENT_ROW(rstMosaicOperatorType, MosaicOperator, .fallback = rstMosaicFirst, .choices = mosaicOperators)
  ARGUMENT_ROW(String, WhereClause)
  ARGUMENT_ROW(String, OrderField)
  ARGUMENT_ROW(Variant, OrderBaseValue, .kind = ArgumentKind::Text)
  ARGUMENT_ROW(String, LockRasterIDs)
  ARGUMENT_ROW(IMapPoint*, Viewpoint)
  ARGUMENT_ROW(bool, Ascending, .fallback = 1)
  ARGUMENT_ROW(double, BlendWidth, .fallback = 10, .low = 0)  // pixels
  ARGUMENT_ROW(bool, ClipToFootprint)
  ARGUMENT_ROW(std::int32_t, MaxRastersPerMosaic, .fallback = 20)
};
using MosaicFunctionArguments = FunctionArguments<IMosaicFunctionArguments2>;

}  // namespace tovi
