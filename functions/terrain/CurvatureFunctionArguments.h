// Arguments of the curvature function.
#pragma once

#include "platform/pelmora/function/Arguments.h"

namespace tovi {

enum toviCurvatureType : std::int32_t {
  toviCurvatureStandard = 0,
  toviCurvatureProfile = 1,   // along the slope
  toviCurvaturePlanform = 2,  // across it; other values too
};

struct ICurvatureFunctionArguments : Interface<> {
  static constexpr GUID iid = "67D656E6-D7B1-4819-AF72-BBB6C1AEEAD4"_guid;
  virtual HRESULT get_Raster(IUnknown** out) = 0;
  virtual HRESULT put_Raster(IUnknown* raster) = 0;
  virtual HRESULT get_Type(std::int32_t* out) = 0;
  virtual HRESULT put_Type(std::int32_t type) = 0;
  virtual HRESULT get_ZFactor(double* out) = 0;
  virtual HRESULT put_ZFactor(double factor) = 0;
};

}  // namespace tovi
