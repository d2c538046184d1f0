// What hosts ask of the geometric function.
#pragma once

#include "platform/pelmora/arguments/GeodataXformFunction.h"

namespace tovi {

struct IGeometricFunction : Interface<> {
  static constexpr GUID iid = "381ACE7D-B284-4494-BC7A-0DDCFE466F24"_guid;
  // As in IRasterFunctionImpl. True: the function rectifies the pixels; otherwise it leaves that to its readers.
  virtual HRESULT get_Resampling(std::int16_t* out) = 0;
  virtual HRESULT put_Resampling(std::int16_t value) = 0;
};

}  // namespace tovi
