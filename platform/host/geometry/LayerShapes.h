// The shapes that a file holds.
#pragma once

#include <vector>

#include "platform/host/geometry/Geometry.h"

namespace tovi {

// Adds the shapes of a layer in its reference, null for a row without one. The path is that of a table file or
// "file/layer"; without a layer the first one counts. E_FAIL for a layer that cannot hold any.
HRESULT ReadShapes(const String& path, std::vector<ComPtr<IGeometry>>& shapes);
// Whether it reads any, told by the first one. Otherwise the error says why.
bool HasShapes(const String& path);

}  // namespace tovi
