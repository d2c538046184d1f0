// Arguments of the arithmetic function.
#pragma once

#include "platform/pelmora/arguments/CommonChoices.h"
#include "platform/pelmora/arguments/TypedArguments.h"

namespace tovi {

// Declares the arguments for combining two operands, each a raster or a number, by one of seven
// operations. Two separate interfaces carry them: the first has the operands, the operation and
// the choices for the output, the second the tolerance, which applies to a single operation. One
// class implements both, so a caller sets the operation and its tolerance on the same object. The
// choice tables link the texts that users write to the enum values.
enum toviRasterArithmeticOperation : std::int32_t {
  // Each later member is one more than the one before, up to 7. A member inserted in between would
  // renumber those after it: Quotient would go from 4 to 5.
  toviArithmeticSum = 1,
  toviArithmeticDifference,
  toviArithmeticProduct,
  toviArithmeticQuotient,
  toviArithmeticPower,
  toviArithmeticRemainder,
  // With an absolute tolerance of 5, the values 7 and 10 give 0, because their distance 3 is below
  // it; 2 and 10 give 8.
  toviArithmeticFractionDifference,
};
// An operation added to the enum needs an entry here too, or it has no name to be chosen by.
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
  // With a ToleranceSize of 0.1 and a second value of 50, distances below 5 count as 0.
  toviToleranceRelative = 0,  // a share of the second value
  toviToleranceAbsolute = 1,  // other values too
};
inline constexpr Choice toleranceTypes[] = {{u"Relative", toviToleranceRelative}, {u"Absolute", toviToleranceAbsolute}};

struct IArithmeticFunctionArguments : ArgumentsInterface {
  // COM callers find the interface by this identifier and rely on its exact methods, so both must
  // stay as they are.
  static constexpr GUID iid = "53BB1FD8-513F-4C2F-9DB5-F65AEA821569"_guid;
  ARGUMENT(IUnknown*, Raster, .acceptsNumbers = true, .help = u"The first raster, or a number.")
  ARGUMENT(IUnknown*, Raster2, .acceptsNumbers = true, .help = u"The second raster, or a number.")
  ARGUMENT_PUT_FIRST(
      toviRasterArithmeticOperation, Operation, .fallback = toviArithmeticSum, .choices = arithmeticOperations,
      .acceptsNames = true,
      .help = u"What is done with the two; FractionDifference is their distance, or 0 where it is below ToleranceSize.")
  ARGUMENT(toviExtentType, ExtentType, .choices = extentTypes, .whenAbsent = S_OK)
  ARGUMENT(toviCellsizeType, CellsizeType, .fallback = toviCellsizeSmallest, .choices = cellsizeTypes,
           .whenAbsent = S_OK)
  ARGUMENT_ROW(
      std::int32_t, RasterToGenerate, .fallback = -1, .isUnset = true,
      .help = u"1 or 2 when that raster is made of the numbers that stand in its place; only for rows of a catalog.")
  ARGUMENT_ROW(bool, AdjustPixelType, .fallback = true, .resolves = false,
               .help =
                   u"Whether the output has a pixel type that holds the results; otherwise it has the larger one of "
                   u"the two rasters.")
  ARGUMENT_ROW(Variant, RasterInfo, .kind = ArgumentKind::RasterInfo, .resolves = false,
               .help = u"The cells and the extent of the output when both rasters are numbers.")
};

// Does not extend the interface above, so a caller that holds that one must query for this one.
struct IFractionDifferenceArguments : ArgumentsInterface {
  static constexpr GUID iid = "67D1A487-52C9-47F9-9F42-DB49CECE3DAD"_guid;
  ARGUMENT(toviToleranceType, ToleranceType, .choices = toleranceTypes, .resolves = false, .whenAbsent = S_OK,
           .onlyWith = {u"Operation", {toviArithmeticFractionDifference}},
           .help =
               u"Whether ToleranceSize is a share of the second raster or in units of the pixels. With Relative the "
               u"result is 0 where the second value is negative.")
  ARGUMENT(double, ToleranceSize, .resolves = false, .whenAbsent = S_OK,
           .onlyWith = {u"Operation", {toviArithmeticFractionDifference}},
           .help = u"Differences below this count as 0.")
};

class ArithmeticFunctionArguments final
    : public FunctionArguments<IArithmeticFunctionArguments, IFractionDifferenceArguments> {
 public:
  using FunctionArguments::FunctionArguments;

  HRESULT get_Raster2(IUnknown** out) override;                        // a number comes out as a Scalar
  // The stored value may be a name such as "Sum" instead of a number, while callers expect the
  // enum.
  HRESULT get_Operation(toviRasterArithmeticOperation* out) override;  // also of its name
  HRESULT Resolve(IRow* row, IPropertySet* properties) override;
};

}  // namespace tovi
