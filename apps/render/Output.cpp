#include "apps/render/Output.h"

#include <cpl_conv.h>
#include <gdal_priv.h>
#include <gdal_utils.h>

#include <algorithm>
#include <cstring>
#include <stdexcept>

#include "platform/host/GdalSetup.h"
#include "platform/host/PixelRows.h"

namespace tovi {
namespace {

[[noreturn]] void Fail(const std::filesystem::path& target) {
  ClearErrors();
  ChainGdalError(FromUtf8(target.string()));
  throw std::runtime_error(ToUtf8(ErrorText()));
}

GDALDataType FileType(rstPixelType type) {
  switch (type) {
    case rstU16: return GDT_UInt16;
    case rstS16: return GDT_Int16;
    case rstU32: return GDT_UInt32;
    case rstS32: return GDT_Int32;
    case rstF32: return GDT_Float32;
    case rstF64: return GDT_Float64;
    case rstComplexF32: return GDT_CFloat32;
    case rstComplexF64: return GDT_CFloat64;
    case rstComplexS16: return GDT_CInt16;
    case rstComplexS32: return GDT_CInt32;
    default: return type <= rstS8 ? GDT_Byte : GDT_Unknown;
  }
}

// The driver that writes files with this extension; empty when there is none.
std::string DriverFor(const std::filesystem::path& target) {
  std::string extension = target.extension().string();
  if (!extension.empty()) extension.erase(0, 1);
  for (int i = 0; i < GDALGetDriverCount(); ++i) {
    GDALDriver* driver = GetGDALDriverManager()->GetDriver(i);
    if (!driver->GetMetadataItem(GDAL_DCAP_RASTER)) continue;
    if (!driver->GetMetadataItem(GDAL_DCAP_CREATE) && !driver->GetMetadataItem(GDAL_DCAP_CREATECOPY)) continue;
    const char* known = driver->GetMetadataItem(GDAL_DMD_EXTENSIONS);
    const CPLStringList extensions(CSLTokenizeString(known ? known : ""), TRUE);
    if (!extension.empty() && extensions.FindString(extension.c_str()) >= 0) return driver->GetDescription();
  }
  return {};
}

}  // namespace

void Output::Close::operator()(GDALDataset* dataset) const { GDALClose(GDALDataset::ToHandle(dataset)); }

Output::Output(const std::filesystem::path& target, const Raster& raster, const Grid& grid)
    : m_target(target), m_type(raster.view.pixelType) {
  SetUpGdal();
  ForgetGdalError();
  m_driver = DriverFor(target);
  if (m_driver.empty()) throw std::runtime_error(target.string() + ": GDAL writes no format with this extension.");
  if (FileType(m_type) == GDT_Unknown)
    throw std::runtime_error(target.string() + ": pixels of this type cannot be written.");
  // Everything is made in a folder of its own beside the target, whatever files the format needs.
  std::string folder = (std::filesystem::absolute(target).parent_path() / ".render-XXXXXX").string();
  if (!mkdtemp(folder.data())) throw std::runtime_error(target.string() + ": " + std::strerror(errno));
  m_folder = folder;
  m_raw = m_folder / "pixels.tif";

  const RasterView& view = raster.view;
  CPLStringList options;
  options.SetNameValue("TILED", "YES");
  options.SetNameValue("INTERLEAVE", "BAND");
  options.SetNameValue("BIGTIFF", "IF_SAFER");
  if (m_type == rstS8) options.SetNameValue("PIXELTYPE", "SIGNEDBYTE");
  if (m_type < rstU8) options.SetNameValue("NBITS", m_type == rstU1 ? "1" : m_type == rstU2 ? "2" : "4");
  GDALDriver* tiff = GetGDALDriverManager()->GetDriverByName("GTiff");
  m_dataset.reset(
      tiff->Create(m_raw.c_str(), grid.columns, grid.rows, raster.BandCount(), FileType(m_type), options.List()));
  if (!m_dataset) Fail(target);
  double placement[] = {grid.extent.xmin, grid.CellWidth(), 0, grid.extent.ymax, 0, -grid.CellHeight()};
  m_dataset->SetGeoTransform(placement);
  if (const OGRSpatialReference* reference = OgrReference(grid.reference)) m_dataset->SetSpatialRef(reference);

  // Invalid pixels are written as the raster's NoData. Without one floating types have NaN, which readers take for
  // NoData anyway; in integers each value may be meant, so the validity goes into a mask.
  for (std::int32_t band = 0; band < raster.BandCount(); ++band) {
    double value = std::numeric_limits<double>::quiet_NaN();
    if (NoDataOfBand(view.noData, band, value) || IsFloating(m_type)) m_noData.push_back(value);
  }
}

Output::~Output() {
  m_dataset.reset();
  std::error_code ignored;
  std::filesystem::remove_all(m_folder, ignored);
}

void Output::WriteMask(std::int32_t column, std::int32_t row, const PixelBlock* block, std::int32_t width,
                       std::int32_t height) {
  GDALRasterBand* band = m_dataset->GetRasterBand(1)->GetMaskBand();
  for (std::int32_t x = 0; x < width; x += tileSize)
    for (std::int32_t y = 0; y < height; y += tileSize) {
      m_tile.assign(tileSize * tileSize, 255);
      const std::int32_t columns = std::min(tileSize, width - x), rows = std::min(tileSize, height - y);
      for (std::int32_t i = 0; block && i < block->Bands(); ++i)
        for (std::int32_t r = 0; r < rows; ++r) {
          const BitMask mask = block->Mask(i);
          const std::int64_t first = std::int64_t{y + r} * block->Width() + x;
          if (mask.AllValid(first, columns)) continue;
          for (std::int32_t c = 0; c < columns; ++c)
            if (!mask.IsValid(first + c)) m_tile[static_cast<std::size_t>(r * tileSize + c)] = 0;
        }
      if (band->WriteBlock((column + x) / tileSize, (row + y) / tileSize, m_tile.data()) != CE_None) Fail(m_target);
    }
}

void Output::MarkInvalid(std::int32_t column, std::int32_t row, PixelBlock& block) {
  bool allValid = true;
  for (std::int32_t band = 0; band < block.Bands(); ++band) allValid = allValid && block.Mask(band).AllValid();
  if (m_noData.empty() && !allValid && !m_anyInvalid) {
    const CPLConfigOptionSetter internal("GDAL_TIFF_INTERNAL_MASK", "YES", false);
    if (m_dataset->CreateMaskBand(GMF_PER_DATASET) != CE_None) Fail(m_target);
    // All before this block was valid: the rows of blocks above it, and those to its left.
    const std::int32_t columns = m_dataset->GetRasterXSize();
    for (std::int32_t r = 0; r < row; r += blockHeight)
      WriteMask(0, r, nullptr, columns, std::min(blockHeight, row - r));
    if (column > 0) WriteMask(0, row, nullptr, column, block.Height());
  }
  m_anyInvalid = m_anyInvalid || !allValid;
  if (m_noData.empty() && m_anyInvalid) WriteMask(column, row, &block, block.Width(), block.Height());
  if (allValid) return;
  for (std::int32_t band = 0; band < block.Bands(); ++band) {
    const double value = m_noData.empty() ? 0 : m_noData[static_cast<std::size_t>(band)];
    const BitMask mask = block.Mask(band);
    const std::int64_t count = block.Count();
    VisitPixelType(RealPixelType(m_type), [&](auto tag) {
      const std::int64_t parts = IsComplex(m_type) ? 2 : 1;
      auto* pixels = block.Pixels<decltype(tag)>(band);
      for (std::int64_t i = 0; i < count; ++i)
        if (!mask.IsValid(i))
          for (std::int64_t part = 0; part < parts; ++part)
            pixels[i * parts + part] = part ? decltype(tag)(0) : StoreValue<decltype(tag)>(value, Store::RoundClamp);
    });
  }
}

void Output::Write(std::int32_t column, std::int32_t row, PixelBlock& block) {
  MarkInvalid(column, row, block);
  // Whole tiles go past GDAL's block cache.
  const std::size_t size = block.BytesPerPixel();
  m_tile.resize(tileSize * tileSize * size);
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
        if (m_dataset->GetRasterBand(band + 1)->WriteBlock((column + x) / tileSize, (row + y) / tileSize,
                                                           m_tile.data()) != CE_None)
          Fail(m_target);
      }
}

