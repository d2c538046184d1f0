/*
 * Reads the vector features of a file or of a table in it as geometries, and explains to the user
 * why there are none. Everything that takes a path goes through OpenLayer, which opens the file
 * with GDAL, chooses the layer and notes the file. OpenShapes then reads a small layer at once,
 * but wraps a large one with polygons in a LargeLayer, which reads by box on request and lends
 * each thread a handle of its own. Functions that open a path for callers elsewhere create a
 * GdalUse first; the local helpers leave that to them.
 */
#include "platform/host/geometry/LayerShapes.h"

#include <ogrsf_frmts.h>

#include "platform/host/gdal/CloudAccess.h"
#include "platform/host/gdal/GdalSetup.h"
#include "platform/host/gdal/OpenedFileLog.h"
#include "platform/host/gdal/StagingFolder.h"
#include "platform/host/gdal/WritingFormats.h"
#include "platform/host/geometry/PointColumns.h"
#include "platform/host/geometry/Shape.h"
#include "platform/parallel/Threads.h"
#include "platform/runtime/FileEntries.h"
#include "platform/runtime/FileNames.h"
#include "platform/runtime/ShellText.h"

namespace tovi {
namespace {

constexpr const char16_t* noShapesText = u"It has no vector features.";

// Has no full stop, because each use continues the sentence.
constexpr const char16_t* needsAreasText = u"It has only lines or points, but polygons are needed";

// Says that a layer needs buffers, with the command that makes them. `shape` is an expression in SQL.
String TextOfNeededBuffers(TextView file, OGRLayer& layer, TextView shape, bool areDegrees) {
  // ST_Buffer measures in the units of the coordinates, so degrees need a much smaller number:
  // 0.0005 degrees are about 55 m from north to south.
  return needsAreasText + FormatString(
                              u", like buffers around them: ogr2ogr areas.gpkg %s -dialect sqlite -sql "
                              u"\"SELECT ST_Buffer(%s, %s) FROM '%s'\"",
                              QuoteForShell(file), shape, areDegrees ? u"0.0005" : u"50", FromUtf8(layer.GetName()));
}

// Explains why a table has no shapes. If it has columns with coordinates, the text has a command that makes buffers.
String WhyNoShapes(TextView file, OGRLayer& layer) {
  OGRFeatureDefn& columns = *layer.GetLayerDefn();
  // The names keep the order of the fields, so the column numbers that FindPointColumns returns
  // are also indexes into this list.
  const std::vector<String> names =
      ListOf(columns.GetFieldCount(), [&](std::int32_t i) { return FromUtf8(columns.GetFieldDefn(i)->GetNameRef()); });
  const std::optional<PointColumns> points = FindPointColumns(names);
  if (!points) return noShapesText;
  const auto number = [&](int column) {
    // Tables such as CSV files often have their numbers as text, and MakePoint needs real numbers.
    return FormatString(u"CAST(%s AS REAL)", names[static_cast<std::size_t>(column)]);
  };
  // The new points have no reference of their own, so for degrees the command also has to state
  // the system.
  return TextOfNeededBuffers(file, layer, FormatString(u"MakePoint(%s, %s)", number(points->x), number(points->y)),
                             points->areDegrees) +
         (points->areDegrees ? u" -a_srs EPSG:4326" : u"");
}

// The two must move together. Moving the file leaves the dataset where it is, so the pointer to
// the layer stays valid.
struct OpenedLayer {
  GDALDatasetUniquePtr file;
  OGRLayer* layer = nullptr;  // owned by the file
};

HRESULT OpenLayer(const String& path, OpenedLayer& out) {
  auto& [file, layer] = out;
  RETURN_IF_FAILED(RefusePipe(path));
  // Clears earlier errors, so that the one reported at the end belongs to this path.
  ForgetGdalError();
  const auto open = [](const std::filesystem::path& place) -> GDALDatasetUniquePtr {
    if (!StagingFolder::AwaitDelivery(place)) return nullptr;  // another process may be replacing the files
    const DatasetNamedByUser namedByUser(place.native());
    constexpr const char* options[] = {writesNoGfsFile, nullptr};
    return GDALDatasetUniquePtr(
        GDALDataset::Open(place.c_str(), GDAL_OF_VECTOR | GDAL_OF_VERBOSE_ERROR, nullptr, options));
  };
  // Files in a cloud may need a signature. If the path has none, an earlier one for the same folder is used.
  const std::filesystem::path fullPath = ToFileName(WithSignature(StripAndStoreSignature(path)));
  file = open(fullPath);
  // The path is first taken as a file. If it opens but several of its layers qualify, that error
  // is final.
  if (file) RETURN_IF_FAILED(FindOnlyLayer(*file, path, layer));
  // Otherwise, the last part of the path may name a layer: for data.gpkg/roads, this opens
  // data.gpkg and looks for roads.
  if (!file && (file = open(fullPath.parent_path()))) layer = file->GetLayerByName(fullPath.filename().c_str());
  // The reasons run from the most specific to the most general: a table without shapes, a missing
  // table, a raster, and at last GDAL's own error.
  if (!layer || layer->GetGeomType() == wkbNone) {
    if (layer) return ChainError(E_FAIL, path, {}, WhyNoShapes(path, *layer));
    // GDAL can also open a folder as a dataset. A name that is missing there is a missing file and
    // not a missing table.
    if (file && std::filesystem::is_regular_file(fullPath.parent_path())) return ReportMissingTable(*file, path);
    if (GDALIdentifyDriverEx(fullPath.c_str(), GDAL_OF_RASTER, nullptr, nullptr))
      return ChainError(E_FAIL, path, {},
                        u"It is a raster: Clip takes it as ClippingRaster, and P2V converts it to vector features.");
    // With an error code, exists() does not throw. A path that cannot be checked counts as not
    // found.
    std::error_code ignored;
    return ChainGdalError(path, std::filesystem::exists(fullPath, ignored) ? E_FAIL : E_FILE_NOT_FOUND);
  }

  // Comes after all checks, so that attempts that failed are not noted.
  OpenedFileLog::Note(*file);
  return S_OK;
}

// Adds an entry for each feature, even for one without a shape. OpenShapes removes the null
// entries, while ReadShapes passes the list on as it is.
void AddShapes(OGRLayer& layer, std::vector<ComPtr<IGeometry>>& shapes) {
  const ComPtr<ISpatialReference> reference = MakeSpatialReference(layer.GetSpatialRef());
  for (const OGRFeatureUniquePtr& feature : layer) shapes.push_back(MakeGeometry(feature->GetGeometryRef(), reference));
}

// ---- large layers

// Whether to read only the requested shapes, instead of the whole layer at once. True only for polygons, because no
// function requests lines or points by their extent, and only for formats with a spatial index or quickly read bounds.
bool IsLarge(OGRLayer& layer) {
  constexpr GIntBig mostShapesReadAtOnce = 10000;
  const OGRwkbGeometryType type = wkbFlatten(layer.GetGeomType());
  const bool findsShapesFast = layer.TestCapability(OLCFastSpatialFilter) || layer.TestCapability(OLCFastGetExtent);
  // Random reading is needed because Read fetches features by ID if there is no index. The count
  // comes last, since it may have to go through the whole layer. Exactly 10000 features are not
  // yet large.
  return (type == wkbPolygon || type == wkbMultiPolygon) && findsShapesFast && layer.TestCapability(OLCRandomRead) &&
         layer.GetFeatureCount(TRUE) > mostShapesReadAtOnce;
}

// Reads the shapes of a large layer when they are needed. Each thread that reads at the same time has its own handle.
class LargeLayer final : public ShapeSource {
 public:
  explicit LargeLayer(String path) : m_path(std::move(path)) {}
  HRESULT Init(OpenedLayer opened);

