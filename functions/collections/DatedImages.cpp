#include "functions/collections/DatedImages.h"

#include <algorithm>
#include <span>

#include "platform/host/geometry/Shape.h"
#include "platform/host/multidimensional/StdTime.h"
#include "platform/host/tables/Dates.h"
#include "platform/host/tables/MemoryTable.h"
#include "platform/pelmora/arguments/Opening.h"
#include "platform/pelmora/kernels/Footprint.h"
#include "platform/runtime/ErrorInfo.h"
#include "platform/runtime/Files.h"
#include "platform/vorlish/Names.h"

namespace tovi {
namespace {

bool IsDigit(char16_t c) { return c >= u'0' && c <= u'9'; }

// "2020-01" for 202001, 2020-01, 2020_01 and 2020_1, where so many parts begin there and no other digit follows them.
// In 2020_10m no month does, but a cell size.
String DateAt(TextView text, std::size_t parts) {
  String date;
  std::size_t at = 0;
  bool isParted = false;
  for (std::size_t part = 0; part < parts; ++part) {
    isParted = part > 0 && at < text.size() && (text[at] == u'-' || text[at] == u'_' || text[at] == u'.');
    at += isParted;
    if (part > 0) date += u'-';
    const std::size_t most = part == 0 ? 4 : 2, start = at;
    while (at < text.size() && at < start + most && IsDigit(text[at])) date += text[at++];
    if (at == start || (!isParted && at < start + most)) return {};
  }
  const char16_t next = at < text.size() ? text[at] : u' ';
  return IsDigit(next) || (isParted && next == u'm') ? String() : date;
}

// None for what is no date of these centuries.
std::optional<double> TimeOf(TextView date) {
  constexpr TextView firstYear = u"1800", lastYear = u"2199";
  double time = 0;
  const bool isDate = date >= firstYear && date.substr(0, 4) <= lastYear && Succeeded(StringToTime(date, time));
  return isDate ? std::optional(time) : std::nullopt;
}

std::optional<double> FindDate(TextView name, std::size_t parts) {
  for (std::size_t i = 0; i < name.size(); ++i)
    if (const auto time = i > 0 && IsDigit(name[i - 1]) ? std::nullopt : TimeOf(DateAt(name.substr(i), parts)))
      return time;
  return std::nullopt;
}

bool IsLetter(char16_t c) { return LowerCase(c) != UpperCase(c); }

// The numbers and the words in a name, like "05", "feb" and "2020".
std::vector<TextView> PartsOf(TextView name) {
  std::vector<TextView> parts;
  for (std::size_t at = 0; at < name.size();) {
    const auto isPart = IsDigit(name[at]) ? IsDigit : IsLetter;
    const auto end = std::find_if_not(name.begin() + static_cast<std::ptrdiff_t>(at), name.end(), isPart);
    const std::size_t size = static_cast<std::size_t>(end - name.begin()) - at;
    if (size > 0) parts.push_back(name.substr(at, size));
    at += std::max<std::size_t>(size, 1);
  }
  return parts;
}

std::optional<double> DateOf(const Raster& raster, TextView file) {
  Variant stated = raster.Property(c_name_AcquisitionDate);
  if (!IsEmpty(stated) && Succeeded(stated.ChangeType(VT_DATE))) return stated.date;
  const std::optional<double> named = DateInName(BaseNameOf(ContainerOf(file)));
  return named ? std::optional(TimeToDate(*named)) : std::nullopt;
}

}  // namespace

std::optional<double> DateInName(TextView name) {
  for (const std::size_t parts : {3, 2})
    if (const auto time = FindDate(name, parts)) return time;
  // "05.02.2020", "5feb2020" and "feb-2020"; then "02-2020" and "02_2020", but no "S2-2020" and "tile_2_2020".
  const std::vector<TextView> parts = PartsOf(name);
  for (const std::size_t count : {3, 2})
    for (std::size_t i = 0; i + count <= parts.size(); ++i) {
      const std::span words = std::span(parts).subspan(i, count);
      const auto start = static_cast<std::size_t>(words.front().data() - name.data());
      const String written(words.front().data(), words.back().data() + words.back().size());
      for (const String& date : {written, Join(words, u" ")})
        if (const auto time = SpacedDate(date) == date ? std::nullopt : TimeOf(SpacedDate(date))) return time;
      if (TimeOf(DateWithYearBehind(written, false))) return std::nullopt;  // nobody knows which one is the month
      const bool isMonth = count == 2 && (written.find(u'_') == String::npos || words.front().size() == 2) &&
                           (start == 0 || !IsLetter(name[start - 1]));
      if (const auto time = isMonth ? TimeOf(SpacedDate(u"1." + Join(words, u"."))) : std::nullopt) return time;
    }
  return FindDate(name, 1);
}

HRESULT MakeTableOfImages(std::span<const String> files, ComPtr<BasicTable>& out) {
  ComPtr<ISpatialReference> reference;
  RowMap rows;
  for (const String& file : files) {
    ComPtr<Raster> raster;
    ComPtr<IGeometry> own, outline;
    RETURN_IF_FAILED(OpenRaster(Variant(file), raster));
    if (rows.empty()) reference = raster->view.grid.reference;
    const std::optional<double> date = DateOf(*raster, file);
    if (!date)
      return ChainError(E_INVALIDARG, file, {},
                        u"It tells no date, nor does its name. A table of the images can, in a column that Dimensions "
                        u"names.");
    RETURN_IF_FAILED(ComputeFootprint(*raster, 0, &own, nullptr));
    RETURN_IF_FAILED(ProjectShape(own, reference, outline));
    rows.emplace(std::ssize(rows) + 1,
                 std::make_shared<const RowValues>(
                     RowValues{Variant(), Variant(outline), Variant(FullPath(file)), Variant::Date(*date)}));
  }
  out = MakeMemoryTable(
      MakeFields(
          {{.name = u"OBJECTID", .type = toviFieldOID},
           {.name = u"Shape", .type = toviFieldGeometry, .geometryType = toviGeometryPolygon, .reference = reference},
           {.name = u"location", .type = toviFieldText},
           {.name = c_name_StdTime, .type = toviFieldDate}}),
      u"images", std::move(rows));
  return S_OK;
}

}  // namespace tovi
