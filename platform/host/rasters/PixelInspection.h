// Finds out from the pixels whether numbers are codes, if neither a file nor a function states it.
#pragma once

#include "platform/parallel/Lazy.h"

namespace tovi {

class BasicRasterDataset;

class PixelInspection {
 public:
  PixelInspection(BasicRasterDataset& dataset, std::size_t variable);
  // For the reads of another inspection, which would otherwise wait for that inspection's result. Treats all numbers of
  // the dataset as codes, and knows nothing about its inputs, which are inspected one by one.
  explicit PixelInspection(BasicRasterDataset& dataset) : serial(0), m_dataset(dataset), m_variable(0) {}

  // The first call reads a few rows, from all slices and tiles. The caller keeps the dataset alive.
  bool FindsCodes(std::int32_t band) const;
  bool HasFoundCodes(std::int32_t band) const {
    const bool* const found = m_found[static_cast<std::size_t>(band)].IfBuilt();
    return found && *found;
  }
  // Returns the answer for all bands. Empty if they differ, or if this inspection knows nothing about `part`.
  std::optional<bool> FindsCodesInAll(const BasicRasterDataset& part) const;

  const std::uint64_t serial;  // of the description that was inspected

 private:
  HRESULT ReadRows(std::int32_t band, bool& areCodes) const;

  BasicRasterDataset& m_dataset;
  const std::size_t m_variable;
  std::vector<Lazy<bool>> m_found;  // by the band
};

}  // namespace tovi
