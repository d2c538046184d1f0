// The classes of a thematic raster, as attribute tables list them.
#pragma once

#include <array>

#include "platform/host/rasters/Colormap.h"
#include "platform/host/tables/Table.h"

namespace tovi {

struct ClassRecord {
  std::int32_t value = 0;
  String name, fromName, toName;         // the last two are the name again unless the class is a transition
  std::array<std::int16_t, 3> colour{};  // red, green, blue
  std::int16_t alpha = 255;
};

// Finds the class of a pixel. Tables may hold any value, so only the smaller ones, which are nearly all, have a place
// in a list.
class ClassLookup {
 public:
  void Add(std::int32_t pixel, std::int32_t place);  // the first place of a pixel value counts

  // The class's place, or -1. A pixel counts without its fraction.
  std::int32_t operator()(double pixel) const {
    if (!(pixel > -1 && pixel < 2147483648.0)) return -1;
    const auto whole = static_cast<std::int32_t>(pixel);
    if (static_cast<std::size_t>(whole) < m_small.size()) return m_small[static_cast<std::size_t>(whole)];
    if (m_large.empty()) return -1;
    const auto found = m_large.find(whole);
    return found == m_large.end() ? -1 : found->second;
  }

 private:
  static constexpr std::int32_t longestList = 1 << 20;
  std::vector<std::int32_t> m_small;
  std::unordered_map<std::int32_t, std::int32_t> m_large;
};

struct ClassTable {
  std::vector<ClassRecord> classes;  // by ascending value
  ClassLookup placeOfPixel;          // among the classes
  std::int32_t largestValue = -1;    // in the table, also of classes that were not selected
  bool leavesOut = false;            // the selection lacks a class of the table
};

// Reads the selected classes, or all when none are listed. Rows that count no pixel make no class. E_CLASS_VALUE when a
// listed class should have a row and has none. The colours in which the raster shows its numbers may be null.
HRESULT ReadClassTable(ITable& table, const ColourTable* shown, std::span<const std::int32_t> selected,
                       const String& nameField, ClassTable& out);

// A table like those that ReadClassTable reads, in which pixels have the places of the classes as their values.
ComPtr<ITable> MakeClassTable(std::span<const ClassRecord> classes);

}  // namespace tovi
