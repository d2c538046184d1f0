// Test files with swaths: variables whose cells have their own longitudes and latitudes.
#pragma once

#include <functional>

#include "platform/host/pixels/PixelBlock.h"
#include "platform/runtime/Files.h"
#include "tests/Folders.h"

namespace tovi::test {

// Describes a test file by formulas that get a zero-based column and row. WriteSwath evaluates
// them while it writes, so a formula may be replaced until then.
struct SwathFile {
  using Formula = std::function<double(int column, int row)>;
  int columns, rows;
  Formula longitude, latitude, value;
  // When this is set, WriteSwath calls longitude for row 0 only and latitude for column 0 only, so
  // neither may depend on its other index.
  bool hasAxisCoordinates = false;  // 1D arrays: longitudes of columns and latitudes of rows
  int times = 0;                    // 0: no time dimension; each time adds 100 to the values
  std::string attributes = {};      // of the variable, as XML elements
};

inline std::string NumbersIn(int columns, int rows, const SwathFile::Formula& formula) {
  std::string text;
  // Columns vary fastest, which fits arrays whose dimensions are y, then x. For 2 columns and 2
  // rows the order is (0, 0), (1, 0), (0, 1), (1, 1).
  for (int r = 0; r < rows; ++r)
    for (int c = 0; c < columns; ++c) text += ToUtf8(NumberToText(formula(c, r))) + " ";
  return text;
}

// Writes a virtual raster, like users write it by hand.
inline String WriteSwath(const String& path, const SwathFile& file) {
  const auto dimension = [](const char* axis) { return std::string("<DimensionRef ref=\"") + axis + "\"/>"; };
  const auto array = [&](const char* own, const std::string& along, const std::string& more,
                         const std::string& numbers) {
    return std::string("<Array name=\"") + own + "\"><DataType>Float64</DataType>" + along + more + "<InlineValues>" +
           numbers + "</InlineValues></Array>";
  };
  const std::string map = dimension("y") + dimension("x");
  std::string text = "<VRTDataset><Group name=\"/\"><Dimension name=\"x\" size=\"" + std::to_string(file.columns) +
                     "\"/><Dimension name=\"y\" size=\"" + std::to_string(file.rows) + "\"/>";
  std::string numbers = NumbersIn(file.columns, file.rows, file.value);
  if (file.times > 0) {
    text += "<Dimension name=\"time\" size=\"" + std::to_string(file.times) + "\" indexingVariable=\"time\"/>";
    std::string days;
    for (int i = 0; i < file.times; ++i) days += std::to_string(i) + " ";
    text += array("time", dimension("time"), "<Unit>days since 2020-01-01</Unit>", days);
    // Time 0 has the plain values from above, so the loop starts at 1. With 3 times, a value of 5
    // becomes 105 and 205 in the two maps that follow.
    for (int i = 1; i < file.times; ++i)
      numbers += NumbersIn(file.columns, file.rows, [&](int c, int r) { return file.value(c, r) + 100 * i; });
  }
  text += array("lon", file.hasAxisCoordinates ? dimension("x") : map, "<Unit>degrees_east</Unit>",
                NumbersIn(file.columns, file.hasAxisCoordinates ? 1 : file.rows, file.longitude));
  text += array("lat", file.hasAxisCoordinates ? dimension("y") : map, "<Unit>degrees_north</Unit>",
                file.hasAxisCoordinates ? NumbersIn(1, file.rows, file.latitude)
                                        : NumbersIn(file.columns, file.rows, file.latitude));
  // Time comes first because the numbers hold one whole map after the other. Another order of
  // dimensions would mix up cells and times.
  text += array("v", (file.times > 0 ? dimension("time") : "") + map, file.attributes, numbers);
  // A failed write is reported without ending the test, and the path is returned in either case.
  EXPECT_EQ(WriteFile(path, text + "</Group></VRTDataset>"), S_OK);
  return path;
}

}  // namespace tovi::test
