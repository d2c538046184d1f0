// Converts between pixel types and those of GDAL.
#pragma once

#include <gdal_priv.h>

#include "platform/host/pixels/PixelType.h"

namespace tovi {

// If a type occurs several times, the first row applies. 64-bit integers are read as doubles, and integers of a few
// bits are stored in bytes.
inline constexpr std::pair<rstPixelType, GDALDataType> gdalTypes[] = {
    {rstU8, GDT_Byte},
    {rstU16, GDT_UInt16},
    {rstS16, GDT_Int16},
    {rstU32, GDT_UInt32},
    {rstS32, GDT_Int32},
    {rstF32, GDT_Float32},
    {rstF64, GDT_Float64},
    {rstComplexS16, GDT_CInt16},
    {rstComplexS32, GDT_CInt32},
    {rstComplexF32, GDT_CFloat32},
    {rstComplexF64, GDT_CFloat64},
    {rstF64, GDT_Int64},
    {rstF64, GDT_UInt64},
    {rstU1, GDT_Byte},
    {rstU2, GDT_Byte},
    {rstU4, GDT_Byte},
    {rstS8, GDT_Byte},
};
inline rstPixelType PixelTypeOf(GDALDataType type) {
  const auto found = std::ranges::find(gdalTypes, type, [](const auto& row) { return row.second; });
  return found == std::end(gdalTypes) ? rstUnknown : found->first;
}
inline GDALDataType GdalType(rstPixelType type) {
  const auto found = std::ranges::find(gdalTypes, type, [](const auto& row) { return row.first; });
  return found == std::end(gdalTypes) ? GDT_Unknown : found->second;
}

}  // namespace tovi
