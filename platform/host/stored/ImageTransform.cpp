// The transform of a file that is rotated, or placed by control points or a camera model.
#include <gdal_priv.h>

#include "platform/host/gdal/GdalSetup.h"
#include "platform/host/products/RadarFacts.h"
#include "platform/host/rasters/SensorTransform.h"
#include "platform/host/stored/StoredReference.h"
#include "platform/runtime/FileNames.h"

namespace tovi {

// `g` is GDAL's geotransform, from the corner of the image. Native space has x = column and y = -row at pixel centres.
static ComPtr<IGeodataXform> FromPlacement(const double (&g)[6], ISpatialReference* reference) {
  const double coefficients[] = {g[1], -g[2], g[0] + (g[1] + g[2]) / 2, g[4], -g[5], g[3] + (g[4] + g[5]) / 2};
  return MakeAffineTransform(coefficients, reference);
}

static ComPtr<IGeodataXform> FromControlPoints(GDALDataset& dataset) {
  // GDAL counts columns and rows from the corner of an image, and rows downwards.
  const WKSEnvelope space = PixelSpaceOf(dataset);
  const double width = space.Width() / dataset.GetRasterXSize(), height = space.Height() / dataset.GetRasterYSize();
  ControlPoints points;
  for (const GDAL_GCP& point : std::span(dataset.GetGCPs(), static_cast<std::size_t>(dataset.GetGCPCount()))) {
    points.native.push_back({space.xmin + point.dfGCPPixel * width, space.ymax - point.dfGCPLine * height});
    points.map.push_back({point.dfGCPX, point.dfGCPY});
  }
  points.reference = MakeSpatialReference(dataset.GetGCPSpatialRef());
  if (!points.reference) points.reference = ReferenceOf(dataset);
  constexpr std::int32_t automaticOrder = 0;
  return MakePolynomialTransform(points, automaticOrder);
}

static ComPtr<IGeodataXform> FromRationalModel(GDALDataset& dataset) {
  std::vector<String> items;
  for (char** item = dataset.GetMetadata("RPC"); item && *item; ++item) items.push_back(FromUtf8(*item));
  return items.empty() ? nullptr : MakeRationalTransform(items);
}

ComPtr<IGeodataXform> CameraOfMappedFile(const String& file) {
  const GdalUse gdal;
  double g[6];  // the geotransform
  const GDALDatasetUniquePtr dataset(GDALDataset::Open(ToFileName(file).c_str(), GDAL_OF_RASTER));
  if (!dataset || dataset->GetGeoTransform(g) != CE_None || g[2] != 0 || g[4] != 0) return nullptr;
  const ComPtr<IGeodataXform> camera = FromRationalModel(*dataset);
  const double toPixels[] = {1 / g[1], 0, -g[0] / g[1] - 0.5, 0, -1 / g[5], g[3] / g[5] + 0.5};
  return camera ? ChainTransforms(MakeAffineTransform(toPixels, /*reference=*/nullptr), camera) : nullptr;
}

// Some drivers return {0, 1, 0, 0, 0, 1} for an image without georeferencing. Grids of points always have one.
static bool IsPlaced(GDALDataset& dataset, const double (&placement)[6]) {
  constexpr double none[] = {0, 1, 0, 0, 0, 1};
  constexpr std::string_view gridsOfPoints[] = {"XYZ", "GSAG", "GSBG", "GS7BG", "HF2", "ZMap"};
  return !std::ranges::equal(placement, none) || std::ranges::count(gridsOfPoints, dataset.GetDriverName()) > 0;
}

// If there are several placements, the order of precedence is that of GDAL's tools.
ComPtr<IGeodataXform> MakeImageTransform(GDALDataset& dataset) {
  double placement[6];
  if (dataset.GetGeoTransform(placement) == CE_None && IsPlaced(dataset, placement)) {
    const bool isAxisAligned = placement[2] == 0 && placement[4] == 0 && placement[1] > 0 && placement[5] < 0;
    return isAxisAligned ? nullptr : FromPlacement(placement, ReferenceOf(dataset));
  }
  if (const ComPtr<IGeodataXform> fitted = FromControlPoints(dataset)) return fitted;
  return FromRationalModel(dataset);
}

}  // namespace tovi
