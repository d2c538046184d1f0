#include "platform/host/products/Sentinel1Noise.h"

#include <charconv>
#include <sstream>

#include "platform/host/products/SARTexts.h"
#include "platform/host/products/SARVectorTable.h"

namespace tovi {
namespace {

// Values at ascending positions, with linear interpolation between them. Constant beyond the ends.
struct Curve {
  std::vector<double> places, values;

  double At(double place) const {
    const auto next = std::ranges::upper_bound(places, place);
    if (next == places.begin()) return values.front();
    if (next == places.end()) return values.back();
    const auto i = static_cast<std::size_t>(next - places.begin());
    return values[i - 1] + (values[i] - values[i - 1]) * (place - places[i - 1]) / (places[i] - places[i - 1]);
  }
};

bool ReadCurve(const pugi::xml_node& node, const char* places, const char* values, Curve& out) {
  out = {SplitNumbers(node.child_value(places)), SplitNumbers(node.child_value(values))};
  return !out.places.empty() && out.places.size() == out.values.size() &&
         std::ranges::adjacent_find(out.places, std::greater_equal()) == out.places.end();
}

struct RangeVector {
  std::int64_t time, line;
  Curve noise;
};

// A part of the image with its own factors along the lines.
struct Part {
  double firstLine, lastLine, firstColumn, lastColumn;
  Curve factors;

  bool HasLine(double line) const { return line >= firstLine && line <= lastLine; }
  bool HasColumn(double column) const { return column >= firstColumn && column <= lastColumn; }
};

// Returns false if a part is damaged.
bool ReadParts(const pugi::xml_node& noise, const AnnotatedLines& lines, std::vector<Part>& parts) {
  for (const pugi::xml_node node : noise.child("noiseAzimuthVectorList")) {
    Part part{0, static_cast<double>(lines.count - 1), 0, INFINITY, {}};
    SARUtilString::ToDouble(node.child_value("firstAzimuthLine"), part.firstLine);
    SARUtilString::ToDouble(node.child_value("lastAzimuthLine"), part.lastLine);
    SARUtilString::ToDouble(node.child_value("firstRangeSample"), part.firstColumn);
    SARUtilString::ToDouble(node.child_value("lastRangeSample"), part.lastColumn);
    if (!ReadCurve(node, "line", "noiseAzimuthLut", part.factors)) return false;
    parts.push_back(std::move(part));
  }
  return true;
}

// Returns all lines at which the noise does not continue linearly.
std::set<std::int64_t> KnotLines(const std::vector<RangeVector>& vectors, const std::vector<Part>& parts,
                                 const AnnotatedLines& lines) {
  std::set<std::int64_t> knots;
  const auto add = [&](double line) {
    if (line >= 0 && line < static_cast<double>(lines.count)) knots.insert(static_cast<std::int64_t>(line));
  };
  for (const Part& part : parts) {
    add(part.firstLine);
    add(part.lastLine);
    for (const double line : part.factors.places)
      if (part.HasLine(line)) add(line);
  }
  // The noise along the columns has a vertex at the time of each vector. If bursts overlap, this time occurs on several
  // lines.
  const std::size_t burstCount = std::max<std::size_t>(lines.burstStarts.size(), 1);
  const std::int64_t length = lines.burstStarts.empty() ? lines.count : lines.linesPerBurst;
  for (std::size_t i = 0; i < burstCount; ++i) {
    const std::int64_t firstLine = static_cast<std::int64_t>(i) * length;
    const std::int64_t start = lines.burstStarts.empty() ? lines.firstTime : lines.burstStarts[i];
    add(static_cast<double>(firstLine));
    add(static_cast<double>(firstLine + length - 1));
    for (const RangeVector& vector : vectors) {
      const double line = static_cast<double>(vector.time - start) / lines.interval;
      if (line < 0 || line > static_cast<double>(length - 1)) continue;
      add(static_cast<double>(firstLine) + std::floor(line));
      add(static_cast<double>(firstLine) + std::ceil(line));
    }
  }
  return knots;
}

// The noise of all lines between two vectors that lie in the same parts of the image.
struct NoiseBetweenVectors {
  const RangeVector *before, *after;
  std::vector<const Part*> parts;
  std::vector<double> columns, noiseBefore, noiseAfter;
  std::vector<std::size_t> partOfColumn;  // `parts.size()` if the column lies in no part

