// Heights in another unit than their map, like feet on a map in metres.
#pragma once

#include "platform/toolkit/binding/Binding.h"

namespace tovi {

// Converts heights that state a unit to that of the map, or to metres if the map is in degrees. An argument ZFactor
// other than 1 replaces the conversion. Warns if it does not fit the units, and if heights without a unit are
// assumed to be in the unit of the map, and that is not metres.
HRESULT ConvertToMapUnit(const Binding& binding, Input& heights);

// Same, but converts to metres, which sensor models expect. The raster may be null.
HRESULT ConvertToMetres(const Binding& binding, const char16_t* argument, ComPtr<Raster>& heights);

}  // namespace tovi
