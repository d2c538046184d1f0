// Where the features of a class lie.
#pragma once

#include "platform/host/tables/Table.h"
#include "platform/pelmora/binding/Binding.h"

namespace tovi {

// The envelope of all features, whose shapes have that reference; empty when there is none.
HRESULT FindBounds(IFeatureClass& features, ISpatialReference* reference, ComPtr<IEnvelope>& out);
// The bounds of a shape on another map, which are narrower than those of the box around it.
HRESULT FindBounds(IGeometry* shape, ISpatialReference* reference, WKSEnvelope& out);

// One polygon of all areas of the class; null when it has none.
HRESULT UniteFeatures(IFeatureClass& features, ComPtr<IGeometry>& out);

// Counts the shapes where areas are needed: points and lines beside them have none.
class ShapesOfAreas {
 public:
  void Add(IGeometry* shape);  // or several in one
  void Tell(const Binding& binding, const char16_t* argument) const;

 private:
  std::int64_t m_all = 0, m_others = 0;
};

// Whether numbers without a spatial reference miss the raster, but would lie on it as degrees.
bool LookLikeDegrees(IEnvelope* shapes, const Grid& raster);
inline constexpr const char16_t* degreesWithoutReference = u"These look like degrees. Add EPSG:4326 behind them.";
// Shapes without a spatial reference are taken to have the raster's. Warns when those of a file, which the argument's
// value names, then lie outside the raster.
void WarnOfUnplacedShapes(const Binding& binding, const VARIANT& written, IEnvelope* shapes, const Grid& raster);

}  // namespace tovi
