/*
 * Saves a raster, or a window of it, to a file that GDAL can write. SaveRaster reads the pixels
 * block by block and hands them to an Output, which first writes a plain tiled TIFF in a folder of
 * its own beside the target. Finish then renames that TIFF, or converts it to another format, and
 * moves the results into place, the main file last. Errors inside travel as exceptions, and
 * SaveRaster turns them into an HRESULT. If reading, Write or Finish fails, the destructor of
 * Output removes the folder, and the target has not been replaced.
 */
#include "platform/pelmora/Saving.h"

#include <cpl_conv.h>
#include <gdal_priv.h>
#include <gdal_utils.h>

#include <algorithm>
#include <cstring>
#include <filesystem>

#include "platform/host/GdalSetup.h"
#include "platform/host/PixelRows.h"
#include "platform/runtime/Files.h"

namespace tovi {
namespace {

namespace fs = std::filesystem;

// For failures of GDAL itself, whose last error becomes the cause. Refuse is for those that this
// code detects.
[[noreturn]] void Fail(const fs::path& target) { throw ResultError(ChainGdalError(FromUtf8(target.string()))); }
[[noreturn]] void Refuse(const fs::path& target, HRESULT code, TextView reason) {
  throw ResultError(ChainError(code, FromUtf8(target.string()), {}, reason));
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
    // Relies on the order of the enumeration: the types up to rstS8 all take one byte per pixel in
    // memory. The creation options tell GDAL about fewer bits or a sign.
    default: return type <= rstS8 ? GDT_Byte : GDT_Unknown;
  }
}

// A null driver counts as one that cannot write, so the result of a lookup by name can be passed
// directly. Drivers with only CREATECOPY are enough, because Convert makes its file from a
// finished TIFF.
bool Writes(GDALDriver* driver) {
  return driver && driver->GetMetadataItem(GDAL_DCAP_RASTER) &&
         (driver->GetMetadataItem(GDAL_DCAP_CREATE) || driver->GetMetadataItem(GDAL_DCAP_CREATECOPY));
}

// The driver that writes a format, or files with this extension; empty when there is none.
std::string DriverFor(TextView format, const fs::path& target) {
  // A given format decides alone, and the extension counts only without one. If neither is there,
  // the result is empty.
  SetUpGdal();
  GDALDriverManager* drivers = GetGDALDriverManager();
  if (!format.empty()) {
    const std::string name = EqualNoCase(format, u"TIFF")            ? "GTiff"
                             : EqualNoCase(format, u"IMAGINE Image") ? "HFA"
                             : EqualNoCase(format, u"ZRF")           ? "Zarr"
                                                                     : ToUtf8(format);
    GDALDriver* driver = drivers->GetDriverByName(name.c_str());
    // Returns the driver's own spelling, not the caller's: later code compares it exactly with
    // names like "GTiff".
    return Writes(driver) ? driver->GetDescription() : "";
  }
  std::string extension = target.extension().string();
  if (!extension.empty()) extension.erase(0, 1);
  // The first match in GDAL's order of drivers wins. FindString ignores case, so "TIF" finds
  // "tif".
  for (int i = 0; i < drivers->GetDriverCount() && !extension.empty(); ++i) {
    GDALDriver* driver = drivers->GetDriver(i);
    const char* known = driver->GetMetadataItem(GDAL_DMD_EXTENSIONS);
    const CPLStringList extensions(CSLTokenizeString(known ? known : ""), TRUE);
    if (Writes(driver) && extensions.FindString(extension.c_str()) >= 0) return driver->GetDescription();
  }
  return {};
}

// The cells of a window of a grid.
Grid GridOf(const Grid& grid, const PixelWindow& window) {
  // A width of 0 stands for the whole raster.
  if (window.width == 0) return grid;
  const double cellWidth = grid.CellWidth(), cellHeight = grid.CellHeight();
  // Rows count downwards from ymax. With cells of 10, xmin 1000 and ymax 2000, a window at column
  // 5, row 3 with 4 rows has left 1050, top 1970 and bottom 1930.
  const double left = grid.extent.xmin + window.column * cellWidth, top = grid.extent.ymax - window.row * cellHeight;
  return {{left, top - window.height * cellHeight, left + window.width * cellWidth, top},
          window.width,
          window.height,
          grid.reference};
}

// Whole tiles of a TIFF are written past GDAL's block cache.
constexpr std::int32_t tileSize = 256;
// Both sides must be multiples of tileSize. Otherwise, a block would begin inside a tile, and the
// divisions that give the tile's index would round down to the wrong place.
constexpr TileSize blockSize{4 * tileSize, tileSize};

// The constructor creates the file, Write must then get each block once, and Finish comes last.
// Without Finish, nothing reaches the target. An Output has no lock, and its methods share m_tile,
// so only one thread may use it at a time.
class Output {
 public:
  // The file has the raster's bands and pixel type, and the cells of `grid`.
  Output(const fs::path& target, const Raster& raster, const Grid& grid, const SaveOptions& options);
  ~Output();  // removes what was not finished

