// Opening a raster or a table from whatever an argument holds.
#pragma once

#include "platform/host/rasters/RasterInfo.h"
#include "platform/pelmora/arguments/Arguments.h"

namespace tovi {

struct ITable;

// A raster as it is, a dataset's full raster, what a name or a text leads to, a function with its arguments, the first
// element of an array, the raster argument of an arguments object. Opening never changes the value.
HRESULT OpenRaster(const VARIANT& value, ComPtr<Raster>& out);

// The elements of whatever lists rasters. Any other value is a list of one, an empty one of none.
std::vector<Variant> ListedRasters(const VARIANT& value);

// Whether the value is a list of several, of which a single raster would be only the first.
bool ListsSeveral(const VARIANT& value);
inline constexpr const char16_t* notForLists =
    u"One raster belongs here, not a list. MergeRasters makes one of several.";

// A number, a scalar or an array of numbers: what can stand for a raster once there is a shape for it.
bool IsConstant(const VARIANT& value);

// Opens a raster, or makes one of the shape out of a constant: an array has a value for each band, a number serves all.
// It has the smallest pixel type for its values, but F32 for a number that is stated in single precision.
struct RasterShape {
  Grid grid;
  std::int32_t bands = 1;
};
HRESULT OpenRaster(const VARIANT& value, const RasterShape& shape, ComPtr<Raster>& out);
// The shape that a raster, also one that is only named, or a raster info object gives; false for anything else.
bool ShapeOf(const VARIANT& value, RasterShape& out);

// A table as it is, that of a record set or of a raster dataset, or what a name or a text leads to.
HRESULT OpenTable(const VARIANT& value, ComPtr<ITable>& out);

// After a Bind: the first of these arguments that names a raster, a table or shapes which do not open, though the
// function went without them, a table without its columns, or several rasters for one; null when there is none.
const char16_t* FindUnopened(const BasicFunctionArguments& arguments, std::span<const ArgumentRow> rows);

}  // namespace tovi
