#include "functions/mosaic/MosaicSort.h"

#include <algorithm>

#include "platform/host/rasters/SensorTransform.h"

namespace tovi {
namespace {

constexpr double anglePerClass = 0.35;  // radians
constexpr std::int32_t last = std::numeric_limits<std::int32_t>::max();

int Sign(double difference) { return (difference > 0) - (difference < 0); }
int Compared(std::int32_t a, std::int32_t b) { return (a > b) - (a < b); }
std::int32_t LongOf(const VARIANT& value, std::int32_t otherwise) { return value.vt == VT_I4 ? value.lVal : otherwise; }
double Square(double v) { return v * v; }

// Cell sizes that are nearly the same do not separate items. Others are ordered by how far they are from the size that
// was asked for.
int CompareCellSizes(double a, double b, const MosaicSort& sort) {
  const double difference = std::fabs(a - b);
  if (!(a > 0 && b > 0) || a == b || (difference <= sort.tolerance * a && difference <= sort.tolerance * b)) return 0;
  const auto distance = [&](double size) {
    const double off = size - sort.cellSize;
    return off < 0 ? -off * sort.finerFactor : off;
  };
  const double da = distance(a), db = distance(b);
  return da != db && std::fabs(da - db) / (da + db) > 1e-12 ? Sign(da - db) : 0;
}

// Where the camera stood that took an item; false for items without a sensor model that knows.
bool SensorPosition(const VARIANT& item, WKSPointZ& out) {
  const auto value = ObjectOf<IRasterFieldValue>(item);
  ComPtr<IRasterDataset> dataset;
  if (!value || Failed(value->get_RasterDataset(&dataset))) return false;
  const auto camera = dataset.Query<BasicRasterDataset>()->About().transform.Query<ISensorPosition>();
  return camera && camera->get_SensorPosition(&out) == S_OK;
}

}  // namespace

std::int32_t MosaicSort::RankOf(std::int32_t identifier) const {
  const auto found = std::ranges::find(lockIds, identifier);
  return found == lockIds.end() ? identifier : static_cast<std::int32_t>(found - lockIds.begin());
}

int MosaicSort::CompareAscending(const VARIANT& a, const VARIANT& b, std::int32_t field) {
  const bool areNumbers = IsNumeric(a) && IsNumeric(b);
  double x = 0, y = 0;
  if (areNumbers || (a.vt == VT_DATE && b.vt == VT_DATE) || (IsNumeric(a) && b.vt == VT_DATE) ||
      (a.vt == VT_DATE && IsNumeric(b))) {
    To(a, x);
    To(b, y);
  }
  if (field == lockField) {
    if (!IsInteger(a) || !IsInteger(b) || x == y) return 0;
    return RankOf(To<std::int32_t>(a)) > RankOf(To<std::int32_t>(b)) ? 1 : -1;
  }
  if (field == zOrderField) return Compared(LongOf(a, 0), LongOf(b, 0));
  if (field == sOrderField) {
    const auto order = [](const VARIANT& value) { return LongOf(value, 0) >= 1 ? value.lVal : last; };
    return Compared(order(a), order(b));
  }
  if (field == distanceField) {
    const auto isValue = [](const VARIANT& value) { return IsNumeric(value) || value.vt == VT_DATE; };
    if (!isValue(a) || !isValue(b)) return 0;
    if (sOrderField >= 0) {
      if (x <= 0) x = std::numeric_limits<double>::max();
      if (y <= 0) y = std::numeric_limits<double>::max();
    }
    return Sign(std::fabs(x - baseValue) - std::fabs(y - baseValue));
  }
  if (field == lowPSField && tolerance > 0) return areNumbers ? CompareCellSizes(x, y, *this) : 0;
  if (field == sortValueField) return areNumbers ? Compared(To<std::int32_t>(a), To<std::int32_t>(b)) : 0;
  if (field == xField) {
    if (!areNumbers) return 0;
    m_x1 = x;
    m_x2 = y;
    return 0;
  }
  if (field == yField) {
    if (!areNumbers) return 0;
    m_y1 = x;
    m_y2 = y;
    if (zField != -1) return 0;
    return Sign(Square(m_x1 - refX) + Square(m_y1 - refY) - (Square(m_x2 - refX) + Square(m_y2 - refY)));
  }
  if (field == zField) {
    const double za = areNumbers ? x - refZ : 0, zb = areNumbers ? y - refZ : 0;
    return Sign(Square(m_x1 - refX) + Square(m_y1 - refY) + Square(za) -
                (Square(m_x2 - refX) + Square(m_y2 - refY) + Square(zb)));
  }
  return 0;
}

HRESULT MosaicSort::Compare(const VARIANT& a, const VARIANT& b, std::int32_t field, std::int32_t, std::int32_t* out) {
  const int result = CompareAscending(a, b, field);
  return Answer(isAscending ? result : -result, out);
}

HRESULT MosaicSort::DescribeSortValue(const Field* field, std::int32_t* type, std::int32_t* size) {
  if (!field) return E_INVALIDARG;
  if (field->type != toviFieldRaster) return S_FALSE;
  *type = VT_I4;
  return Answer(4, size);
}

HRESULT MosaicSort::ComputeSortValue(const VARIANT& value, std::int32_t field, std::int32_t* out) {
  WKSPointZ sensor;
  if (field != sortValueField || !SensorPosition(value, sensor)) return S_FALSE;
  const double a[] = {viewerX - refX, viewerY - refY, viewerZ - refZ};
  const double b[] = {sensor.x - refX, sensor.y - refY, sensor.z - refZ};
  const double product = a[0] * b[0] + a[1] * b[1] + a[2] * b[2];
  const double lengths = std::hypot(a[0], a[1], a[2]) * std::hypot(b[0], b[1], b[2]);
  const double angle = std::acos(std::clamp(product / lengths, -1.0, 1.0));
  return std::isfinite(angle) ? Answer(static_cast<std::int32_t>(angle / anglePerClass), out) : S_FALSE;
}

}  // namespace tovi
