// Reads the geometry of a radar image from the keys of its product.
#include "platform/host/products/SARTexts.h"
#include "platform/radar/S1Bursts.h"
#include "platform/radar/SARGeometry.h"
#include "platform/radar/SARPolynomials.h"

namespace tovi {
namespace {

// Reads times in lists, as seconds from the image's first line.
struct Clock {
  // Must be set before the first call of Read, because each time is given relative to it.
  std::int64_t start = 0;  // microseconds

  // Subtracts while both times are still whole microseconds, so the small difference loses no
  // digits in the conversion to double. A time before the first line gives negative seconds. On
  // failure `seconds` keeps its value.
  bool Read(IJSONObject* json, const char16_t* name, double& seconds) const {
    String text;
    std::int64_t time = 0;
    if (!TryGet(json, name, text) || !ParseTime(text, time)) return false;
    seconds = SecondsOf(time - start);
    return true;
  }
};

// Stops at the first coordinate that cannot be read, so `out` may be partly filled when this
// returns false.
bool ReadVector(IJSONObject* json, const char16_t* name, Vector3& out) {
  ComPtr<IJSONObject> vector;
  return TryGet(json, name, vector) && TryGet(vector.Get(), u"x", out.x) && TryGet(vector.Get(), u"y", out.y) &&
         TryGet(vector.Get(), u"z", out.z);
}

// One unreadable state vector fails the whole orbit, and `out` is replaced only after the full
// list was read.
bool ReadOrbit(const SARProperties& keys, const Clock& clock, Orbit& out) {
  std::vector<StateVector> table;
  for (const Variant& element : ElementsOf(keys.List(u"SAR_Product_OrbitStateVectors").Get())) {
    const auto json = ObjectOf<IJSONObject>(element);
    StateVector& vector = table.emplace_back();
    if (!clock.Read(json, u"time", vector.time) || !ReadVector(json, u"position", vector.position) ||
        !ReadVector(json, u"velocity", vector.velocity))
      return false;
  }
  out = Orbit(std::move(table));
  return true;
}

// Appends straight to `out`, which may therefore hold a partial list on failure. The caller takes
// an empty list to mean that the product states no conversion to ground range.
bool ReadConversions(const SARProperties& keys, const Clock& clock, std::vector<SARImage::RangeConversion>& out) {
  for (const Variant& element : ElementsOf(keys.List(u"SAR_Product_CoordinateConversion").Get())) {
    const auto json = ObjectOf<IJSONObject>(element);
    SARImage::RangeConversion& conversion = out.emplace_back();
    if (!clock.Read(json, u"azimuthTime", conversion.time) || !TryGet(json, u"sr0", conversion.slantOrigin) ||
        !TryGet(json, u"gr0", conversion.groundOrigin) ||
        !RadarUtil::ReadCoefficients(json, u"srgrCoefficients", conversion.toGround) ||
        !RadarUtil::ReadCoefficients(json, u"grsrCoefficients", conversion.toSlant))
      return false;
  }
  // Conversions with the same time keep the order of the product.
  std::ranges::stable_sort(out, {}, &SARImage::RangeConversion::time);
  return true;
}

HRESULT ReadBursts(const SARProperties& keys, const Clock& clock, SARImage& image) {
  // Bursts are optional: without the key the image keeps its empty list, and that is a success.
  if (!keys.List(u"SAR_Product_Bursts")) return S_OK;
  RadarUtil::S1Bursts bursts;
  RETURN_IF_FAILED(bursts.Initialize(keys));
  const double start = SecondsOf(clock.start);
  image.linesPerBurst = bursts.linesPerBurst;
  for (std::int32_t i = 0; i < bursts.burstCount; ++i) {
    double end = 0;
    RETURN_IF_FAILED(bursts.BurstTime(i, end));
    // Stores the start relative to the first line, and the duration. Both times from `bursts` are
    // absolute seconds, so only the start needs the clock.
    image.bursts.push_back({bursts.burstStartTimes[static_cast<std::size_t>(i)] - start, end - start});
  }
  return S_OK;
}

// Returns the height at the geolocation point nearest to the middle or, without such points, that of the terrain for
// which the product was made.
double ReadGroundHeight(const SARProperties& keys, const Clock& clock, const SARImage& image) {
  double height = 0, nearest = INFINITY;
  const auto updateNearest = [&](double distance, double found) {
    // Written as a negation so that a NaN distance is refused too, as from 0 / 0 in an image
    // without rows. Of equally near points the first one wins.
    if (!(distance < nearest)) return;
    nearest = distance;
    height = found;
  };
  for (const Variant& element : ElementsOf(keys.List(u"SAR_Product_GeolocationGridPoints").Get())) {
    const auto json = ObjectOf<IJSONObject>(element);
    double line = 0, pixel = 0, found = 0;
    if (TryGet(json, u"line", line) && TryGet(json, u"pixel", pixel) && TryGet(json, u"height", found))
      updateNearest(std::hypot(line / image.rows - 0.5, pixel / image.columns - 0.5), found);
  }
  // A finite distance proves that a point was accepted. Otherwise `nearest` is still infinite, and
  // the search below starts afresh with distances in seconds.
  if (std::isfinite(nearest)) return height;
  // Seconds from the first line, as Clock::Read returns them: 1000 rows of 0.002 s give 1 s. The
  // interval is negative for images stored backwards, and so are the times of their lines.
  const double middle = image.rows / 2.0 * image.lineInterval;
  for (const Variant& element : ElementsOf(keys.List(u"SAR_Product_TerrainHeights").Get())) {
    const auto json = ObjectOf<IJSONObject>(element);
    double time = 0, found = 0;
    if (clock.Read(json, u"azimuthTime", time) && TryGet(json, u"value", found))
      updateNearest(std::fabs(time - middle), found);
  }
  // Still 0 if neither list had a usable entry.
  return height;
}

}  // namespace

// Size, line interval, range time, first line time, orbit and conversions must be readable, or the
// result is E_FAIL. The other keys have fallbacks. `out` is not touched before the final call of
// Create.
HRESULT ReadSARGeometry(const SARProperties& keys, SARRows rows, SARGeometry& out) {
  const std::optional<std::int32_t> columnCount = keys.Integer(u"SAR_Product_Cols"),
                                    rowCount = keys.Integer(u"SAR_Product_Rows");
  const std::optional<double> interval = keys.Number(u"SAR_Product_AzimuthTimeInterval"),
                              rangeTime = keys.Number(u"SAR_Product_SlantRangeTime"),
                              samplingRate = keys.Number(u"SAR_Product_RangeSamplingRate"),
                              spacing = keys.Number(u"SAR_Product_RangePixelSpacing");
  Clock clock;
  std::int64_t lastLine = 0;
  const auto readTime = [&](const char16_t* name, std::int64_t& time) {
    return ParseTime(keys.Text(name).value_or(String()), time);
  };
  Orbit orbit;
  SARImage image;
  // The order matters: `||` evaluates from left to right, so clock.start is set before the orbit
  // and the conversions are read relative to it.
  if (!columnCount || !rowCount || !interval || !rangeTime || !readTime(u"SAR_Product_FirstLineUtcTime", clock.start) ||
      !ReadOrbit(keys, clock, orbit) || !ReadConversions(keys, clock, image.conversions))
    return E_FAIL;
  // A missing or unreadable last time counts as forwards.
  const bool isBackwards = readTime(u"SAR_Product_LastLineUtcTime", lastLine) && lastLine < clock.start;
  image.columns = *columnCount;
  image.rows = *rowCount;
  image.lineInterval = isBackwards ? -*interval : *interval;
  image.nearRange = speedOfLight / 2 * *rangeTime;  // the signal travels to the ground and back
  // Without conversions but with a sampling rate, columns are equal steps of signal time. A rate
  // of 64 MHz then gives a spacing of about 2.34 m, halved for the way there and back.
  const bool isOnGround = !image.conversions.empty() || !samplingRate;
  image.columnSpacing = isOnGround ? spacing.value_or(0) : speedOfLight / 2 / *samplingRate;
  image.isFirstColumnFarthest =
      EqualNoCase(keys.Text(u"SAR_Product_PixelTimeOrdering").value_or(String()), u"Decreasing");
  image.looksLeft = EqualNoCase(keys.Text(u"SAR_Product_AntennaPointing").value_or(String()), u"Left");
  if (rows == SARRows::OfImage) RETURN_IF_FAILED(ReadBursts(keys, clock, image));
  // Needs the rows, columns and signed line interval set above.
  image.groundHeight = ReadGroundHeight(keys, clock, image);
  return SARGeometry::Create(std::move(image), std::move(orbit), out);
}

}  // namespace tovi
