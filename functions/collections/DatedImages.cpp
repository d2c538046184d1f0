#include "functions/collections/DatedImages.h"

#include "platform/host/geometry/CommonCells.h"
#include "platform/host/geometry/Shape.h"
#include "platform/host/tables/Dates.h"
#include "platform/host/tables/MemoryTable.h"
#include "platform/pelmora/arguments/Opening.h"
#include "platform/pelmora/kernels/Footprint.h"
#include "platform/runtime/ErrorInfo.h"
#include "platform/runtime/Files.h"

namespace tovi {
namespace {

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

// "T12:05" for 1205, _1205 and T1205 behind a day, also with seconds; empty for anything else.
String ClockAt(TextView behind) {
  const bool isParted = !behind.empty() && TextView(u"_-T").find(behind[0]) != TextView::npos;
  const std::vector<TextView> parts = PartsOf(behind.substr(isParted));
  if (parts.empty() || parts[0].data() != behind.data() + isParted || !IsDigit(parts[0][0])) return {};
  const TextView clock = parts[0];
  if ((clock.size() != 4 && clock.size() != 6) || clock.substr(0, 2) > u"23" || clock[2] > u'5') return {};
  return u"T" + String(clock.substr(0, 2)) + u":" + String(clock.substr(2, 2)) +
         (clock.size() > 4 && clock[4] <= u'5' ? u":" + String(clock.substr(4)) : String());
}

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
  if (const String clock = parts == 3 ? ClockAt(text.substr(at)) : String(); !clock.empty()) return date + clock;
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

// The first day of a quarter, a month or a week, as in 2020Q3, Q3-2020, 2020M03, 2020-W23 and KW23_2020, or a day that
// is counted in its year, as in 2020153, 2020-153 and, with a clock, 2020153120000.
std::optional<double> FindPartOfYear(std::span<const TextView> parts) {
  const auto partAt = [&](std::size_t i) { return i < parts.size() ? parts[i] : TextView(); };
  for (std::size_t i = 0; i < parts.size(); ++i) {
    const TextView part = parts[i], next = partAt(i + 1);
    double number = 0;
    // W23 may also be a place, unless it stands behind a year.
    const bool isWeek = EqualNoCase(part, u"KW") || (EqualNoCase(part, u"W") && i > 0 && parts[i - 1].size() == 4);
    const int months = EqualNoCase(part, u"Q") && next.size() == 1 ? 3 : EqualNoCase(part, u"M") && next.size() == 2;
    if ((isWeek || months > 0) && next.data() == part.data() + part.size() && ParseNumber(next, number) &&
        number >= 1 && number * months <= 12 && number <= 53)
      for (const TextView year : {i > 0 ? parts[i - 1] : TextView(), partAt(i + 2)})
        if (const auto time = year.size() == 4 ? TimeOf(year) : std::nullopt)  // whose first week has its 4th day
          return isWeek ? *time + 3 - std::fmod(*time + 8, 7) + 7 * (number - 1)
                        : AddTime(*time, months * (number - 1), toviTimeMonths);
    const bool isParted = part.size() == 4 && next.size() == 3 && next.data() == part.data() + 5 &&
                          part.data()[4] == u'-' && partAt(i + 2) != u"m";
    const String clock = part.size() == 13 ? ClockAt(part.substr(7)) : String();
    const TextView day = part.size() == 7 || !clock.empty() ? part.substr(4, 3) : isParted ? next : TextView();
    const auto year = day.empty() ? std::nullopt : TimeOf(String(part.substr(0, 4)) + u"-01-01" + clock);
    if (year && ParseNumber(day, number) && number >= 1 && *year + number <= AddTime(*year, 1, toviTimeYears))
      return *year + number - 1;
  }
  return std::nullopt;
}

// The most exact date in a name that tells more than a year, like 2020-01-31 in "ndvi_20200131_12.tif". NaN where
// nobody knows which number is the month.
std::optional<double> DayInName(TextView name) {
  for (const std::size_t parts : {3, 2})
    if (const auto time = FindDate(name, parts)) return time;
  // "05.02.2020", "5feb2020" and "feb-2020"; then "02-2020" and "02_2020", but no "S2-2020" and "tile_2_2020".
  const std::vector<TextView> parts = PartsOf(name);
  if (const auto time = FindPartOfYear(parts)) return time;
  for (const std::size_t count : {3, 2})
    for (std::size_t i = 0; i + count <= parts.size(); ++i) {
      const std::span words = std::span(parts).subspan(i, count);
      const auto start = static_cast<std::size_t>(words.front().data() - name.data());
      const String written(words.front().data(), words.back().data() + words.back().size());
      // In ndvi7_jan-2020 the number belongs to the word before it.
      const TextView behind = TextView(written).substr(words.front().size());
      const bool isOfWord = start > 0 && IsLetter(name[start - 1]) && !IsLetter(behind[0]);
      for (const String& date : {written, isOfWord ? written : Join(words, u" ")})
        if (const auto time = SpacedDate(date) == date ? std::nullopt : TimeOf(SpacedDate(date))) return time;
      if (TimeOf(DateWithYearBehind(written, false))) return NAN;
      const bool isMonth = count == 2 && (written.find(u'_') == String::npos || words.front().size() == 2) &&
                           (start == 0 || !IsLetter(name[start - 1]));
      if (const auto time = isMonth ? TimeOf(SpacedDate(u"1." + Join(words, u"."))) : std::nullopt) return time;
    }
  return std::nullopt;
}

std::optional<double> DateInName(TextView name) {
  const std::optional<double> day = DayInName(name);
  return !day ? FindDate(name, 1) : std::isnan(*day) ? std::nullopt : day;
}

// The name without "-06" or "_06" after 2005, as in surveys of two years; empty for one that names no year and the
// next, or a day, as in 2005-06-15.
String WithoutNextYear(TextView name) {
  if (FindDate(name, 3)) return {};
  const std::vector<TextView> parts = PartsOf(name);
  for (std::size_t i = 0; i + 1 < parts.size(); ++i) {
    const TextView year = parts[i], next = parts[i + 1];
    const bool areYears = year.size() == 4 && next.size() == 2 && next.data() == year.data() + 5 &&
                          TextView(u"-_.").find(next.data()[-1]) != TextView::npos && TimeOf(year) &&
                          (ToLong(year) + 1) % 100 == ToLong(next) && IsDigit(next[0]);
    const auto start = static_cast<std::size_t>(next.data() - name.data());
    if (areYears) return String(name.substr(0, start - 1)).append(name.substr(start + 2));
  }
  return {};
}

// The name with 2020-153 for 2020_153; empty for one without, or with another date.
String WithDayOfYear(TextView name) {
  if (FindDate(name, 3) || FindDate(name, 2)) return {};
  for (const TextView part : PartsOf(name)) {
    const auto end = static_cast<std::size_t>(part.data() - name.data()) + part.size();
    if (part.size() != 4 || !name.substr(end).starts_with(u'_')) continue;
    const String dated = String(name.substr(0, end)) + u"-" + String(name.substr(end + 1));
    if (FindPartOfYear(PartsOf(dated))) return dated;
  }
  return {};
}

// Whether the images are of the dates in these names. Numbers behind a year may also count tiles, but of these no two
// show one place.
bool AreOfDays(std::span<const String> files, const std::vector<String>& names) {
  if (names.size() != files.size() || names.empty()) return false;
  const auto placeOf = [](const String& file) {
    ComPtr<Raster> raster;
    return Succeeded(OpenRaster(Variant(file), raster)) ? raster->view.grid.extent : WKSEnvelope();
  };
  const auto dayOf = [](const String& name) { return *DateInName(name) - *FindDate(name, 1); };
  const WKSEnvelope first = placeOf(files[0]);
  for (std::size_t i = 1; i < files.size(); ++i)
    if (dayOf(names[i]) != dayOf(names[0]) && ShowSamePlace(first, placeOf(files[i]))) return true;
  return false;
}

std::optional<double> DateOf(const Raster& raster, TextView name) {
  Variant stated = raster.Property(c_name_AcquisitionDate);
  if (!IsEmpty(stated) && Succeeded(stated.ChangeType(VT_DATE))) return stated.date;
  const std::optional<double> named = DateInName(name);
  return named ? std::optional(TimeToDate(*named)) : std::nullopt;
}

// The word of each name that the other lacks, like VV and VH, when there is one: such images show different things.
std::vector<String> KindsOf(TextView name, TextView other) {
  std::vector<String> kinds;
  for (const auto& [own, others] : {std::pair(PartsOf(name), PartsOf(other)), {PartsOf(other), PartsOf(name)}})
    for (const TextView part : own)
      if (part.size() > 1 && IsLetter(part[0]) && std::ranges::count(others, part) == 0) kinds.emplace_back(part);
  const bool areTwo =
      kinds.size() == 2 && name.find(kinds[0]) != TextView::npos && other.find(kinds[1]) != TextView::npos;
  return areTwo ? kinds : std::vector<String>();
}

bool IsSeries(const Raster& raster) {
  const ComPtr<MultidimensionalInfo> slices = raster.Slices();
  return slices && std::ranges::any_of(slices->cube.variables, [](const CubeVariable& variable) {
           return variable.SliceCount() > 1 || variable.Find(c_name_StdTime);
         });
}

}  // namespace

HRESULT MakeTableOfImages(std::span<const String> files, ComPtr<BasicTable>& out, String& mixture) {
  ComPtr<ISpatialReference> reference;
  RowMap rows;
  std::vector<String> names, years, days, kinds;
  std::map<double, std::tuple<TextView, WKSEnvelope, int>> firsts;  // of each date, and how many lie on it
  String ofYear, ofDay;                                             // names that tell only a year, and more
  for (const String& file : files) {
    names.emplace_back(BaseNameOf(ContainerOf(file)));
    if (const String year = WithoutNextYear(names.back()); !year.empty()) years.push_back(year);
    if (const String day = WithDayOfYear(names.back()); !day.empty()) days.push_back(day);
  }
  // One alone may be a month.
  const bool areSeveral = std::ranges::adjacent_find(years, std::not_equal_to(), DateInName) != years.end();
  if (areSeveral && years.size() == files.size()) names = years;
  if (AreOfDays(files, days)) names = days;
  for (const String& file : files) {
    ComPtr<Raster> raster;
    ComPtr<IGeometry> own, outline;
    RETURN_IF_FAILED(OpenRaster(Variant(file), raster));
    if (IsSeries(*raster)) return S_FALSE;
    if (rows.empty()) reference = raster->view.grid.reference;
    const std::optional<double> date = DateOf(*raster, names[rows.size()]);
    if (!date)
      return ChainError(E_INVALIDARG, file, {},
                        u"It tells no date, nor does its name, like ndvi_2020-06-01.tif. A table of the images can, in "
                        u"a column that Dimensions "
                        u"names.");
    const WKSEnvelope& extent = raster->view.grid.extent;
    const String& name = names[rows.size()];
    auto& [first, place, images] = firsts.try_emplace(*date, name, extent, 0).first->second;
    const bool isThere = ShowSamePlace(place, extent), isNamed = DateInName(name) == *date,
               tellsYear = isNamed && !DayInName(name);
    if (isNamed) (tellsYear ? ofYear : ofDay) = name;
    if (kinds.empty() && isThere) kinds = KindsOf(first, name);
    if (isThere && ++images > 2 && tellsYear)
      mixture = FormatString(u"The names tell only the year %s of %d images. A table of them can tell their dates.",
                             DateToText(*date).substr(0, 4), images);
    RETURN_IF_FAILED(ComputeFootprint(*raster, 0, &own, nullptr));
    RETURN_IF_FAILED(ProjectShape(own, reference, outline));
    rows.emplace(std::ssize(rows) + 1,
                 std::make_shared<const RowValues>(
                     RowValues{Variant(), Variant(outline), Variant(FullPath(file)), Variant::Date(*date)}));
  }
  if (!ofYear.empty() && !ofDay.empty())
    mixture = FormatString(u"%s tells only its year, and %s more. A table of the images can tell their dates.", ofYear,
                           ofDay);
  else if (!kinds.empty() && mixture.empty())
    mixture = FormatString(
        u"%s and %s of one date lie on each other. RasterCollection='%s' takes only %s.", kinds[0], kinds[1],
        JoinPath(FolderOf(files[0]), u"*" + kinds[0] + u"*." + String(ExtensionOf(files[0]))), kinds[0]);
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
