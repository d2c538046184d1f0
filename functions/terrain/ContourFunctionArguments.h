// Arguments of the contour function.
#pragma once

#include "platform/pelmora/function/Arguments.h"

namespace tovi {

enum toviContourType : std::int32_t { toviContourLines = 0, toviContourFill = 1, toviContourSmoothSurface = 2 };

struct IContourFunctionArguments : Interface<> {
  static constexpr GUID iid = "8662CBB7-5777-42FF-A764-26DDD8F1B87A"_guid;
  virtual HRESULT get_DEM(IUnknown** out) = 0;
  virtual HRESULT put_DEM(IUnknown* raster) = 0;
  virtual HRESULT get_SigmaGaussian(double* out) = 0;  // pixels
  virtual HRESULT put_SigmaGaussian(double sigma) = 0;
  virtual HRESULT get_ContourType(std::int32_t* out) = 0;
  virtual HRESULT put_ContourType(std::int32_t type) = 0;
  virtual HRESULT get_ZBase(double* out) = 0;  // the level from which all others are counted
  virtual HRESULT put_ZBase(double level) = 0;
  virtual HRESULT get_NumberOfContours(std::int32_t* out) = 0;  // in the range of a block; 0: ContourInterval holds
  virtual HRESULT put_NumberOfContours(std::int32_t count) = 0;
  virtual HRESULT get_ContourInterval(double* out) = 0;
  virtual HRESULT put_ContourInterval(double interval) = 0;
  virtual HRESULT get_NthContourLineInBold(std::int32_t* out) = 0;
  virtual HRESULT put_NthContourLineInBold(std::int32_t n) = 0;
  virtual HRESULT get_ZFactor(double* out) = 0;
  virtual HRESULT put_ZFactor(double factor) = 0;
};

}  // namespace tovi