  // Blocks come in order, row by row of blocks; each one begins at a tile's corner.
  void Write(std::int32_t column, std::int32_t row, PixelBlock& block);
  void Finish();

 private:
  void Describe(const Raster& raster, const Grid& grid, const SaveOptions& options);
  void MarkInvalid(std::int32_t column, std::int32_t row, PixelBlock& block);
  void WriteMask(std::int32_t column, std::int32_t row, const PixelBlock* block, std::int32_t width,
                 std::int32_t height);
  void Convert();

  fs::path m_target, m_folder, m_raw;  // the file asked for, a folder for unfinished files, the pixels
  std::string m_driver;
  GDALDatasetUniquePtr m_dataset;
  rstPixelType m_type;
  std::vector<double> m_noData;  // one a band; empty when the validity goes into a mask
  // Set by MarkInvalid at the first invalid pixel, and never reset. It decides whether a mask, a
  // NoData value or an alpha band is written at all.
  bool m_anyInvalid = false;
  // Scratch memory for one tile. WriteMask needs one byte per pixel, Write the size of the pixel
  // type, so each sets the length before use.
  std::vector<std::uint8_t> m_tile;
};

// The path is made absolute, because the parent of a bare file name would be empty.
Output::Output(const fs::path& target, const Raster& raster, const Grid& grid, const SaveOptions& options)
    : m_target(fs::absolute(target)), m_driver(DriverFor(options.format, target)), m_type(raster.view.pixelType) {
  ForgetGdalError();
  if (m_driver.empty()) Refuse(target, E_NOTIMPL, u"GDAL writes no such format.");
  if (FileType(m_type) == GDT_Unknown) Refuse(target, E_PIXEL_TYPE, u"Pixels of this type cannot be written.");
  // Everything is made in a folder of its own beside the target, whatever files the format needs.
  const String folder = GenerateFileName(FromUtf8(m_target.parent_path().string()), u".new-", {});
  std::error_code error;
  if (!fs::create_directory(ToNative(folder), error)) Refuse(target, ResultFromErrno(error.value()), {});
  // Being beside the target, the folder is normally on the same file system, so Finish can rename
  // files instead of copying them.
  m_folder = ToNative(folder);
  m_raw = m_folder / "pixels.tif";

  // For other formats, the TIFF is only a step on the way, so compressing it would be wasted work.
  const bool compresses = options.compression != Compression::None && m_driver == "GTiff" && !IsComplex(m_type);
  CPLStringList creation;
  // GDAL makes tiles of 256 by 256 unless told otherwise. tileSize must agree with this, because
  // WriteBlock takes exactly one tile.
  creation.SetNameValue("TILED", "YES");
  // Each band gets tiles of its own, so Write can deliver the bands one after the other.
  creation.SetNameValue("INTERLEAVE", "BAND");
  // The compressed size is not known in advance, and a classic TIFF ends at 4 GB.
  creation.SetNameValue("BIGTIFF", "IF_SAFER");
  if (compresses && options.compression == Compression::Jpeg) {
    creation.SetNameValue("COMPRESS", "JPEG");
    creation.SetNameValue("JPEG_QUALITY", CPLSPrintf("%d", std::clamp(options.quality, 1, 100)));
  } else if (compresses) {
    creation.SetNameValue("COMPRESS", "DEFLATE");
    // Predictor 3 is for floating-point numbers, and 2 stores differences between neighbouring
    // integers. Pixels of less than a byte get 1, which means none.
    creation.SetNameValue("PREDICTOR", IsFloating(m_type) ? "3" : m_type < rstU8 ? "1" : "2");
  }
  if (m_type == rstS8) creation.SetNameValue("PIXELTYPE", "SIGNEDBYTE");
  // GDAL still takes one byte per pixel from Write, and packs them itself.
  if (m_type < rstU8) creation.SetNameValue("NBITS", m_type == rstU1 ? "1" : m_type == rstU2 ? "2" : "4");
  GDALDriver* tiff = GetGDALDriverManager()->GetDriverByName("GTiff");
  m_dataset.reset(
      tiff->Create(m_raw.c_str(), grid.columns, grid.rows, raster.BandCount(), FileType(m_type), creation.List()));
  if (!m_dataset) Fail(target);
  Describe(raster, grid, options);

  // Invalid pixels are written as the raster's NoData. Without one floating types have NaN, which readers take for
  // NoData anyway; in integers each value may be meant, so the validity goes into a mask.
  for (std::int32_t band = 0; band < raster.BandCount(); ++band) {
    double value = std::numeric_limits<double>::quiet_NaN();
    if (NoDataOfBand(raster.view.noData, band, value) || IsFloating(m_type)) m_noData.push_back(value);
  }
}

// The dataset is closed first, since closing may still write to the folder. After a successful
// Finish, the folder is empty and simply disappears. Errors are ignored, because a destructor must
// not throw.
Output::~Output() {
  m_dataset.reset();
  std::error_code ignored;
  if (!m_folder.empty()) fs::remove_all(m_folder, ignored);
}

void Output::Describe(const Raster& raster, const Grid& grid, const SaveOptions& options) {
  // GDAL's order: left edge, cell width, rotation, top edge, rotation, cell height. The height is
  // negative because rows go down while y goes up.
  double placement[] = {grid.extent.xmin, grid.CellWidth(), 0, grid.extent.ymax, 0, -grid.CellHeight()};
  m_dataset->SetGeoTransform(placement);
  if (const OGRSpatialReference* reference = OgrReference(grid.reference)) m_dataset->SetSpatialRef(reference);
  for (const auto& [name, text] : options.notes) m_dataset->SetMetadataItem(ToUtf8(name).c_str(), ToUtf8(text).c_str());
  for (std::int32_t i = 0; i < raster.BandCount(); ++i) {
    const BandOf& band = raster.view.bands[static_cast<std::size_t>(i)];
    GDALRasterBand* out = m_dataset->GetRasterBand(i + 1);
    const String name = band.dataset->BandName(band.index);
    // A name like "Band_1" for the first band is only the default, and is not worth storing.
    if (name != FormatString(u"Band_%ld", i + 1)) out->SetDescription(ToUtf8(name).c_str());
    // Statistics describe the whole dataset, so they would be wrong for a window or for a raster
    // that shows only a part.
    const auto statistics =
        options.window.width == 0 && raster.ShowsWholeDataset() ? band.dataset->Statistics(band.index) : nullptr;
    if (BandStatistics known; statistics && statistics->get_Values(&known) == S_OK)
      out->SetStatistics(known.minimum, known.maximum, known.mean, known.standardDeviation);
  }
}

// Writes the mask tiles of an area that begins at a tile's corner. A null block means that all its
// pixels are valid. There is one mask for all bands, so a pixel that is invalid in any band
// becomes 0, and the others stay 255.
void Output::WriteMask(std::int32_t column, std::int32_t row, const PixelBlock* block, std::int32_t width,
                       std::int32_t height) {
  GDALRasterBand* band = m_dataset->GetRasterBand(1)->GetMaskBand();
  for (std::int32_t x = 0; x < width; x += tileSize)
    for (std::int32_t y = 0; y < height; y += tileSize) {
      // Always a whole tile, even at the right and bottom edges, where the rest lies outside the
      // raster.
      m_tile.assign(tileSize * tileSize, 255);
      const std::int32_t columns = std::min(tileSize, width - x), rows = std::min(tileSize, height - y);
      for (std::int32_t i = 0; block && i < block->Bands(); ++i)
        for (std::int32_t r = 0; r < rows; ++r) {
          const BitMask mask = block->Mask(i);
          // The masks of a block run on from row to row without padding, so one index counts the
          // pixels of the whole block.
          const std::int64_t first = std::int64_t{y + r} * block->Width() + x;
          if (mask.AllValid(first, columns)) continue;
          for (std::int32_t c = 0; c < columns; ++c)
            if (!mask.IsValid(first + c)) m_tile[static_cast<std::size_t>(r * tileSize + c)] = 0;
        }
      if (band->WriteBlock((column + x) / tileSize, (row + y) / tileSize, m_tile.data()) != CE_None) Fail(m_target);
    }
}

// Records the validity of a block, and overwrites its invalid pixels in place. The mask band is
// only created at the first invalid pixel, so a fully valid raster gets none.
void Output::MarkInvalid(std::int32_t column, std::int32_t row, PixelBlock& block) {
  bool allValid = true;
  for (std::int32_t band = 0; band < block.Bands(); ++band) allValid = allValid && block.Mask(band).AllValid();
  if (m_noData.empty() && !allValid && !m_anyInvalid) {
    // Puts the mask inside the TIFF instead of a separate .msk file, which renaming the TIFF would
    // leave under the wrong name.
    const CPLConfigOptionSetter internal("GDAL_TIFF_INTERNAL_MASK", "YES", false);
    if (m_dataset->CreateMaskBand(GMF_PER_DATASET) != CE_None) Fail(m_target);
    // All before this block was valid: the rows of blocks above it, and those to its left.
    const std::int32_t columns = m_dataset->GetRasterXSize();
    // Tiles that were never written would read as 0, which means invalid. For a first hole in the
    // block at column 1024, row 512, this fills rows 0 to 511 over the full width, and the next
    // statement columns 0 to 1023 beside the block.
    for (std::int32_t r = 0; r < row; r += blockSize.height)
      WriteMask(0, r, nullptr, columns, std::min(blockSize.height, row - r));
    if (column > 0) WriteMask(0, row, nullptr, column, block.Height());
  }
  m_anyInvalid = m_anyInvalid || !allValid;
  // Once there is a mask, fully valid blocks must go into it too.
  if (m_noData.empty() && m_anyInvalid) WriteMask(column, row, &block, block.Width(), block.Height());
  if (allValid) return;
  for (std::int32_t band = 0; band < block.Bands(); ++band) {
    // With a mask, the value does not matter to readers, but 0 replaces whatever the block held
    // there.
    const double value = m_noData.empty() ? 0 : m_noData[static_cast<std::size_t>(band)];
    const BitMask mask = block.Mask(band);
    const std::int64_t count = block.Count();
    VisitPixelType(RealPixelType(m_type), [&](auto tag) {
      // A complex pixel is two numbers of the real type. The first gets the NoData value, and the
      // imaginary part 0.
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
  // Must come before the copy below, which takes the pixels with NoData already filled in. It also
  // uses m_tile with another length.
  MarkInvalid(column, row, block);
  // Whole tiles go past GDAL's block cache.
  const std::size_t size = block.BytesPerPixel();
  m_tile.resize(tileSize * tileSize * size);
  for (std::int32_t band = 0; band < block.Bands(); ++band)
    for (std::int32_t x = 0; x < block.Width(); x += tileSize)
      for (std::int32_t y = 0; y < block.Height(); y += tileSize) {
        const std::int32_t width = std::min(tileSize, block.Width() - x),
                           height = std::min(tileSize, block.Height() - y);
        // Copied row by row, because a row of the block is up to four tiles wide. In tiles at the
        // edge, the remaining bytes keep older content, which lies outside the raster.
        for (std::int32_t r = 0; r < height; ++r)
          std::memcpy(m_tile.data() + static_cast<std::size_t>(r) * tileSize * size,
                      block.Pixels(band) + (static_cast<std::size_t>(y + r) * static_cast<std::size_t>(block.Width()) +
                                            static_cast<std::size_t>(x)) *
                                               size,
                      static_cast<std::size_t>(width) * size);
        // Tiles are counted, not pixels: column 1024 with x = 256 is tile 5.
        if (m_dataset->GetRasterBand(band + 1)->WriteBlock((column + x) / tileSize, (row + y) / tileSize,
                                                           m_tile.data()) != CE_None)
          Fail(m_target);
      }
}

// From the plain pixels to the format asked for. Pictures hold bytes, so other data are scaled to their range.
void Output::Convert() {
  // Opened anew from the finished file, which Finish has closed.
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
    // Bands are listed one by one, because the mask may join them below, and GDAL then takes only
    // what is listed. Types beyond rstU8 are stretched from their exact range to 0 to 255: in a
    // band from 100 to 1100, 350 becomes about 64. Finish has already set the NoData value, so it
    // does not widen the range. "%.17g" keeps each double exact.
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
    // The mask becomes one more band. Three bands with holes give a PNG with four, and
    // "-colorinterp_4 alpha" makes the last one its transparency.
    if (m_anyInvalid && alpha) {
      options.AddString("-b");
      options.AddString("mask");
      options.AddString(CPLSPrintf("-colorinterp_%d", m_dataset->GetRasterCount() + 1));
      options.AddString("alpha");
    }
    // After scaling, a NoData value would no longer fit the bytes, and could hide real pixels. The
    // mask is either an alpha band by now or left out.
    for (const char* word : {"-mask", "none", "-a_nodata", "none"}) options.AddString(word);
  }
  // A picture is one file, without a side file that tells its place on the map.
  const CPLConfigOptionSetter sideFiles("GDAL_PAM_ENABLED", picture ? "NO" : "YES", false);
  GDALTranslateOptions* parsed = GDALTranslateOptionsNew(options.List(), nullptr);
  const fs::path made = m_folder / m_target.filename();
  int usage = FALSE;
  const GDALDatasetH written = GDALTranslate(made.c_str(), GDALDataset::ToHandle(m_dataset.get()), parsed, &usage);
  GDALTranslateOptionsFree(parsed);
  if (!written) Fail(m_target);
  // Closing completes the file, so this must happen before Finish moves it.
  GDALClose(written);
  m_dataset.reset();
  // Finish moves everything that is left in the folder, and the raw pixels must not end up beside
  // the target.
  fs::remove(m_raw);
}

// Completes the file and puts it in place. NoData is only declared if a pixel was invalid, so a
// valid raster does not claim any.
void Output::Finish() {
  if (m_anyInvalid)
    for (std::size_t band = 0; band < m_noData.size(); ++band)
      m_dataset->GetRasterBand(static_cast<int>(band) + 1)->SetNoDataValue(m_noData[band]);
  // Flushing can fail without a usable return value, so the error state is cleared before and
  // checked after it. A full disk, for example, may only show here.
  ForgetGdalError();
  m_dataset->FlushCache(true);
  if (CPLGetLastErrorType() >= CE_Failure) Fail(m_target);
  // The file must be closed before it is renamed or opened again.
  m_dataset.reset();
  if (m_driver == "GTiff") fs::rename(m_raw, m_folder / m_target.filename());
  else Convert();
  // What GDAL derived from an earlier file must not describe the new one. The new one itself comes last: it leads to
  // the others.
  std::error_code ignored;
  // For "dem.tif", these are "dem.tif.aux.xml" and "dem.tif.ovr".
  for (const char* derived : {".aux.xml", ".ovr"}) fs::remove(fs::path(m_target) += derived, ignored);
  for (const auto& file : fs::directory_iterator(m_folder))
    if (file.path().filename() != m_target.filename())
      fs::rename(file.path(), m_target.parent_path() / file.path().filename());
  // Replaces an earlier file in one step. Up to here, that file was still in its place.
  fs::rename(m_folder / m_target.filename(), m_target);
}

}  // namespace

// The handler inside keeps the system's error code of a failed file operation. Other exceptions,
// like those of Fail and Refuse, go on to Guard.
HRESULT SaveRaster(const Raster& raster, TextView path, const SaveOptions& options) {
  return Guard([&]() -> HRESULT {
    try {
      const Grid grid = GridOf(raster.view.grid, options.window);
      Output output(ToNative(path), raster, grid, options);
      // Counted as double, because columns times rows can exceed 32 bits.
      const double total = static_cast<double>(grid.columns) * grid.rows;
      double done = 0;
      // Runs once per block. Progress is the share of pixels written, so it reaches 1 before
      // Finish has converted or moved anything.
      const auto take = [&](std::int32_t column, std::int32_t row, PixelBlock& block) {
        output.Write(column, row, block);
        done += static_cast<double>(block.Count());
        if (options.showProgress) options.showProgress(done / total);
        return S_OK;
      };
      // Gets the same window as GridOf, so that the blocks fit the grid of the file. A failure
      // leaves by way of Output's destructor.
      RETURN_IF_FAILED(ReadTiles(raster, options.window, raster.view.pixelType, blockSize, take, options.threads));
      output.Finish();
      return S_OK;
    } catch (const fs::filesystem_error& error) {
      return ChainError(ResultFromErrno(error.code().value()), path, {});
    }
  });
}

// With an empty path there is no extension to fall back on, so an empty format gives false.
bool CanSaveAs(TextView format) { return !DriverFor(format, {}).empty(); }

}  // namespace tovi
