/*
 * Gathers pointers to the class descriptors that other files define into one table, so that a
 * caller can go through the layer's classes without knowing their headers. A descriptor such as
 * IdentityTransformClass carries the class identifier, its name and a function that makes an
 * object.
 */
#include "platform/LayerClasses.h"

#include "platform/host/Array.h"
#include "platform/host/Colormap.h"
#include "platform/host/Fields.h"
#include "platform/host/GeodataXform.h"
#include "platform/host/Json.h"
#include "platform/host/Names.h"
#include "platform/host/PixelBlock.h"
#include "platform/host/PropertySet.h"
#include "platform/host/QueryFilter.h"
#include "platform/host/Raster.h"
#include "platform/host/RecordSet.h"
#include "platform/host/Records.h"
#include "platform/host/Shape.h"
#include "platform/host/Statistics.h"
#include "platform/pelmora/RasterInfo.h"
#include "platform/runtime/Settings.h"

namespace tovi {

std::span<const Class* const> LayerClasses() {
  // Static, because the returned span only points at this array and must stay valid after the
  // call. The entries are addresses, so the table can be built before the descriptors themselves
  // are initialised.
  static const Class* const classes[] = {
      &ArrayClass,
      &StringArrayClass,
      &DoubleArrayClass,
      &LongArrayClass,
      &VariantArrayClass,
      &PropertySetClass,
      &JSONObjectClass,
      &JSONArrayClass,
      &RasterDatasetNameClass,
      &FeatureClassNameClass,
      &WorkspaceNameClass,
      &ObjectHolderClass,
      &ColourClass,
      &GPMessageClass,
      &PntClass,
      &PointClass,
      &EnvelopeClass,
      &MultipointClass,
      &PolylineClass,
      &PolygonClass,
      &GeometryBagClass,
      &SpatialReferenceClass,
      &UnknownSystemClass,
      &IdentityTransformClass,
      &ImageTransformClass,
      &PixelBlockClass,
      &RasterClass,
      &RasterColormapClass,
      &RasterStatisticsClass,
      &RasterHistogramClass,
      &RasterLODInfosClass,
      &RectangleTransformClass,
      &CompositeTransformClass,
      &FieldsClass,
      &RecordSetClass,
      &IdentifierSetClass,
      &QueryFilterClass,
      &SpatialQueryFilterClass,
      &EnvironmentSettingsClass,
  };
  // The span takes its length from the array, so a new entry above needs no count to be changed.
  return classes;
}

}  // namespace tovi
