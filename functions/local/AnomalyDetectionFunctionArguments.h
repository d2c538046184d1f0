// Arguments of the anomaly detection function.
#pragma once

#include "platform/pelmora/function/Arguments.h"

namespace tovi {

struct IAnomalyDetectionFunctionArguments : Interface<> {
  static constexpr GUID iid = "CB154AE2-E8FD-4E33-86D8-19FF4E21A744"_guid;
  virtual HRESULT get_Raster(IUnknown** out) = 0;
  virtual HRESULT put_Raster(IUnknown* raster) = 0;
  virtual HRESULT get_DetectionMethod(std::int32_t* out) = 0;
  virtual HRESULT put_DetectionMethod(std::int32_t method) = 0;
  virtual HRESULT get_ComputeGlobalMean(VARIANT_BOOL* out) = 0;
  virtual HRESULT put_ComputeGlobalMean(VARIANT_BOOL value) = 0;
  virtual HRESULT get_KernelSize(std::int32_t* out) = 0;  // pixels on each side of the neighbourhood
  virtual HRESULT put_KernelSize(std::int32_t size) = 0;
  virtual HRESULT get_MeanVec(IDoubleArray** out) = 0;  // the mean of each band, and the least score that is kept
  virtual HRESULT put_MeanVec(IDoubleArray* means) = 0;
};

}  // namespace tovi
