// Where the features of a class lie.
#pragma once

#include "platform/host/tables/Table.h"

namespace tovi {

// The envelope of all features, whose shapes have that reference; empty when there is none.
HRESULT FindBounds(IFeatureClass& features, ISpatialReference* reference, ComPtr<IEnvelope>& out);

// One polygon of all areas of the class; null when it has none.
HRESULT UniteFeatures(IFeatureClass& features, ComPtr<IGeometry>& out);

}  // namespace tovi
