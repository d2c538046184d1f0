// Writes a raster to a file of any format that GDAL creates. The file appears when it is whole.
#pragma once

#include <filesystem>
#include <memory>

#include "platform/host/Raster.h"

class GDALDataset;

namespace tovi {

// The size of the blocks that write fastest: whole tiles of the file.
inline constexpr std::int32_t tileSize = 256, blockWidth = 4 * tileSize, blockHeight = tileSize;

class Output {
 public:
  // Throws std::runtime_error with a message for the user, like all that follows.
  // The file has the raster's bands and pixel type, and the cells of `grid`.
  Output(const std::filesystem::path& target, const Raster& raster, const Grid& grid);
  ~Output();  // removes what was not finished

  // Blocks come in order, row by row of blocks; each one begins at a tile's corner.
  void Write(std::int32_t column, std::int32_t row, PixelBlock& block);
  void Finish();

 private:
  void MarkInvalid(std::int32_t column, std::int32_t row, PixelBlock& block);
  void WriteMask(std::int32_t column, std::int32_t row, const PixelBlock* block, std::int32_t width,
                 std::int32_t height);
  void Convert();

  struct Close {
    void operator()(GDALDataset* dataset) const;
  };
  std::filesystem::path m_target, m_folder, m_raw;  // the file asked for, a folder for unfinished files, the pixels
  std::string m_driver;
  std::unique_ptr<GDALDataset, Close> m_dataset;
  rstPixelType m_type;
  std::vector<double> m_noData;  // one a band; empty when the validity goes into a mask
  bool m_anyInvalid = false;
  std::vector<std::uint8_t> m_tile;
};

}  // namespace tovi
