// Arguments of the local operation function.
#pragma once

#include "platform/toolkit/arguments/CommonChoices.h"
#include "platform/toolkit/arguments/TypedArguments.h"

namespace tovi {

enum toviLocalOperation : std::int32_t {
  toviLocalSquareRoot = 4,
  toviLocalACos = 6,
  toviLocalASin = 7,
  toviLocalATan = 8,
  toviLocalAbs = 10,
  toviLocalAnd = 17,  // for logical operations, any number except 0 is true
  toviLocalNot = 18,
  toviLocalOr = 19,
  toviLocalXor = 20,
  toviLocalCos = 21,
  toviLocalCosH = 22,
  toviLocalEqual = 24,
  toviLocalExp = 25,
  toviLocalExp10 = 26,
  toviLocalExp2 = 27,
  toviLocalGreater = 28,
  toviLocalGreaterEqual = 29,
  toviLocalInteger = 30,
  toviLocalIsNull = 31,
  toviLocalFloat = 32,
  toviLocalLess = 33,
  toviLocalLessEqual = 34,
  toviLocalLn = 35,
  toviLocalLog10 = 36,
  toviLocalLog2 = 37,
  toviLocalRemainder = 44,
  toviLocalNegate = 45,
  toviLocalNotEqual = 46,
  toviLocalRoundDown = 48,
  toviLocalRoundUp = 49,
  toviLocalSetNull = 50,  // (condition, value): the value if the condition is 0, otherwise NoData
  toviLocalSin = 51,
  toviLocalSinH = 52,
  toviLocalSquare = 53,
  toviLocalTan = 56,
  toviLocalTanH = 57,
  toviLocalASinH = 60,
  toviLocalATan2 = 61,
  toviLocalLargest = 67,
  toviLocalSmallest = 70,
  toviLocalConditional = 78,  // (condition, a, b): a if the condition is not 0, otherwise b
  toviLocalPick = 84,         // (position, rasters …): the raster at that position, starting at 1
  toviLocalACosH = 91,
  toviLocalATanH = 92,
};
inline constexpr Choice localOperations[] = {
    {u"SquareRoot", toviLocalSquareRoot},
    {u"ACos", toviLocalACos},
    {u"ASin", toviLocalASin},
    {u"ATan", toviLocalATan},
    {u"Abs", toviLocalAbs},
    {u"And", toviLocalAnd},
    {u"Not", toviLocalNot},
    {u"Or", toviLocalOr},
    {u"Xor", toviLocalXor},
    {u"Cos", toviLocalCos},
    {u"CosH", toviLocalCosH},
    {u"Equal", toviLocalEqual},
    {u"Exp", toviLocalExp},
    {u"Exp10", toviLocalExp10},
    {u"Exp2", toviLocalExp2},
    {u"Greater", toviLocalGreater},
    {u"GreaterEqual", toviLocalGreaterEqual},
    {u"Integer", toviLocalInteger},
    {u"IsNull", toviLocalIsNull},
    {u"Float", toviLocalFloat},
    {u"Less", toviLocalLess},
    {u"LessEqual", toviLocalLessEqual},
    {u"Ln", toviLocalLn},
    {u"Log10", toviLocalLog10},
    {u"Log2", toviLocalLog2},
    {u"Remainder", toviLocalRemainder},
    {u"Negate", toviLocalNegate},
    {u"NotEqual", toviLocalNotEqual},
    {u"RoundDown", toviLocalRoundDown},
    {u"RoundUp", toviLocalRoundUp},
    {u"SetNull", toviLocalSetNull, u"the second raster if the first one is 0, otherwise NoData"},
    {u"Sin", toviLocalSin},
    {u"SinH", toviLocalSinH},
    {u"Square", toviLocalSquare},
    {u"Tan", toviLocalTan},
    {u"TanH", toviLocalTanH},
    {u"ASinH", toviLocalASinH},
    {u"ATan2", toviLocalATan2},
    {u"Largest", toviLocalLargest},
    {u"Smallest", toviLocalSmallest},
    {u"Conditional", toviLocalConditional, u"the second raster if the first one is not 0, otherwise the third"},
    {u"Pick", toviLocalPick, u"the raster whose position the first raster states, from 1 for the second raster"},
    {u"ACosH", toviLocalACosH},
    {u"ATanH", toviLocalATanH},
};

struct ILocalOperationFunctionArguments : ArgumentsInterface {
  static constexpr GUID iid = "99737E13-5F2E-4736-AF0C-E6DAE5BC077F"_guid;
  ARGUMENT(IUnknown*, Rasters, .kind = ArgumentKind::Rasters, .acceptsNumbers = true,
           .help = u"The operands: rasters and numbers, in the order of the operation.")
  ARGUMENT(toviLocalOperation, Operation, .choices = localOperations, .need = Need::Always,
           .help = u"The operation on each pixel.")
  ARGUMENT(toviExtentType, ExtentType, .choices = extentTypes, .codeIfAbsent = S_OK)
  ARGUMENT_WITHOUT_ACCESSORS(toviCellsizeType, CellsizeType, .fallback = toviCellsizeSmallest, .choices = cellsizeTypes)
  ARGUMENT_WITHOUT_ACCESSORS(Variant, RasterInfo, .kind = ArgumentKind::RasterInfo, .acceptsCatalogFields = false,
                             .help = u"The extent and cell size of the output, if all of Rasters are numbers.")
};

inline constexpr GUID CLSID_LocalOperationFunction = "3ECB15F2-6443-443E-9228-659328507FEE"_guid;

}  // namespace tovi
