#include "functions/collections/DatedImages.h"

#include "platform/host/geometry/Shape.h"
#include "platform/host/multidimensional/StdTime.h"
#include "platform/host/tables/MemoryTable.h"
#include "platform/pelmora/arguments/Opening.h"
#include "platform/pelmora/kernels/Footprint.h"
#include "platform/runtime/ErrorInfo.h"
#include "platform/runtime/Files.h"
#include "platform/vorlish/Names.h"

namespace tovi {
namespace {

bool IsDigit(char16_t c) { return c >= u'0' && c <= u'9'; }

// "2020-01" for 202001, 2020-01 and 2020_01, where so many parts begin there and no other digit follows them.
String DateAt(TextView text, std::size_t parts) {
  String date;
  std::size_t at = 0;
  for (std::size_t part = 0; part < parts; ++part) {
    if (part > 0) {
      if (at < text.size() && (text[at] == u'-' || text[at] == u'_' || text[at] == u'.')) ++at;
      date += u'-';
    }
    for (std::size_t digit = 0; digit < (part == 0 ? 4 : 2); ++digit, ++at) {
      if (at == text.size() || !IsDigit(text[at])) return {};
      date += text[at];
    }
  }
  return at < text.size() && IsDigit(text[at]) ? String() : date;
}

std::optional<double> DateOf(const Raster& raster, TextView file) {
  Variant stated = raster.Property(c_name_AcquisitionDate);
  if (!IsEmpty(stated) && Succeeded(stated.ChangeType(VT_DATE))) return stated.date;
  const std::optional<double> named = DateInName(BaseNameOf(ContainerOf(file)));
  return named ? std::optional(TimeToDate(*named)) : std::nullopt;
}

}  // namespace

std::optional<double> DateInName(TextView name) {
  constexpr TextView firstYear = u"1800", lastYear = u"2199";
  for (const std::size_t parts : {3, 2, 1})
    for (std::size_t i = 0; i < name.size(); ++i) {
      if (i > 0 && IsDigit(name[i - 1])) continue;
      const String date = DateAt(name.substr(i), parts);
      if (double time = 0; date >= firstYear && date.substr(0, 4) <= lastYear && Succeeded(StringToTime(date, time)))
        return time;
    }
  return std::nullopt;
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