// From the plain pixels to the format asked for. Pictures hold bytes, so other data are scaled to their range.
void Output::Convert() {
  m_dataset.reset(GDALDataset::Open(m_raw.c_str(), GDAL_OF_RASTER));
  if (!m_dataset) Fail(m_target);
  CPLStringList options;
  options.AddString("-of");
  options.AddString(m_driver.c_str());
  const bool alpha = m_driver == "PNG" || m_driver == "WEBP";
  const bool picture = alpha || m_driver == "JPEG" || m_driver == "GIF" || m_driver == "BMP";
  if (picture) {
    options.AddString("-ot");
    options.AddString("Byte");
    for (int band = 1; band <= m_dataset->GetRasterCount(); ++band) {
      options.AddString("-b");
      options.AddString(CPLSPrintf("%d", band));
      // GDAL on its own would take the range of a sample, which misses what is small and far out.
      if (double range[2];
          m_type > rstU8 && m_dataset->GetRasterBand(band)->ComputeRasterMinMax(FALSE, range) == CE_None)
        for (const char* word :
             {CPLSPrintf("-scale_%d", band), CPLSPrintf("%.17g", range[0]), CPLSPrintf("%.17g", range[1]), "0", "255"})
          options.AddString(word);
    }
    if (m_anyInvalid && alpha) {
      options.AddString("-b");
      options.AddString("mask");
      options.AddString(CPLSPrintf("-colorinterp_%d", m_dataset->GetRasterCount() + 1));
      options.AddString("alpha");
    }
    for (const char* word : {"-mask", "none", "-a_nodata", "none"}) options.AddString(word);
  }
  // A picture is one file, without a side file that tells its place on the map.
  const CPLConfigOptionSetter sideFiles("GDAL_PAM_ENABLED", picture ? "NO" : "YES", false);
  GDALTranslateOptions* parsed = GDALTranslateOptionsNew(options.List(), nullptr);
  const std::filesystem::path made = m_folder / m_target.filename();
  int usage = FALSE;
  const GDALDatasetH written = GDALTranslate(made.c_str(), GDALDataset::ToHandle(m_dataset.get()), parsed, &usage);
  GDALTranslateOptionsFree(parsed);
  if (!written) Fail(m_target);
  GDALClose(written);
  m_dataset.reset();
  std::filesystem::remove(m_raw);
}

void Output::Finish() {
  if (m_anyInvalid)
    for (std::size_t band = 0; band < m_noData.size(); ++band)
      m_dataset->GetRasterBand(static_cast<int>(band) + 1)->SetNoDataValue(m_noData[band]);
  ForgetGdalError();
  m_dataset->FlushCache(true);
  if (CPLGetLastErrorType() >= CE_Failure) Fail(m_target);
  m_dataset.reset();
  if (m_driver == "GTiff") std::filesystem::rename(m_raw, m_folder / m_target.filename());
  else Convert();
  for (const auto& file : std::filesystem::directory_iterator(m_folder))
    std::filesystem::rename(file.path(), std::filesystem::absolute(m_target).parent_path() / file.path().filename());
}

}  // namespace tovi