  NoiseBetweenVectors(const RangeVector& first, const RangeVector& last, std::vector<const Part*> partsOfLines)
      : before(&first), after(&last), parts(std::move(partsOfLines)) {
    std::set<double> all(first.noise.places.begin(), first.noise.places.end());
    all.insert(last.noise.places.begin(), last.noise.places.end());
    const double end = *all.rbegin();
    for (const Part* part : parts)  // neighbouring parts differ from one column to the next
      for (const double edge : {part->firstColumn - 1, part->firstColumn, part->lastColumn, part->lastColumn + 1})
        if (edge >= 0 && edge <= end) all.insert(edge);
    columns.assign(all.begin(), all.end());
    for (const double column : columns) {
      noiseBefore.push_back(first.noise.At(column));
      noiseAfter.push_back(last.noise.At(column));
      const auto part = std::ranges::find_if(parts, [&](const Part* each) { return each->HasColumn(column); });
      partOfColumn.push_back(static_cast<std::size_t>(part - parts.begin()));
    }
  }

  std::vector<double> NoiseAt(std::int64_t line, std::int64_t time) const {
    const auto length = static_cast<double>(after->time - before->time);
    const double weight = length > 0 ? static_cast<double>(time - before->time) / length : 0;
    std::vector<double> factors, noise;
    for (const Part* part : parts) factors.push_back(part->factors.At(static_cast<double>(line)));
    factors.push_back(1);
    for (std::size_t i = 0; i < columns.size(); ++i)
      noise.push_back((noiseBefore[i] + (noiseAfter[i] - noiseBefore[i]) * weight) * factors[partOfColumn[i]]);
    return noise;
  }
};

// Converts positions, which the document states as text like all numbers, to column numbers.
std::vector<std::int32_t> ColumnsOf(const std::vector<double>& places) {
  return ListOf(places, [](double place) { return static_cast<std::int32_t>(std::clamp(place, -1e9, 1e9)); });
}

// The noise as the document states it.
struct AnnotatedNoise {
  AnnotatedLines lines;
  std::vector<RangeVector> vectors;
  std::vector<Part> parts;  // none before 2018

  HRESULT MakeTable(SARVectorTable& out) const {
    out.names = {u"noiseLut"};
    const auto add = [&](std::int64_t time, std::int64_t line, std::vector<std::int32_t> columns,
                         std::vector<double> values) {
      out.vectors.push_back({time, static_cast<std::int32_t>(line), std::move(columns), {std::move(values)}});
    };
    if (parts.empty())
      for (const RangeVector& vector : vectors)
        add(vector.time, vector.line, ColumnsOf(vector.noise.places), vector.noise.values);
    else MultiplyTables(add);
    return S_OK;
  }

