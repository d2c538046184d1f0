// A look at numbers of which nobody says whether they are codes.
#pragma once

#include "platform/host/pixels/Quantity.h"
#include "platform/parallel/Lazy.h"

namespace tovi {

class BasicRasterDataset;

class Look {
 public:
  Look(BasicRasterDataset& dataset, std::size_t variable);
  // For as long as the pixels are read for another look, which they must not ask. Their parts tell for themselves.
  explicit Look(BasicRasterDataset& dataset) : serial(0), m_dataset(dataset), m_variable(0) {}

  // Whoever asks first reads a few rows of the band, from all slices and tiles. Where these say too little, all bands
  // tell it. Parts of the dataset ask while it is read, so it is there.
  Seen Finds(std::int32_t band) const { return At(static_cast<std::size_t>(band)).seen; }
  // Whether the numbers are steps, like severities, or those of a plain in whole metres. Only those beside them tell.
  bool FindsSteps(std::int32_t band) const { return At(static_cast<std::size_t>(band)).areSteps; }
  bool HasFoundCodes(std::int32_t band) const {
    const Found* const found = m_found[static_cast<std::size_t>(band)].IfBuilt();
    return found && found->seen == Seen::Codes;
  }
  // In all bands alike; none where they differ, or say nothing of a part of them.
  std::optional<Seen> FindsInAll(const BasicRasterDataset& part) const;

  const std::uint64_t serial;  // of the description that it belongs to

 private:
  struct Found {
    Seen seen = Seen::Measurements;
    bool areSteps = false;
  };
  Found At(std::size_t band) const;
  HRESULT ReadRows(std::size_t band, Found& found) const;
  bool IsUnseen(std::int32_t band) const;

  BasicRasterDataset& m_dataset;
  const std::size_t m_variable;
  std::vector<Lazy<Found>> m_found;  // in each band, and in all together
};

}  // namespace tovi
