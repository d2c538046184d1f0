#include "platform/toolkit/writing/PlainPixels.h"

#include "platform/host/gdal/CheckedFiles.h"
#include "platform/host/gdal/GdalSetup.h"
#include "platform/host/stored/GdalTypes.h"

namespace tovi {

void PlainPixels::CloseFile::operator()(GDALDataset* dataset) const { GDALClose(GDALDataset::ToHandle(dataset)); }

void PlainPixels::Fail() const { throw ResultError(ChainGdalError(FromUtf8(m_target.string()))); }

CPLStringList PlainPixels::UsualOptions() {
  CPLStringList options;
  options.SetNameValue("TILED", "YES");
  options.SetNameValue("INTERLEAVE", "BAND");
  options.SetNameValue("BIGTIFF", "IF_SAFER");
  options.SetNameValue("ALPHA", "NO");  // by default, GDAL treats the last of four bands of bytes as alpha
  // By default, GDAL would write tiles of zeros only when the file is closed, and fill them with the NoData value that
  // was set in the meantime.
  options.SetNameValue("@WRITE_EMPTY_TILES_SYNCHRONOUSLY", "YES");
  return options;
}

PlainPixels::PlainPixels(const std::filesystem::path& file, const std::filesystem::path& target, int columns, int rows,
                         int bands, rstPixelType type, const CPLStringList& options)
    : m_path(file), m_target(target), m_type(type) {
  GDALDriver* const tiff = GetGDALDriverManager()->GetDriverByName("GTiff");
  m_file.reset(tiff->Create(CheckedPath(m_path).c_str(), columns, rows, bands, GdalType(type),
                            const_cast<CPLStringList&>(options).List()));
  if (!m_file) Fail();
}

PlainPixels PlainPixels::CreateSimilar(std::int32_t bands, rstPixelType type) const {
  PlainPixels other(std::filesystem::path(m_path) += ".other", m_target, m_file->GetRasterXSize(),
                    m_file->GetRasterYSize(), bands, type, UsualOptions());
  double placement[6];
  if (m_file->GetGeoTransform(placement) == CE_None) other->SetGeoTransform(placement);
  if (const OGRSpatialReference* const reference = m_file->GetSpatialRef()) other->SetSpatialRef(reference);
  if (const int points = m_file->GetGCPCount(); points > 0)
    other->SetGCPs(points, m_file->GetGCPs(), m_file->GetGCPSpatialRef());
  return other;
}

// Whole tiles bypass GDAL's block cache, and blocks that were read before are removed from it.
void PlainPixels::WriteTile(GDALRasterBand& band, std::int32_t column, std::int32_t row) {
  const int x = column / tileSize, y = row / tileSize;
  if (band.WriteBlock(x, y, m_tile.data()) != CE_None || band.FlushBlock(x, y, FALSE) != CE_None) Fail();
}

void PlainPixels::Write(std::int32_t column, std::int32_t row, const PixelBlock& block) {
  const std::size_t size = block.BytesPerPixel();
  m_tile.resize(size * tileSize * tileSize);
  for (std::int32_t band = 0; band < block.Bands(); ++band)
    for (std::int32_t x = 0; x < block.Width(); x += tileSize)
      for (std::int32_t y = 0; y < block.Height(); y += tileSize) {
        const std::int32_t width = std::min(tileSize, block.Width() - x),
                           height = std::min(tileSize, block.Height() - y);
        for (std::int32_t r = 0; r < height; ++r)
          std::memcpy(m_tile.data() + static_cast<std::size_t>(r) * tileSize * size,
                      block.Pixels(band) + (static_cast<std::size_t>(y + r) * static_cast<std::size_t>(block.Width()) +
                                            static_cast<std::size_t>(x)) *
                                               size,
                      static_cast<std::size_t>(width) * size);
        WriteTile(*m_file->GetRasterBand(band + 1), column + x, row + y);
      }
  if (HasGdalError()) Fail();  // not every error is returned by the call
}

ComPtr<PixelBlock> PlainPixels::Read(std::int32_t column, std::int32_t row, std::int32_t width,
                                     std::int32_t height) const {
  auto block = PixelBlock::Create(width, height, m_file->GetRasterCount(), m_type);
  for (std::int32_t band = 0; band < block->Bands(); ++band)
    if (m_file->GetRasterBand(band + 1)->RasterIO(GF_Read, column, row, width, height, block->Pixels(band), width,
                                                  height, GdalType(m_type), 0, 0, nullptr) != CE_None)
      Fail();
  return block;
}

void PlainPixels::WriteMask(std::int32_t column, std::int32_t row, const BitMask& mask) {
  const CPLConfigOptionSetter internal("GDAL_TIFF_INTERNAL_MASK", "YES", /*bSetOnlyIfUndefined=*/false);
  if (m_file->GetRasterBand(1)->GetMaskFlags() != GMF_PER_DATASET && m_file->CreateMaskBand(GMF_PER_DATASET) != CE_None)
    Fail();
  GDALRasterBand* const band = m_file->GetRasterBand(1)->GetMaskBand();
  for (std::int32_t x = 0; x < mask.GetWidth(); x += tileSize)
    for (std::int32_t y = 0; y < mask.GetHeight(); y += tileSize) {
      m_tile.assign(std::size_t{tileSize} * tileSize, 255);
      const std::int32_t columns = std::min(tileSize, mask.GetWidth() - x),
                         rows = std::min(tileSize, mask.GetHeight() - y);
      for (std::int32_t r = 0; r < rows; ++r) {
        const std::int64_t first = std::int64_t{y + r} * mask.GetWidth() + x;
        std::uint8_t* const out = m_tile.data() + std::int64_t{r} * tileSize;
        for (std::int32_t c = 0; c < columns; ++c) out[c] = mask.IsValid(first + c) ? 255 : 0;
      }
      WriteTile(*band, column + x, row + y);
    }
}

void PlainPixels::Close() { m_file.reset(); }

void PlainPixels::Reopen() {
  m_file.reset(GDALDataset::Open(m_path.c_str(), GDAL_OF_RASTER));
  if (!m_file) Fail();
}

void PlainPixels::Remove() {
  Close();
  VSIUnlink(m_path.c_str());
  VSIUnlink((m_path.string() + ".aux.xml").c_str());
}

}  // namespace tovi
