// The kinds of geodata transforms, and the interfaces that some of them have besides IGeodataXform. The native space of
// an image has x = column, y = -row at pixel centres.
#pragma once

#include "platform/host/geometry/GeodataXform.h"

namespace tovi {

struct IRasterDataset;

// Marks a transform that only shifts and scales, so that columns stay columns, and rows stay rows.
struct IAxisAlignedTransform : Interface<> {
  static constexpr GUID iid = "0B6E53D1-7C48-4F7A-9D25-6A1F83C4E902"_guid;
};

// Applies several transforms in order, from native to map space. Its reference is that of the last one.
struct ICompositeTransform : Interface<> {
  static constexpr GUID iid = "17AC03FF-547D-4714-AF19-C474E1F1C153"_guid;
  virtual HRESULT get_Count(std::int32_t* out) = 0;
  virtual HRESULT get_Element(std::int32_t index, IGeodataXform** out) = 0;
};

// Allows rasters to interpolate pixel positions linearly between exact points of the wrapped transform.
struct IToleranceTransform : Interface<> {
  static constexpr GUID iid = "59B8596F-2C6A-4DFD-BB63-D413B4703851"_guid;
  virtual HRESULT get_Transform(IGeodataXform** out) = 0;
  virtual HRESULT get_Tolerance(double* out) = 0;  // in native pixels
};

// Implemented by transforms that can prepare for many points of an area. This never changes a result.
struct ITransformArea : Interface<> {
  static constexpr GUID iid = "45B14F29-01B8-489A-9F55-CD21EA84FD7F"_guid;
  // The area and its cells are on the map. Callers always pass toviNativeToMap, even if they transform map points.
  virtual HRESULT Prepare(toviTransformDirection direction, double cellWidth, double cellHeight, IEnvelope* area) = 0;
};

// Implemented by transforms that can save work if results are needed only for coarse cells.
struct ITransformPrecision : Interface<> {
  static constexpr GUID iid = "F533CF88-29BD-4D4B-88D0-050622A46C3A"_guid;
  virtual HRESULT put_CellSize(double size) = 0;  // 0 requests exact results
};

// Implemented by transforms that read their model from the dataset that they georeference.
struct IDatasetTransform : Interface<> {
  static constexpr GUID iid = "53973756-696B-4496-9F7D-31B42BF23D81"_guid;
  virtual HRESULT put_RasterDataset(IRasterDataset* dataset) = 0;
};

// Implemented by transforms that need the product model of their raster, which is its key property "_DPM".
struct IProductModelTransform : Interface<> {
  static constexpr GUID iid = "5846F268-7B9D-4AA4-A2C2-6EB4A2A8BAE5"_guid;
  virtual HRESULT put_ProductModel(const VARIANT& model) = 0;
};

// Implemented by polynomials that were fitted to control points.
struct IControlPointXform : Interface<> {
  static constexpr GUID iid = "B8A34DB7-E73B-4A09-8815-A7B729E33504"_guid;
  // Returns as many native points as map points; the latter are in the transform's reference.
  virtual HRESULT GetControlPoints(std::vector<WKSPoint>& native, std::vector<WKSPoint>& map, std::int32_t& order) = 0;
  // Fits both directions again. Orders 1, 2 and 3 need at least 3, 6 and 10 pairs that determine the polynomial;
  // otherwise the result is E_INVALIDARG, and the transform is unchanged.
  virtual HRESULT DefineFromControlPoints(std::vector<WKSPoint> native, std::vector<WKSPoint> map,
                                          std::int32_t order) = 0;
};

// Positions that are known both in native space and on the map.
struct ControlPoints {
  std::vector<WKSPoint> native, map;
  ComPtr<ISpatialReference> reference;  // of the map
};

// Each of these functions returns null if its points do not determine the transform.

// Fits polynomials by least squares, separately for each direction. Orders 1 to 3 need 3, 6 and 10 points; order 0
// means 2 if there are 6 points or more, else 1.
ComPtr<IGeodataXform> MakePolynomialTransform(const ControlPoints& points, std::int32_t order);
// Fits a thin plate spline, which passes through all points.
ComPtr<IGeodataXform> MakeSplineTransform(const ControlPoints& points);
// Fits a projective transform (homography), the view of a plane through a pinhole, to 4 points or more.
ComPtr<IGeodataXform> MakeProjectiveTransform(const ControlPoints& points);
// map x = c[0] x + c[1] y + c[2], map y = c[3] x + c[4] y + c[5].
ComPtr<IGeodataXform> MakeAffineTransform(std::span<const double, 6> c, ISpatialReference* reference);

ComPtr<IGeodataXform> MakeToleranceTransform(IGeodataXform* wrapped, double tolerance);
// Returns the transform that a tolerance transform wraps; any other transform as it is.
ComPtr<IGeodataXform> WithoutTolerance(IGeodataXform* transform);
// Returns the members of a composite, from native to map space; any other transform as the only one.
std::vector<ComPtr<IGeodataXform>> StepsOf(IGeodataXform* transform);
// Combines two transforms, which are applied in order, to one composite. A tolerance of either holds for the whole.
ComPtr<IGeodataXform> ChainTransforms(IGeodataXform* first, IGeodataXform* second);

// Copies a transform, so that changing the copy does not move the rasters that use the original. Null for null. `out`
// is released first, so it must not hold the only reference to `transform`.
HRESULT CopyTransform(IGeodataXform* transform, ComPtr<IGeodataXform>& out);
// Whether two transforms have the same persisted form. One that cannot be persisted equals only itself.
bool IsSameTransform(IGeodataXform* a, IGeodataXform* b);

ComPtr<ISpatialReference> MapReferenceOf(IGeodataXform* transform);  // null for null
// Replaces an extent by the bounds of its transformed outline. E_FAIL if no point can be transformed; the extent is
// then unchanged.
HRESULT TransformExtent(IGeodataXform& transform, toviTransformDirection direction, WKSEnvelope& extent);
// Transforms the width and height of the cell whose centre is `place`. E_FAIL if that is not possible.
HRESULT TransformCellSize(IGeodataXform& transform, toviTransformDirection direction, WKSPoint place, NumberPair& cell);

}  // namespace tovi
