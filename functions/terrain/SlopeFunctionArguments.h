// Arguments of the slope function.
#pragma once

#include "functions/terrain/SlopeScaling.h"

namespace tovi {

struct ISlopeFunctionArguments : Interface<> {
  static constexpr GUID iid = "AFA7C443-CB8A-4263-8FBF-927B38EDF1B8"_guid;
  virtual HRESULT get_DEM(IUnknown** out) = 0;
  virtual HRESULT put_DEM(IUnknown* raster) = 0;
  virtual HRESULT get_ZFactor(double* out) = 0;
  virtual HRESULT put_ZFactor(double factor) = 0;
  virtual HRESULT get_AnalysisTargetDevice(std::int32_t* out) = 0;
  virtual HRESULT put_AnalysisTargetDevice(std::int32_t device) = 0;
  virtual HRESULT get_DeviceId(std::int32_t* out) = 0;
  virtual HRESULT put_DeviceId(std::int32_t device) = 0;
};

}  // namespace tovi
