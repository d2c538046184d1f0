#include "apps/render/Values.h"

#include <algorithm>
#include <cmath>
#include <filesystem>
#include <optional>

#include "apps/render/Messages.h"
#include "platform/host/documents/JsonConverter.h"
#include "platform/host/documents/JsonTexts.h"
#include "platform/host/geometry/JsonGeometry.h"
#include "platform/host/geometry/LayerShapes.h"
#include "platform/host/rasters/Colormap.h"
#include "platform/host/stored/RasterFiles.h"
#include "platform/host/tables/Table.h"
#include "platform/pelmora/function/Opening.h"
#include "platform/pelmora/function/Template.h"
#include "platform/runtime/ErrorInfo.h"
#include "platform/runtime/FileNames.h"

namespace tovi::render {
namespace {

// Each reader below answers an empty value for a text that is not of its kind.

bool IsFile(const std::string& text) {
  std::error_code ignored;
  return std::filesystem::exists(text, ignored);
}

template <class Integer>
bool IsWhole(double number) {
  return number == std::trunc(number) && number >= std::numeric_limits<Integer>::min() &&
         number <= std::numeric_limits<Integer>::max();
}

// A JSON object or array.
Variant ReadJson(const String& text) {
  if (const auto object = ParseJSONObject(text)) return object;
  const auto array = MakeJSONArray();
  return Succeeded(array->Parse(text.c_str())) ? Variant(array) : Variant();
}

Variant ReadNumber(const ArgumentRow& row, const String& text) {
  for (const Choice& choice : row.choices)
    if (EqualNoCase(choice.name, Trim(text))) return choice.value;
  double number = 0;
  if (!ParseNumber(text, number)) return row.acceptsNames && !text.empty() ? Variant(text) : Variant();
  if (!Allows(row, number)) return {};
  return row.kind == ArgumentKind::Double ? Variant(number) : Variant(static_cast<std::int32_t>(number));
}

Variant ReadBoolean(const String& text) {
  if (EqualNoCase(text, u"true") || text == u"1") return Variant(true);
  if (EqualNoCase(text, u"false") || text == u"0") return Variant(false);
  return {};
}

// Where the row lists the texts, in their own spelling.
Variant ReadText(const ArgumentRow& row, const String& text) {
  for (const char16_t* listed : row.texts)
    if (EqualNoCase(listed, text)) return String(listed);
  return row.texts.empty() ? Variant(text) : Variant();
}

// "1 2 3", "1,2,3" or "[1, 2, 3]".
Variant ReadNumbers(ArgumentKind kind, const String& text) {
  const std::vector<double> numbers = NumbersOf(Variant(text));
  const bool isEmptyList = Split(text, u", []").empty();
  if (numbers.empty() && !isEmptyList) return {};
  const bool areWhole = std::ranges::all_of(numbers, IsWhole<std::int32_t>);
  // Whole numbers stay whole where any numbers may stand: to Selection 3 and 3.0 mean different things.
  const bool hasPoint = text.find(u'.') != String::npos;
  if (kind == ArgumentKind::DoubleArray && (hasPoint || !areWhole)) return MakeDoubleArray(numbers);
  if (!areWhole) return {};
  return MakeLongArray(std::vector<std::int32_t>(numbers.begin(), numbers.end()));
}

Variant ReadTexts(const String& text) {
  const auto json = ObjectOf<IJSONArray>(ReadJson(text));
  if (!json) return MakeStringArray(TextsOf(Variant(text)));
  const auto texts = ToStringArrayWithEmptyValues(json);
  return texts ? Variant(texts) : Variant();
}

Variant RasterFromJson(const VARIANT& json) {
  const auto templates = Create<IRasterFunctionTemplateMapper>(CLSID_RasterJSONTypeMapper);
  Variant raster;
  return Succeeded(GetRasterValue(json, templates, false, raster)) ? raster : Variant();
}

// A file stays a text that the function opens, so a failure names its argument.
Variant ReadRaster(const String& text) {
  const auto json = ParseJSONObject(text);
  String function;
  return TryGet(json.Get(), u"rasterFunction", function) ? RasterFromJson(Variant(json)) : GuessValue(ToFileName(text));
}

// One raster alone is a list too.
Variant ReadRasters(const String& text) {
  ComPtr<IJSONArray> list = ObjectOf<IJSONArray>(ReadJson(text));
  if (!list) {
    if (text.starts_with(u'[') && !IsFile(ToFileName(text))) return {};
    const Variant function = ReadJson(text);
    list = MakeJSONArray();
    if (!IsEmpty(function)) list->AddValue(function);
    else
      for (const String& path : FindRasters(text)) list->AddValue(Variant(path));
  }
  return RasterFromJson(Variant(list));
}

// "EPSG:3857", the code alone, WKT, a PROJ text, or {"wkid": 3857}.
ComPtr<ISpatialReference> ReadReference(const String& text) {
  if (const auto json = ParseJSONObject(text))
    if (const auto reference = ParseSpatialReference(json)) return reference;
  if (double code = 0; ParseNumber(text, code) && IsWhole<std::int32_t>(code))
    return SpatialReferenceOfCode(static_cast<std::int32_t>(code));
  return MakeSpatialReference(ToUtf8(text));
}

struct Coordinates {
  std::vector<double> numbers;
  ComPtr<ISpatialReference> reference;  // null: that of the raster
};

// So many numbers, and perhaps a reference of one word after them: "6 49.6 EPSG:4326".
std::optional<Coordinates> ReadCoordinates(const String& text, std::size_t count) {
  std::vector<String> words = Split(text, u", []");
  Coordinates read;
  if (words.size() == count + 1 && words.back().find(u':') != String::npos) {
    read.reference = ReadReference(words.back());
    if (read.reference) words.pop_back();
  }
  if (words.size() != count) return std::nullopt;
  for (const String& word : words)
    if (!ParseNumber(word, read.numbers.emplace_back())) return std::nullopt;
  return read;
}

Variant GeometryFromJson(IJSONObject* json, std::initializer_list<toviGeometryType> types) {
  for (const toviGeometryType type : types)
    if (ComPtr<IGeometry> geometry; ReadGeometry(json, type, geometry) == S_OK) return geometry;
  return {};
}

Variant ReadPoint(const String& text) {
  if (const auto json = ParseJSONObject(text)) return GeometryFromJson(json, {toviGeometryPoint});
  const auto read = ReadCoordinates(text, 2);
  return read ? Variant(MakePoint(read->numbers[0], read->numbers[1], read->reference)) : Variant();
}

Variant ReadExtent(const String& text) {
  if (const auto json = ParseJSONObject(text)) return GeometryFromJson(json, {toviGeometryEnvelope});
  const auto read = ReadCoordinates(text, 4);
  if (!read) return {};
  const WKSEnvelope box{read->numbers[0], read->numbers[1], read->numbers[2], read->numbers[3]};
  // Sides in another order would quietly give another place.
  if (box.xmin > box.xmax || box.ymin > box.ymax) return {};
  return MakeEnvelope(box, read->reference);
}

Variant ReadShape(const std::string& label, const String& text) {
  if (const auto json = ParseJSONObject(text))
    return GeometryFromJson(json, {toviGeometryPolygon, toviGeometryEnvelope, toviGeometryBag, toviGeometryPolyline,
                                   toviGeometryMultipoint, toviGeometryPoint});
  if (ReadCoordinates(text, 4)) return ReadExtent(text);
  ComPtr<IGeometry> shapes;
  if (Failed(ReadShapes(text, shapes))) Complain(label + ": " + LibraryError());
  if (!shapes) Complain(label + ": " + ToUtf8(text) + " holds no shape.");
  return shapes;
}

Variant ReadTable(const std::string& label, const String& text) {
  if (const auto json = ParseJSONObject(text)) {
    String type;
    ComPtr<IUnknown> table;
    const HRESULT result = ObjectFromJSON(json, TryGet(json.Get(), u"type", type) ? nullptr : u"RecordSet", table);
    return Succeeded(result) ? Variant(table) : Variant();
  }
  ComPtr<ITable> table;
  if (Failed(OpenTable(Variant(text), table))) Complain(label + ": " + LibraryError());
  return table;
}

// Objects that are written as in a template.
Variant ReadAsInTemplate(ArgumentKind kind, const String& text) {
  const Variant json = ReadJson(text);
  return IsEmpty(json) ? Variant() : GetPlainValue(kind, json);
}

// A row that lists names takes one of them in place of the object.
Variant ReadObject(const ArgumentRow& row, const String& text) {
  if (row.texts.empty()) return GuessValue(ToFileName(text));
  const auto json = ParseJSONObject(text);
  return json ? ValueFromJSON(Variant(json)) : ReadText(row, text);
}

Variant ReadColours(const ArgumentRow& row, const std::string& label, const String& text) {
  if (Variant name = ReadText(row, text); !row.texts.empty() && !IsEmpty(name)) return name;
  if (IsFile(ToFileName(text))) return ColormapOfFile(label, text);
  const Variant value = ReadAsInTemplate(row.kind, text);
  return text.starts_with(u'[') && !ObjectOf<IRasterColormap>(value) ? Variant() : value;
}

Variant ReadValue(const ArgumentRow& row, const std::string& label, const String& text) {
  switch (row.kind) {
    case ArgumentKind::Raster: return ReadRaster(text);
    case ArgumentKind::Object: return ReadObject(row, text);
    case ArgumentKind::Rasters: return ReadRasters(text);
    case ArgumentKind::Long:
    case ArgumentKind::Short:
    case ArgumentKind::Double: return ReadNumber(row, text);
    case ArgumentKind::Boolean: return ReadBoolean(text);
    case ArgumentKind::Text: return ReadText(row, text);
    case ArgumentKind::DoubleArray:
    case ArgumentKind::LongArray: return ReadNumbers(row.kind, text);
    case ArgumentKind::StringArray: return ReadTexts(text);
    case ArgumentKind::Geometry: return ReadShape(label, text);
    case ArgumentKind::Envelope: return ReadExtent(text);
    case ArgumentKind::Point: return ReadPoint(text);
    case ArgumentKind::SpatialReference: {
      const auto reference = ReadReference(text);
      return reference ? Variant(reference) : Variant();
    }
    case ArgumentKind::Table: return ReadTable(label, text);
    case ArgumentKind::Colormap: return ReadColours(row, label, text);
    case ArgumentKind::Statistics:
    case ArgumentKind::Transforms: return ReadAsInTemplate(row.kind, text);
  }
  return {};
}

std::string ExpectedText(const ArgumentRow& row) {
  std::vector<std::string> texts;
  for (const char16_t* listed : row.texts) texts.push_back(ToUtf8(listed));
  return texts.empty() ? "a text" : "one of " + Listed(texts);
}

// What follows the other forms of an object.
std::string OrItsNames(const ArgumentRow& row) { return row.texts.empty() ? "" : ", or " + ExpectedText(row); }

std::string ExpectedNumber(const ArgumentRow& row) {
  if (!row.choices.empty()) {
    std::vector<std::string> choices;
    for (const Choice& choice : row.choices)
      choices.push_back(ToUtf8(choice.name) + " (" + std::to_string(choice.value) + ")");
    return "one of " + Listed(choices);
  }
  const std::string number = row.kind == ArgumentKind::Double ? "a number" : "a whole number";
  const std::string low = ToUtf8(NumberToText(row.low)), high = ToUtf8(NumberToText(row.high));
  if (std::isfinite(row.low) && std::isfinite(row.high)) return number + " from " + low + " to " + high;
  if (std::isfinite(row.low)) return number + " of at least " + low;
  if (std::isfinite(row.high)) return number + " of at most " + high;
  return number;
}

}  // namespace

bool TakesNumber(const ArgumentRow& row) {
  return row.kind == ArgumentKind::Long || row.kind == ArgumentKind::Short || row.kind == ArgumentKind::Double;
}

bool Allows(const ArgumentRow& row, double number) {
  if (row.kind == ArgumentKind::Long && !IsWhole<std::int32_t>(number)) return false;
  if (row.kind == ArgumentKind::Short && !IsWhole<std::int16_t>(number)) return false;
  if (!row.choices.empty())
    return std::ranges::any_of(row.choices, [&](const Choice& choice) { return choice.value == number; });
  return number >= row.low && number <= row.high;
}

std::string Expected(const ArgumentRow& row) {
  switch (row.kind) {
    case ArgumentKind::Raster: return row.acceptsNumbers ? "a raster or a number" : "a raster";
    case ArgumentKind::Rasters: return R"(a list of rasters: '["a.tif", "b.tif"]' or 'tiles/*.tif')";
    case ArgumentKind::Long:
    case ArgumentKind::Short:
    case ArgumentKind::Double: return ExpectedNumber(row);
    case ArgumentKind::Boolean: return "true or false";
    case ArgumentKind::Text: return ExpectedText(row);
    case ArgumentKind::Object: return "an object in JSON" + OrItsNames(row);
    case ArgumentKind::DoubleArray: return R"(numbers: "1 2.5 4")";
    case ArgumentKind::LongArray: return R"(whole numbers: "1 2 4")";
    case ArgumentKind::StringArray: return R"(texts: "a,b" or '["a", "b"]')";
    case ArgumentKind::Geometry: return "a file of shapes, an extent, or a geometry in JSON";
    case ArgumentKind::Envelope: return R"(an extent: "XMIN YMIN XMAX YMAX [EPSG:CODE]")";
    case ArgumentKind::Point: return R"(a point: "X Y [EPSG:CODE]")";
    case ArgumentKind::SpatialReference: return "a spatial reference: EPSG:CODE, WKT or a PROJ text";
    case ArgumentKind::Table: return "a table: FILE or FILE/TABLE";
    case ArgumentKind::Colormap:
      return "a file of lines VALUE RED GREEN BLUE, the same in JSON: '[[0, 255, 0, 0], …]'" + OrItsNames(row);
    case ArgumentKind::Statistics: return "a JSON list with the statistics of each band";
    case ArgumentKind::Transforms: return "a JSON list of transforms";
  }
  return {};
}

std::string Refusal(const ArgumentRow& row, const std::string& label, const std::string& text) {
  return label + ": " + (text.empty() ? "An empty text" : text) + " is not allowed. It takes " + Expected(row) + ".";
}

Variant ValueFor(const ArgumentRow& row, const std::string& label, const std::string& text) {
  Variant value = ReadValue(row, label, FromFileName(text));
  if (value.vt == VT_EMPTY) Complain(Refusal(row, label, text));
  return value;
}

Variant ColormapOfFile(const std::string& label, const String& path) {
  ComPtr<IRasterColormap> colormap;
  ClearErrors();
  if (Failed(LoadColormap(path, colormap))) Complain(label + ": " + LibraryError());
  return colormap;
}

Variant GuessValue(const std::string& text) {
  const String wide = FromFileName(text);
  if (IsFile(text)) return wide;
  if (double number = 0; ParseNumber(wide, number))
    return IsWhole<std::int32_t>(number) ? Variant(static_cast<std::int32_t>(number)) : Variant(number);
  if (text == "true" || text == "false") return Variant(text == "true");
  const Variant json = ReadJson(wide);
  return IsEmpty(json) ? Variant(wide) : ValueFromJSON(json);
}

}  // namespace tovi::render
