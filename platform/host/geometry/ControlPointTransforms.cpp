// Transforms that are fitted to control points: polynomials, splines and projective maps.
#include <gdal_alg.h>

#include <Eigen/LU>

#include "platform/host/gdal/GdalSetup.h"
#include "platform/host/geometry/BasicTransform.h"

namespace tovi {
namespace {

constexpr PersistedClass aboutPolynomial{"6C0D3C0A-3B0B-4E77-8F39-5F0B9D1B7A52"_guid, u"PolynomialTransform",
                                         transformVersions};
constexpr PersistedClass aboutSpline{"9E41B7A6-52D3-4C08-B1F4-3D7C60A98E15"_guid, u"SplineTransform",
                                     transformVersions};
constexpr PersistedClass aboutProjective{"D27F08C5-1A94-4B6E-8C53-E5B2914F7A60"_guid, u"ProjectiveTransform",
                                         transformVersions};

// Whether all points are on a line, so that they do not determine a transform. GDAL does not notice this if coordinates
// are rounded.
bool LieOnALine(const std::vector<WKSPoint>& points) {
  // Sums products of the offsets from the first point. By the Cauchy-Schwarz inequality, xx * yy
  // equals xy * xy exactly if the offsets are proportional: (0,0), (1,2), (2,4) give 5 * 20 - 10 *
  // 10 = 0. The tolerance is relative, so the unit of the coordinates does not matter. A
  // horizontal or vertical line makes both sides 0 and also counts as a line.
  double xx = 0, xy = 0, yy = 0;
  for (const WKSPoint& point : points) {
    const double x = point.x - points.front().x, y = point.y - points.front().y;
    xx += x * x;
    xy += x * y;
    yy += y * y;
  }
  constexpr double tolerance = 1e-14;
  return !(xx * yy - xy * xy > tolerance * xx * yy);  // also true if a coordinate is not finite
}

// Two parallel lists: native[i] and map[i] are the same control point. The lists are read
// separately, so their lengths may differ until AreUsable has compared them.
struct PointPairs {
  std::vector<WKSPoint> native, map;

  bool AreUsable(std::size_t fewest) const {
    if (native.size() != map.size() || native.size() < fewest) return false;
    // Two points are on a line in any case, so they skip the test. They get this far only if the
    // caller accepts as few as two, as a polynomial of order 0 does.
    return native.size() == 2 || (!LieOnALine(native) && !LieOnALine(map));
  }

  std::vector<GDAL_GCP> ForGdal() const {
    // GDAL_GCP has pointers to mutable text, so a literal does not fit. The buffer is static
    // because the returned points still refer to it.
    static char noText[] = "";
    std::vector<GDAL_GCP> points;
    for (std::size_t i = 0; i < native.size(); ++i)
      points.push_back({noText, noText, native[i].x, native[i].y, map[i].x, map[i].y, 0});
    return points;
  }

  void Persist(Archive& archive) {
    PersistList(archive, u"NativePoints", native);
    PersistList(archive, u"MapPoints", map);
  }

 private:
  // Stores x, y, x, y, …
  static void PersistList(Archive& archive, const char16_t* name, std::vector<WKSPoint>& points) {
    std::vector<double> numbers;
    for (const WKSPoint& point : points) numbers.insert(numbers.end(), {point.x, point.y});
    ComPtr<IDoubleArray> array = MakeDoubleArray(numbers);
    archive(name, array, u"ArrayOfDouble");
    if (!archive.reads) return;
    numbers = ElementsOf(array.Get());
    // An odd count leaves an x without its y. The old points are then kept and the archive carries
    // the error.
    if (numbers.size() % 2 != 0) return archive.Note(E_FAIL);
    points.clear();
    for (std::size_t i = 0; i < numbers.size(); i += 2) points.push_back({numbers[i], numbers[i + 1]});
  }
};

// ---- fitted by GDAL

struct Fit {
  PointPairs pairs;
  MapSide side;            // spatial references of the points and of the output
  std::int32_t order = 0;  // of a polynomial; if 0, GDAL chooses it by the number of points
  // Not stored in documents but fitted again by Solve. Copies of the state share it.
  GdalTransformer transformer{};
};

class PolynomialTransform final : public ModelTransform<PolynomialTransform, Fit, IControlPointXform> {
 public:
  PolynomialTransform() : ModelTransform(aboutPolynomial) {}

