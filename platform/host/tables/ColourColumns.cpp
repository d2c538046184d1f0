#include "platform/host/tables/ColourColumns.h"

#include "platform/host/tables/FieldNames.h"
#include "platform/host/tables/Numbers.h"

namespace tovi {

ColourColumns::ColourColumns(ITable& table) {
  m_fields = {FindFieldLike(table, u"Red"), FindFieldLike(table, u"Green"), FindFieldLike(table, u"Blue")};
  if (!AreThere()) return;
  double most = 0;
  ForEachRow(table, nullptr, [&](IRow& row) {
    if (std::array<double, 3> parts; ReadNumbers(row, parts)) most = std::max(most, std::ranges::max(parts));
  });
  m_areShares = most > 0 && most <= 1;
}

bool ColourColumns::ReadNumbers(IRow& row, std::array<double, 3>& parts) const {
  for (std::size_t i = 0; i < parts.size(); ++i) {
    Variant value;
    if (Failed(row.get_Value(m_fields[i], &value))) return false;
    const std::optional<double> number = NumberIn(value);
    if (!number) return false;
    parts[i] = *number;
  }
  return true;
}

bool ColourColumns::Read(IRow& row, std::array<std::int32_t, 3>& colour) const {
  std::array<double, 3> parts;
  if (!ReadNumbers(row, parts)) return false;
  for (std::size_t i = 0; i < parts.size(); ++i)
    if (!To(Variant(m_areShares ? std::round(parts[i] * 255) : parts[i]), colour[i])) return false;
  return true;
}

}  // namespace tovi
