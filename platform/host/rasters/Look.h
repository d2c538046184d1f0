// A look at numbers of which nobody says whether they are codes.
#pragma once

#include "platform/parallel/Lazy.h"
#include "platform/runtime/NotCopied.h"
#include "platform/runtime/Unknown.h"

namespace tovi {

class BasicRasterDataset;

class Look {
 public:
  Look(BasicRasterDataset& dataset, std::size_t variable);
  // For as long as the pixels are read for another look, which they must not ask. Their parts tell for themselves.
  explicit Look(BasicRasterDataset& dataset) : serial(0), m_dataset(dataset), m_variable(0) {}

  // Whoever asks first reads a few rows, from all bands, slices and tiles together. Parts of the dataset ask while it
  // is read, so it is there.
  bool FindsCodes(std::int32_t band) const { return At(static_cast<std::size_t>(band)); }
  bool HasFoundCodes(std::int32_t band) const {
    const bool* const found = m_found[static_cast<std::size_t>(band)].IfBuilt();
    return found && *found;
  }
  // In all bands alike; none where they differ, or say nothing of a part of them.
  std::optional<bool> FindsCodesInAll(const BasicRasterDataset& part) const;

  const std::uint64_t serial;  // of the description that it belongs to

 private:
  bool At(std::size_t band) const;
  HRESULT ReadRows(std::size_t band, bool& areCodes) const;
  bool IsUnseen(std::int32_t band) const;

  BasicRasterDataset& m_dataset;
  const std::size_t m_variable;
  std::vector<Lazy<bool>> m_found;  // in each band, and in all together
};

// Notes, while it lives, of which numbers a look has decided how other cells were made of them.
class LookLog : NotCopied {
 public:
  LookLog();
  ~LookLog();

  static void Note(BasicRasterDataset& dataset, bool areCodes);
  struct Entry {
    ComPtr<BasicRasterDataset> dataset;
    bool areCodes;
  };
  const std::vector<Entry>& Entries() const { return m_entries; }

 private:
  std::vector<Entry> m_entries;
};

}  // namespace tovi
