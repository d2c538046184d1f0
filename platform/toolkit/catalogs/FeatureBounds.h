// Finds the extent of a class's features.
#pragma once

#include "platform/host/tables/Table.h"
#include "platform/toolkit/binding/Binding.h"

namespace tovi {

// Returns the envelope of all features; empty if there are none. `reference` is that of their shapes, so nothing is
// projected.
HRESULT FindBounds(IFeatureClass& features, ISpatialReference* reference, ComPtr<IEnvelope>& out);
// Returns the bounds of a shape on another map. They are smaller than those of its projected envelope.
HRESULT FindBounds(IGeometry* shape, ISpatialReference* reference, WKSEnvelope& out);

// Unites all areas of the class into one polygon; null if it has none.
HRESULT UniteFeatures(IFeatureClass& features, ComPtr<IGeometry>& out);

// Counts the shapes without an area, like points and lines, to warn about them if areas are needed.
class ShapesWithoutArea {
 public:
  void Add(IGeometry* shape);  // one or several shapes
  void AddWarnings(const Binding& binding, const char16_t* argument) const;

 private:
  std::int64_t m_all = 0, m_withoutArea = 0;
};

// Shapes without a spatial reference are assumed to be in the raster's. Warns if the shapes of a file, which the
// argument names, are outside the raster then.
void WarnOfUnplacedShapes(const Binding& binding, const VARIANT& written, IEnvelope* shapes, const Grid& raster);

}  // namespace tovi
