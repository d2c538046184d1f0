#include "functions/mosaic/MosaicSort.h"

#include "platform/host/rasters/SensorTransform.h"
#include "platform/host/tables/Dates.h"
#include "platform/host/tables/Numbers.h"

namespace tovi {

constexpr double anglePerClass = 0.35;  // radians
constexpr std::int64_t lastRank = std::numeric_limits<std::int64_t>::max();
constexpr double farthest = std::numeric_limits<double>::max();

template <class T>
static int CompareNumbers(T a, T b) {
  return (a > b) - (a < b);
}
// Tables return 64-bit integers as doubles.
static std::int64_t IntegerOf(const VARIANT& value, std::int64_t otherwise) {
  double number = 0;
  constexpr double most = 9e18;  // fits into 64 bits
  const bool isWhole =
      IsNumeric(value) && To(value, number) && number == std::trunc(number) && std::fabs(number) < most;
  return isWhole ? static_cast<std::int64_t>(number) : otherwise;
}
static double Square(double v) { return v * v; }

// Returns the position of the camera that took an item; false if the item has no sensor model with a position.
static bool SensorPosition(const VARIANT& item, WKSPointZ& out) {
  const auto value = ObjectOf<IRasterFieldValue>(item);
  ComPtr<IRasterDataset> dataset;
  if (!value || Failed(value->get_RasterDataset(&dataset))) return false;
  const auto camera = dataset.Query<BasicRasterDataset>()->About().transform.Query<ISensorPosition>();
  return camera && camera->get_SensorPosition(&out) == S_OK;
}

double NumberOf(const VARIANT& value) {
  return value.vt == VT_DATE ? value.date : NumberIn(value).value_or(std::nan(""));
}

double DateOf(const VARIANT& value) { return DateIn(value).value_or(std::nan("")); }

// Without a list, items are ordered by their identifiers. With one, the search only finds the listed items.
std::int64_t MosaicSort::RankOf(std::int64_t identifier) const {
  const auto found = std::ranges::find(lockIds, identifier);
  return found == lockIds.end() ? identifier : found - lockIds.begin();
}

// Returns how badly a cell size fits the requested one. Sizes are grouped into steps, so that small differences do not
// separate items. The steps start at the requested size: if items were compared with each other, their order would
// depend on the other items in a block.
double MosaicSort::MisfitOf(double size) const {
  const double step = std::log1p(cellSizeTolerance), logRatio = size > 0 ? std::log(size / cellSize) : 0;
  constexpr double roundingError = 1e-9;
  const double steps = std::ceil(std::fabs(logRatio) / step - roundingError) - 1;  // 0 if practically equal
  if (!(steps > 0)) return 0;
  const double middle = cellSize * std::exp(std::copysign((steps + 0.5) * step, logRatio));
  return middle > cellSize ? middle - cellSize : (cellSize - middle) * finerCellPenalty;
}

double MosaicSort::SquaredDistanceTo(double x, double y) const {
  const double square = Square(x - refX) + Square(y - refY);
  return std::isnan(square) ? farthest : square;
}

double MosaicSort::DistanceOf(const VARIANT& value) const {
  const double date = std::isnan(baseDate) ? baseDate : DateOf(value);
  if (!std::isnan(date)) return std::fabs(date - baseDate);
  const double number = NumberOf(value);  // with seamlines, a cell size, which is unknown if it is 0
  return std::isnan(number) || (sOrderField >= 0 && number <= 0) ? farthest : std::fabs(number - baseValue);
}

// Only compares values of the two rows. So their order does not depend on which other rows a search finds.
int MosaicSort::CompareField(const VARIANT& a, const VARIANT& b, std::int32_t field) {
  if (field == lockField) return CompareNumbers(RankOf(IntegerOf(a, lastRank)), RankOf(IntegerOf(b, lastRank)));
  if (field == zOrderField) return CompareNumbers(IntegerOf(a, 0), IntegerOf(b, 0));
  if (field == sOrderField) {
    const auto order = [](const VARIANT& value) {
      const std::int64_t own = IntegerOf(value, 0);
      return own >= 1 ? own : lastRank;
    };
    return CompareNumbers(order(a), order(b));
  }
  if (field == distanceField) return CompareNumbers(DistanceOf(a), DistanceOf(b));
  const double numberA = NumberOf(a), numberB = NumberOf(b);
  if (field == lowPSField && cellSizeTolerance > 0) return CompareNumbers(MisfitOf(numberA), MisfitOf(numberB));
  if (field == sortValueField) return CompareNumbers(numberA, numberB);
  if (field == xField) {
    m_xOfA = numberA;
    m_xOfB = numberB;
  } else if (field == yField) {
    m_yOfA = numberA;
    m_yOfB = numberB;
    if (zField == -1) return CompareNumbers(SquaredDistanceTo(m_xOfA, m_yOfA), SquaredDistanceTo(m_xOfB, m_yOfB));
  } else if (field == zField) {
    const auto square = [&](double z) { return std::isnan(z) ? 0 : Square(z - refZ); };
    return CompareNumbers(SquaredDistanceTo(m_xOfA, m_yOfA) + square(numberA),
                          SquaredDistanceTo(m_xOfB, m_yOfB) + square(numberB));
  }
  return 0;
}

HRESULT MosaicSort::Compare(const VARIANT& a, const VARIANT& b, std::int32_t field, std::int32_t, std::int32_t* out) {
  return SetOut(CompareField(a, b, field), out);
}

HRESULT MosaicSort::DescribeSortValue(const Field* field, std::int32_t* type, std::int32_t* size) {
  if (!field) return E_INVALIDARG;
  if (field->type != toviFieldRaster) return S_FALSE;
  *type = VT_I4;
  return SetOut(4, size);
}

HRESULT MosaicSort::ComputeSortValue(const VARIANT& value, std::int32_t field, std::int32_t* out) {
  WKSPointZ sensor;
  if (field != sortValueField || !SensorPosition(value, sensor)) return S_FALSE;
  const double a[] = {viewerX - refX, viewerY - refY, viewerZ - refZ};
  const double b[] = {sensor.x - refX, sensor.y - refY, sensor.z - refZ};
  const double product = a[0] * b[0] + a[1] * b[1] + a[2] * b[2];
  const double lengths = std::hypot(a[0], a[1], a[2]) * std::hypot(b[0], b[1], b[2]);
  const double angle = std::acos(std::clamp(product / lengths, -1.0, 1.0));
  return std::isfinite(angle) ? SetOut(static_cast<std::int32_t>(angle / anglePerClass), out) : S_FALSE;
}

}  // namespace tovi
