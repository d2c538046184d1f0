/*
 * Finds the red, green and blue columns of a table by their use, and reads a row's colour from
 * them.
 */
#include "platform/host/tables/ColourColumns.h"

#include "platform/host/tables/FieldNames.h"
#include "platform/host/tables/Numbers.h"

namespace tovi {

ColourColumns::ColourColumns(ITable& table) {
  m_fields = {FindFieldUsedAs(table, u"Red"), FindFieldUsedAs(table, u"Green"), FindFieldUsedAs(table, u"Blue")};
}

bool ColourColumns::Read(IRow& row, std::array<std::int32_t, 3>& colour) const {
  for (std::size_t i = 0; i < colour.size(); ++i) {
    Variant value;
    if (Failed(row.get_Value(m_fields[i], &value))) return false;
    const std::optional<double> number = NumberIn(value);
    // Components before the failing one have already been written to `colour`.
    if (!number || !To(Variant(*number), colour[i])) return false;
  }
  return true;
}

}  // namespace tovi
