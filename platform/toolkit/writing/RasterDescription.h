// The metadata of a raster that are written into files.
#pragma once

#include "platform/host/rasters/Colormap.h"
#include "platform/toolkit/writing/FileFormat.h"
#include "platform/toolkit/writing/PixelCounts.h"

class GDALDataset;

namespace tovi {

// Returns the scale and offset that the raster's files declare; 1 and 0 if there are none. Scales that only the names
// of bands suggest are not written, because programs would trust the copy.
Packing DeclaredPacking(const Raster& raster, std::int32_t band);

class RasterDescription {
 public:
  // The raster and the options must exist until the file is finished.
  RasterDescription(const Raster& raster, rstPixelType type, const FileFormat& format, const SaveOptions& options);

  const FileFormat& Format() const { return m_format; }
  // Null if the format cannot store the colormap, which LostColormap then returns.
  const ComPtr<IRasterColormap>& Colormap() const { return m_colormap; }
  const ComPtr<IRasterColormap>& LostColormap() const { return m_lostColormap; }
  // Returns which metadata are missing in the finished file, which must not be a picture.
  std::vector<Finding> LossesIn(const std::filesystem::path& file) const;
  // Returns the raster's histograms if the file replaces the raster.
  std::vector<BandHistogram> Histograms() const;

  // Writes all metadata that do not depend on the pixels.
  void WriteMetadata(const Grid& grid, GDALDataset& file) const;
  // Returns true if programs will use the last band as the mask of the others.
  bool WriteColours(GDALDataset& file) const;
  bool CountsClasses() const;  // whether the table of classes contains the number of pixels
  void WriteClasses(GDALDataset& file, const PixelCounts& counts) const;
  void WriteRadar(GDALDataset& file) const;  // the keys of a radar product, like its orbit
  // Marks bands of codes. Call it after the pixels were read, because some may be needed to recognise codes.
  void WriteKinds(GDALDataset& file) const;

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
