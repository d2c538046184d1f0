#include "platform/pelmora/writing/Saving.h"

#include "platform/host/datasets/StorageDef.h"
#include "platform/host/pixels/PixelRows.h"
#include "platform/host/rasters/DatasetInterfaces.h"
#include "platform/host/stored/Pyramids.h"
#include "platform/pelmora/writing/CubeWriter.h"
#include "platform/pelmora/writing/RasterWriter.h"
#include "platform/runtime/DiskRoom.h"
#include "platform/runtime/ErrorInfo.h"
#include "platform/runtime/Files.h"

namespace tovi {
namespace {

namespace fs = std::filesystem;

// Whatever the format, the pixels are written plain first.
std::uint64_t PlainBytes(const Raster& raster, rstPixelType type, const Grid& grid) {
  const std::uint64_t bits = type == rstU1 ? 1 : type == rstU2 ? 2 : type == rstU4 ? 4 : 8 * PixelSize(type);
  return static_cast<std::uint64_t>(grid.columns) * static_cast<std::uint64_t>(grid.rows) *
         static_cast<std::uint64_t>(raster.BandCount()) * bits / 8;
}

// S_FALSE, and the target as it was, when the file would not keep all pixels, or not tell which are invalid.
HRESULT SaveAs(const Raster& raster, rstPixelType type, const fs::path& target, const SaveOptions& options) {
  const Grid grid = WindowOf(raster.view.grid, options.window);
  const ComPtr<Raster> source = raster.Copy();
  source->view.request = grid.extent;
  source->view.showsAllItems = true;
  if (options.compression == Compression::None) RETURN_IF_FAILED(CheckDiskRoom(target, PlainBytes(raster, type, grid)));
  RasterWriter output(target, raster, type, grid, options);
  const double total = static_cast<double>(grid.columns) * grid.rows;
  double done = 0;
  const auto prepare = [&](std::int32_t column, std::int32_t row, PixelBlock& block) -> FinishTile {
    auto part = std::make_shared<RasterWriter::Part>(output.Prepare(block));
    // Another thread may write the part, but its memory goes back to this one.
    return [&, column, row, part, pixels = part->pixels] {
      output.Write(column, row, std::move(*part));
      done += static_cast<double>(block.Count());
      if (options.showProgress) options.showProgress(done / total);
      return output.IsHopeless() ? E_ABORT : S_OK;
    };
  };
  const HRESULT result = PrepareTiles(*source, options.window, raster.view.pixelType,
                                      BlocksOf(raster, RasterWriter::blockSize), prepare, options.threads);
  if (result == E_ABORT) return S_FALSE;
  RETURN_IF_FAILED(result);
  if (!output.Finish()) return S_FALSE;
  if (!options.tell) return S_OK;
  if (!output.HasPixels()) options.tell(Finding::NoPixels);
  if (output.LacksColours()) options.tell(Finding::NoColours);
  else if (output.LosesColours()) options.tell(Finding::LostColours);
  if (output.LosesPixels()) options.tell(Finding::SharedMask);
  if (output.MovesPixels()) options.tell(Finding::MovedPixels);
  return S_OK;
}

}  // namespace

decltype(filesBehindRaster) filesBehindRaster;
std::vector<String> FilesToSpare(const Raster& raster, TextView target, const SaveOptions& options) {
  return options.spared.empty() ? filesBehindRaster(raster, target) : options.spared;
}

Grid WindowOf(const Grid& grid, const PixelWindow& window) {
  if (window.width == 0) return grid;
  const double cellWidth = grid.CellWidth(), cellHeight = grid.CellHeight();
  const double left = grid.extent.xmin + window.column * cellWidth, top = grid.extent.ymax - window.row * cellHeight;
  return {{left, top - window.height * cellHeight, left + window.width * cellWidth, top},
          window.width,
          window.height,
          grid.reference};
}

rstPixelType TypeWithRoom(rstPixelType type) { return type <= rstS8 ? rstS16 : type <= rstS16 ? rstS32 : rstF64; }

SaveOptions OptionsOf(IRasterStorageDef* storage) {
  SaveOptions options;
  if (!storage) return options;
  toviStorageCompression compression = toviStoreUncompressed;
  std::int32_t resampling = rstNearest;
  VARIANT_BOOL isTiled = VARIANT_TRUE;
  TileSize tiles{};
  storage->get_CompressionType(&compression);
  storage->get_CompressionQuality(&options.quality);
  storage->get_TileWidth(&tiles.width);
  storage->get_TileHeight(&tiles.height);
  storage->get_PyramidLevel(&options.pyramidLevels);
  storage->get_PyramidResampleType(&resampling);
  if (const auto later = Query<IRasterStorageDef2>(storage)) later->get_Tiled(&isTiled);
  if (compression != toviStoreUncompressed)
    options.compression = compression == toviStoreJPEG ? Compression::Jpeg : Compression::Lossless;
  if (!isTiled) tiles.width = 0;
  options.tiles = tiles;
  options.pyramidResampling = static_cast<rstResamplingTypes>(resampling);
  return options;
}

HRESULT SaveRaster(const Raster& raster, TextView path, const SaveOptions& options) {
  return Guard([&]() -> HRESULT {
    try {
      const std::string target = ToNative(path);
      const std::string driver = RasterWriter::DriverFor(options.format, target);
      // GDAL makes a variable of each band, of which readers see one.
      if (driver == "netCDF" && raster.BandCount() > 1 && !raster.Slices()) return SaveCube(raster, path, options);
      rstPixelType type = raster.view.pixelType;
      if (type == rstS8 && !RasterWriter::TakesSignedBytes(driver)) type = TypeWithRoom(type);
      if (IsComplex(type) && RasterWriter::IsPicture(driver)) type = rstF32;
      HRESULT result = SaveAs(raster, type, target, options);
      // Each has room for all values and more; formats have one, both or none.
      for (const rstPixelType wider : {TypeWithRoom(type), rstF32}) {
        const bool hasRoom = wider != rstF32 || PixelSize(type) <= 2;
        if (result != S_FALSE || !IsInteger(type) || !hasRoom) continue;
        result = Guard([&] { return SaveAs(raster, wider, target, options); });
        if (result != E_FAIL) continue;  // that is what drivers say of types that they lack
        ClearErrors();
        result = S_FALSE;
      }
      if (result == S_OK && options.pyramidLevels != 0)
        return BuildPyramids(String(path), options.pyramidLevels, options.pyramidResampling);
      return result == S_FALSE
                 ? ChainError(E_PIXEL_TYPE, path, {},
                              u"The format does not keep these pixels as they are. A file with the extension tif does.")
                 : result;
    } catch (const fs::filesystem_error& error) {
      return ChainError(ResultFromErrno(error.code().value()), path, {});
    }
  });
}

HRESULT OpenStandIn(const String& path, ComPtr<Raster>& out) {
  ComPtr<BasicRasterDataset> dataset;
  Variant type;
  RETURN_IF_FAILED(OpenRasterDataset(path, dataset));
  out = dataset->FullRaster();
  if (dataset->GetProperty(typeNote, &type) == S_OK && PixelTypeFromName(To<String>(type)) != rstUnknown) {
    out->view.pixelType = PixelTypeFromName(To<String>(type));
    out->view.noData = Variant();  // the old NoData value means nothing in the new type
  }
  return S_OK;
}

bool KeepsSensorPixels(TextView path) { return RasterWriter::DriverFor({}, ToNative(path)) == "GTiff"; }

bool CanSaveAs(TextView format) { return !RasterWriter::DriverFor(format, {}).empty(); }

}  // namespace tovi
