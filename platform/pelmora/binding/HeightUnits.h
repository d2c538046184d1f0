// Heights that count in another unit than their map, like feet on a map in metres.
#pragma once

#include "platform/pelmora/binding/Binding.h"

namespace tovi {

// Brings heights into the unit of their map's cells, or into metres where these are degrees, as far as both are known.
// An argument ZFactor other than 1 stands for that instead; users are told where it does not fit the units.
HRESULT TakeUnitOfMap(const Binding& binding, Input& heights);

// The same into metres, which the models of sensors expect. The raster may be null.
HRESULT TakeMetres(const Binding& binding, const char16_t* argument, ComPtr<Raster>& heights);

}  // namespace tovi
