// Pixel types as GDAL has them.
#pragma once

#include <gdal_priv.h>

#include "platform/host/pixels/PixelType.h"

namespace tovi {

// Integers of 64 bits are read as doubles.
inline rstPixelType PixelTypeOf(GDALDataType type) {
  switch (type) {
    case GDT_Byte: return rstU8;
    case GDT_UInt16: return rstU16;
    case GDT_Int16: return rstS16;
    case GDT_UInt32: return rstU32;
    case GDT_Int32: return rstS32;
    case GDT_Float32: return rstF32;
    case GDT_Float64:
    case GDT_Int64:
    case GDT_UInt64: return rstF64;
    case GDT_CInt16: return rstComplexS16;
    case GDT_CInt32: return rstComplexS32;
    case GDT_CFloat32: return rstComplexF32;
    case GDT_CFloat64: return rstComplexF64;
    default: return rstUnknown;
  }
}

inline GDALDataType GdalType(rstPixelType type) {
  switch (type) {
    case rstU1:
    case rstU2:
    case rstU4:
    case rstU8:
    case rstS8: return GDT_Byte;
    case rstU16: return GDT_UInt16;
    case rstS16: return GDT_Int16;
    case rstU32: return GDT_UInt32;
    case rstS32: return GDT_Int32;
    case rstF32: return GDT_Float32;
    case rstF64: return GDT_Float64;
    case rstComplexS16: return GDT_CInt16;
    case rstComplexS32: return GDT_CInt32;
    case rstComplexF32: return GDT_CFloat32;
    case rstComplexF64: return GDT_CFloat64;
    default: return GDT_Unknown;
  }
}

}  // namespace tovi
