// Arguments of the unit conversion function.
#pragma once

#include "platform/pelmora/function/Arguments.h"

namespace tovi {

struct IUnitConversionFunctionArguments : Interface<> {
  static constexpr GUID iid = "E13D8443-10D2-41E3-9254-B480D5E632DC"_guid;
  virtual HRESULT get_Raster(IUnknown** out) = 0;
  virtual HRESULT put_Raster(IUnknown* raster) = 0;
  virtual HRESULT get_FromUnit(std::int32_t* out) = 0;  // a code of toviUnits; 0: what the raster says
  virtual HRESULT put_FromUnit(std::int32_t unit) = 0;
  virtual HRESULT get_ToUnit(std::int32_t* out) = 0;
  virtual HRESULT put_ToUnit(std::int32_t unit) = 0;
};

}  // namespace tovi
