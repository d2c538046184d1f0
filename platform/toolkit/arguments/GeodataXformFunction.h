// Functions that georeference their input.
#pragma once

#include "platform/host/geometry/GeodataXform.h"

namespace tovi {

// The georeferencing of a function's input. Before Bind, there is no transform and no extent, and the cell size is 0.
struct IGeodataXformFunction : Interface<> {
  static constexpr GUID iid = "81B2F5C1-9958-4A8C-BA91-57DE9635FC7F"_guid;
  virtual HRESULT get_GeodataXform(IGeodataXform** out) = 0;
  virtual HRESULT get_NativeExtent(IEnvelope** out) = 0;
  virtual HRESULT get_NativeCellSize(IPnt** out) = 0;
};

}  // namespace tovi
