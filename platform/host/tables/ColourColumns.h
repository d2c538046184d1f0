// The columns with colours in the attribute table of a raster with classes.
#pragma once

#include <array>

#include "platform/host/tables/Table.h"

namespace tovi {

class ColourColumns {
 public:
  explicit ColourColumns(ITable& table);

  bool AreComplete() const { return m_fields[0] >= 0 && m_fields[1] >= 0 && m_fields[2] >= 0; }
  // Returns false for a row without a colour. Does not limit components to 255.
  bool Read(IRow& row, std::array<std::int32_t, 3>& colour) const;

 private:
  std::array<std::int32_t, 3> m_fields{-1, -1, -1};
};

}  // namespace tovi
