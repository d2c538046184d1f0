#include "platform/host/pixels/PixelType.h"

namespace tovi {
namespace {

constexpr double maxFloat = std::numeric_limits<float>::max();
constexpr double maxDouble = std::numeric_limits<double>::max();

struct TypeRow {
  const char16_t* name;
  std::uint8_t bytes;
  double low, high, noData;
  VARTYPE kind;
};
constexpr TypeRow rows[] = {
    {u"U1", 1, 0, 1, 255, VT_UI1},
    {u"U2", 1, 0, 3, 255, VT_UI1},
    {u"U4", 1, 0, 15, 255, VT_UI1},
    {u"U8", 1, 0, 255, 255, VT_UI1},
    {u"S8", 1, -128, 127, -128, VT_I1},
    {u"U16", 2, 0, 65535, 65535, VT_UI2},
    {u"S16", 2, -32768, 32767, -32768, VT_I2},
    {u"U32", 4, 0, 4294967295, 4294967295, VT_UI4},
    {u"S32", 4, -2147483648, 2147483647, -2147483648, VT_I4},
    {u"F32", 4, -maxFloat, maxFloat, -maxFloat, VT_R4},
    {u"F64", 8, -maxDouble, maxDouble, -maxDouble, VT_R8},
    {u"CF32", 8, -maxFloat, maxFloat, 0, VT_R4},
    {u"CF64", 16, -maxDouble, maxDouble, 0, VT_R8},
    {u"CS16", 4, -32768, 32767, 0, VT_I2},
    {u"CS32", 8, -2147483648, 2147483647, 0, VT_I4},
    // R15 to R22 are records that only the function that creates them can interpret
    {u"R15", 8, 0, 0, 0, VT_EMPTY},
    {u"R16", 10, 0, 0, 0, VT_EMPTY},
    {u"R17", 12, 0, 0, 0, VT_EMPTY},
    {u"R18", 16, 0, 0, 0, VT_EMPTY},
    {u"R19", 20, 0, 0, 0, VT_EMPTY},
    {u"R20", 24, 0, 0, 0, VT_EMPTY},
    {u"R21", 32, 0, 0, 0, VT_EMPTY},
    {u"R22", 36, 0, 0, 0, VT_EMPTY},
    {u"CS8", 2, -128, 127, 0, VT_I1},
};

}  // namespace

std::size_t PixelSize(rstPixelType type) noexcept { return IsKnown(type) ? rows[type].bytes : 0; }

PixelRange QueryMinMax(rstPixelType type) noexcept {
  return IsKnown(type) ? PixelRange{rows[type].low, rows[type].high} : PixelRange{0, 0};
}

Variant GetNoDataValue(rstPixelType type) {
  if (!IsKnown(type) || rows[type].kind == VT_EMPTY) return {};
  Variant value(rows[type].noData);
  value.ChangeType(rows[type].kind);
  return value;
}

rstPixelType PixelTypeOfKind(VARTYPE kind) noexcept {
  switch (kind) {
    case VT_UI1:
    case VT_BOOL: return rstU8;
    case VT_I1: return rstS8;
    case VT_UI2: return rstU16;
    case VT_I2: return rstS16;
    case VT_UI4:
    case VT_UINT: return rstU32;
    case VT_I4:
    case VT_INT: return rstS32;
    case VT_R4: return rstF32;
    case VT_R8:
    case VT_DATE: return rstF64;
    default: return rstUnknown;
  }
}

rstPixelType RealPixelType(rstPixelType type) noexcept {
  switch (type) {
    case rstComplexF32: return rstF32;
    case rstComplexF64: return rstF64;
    case rstComplexS16: return rstS16;
    case rstComplexS32: return rstS32;
    case rstComplexS8: return rstS8;
    default: return type;
  }
}

const char16_t* PixelTypeName(rstPixelType type) noexcept { return IsKnown(type) ? rows[type].name : u"Unknown"; }

rstPixelType PixelTypeFromName(TextView name) noexcept {
  for (std::int32_t code = rstU1; code <= rstComplexS8; ++code)
    if (EqualNoCase(name, rows[code].name)) return static_cast<rstPixelType>(code);
  return rstUnknown;
}

bool Holds(rstPixelType to, rstPixelType from) noexcept {
  if (to == from) return true;
  if (!IsReal(to) || !IsReal(from)) return false;
  if (to == rstF64) return true;
  if (to == rstF32) return from < rstU32;  // whole numbers of up to 16 bits
  return IsInteger(from) && rows[to].low <= rows[from].low && rows[to].high >= rows[from].high;
}

rstPixelType CommonPixelType(rstPixelType a, rstPixelType b) noexcept {
  for (std::int32_t code = rstU1; code < rstF64; ++code) {
    const auto type = static_cast<rstPixelType>(code);
    if (Holds(type, a) && Holds(type, b)) return type;
  }
  return rstF64;
}

}  // namespace tovi
