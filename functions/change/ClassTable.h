// The classes of a thematic raster, as listed in its attribute table.
#pragma once

#include <array>

#include "platform/host/rasters/Colormap.h"
#include "platform/host/tables/Table.h"

namespace tovi {

struct ClassRecord {
  std::int32_t value = 0;
  String name, fromName, toName;         // `fromName` and `toName` equal the name unless the class is a transition
  std::array<std::int16_t, 3> colour{};  // red, green, blue
  std::int16_t alpha = 255;
};

// Finds the class of a pixel value. Small values are looked up in an array, and large ones in a map.
class ClassLookup {
 public:
  void Add(std::int32_t pixel, std::int32_t classIndex);  // for duplicate pixel values, the first call counts

  // Returns the index of the class, or -1. Fractions of pixel values are truncated.
  std::int32_t operator()(double pixel) const {
    if (!(pixel > -1 && pixel < 2147483648.0)) return -1;
    const auto whole = static_cast<std::int32_t>(pixel);
    if (static_cast<std::size_t>(whole) < m_classesOfSmallValues.size())
      return m_classesOfSmallValues[static_cast<std::size_t>(whole)];
    if (m_classesOfLargeValues.empty()) return -1;
    const auto found = m_classesOfLargeValues.find(whole);
    return found == m_classesOfLargeValues.end() ? -1 : found->second;
  }

 private:
  static constexpr std::int32_t longestList = 1 << 20;
  std::vector<std::int32_t> m_classesOfSmallValues;
  std::unordered_map<std::int32_t, std::int32_t> m_classesOfLargeValues;
};

struct ClassTable {
  std::vector<ClassRecord> classes;  // sorted by value
  ClassLookup indexOfPixel;          // index in `classes`
  std::int32_t largestValue = -1;    // of the whole table, including classes that are not selected
  bool hasUnselectedClasses = false;
};

// Reads the selected classes, or all if `selected` is empty. Rows with a pixel count of 0 are skipped. E_CLASS_VALUE if
// a selected class has no row, unless its value is negative or above `largestValue`: then it is ignored. `displayed`,
// the colours in which the raster is displayed, may be null.
HRESULT ReadClassTable(ITable& table, const ColourTable* displayed, std::span<const std::int32_t> selected,
                       const String& nameField, ClassTable& out);

// Creates a table that ReadClassTable can read. The pixel value of each class is its index.
ComPtr<ITable> MakeClassTable(std::span<const ClassRecord> classes);

}  // namespace tovi