  // Fits the transformer to the current points and order. Call it after each change of them, since
  // ApplyModel uses only the transformer.
  bool Solve() {
    // With order 0, GDAL accepts two points and places them without a rotation, as some files need.
    constexpr std::size_t fewestPoints[] = {2, 3, 6, 10};  // for each order
    if (state.order < 0 || state.order >= std::ssize(fewestPoints)) return false;
    if (!state.pairs.AreUsable(fewestPoints[state.order])) return false;
    const GdalUse gdal;
    const std::vector<GDAL_GCP> points = state.pairs.ForGdal();
    state.transformer =
        GdalTransformer(GDALCreateGCPTransformer(static_cast<int>(points.size()), points.data(), state.order, FALSE));
    return static_cast<bool>(state.transformer);
  }

  HRESULT GetControlPoints(std::vector<WKSPoint>& native, std::vector<WKSPoint>& map, std::int32_t& order) override {
    return Guard([&]() -> HRESULT {
      // FromModel projects in place, so it gets a copy; the fitted points must stay in the model's
      // reference. The output arguments are set only after projecting has succeeded.
      std::vector<WKSPoint> places = state.pairs.map;
      RETURN_IF_FAILED(state.side.FromModel(places));
      native = state.pairs.native;
      map = std::move(places);
      order = state.order > 0 ? state.order : native.size() < 6 ? 1 : 2;  // as GDAL chooses
      return S_OK;
    });
  }
  HRESULT DefineFromControlPoints(std::vector<WKSPoint> native, std::vector<WKSPoint> map,
                                  std::int32_t order) override {
    // Unlike documents, callers must name an order; 0 is refused here.
    if (order < 1) return E_INVALIDARG;
    return Guard([&] {
      // The fit is tried on a new object, so this transform stays as it was if the points are
      // unusable. The new points are in the output's reference, which therefore becomes the
      // model's as well.
      const auto fitted = Make<PolynomialTransform>();
      fitted->state = {{std::move(native), std::move(map)}, {state.side.ofOutput, state.side.ofOutput}, order};
      if (!fitted->Solve()) return E_INVALIDARG;
      state = fitted->state;
      return S_OK;
    });
  }

  void Persist(Archive& archive) override {
    state.pairs.Persist(archive);
    archive(u"Order", state.order);
    state.side.Persist(archive);
    // Solve runs only on input that was read without an error, and a failed fit makes reading
    // fail.
    if (archive.reads && Succeeded(archive.Result()) && !Solve()) archive.Note(E_FAIL);
  }

 protected:
  HRESULT ApplyModel(toviTransformDirection direction, std::span<WKSPoint> points) const override {
    return state.transformer.ApplyModel(direction, points);
  }
};

// Bookstein, "Principal warps: thin-plate splines and the decomposition of deformations", 1989.
class SplineTransform final : public ModelTransform<SplineTransform, Fit> {
 public:
  SplineTransform() : ModelTransform(aboutSpline) {}

  bool Solve() {
    // A thin-plate spline contains an affine part, which three points determine if they are not on
    // a line. There is no order to choose, so the one in Fit stays unused.
    constexpr std::size_t fewestPoints = 3;
    if (!state.pairs.AreUsable(fewestPoints)) return false;
    const GdalUse gdal;
    const std::vector<GDAL_GCP> points = state.pairs.ForGdal();
    state.transformer =
        GdalTransformer(GDALCreateTPSTransformer(static_cast<int>(points.size()), points.data(), FALSE));
    return static_cast<bool>(state.transformer);
  }

  void Persist(Archive& archive) override {
    state.pairs.Persist(archive);
    state.side.Persist(archive);
    if (archive.reads && Succeeded(archive.Result()) && !Solve()) archive.Note(E_FAIL);
  }

