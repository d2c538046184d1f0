// Arguments that are lists with a fixed count of numbers for each band (`ArgumentRow::numbersPerBand`).
#pragma once

#include "platform/toolkit/binding/Binding.h"

namespace tovi {

// If the list has numbers for one band only, repeats them for all bands. An empty list stays empty.
template <class T>
HRESULT SpreadOverBands(const Binding& binding, const ArgumentRow& row, std::int32_t bands, std::vector<T>& numbers) {
  const auto perBand = static_cast<std::size_t>(row.numbersPerBand), forAll = perBand * static_cast<std::size_t>(bands);
  if (numbers.empty() || numbers.size() == forAll) return S_OK;
  if (numbers.size() != perBand)
    return binding.Refuse(row.name, E_INVALIDARG,
                          FormatString(u"It has %d numbers, and the raster has %d bands, which need %d, or %d for all.",
                                       numbers.size(), bands, forAll, perBand));
  while (numbers.size() < forAll) numbers.push_back(numbers[numbers.size() - perBand]);
  return S_OK;
}

// Fails if a list has numbers for bands that the raster does not have, unless they only repeat the previous ones. For
// lists whose last numbers apply to all further bands.
template <class T>
HRESULT RefuseSurplus(const Binding& binding, const char16_t* name, std::int32_t bands, const std::vector<T>& list,
                      std::size_t perBand = 1) {
  for (std::size_t i = perBand * static_cast<std::size_t>(bands); i < list.size(); ++i)
    if (list[i] != list[i - perBand])
      return binding.Refuse(name, E_INVALIDARG,
                            FormatString(u"It is for %d bands, and the raster has %d.", list.size() / perBand, bands));
  return S_OK;
}

}  // namespace tovi
