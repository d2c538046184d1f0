// The pixel types of rasters.
#pragma once

#include "platform/runtime/Variant.h"

namespace tovi {

// U1, U2 and U4 are stored in whole bytes. Complex pixels are pairs (real, imaginary). Types 15 to 22 are records that
// only the function that creates them can interpret.
enum rstPixelType : std::int32_t {
  rstUnknown = -1,
  rstU1,
  rstU2,
  rstU4,
  rstU8,
  rstS8,
  rstU16,
  rstS16,
  rstU32,
  rstS32,
  rstF32,
  rstF64,
  rstComplexF32,
  rstComplexF64,
  rstComplexS16,
  rstComplexS32,
  rstRecord15,
  rstRecord16,
  rstRecord17,
  rstRecord18,
  rstRecord19,
  rstRecord20,
  rstRecord21,
  rstRecord22,
  rstComplexS8,
};

constexpr bool IsKnown(rstPixelType type) { return type >= rstU1 && type <= rstComplexS8; }
constexpr bool IsReal(rstPixelType type) { return type >= rstU1 && type <= rstF64; }
constexpr bool IsInteger(rstPixelType type) { return type >= rstU1 && type < rstF32; }
constexpr bool IsUnsigned(rstPixelType type) {
  return (type >= rstU1 && type <= rstU8) || type == rstU16 || type == rstU32;
}
constexpr bool IsFloating(rstPixelType type) { return type == rstF32 || type == rstF64; }
constexpr bool IsComplex(rstPixelType type) {
  return (type >= rstComplexF32 && type <= rstComplexS32) || type == rstComplexS8;
}

std::size_t PixelSize(rstPixelType type) noexcept;  // bytes; 0 for an unknown type

struct PixelRange {
  double low, high;
  bool operator==(const PixelRange&) const = default;
};
constexpr PixelRange Union(const PixelRange& a, const PixelRange& b) {
  return {std::min(a.low, b.low), std::max(a.high, b.high)};
}
PixelRange QueryMinMax(rstPixelType type) noexcept;  // of the type, not of its storage: 0 to 15 for U4

// Returns the default NoData value of a type, as a variant of the matching type; empty for records.
Variant GetNoDataValue(rstPixelType type);

rstPixelType PixelTypeOfKind(VARTYPE kind) noexcept;        // the type for the values of a variant type
rstPixelType RealPixelType(rstPixelType type) noexcept;     // the type of each part of a complex type; others unchanged
const char16_t* PixelTypeName(rstPixelType type) noexcept;  // "U8", "F32"
rstPixelType PixelTypeFromName(TextView name) noexcept;     // ignores letter case; rstUnknown for other texts

// Returns the smallest real type that can store the values of both types.
rstPixelType CommonPixelType(rstPixelType a, rstPixelType b) noexcept;
// Returns whether `to` can store every value of `from`.
bool Holds(rstPixelType to, rstPixelType from) noexcept;

// Calls `use` with a value of the C++ type that stores pixels of a real type; returns false for other types.
template <class Use>
bool VisitPixelType(rstPixelType type, Use&& use) {
  switch (type) {
    case rstU1:
    case rstU2:
    case rstU4:
    case rstU8: use(std::uint8_t{}); return true;
    case rstS8: use(std::int8_t{}); return true;
    case rstU16: use(std::uint16_t{}); return true;
    case rstS16: use(std::int16_t{}); return true;
    case rstU32: use(std::uint32_t{}); return true;
    case rstS32: use(std::int32_t{}); return true;
    case rstF32: use(float{}); return true;
    case rstF64: use(double{}); return true;
    default: return false;
  }
}

}  // namespace tovi