 protected:
  HRESULT ApplyModel(toviTransformDirection direction, std::span<WKSPoint> points) const override {
    return state.transformer.ApplyModel(direction, points);
  }
};

// ---- projective maps

using Matrix = Eigen::Matrix<double, 3, 3, Eigen::RowMajor>;

// Returns the matrix that centres the points at the origin, at a mean distance of 1, so that the equations are well
// conditioned.
Matrix Normalisation(const std::vector<WKSPoint>& points) {
  // For the corners of a square from (0,0) to (2,2), the centre is (1,1) and the mean distance
  // 1.414, so (2,2) becomes (0.707, 0.707).
  const auto count = static_cast<double>(points.size());
  double x = 0, y = 0, distance = 0;
  for (const WKSPoint& point : points) {
    x += point.x / count;
    y += point.y / count;
  }
  for (const WKSPoint& point : points) distance += std::hypot(point.x - x, point.y - y) / count;
  return Matrix{{1 / distance, 0, -x / distance}, {0, 1 / distance, -y / distance}, {0, 0, 1}};
}

// The normalised direct linear transformation: Hartley and Zisserman, "Multiple View Geometry", section 4.4. The last
// coefficient is fixed at 1, which assumes that the middle of the points lies in front of the horizon.
bool FitProjective(const PointPairs& pairs, Matrix& out) {
  // Each pair gives two equations, so four pairs are just enough for the eight unknowns.
  constexpr std::size_t fewestPoints = 4;
  constexpr int unknowns = 8;
  if (!pairs.AreUsable(fewestPoints)) return false;
  const Matrix ofNative = Normalisation(pairs.native), ofMap = Normalisation(pairs.map);
  if (!ofNative.allFinite() || !ofMap.allFinite()) return false;
  using Square = Eigen::Matrix<double, unknowns, unknowns>;
  using Column = Eigen::Matrix<double, unknowns, 1>;
  // Sums up the normal equations of the least-squares problem, so the system stays 8 by 8 for any
  // number of pairs.
  Square normal = Square::Zero();
  Column right = Column::Zero();
  for (std::size_t i = 0; i < pairs.native.size(); ++i) {
    const Eigen::Vector3d p = ofNative * Eigen::Vector3d(pairs.native[i].x, pairs.native[i].y, 1);
    const Eigen::Vector3d q = ofMap * Eigen::Vector3d(pairs.map[i].x, pairs.map[i].y, 1);
    // Both rows come from q.x = (h0 p.x + h1 p.y + h2) / (h6 p.x + h7 p.y + 1), and likewise for
    // q.y, multiplied by the denominator to make them linear in h.
    const Column forX{p.x(), p.y(), 1, 0, 0, 0, -q.x() * p.x(), -q.x() * p.y()};
    const Column forY{0, 0, 0, p.x(), p.y(), 1, -q.y() * p.x(), -q.y() * p.y()};
    normal += forX * forX.transpose() + forY * forY.transpose();
    right += forX * q.x() + forY * q.y();
  }
  // Points can pass the test for a line and still be too few: if two of four pairs are equal, only
  // six equations are independent. Full pivoting reveals this as a pivot near 0, relative to the
  // largest.
  Eigen::FullPivLU<Square> solver(normal);
  constexpr double smallestPivot = 1e-12;
  if (!solver.setThreshold(smallestPivot).isInvertible()) return false;
  const Column h = solver.solve(right);
  // Read from right to left: normalise the native point, apply the fit, then undo the
  // normalisation of the map.
  out = ofMap.inverse() * Matrix{{h[0], h[1], h[2]}, {h[3], h[4], h[5]}, {h[6], h[7], 1}} * ofNative;
  return true;
}

struct Projective {
  Matrix forward = Matrix::Identity(), backward = Matrix::Identity();
  MapSide side;
};

class ProjectiveTransform final : public ModelTransform<ProjectiveTransform, Projective> {
 public:
  ProjectiveTransform() : ModelTransform(aboutProjective) {}

  // Keeps both matrices consistent, so set them only here. A singular matrix has no finite inverse
  // and gives false; the state is already overwritten then, so the caller must discard the object
  // or report failure.
  bool SetMatrix(const Matrix& forward) {
    state.forward = forward;
    // Do not rescale the inverse: its depth at an image point is 1 / the forward depth, so the
    // test for a positive depth in ApplyModel holds in both directions.
    state.backward = forward.inverse();
    return state.forward.allFinite() && state.backward.allFinite();
  }

