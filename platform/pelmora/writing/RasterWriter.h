// Writes a raster into a file of any format that GDAL creates, block by block. The file appears when it is whole.
#pragma once

#include <filesystem>
#include <memory>
#include <optional>

#include "platform/host/gdal/StagingFolder.h"
#include "platform/host/rasters/Colormap.h"
#include "platform/pelmora/writing/Saving.h"

class CPLStringList;
class GDALDataset;

namespace tovi {

// Kept with a stand-in whose pixels are stored in another type.
inline constexpr const char16_t* typeNote = u"PixelType";

class RasterWriter {
 public:
  // Blocks of this size are whole tiles of the file.
  static constexpr TileSize blockSize{1024, 256};
  // Names the driver that writes a format, or without one files with this extension; empty when there is none.
  static std::string DriverFor(TextView format, const std::filesystem::path& target);

  // The file has the raster's bands, pixels of this type, and the cells of `grid`.
  RasterWriter(const std::filesystem::path& target, const Raster& raster, rstPixelType type, const Grid& grid,
               const SaveOptions& options);

  // Blocks come in order, row by row of blocks; each one begins at a tile's corner.
  void Write(std::int32_t column, std::int32_t row, PixelBlock& block);
  // False, and no file, when the format has neither NoData of this type nor masks for what is invalid.
  bool Finish();
  // Pixels that are invalid in some bands only become invalid in all.
  bool LosesPixels() const { return m_losesPixels; }
  bool IsPicture() const;

 private:
  void Describe(const Raster& raster, const Grid& grid, const SaveOptions& options);
  void DescribeColors(const Raster& raster);
  void Deliver();
  void FoldIntoAlpha(PixelBlock& block);
  void KeepTables(GDALDataset& dataset) const;
  bool WritesTargetItself() const { return m_driver == "GTiff" && m_creation.empty(); }
  void MarkInvalid(std::int32_t column, std::int32_t row, PixelBlock& block);
  void WriteMask(std::int32_t column, std::int32_t row, const PixelBlock* block, std::int32_t width,
                 std::int32_t height);
  [[noreturn]] void Fail() const;

  // RasterFormats.cpp
  void PlanStorage(const SaveOptions& options, CPLStringList& plain);
  bool Convert();
  bool ConvertToChunks();
  void ShowAsPicture(CPLStringList& options);
  void ShowColours();
  void KeepInGeoPackage(CPLStringList& options) const;
  bool HasMask() const { return m_anyInvalid && !m_noData; }

  struct Close {
    void operator()(GDALDataset* dataset) const;
  };

  std::filesystem::path m_target;  // the file asked for
  std::string m_driver;
  std::vector<String> m_spared;
  std::optional<StagingFolder> m_staging;
  std::filesystem::path m_raw;  // the plain pixels
  std::unique_ptr<GDALDataset, Close> m_dataset;
  rstPixelType m_type;
  ComPtr<IRasterColormap> m_colormap;
  std::optional<double> m_noData;  // else the validity goes into a mask
  bool m_keepsNoData = false;      // the number is the raster's own, and is stated even if no pixel has it
  bool m_hasAlpha = false;         // the last band is the mask of the others
  bool m_anyInvalid = false, m_losesPixels = false;
  std::vector<std::uint8_t> m_tile;
  std::vector<ComPtr<IRasterHistogram>> m_histograms;  // GDAL keeps them beside the file
  ComPtr<IUnknown> m_attributeTable;
  std::vector<std::string> m_creation;  // GDAL's options for the file that the plain pixels are converted to
};

}  // namespace tovi
