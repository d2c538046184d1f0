/*
 * Turns GDAL definitions into shared reference objects, compares them, and transforms points and
 * heights between them. Each distinct definition text gets one object in KnownReferences(), so
 * that plain pointers can be the keys of the caches for comparisons and transformations. Objects
 * loaded from a stream lead to it through `whole` and `horizontal`: positions are compared and
 * transformed with the horizontal part, heights with the whole system. The shared GDAL objects are
 * used under one mutex, while transformations work with copies that belong to the calling thread.
 * The mutex is not recursive, so code that holds it must not call a function here that locks it.
 */
#include "platform/host/geometry/SpatialReference.h"

#include <ogr_spatialref.h>

#include <map>
#include <mutex>
#include <unordered_map>

#include "platform/host/gdal/GdalSetup.h"
#include "platform/host/geometry/MapReach.h"
#include "platform/host/geometry/Projecting.h"
#include "platform/host/geometry/VerticalSystem.h"

namespace tovi {
namespace {

// Exists in three states. A known object has `system` filled and `whole` pointing to itself. An
// object read from a stream has an empty `system`, a copy of the facts, and pointers to the known
// objects. One that was created but not loaded has null pointers, and AsLoaded() treats it as
// missing.
class SpatialReference final : public Object<ISpatialReference, IPersistStream, IClone> {
 public:
  static constexpr GUID iid = "3C0D83C2-7C2F-4E1B-9AF3-64A7C9B1E0D5"_guid;
  static constexpr GUID clsid = "5B2F7C0E-90C6-4B0B-8B6B-0A5B9E0E7A11"_guid;

  // Only set in the objects that KnownReferences() contains. GDAL's object caches results even in const functions, so a
  // thread must hold the mutex of the known references while it uses this.
  OGRSpatialReference system;
  struct Facts {       // safe for any thread at any time
    std::string text;  // the definition, by which equal systems are found
    std::string name;
    std::int32_t code = 0;
    double metersPerUnit = 0;  // of a projected system
    bool isGeographic = false, isProjected = false, hasHeights = false;
    double radiusRelativeToEarth = 1;
  };
  Facts facts;
  // The known objects for the whole system and for its horizontal part. They live as long as the process.
  const SpatialReference *whole = nullptr, *horizontal = nullptr;

  HRESULT get_Name(BSTR* out) override { return CopyToOut(FromUtf8(facts.name), out); }
  HRESULT get_FactoryCode(std::int32_t* out) override { return SetOut(facts.code, out); }
  // S_FALSE leaves `out` untouched, so a caller's preset value remains; ProjectCellSize relies on
  // this.
  HRESULT get_MetersPerUnit(double* out) override {
    return facts.isProjected ? SetOut(facts.metersPerUnit, out) : S_FALSE;
  }
  HRESULT get_WellKnownText(BSTR* out) override { return CopyToOut(FromUtf8(facts.text), out); }

  HRESULT GetClassID(GUID* out) override { return SetOut(clsid, out); }
  // Parses the saved definition like any other one and then takes over the results of the known
  // object. If the definition cannot be understood, it returns E_FAIL and changes nothing.
  HRESULT Load(IStream* stream) override {
    String definition;
    RETURN_IF_FAILED(Read(stream, definition));
    const auto known = MakeSpatialReference(ToUtf8(definition)).Query<SpatialReference>();
    if (!known) return E_FAIL;
    facts = known->facts;
    // Keeps the text exactly as it was read, which may differ from the text of the known object,
    // so that Save writes back the same definition.
    facts.text = ToUtf8(definition);
    whole = known->whole;
    horizontal = known->horizontal;
    return S_OK;
  }
  HRESULT Save(IStream* stream, bool) override { return Write(stream, FromUtf8(facts.text)); }

  // Hands out this object itself instead of a copy. Among its methods, only Load changes a
  // reference.
  HRESULT Clone(IClone** out) override { return CopyToOut(static_cast<IClone*>(this), out); }
  HRESULT Assign(IClone*) override { return E_NOTIMPL; }
  // Heights count only if both systems have them: a plain map equals the same map with heights
  // above the sea, but two such maps with different vertical systems are unequal.
  HRESULT IsEqual(IClone* other, VARIANT_BOOL* out) override {
    const ComPtr<ISpatialReference> theirs = Query<ISpatialReference>(other);
    return SetOut(ToVariantBool(IsSameSpatialReference(this, theirs) && IsVCSSame(this, theirs)), out);
  }