  WKSEnvelope Extent() const override { return m_extent; }
  HRESULT Read(const WKSEnvelope& box, Use use) const override;

 private:
  struct FeatureWithBounds {
    WKSEnvelope bounds;
    GIntBig feature;
  };

  const String m_path;
  bool m_hasIndex = false;
  std::vector<FeatureWithBounds> m_featureBounds;  // used if there is no index
  // Init sets this, the bounds and m_hasIndex, and nothing changes them later. So Read uses them
  // without the lock, but Init must have finished before threads share the object.
  WKSEnvelope m_extent;
  mutable std::mutex m_mutex;
  // Guarded by m_mutex. A handle has a filter and a reading position, so just one thread may use
  // it at a time. Mutable, because Read borrows handles although it is const.
  mutable std::vector<OpenedLayer> m_idleHandles;
};

// With an index, only the extent is determined. Without one, a single pass collects the bounds of
// each feature, which Read compares with its box later.
HRESULT LargeLayer::Init(OpenedLayer opened) {
  OGRLayer& layer = *opened.layer;
  m_hasIndex = layer.TestCapability(OLCFastSpatialFilter);
  if (m_hasIndex) {
    RETURN_IF_FAILED(FindExtent(layer, m_extent));
  } else {
    ForgetGdalError();
    for (const OGRFeatureUniquePtr& feature : layer)
      if (const WKSEnvelope bounds = BoundsOf(feature->GetGeometryRef()); !bounds.IsEmpty()) {
        // Features without a shape or with empty bounds are not listed, so Read does not fetch
        // them.
        m_featureBounds.push_back({bounds, feature->GetFID()});
        m_extent = Union(m_extent, bounds);
      }
    // A read error ends the loop just like the end of the layer does. Without this test, the rest
    // of the shapes would be missing unnoticed.
    if (HasGdalError()) return ChainGdalError(m_path);
  }
  // FindExtent has removed its filters, so the first Read can take over this handle.
  m_idleHandles.push_back(std::move(opened));
  return S_OK;
}

// Passes the shapes to `use` in bags of up to 10000 with the number -1, and large ones alone with
// their feature ID. A failure of `use` ends the reading.
HRESULT LargeLayer::Read(const WKSEnvelope& box, Use use) const {
  constexpr int mostInBag = 10000;
  // A flat polygon with one ring takes 13 bytes and 16 for each vertex, so it passes this limit of
  // 65536 bytes from 4096 vertices on.
  constexpr std::size_t mostBytes = 1 << 16;  // larger shapes get a bag and a number of their own, for caches
  const GdalUse gdal;
  OpenedLayer opened;
  {
    // The lock is held just while a handle is taken, so that threads can read at the same time.
    const std::lock_guard lock(m_mutex);
    if (!m_idleHandles.empty()) {
      opened = std::move(m_idleHandles.back());
      m_idleHandles.pop_back();
    }
  }
  // All handles are in use, or an earlier failure has closed one. The file is opened again,
  // outside the lock because that can be slow.
  if (!opened.file) RETURN_IF_FAILED(OpenLayer(m_path, opened));
  OGRLayer& layer = *opened.layer;
  ForgetGdalError();
  OGRGeometryCollection bag;
  const auto add = [&](const OGRFeatureUniquePtr& feature) -> HRESULT {
    std::unique_ptr<OGRGeometry> shape(feature ? feature->StealGeometry() : nullptr);
    if (!shape) return S_OK;
    // Curves are replaced by straight segments before the size is measured, because the segments
    // can take much more space.
    if (shape->hasCurveGeometry()) shape.reset(shape->getLinearGeometry());
    const bool isAlone = shape->WkbSize() > mostBytes;
    OGRGeometryCollection largeShape;
    (isAlone ? largeShape : bag).addGeometryDirectly(shape.release());
    if (isAlone) return use(largeShape, /*number=*/feature->GetFID());
    if (bag.getNumGeometries() < mostInBag) return S_OK;
    if (IsCancelled()) return E_CANCELLED;
    RETURN_IF_FAILED(use(bag, /*number=*/-1));
    bag.empty();
    return S_OK;
  };
  if (m_hasIndex) {
    // The handle may still have the filter of an earlier read, so it must be set or removed each
    // time. A box around the whole layer needs none.
    if (box.Contains(m_extent)) layer.SetSpatialFilter(nullptr);
    else layer.SetSpatialFilterRect(box.xmin, box.ymin, box.xmax, box.ymax);
    for (const OGRFeatureUniquePtr& feature : layer) RETURN_IF_FAILED(add(feature));
  } else {
    // The bounds in memory rule out most of the work: a feature is fetched from the file if its
    // bounds meet the box.
    for (const FeatureWithBounds& entry : m_featureBounds)
      if (!entry.bounds.Disjoint(box)) RETURN_IF_FAILED(add(OGRFeatureUniquePtr(layer.GetFeature(entry.feature))));
  }
  if (HasGdalError()) return ChainGdalError(m_path);
  {
    // Returned before the last call of `use`, since the bag owns its shapes and another thread can
    // read meanwhile. A read that failed does not get here, and its handle is closed.
    const std::lock_guard lock(m_mutex);
    m_idleHandles.push_back(std::move(opened));
  }
  return bag.IsEmpty() ? S_OK : use(bag, /*number=*/-1);
}

}  // namespace

// Chooses the one layer with content, and fails if several have some. Layers with 0, 5 and 0
// features give the second; with 3 and 8, the error suggests the second. If all are empty, the
// first one stays; a file without layers gives null and S_OK.
HRESULT FindOnlyLayer(GDALDataset& file, TextView path, OGRLayer*& out) {
  constexpr int mostNamed = 12;  // nautical charts have a hundred
  out = file.GetLayer(0);
  if (file.GetLayerCount() < 2) return S_OK;
  const auto canHoldShapes = [](OGRLayer* layer) { return layer->GetGeomType() != wkbNone; };
  // If no layer can hold shapes, as in a workbook, rows of plain tables count. Otherwise such
  // tables are ignored, so that they don't compete with the layers that have shapes.
  bool areTables = true;
  for (OGRLayer* const layer : file.GetLayers()) areTables = areTables && !canHoldShapes(layer);
  int count = 0;
  // The message suggests the layer with most rows, because the first sheet of a workbook may only explain the others.
  GIntBig most = 0;
  String names;
  for (OGRLayer* const layer : file.GetLayers()) {
    const GIntBig rows = areTables || canHoldShapes(layer) ? layer->GetFeatureCount() : 0;
    if (rows == 0) continue;
    // Layers after the twelfth are still counted, which decides about the ellipsis, but not named.
    if (++count <= mostNamed) names += (count > 1 ? u", " : u"") + FromUtf8(layer->GetName());
    if (rows > most) out = layer;
    most = std::max(most, rows);
  }
  if (count < 2) return S_OK;
  return ChainError(E_FAIL, path, {},
                    FormatString(u"Select one of its layers, as in %s/%s: %s%s", path, FromUtf8(out->GetName()), names,
                                 count > mostNamed ? u", …" : u"."));
}

HRESULT ReportMissingTable(GDALDataset& file, TextView path) {
  constexpr int mostNamed = 12;
  String names;
  for (int i = 0; i < std::min(file.GetLayerCount(), mostNamed); ++i)
    names += (i > 0 ? u", " : u"") + FromUtf8(file.GetLayer(i)->GetName());
  // The path ends with the name of the table, so its parent is the file that the error is about.
  return ChainError(E_FILE_NOT_FOUND, FolderOf(path), {},
                    FormatString(u"There is no table %s, only %s%s", FileOf(path), names,
                                 file.GetLayerCount() > mostNamed ? u", …" : u"."));
}

// Avoids reading all shapes where an index helps. The stated extent is not simply taken over,
// since it can be larger than the shapes, for instance after some were deleted.
HRESULT FindExtent(OGRLayer& layer, WKSEnvelope& out) {
  constexpr double farAway = 1e9;  // beyond any coordinate
  const auto find = [&] {
    WKSEnvelope bounds;
    for (const OGRFeatureUniquePtr& feature : layer) bounds = Union(bounds, BoundsOf(feature->GetGeometryRef()));
    return bounds;
  };
  out = {};
  ForgetGdalError();
  OGREnvelope stated;
  // If there are shapes at each side of the stated extent, or beyond it, these determine the extent of the layer.
  bool touchesAllSides = layer.GetExtent(&stated, TRUE) == OGRERR_NONE && layer.TestCapability(OLCFastSpatialFilter);
  // For a stated extent from 0 to 10 in both directions, the four strips are x up to 0, x from 10,
  // y up to 0 and y from 10. A shape that reaches an edge or goes beyond it meets one of them, so
  // the union of what they find is the true extent.
  const double west = stated.MinX - farAway, south = stated.MinY - farAway;
  const double east = stated.MaxX + farAway, north = stated.MaxY + farAway;
  for (const WKSEnvelope& side : {WKSEnvelope{west, south, stated.MinX, north},
                                  {stated.MaxX, south, east, north},
                                  {west, south, east, stated.MinY},
                                  {west, stated.MaxY, east, north}}) {
    if (!touchesAllSides) break;
    layer.SetSpatialFilterRect(side.xmin, side.ymin, side.xmax, side.ymax);
    const WKSEnvelope found = find();
    // An empty strip proves that the stated extent is too large on that side. The search by strips
    // ends, and all shapes are read instead.
    touchesAllSides = !found.IsEmpty();
    out = Union(out, found);
  }
  // Must come before the full pass, which would otherwise see just the last strip. Callers also go
  // on using the layer.
  layer.SetSpatialFilter(nullptr);
  if (!touchesAllSides) out = find();
  return HasGdalError() ? ChainGdalError(FromUtf8(layer.GetName())) : S_OK;
}

HRESULT ReadShapes(const String& path, std::vector<ComPtr<IGeometry>>& shapes) {
  const GdalUse gdal;
  OpenedLayer opened;
  RETURN_IF_FAILED(OpenLayer(path, opened));
  AddShapes(*opened.layer, shapes);
  return S_OK;
}

// S_OK with a null `out` means that the layer was opened but has no shapes.
HRESULT OpenShapes(const String& path, ComPtr<IGeometry>& out) {
  out = nullptr;
  const GdalUse gdal;
  OpenedLayer opened;
  RETURN_IF_FAILED(OpenLayer(path, opened));
  if (IsLarge(*opened.layer)) {
    // Has to be made before `opened` is moved into the LargeLayer.
    const ComPtr<ISpatialReference> reference = MakeSpatialReference(opened.layer->GetSpatialRef());
    const auto layer = std::make_shared<LargeLayer>(path);
    RETURN_IF_FAILED(layer->Init(std::move(opened)));
    // The bag shares ownership of the layer, which therefore lives on for later reads.
    if (!layer->Extent().IsEmpty()) out = MakeBag(layer, reference);
    return S_OK;
  }
  std::vector<ComPtr<IGeometry>> shapes;
  AddShapes(*opened.layer, shapes);
  std::erase(shapes, nullptr);
  if (!shapes.empty()) out = shapes.size() == 1 ? shapes.front() : MakeBag(shapes);
  return S_OK;
}

// Stops at the first shape that fits, so a good file is seldom read to its end. Before it returns
// false, it reports the reason as an error.
bool HasShapes(const String& path, bool needsArea) {
  const GdalUse gdal;
  OpenedLayer opened;
  if (Failed(OpenLayer(path, opened))) return false;
  bool hasOtherShapes = false;
  for (const OGRFeatureUniquePtr& feature : *opened.layer) {
    const OGRGeometry* const shape = feature->GetGeometryRef();
    if (shape && (!needsArea || shape->getDimension() > 1)) return true;
    hasOtherShapes = hasOtherShapes || shape;
  }
  ChainError(E_FAIL, path, {}, hasOtherShapes ? WhyNoAreas(Variant(path)) : String(noShapesText));
  return false;
}

// Whether all lines are closed, so that they can be converted to areas.
static bool AreOutlines(OGRLayer& layer) {
  bool areClosed = layer.GetFeatureCount() > 0;
  for (const OGRFeatureUniquePtr& feature : layer) {
    // forceTo takes over the shape, and returns it unchanged if it cannot convert it. So the
    // dimension tells the result: 2 for a closed line, but still 1 for an open one. A feature
    // without a shape also counts as not closed.
    const std::unique_ptr<OGRGeometry> area(OGRGeometryFactory::forceTo(feature->StealGeometry(), wkbPolygon));
    areClosed = areClosed && area && area->getDimension() == 2;
  }
  return areClosed;
}

String WhyNoAreas(const VARIANT& shapes) {
  const GdalUse gdal;
  // Shapes that are not given as a path leave nothing to open, so the text then has just general
  // advice and no command.
  const String path(shapes.vt == VT_BSTR ? View(shapes.bstrVal) : TextView());
  OpenedLayer opened;
  if (path.empty() || Failed(OpenLayer(path, opened))) return String(needsAreasText) + u", like buffers around them.";
  OGRLayer& layer = *opened.layer;
  // The name of the file that was really opened: for data.gpkg/roads it is data.gpkg, which is
  // what ogr2ogr needs.
  const String file = FromUtf8(opened.file->GetDescription());
  if (AreOutlines(layer))
    return needsAreasText + FormatString(u": ogr2ogr -nlt POLYGON areas.gpkg %s", QuoteForShell(file));
  const String column = FromUtf8(layer.GetGeometryColumn());
  const bool areDegrees = layer.GetSpatialRef() && layer.GetSpatialRef()->IsGeographic();
  // Formats such as shapefiles have no name for the column with the shapes. GDAL's SQLite dialect
  // calls it geometry then.
  return TextOfNeededBuffers(file, layer, column.empty() ? u"geometry" : column, areDegrees);
}

}  // namespace tovi
