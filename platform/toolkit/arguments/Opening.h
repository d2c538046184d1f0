// Opens the raster or table to which the value of an argument refers.
#pragma once

#include "platform/host/rasters/RasterInfo.h"
#include "platform/toolkit/arguments/Arguments.h"

namespace tovi {

struct ITable;

// Opens a raster, a dataset's full raster, the data to which a path or a name object refers, a function with its
// arguments, the first element of an array, or the raster argument of an arguments object. Never changes the value.
HRESULT OpenRaster(const VARIANT& value, ComPtr<Raster>& out);

// Returns the elements of any list of rasters. Any other value is a list with one element, unless it is empty.
std::vector<Variant> ListedRasters(const VARIANT& value);

// Whether the value is a list of several rasters, so that opening a single one would only use the first.
bool ListsSeveral(const VARIANT& value);
inline constexpr const char16_t* notForLists =
    u"This argument needs one raster, not a list. Merge several with MosaicRasters.";

// Whether the value is a number, a scalar or an array of numbers, from which a raster with a known shape can be made.
bool IsConstant(const VARIANT& value);

// Opens a raster, or creates one with this shape from a constant: an array has a value for each band, and a single
// number is used for all. The pixel type is the smallest one for the values, but F32 for a single-precision number.
struct RasterShape {
  Grid grid;
  std::int32_t bands = 1;
};
HRESULT OpenRaster(const VARIANT& value, const RasterShape& shape, ComPtr<Raster>& out);
// Returns the shape of a raster, which may be given by name, or of a raster info object; false for anything else.
bool ShapeOf(const VARIANT& value, RasterShape& out);

// Opens a table, that of a record set or of a raster dataset, or the one to which a path or a name object refers.
HRESULT OpenTable(const VARIANT& value, ComPtr<ITable>& out);

// Call it after Bind: returns the first of these arguments with an error that the function has ignored. This may be a
// raster, table or shapes that cannot be opened, a table without the required columns, or several rasters instead of
// one. Null if there is none.
const char16_t* FindUnopened(const BasicFunctionArguments& arguments, std::span<const ArgumentRow> rows);

}  // namespace tovi
