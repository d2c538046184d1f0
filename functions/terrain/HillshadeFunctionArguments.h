// Arguments of the hillshade function.
#pragma once

#include "functions/terrain/SlopeScaling.h"

namespace tovi {

enum toviHillshadeType : std::int32_t { toviHillshadeTraditional = 0, toviHillshadeMultidirectional = 1 };

struct IHillshadeFunctionArguments : Interface<> {
  static constexpr GUID iid = "14A88F3B-6BEE-4F29-940B-F0D30D241D0D"_guid;
  virtual HRESULT get_DEM(IUnknown** out) = 0;
  virtual HRESULT put_DEM(IUnknown* raster) = 0;
  virtual HRESULT get_Azimuth(double* out) = 0;  // degrees; clockwise from north
  virtual HRESULT put_Azimuth(double degrees) = 0;
  virtual HRESULT get_Altitude(double* out) = 0;  // degrees above the horizon
  virtual HRESULT put_Altitude(double degrees) = 0;
  virtual HRESULT get_ZFactor(double* out) = 0;
  virtual HRESULT put_ZFactor(double factor) = 0;
};

struct IMultidirectionalHillshadeArguments : Interface<> {
  static constexpr GUID iid = "21342005-467C-4792-854F-75BB20C7A24F"_guid;
  virtual HRESULT get_HillshadeType(std::int32_t* out) = 0;
  virtual HRESULT put_HillshadeType(std::int32_t type) = 0;
};

}  // namespace tovi
