// The pixels of a file that is being written. They are stored in a tiled TIFF file, where they can be read and changed
// until it is known how the file will store their validity.
#pragma once

#include <filesystem>

#include "platform/host/pixels/PixelBlock.h"

class CPLStringList;
class GDALDataset;
class GDALRasterBand;

namespace tovi {

class PlainPixels {
 public:
  static constexpr std::int32_t tileSize = 256;

  static CPLStringList UsualOptions();

  // Errors name the `target` file.
  PlainPixels(const std::filesystem::path& file, const std::filesystem::path& target, int columns, int rows, int bands,
              rstPixelType type, const CPLStringList& options);

  GDALDataset* operator->() const { return m_file.get(); }
  GDALDataset& operator*() const { return *m_file; }
  rstPixelType Type() const { return m_type; }
  const std::filesystem::path& Path() const { return m_path; }
  const std::filesystem::path& Target() const { return m_target; }
  [[noreturn]] void Fail() const;                                          // with GDAL's last error
  PlainPixels CreateSimilar(std::int32_t bands, rstPixelType type) const;  // with the same size and georeferencing

  // Blocks must begin at the corner of a tile.
  void Write(std::int32_t column, std::int32_t row, const PixelBlock& block);
  ComPtr<PixelBlock> Read(std::int32_t column, std::int32_t row, std::int32_t width, std::int32_t height) const;
  // For all bands: one byte for each pixel of a tile.
  void WriteMask(std::int32_t column, std::int32_t row, const BitMask& mask);
  void Close();   // also writes the TIFF directory, without which the file cannot be read
  void Reopen();  // for reading only
  void Remove();  // also GDAL's sidecar file

 private:
  struct CloseFile {
    void operator()(GDALDataset* dataset) const;
  };
  void WriteTile(GDALRasterBand& band, std::int32_t column, std::int32_t row);  // writes m_tile

  std::filesystem::path m_path, m_target;
  std::unique_ptr<GDALDataset, CloseFile> m_file;
  rstPixelType m_type = rstUnknown;
  std::vector<std::uint8_t> m_tile;
};

}  // namespace tovi
