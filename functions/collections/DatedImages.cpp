/*
 * Turns a list of image files into an in-memory table with one row per image: outline, path and
 * date. Each file is opened in turn; its date is taken from its properties or else searched in its
 * name by patterns that run from exact to coarse. The first file that is a series itself or cannot
 * be used ends the work, and the table is only handed out once every file has passed. The first
 * image decides the spatial reference of all outlines.
 */
#include "functions/collections/DatedImages.h"

#include <regex>

#include "platform/host/geometry/Shape.h"
#include "platform/host/multidimensional/StdTime.h"
#include "platform/host/tables/MemoryTable.h"
#include "platform/runtime/ErrorInfo.h"
#include "platform/runtime/Files.h"
#include "platform/toolkit/arguments/Opening.h"
#include "platform/toolkit/kernels/Footprint.h"

namespace tovi {
namespace {

// A pattern, and its groups that contain year, month, day, hour, minute and second; 0 if there is no such group.
struct DateFormat {
  std::regex pattern;
  // In the order of the date's parts, not of the pattern: {2, 1} for 06_2018 says that the year is
  // the second group and the month the first.
  std::array<std::size_t, 6> groups;
};

// Finds the most exact date in a name, and the first of several.
std::optional<double> DateInName(const std::string& name) {
  // Each of these pieces brings capture groups of its own, so a change here shifts the numbers in
  // `formats`. In the second format, group 2 is the separator, which must recur between month and
  // day; hence the month is group 3.
  const std::string year = R"(((?:19|20)\d\d))", month = R"((0[1-9]|1[0-2]))", day = R"((0[1-9]|[12]\d|3[01]))";
  const std::string clock = R"((?:[-T]?([01]\d|2[0-3])([0-5]\d)([0-5]\d)?)?)", start = R"((?:^|\D))", end = R"((?!\d))";
  // A2021156; 2021-06-05 and 20210605T0050; 2021-06, but not 2021_10m with a cell size; 06_2018; 2021
  static const DateFormat formats[] = {
      {std::regex("[A-Za-z]" + year + R"(([0-3]\d\d)(?:\d{6})?)" + end), {1}},
      {std::regex(start + year + "([-_.]?)" + month + R"(\2)" + day + clock + end), {1, 3, 4, 5, 6, 7}},
      {std::regex(start + year + "[-_.]?" + month + "(?![0-9a-z])"), {1, 2}},
      {std::regex(R"((?:^|[A-Za-z]\d*[-_.]))" + month + "[-_.]" + year + end), {2, 1}},
      {std::regex(start + year + end), {1}},
  };
  // The order of the formats counts before the position in the name: 2019_mosaic_20210605 gives 5
  // June 2021, although 2019 comes first.
  for (const DateFormat& format : formats) {
    std::smatch found;
    if (!std::regex_search(name, found, format.pattern)) continue;
    const auto field = [&](std::size_t i, const char* missing) {
      const std::size_t group = format.groups[i];
      return group > 0 && found[group].matched ? found.str(group) : missing;
    };
    // Missing parts get their lowest value, so 2021-06 becomes 2021-06-01T00:00:00, and
    // 20210605T0050 becomes 2021-06-05T00:50:00.
    const std::string text = field(0, "") + "-" + field(1, "01") + "-" + field(2, "01") + "T" + field(3, "00") + ":" +
                             field(4, "00") + ":" + field(5, "00");
    const bool hasDayOfYear = &format == std::begin(formats);
    double time = 0;
    // The search continues with coarser formats, so 2021-02-30 still gives February 2021.
    if (Failed(StringToTime(FromUtf8(text), time))) continue;  // like 30 February
    // A2021156 is first read as 1 January 2021, and 155 days later is 5 June.
    if (hasDayOfYear) time += std::stoi(found.str(2)) - 1;     // 1 is the first of January
    return TimeToDate(time);
  }
  return std::nullopt;
}

std::optional<double> DateOf(const Raster& raster, TextView name) {
  Variant stated = raster.Property(c_name_AcquisitionDate);
  // A stated date wins over the name; one that cannot be converted is ignored.
  if (!IsEmpty(stated) && Succeeded(stated.ChangeType(VT_DATE))) return stated.date;
  return DateInName(ToUtf8(name));
}

// Whether the raster has several slices or a time itself, so that it is no image of a series.
bool IsSeries(const Raster& raster) {
  const ComPtr<MultidimensionalInfo> slices = raster.Slices();
  // A file with slices still counts as an image if each variable has at most one slice and no
  // time.
  return slices && std::ranges::any_of(slices->cube.variables, [](const CubeVariable& variable) {
           return variable.SliceCount() > 1 || variable.Find(c_name_StdTime);
         });
}

}  // namespace

HRESULT MakeTableOfImages(std::span<const String> files, const String& variable, ComPtr<BasicTable>& out) {
  ComPtr<ISpatialReference> reference;
  RowMap rows;
  for (const String& file : files) {
    ComPtr<Raster> raster;
    ComPtr<IGeometry> footprint, outline;
    RETURN_IF_FAILED(OpenRaster(Variant(file), raster));
    if (IsSeries(*raster)) return S_FALSE;
    const ComPtr<MultidimensionalInfo> slices = raster->Slices();
    // Without a valid choice it would be open which variable the image stands for. A file with one
    // variable needs no name.
    if (slices && slices->cube.variables.size() > 1 && !slices->cube.Find(variable))
      return ChainError(E_INVALIDARG, file, {},
                        FormatString(u"It has several variables. Add the name of one to the pattern, like '*.nc\\%s'.",
                                     slices->cube.variables.front().name));
    // Rows are only empty for the first file, since each file that passes adds one.
    if (rows.empty()) reference = raster->view.grid.reference;
    const std::optional<double> date = DateOf(*raster, BaseNameOf(ContainerOf(file)));
    if (!date)
      return ChainError(E_INVALIDARG, file, {},
                        u"It has no date, and its name has none like 2021-06-05, 20210605, A2021156, 2021-06 or 2021. "
                        u"A table of the images can state their dates, in a column that Dimensions names.");
    constexpr std::int32_t onlyCorners = 0;
    RETURN_IF_FAILED(ComputeFootprint(*raster, onlyCorners, &footprint, /*center=*/nullptr));
    // Images may differ in their reference, but the Shape column has one for all rows.
    RETURN_IF_FAILED(ProjectShape(footprint, reference, outline));
    // Identifiers count from 1 in the order of the files. The values follow the order of the
    // fields below; the first is empty because the key of the map holds the OID.
    rows.emplace(std::ssize(rows) + 1,  // the OID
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
