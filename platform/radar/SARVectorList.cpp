/*
 * Reads tables of values given at some columns and times, and interpolates them to the pixels of
 * an image. SARVectorList::Read parses or fetches a table, sorts it and splits it into bursts.
 * Locate then finds the two vectors around a row's time, and the interpolation runs first along
 * the columns and then between these vectors. SARVectorList does this for one row at a time, while
 * SARVectorBlock prepares a whole block so that vectors shared by its rows are interpolated only
 * once.
 */
#include "platform/radar/SARVectorList.h"

#include <numeric>

#include "platform/host/pixels/PixelRows.h"
#include "platform/host/products/SARTexts.h"

namespace tovi {

// Accepts text with numbers separated by spaces, or a lone number, which becomes a list of one.
// Text is appended to `out`, which may be partly filled on failure.
template <class T, class Parse>
static bool ReadNumbers(const Variant& value, std::vector<T>& out, const Parse& parse) {
  if (value.vt != VT_BSTR) {  // a single number
    double number = 0;
    if (Failed(RadarUtil::VariantToValue(value, number))) return false;
    out = {static_cast<T>(number)};
    return true;
  }
  const std::string text = ToUtf8(View(value.bstrVal));
  std::vector<std::string_view> tokens;
  if (!SARUtilString::Tokenize(" ", text, tokens)) return false;
  out.reserve(tokens.size());
  for (const std::string_view token : tokens)
    if (!parse(token, out.emplace_back())) return false;
  return true;
}

// Parses in 64 bits so that a column beyond 32 bits, such as 3000000000, is refused instead of
// wrapped.
static bool ParseColumn(std::string_view text, std::int32_t& out) {
  std::int64_t column = 0;
  if (!SARUtilString::ToInt64(text, column) || column < INT32_MIN || column > INT32_MAX) return false;
  out = static_cast<std::int32_t>(column);
  return true;
}

// Interpolates the values along the columns, and adds them times `weight`.
static void AddInterpolated(const std::vector<std::int32_t>& columns, const std::vector<double>& values, double weight,
                            double first, double step, std::span<double> out) {
  // Shared by all calls of fillTo: each one goes on where the last stopped, so every place in
  // `out` is added to once. This needs ascending columns, at least one of them, and a positive
  // step.
  std::size_t next = 0;
  // Adds the weighted value + slope * (column - start), at the next columns before `end`.
  const auto fillTo = [&](double end, double start, double value, double slope) {
    // With first = 0 and step = 10, an end of 25 gives 3 places: 0, 10 and 20. An end of 20 gives
    // 2, which leaves column 20 to the next segment.
    const double count = std::ceil((end - first) / step);  // number of places before `end`
    // The limit keeps the infinite end of the last call within what can be cast to an integer.
    const std::size_t stop = count <= 0 ? 0 : static_cast<std::size_t>(std::min(count, 1e9));
    for (const std::size_t last = std::min(stop, out.size()); next < last; ++next)
      out[next] += weight * (value + slope * (first + static_cast<double>(next) * step - start));
  };
  // Places before the first column get its value unchanged, as there is nothing to interpolate
  // with.
  fillTo(columns.front(), /*start=*/0, values.front(), /*slope=*/0);
  // Skips the segments that end before `first`: for columns 0, 100, 200 and first = 150 the loop
  // starts at i = 1. Two equal columns yield no finite slope, but no place lies between them, so
  // it is not used.
  const auto after = static_cast<std::size_t>(std::ranges::upper_bound(columns, first) - columns.begin());
  for (std::size_t i = after > 0 ? after - 1 : 0; i + 1 < columns.size() && next < out.size(); ++i)
    fillTo(columns[i + 1], columns[i], values[i], (values[i + 1] - values[i]) / (columns[i + 1] - columns[i]));
  // Places from the last column onwards get the last value.
  fillTo(INFINITY, /*start=*/0, values.back(), /*slope=*/0);
}

// `out` must not overlap the inputs, as __restrict promises. `before` and `after` may be the same.
static ALSO_FOR_AVX2 void InterpolateVectors(const double* before, const double* after, double fraction,
                                             double* __restrict out, std::size_t count) {
  for (std::size_t i = 0; i < count; ++i) out[i] = before[i] + fraction * (after[i] - before[i]);
}

static void SortByColumn(SARVectorList::Vector& vector) {
  const std::vector<std::int32_t> columns = vector.columns;
  if (std::ranges::is_sorted(columns)) return;
  std::vector<std::size_t> order(columns.size());
  std::iota(order.begin(), order.end(), std::size_t{0});
  // order[i] is the old index of the number that moves to place i: columns 30, 10, 20 give the
  // order 1, 2, 0. The same order is applied to the columns and to each list of values, so that
  // pairs stay together.
  std::ranges::stable_sort(order, {}, [&](std::size_t i) { return columns[i]; });
  const auto arrange = [&](auto& numbers) {
    const auto before = numbers;
    for (std::size_t i = 0; i < numbers.size(); ++i) numbers[i] = before[order[i]];
  };
  arrange(vector.columns);
  for (std::vector<double>& values : vector.values)
    if (!values.empty()) arrange(values);
}

// Makes one vector of each element. Members other than the three position keys become lists of
// values, whose index is that of their name in out.names, in order of first appearance.
static HRESULT ParseTable(IJSONArray* list, SARVectorTable& out) {
  const auto isPosition = [](TextView name) {
    return EqualNoCase(name, u"azimuthTime") || EqualNoCase(name, u"line") || EqualNoCase(name, u"pixel");
  };
  Variant columns;  // mostly the same as those of the previous vector
  for (const Variant& element : ElementsOf(list)) {
    const auto object = ObjectOf<IJSONObject>(element);
    SARVector vector{};
    String time;
    Variant vectorColumns;
    if (!TryGet(object, u"azimuthTime", time) || !ParseTime(time, vector.time) ||
        !TryGet(object, u"line", vector.line) || !TryGet(object, u"pixel", vectorColumns))
      return E_FAIL;
    // Compares the raw variants, and copies the columns already parsed for the previous vector if
    // they are equal.
    if (!out.vectors.empty() && IsEqual(vectorColumns, columns)) vector.columns = out.vectors.back().columns;
    else if (!ReadNumbers(vectorColumns, vector.columns, ParseColumn)) return E_FAIL;
    columns = std::move(vectorColumns);
    for (const auto& [name, value] : MembersOf(object.Get())) {
      if (isPosition(name)) continue;
      const auto place = static_cast<std::size_t>(std::ranges::find(out.names, name) - out.names.begin());
      if (place == out.names.size()) out.names.push_back(name);
      // Vectors read before a new name turned up stay shorter here. Read pads them later.
      vector.values.resize(std::max(vector.values.size(), place + 1));
      // Values and columns must match in number, because AddInterpolated uses one index for both.
      if (!ReadNumbers(value, vector.values[place], SARUtilString::ToDouble) ||
          vector.values[place].size() != vector.columns.size())
        return E_FAIL;
    }
    out.vectors.push_back(std::move(vector));
  }
  return S_OK;
}

HRESULT SARVectorList::Read(IJSONArray* list, SARVectorList& out, bool stacksBursts) {
  if (!list) return E_INVALIDARG;
  SARVectorList found;
  std::shared_ptr<const SARVectorTable> numbers;
  RETURN_IF_FAILED(GetVectorTable(list, numbers));
  // The table is shared and const, so it is copied before the sorting below changes it.
  if (numbers) found.m_table = *numbers;
  else RETURN_IF_FAILED(ParseTable(list, found.m_table));
  std::vector<Vector>& vectors = found.m_table.vectors;
  if (vectors.empty()) return E_FAIL;
  // With stacked bursts the order of the list must stay, because a time that does not increase
  // marks where the next burst begins.
  if (!stacksBursts) std::ranges::stable_sort(vectors, {}, &Vector::time);
  for (Vector& vector : vectors) {
    SortByColumn(vector);
    // Names that a vector lacks get an empty list, which Find recognises.
    vector.values.resize(found.m_table.names.size());
  }

  std::size_t begin = 0;
  // Runs one past the end to close the last burst. Times 0, 1, 2, 1, 2, 3 give the bursts [0, 3)
  // with middle 1 and [3, 6) with middle 2. Equal times also start a new burst, so times strictly
  // increase within each one, and Locate never divides by zero.
  for (std::size_t i = 1; i <= vectors.size(); ++i) {
    if (i < vectors.size() && vectors[i].time > vectors[i - 1].time) continue;  // still in the same burst
    const double middle = (SecondsOf(vectors[begin].time) + SecondsOf(vectors[i - 1].time)) / 2;
    found.m_bursts.push_back({begin, i, middle});
    begin = i;
  }
  out = std::move(found);
  return S_OK;
}

// Also returns -1 if just one vector lacks the values, so a valid index can be used with every
// vector.
std::int32_t SARVectorList::Find(TextView name) const {
  const auto place = std::ranges::find_if(m_table.names, [&](const String& entry) { return EqualNoCase(entry, name); });
  const std::ptrdiff_t index = place - m_table.names.begin();
  const bool isComplete =
      place != m_table.names.end() && std::ranges::none_of(m_table.vectors, [&](const Vector& vector) {
        return vector.values[static_cast<std::size_t>(index)].empty();
      });
  return isComplete ? static_cast<std::int32_t>(index) : -1;
}

// Needs a list that Read has filled, as there must be a burst to choose. The result points into
// the table and is valid only while the list is unchanged.
SARVectorList::Place SARVectorList::Locate(const SARLineTimes::Moment& moment) const {
  // Bursts overlap in time, so the burst is not found by the time of the row, but by its middle.
  const auto distance = [&](const BurstVectors& burst) { return std::abs(burst.middle - moment.middleOfBurst); };
  const BurstVectors& burst = *std::ranges::min_element(m_bursts, {}, distance);
  const auto begin = m_table.vectors.begin() + static_cast<std::ptrdiff_t>(burst.begin),
             end = m_table.vectors.begin() + static_cast<std::ptrdiff_t>(burst.end);
  const auto timeOf = [](const Vector& vector) { return SecondsOf(vector.time); };
  const auto next = std::ranges::upper_bound(begin, end, moment.time, {}, timeOf);
  // Times outside the burst are not extrapolated: its first or last vector is returned twice, with
  // fraction 0.
  if (next == begin) return {&*begin, &*begin, 0};
  const Vector& before = *std::prev(next);
  if (next == end) return {&before, &before, 0};
  // Between vectors at 10 s and 14 s, a moment at 11 s gives the fraction 0.25.
  return {&before, &*next, (moment.time - timeOf(before)) / (timeOf(*next) - timeOf(before))};
}

void SARVectorList::InterpolateRow(std::int32_t nameIndex, const SARLineTimes::Moment& moment, double column,
                                   double step, std::span<double> out) const {
  // AddInterpolated only adds, so the row has to start at zero. `nameIndex` must be a valid index
  // from Find, not -1.
  std::ranges::fill(out, 0.0);
  const auto add = [&](const Vector& vector, double weight) {
    AddInterpolated(vector.columns, vector.values[static_cast<std::size_t>(nameIndex)], weight, column, step, out);
  };
  const auto [before, after, fraction] = Locate(moment);
  add(*before, 1 - fraction);
  // A fraction of 0 makes the second pass needless, as for times outside the burst.
  if (fraction > 0) add(*after, fraction);
}

// ---- SARVectorBlock

SARVectorBlock::SARVectorBlock(const SARVectorList& list, std::int32_t nameIndex, const SARLineTimes& times,
                               std::int64_t column, std::int64_t row, std::int32_t width, std::int32_t height) {
  // Interpolates a vector at all columns of the block when it is first met, and afterwards returns
  // the stored numbers. They are not resized again, so the pointers kept in m_lines stay usable as
  // long as the map holds them.
  const auto interpolate = [&](const SARVectorList::Vector* vector) {
    std::vector<double>& values = m_valuesAtColumns[vector];
    if (values.empty()) {
      values.resize(static_cast<std::size_t>(width));
      AddInterpolated(vector->columns, vector->values[static_cast<std::size_t>(nameIndex)], /*weight=*/1,
                      static_cast<double>(column), /*step=*/1, values);
    }
    return values.data();
  };
  for (std::int32_t i = 0; i < height; ++i) {
    // `row + i` counts from the top of the image, whereas m_lines is indexed from the top of the
    // block.
    const auto [before, after, fraction] = list.Locate(times.At(static_cast<double>(row + i)));
    m_lines.push_back({interpolate(before), interpolate(after), fraction});
  }
}

// Row and column count from the corner of the block, and `column` plus the size of `out` must not
// exceed its width. Only the step between the two vectors is left to do here.
void SARVectorBlock::InterpolateRow(std::int32_t row, std::int32_t column, std::span<double> out) const {
  const auto [before, after, fraction] = m_lines[static_cast<std::size_t>(row)];
  InterpolateVectors(before + column, after + column, fraction, out.data(), out.size());
}

}  // namespace tovi
