// Where the features of a class lie.
#pragma once

#include "platform/host/tables/Table.h"
#include "platform/pelmora/binding/Binding.h"

namespace tovi {

// The envelope of all features, whose shapes have that reference; empty when there is none.
HRESULT FindBounds(IFeatureClass& features, ISpatialReference* reference, ComPtr<IEnvelope>& out);

// One polygon of all areas of the class; null when it has none.
HRESULT UniteFeatures(IFeatureClass& features, ComPtr<IGeometry>& out);

// Shapes without a spatial reference are taken to have the raster's. Warns when they then lie outside the raster.
void WarnOfUnplacedShapes(const Binding& binding, const char16_t* argument, IEnvelope* shapes, const Grid& raster);

}  // namespace tovi