 protected:
  // The answers for the two markers come from the facts, so an object has neither marker before
  // Load. The class's own identifier lets AsLoaded() get from an interface back to the object.
  void* Find(const GUID& wanted) noexcept override {
    if (wanted == iid) return this;
    // Markers have no methods, so any interface pointer of the object will do.
    if ((wanted == IGeographicSystem::iid && facts.isGeographic) ||
        (wanted == IProjectedSystem::iid && facts.isProjected))
      return static_cast<ISpatialReference*>(this);
    return Object::Find(wanted);
  }
};

// Stands for coordinates whose system is not known. It has no state, so Load and Save leave the
// stream alone, and it equals null as well as any other unknown system.
class UnknownSystem final : public Object<ISpatialReference, IUnknownSystem, IPersistStream, IClone> {
 public:
  static constexpr GUID clsid = "B286C06B-0879-11D2-AACA-00C04FA33C20"_guid;
  HRESULT get_Name(BSTR* out) override { return CopyToOut(u"Unknown", out); }
  HRESULT get_FactoryCode(std::int32_t* out) override { return SetOut(0, out); }
  HRESULT get_MetersPerUnit(double*) override { return S_FALSE; }
  HRESULT get_WellKnownText(BSTR* out) override { return CopyToOut(u"", out); }
  HRESULT GetClassID(GUID* out) override { return SetOut(clsid, out); }
  HRESULT Load(IStream*) override { return S_OK; }
  HRESULT Save(IStream*, bool) override { return S_OK; }
  HRESULT Clone(IClone** out) override { return CopyToOut(static_cast<IClone*>(this), out); }
  HRESULT Assign(IClone*) override { return E_NOTIMPL; }
  HRESULT IsEqual(IClone* other, VARIANT_BOOL* out) override {
    return SetOut(ToVariantBool(!IsValidSpatialReference(Query<ISpatialReference>(other))), out);
  }
};

// The mutex guards the map, the `system` of each object in it, and the cached results of
// AreEquivalent(). Entries are not removed, which keeps the raw pointers to them valid.
struct Known {
  std::mutex mutex;
  std::unordered_map<std::string, ComPtr<SpatialReference>> referencesByText;
};
Known& KnownReferences() {
  static Known known;
  return known;
}

// GeoPackage files use these systems for coordinates without a reference.
bool IsPlaceholder(const OGRSpatialReference& system) {
  const std::string_view name = system.GetName() ? system.GetName() : "";
  return name == "Undefined geographic SRS" || name == "Undefined Cartesian SRS";
}

// Null if the reference is missing, unknown, or was created but never loaded.
ComPtr<SpatialReference> AsLoaded(ISpatialReference* reference) {
  const ComPtr<SpatialReference> loaded = Query<SpatialReference>(reference);
  return loaded && loaded->whole ? loaded : nullptr;
}

using Pair = std::pair<const SpatialReference*, const SpatialReference*>;

// Caches the results, because every block of a reprojected raster needs them, and comparing is slow.
bool AreEquivalent(const SpatialReference* a, const SpatialReference* b) {
  // Since equal texts share one object, this answers the most common case without the lock.
  if (a == b) return true;
  static std::map<Pair, bool> results;
  const std::lock_guard lock(KnownReferences().mutex);
  // The order in which a definition lists latitude and longitude must not matter, because all
  // known systems are set to x before y.
  const char* const options[] = {"IGNORE_DATA_AXIS_TO_SRS_AXIS_MAPPING=YES",
                                 "CRITERION=EQUIVALENT_EXCEPT_AXIS_ORDER_GEOGCRS", nullptr};
  // The entry is inserted first and computed only if it is new, all under the lock. The pair is
  // ordered, so (a, b) and (b, a) are separate entries.
  const auto [answer, isNew] = results.try_emplace({a, b});
  if (isNew) answer->second = a->system.IsSame(&b->system, options);
  return answer->second;
}

// Returns this thread's own copy of the GDAL object of a known reference.
const OGRSpatialReference& ThreadCopyOf(const SpatialReference* known) {
  const auto copy = [known] {
    const std::lock_guard lock(KnownReferences().mutex);
    return OGRSpatialReference(known->system);
  };
  // The first copy makes GDAL open the thread's PROJ context, which must outlive all copies.
  thread_local const OGRSpatialReference opensContext = copy();
  thread_local std::map<const SpatialReference*, OGRSpatialReference> copies;
  const auto found = copies.find(known);
  return found != copies.end() ? found->second : copies.emplace(known, copy()).first->second;
}

// Each thread has its own transformations, because PROJ's objects are not thread-safe. They are never removed, because
// a chain needs few of them.
OGRCoordinateTransformation* TransformationBetween(const SpatialReference* a, const SpatialReference* b) {
  struct Destroy {
    void operator()(OGRCoordinateTransformation* t) const { OGRCoordinateTransformation::DestroyCT(t); }
  };
  ThreadCopyOf(a);  // opens the PROJ context, which transformations need until they are destroyed
  thread_local std::map<Pair, std::unique_ptr<OGRCoordinateTransformation, Destroy>> known;
  // A failed creation leaves null in the map, so a pair without a transformation is not tried
  // again in this thread.
  const auto [entry, isNew] = known.try_emplace({a, b});
  if (isNew) {
    const GdalUse gdal;
    // If a geoid grid is missing, PROJ's ballpark transformation would leave heights unchanged and report success.
    OGRCoordinateTransformationOptions options;
    options.SetBallparkAllowed(!a->facts.hasHeights || !b->facts.hasHeights);
    entry->second.reset(OGRCreateCoordinateTransformation(&ThreadCopyOf(a), &ThreadCopyOf(b), options));
  }
  return entry->second.get();
}

// The ellipsoids and spheres of the Earth differ by half a percent at most, and no other body is that similar.
double FindRadiusRelativeToEarth(const OGRSpatialReference& system) {
  constexpr double equator = 6378137, mostOfEarth = 0.005;
  OGRErr result = OGRERR_NONE;
  const double size = system.GetSemiMajor(&result) / equator;
  return result == OGRERR_NONE && std::fabs(size - 1) > mostOfEarth ? size : 1;
}

}  // namespace

// Returns the one known object for the definition and creates it at first use. Null for an empty
// or placeholder system, or if GDAL cannot export it.
ComPtr<ISpatialReference> MakeSpatialReference(const OGRSpatialReference* source) {
  if (!source || source->IsEmpty() || IsPlaceholder(*source)) return nullptr;
  char* wkt = nullptr;
  // The exported text is the key of the known references, so its format decides which definitions
  // count as identical. Systems that differ only in their text get separate objects, which
  // AreEquivalent() can still match.
  const char* const options[] = {"FORMAT=WKT2_2019", nullptr};
  const bool exported = source->exportToWkt(&wkt, options) == OGRERR_NONE && wkt;
  const std::string text = exported ? wkt : "";
  CPLFree(wkt);
  if (!exported) return nullptr;
  ComPtr<SpatialReference> horizontal;
  // Finds the horizontal part before the mutex is locked, because the recursive call locks it too.
  // The recursion ends there, as the demoted system has only two axes. Geocentric systems also
  // have three axes, but none of them is a height.
  if (OGRSpatialReference flat(*source); flat.GetAxesCount() == 3 && !flat.IsGeocentric())
    if (flat.DemoteTo2D(nullptr) == OGRERR_NONE && flat.GetAxesCount() == 2)
      horizontal = AsLoaded(MakeSpatialReference(&flat));
  Known& known = KnownReferences();
  const std::lock_guard lock(known.mutex);
  ComPtr<SpatialReference>& entry = known.referencesByText[text];
  if (!entry) {
    entry = Make<SpatialReference>();
    entry->system = *source;
    // Makes x the longitude or easting and y the latitude or northing, even if the authority
    // defines the axes the other way round. Transformations get this order through the copies.
    entry->system.SetAxisMappingStrategy(OAMS_TRADITIONAL_GIS_ORDER);
    const OGRSpatialReference& system = entry->system;
    const char *const name = system.GetName(), *const code = system.GetAuthorityCode(nullptr);
    entry->facts = {text,
                    name ? name : "",
                    code ? std::atoi(code) : 0,
                    system.IsProjected() ? system.GetLinearUnits() : 0,
                    system.IsGeographic() != 0,
                    system.IsProjected() != 0,
                    horizontal != nullptr,
                    FindRadiusRelativeToEarth(system)};
    // A plain pointer to itself, so that the object does not hold a reference on itself; the map
    // is what keeps it alive.
    entry->whole = entry;
    entry->horizontal = horizontal ? horizontal : entry;
  }
  return entry;
}

ComPtr<ISpatialReference> MakeSpatialReference(const std::string& definition) {
  const GdalUse gdal{GdalUse::IfStillRunning()};
  if (!gdal) return nullptr;
  OGRSpatialReference system;
  // These limitations stop GDAL from opening files or using the network, so a definition that is a
  // path or a web address fails here.
  if (system.SetFromUserInput(definition.c_str(), OGRSpatialReference::SET_FROM_USER_INPUT_LIMITATIONS_get()) !=
      OGRERR_NONE)
    return nullptr;
  return MakeSpatialReference(&system);
}

ComPtr<ISpatialReference> MakeUnknownReference() { return Make<UnknownSystem>(); }

// The result belongs to the calling thread and must not be passed to another one or kept after the
// thread ends.
const OGRSpatialReference* OgrReference(ISpatialReference* reference) {
  const ComPtr<SpatialReference> loaded = AsLoaded(reference);
  return loaded ? &ThreadCopyOf(loaded->whole) : nullptr;
}

// A reference that was created but never loaded passes this test, although AsLoaded() returns null
// for it.
bool IsValidSpatialReference(ISpatialReference* reference) { return reference && !Query<IUnknownSystem>(reference); }

bool IsSameSpatialReference(ISpatialReference* a, ISpatialReference* b) {
  if (a == b) return true;
  const ComPtr<SpatialReference> first = AsLoaded(a), second = AsLoaded(b);
  // Without two loaded systems, the references match only if neither is valid: null matches an
  // unknown system, but not a loaded one.
  if (!first || !second) return !IsValidSpatialReference(a) && !IsValidSpatialReference(b);
  return AreEquivalent(first->horizontal, second->horizontal);
}

// Returns the shared known object, even for a system without heights. The cast only removes the
// const of the pointer; callers must not change the object.
ComPtr<ISpatialReference> HorizontalPartOf(ISpatialReference* reference) {
  const ComPtr<SpatialReference> loaded = AsLoaded(reference);
  return loaded ? const_cast<SpatialReference*>(loaded->horizontal) : reference;
}

// Both references must be loaded. Ellipsoidal heights are added as a third axis to the map's own
// system; other heights are joined to it as a compound system. If joining fails, the result is the
// map without heights.
ComPtr<ISpatialReference> WithHeightsOf(ISpatialReference* map, ISpatialReference* heights) {
  const OGRSpatialReference* const source = OgrReference(heights);
  const ComPtr<ISpatialReference> flat = HorizontalPartOf(map);
  OGRSpatialReference joined(*OgrReference(flat));
  if (!source->IsCompound()) return joined.PromoteTo3D(nullptr) == OGRERR_NONE ? MakeSpatialReference(&joined) : flat;
  OGRSpatialReference vertical;
  char* text = nullptr;
  const OGR_SRSNode* const node = source->GetAttrNode("VERT_CS");
  const bool isKnown = node && node->exportToWkt(&text) == OGRERR_NONE && vertical.importFromWkt(text) == OGRERR_NONE;
  CPLFree(text);
  const std::string name = std::string(joined.GetName()) + " + " + vertical.GetName();
  // SetCompoundCS replaces the contents of `joined`, so its horizontal input has to be a separate
  // copy.
  const OGRSpatialReference horizontal = joined;
  if (!isKnown || joined.SetCompoundCS(name.c_str(), &horizontal, &vertical) != OGRERR_NONE) return flat;
  return MakeSpatialReference(&joined);
}

double RadiusRelativeToEarth(ISpatialReference* reference) {
  const ComPtr<SpatialReference> loaded = AsLoaded(reference);
  return loaded ? loaded->facts.radiusRelativeToEarth : 1;
}

// A compound system has a vertical part of its own, which is taken as heights from the sea; a
// system with three axes that is not compound measures from its ellipsoid.
HeightOrigin HeightOriginOf(ISpatialReference* reference) {
  const ComPtr<SpatialReference> loaded = AsLoaded(reference);
  if (!loaded || !loaded->facts.hasHeights) return HeightOrigin::Unstated;
  const std::lock_guard lock(KnownReferences().mutex);
  return loaded->whole->system.IsCompound() ? HeightOrigin::Sea : HeightOrigin::Ellipsoid;
}

// Axes count from 0, so this is the third one, after the two horizontal axes. It exists only in
// systems whose facts have heights.
constexpr int heightAxis = 2;

// Returns the direction of the vertical axis: up for heights, down for depths.
static OGRAxisOrientation HeightAxisOf(const OGRSpatialReference& system) {
  OGRAxisOrientation orientation = OAO_Other;
  system.GetAxis(nullptr, heightAxis, &orientation);
  return orientation;
}

// Returns true if either system has no heights, since nothing contradicts then. Thus true does not
// mean that both have a vertical system.
bool IsVCSSame(ISpatialReference* a, ISpatialReference* b) {
  const ComPtr<SpatialReference> first = AsLoaded(a), second = AsLoaded(b);
  if (!first || !second || !first->facts.hasHeights || !second->facts.hasHeights) return true;
  const std::lock_guard lock(KnownReferences().mutex);
  const OGRSpatialReference &one = first->whole->system, &other = second->whole->system;
  if (one.IsCompound() != other.IsCompound()) return false;
  // The direction is compared as well, so that depths are not taken for heights above the same
  // datum.
  if (one.IsCompound()) return one.IsSameVertCS(&other) && HeightAxisOf(one) == HeightAxisOf(other);
  return first->horizontal->system.IsSameGeogCS(&second->horizontal->system);  // heights above their ellipsoids
}

VerticalSystem VerticalSystemOf(ISpatialReference* reference) {
  const HeightOrigin origin = HeightOriginOf(reference);
  if (origin == HeightOrigin::Unstated) return {};
  if (origin == HeightOrigin::Ellipsoid) return {u"height above the ellipsoid", {}};
  // Locked only now, because HeightOriginOf() locks the same mutex. The lock has to last until the
  // texts are converted, as GDAL returns pointers into the shared object.
  const std::lock_guard lock(KnownReferences().mutex);
  const OGRSpatialReference& system = AsLoaded(reference)->whole->system;
  const auto textOf = [&](const char* node) {
    const char* const text = system.GetAttrValue(node);
    return FromUtf8(text ? text : "unknown");
  };
  return {textOf("VERT_CS"), ReplaceNoCase(textOf("VERT_DATUM"), u"_", u" "), HeightAxisOf(system) == OAO_Down};
}

// Returns metres per unit, for example 0.3048 for heights in international feet, and 1 if there
// are no heights.
double SizeOfHeightUnit(ISpatialReference* reference) {
  double metres = 1;
  const ComPtr<SpatialReference> loaded = AsLoaded(reference);
  const std::lock_guard lock(KnownReferences().mutex);
  if (loaded && loaded->facts.hasHeights) loaded->whole->system.GetAxis(nullptr, heightAxis, nullptr, &metres);
  return metres;
}

// Scales both sides by one factor and ignores the distortion of the map and the latitude. From
// degrees to metres, a cell of 0.001 becomes about 111.32; from metres to feet of 0.3048 m, a cell
// of 10 becomes about 32.8. Unknown or equal references leave the size as it is.
void ProjectCellSize(ISpatialReference* from, ISpatialReference* to, double& width, double& height) {
  if (!IsValidSpatialReference(from) || !IsValidSpatialReference(to) || IsSameSpatialReference(from, to)) return;
  const auto metersPerUnit = [](ISpatialReference* reference) {
    double meters = 1;
    reference->get_MetersPerUnit(&meters);
    return IsGeographic(reference) ? 111319.49079327357 * RadiusRelativeToEarth(reference) : meters;  // per degree
  };
  const double factor = metersPerUnit(from) / metersPerUnit(to);
  width *= factor;
  height *= factor;
}

OGRCoordinateTransformation* ThreadTransformation(ISpatialReference* from, ISpatialReference* to) {
  const ComPtr<SpatialReference> a = AsLoaded(from), b = AsLoaded(to);
  OGRCoordinateTransformation* const transformation =
      a && b ? TransformationBetween(a->horizontal, b->horizontal) : nullptr;
  // Explains a failure only if both references are loaded and no error text exists yet, so that an
  // earlier, more precise message is kept.
  if (transformation || !a || !b || !ErrorText().empty()) return transformation;
  if (RadiusRelativeToEarth(from) != RadiusRelativeToEarth(to))
    ChainError(E_FAIL, {}, {}, u"The coordinates are of different bodies, like the Earth and Mars.");
  const auto isLocal = [](ISpatialReference* reference) { return !IsGeographic(reference) && !IsProjected(reference); };
  if (RadiusRelativeToEarth(from) == RadiusRelativeToEarth(to) && (isLocal(from) || isLocal(to)))
    ChainError(
        E_FAIL, {}, {},
        FormatString(
            u"'%s' is a local spatial reference without known position in %s. Give both the same spatial reference.",
            FromUtf8((isLocal(from) ? a : b)->facts.name), FromUtf8((isLocal(from) ? b : a)->facts.name)));
  return transformation;
}

// `heights` is both input and output and needs one value for each point, whose positions are in
// the system of `from`. Points that fail get noCoordinate, and the call still succeeds.
HRESULT TransformHeights(ISpatialReference* from, ISpatialReference* to, std::span<const WKSPoint> points,
                         std::span<double> heights) {
  const ComPtr<SpatialReference> a = AsLoaded(from), b = AsLoaded(to);
  OGRCoordinateTransformation* transformation = a && b ? TransformationBetween(a->whole, b->whole) : nullptr;
  if (!transformation) return E_FAIL;
  // Comes after the test of the transformation, so a call without points tells whether heights can
  // be converted at all.
  if (points.empty()) return S_OK;
  // Transform overwrites positions too, so it works on copies and the caller's points stay
  // unchanged.
  std::vector<double> x, y;
  for (const WKSPoint& point : points) {
    x.push_back(point.x);
    y.push_back(point.y);
  }
  const GdalUse gdal;
  std::vector<int> done(points.size());
  transformation->Transform(static_cast<int>(points.size()), x.data(), y.data(), heights.data(), done.data());
  for (std::size_t i = 0; i < points.size(); ++i)
    if (!done[i] || !std::isfinite(heights[i])) heights[i] = noCoordinate;
  return S_OK;
}

// Outside the outline of many world maps, PROJ returns positions that the map shows elsewhere: projected back, they
// lead to another point. Clears `isShown` for such points, and tests only points for which it is set.
static void DropBeyondOutline(ISpatialReference* map, std::span<const double> x, std::span<const double> y,
                              std::span<int> isShown) {
  constexpr double tolerance = 1000;  // metres; PROJ's error is larger only far outside the useful range of a map
  const double metersPerUnit = CallGetter(map, &ISpatialReference::get_MetersPerUnit);
  const ComPtr<ISpatialReference> degrees = GeographicSystemOf(map);
  OGRCoordinateTransformation *toDegrees = ThreadTransformation(map, degrees),
                              *toMap = ThreadTransformation(degrees, map);
  if (!toDegrees || !toMap) return;
  // Packs the points to test without gaps and remembers where they came from: flags 1, 0, 1 give
  // the indexes 0 and 2, and result 1 then belongs to point 2.
  std::vector<std::size_t> shown;
  std::vector<double> backX, backY;
  for (std::size_t i = 0; i < x.size(); ++i) {
    if (!isShown[i]) continue;
    shown.push_back(i);
    backX.push_back(x[i]);
    backY.push_back(y[i]);
  }
  const auto count = static_cast<int>(shown.size());
  toDegrees->Transform(count, backX.data(), backY.data(), nullptr, nullptr);
  toMap->Transform(count, backX.data(), backY.data(), nullptr, nullptr);
  for (std::size_t k = 0; k < shown.size(); ++k) {
    const std::size_t i = shown[k];
    // The distance is converted to metres first: on a map in feet of 0.3048 m, an error of 3000
    // units is 914 m and passes, while 3300 units are 1006 m and fail. Infinite or undefined
    // results fail the comparison too, so no success flags are needed.
    isShown[i] = std::hypot(backX[k] - x[i], backY[k] - y[i]) * metersPerUnit < tolerance;
  }
}

// Whether many points are certainly inside the outline: the map continues around them by as much as they are apart.
// Tests only a few positions, so that ordinary maps are not slowed down.
static bool LieFarInside(ISpatialReference* map, std::span<const double> x, std::span<const double> y) {
  // The grid has 256 nodes. Below 1024 points it would save little, so the caller tests the points
  // themselves.
  constexpr std::size_t side = 16, fewest = 4 * side * side;
  if (x.size() < fewest) return false;
  const auto [west, east] = std::ranges::minmax(x);
  const auto [south, north] = std::ranges::minmax(y);
  // The longer side is added in all directions. Points from 0 to 10 in x and 0 to 4 in y give a
  // grid from -10 to 20 and from -10 to 14.
  const double reach = std::max(east - west, north - south);
  std::vector<double> nodesX, nodesY;
  for (std::size_t row = 0; row < side; ++row)
    for (std::size_t column = 0; column < side; ++column) {
      nodesX.push_back(std::lerp(west - reach, east + reach, static_cast<double>(column) / (side - 1)));
      nodesY.push_back(std::lerp(south - reach, north + reach, static_cast<double>(row) / (side - 1)));
    }
  std::vector<int> isShown(nodesX.size(), true);
  DropBeyondOutline(map, nodesX, nodesY, isShown);
  // A single node beyond the outline is enough to make the caller test every point.
  return std::ranges::all_of(isShown, [](int is) { return is; });
}

// Changes the points in place; both spans must have the same length. False means that nothing was
// transformed and the points are unchanged. True may still leave single points as NaN, so callers
// have to check each one.
bool TransformPoints(ISpatialReference* from, ISpatialReference* to, std::span<double> x, std::span<double> y) {
  const GdalUse gdal{GdalUse::IfStillRunning()};
  if (!gdal) return false;
  OGRCoordinateTransformation* transformation = ThreadTransformation(from, to);
  if (!transformation) return false;
  // Maps that repeat around the globe have no outline.
  const bool mayLieBeyond = IsProjected(from) && !(WidthOfGlobe(from) > 0) && !LieFarInside(from, x, y);
  std::vector<double> ownX, ownY;
  // The outline test needs the source positions, which Transform is about to overwrite.
  if (mayLieBeyond) {
    ownX.assign(x.begin(), x.end());
    ownY.assign(y.begin(), y.end());
  }
  std::vector<int> done(x.size());
  transformation->Transform(static_cast<int>(x.size()), x.data(), y.data(), nullptr, done.data());
  if (mayLieBeyond) DropBeyondOutline(from, ownX, ownY, done);
  // Both coordinates become NaN together, even if only one is bad, so testing one of them is
  // enough.
  for (std::size_t i = 0; i < x.size(); ++i)
    if (!done[i] || !std::isfinite(x[i]) || !std::isfinite(y[i]))
      x[i] = y[i] = std::numeric_limits<double>::quiet_NaN();
  return true;
}

// Creates objects without a definition; they become usable through Load.
const ClassRegistration SpatialReferenceClass{SpatialReference::clsid, u"SpatialReference",
                                              CreateObject<SpatialReference>};
const ClassRegistration UnknownSystemClass{UnknownSystem::clsid, u"UnknownSystem", CreateObject<UnknownSystem>};

}  // namespace tovi
