/*
 * Registers a typed list of geometries as a creatable class under its clsid.
 */
#include "platform/host/geometry/GeometryArray.h"

namespace tovi {

const ClassRegistration GeometryArrayClass{IGeometryArray::clsid, u"GeometryArray",
                                           CreateObject<TypedList<IGeometryArray>>};

}  // namespace tovi
