// The kinds of geodata transforms, and what some of them answer besides IGeodataXform. The native space of an image has
// x = column, y = -row at the centres of pixels.
#pragma once

#include "platform/host/geometry/GeodataXform.h"

namespace tovi {

struct IRasterDataset;

// Marks a transform that only shifts and scales: columns stay columns, and rows stay rows.
struct IUprightTransform : Interface<> {
  static constexpr GUID iid = "0B6E53D1-7C48-4F7A-9D25-6A1F83C4E902"_guid;
};

// Several transforms in a row. Native to map runs from the first to the last, whose reference is that of the whole.
struct ICompositeTransform : Interface<> {
  static constexpr GUID iid = "17AC03FF-547D-4714-AF19-C474E1F1C153"_guid;
  virtual HRESULT get_Count(std::int32_t* out) = 0;
  virtual HRESULT get_Element(std::int32_t index, IGeodataXform** out) = 0;
};

// Allows rasters to place their pixels on straight lines between exact points of the transform that it wraps.
struct IToleranceTransform : Interface<> {
  static constexpr GUID iid = "59B8596F-2C6A-4DFD-BB63-D413B4703851"_guid;
  virtual HRESULT get_Transform(IGeodataXform** out) = 0;
  virtual HRESULT get_Tolerance(double* out) = 0;  // in native pixels
};

// A chance to get ready for many points of an area. It never changes a result.
struct ITransformArea : Interface<> {
  static constexpr GUID iid = "45B14F29-01B8-489A-9F55-CD21EA84FD7F"_guid;
  virtual HRESULT Prepare(toviTransformDirection direction, double cellWidth, double cellHeight, IEnvelope* area) = 0;
};

// Answered by transforms that save work when their results are meant for coarse cells.
struct ITransformPrecision : Interface<> {
  static constexpr GUID iid = "F533CF88-29BD-4D4B-88D0-050622A46C3A"_guid;
  virtual HRESULT put_CellSize(double size) = 0;  // 0 asks for exact results
};

// Answered by transforms that read their model from the dataset that they place.
struct IDatasetTransform : Interface<> {
  static constexpr GUID iid = "53973756-696B-4496-9F7D-31B42BF23D81"_guid;
  virtual HRESULT put_RasterDataset(IRasterDataset* dataset) = 0;
};

// Answered by transforms that need the key property "_DPM" of their raster.
struct IProductModelTransform : Interface<> {
  static constexpr GUID iid = "5846F268-7B9D-4AA4-A2C2-6EB4A2A8BAE5"_guid;
  virtual HRESULT put_ProductModel(const VARIANT& model) = 0;
};

// Answered by polynomials that were fitted to places known in both spaces.
struct IControlPointXform : Interface<> {
  static constexpr GUID iid = "B8A34DB7-E73B-4A09-8815-A7B729E33504"_guid;
  // As many native points as points of the map, which are in the transform's reference.
  virtual HRESULT GetControlPoints(std::vector<WKSPoint>& native, std::vector<WKSPoint>& map, std::int32_t& order) = 0;
  // Fits both directions anew. E_INVALIDARG, and the transform as before, unless there are 3 pairs for order 1, 6 for
  // order 2, or 10 for order 3, that determine it.
  virtual HRESULT DefineFromControlPoints(std::vector<WKSPoint> native, std::vector<WKSPoint> map,
                                          std::int32_t order) = 0;
};

// Places that are known both in native space and on the map.
struct ControlPoints {
  std::vector<WKSPoint> native, map;
  ComPtr<ISpatialReference> reference;  // of the map
};

// Each of these is null when its points do not determine it.

// Least squares, for each direction apart. Orders 1 to 3 take 3, 6 and 10 points; order 0 is 2 from 6 points on,
// else 1.
ComPtr<IGeodataXform> MakePolynomialTransform(const ControlPoints& points, std::int32_t order);
// A thin plate spline, which passes through all points.
ComPtr<IGeodataXform> MakeSplineTransform(const ControlPoints& points);
// The view of a plane through a pinhole, from 4 points or more.
ComPtr<IGeodataXform> MakeProjectiveTransform(const ControlPoints& points);
// map x = c[0] x + c[1] y + c[2], map y = c[3] x + c[4] y + c[5].
ComPtr<IGeodataXform> MakeAffineTransform(std::span<const double, 6> c, ISpatialReference* reference);

ComPtr<IGeodataXform> MakeToleranceTransform(IGeodataXform* wrapped, double tolerance);
// What a tolerance transform wraps; any other transform itself.
ComPtr<IGeodataXform> Unwrapped(IGeodataXform* transform);
// The steps that a transform takes from native to map space: the members of a composite, else the transform alone.
std::vector<ComPtr<IGeodataXform>> StepsOf(IGeodataXform* transform);
// One transform after the other, in one composite. The tolerance of either holds for the whole.
ComPtr<IGeodataXform> ChainTransforms(IGeodataXform* first, IGeodataXform* second);

// A transform that can be changed without moving the rasters that hold the original. Null for null.
HRESULT CopyTransform(IGeodataXform* transform, ComPtr<IGeodataXform>& out);
// Whether two transforms persist alike. One that does not persist equals only itself.
bool IsSameTransform(IGeodataXform* a, IGeodataXform* b);

ComPtr<ISpatialReference> MapReferenceOf(IGeodataXform* transform);  // null for null
// The box around the images of an envelope's outline; E_FAIL and unchanged when no point has one.
HRESULT TransformExtent(IGeodataXform& transform, toviTransformDirection direction, WKSEnvelope& extent);
// The lengths of the images of a cell's two edges, for the cell whose middle is `place`. E_FAIL where there are none.
HRESULT TransformCellSize(IGeodataXform& transform, toviTransformDirection direction, WKSPoint place, PointPair& cell);

}  // namespace tovi
