// What a raster tells of itself, as it is written into files.
#pragma once

#include "platform/host/rasters/Colormap.h"
#include "platform/pelmora/writing/FileFormat.h"
#include "platform/pelmora/writing/PixelCounts.h"

class GDALDataset;

namespace tovi {

// What files state as a fact. What only names tell is no surer in a copy.
Packing SurePacking(const Raster& raster, std::int32_t band);

class RasterDescription {
 public:
  // The raster and the options are looked at until the file is finished.
  RasterDescription(const Raster& raster, rstPixelType type, const FileFormat& format, const SaveOptions& options);

  const FileFormat& Format() const { return m_format; }
  // Null where the format has no place for it: then it is lost.
  const ComPtr<IRasterColormap>& Colormap() const { return m_colormap; }
  const ComPtr<IRasterColormap>& LostColormap() const { return m_lostColormap; }
  // What readers do not find in the finished file, which is no picture.
  std::vector<Finding> LossesIn(const std::filesystem::path& file) const;
  // A stand-in keeps those of the raster.
  std::vector<BandHistogram> Histograms() const;

  // All that is known before there are pixels.
  void Begin(const Grid& grid, GDALDataset& file) const;
  // True when readers will take the last band for the mask of the others.
  bool WriteColours(GDALDataset& file) const;
  bool CountsClasses() const;  // whether the table of classes tells how many pixels each has
  void WriteClasses(GDALDataset& file, const PixelCounts& counts) const;
  void WriteRadar(GDALDataset& file) const;
  void WriteKinds(GDALDataset& file) const;  // once the pixels are read, which may have needed a look at them

 private:
  void DescribeBand(std::int32_t band, GDALDataset& file) const;

  const Raster& m_raster;
  const SaveOptions& m_options;
  const rstPixelType m_type;  // of the file
  const FileFormat m_format;
  ComPtr<IRasterColormap> m_colormap, m_lostColormap;
  ComPtr<IUnknown> m_classes;  // the attribute table
};

}  // namespace tovi
