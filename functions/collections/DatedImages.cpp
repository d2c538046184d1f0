#include "functions/collections/DatedImages.h"

#include "platform/host/geometry/Shape.h"
#include "platform/host/multidimensional/StdTime.h"
#include "platform/host/tables/Dates.h"
#include "platform/host/tables/MemoryTable.h"
#include "platform/pelmora/arguments/Opening.h"
#include "platform/pelmora/kernels/Footprint.h"
#include "platform/runtime/ErrorInfo.h"
#include "platform/runtime/Files.h"
#include "platform/runtime/NamedTime.h"

namespace tovi {
namespace {

// Returns the date that begins with this year, like "2021-06-05" for 2021-06-05, 2021_06_05 or 2021.06.05. In 2021_10m,
// the year is followed by a cell size, and not by a month.
String DateWithSigns(TextView name) {
  String date(name.substr(0, 4));
  for (std::size_t at = 4; date.size() < 10 && at + 3 <= name.size(); at += 3) {
    const char16_t next = at + 3 < name.size() ? name[at + 3] : u' ';
    const bool isPart = TextView(u"-_.").find(name[at]) != TextView::npos && IsDigit(name[at + 1]) &&
                        IsDigit(name[at + 2]) && !IsDigit(next) && !(next >= u'a' && next <= u'z');
    if (!isPart) break;
    date += u'-' + String(name.substr(at + 1, 2));
  }
  return date;
}

// Returns the first of the most exact dates in a name: days like 2021-06-05, 20210605 or A2021156 (day of the year),
// then months like 2021-06 or 202106, then years.
std::optional<double> DateInName(TextView name) {
  std::optional<double> found;
  NamedTime::Span span = NamedTime::Year;
  for (std::size_t at = 0, size = 0; at < name.size(); at += std::max<std::size_t>(size, 1)) {
    const TextView rest = name.substr(at);
    size = std::min(rest.find_first_not_of(u"0123456789"), rest.size());
    const TextView digits = rest.substr(0, size);
    const bool isBehindLetter = at > 0 && LowerCase(name[at - 1]) != UpperCase(name[at - 1]);
    const bool isDayOfYear = isBehindLetter && (size == 7 || size == 13);  // 13 with a time
    const String date = isDayOfYear ? String(digits.substr(0, 4)) + u"-01-01"
                        : size == 4 ? DateWithSigns(rest)
                                    : SpacedDate(digits);
    NamedTime named;
    double time = 0;
    const bool isDate = ReadNamedTime(date, named) && named.year >= 1900 && named.year < 2100;
    if (!isDate || (found && named.span >= span) || Failed(StringToTime(date, time))) continue;
    found = time + (isDayOfYear ? ToLong(digits.substr(4, 3)) - 1 : 0);
    span = named.span;
  }
  return found;
}

std::optional<double> DateOf(const Raster& raster, TextView name) {
  Variant stated = raster.Property(c_name_AcquisitionDate);
  if (!IsEmpty(stated) && Succeeded(stated.ChangeType(VT_DATE))) return stated.date;
  const std::optional<double> named = DateInName(name);
  return named ? std::optional(TimeToDate(*named)) : std::nullopt;
}

bool IsSeries(const Raster& raster) {
  const ComPtr<MultidimensionalInfo> slices = raster.Slices();
  return slices && std::ranges::any_of(slices->cube.variables, [](const CubeVariable& variable) {
           return variable.SliceCount() > 1 || variable.Find(c_name_StdTime);
         });
}

}  // namespace

HRESULT MakeTableOfImages(std::span<const String> files, ComPtr<BasicTable>& out) {
  ComPtr<ISpatialReference> reference;
  RowMap rows;
  for (const String& file : files) {
    ComPtr<Raster> raster;
    ComPtr<IGeometry> own, outline;
    RETURN_IF_FAILED(OpenRaster(Variant(file), raster));
    if (IsSeries(*raster)) return S_FALSE;
    if (rows.empty()) reference = raster->view.grid.reference;
    const std::optional<double> date = DateOf(*raster, BaseNameOf(ContainerOf(file)));
    if (!date)
      return ChainError(E_INVALIDARG, file, {},
                        u"The file has no date in its metadata or name, like ndvi_2021-06-05.tif, 20210605, A2021156, "
                        u"2021-06 or 2021. Or give a table of the images, and set Dimensions to its date column.");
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
