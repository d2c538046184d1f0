// A list of geometries.
#pragma once

#include "platform/host/documents/TypedList.h"
#include "platform/host/geometry/Geometry.h"

namespace tovi {

// The class registration uses clsid, whereas iid stands for the interface; they differ, so one
// cannot replace the other.
struct IGeometryArray : TypedListInterface<IGeometry> {
  static constexpr GUID iid = "A72C23C0-143C-4C7D-98B5-21C2AFFDA7FD"_guid;
  static constexpr GUID clsid = "95536F2D-3AA7-44A1-BD66-409314EA9245"_guid;
  static constexpr const char16_t* elementName = u"Geometry";
};

}  // namespace tovi
