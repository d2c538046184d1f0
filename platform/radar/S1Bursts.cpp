/*
 * Converts between the lines of an image and their times, for products with bursts stored one
 * below the other and for products without bursts. S1Bursts::Initialize reads the start and the
 * valid samples of each burst, and the other methods compute with these tables, so it has to
 * succeed first. SARLineTimes holds an S1Bursts, and for a product without bursts fills only its
 * times and keeps burstCount 0. Both take over new values only when all are read, so a failure
 * leaves them empty.
 */
#include "platform/radar/S1Bursts.h"

#include "platform/host/products/SARTexts.h"

namespace tovi {
namespace RadarUtil {

// Returns a column for each line of a burst. Empty if the product has no such table.
static std::vector<std::int32_t> ReadColumns(IJSONObject* burst, const char16_t* name) {
  std::vector<std::int32_t> columns;
  String text;
  std::vector<std::string_view> tokens;
  if (!TryGet(burst, name, text)) return columns;
  const std::string narrow = ToUtf8(text);
  SARUtilString::Tokenize(" ", narrow, tokens);
  for (const std::string_view token : tokens) {
    // An entry below 0 marks a line without valid samples. The text "-1 -1 20 20" gives two such
    // lines, and DistanceToValid then returns 2.
    std::int64_t column = -1;
    SARUtilString::ToInt64(token, column);
    columns.push_back(static_cast<std::int32_t>(std::clamp<std::int64_t>(column, -1, INT32_MAX)));
  }
  return columns;
}

// Returns the position of the first line with a valid sample or, with reverse iterators, of the last one. 0 if the
// burst has none.
template <class Iterator>
static std::ptrdiff_t DistanceToValid(Iterator begin, Iterator end) {
  const Iterator found = std::find_if(begin, end, [](std::int32_t column) { return column >= 0; });
  return found == end ? 0 : found - begin;
}

HRESULT S1Bursts::Initialize(const SARProperties& keys) {
  *this = S1Bursts();
  const ComPtr<IJSONArray> list = keys.List(u"SAR_Product_Bursts");
  const std::optional<double> first = keys.Time(u"SAR_Product_FirstLineUtcTime"),
                              last = keys.Time(u"SAR_Product_LastLineUtcTime"),
                              interval = keys.Number(u"SAR_Product_AzimuthTimeInterval");
  if (!list || !first || !last || !interval || !(*interval > 0)) return E_FAIL;
  S1Bursts found;
  found.firstLineTime = *first;
  found.lastLineTime = *last;
  found.azimuthTimeInterval = *interval;
  found.m_elements = ElementsOf(list);
  found.burstCount = static_cast<std::int32_t>(found.m_elements.size());
  // Without this key, the length of the first burst's table counts. The tables of all bursts have
  // to have the same length.
  if (found.burstCount > 0) found.linesPerBurst = keys.Integer(u"SAR_Product_Burst_Rows").value_or(0);
  const std::int32_t columns = keys.Integer(u"SAR_Product_Cols").value_or(INT32_MAX);
  for (const Variant& element : found.m_elements) {
    const auto burst = ObjectOf<IJSONObject>(element);
    String start;
    std::int64_t microseconds = 0;
    if (!TryGet(burst, u"azimuthTime", start) || !ParseTime(start, microseconds)) return E_FAIL;
    found.burstStartTimes.push_back(SecondsOf(microseconds));
    std::vector<std::int32_t> firstValid = ReadColumns(burst, u"firstValidSample"),
                              lastValid = ReadColumns(burst, u"lastValidSample");
    if (found.linesPerBurst <= 0) found.linesPerBurst = static_cast<std::int32_t>(firstValid.size());
    const auto lines = static_cast<std::size_t>(found.linesPerBurst);
    // Without a table, whole lines count as valid.
    if (firstValid.empty()) firstValid.assign(lines, 0);
    if (lastValid.empty()) lastValid.assign(lines, columns - 1);
    if (lines == 0 || firstValid.size() != lines || lastValid.size() != lines) return E_FAIL;
    found.firstValidSamples.push_back(std::move(firstValid));
    found.lastValidSamples.push_back(std::move(lastValid));
  }
  // The image has to consist of whole bursts: 9 bursts of 1500 lines need 13500 rows. A missing
  // key is unequal too, and fails.
  const std::int64_t rows = std::int64_t{found.burstCount} * found.linesPerBurst;
  if (found.burstCount > 0 && keys.Integer(u"SAR_Product_Rows") != rows) return E_FAIL;
  *this = std::move(found);
  return S_OK;
}

std::int64_t S1Bursts::Line(double time, double burstStart) const {
  constexpr double most = 1e15;  // fits into an integer
  const double line = std::round((time - burstStart) / azimuthTimeInterval);
  return std::isnan(line) ? 0 : static_cast<std::int64_t>(std::clamp(line, -most, most));
}

HRESULT S1Bursts::FindBurst(std::int32_t from, double time, std::int32_t& burst) const {
  if (from < 0) return E_INVALIDARG;
  for (burst = from; burst < burstCount; ++burst)
    if (Line(time, burstStartTimes[static_cast<std::size_t>(burst)]) < linesPerBurst) return S_OK;
  burst = burstCount;
  return S_OK;
}

HRESULT S1Bursts::BurstTime(std::int32_t burst, double& time) const {
  if (burst < 0 || burst >= burstCount) return E_INVALIDARG;
  const auto b = static_cast<std::size_t>(burst);
  const double start = burstStartTimes[b];
  if (burst == burstCount - 1) {
    time = start + linesPerBurst * azimuthTimeInterval;
    return S_OK;
  }
  const std::vector<std::int32_t>&current = firstValidSamples[b], &next = firstValidSamples[b + 1];
  const auto lastLine = static_cast<double>(linesPerBurst - 1 - DistanceToValid(current.rbegin(), current.rend()));
  const auto firstLine = static_cast<double>(DistanceToValid(next.begin(), next.end()));
  const double nextStart = burstStartTimes[b + 1] - start;  // small numbers keep more decimals
  time = start + (lastLine * azimuthTimeInterval + nextStart + firstLine * azimuthTimeInterval) / 2;
  return S_OK;
}

HRESULT S1Bursts::Transform(std::span<WKSPoint> points) const {
  if (burstCount == 0) return E_FAIL;
  for (WKSPoint& point : points) {
    if (point.IsEmpty()) continue;
    const double row = -point.y, burst = std::clamp(std::floor((row + 0.5) / linesPerBurst), 0.0, burstCount - 1.0);
    const double start = burstStartTimes[static_cast<std::size_t>(burst)];
    point.y = -((start - firstLineTime) / azimuthTimeInterval + row - burst * linesPerBurst);
  }
  return S_OK;
}

HRESULT S1Bursts::GetSelectionProperties(std::int32_t first, std::int32_t last, ComPtr<IPropertySet>& out) const {
  if (first < 1 || first > last || last > burstCount) return E_INVALIDARG;
  const ComPtr<IJSONArrayEx> bursts = MakeJSONArray();
  for (std::int32_t burst = first; burst <= last; ++burst)
    RETURN_IF_FAILED(bursts->AddValue(m_elements[static_cast<std::size_t>(burst - 1)]));
  // Burst numbers count from 1 here. Initialize has already parsed each of these texts.
  const auto startOf = [&](std::int32_t burst) {
    String text;
    std::int64_t microseconds = 0;
    TryGet(ObjectOf<IJSONObject>(m_elements[static_cast<std::size_t>(burst - 1)]).Get(), u"azimuthTime", text);
    ParseTime(text, microseconds);
    return microseconds;
  };
  // In microseconds, up to the time of the last line, thus one interval less than the number of
  // lines.
  const auto length = static_cast<std::int64_t>(std::round((linesPerBurst - 1) * azimuthTimeInterval * 1e6));
  out = MakePropertySet();
  out->SetProperty(u"SAR_Product_Bursts", Variant(bursts));
  out->SetProperty(u"SAR_Product_FirstLineUtcTime", Variant(TimeToText(startOf(first))));
  return out->SetProperty(u"SAR_Product_LastLineUtcTime", Variant(TimeToText(startOf(last) + length)));
}

}  // namespace RadarUtil

// ---- SARLineTimes

HRESULT SARLineTimes::Initialize(const SARProperties& keys) {
  *this = SARLineTimes();
  SARLineTimes found;
  if (keys.List(u"SAR_Product_Bursts")) {
    RETURN_IF_FAILED(found.m_bursts.Initialize(keys));
  } else {
    const std::optional<double> first = keys.Time(u"SAR_Product_FirstLineUtcTime"),
                                last = keys.Time(u"SAR_Product_LastLineUtcTime"),
                                interval = keys.Number(u"SAR_Product_AzimuthTimeInterval");
    if (!first || !interval || !(*interval > 0)) return E_FAIL;
    found.m_bursts.firstLineTime = *first;
    found.m_bursts.lastLineTime = last.value_or(*first);
    found.m_bursts.azimuthTimeInterval = *interval;
  }
  // The interval itself is positive, so the order of the two times tells the direction. Without a
  // last time they are equal, and rows run forwards.
  const bool runsBackwards = found.m_bursts.lastLineTime < found.m_bursts.firstLineTime;
  found.m_signedLineInterval = runsBackwards ? -found.m_bursts.azimuthTimeInterval : found.m_bursts.azimuthTimeInterval;
  *this = std::move(found);
  return S_OK;
}

SARLineTimes::Moment SARLineTimes::At(double row) const {
  if (m_bursts.burstCount == 0) {
    const double time = m_bursts.firstLineTime + row * m_signedLineInterval;
    return {time, time};
  }
  const double lines = m_bursts.linesPerBurst;
  const double burst = std::clamp(std::floor(row / lines), 0.0, m_bursts.burstCount - 1.0);
  const double start = m_bursts.burstStartTimes[static_cast<std::size_t>(burst)];
  // The second time is the middle of the burst, the same for all its rows.
  return {start + (row - burst * lines) * m_signedLineInterval, start + lines / 2 * m_signedLineInterval};
}

double SARLineTimes::RowAt(double time) const {
  if (m_bursts.burstCount == 0) return (time - m_bursts.firstLineTime) / m_signedLineInterval;
  std::int32_t burst = 0;
  // In an overlap the borders of BurstTime decide, so this does not always invert At. With the
  // numbers there, row 1495 of burst 0 is at 2.99 s, past the border at 2.879 s, and comes back as
  // 1500 + 0.23 / 0.002 = 1615.
  for (double end = 0; burst < m_bursts.burstCount - 1; ++burst)
    if (Failed(m_bursts.BurstTime(burst, end)) || time <= end) break;
  const double start = m_bursts.burstStartTimes[static_cast<std::size_t>(burst)];
  return std::int64_t{burst} * m_bursts.linesPerBurst + (time - start) / m_signedLineInterval;
}

}  // namespace tovi
