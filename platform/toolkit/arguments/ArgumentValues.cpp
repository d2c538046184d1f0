#include "platform/toolkit/arguments/ArgumentValues.h"

#include "platform/host/documents/JsonConverter.h"
#include "platform/host/documents/JsonTexts.h"
#include "platform/host/geometry/CommonCells.h"
#include "platform/host/geometry/JsonGeometry.h"
#include "platform/host/multidimensional/Merging.h"
#include "platform/host/rasters/Colormap.h"
#include "platform/host/rasters/RasterCatalog.h"
#include "platform/runtime/ErrorInfo.h"
#include "platform/runtime/Files.h"
#include "platform/runtime/Similar.h"
#include "platform/toolkit/arguments/ArgumentArray.h"
#include "platform/toolkit/arguments/Opening.h"
#include "platform/toolkit/arguments/RasterPaths.h"
#include "platform/toolkit/arguments/Template.h"

namespace tovi {
namespace {

// All `Read…` functions below return an empty value if the argument does not accept what the user has written.

TextView TextIn(const VARIANT& value) { return value.vt == VT_BSTR ? View(value.bstrVal) : TextView(); }

template <class Integer>
bool IsWhole(double number) {
  return number == std::trunc(number) && number >= std::numeric_limits<Integer>::min() &&
         number <= std::numeric_limits<Integer>::max();
}

bool LooksLikeJson(TextView text) { return text.starts_with(u'{') || text.starts_with(u'['); }

// Returns the object or array that a text contains; other values are returned unchanged.
Variant ParsedJson(const VARIANT& written) {
  const String text(Trim(TextIn(written)));
  if (!LooksLikeJson(text) || FileExists(text)) return written;
  if (const auto object = ParseJSONObject(text)) return object;
  const auto array = MakeJSONArray();
  return Succeeded(array->Parse(text.c_str())) ? Variant(array) : Variant(written);
}

// A text with invalid JSON is not a path.
Variant PathIn(const VARIANT& value) {
  const TextView text = TextIn(value);
  return text.empty() || (LooksLikeJson(Trim(text)) && !FileExists(text)) ? Variant() : Variant(ResolveDataPath(text));
}

// ---- numbers and texts

Variant ReadNumber(const ArgumentRow& row, const VARIANT& written) {
  const TextView text = Trim(TextIn(written));
  if (const Choice* choice = FindChoice(row.choices, text)) return choice->value;
  double number = 0;
  if (!JSONTo(written, number)) return row.acceptsUnknownNames && !text.empty() ? Variant(written) : Variant();
  // Documents of hosts may contain lower numbers, which are raised to the minimum. Numbers that users type are not.
  if (row.raisesToLowest && written.vt != VT_BSTR) number = std::max(number, row.low);
  if (!Allows(row, number)) return {};
  return row.kind == ArgumentKind::Double ? Variant(number) : Variant(static_cast<std::int32_t>(number));
}

Variant ReadBoolean(const VARIANT& written) {
  const TextView text = TextIn(written);
  if (EqualNoCase(text, u"true") || text == u"1") return Variant(true);
  if (EqualNoCase(text, u"false") || text == u"0") return Variant(false);
  if (written.vt == VT_BOOL) return written;
  double number = 0;
  const bool isBoolean = JSONTo(written, number) && (number == 0 || number == 1 || number == VARIANT_TRUE);  // -1
  return isBoolean ? Variant(written) : Variant();
}

// If the text is in the row's list, returns it with the spelling of the list.
Variant ReadListed(const ArgumentRow& row, const VARIANT& written) {
  for (const char16_t* listed : row.texts)
    if (EqualNoCase(listed, TextIn(written))) return String(listed);
  return {};
}

// Empty if the list contains anything except numbers and texts.
String JoinedItems(IJSONArray* list, TextView separator) {
  String text;
  for (const Variant& item : ElementsOf(list)) {
    if (item.vt != VT_BSTR && !IsNumeric(item)) return {};
    if (!text.empty()) text += separator;
    text += To<String>(item);
  }
  return text;
}

// A document that is stored as a text may also be written as JSON. If the row has an example of its form, nothing else
// is accepted.
Variant ReadText(const ArgumentRow& row, const VARIANT& written) {
  if (!row.texts.empty()) return ReadListed(row, written);
  if (row.form && !TextIn(written).empty() && ParsedJson(written).vt == VT_BSTR) return {};
  const Variant value = ValueFromJSON(written);
  if (const auto list = ObjectOf<IJSONArray>(ParsedJson(written)); list && !row.form && row.separator)
    if (const String items = JoinedItems(list, row.separator); !items.empty()) return items;
  const auto object = ObjectOf<IUnknown>(value);
  String text;
  return object && (ObjectOf<IJSONArray>(written) || object.Query<IJSONObject>()) &&
                 Succeeded(TextOf(written.punkVal, text))
             ? Variant(text)
             : value;
}

// Whether a number is missing, as in "1,,2". Otherwise the following ones would move to its position.
bool HasMissingNumber(TextView text) {
  bool awaitsNumber = false;
  for (const char16_t c : text) {
    const bool isSeparator = c == u',' || c == u';';
    if (isSeparator && awaitsNumber) return true;
    if (isSeparator) awaitsNumber = true;
    else if (c != u' ') awaitsNumber = false;
  }
  return false;
}

// Reads "1 2 3", "1,2,3", "1;2;3" or "[1, 2, 3]". Infinite numbers are in quotes in JSON, and cells copied from a
// spreadsheet are separated by tabs.
Variant NumbersInText(ArgumentKind kind, String text) {
  std::ranges::replace(text, u'\t', u' ');
  if (HasMissingNumber(text)) return {};
  std::erase(text, u'"');
  const std::vector<double> numbers = NumbersOf(Variant(text));
  const bool isEmptyList = Split(text, u",; []").empty();
  if (numbers.empty() && !isEmptyList) return {};
  const bool areWhole = std::ranges::all_of(numbers, IsWhole<std::int32_t>);
  // Integers stay integers, because they may have another meaning: in the Selection function, 3 also
  // selects 3.7, but 3.0 does not.
  const bool hasPoint = text.find(u'.') != TextView::npos;
  if (kind == ArgumentKind::DoubleArray && (hasPoint || !areWhole)) return MakeDoubleArray(numbers);
  if (!areWhole) return {};
  return MakeLongArray(std::vector<std::int32_t>(numbers.begin(), numbers.end()));
}

Variant ReadNumbers(ArgumentKind kind, const VARIANT& written) {
  if (written.vt == VT_BSTR) return NumbersInText(kind, String(TextIn(written)));
  const auto array = ObjectOf<IJSONArray>(written);
  if (array)  // a list of integers keeps its type, too
    return kind == ArgumentKind::LongArray || IsArrayLong(array) ? Variant(ToLongArray(array))
                                                                 : Variant(ToDoubleArray(array));
  const Variant value = ValueFromJSON(written);  // a single number, or a pair
  const std::vector<double> numbers = value.vt == VT_BOOL ? std::vector<double>() : NumbersOf(value);
  const bool areWhole = std::ranges::all_of(numbers, IsWhole<std::int32_t>);
  return numbers.empty() || (kind == ArgumentKind::LongArray && !areWhole) ? Variant() : value;
}

// Converts "0-3 3 - 10" to "0 3 3 10".
String WithoutDashes(TextView written) {
  const String ranges = ReplaceNoCase(written, u" - ", u"-");
  String numbers;
  for (const char16_t c : ranges) {
    const bool isBehindNumber = !numbers.empty() && numbers.back() >= u'0' && numbers.back() <= u'9';
    numbers += c == u'-' && isBehindNumber ? u' ' : c;
  }
  return numbers;
}

// Applies the row's range to each number of a list.
Variant ReadNumbersInRange(const ArgumentRow& row, const VARIANT& written) {
  const bool areRanges = written.vt == VT_BSTR && TextView(row.name).ends_with(u"Ranges");
  const Variant value = ReadNumbers(row.kind, areRanges ? Variant(WithoutDashes(TextIn(written))) : Variant(written));
  const auto isOutside = [&](double number) { return number < row.low || number > row.high; };
  return std::ranges::any_of(NumbersOf(value), isOutside) ? Variant() : value;
}

// Keeps empty texts, unless all are empty. Some programs wrap the list: {"value": […]}.
Variant ReadTexts(const ArgumentRow& row, const VARIANT& written) {
  const Variant value = ParsedJson(written);
  if (value.vt == VT_BSTR && !row.separator) return MakeStringArray({{String(TextIn(value))}});
  auto array = ObjectOf<IJSONArray>(value);
  TryGet(ObjectOf<IJSONObject>(value).Get(), u"value", array);
  if (array) {
    const auto texts = ToStringArrayWithEmptyValues(array);
    const bool isBlank = std::ranges::all_of(ElementsOf(texts), &String::empty);
    return texts && isBlank ? Variant(MakeStringArray()) : Variant(texts);
  }
  if (value.vt == VT_BSTR) return MakeStringArray(TextsOf(value));
  return IsNumeric(value) ? Variant(MakeStringArray({{To<String>(value)}})) : Variant();
}

// ---- points, extents and shapes

struct Coordinates {
  std::vector<double> numbers;
  ComPtr<ISpatialReference> reference;  // null: that of the raster applies
};

// Reads this many numbers, optionally followed by a spatial reference: "6 49.6 EPSG:4326".
std::optional<Coordinates> CoordinatesIn(TextView text, std::size_t count) {
  std::vector<String> words = Split(text, u",; []");
  Coordinates read;
  if (words.size() == count + 1 && words.back().find(u':') != String::npos) {
    read.reference = ReferenceFromText(words.back());
    if (read.reference) words.pop_back();
  }
  if (words.size() != count) return std::nullopt;
  for (const String& word : words)
    if (!ParseNumber(word, read.numbers.emplace_back())) return std::nullopt;
  return read;
}

String ListText(const VARIANT& value) {
  String text(TextIn(value));
  if (ObjectOf<IJSONArray>(value)) TextOf(value.punkVal, text);
  return text;
}

Variant ReadGeometryOf(const VARIANT& json, toviGeometryType type) {
  ComPtr<IGeometry> geometry;
  if (ReadGeometry(ObjectOf<IJSONObject>(json), type, geometry) == S_OK) return geometry;
  const Variant value = ValueFromJSON(json);  // an object that declares its type
  return ObjectOf<IGeometry>(value) ? value : Variant();
}

Variant ReadPoint(const VARIANT& written) {
  const Variant value = ParsedJson(written);
  if (ObjectOf<IJSONObject>(value)) return ReadGeometryOf(value, toviGeometryPoint);
  const auto read = CoordinatesIn(ListText(value), /*count=*/2);
  return read ? Variant(MakePoint(read->numbers[0], read->numbers[1], read->reference)) : Variant();
}

Variant ReadExtent(const VARIANT& written) {
  const Variant value = ParsedJson(written);
  if (ObjectOf<IJSONObject>(value)) return ReadGeometryOf(value, toviGeometryEnvelope);
  const auto read = CoordinatesIn(ListText(value), /*count=*/4);
  if (!read) return {};
  const WKSEnvelope box{read->numbers[0], read->numbers[1], read->numbers[2], read->numbers[3]};
  // Coordinates in another order would be a different place without any warning.
  if (box.xmin > box.xmax || box.ymin > box.ymax) return {};
  return MakeEnvelope(box, read->reference);
}

// Reads a shape, a list of shapes, or a file.
Variant ReadShape(const VARIANT& written) {
  const Variant value = ParsedJson(written);
  if (Variant extent = ReadExtent(value); !IsEmpty(extent) && !ObjectOf<IJSONObject>(value)) return extent;
  if (value.vt == VT_BSTR) return PathIn(value);
  if (const auto object = ObjectOf<IJSONObject>(value)) {
    const auto geometry = ReadAnyGeometry(object);
    return geometry ? Variant(geometry) : Variant();
  }
  const std::vector<Variant> elements = ElementsOf(ObjectOf<IJSONArray>(value));
  const auto isShape = [](const Variant& each) { return each.vt == VT_NULL || !IsEmpty(ReadShape(each)); };
  const bool areShapes = std::ranges::all_of(elements, isShape);
  return ObjectOf<IJSONArray>(value) && areShapes ? value : Variant();
}

Variant ReadReference(const VARIANT& written) {
  const Variant value = ParsedJson(written);
  if (const auto json = ObjectOf<IJSONObject>(value)) {
    const auto reference = ParseSpatialReference(json);
    const Variant typed = reference ? Variant(reference) : ValueFromJSON(value);
    return ObjectOf<ISpatialReference>(typed) ? typed : Variant();
  }
  const auto reference = ReferenceFromText(To<String>(value));
  return reference ? Variant(reference) : Variant();
}

// ---- rasters, tables, colours

// For a value that cannot be read: returns the failure if it was already described, otherwise S_FALSE.
HRESULT ResultIfDescribed(HRESULT result) { return ErrorText().empty() ? S_FALSE : result; }

HRESULT ReadRaster(const ArgumentRow& row, const VARIANT& written, IRasterFunctionTemplateMapper* mapper,
                   Variant& out) {
  const Variant value = ParsedJson(written);
  if (value.vt == VT_BSTR) {
    double number = 0;
    const bool isNumber = row.acceptsNumbers && ParseNumber(TextIn(value), number) && !FileExists(TextIn(value));
    if (!isNumber) out = PathIn(value);
    else out = IsWhole<std::int32_t>(number) ? Variant(static_cast<std::int32_t>(number)) : Variant(number);
    return IsEmpty(out) ? S_FALSE : S_OK;
  }
  const HRESULT result = GetRasterValue(value, mapper, row.acceptsNumbers, out);
  return Failed(result) ? ResultIfDescribed(result) : S_OK;
}

// Replaces patterns in a list by their files, unless these form a single raster.
ComPtr<IJSONArray> ExpandPatterns(std::span<const Variant> elements) {
  const auto list = MakeJSONArray();
  for (const Variant& element : elements) {
    const String path(TextIn(element));
    if (path.find_first_of(u"*?[") == String::npos || !FilesOfList(path).empty()) list->AddValue(element);
    else
      for (const String& found : FindRasters(path)) list->AddValue(Variant(found));
  }
  return list;
}

// Whether the argument also accepts a single raster with all slices instead of a list.
bool AcceptsSingleRaster(const ArgumentRow& row) { return row.alias && TextView(row.alias) == u"Raster"; }

// Whether a pattern refers to one raster with the slices of all its files. Files that do not follow each other, like
// models for the same days, stay separate rasters. So do those with different variables or cells, because the function
// combines them. If the argument only accepts a list, images with one date each stay separate, too. With
// `onlySingleTimes`, only files with a single time each form a series.
bool IsOneSeries(const ArgumentRow& row, TextView path, bool onlySingleTimes = false) {
  const bool acceptsSingleRaster = AcceptsSingleRaster(row);
  const std::vector<String> files = FilesOfList(String(path));
  std::vector<ComPtr<MultidimensionalInfo>> infos;
  std::vector<const CubeInfo*> cubes;
  ComPtr<Raster> joined;
  const auto isPart = [&](const String& file) {
    ComPtr<Raster> part;
    if (Failed(OpenRaster(Variant(file), part)) || !infos.emplace_back(part->Slices())) return false;
    cubes.push_back(&infos.back()->cube);
    if (!acceptsSingleRaster && part->SliceCount() < 2) return false;
    const Grid &partGrid = part->view.grid, &whole = joined->view.grid;
    return partGrid.columns == whole.columns && partGrid.rows == whole.rows && HaveCommonCells(partGrid, whole) &&
           std::fabs(partGrid.extent.xmin - whole.extent.xmin) < whole.CellWidth() / 2 &&
           std::fabs(partGrid.extent.ymax - whole.extent.ymax) < whole.CellHeight() / 2;
  };
  // Files with a single time may have no time dimension until they are joined.
  const auto haveSingleTimes = [&] {
    const CubeDimension* const joinedTimes = joined->Slices()->cube.variables[0].Find(c_name_StdTime);
    return joinedTimes && joinedTimes->values.size() == files.size() &&
           std::ranges::none_of(cubes, [](const CubeInfo* cube) { return cube->variables[0].Find(c_name_StdTime); });
  };
  const bool isSeries = files.size() > 1 && Succeeded(OpenRaster(Variant(path), joined)) && joined->Slices() &&
                        joined->Slices()->cube.variables.size() == 1 && std::ranges::all_of(files, isPart) &&
                        ((!onlySingleTimes && AreOneSeries(cubes, /*maximumShared=*/PTRDIFF_MAX)) || haveSingleTimes());
  if (!isSeries) ClearErrors();
  return isSeries;
}

// Returns the rasters that a text in a list refers to. Files with a single map are only joined if they have times.
std::vector<String> RastersAt(const ArgumentRow& row, TextView path) {
  if (IsOneSeries(row, path)) return {String(path)};
  const auto isMap = [](const String& file) {
    ComPtr<Raster> map;
    return Succeeded(OpenRaster(Variant(file), map)) && map->SliceCount() < 2;
  };
  std::vector<String> files = FilesOfList(String(path));
  if (files.empty() && !FileExists(path)) files = Split(path, u";");  // other formats, without slices to join
  const bool areMaps = path.find(u';') != TextView::npos && !files.empty() && std::ranges::all_of(files, isMap);
  ComPtr<Raster> joined;
  const bool canBeJoined = !areMaps || Succeeded(OpenRaster(Variant(path), joined));
  ClearErrors();
  return canBeJoined ? FindRasters(path) : files;
}

// A single raster is also accepted as a list.
HRESULT ReadRasters(const ArgumentRow& row, const VARIANT& written, IRasterFunctionTemplateMapper* mapper,
                    Variant& out) {
  Variant value = ParsedJson(written);
  // A pattern means the same whether it is given alone or as the only element of a list.
  const std::vector<Variant> elements = ElementsOf(ObjectOf<IJSONArray>(value));
  const bool areTexts = std::ranges::all_of(elements, [](const Variant& each) { return each.vt == VT_BSTR; });
  if (elements.size() == 1 && areTexts) value = elements.front();
  // In JSON, only files with a single time each are one series. Others are separate rasters.
  if (elements.size() > 1 && areTexts && AcceptsSingleRaster(row))
    if (const String files = Join(elements, u";", [](const Variant& file) { return To<String>(PathIn(file)); });
        IsOneSeries(row, files, /*onlySingleTimes=*/true))
      value = Variant(files);
  Variant listed = value;
  if (value.vt == VT_BSTR) {
    const Variant path = PathIn(value);
    if (IsEmpty(path)) return S_FALSE;
    const auto list = MakeJSONArray();
    for (const String& found : RastersAt(row, TextIn(path))) list->AddValue(Variant(found));
    listed = list;
  } else if (elements.size() > 1) {
    listed = ExpandPatterns(elements);
  }
  const HRESULT result = GetRasterValue(listed, mapper, /*acceptsNumbers=*/false, out);
  if (Failed(result)) return ResultIfDescribed(result);
  if (ObjectOf<IArray>(out)) return S_OK;
  const auto list = Create<IArray>(CLSID_ArgumentArray);
  if (!list) return REGDB_E_CLASSNOTREG;
  list->Add(AsObject(out));
  out = list;
  return S_OK;
}

// Reads an object that need not declare its type. Fails if the class does not know a member, which the message names.
// S_FALSE if the JSON does not describe an object of the class.
HRESULT ReadMembers(IJSONObject* json, const char16_t* type, Variant& out) {
  const WatchedMembers members(json);  // records which members the class reads
  Variant declared;
  ComPtr<IUnknown> read;
  if (Failed(ObjectFromJSON(members.Shown(), TryGet(json, u"type", declared) ? nullptr : type, read))) return S_FALSE;
  for (const String& unread : members.NeverRequested())
    return ChainError(E_INVALIDARG, {}, {},
                      u"There is no " + unread + u", only " + Join(members.Known(), u", ") + u".");
  out = read;
  return S_OK;
}

// Reads a table. Rows need not declare their type.
Variant ReadTable(const VARIANT& written) {
  const Variant value = ParsedJson(written);
  const auto json = ObjectOf<IJSONObject>(value);
  if (!json) return PathIn(value);
  Variant type;
  ComPtr<IUnknown> table;
  return Succeeded(ObjectFromJSON(json, TryGet(json.Get(), u"type", type) ? nullptr : u"RecordSet", table))
             ? Variant(table)
             : Variant();
}

HRESULT ReadColours(const ArgumentRow& row, const VARIANT& written, Variant& out) {
  out = ReadListed(row, written);
  if (!IsEmpty(out)) return S_OK;
  ComPtr<IRasterColormap> colormap;
  const String path = ResolveDataPath(TextIn(written));
  const Variant json = ParsedJson(written);
  if (FileExists(path)) RETURN_IF_FAILED(LoadColormap(path, colormap));
  else if (const auto list = ObjectOf<IJSONArray>(json)) RETURN_IF_FAILED(ToRasterColormap(list, colormap));
  if (colormap) out = colormap;
  else if (ObjectOf<IJSONObject>(json)) out = ValueFromJSON(json);
  return S_OK;
}

// The row names the class if it is not RasterStatistics.
HRESULT ReadStatistics(const ArgumentRow& row, const VARIANT& written, Variant& out) {
  const char16_t* const type = row.objectClass ? row.objectClass : u"RasterStatistics";
  const Variant value = ParsedJson(written);
  const auto array = ObjectOf<IJSONArray>(value);
  if (!array) {
    const auto typed = ObjectOf<IArray>(ValueFromJSON(value));  // a list that declares its type
    if (typed) out = typed;
    return typed ? S_OK : S_FALSE;
  }
  const ComPtr<IArray> list = MakeObjectArray();
  for (const Variant& element : ElementsOf(array)) {
    Variant statistics;
    if (element.vt != VT_NULL) {  // null: the statistics of the band are unknown
      const auto json = ObjectOf<IJSONObject>(element);
      const HRESULT result = json ? ReadMembers(json, type, statistics) : S_FALSE;
      if (result != S_OK) return result;
    }
    list->Add(ObjectOf<IUnknown>(statistics));
  }
  out = list;
  return S_OK;
}

Variant ReadTransforms(const VARIANT& written) {
  const Variant json = ParsedJson(written);
  const auto array = ObjectOf<IJSONArray>(json);
  if (!array) {
    const Variant transform = ValueFromJSON(json);
    return ObjectOf<IGeodataXform>(transform) ? transform : Variant();
  }
  return MakeCompositeTransform(ListOf(ElementsOf(ObjectsFromJSON(array)),
                                       [](const auto& read) { return read.template Query<IGeodataXform>(); }));
}

// If the row lists names, one of them is accepted instead of the object.
HRESULT ReadObject(const ArgumentRow& row, const VARIANT& written, Variant& out) {
  out = ReadListed(row, written);
  if (!IsEmpty(out)) return S_OK;
  const Variant json = ParsedJson(written);
  const auto object = ObjectOf<IJSONObject>(json);
  if (object && row.objectClass) return ReadMembers(object, row.objectClass, out);
  if (json.vt == VT_BSTR) {  // the document may be in a file
    const Variant path = PathIn(json);
    if (!row.objectClass && row.texts.empty() && FileExists(TextIn(path))) out = path;
  } else if (json.vt == VT_UNKNOWN) {
    out = ValueFromJSON(json);
  }
  return S_OK;
}

// A where clause is kept as a text.
HRESULT ReadFilter(const VARIANT& written, Variant& out) {
  const Variant value = ParsedJson(written);
  if (const auto json = ObjectOf<IJSONObject>(value)) {
    RETURN_IF_FAILED(ReadMembers(json, u"QueryFilter", out));
    return ObjectOf<IQueryFilter>(out) ? S_OK : S_FALSE;
  }
  if (value.vt == VT_BSTR && !LooksLikeJson(Trim(TextIn(value)))) out = value;
  return S_OK;
}

// Uses the spatial reference of the extent if there is no other, because users write it only once.
void PutReferenceOfExtent(IRasterInfo& info) {
  const ComPtr<ISpatialReference> reference = CallGetter(&info, &IRasterInfo::get_SpatialReference);
  const ComPtr<IEnvelope> extent = CallGetter(&info, &IRasterInfo::get_Extent);
  if (!IsValidSpatialReference(reference)) info.put_NativeSpatialReference(ReferenceOf(extent));
}

HRESULT ReadRasterInfo(const VARIANT& written, IRasterFunctionTemplateMapper* mapper, Variant& out) {
  const Variant value = ParsedJson(written);
  const auto json = ObjectOf<IJSONObject>(value);
  Variant function;
  if (!json || TryGet(json.Get(), u"rasterFunction", function)) return ReadRaster(/*row=*/{}, value, mapper, out);
  const HRESULT result = ReadMembers(json, u"RasterInfo", out);
  const auto info = ObjectOf<IRasterInfo>(out);
  if (info) PutReferenceOfExtent(*info);
  if (const NumberPair size = CoordsOf(CallGetter(info, &IRasterInfo::get_CellSize)); size.x < 0 || size.y < 0)
    return ChainError(E_INVALIDARG, u"RasterInfo", {}, u"Cells have a negative size.");
  return result;
}

// The template is created here, because the paths of its files are relative to the document that contains them. If it
// has an error, the JSON is kept, and the function that applies it reports the error.
Variant ReadFunction(const VARIANT& written) {
  const Variant value = ParsedJson(written);
  if (value.vt == VT_BSTR) return PathIn(value);
  const auto json = ObjectOf<IJSONObject>(value);
  const Variant made = json ? ValueFromJSON(value) : Variant();
  ComPtr<IUnknown> chain;
  if (!ObjectOf<IJSONObject>(made) || ObjectFromJSON(json, u"RasterFunctionTemplate", chain) == S_OK)
    return chain ? Variant(chain) : made;
  ClearErrors();
  return value;
}

// The contents of the file may also be given directly.
Variant ReadFilePath(const VARIANT& written) {
  const Variant value = ParsedJson(written);
  return value.vt == VT_BSTR ? PathIn(value) : ReadText(/*row=*/{}, value);
}

HRESULT Read(const ArgumentRow& row, const VARIANT& written, IRasterFunctionTemplateMapper* mapper, Variant& out) {
  switch (row.kind) {
    case ArgumentKind::Raster: return ReadRaster(row, written, mapper, out);
    case ArgumentKind::Rasters: return ReadRasters(row, written, mapper, out);
    case ArgumentKind::RasterInfo: return ReadRasterInfo(written, mapper, out);
    case ArgumentKind::Long:
    case ArgumentKind::Short:
    case ArgumentKind::Double: out = ReadNumber(row, written); break;
    case ArgumentKind::Boolean: out = ReadBoolean(written); break;
    case ArgumentKind::Text: out = ReadText(row, written); break;
    case ArgumentKind::DoubleArray:
    case ArgumentKind::LongArray: out = ReadNumbersInRange(row, written); break;
    case ArgumentKind::StringArray: out = ReadTexts(row, written); break;
    case ArgumentKind::Geometry: out = ReadShape(written); break;
    case ArgumentKind::Envelope: out = ReadExtent(written); break;
    case ArgumentKind::Point: out = ReadPoint(written); break;
    case ArgumentKind::SpatialReference: out = ReadReference(written); break;
    case ArgumentKind::Table: out = ReadTable(written); break;
    case ArgumentKind::Colormap: return ReadColours(row, written, out);
    case ArgumentKind::Filter: return ReadFilter(written, out);
    case ArgumentKind::Statistics: return ReadStatistics(row, written, out);
    case ArgumentKind::Transforms: out = ReadTransforms(written); break;
    case ArgumentKind::Function: out = ReadFunction(written); break;
    case ArgumentKind::File: out = ReadFilePath(written); break;
    case ArgumentKind::OutputPath:
      if (written.vt != VT_BSTR) return ReadObject(row, written, out);
      out = PathIn(written);
      break;
    case ArgumentKind::Object: return ReadObject(row, written, out);
  }
  return S_OK;
}

// ---- texts for users

String ExpectedText(const ArgumentRow& row) {
  return row.texts.empty() ? u"a text" : u"one of " + Join(row.texts, u", ");
}

// Returns the accepted names as an addition to the other forms of an object.
String AlternativeNames(const ArgumentRow& row) { return row.texts.empty() ? String() : u", or " + ExpectedText(row); }

// Examples of how users write objects of the library's classes.
constexpr struct {
  const char16_t *objectClass, *form;
} formsOfClasses[] = {
    {u"QueryFilter", uR"({"whereClause": "OBJECTID < 10"})"},
    {u"RasterInfo",
     uR"({"BandCount": 1, "pixelType": "F32", "dx": 10, "dy": 10, "extent": {"xmin": 0, "ymin": 0, )"
     uR"("xmax": 900, "ymax": 600, "spatialReference": {"wkid": 32632}}})"},
    {u"RasterStatistics", uR"([{"min": 0, "max": 255, "mean": 90, "standardDeviation": 20}])"},
    {u"RasterHistogram", uR"([{"min": 0, "max": 255, "counts": [3, 9, 4]}])"},
    {u"MultidimensionalInfo",
     uR"({"variables": [{"name": "depth", "dimensions": [{"name": "StdZ", "values": [0, 10]}]}]})"},
};

// Returns a text like " from 0 to 1"; empty without limits.
String RangeOf(const ArgumentRow& row) {
  const String low = NumberToText(row.low), high = NumberToText(row.high);
  const String upTo = row.high == below1 ? u" and below 1" : std::isfinite(row.high) ? u" and up to " + high : u"";
  if (row.low == above0) return u" above 0" + upTo;
  if (std::isfinite(row.low) && std::isfinite(row.high)) return u" from " + low + u" to " + high;
  if (std::isfinite(row.low)) return u" of at least " + low;
  return std::isfinite(row.high) ? u" of at most " + high : String();
}

String ExpectedNumber(const ArgumentRow& row) {
  if (!row.choices.empty()) {
    const auto shown = [](const Choice& choice) { return FormatString(u"%s (%d)", choice.name, choice.value); };
    return u"one of " + Join(row.choices, u", ", shown);
  }
  return (row.kind == ArgumentKind::Double ? u"a number" : u"a whole number") +
         (row.skipsUserChecks ? String() : RangeOf(row));
}

// Returns the most similar name that the argument can have; empty if there is none.
String MostSimilarName(const ArgumentRow& row, const String& written) {
  std::vector<String> names(row.texts.begin(), row.texts.end());
  for (const Choice& choice : row.choices) names.emplace_back(choice.name);
  return MostSimilar(written, names);
}

}  // namespace

HRESULT ReadArgument(const ArgumentRow& row, const VARIANT& written, IRasterFunctionTemplateMapper* mapper,
                     Variant& out) {
  ComPtr<IErrorInfo> earlier;
  GetErrorInfo(&earlier);
  const HRESULT result = Read(row, written, mapper, out);
  if (Failed(result)) return result;
  SetErrorInfo(earlier);                                      // attempts to interpret a text may leave errors behind
  if (out.vt == VT_UNKNOWN && !out.punkVal) out = Variant();  // a list with an element of another type
  return IsEmpty(out) ? S_FALSE : result;
}

bool Allows(const ArgumentRow& row, double number) {
  if (row.kind == ArgumentKind::Long && !IsWhole<std::int32_t>(number)) return false;
  if (row.kind == ArgumentKind::Short && !IsWhole<std::int16_t>(number)) return false;
  if (row.skipsUserChecks) return true;
  if (!row.choices.empty())
    return std::ranges::any_of(row.choices, [&](const Choice& choice) { return choice.value == number; });
  return number >= row.low && number <= row.high;
}

const char16_t* JsonExampleOf(const ArgumentRow& row) {
  if (row.form) return row.form;
  const TextView objectClass = row.objectClass                        ? row.objectClass
                               : row.kind == ArgumentKind::RasterInfo ? u"RasterInfo"
                               : row.kind == ArgumentKind::Statistics ? u"RasterStatistics"
                               : row.kind == ArgumentKind::Filter     ? u"QueryFilter"
                                                                      : u"";
  if (row.kind == ArgumentKind::Transforms)
    return uR"([{"type": "PolynomialTransform", "order": 1, "nativePoints": [0, 0, 9, 0, 0, 9], )"
           uR"("mapPoints": [100, 500, 190, 500, 100, 590]}])";
  for (const auto& known : formsOfClasses)
    if (known.objectClass == objectClass) return known.form;
  return nullptr;
}

// Returns the description of arguments that have the same meaning in all functions.
const char16_t* HelpOf(const ArgumentRow& row) {
  static constexpr struct {
    const char16_t *name, *help;
  } shared[] = {
      {u"Raster", u"The input raster."},
      {u"Rasters", u"The input rasters, in this order."},
      {u"ExtentType", u"The extent of the output if the extents of the rasters differ."},
      {u"CellsizeType",
       u"The cell size of the output if the cell sizes of the rasters differ. Measurements are interpolated to smaller "
       u"cells. Counts per cell, like population, are not divided, so their sum grows; First keeps the cells of the "
       u"first raster."},
      {u"MultidimensionalInfo", u"The variables and dimensions of the output, instead of those of the rasters."},
      {u"SelectionFilter", u"A condition that selects rows of the table. Default: all rows."},
  };
  if (row.help) return row.help;
  for (const auto& known : shared)
    if (known.name == View(row.name)) return known.help;
  return u"";
}

// The class reads an empty object, which records the names of the members.
String MembersOfRasterInfo() {
  const WatchedMembers members(MakeJSONObject());
  ComPtr<IUnknown> read;
  ObjectFromJSON(members.Shown(), u"RasterInfo", read);
  return Join(members.Known(), u", ");
}

bool IsNeeded(const ArgumentRow& row) {
  return row.need == Need::Always || (row.need == Need::IfRaster && TakesRasters(row));
}

String DefaultOf(const ArgumentRow& row) {
  if (row.helpOmitsDefault || IsNeeded(row)) return {};
  if (row.kind == ArgumentKind::Boolean) return row.fallback != 0 ? u"true" : u"false";
  if (row.kind == ArgumentKind::Text && !View(row.text).empty()) return row.text;
  if (!TakesNumber(row) && !HasDefaultNumbers(row)) return {};
  for (const Choice& choice : row.choices)
    if (choice.value == row.fallback) return choice.name;
  // A default that users may not write means "not given". The same applies to the largest number.
  constexpr auto largest = std::numeric_limits<double>::max();
  const bool isNumber = std::abs(row.fallback) != largest && row.fallback != std::numeric_limits<std::int32_t>::max() &&
                        row.fallback != std::numeric_limits<std::int32_t>::min();
  return isNumber && Allows(row, row.fallback) ? NumberToText(row.fallback) : String();
}

String DescribeAcceptedValues(const ArgumentRow& row) {
  const auto withForm = [&](const char16_t* what) {
    const char16_t* form = JsonExampleOf(row);
    return String(what) + (form ? u": '" + String(form) + u"'" : String());
  };
  switch (row.kind) {
    case ArgumentKind::Raster: return row.acceptsNumbers ? u"a raster or a number" : u"a raster";
    case ArgumentKind::Rasters:
      return uR"(a list of rasters: '["a.tif", "b.tif"]', 'tiles/*.tif' or a table of their paths)";
    case ArgumentKind::RasterInfo: return withForm(u"a raster, or the description of one in JSON");
    case ArgumentKind::Long:
    case ArgumentKind::Short:
    case ArgumentKind::Double: return ExpectedNumber(row);
    case ArgumentKind::Boolean: return u"true or false";
    case ArgumentKind::Text: return row.form ? withForm(u"JSON") : ExpectedText(row);
    case ArgumentKind::Object: return withForm(u"an object in JSON") + AlternativeNames(row);
    case ArgumentKind::DoubleArray: return u"numbers" + RangeOf(row) + uR"(: "1 2.5 4")";
    case ArgumentKind::LongArray: return u"whole numbers" + RangeOf(row) + uR"(: "1 2 4")";
    case ArgumentKind::StringArray: return uR"(texts: "a,b" or '["a", "b"]')";
    case ArgumentKind::Geometry: return u"a file of shapes, an extent, or a geometry in JSON";
    case ArgumentKind::Envelope:
      return uR"(an extent: "XMIN YMIN XMAX YMAX [EPSG:CODE]", across 180° like "170 -25 190 -10")";
    case ArgumentKind::Point: return uR"(a point: "X Y [EPSG:CODE]")";
    case ArgumentKind::SpatialReference: return u"a spatial reference: EPSG:CODE, WKT or a PROJ text";
    case ArgumentKind::Table: {
      const bool isAny = row.columns.empty();
      return u"a table" + (isAny ? String() : u" with the columns " + Join(row.columns, u", ")) +
             u": FILE or FILE/TABLE";
    }
    case ArgumentKind::Colormap:
      return u"a file of lines VALUE RED GREEN BLUE, the same in JSON: '[[0, 255, 0, 0], …]'" + AlternativeNames(row);
    case ArgumentKind::Filter: return u"a where clause, like \"Value > 2\", or a filter in JSON";
    case ArgumentKind::Statistics: return withForm(u"a JSON list with an object for each band");
    case ArgumentKind::Transforms: return withForm(u"a JSON list of transforms");
    case ArgumentKind::Function: return u"a template: its file, its name or its JSON";
    case ArgumentKind::File: return u"a file";
    case ArgumentKind::OutputPath: return u"a path";
  }
  return {};
}

String ExplainRefusal(const ArgumentRow& row, const VARIANT& written) {
  constexpr std::size_t longest = 60;
  String text;
  if (written.vt != VT_UNKNOWN || Failed(TextOf(written.punkVal, text))) To(written, text);
  if (LooksLikeJson(Trim(text)) && ParsedJson(Variant(text)).vt == VT_BSTR) return FaultInJSON(text);
  if (text.size() > longest) text = text.substr(0, longest) + u"…";
  // The code may also be at the end of coordinates.
  if (const String code = text.substr(text.rfind(u' ') + 1); code.starts_with(u"EPSG:") && !ReferenceFromText(code))
    return u"There is no " + code + u".";
  const String meant = MostSimilarName(row, text);
  const bool isFunction = row.kind == ArgumentKind::Raster && text.starts_with(u'{');
  return (text.empty() ? u"An empty text" : text) + u" is not allowed. " +
         (meant.empty() ? String() : u"Did you mean " + meant + u"? ") + u"It takes " + DescribeAcceptedValues(row) +
         (isFunction ? uR"(, or a function: '{"rasterFunction": "Slope", "rasterFunctionArguments": {"DEM": "a.tif"}}')"
                     : u"") +
         u".";
}

String WhyRefused(const BasicFunctionArguments& arguments, std::span<const ArgumentRow> functionRows,
                  const char16_t* name, HRESULT code) {
  for (const ArgumentRow& row : functionRows.empty() ? arguments.About().rows : functionRows) {
    if (View(row.name) != View(name)) continue;
    const Variant value = arguments.ValueOf(row);
    if (IsEmpty(value) && code == E_INVALIDARG) return u"It is missing. It takes " + DescribeAcceptedValues(row) + u".";
    double number = 0;
    if (TakesNumber(row) && (value.vt == VT_BSTR || (To(value, number) && !Allows(row, number))))
      return ExplainRefusal(row, value);
  }
  return {};
}

String ResolveDataPath(TextView text) {
  const String path(text);
  DataPlaces* const places = path.empty() ? nullptr : DataPlaces::Current();
  if (!places) return path;
  // The path may be a full or a relative one, so it is passed as both.
  String placed = ReplaceFilePath(path, [&](const String& file) { return places->Find(file, file); });
  if (placed != path || IsFullPath(path)) return placed;
  // Missing files are not searched in the current working directory.
  if (FileExists(FilePathIn(path))) return places->Find(path, path);
  if (FileOf(path).find_first_of(u"*?[") == TextView::npos) return path;
  const String folder(FolderOf(path).empty() ? u"." : FolderOf(path));
  return JoinPath(places->Find(folder, folder), FileOf(path));
}

ComPtr<ISpatialReference> ReferenceFromText(TextView text) {
  if (double code = 0; ParseNumber(text, code) && IsWhole<std::int32_t>(code))
    return SpatialReferenceOfCode(static_cast<std::int32_t>(code));
  return MakeSpatialReference(ToUtf8(text));
}

}  // namespace tovi
