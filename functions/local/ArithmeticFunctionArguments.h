// Arguments of the arithmetic function.
#pragma once

#include "platform/pelmora/function/CommonChoices.h"
#include "platform/pelmora/function/TypedArguments.h"

namespace tovi {

enum toviRasterArithmeticOperation : std::int32_t {
  toviArithmeticSum = 1,
  toviArithmeticDifference,
  toviArithmeticProduct,
  toviArithmeticQuotient,
  toviArithmeticPower,
  toviArithmeticRemainder,
  toviArithmeticFractionDifference,
};
inline constexpr Choice arithmeticOperations[] = {
    {u"Sum", toviArithmeticSum},
    {u"Difference", toviArithmeticDifference},
    {u"Product", toviArithmeticProduct},
    {u"Quotient", toviArithmeticQuotient},
    {u"Power", toviArithmeticPower},
    {u"Remainder", toviArithmeticRemainder},
    {u"FractionDifference", toviArithmeticFractionDifference},
};

enum toviToleranceType : std::int16_t {
  toviToleranceRelative = 0,  // a share of the second value
  toviToleranceAbsolute = 1,  // other values too
};
inline constexpr Choice toleranceTypes[] = {{u"Relative", toviToleranceRelative}, {u"Absolute", toviToleranceAbsolute}};

struct IArithmeticFunctionArguments : ArgumentsInterface {
  static constexpr GUID iid = "53BB1FD8-513F-4C2F-9DB5-F65AEA821569"_guid;
  ARGUMENT(IUnknown*, Raster, .acceptsNumbers = true)
  ARGUMENT(IUnknown*, Raster2, .acceptsNumbers = true)
  ARGUMENT_PUT_FIRST(toviRasterArithmeticOperation, Operation, .fallback = toviArithmeticSum,
                     .choices = arithmeticOperations, .acceptsNames = true)
  ARGUMENT(toviExtentType, ExtentType, .choices = extentTypes, .whenAbsent = S_OK)
  ARGUMENT(toviCellsizeType, CellsizeType, .fallback = toviCellsizeSmallest, .choices = cellsizeTypes,
           .whenAbsent = S_OK)
  ARGUMENT_ROW(std::int32_t, RasterToGenerate, .fallback = -1)  // 1 or 2: that input is constants, the other a raster
  ARGUMENT_ROW(bool, AdjustPixelType, .fallback = true, .resolves = false, .inJson = false)
  ARGUMENT_ROW(Variant, RasterInfo, .kind = ArgumentKind::RasterInfo, .resolves = false,
               .inJson = false)  // the shape of the output when both sides are numbers
};

struct IFractionDifferenceArguments : ArgumentsInterface {
  static constexpr GUID iid = "67D1A487-52C9-47F9-9F42-DB49CECE3DAD"_guid;
  ARGUMENT(toviToleranceType, ToleranceType, .choices = toleranceTypes, .resolves = false, .inJson = false,
           .whenAbsent = S_OK)
  ARGUMENT(double, ToleranceSize, .resolves = false, .inJson = false, .whenAbsent = S_OK)
};

class ArithmeticFunctionArguments final
    : public FunctionArguments<IArithmeticFunctionArguments, IFractionDifferenceArguments> {
 public:
  using FunctionArguments::FunctionArguments;

  HRESULT get_Raster2(IUnknown** out) override;                        // a number comes out as a Scalar
  HRESULT get_Operation(toviRasterArithmeticOperation* out) override;  // also of its name
  HRESULT Resolve(IRow* row, IPropertySet* properties) override;
};

}  // namespace tovi
