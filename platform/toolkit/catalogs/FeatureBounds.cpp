/*
 * Measures the extents of layers and shapes, unites the areas of a layer, and warns about shapes
 * that may not suit a raster: those without an area, and those that miss it for lack of a spatial
 * reference. Both overloads of FindBounds start from what the dataset, table or envelope offers,
 * and visit features or vertices only beyond that. ShapesWithoutArea needs its Add calls first,
 * since AddWarnings judges the totals.
 */
#include "platform/toolkit/catalogs/FeatureBounds.h"

#include <ogr_geometry.h>

#include "platform/host/geometry/Projecting.h"
#include "platform/host/geometry/Shape.h"
#include "platform/host/tables/BasicTable.h"
#include "platform/runtime/ShellText.h"

namespace tovi {

// Asks the class for its extent as a dataset first, then as a table, and reads the shapes one by
// one only if it is neither. In the table case `out` is assigned even if the query fails, so
// callers have to test the result.
HRESULT FindBounds(IFeatureClass& features, ISpatialReference* reference, ComPtr<IEnvelope>& out) {
  if (const auto dataset = Query<IGeoDataset>(&features)) return dataset->get_Extent(&out);
  WKSEnvelope bounds;
  if (const auto table = Query<BasicTable>(&features)) {
    const HRESULT result = table->QueryExtent(bounds);
    out = MakeEnvelope(bounds, reference);
    return result;
  }
  RETURN_IF_FAILED(ForEachFeature(features, /*filter=*/nullptr, [&](IFeatureRow& feature) -> HRESULT {
    ComPtr<IGeometry> shape;
    RETURN_IF_FAILED(feature.get_Shape(&shape));
    bounds = Union(bounds, CoordsOf(CallGetter(shape, &IGeometry::get_Envelope)));
    return S_OK;
  }));
  out = MakeEnvelope(bounds, reference);
  return S_OK;
}

HRESULT FindBounds(IGeometry* shape, ISpatialReference* reference, WKSEnvelope& out) {
  ComPtr<IEnvelope> box;
  ComPtr<IGeometry> placed;
  RETURN_IF_FAILED(shape->get_Envelope(&box));
  out = CoordsOf(box);
  const ComPtr<ISpatialReference> shapeReference = ReferenceOf(shape);
  RETURN_IF_FAILED(Project(out, shapeReference, reference));
  // The projected envelope is already an answer, so each exit from here on returns S_OK with it.
  // Projecting the vertices only serves to tighten it.
  if (IsReadInParts(shape) || !NeedProjecting(shapeReference, reference) ||
      Failed(ProjectShape(shape, reference, placed)) || Failed(placed->get_Envelope(&box)))
    return S_OK;
  const WKSEnvelope narrower = CoordsOf(box);
  // Accepted only within the first result, so this step can shrink `out` but never enlarge or
  // empty it.
  if (!narrower.IsEmpty() && out.Contains(narrower)) out = narrower;
  return S_OK;
}

void ShapesWithoutArea::Add(IGeometry* shape) {
  if (!shape || IsReadInParts(shape)) return;  // a large layer of polygons, which is read in parts
  const std::shared_ptr<const OGRGeometry> vertices = OgrGeometry(shape);
  if (!vertices) return;
  // OGR's dimension is 0 for points, 1 for lines and 2 for polygons.
  const auto count = [&](const OGRGeometry& one) {
    ++m_all;
    m_withoutArea += one.getDimension() < 2;
  };
  // wkbFlatten drops the Z and M flags, so collections with heights are split too. A collection of
  // two polygons and a point adds 3 to m_all and 1 to m_withoutArea; a multipolygon counts once.
  if (wkbFlatten(vertices->getGeometryType()) != wkbGeometryCollection) return count(*vertices);
  for (const OGRGeometry* one : *vertices->toGeometryCollection()) count(*one);
}

void ShapesWithoutArea::AddWarnings(const Binding& binding, const char16_t* argument) const {
  // Only a mixture is reported: 2 of 5 gives a warning, 0 of 5 or 5 of 5 gives none.
  if (m_withoutArea > 0 && m_withoutArea < m_all)
    binding.Warn(FormatString(
        u"%s: %lld of %lld shapes are points or lines, and have no area. Create areas with ST_Buffer in ogr2ogr -sql.",
        argument, m_withoutArea, m_all));
}

HRESULT UniteFeatures(IFeatureClass& features, ComPtr<IGeometry>& out) {
  OGRGeometryCollection shapes;
  ComPtr<ISpatialReference> reference;
  RETURN_IF_FAILED(ForEachFeature(features, /*filter=*/nullptr, [&](IFeatureRow& feature) -> HRESULT {
    ComPtr<IGeometry> shape;
    RETURN_IF_FAILED(feature.get_Shape(&shape));
    const std::shared_ptr<const OGRGeometry> vertices = OgrGeometry(shape);
    if (!vertices || vertices->getDimension() < 2) return S_OK;
    // addGeometry stores a copy, so `vertices` may be released after each feature.
    shapes.addGeometry(vertices.get());
    reference = ReferenceOf(shape);
    return S_OK;
  }));
  out = shapes.IsEmpty() ? nullptr : UniteAreas(MakeGeometry(&shapes, reference));
  return S_OK;
}

// True only if the shapes lack a reference, the raster has one, and the box, read in the raster's
// reference, shares nothing with its extent. An empty box gives false.
static bool LieOutside(IEnvelope* shapes, const Grid& raster) {
  const WKSEnvelope box = CoordsOf(shapes);
  return !box.IsEmpty() && !IsValidSpatialReference(ReferenceOf(shapes)) && IsValidSpatialReference(raster.reference) &&
         PartOf(raster.extent, raster.reference, box).IsEmpty();
}

void WarnOfUnplacedShapes(const Binding& binding, const VARIANT& written, IEnvelope* shapes, const Grid& raster) {
  if (written.vt != VT_BSTR || !LieOutside(shapes, raster)) return;
  const String path(View(written.bstrVal));
  // Text tables and spreadsheets are advised to get a .prj file beside them: for sites.csv the
  // command writes sites.prj. Other formats are to be converted to a new GeoPackage.
  const bool isPlainTable = std::ranges::any_of(std::array{u"csv", u"tsv", u"txt", u"xlsx", u"ods"},
                                                [&](TextView text) { return HasExtension(path, text); });
  binding.Warn(FormatString(u"%s does not overlap the raster and has no spatial reference. ", FileOf(path)) +
               (isPlainTable ? FormatString(u"Set one: gdalsrsinfo -o wkt_esri EPSG:CODE > %s",
                                            QuoteForShell(path.substr(0, path.rfind(u'.')) + u".prj"))
                             : FormatString(u"Set one: ogr2ogr -a_srs EPSG:CODE placed.gpkg %s", QuoteForShell(path))));
}

}  // namespace tovi