 private:
  template <class Add>
  void MultiplyTables(const Add& add) const {
    std::optional<NoiseBetweenVectors> noise;
    for (const std::int64_t line : KnotLines(vectors, parts, lines)) {
      const std::int64_t time = lines.TimeOf(line);
      const auto next = std::ranges::upper_bound(vectors, time, {}, &RangeVector::time);
      const RangeVector& after = next == vectors.end() ? vectors.back() : *next;
      const RangeVector& before = next == vectors.begin() ? after : *std::prev(next);
      std::vector<const Part*> partsOfLine;
      for (const Part& part : parts)
        if (part.HasLine(static_cast<double>(line))) partsOfLine.push_back(&part);
      if (!noise || noise->before != &before || noise->after != &after || noise->parts != partsOfLine)
        noise.emplace(before, after, std::move(partsOfLine));
      add(time, line, ColumnsOf(noise->columns), noise->NoiseAt(line, time));
    }
  }
};

}  // namespace

std::int64_t AnnotatedLines::TimeOf(std::int64_t line) const {
  if (burstStarts.empty()) return firstTime + std::llround(static_cast<double>(line) * interval);
  const std::int64_t burst =
      std::clamp<std::int64_t>(line / linesPerBurst, 0, static_cast<std::int64_t>(burstStarts.size()) - 1);
  return burstStarts[static_cast<std::size_t>(burst)] +
         std::llround(static_cast<double>(line - burst * linesPerBurst) * interval);
}

ComPtr<IJSONArray> ReadNoiseVectors(const pugi::xml_node& noise, const AnnotatedLines& lines) {
  const bool isOld = noise.child("noiseVectorList");
  const auto found = std::make_shared<AnnotatedNoise>(AnnotatedNoise{lines, /*vectors=*/{}, /*parts=*/{}});
  if (!ReadParts(noise, lines, found->parts)) return nullptr;
  for (const pugi::xml_node node : noise.child(isOld ? "noiseVectorList" : "noiseRangeVectorList")) {
    RangeVector vector{};
    if (!ParseTime(FromUtf8(node.child_value("azimuthTime")), vector.time) ||
        !ReadCurve(node, "pixel", isOld ? "noiseLut" : "noiseRangeLut", vector.noise))
      return nullptr;
    SARUtilString::ToInt64(node.child_value("line"), vector.line);
    found->vectors.push_back(std::move(vector));
  }
  if (found->vectors.empty()) return nullptr;
  return MakeVectorList([found](SARVectorTable& table) { return found->MakeTable(table); });
}

constexpr const char *elementOfLines = "imageLines", *elementOfBurst = "burst";

template <class T>
static void PutAttribute(pugi::xml_node node, const char* name, T number) {
  char text[40];
  *std::to_chars(text, text + sizeof text - 1, number).ptr = '\0';
  node.append_attribute(name).set_value(text);
}

std::string TextOfNoise(const pugi::xml_node& noise, const AnnotatedLines& lines) {
  if (!noise) return {};
  pugi::xml_document document;
  pugi::xml_node node = document.append_copy(noise).append_child(elementOfLines);
  PutAttribute(node, "firstTime", lines.firstTime);
  PutAttribute(node, "interval", lines.interval);
  PutAttribute(node, "linesPerBurst", lines.linesPerBurst);
  PutAttribute(node, "count", lines.count);
  for (const std::int64_t start : lines.burstStarts) PutAttribute(node.append_child(elementOfBurst), "start", start);
  std::ostringstream text;
  document.save(text, "", pugi::format_raw | pugi::format_no_declaration, pugi::encoding_utf8);
  return std::move(text).str();
}

ComPtr<IJSONArray> ReadNoiseVectors(const std::string& text) {
  pugi::xml_document document;
  if (!document.load_buffer(text.data(), text.size())) return nullptr;
  const pugi::xml_node node = document.document_element().child(elementOfLines);
  AnnotatedLines lines;
  SARUtilString::ToInt64(node.attribute("firstTime").value(), lines.firstTime);
  SARUtilString::ToDouble(node.attribute("interval").value(), lines.interval);
  SARUtilString::ToInt64(node.attribute("linesPerBurst").value(), lines.linesPerBurst);
  SARUtilString::ToInt64(node.attribute("count").value(), lines.count);
  for (const pugi::xml_node burst : node.children(elementOfBurst))
    SARUtilString::ToInt64(burst.attribute("start").value(), lines.burstStarts.emplace_back());
  return ReadNoiseVectors(document.document_element(), lines);
}

}  // namespace tovi
