// The shapes that a file holds.
#pragma once

#include "platform/host/geometry/Geometry.h"

namespace tovi {

// All shapes of a layer in one bag, in the layer's reference. The path is that of a table file or "file/layer"; without
// a layer the first one counts. S_FALSE and null when there is no shape; E_FAIL for a layer that cannot hold any.
HRESULT ReadShapes(const String& path, ComPtr<IGeometry>& out);
// Whether it reads any, told by the first one. Otherwise the error says why.
bool HasShapes(const String& path);

}  // namespace tovi
