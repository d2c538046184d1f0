/*
 * Carries points between the reference of a transform's output and that of its model, and through
 * a fitted GDAL transformer. Towards the map, the transformer works first and FromModel projects
 * its results; towards native space, ToModel comes first. A point that GDAL cannot transform comes
 * back empty, while the call still succeeds.
 */
#include "platform/host/geometry/BasicTransform.h"

#include <gdal_alg.h>

#include "platform/host/gdal/GdalSetup.h"
#include "platform/host/geometry/Projecting.h"

namespace tovi {

bool MapSide::Projects() const { return NeedProjecting(ofModel, ofOutput); }

void MapSide::SetOutputReference(ISpatialReference* reference) {
  ofOutput = reference;
  if (!IsValidSpatialReference(ofModel)) ofModel = reference;
}

HRESULT MapSide::ToModel(std::span<WKSPoint> points) const { return Project(points, ofOutput, ofModel); }
HRESULT MapSide::FromModel(std::span<WKSPoint> points) const { return Project(points, ofModel, ofOutput); }

// Documents written by hand have only one reference, so the second is optional.
void MapSide::Persist(Archive& archive) {
  // The second reference is stored only if it is another object than the first. When reading, its
  // absence means that both are the same.
  ComPtr<ISpatialReference> differing = ofModel == ofOutput ? nullptr : ofModel;
  const char16_t* const type = u"SpatialReference";  // of both objects
  archive(u"SpatialReference", ofOutput, type);
  archive(u"ModelReference", differing, type);
  if (archive.reads) ofModel = differing ? differing : ofOutput;
}

GdalTransformer::GdalTransformer(void* owned) {
  if (owned) m_transformer.reset(owned, GDALDestroyTransformer);
}

HRESULT GdalTransformer::ApplyModel(toviTransformDirection direction, std::span<WKSPoint> points,
                                    std::span<const double> heights) const {
  if (!m_transformer) return E_PENDING;
  std::vector<double> x, y, z;
  std::vector<WKSPoint*> valid;
  // Empty points are left out of the call, so `valid` leads each result back to its place in
  // `points`.
  for (std::size_t i = 0; i < points.size(); ++i) {
    if (points[i].IsEmpty()) continue;
    x.push_back(points[i].x);
    y.push_back(points[i].y);
    z.push_back(heights.empty() ? 0 : heights[i]);
    valid.push_back(&points[i]);
  }
  if (valid.empty()) return S_OK;
  const GdalUse gdal;
  std::vector<int> done(valid.size());
  // The fit leads from native to map, so the way back is GDAL's "destination to source".
  GDALUseTransformer(m_transformer.get(), direction == toviMapToNative, static_cast<int>(valid.size()), x.data(),
                     y.data(), z.data(), done.data());
  for (std::size_t i = 0; i < valid.size(); ++i)
    *valid[i] = done[i] && std::isfinite(x[i]) && std::isfinite(y[i]) ? WKSPoint{x[i], y[i]} : WKSPoint{};
  return S_OK;
}

}  // namespace tovi
