// Lists that have numbers for each band of a raster, as the row of their argument says.
#pragma once

#include "platform/pelmora/binding/Binding.h"

namespace tovi {

// Repeats the numbers for one band until all have theirs. None stay none.
template <class T>
HRESULT SpreadOverBands(const Binding& binding, const ArgumentRow& row, std::int32_t bands, std::vector<T>& numbers) {
  const auto forEach = static_cast<std::size_t>(row.forEachBand), forAll = forEach * static_cast<std::size_t>(bands);
  if (numbers.empty() || numbers.size() == forAll) return S_OK;
  if (numbers.size() != forEach)
    return binding.Refuse(row.name, E_INVALIDARG,
                          FormatString(u"It has %d numbers, and the raster has %d bands, which need %d, or %d for all.",
                                       numbers.size(), bands, forAll, forEach));
  while (numbers.size() < forAll) numbers.push_back(numbers[numbers.size() - forEach]);
  return S_OK;
}

// For lists whose last numbers serve all further bands: refuses those of bands that the raster does not have, unless
// they say nothing else.
template <class T>
HRESULT RefuseSurplus(const Binding& binding, const char16_t* name, std::int32_t bands, const std::vector<T>& list,
                      std::size_t forEach = 1) {
  for (std::size_t i = forEach * static_cast<std::size_t>(bands); i < list.size(); ++i)
    if (list[i] != list[i - forEach])
      return binding.Refuse(name, E_INVALIDARG,
                            FormatString(u"It is for %d bands, and the raster has %d.", list.size() / forEach, bands));
  return S_OK;
}

}  // namespace tovi
