// Columns of coordinates in tables of texts.
#pragma once

#include <optional>
#include <span>
#include <string>

class OGRFeatureDefn;

namespace tovi {

// The places of two columns.
struct PointColumns {
  int x = -1, y = -1;
  bool areDegrees = false;                 // whatever the text says of their reference
  int eastOrWest = -1, northOrSouth = -1;  // columns of letters beside degrees without a sign; -1 for none
};
// Those that are called like coordinates, among all columns of a table.
std::optional<PointColumns> FindPointColumns(std::span<const std::string> names);
std::optional<PointColumns> FindPointColumns(const OGRFeatureDefn& table);

}  // namespace tovi
