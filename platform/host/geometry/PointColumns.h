// Columns with the coordinates of points, in tables without shapes.
#pragma once

#include <optional>
#include <span>

#include "platform/runtime/Text.h"

namespace tovi {

struct PointColumns {
  int x = -1, y = -1, z = -1;  // -1 if there is none
  bool areDegrees = false;
};
// Finds a pair of names, like X and Y or Lon and Lat, ignoring upper case, blanks, "_" and "-". If the columns have no
// names, the first three are used.
std::optional<PointColumns> FindPointColumns(std::span<const String> names);

// The message for a table without such columns. It lists all pairs.
String NoPointColumns();

}  // namespace tovi
