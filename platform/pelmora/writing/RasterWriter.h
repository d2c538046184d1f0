// Writes a raster into a file of any format that GDAL creates, block by block. The file appears when it is whole.
#pragma once

#include <filesystem>
#include <memory>
#include <optional>

#include "platform/host/gdal/StagingFolder.h"
#include "platform/host/rasters/Colormap.h"
#include "platform/host/rasters/Tally.h"
#include "platform/pelmora/writing/PlainPixels.h"
#include "platform/pelmora/writing/Saving.h"
#include "platform/pelmora/writing/Validity.h"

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
  // Few formats tell signed bytes from others, and take their numbers for positive ones.
  static bool TakesSignedBytes(const std::string& driver);
  static bool IsPicture(const std::string& driver);
  // Whether files show a colormap's colours for pixels of a type.
  static bool KeepsColours(const std::string& driver, rstPixelType type);

  // The file has the raster's bands, pixels of this type, and the cells of `grid`.
  RasterWriter(const std::filesystem::path& target, const Raster& raster, rstPixelType type, const Grid& grid,
               const SaveOptions& options);

  // How many valid pixels there are, and how many of them the colormap has a colour for.
  struct ColourCount {
    std::int64_t valid = 0, coloured = 0;

    void Add(const PixelBlock& codes, const PixelBlock& colours) {
      valid += codes.Mask(0).CountValidBits();
      coloured += colours.Mask(0).CountValidBits();
    }
    void Add(const ColourCount& other) {
      valid += other.valid;
      coloured += other.coloured;
    }
  };
  // A block, and what is found out about it before its turn has come.
  struct Part {
    ComPtr<PixelBlock> pixels;  // of the file's type
    std::vector<Tally> tallies;
    std::vector<BandHistogram> histograms;
    ColourCount colours;  // that the file does not keep
    Validity::Found validity;
  };
  // Serves many threads.
  Part Prepare(PixelBlock& block) const;
  // Parts come in order, row by row of blocks; each one begins at a tile's corner.
  void Write(std::int32_t column, std::int32_t row, Part part);
  // Whether Finish is bound to fail, whatever parts are still to come.
  bool IsHopeless() const { return m_validity.IsHopeless(m_plain, m_tallies); }
  // False, and no file, when the format does not keep all pixels of this type, or not which are invalid.
  bool Finish();
  // Pixels that are invalid in some bands only become invalid in all, which does not matter in a picture.
  bool LosesPixels() const { return m_validity.LosesPixels() && !IsPicture(m_driver); }
  bool HasPixels() const { return m_validity.AnyValid(); }  // valid ones
  // Whether valid pixels with the number of invalid ones were written as the next number.
  bool MovesPixels() const { return m_validity.MovesPixels(); }
  // Whether the colormap does not know the values of most valid pixels, which a picture then leaves out.
  bool LacksColours() const { return m_colours.coloured < m_colours.valid / 2; }
  // Whether the file has no place for the colormap.
  bool LosesColours() const { return m_lostColours.has_value(); }

 private:
  void Describe(const Raster& raster, const Grid& grid, const SaveOptions& options);
  bool DescribeColors(const Raster& raster);
  void CheckHistograms();
  void StateStatistics(GDALDataset& dataset) const;
  void KeepTables(GDALDataset& dataset) const;
  bool IsDatabase() const { return m_driver == "GPKG"; }
  bool WritesTargetItself() const { return m_driver == "GTiff" && m_creation.empty(); }
  [[noreturn]] void Fail() const;

  // RasterFormats.cpp
  void PlanStorage(const SaveOptions& options, CPLStringList& plain);
  bool Convert();
  void Translate(const CPLStringList& options);
  bool IsChecked() const;
  std::string MadeFile() const;  // as GDAL writes and reads it
  bool KeepsPixels() const;
  bool ConvertToChunks();
  bool ShowsBandsAsColours() const;
  void SettleShades();
  // What a band, counted from 1, shows as black and as white: what the raster tells, or else the range of its pixels
  // and those of the bands beside it.
  PixelRange ShadesOf(int band) const;
  void ShowAsPicture(CPLStringList& options);
  void TabulateShades();
  bool ShowsColours() const;
  void ShowColours();
  void KeepInGeoPackage(CPLStringList& options) const;

  std::filesystem::path m_target;  // the file asked for
  std::string m_driver;
  std::optional<StagingFolder> m_staging;
  std::filesystem::path m_raw;  // the file of the plain pixels
  PlainPixels m_plain;
  rstPixelType m_type;
  ComPtr<IRasterColormap> m_colormap;
  std::optional<ColourTable> m_lostColours;
  ColourCount m_colours;
  std::optional<PixelRange> m_shades;  // the values that a picture shows as black and as white, where the raster tells
  double m_highestCode = 0;            // bytes without a higher value are codes in a picture
  bool m_keepsCodes = false;           // a table of greys shows them
  bool m_isJpeg = false, m_standsIn = false;
  Validity m_validity;
  std::vector<Tally> m_tallies;             // of each band
  std::vector<BandHistogram> m_bins;        // of a stand-in: those that the raster's histograms have
  std::vector<BandHistogram> m_histograms;  // what is counted in them; GDAL keeps it beside the file
  ComPtr<IUnknown> m_attributeTable;
  ComPtr<BasicRasterDataset> m_source;  // of a file that keeps the properties of radar images
  std::vector<std::string> m_creation;  // GDAL's options for the file that the plain pixels are converted to
};

}  // namespace tovi
