// Arguments of the band arithmetic function.
#pragma once

#include "platform/pelmora/function/Arguments.h"

namespace tovi {

struct IBandArithmeticFunctionArguments : Interface<> {
  static constexpr GUID iid = "9F61EE8E-8B7F-43ED-B59A-3D866BDF3F10"_guid;
  virtual HRESULT get_Raster(IUnknown** out) = 0;
  virtual HRESULT put_Raster(IUnknown* raster) = 0;
  virtual HRESULT get_Method(std::int32_t* out) = 0;  // 0: a user's expression; 1 to 29: a built-in index
  virtual HRESULT put_Method(std::int32_t method) = 0;
  // Bands and numbers of an index ("4 3 0.5"), or the expression ("(B4 - B3) / (B4 + B3)").
  virtual HRESULT get_BandIndexes(BSTR* out) = 0;
  virtual HRESULT put_BandIndexes(const char16_t* text) = 0;
};

}  // namespace tovi
