#include "functions/geometry/ResampleFunctionArguments.h"

namespace tovi {

std::optional<PointPair> CellSizeOf(const Variant& value) {
  if (const auto json = ObjectOf<IJSONObject>(value)) {
    PointPair size;
    return TryGet(json.Get(), u"x", size.x) && TryGet(json.Get(), u"y", size.y) ? std::optional(size) : std::nullopt;
  }
  const std::vector<double> numbers = NumbersOf(value);
  if (numbers.size() != 1 && numbers.size() != 2) return std::nullopt;
  return PointPair{numbers.front(), numbers.back()};
}

HRESULT ResampleFunctionArguments::GetCellSize(const ArgumentRow& row, IPnt** out) const {
  return Guard([&] {
    const Variant value = ValueOf(row);
    if (const auto stored = ObjectOf<IPnt>(value)) return CopyToOut(stored, out);
    const std::optional<PointPair> size = CellSizeOf(value);
    return size ? CopyToOut(Make<Pnt>(size->x, size->y), out) : SetOut(nullptr, out, S_FALSE);
  });
}

}  // namespace tovi