  // Documents store the matrix, row by row. JSON may have control points instead.
  void Persist(Archive& archive) override {
    Matrix forward = state.forward;
    ComPtr<IDoubleArray> array;
    if (!archive.reads) array = MakeDoubleArray(std::vector(forward.data(), forward.data() + forward.size()));
    archive(u"Matrix", array, u"ArrayOfDouble");
    state.side.Persist(archive);
    if (!archive.reads) return;
    const std::vector<double> numbers = ElementsOf(array.Get());
    PointPairs pairs;
    if (archive.form == Archive::Json) pairs.Persist(archive);
    // Nine numbers take precedence over control points. With any other count the points are
    // fitted, and if there are none, FitProjective refuses the empty lists and reading fails.
    const bool hasMatrix = std::ssize(numbers) == forward.size();
    if (hasMatrix) forward = Eigen::Map<const Matrix>(numbers.data());
    if (!(hasMatrix || FitProjective(pairs, forward)) || !SetMatrix(forward)) archive.Note(E_FAIL);
  }

 protected:
  HRESULT ApplyModel(toviTransformDirection direction, std::span<WKSPoint> points) const override {
    const double* m = (direction == toviNativeToMap ? state.forward : state.backward).data();
    for (WKSPoint& point : points) {
      // With a last row of -0.01, 0, 1, the depth is 0.5 at x = 50, 0 at x = 100 and -0.5 at x =
      // 150. The last two points become empty; without the test, the third would get a finite but
      // mirrored position.
      const double depth = m[6] * point.x + m[7] * point.y + m[8];  // not positive beyond the horizon
      const WKSPoint image{(m[0] * point.x + m[1] * point.y + m[2]) / depth,
                           (m[3] * point.x + m[4] * point.y + m[5]) / depth};
      point = depth > 0 ? image : WKSPoint{};
    }
    return S_OK;
  }
};

ComPtr<IGeodataXform> MakeProjective(const Matrix& forward, ISpatialReference* reference) {
  const auto transform = Make<ProjectiveTransform>();
  transform->state.side = {reference, reference};
  return transform->SetMatrix(forward) ? transform : nullptr;
}

const ClassRegistration PolynomialClass{aboutPolynomial.clsid, aboutPolynomial.name, CreateObject<PolynomialTransform>};
const ClassRegistration SplineClass{aboutSpline.clsid, aboutSpline.name, CreateObject<SplineTransform>};
const ClassRegistration ProjectiveClass{aboutProjective.clsid, aboutProjective.name, CreateObject<ProjectiveTransform>};

}  // namespace

// Returns null if the points do not suffice for the order. Order 0 is allowed here and leaves the
// choice to GDAL.
ComPtr<IGeodataXform> MakePolynomialTransform(const ControlPoints& points, std::int32_t order) {
  const auto transform = Make<PolynomialTransform>();
  transform->state = {{points.native, points.map}, {points.reference, points.reference}, order};
  return transform->Solve() ? transform : nullptr;
}

ComPtr<IGeodataXform> MakeSplineTransform(const ControlPoints& points) {
  const auto transform = Make<SplineTransform>();
  transform->state = {{points.native, points.map}, {points.reference, points.reference}};
  return transform->Solve() ? transform : nullptr;
}

ComPtr<IGeodataXform> MakeProjectiveTransform(const ControlPoints& points) {
  Matrix forward;
  return FitProjective({points.native, points.map}, forward) ? MakeProjective(forward, points.reference) : nullptr;
}

// The last row makes the depth 1 everywhere, so there is no horizon. The coefficients 2, 0, 100,
// 0, -2, 500 take (3,4) to (106,492). Returns null if they cannot be inverted, as when all are 0.
ComPtr<IGeodataXform> MakeAffineTransform(std::span<const double, 6> c, ISpatialReference* reference) {
  return MakeProjective(Matrix{{c[0], c[1], c[2]}, {c[3], c[4], c[5]}, {0, 0, 1}}, reference);
}

}  // namespace tovi
