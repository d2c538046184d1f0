// Arguments of the arithmetic function.
#pragma once

#include "platform/pelmora/function/Arguments.h"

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

struct IArithmeticFunctionArguments : Interface<> {
  static constexpr GUID iid = "53BB1FD8-513F-4C2F-9DB5-F65AEA821569"_guid;
  virtual HRESULT get_Raster(IUnknown** out) = 0;
  virtual HRESULT put_Raster(IUnknown* raster) = 0;
  virtual HRESULT get_Raster2(IUnknown** out) = 0;  // a number comes out as a Scalar
  virtual HRESULT put_Raster2(IUnknown* raster) = 0;
  virtual HRESULT put_Operation(std::int32_t operation) = 0;
  virtual HRESULT get_Operation(std::int32_t* out) = 0;
  virtual HRESULT get_ExtentType(std::int32_t* out) = 0;
  virtual HRESULT put_ExtentType(std::int32_t type) = 0;
  virtual HRESULT get_CellsizeType(std::int32_t* out) = 0;
  virtual HRESULT put_CellsizeType(std::int32_t type) = 0;
};

struct IFractionDifferenceArguments : Interface<> {
  static constexpr GUID iid = "67D1A487-52C9-47F9-9F42-DB49CECE3DAD"_guid;
  virtual HRESULT get_ToleranceType(std::int16_t* out) = 0;
  virtual HRESULT put_ToleranceType(std::int16_t type) = 0;
  virtual HRESULT get_ToleranceSize(double* out) = 0;
  virtual HRESULT put_ToleranceSize(double size) = 0;
};

}  // namespace tovi
