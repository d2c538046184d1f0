#include "platform/toolkit/arguments/BandLists.h"

#include "platform/host/pixels/Store.h"

namespace tovi {

ComPtr<ILongArray> IndicesOfBandNumbers(const std::vector<double>& numbers) {
  std::vector<std::int32_t> indices;
  for (const double number : numbers)
    indices.push_back(StoreValue<std::int32_t>(std::trunc(number) - 1, Store::TruncateClamp));
  return MakeLongArray(indices);
}

ComPtr<ILongArray> BandIndicesOf(const VARIANT& value) {
  if (auto array = ObjectOf<ILongArray>(value)) return array;
  const std::vector<double> numbers = NumbersOf(value);
  if (numbers.empty()) return nullptr;
  return value.vt == VT_BSTR ? IndicesOfBandNumbers(numbers) : MakeLongArray(WholeNumbersOf(value));
}

}  // namespace tovi
