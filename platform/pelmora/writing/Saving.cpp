#include "platform/pelmora/writing/Saving.h"

#include "platform/host/datasets/StorageDef.h"
#include "platform/host/gdal/GdalSetup.h"
#include "platform/host/pixels/PixelRows.h"
#include "platform/host/rasters/DatasetInterfaces.h"
#include "platform/host/rasters/SharedClasses.h"
#include "platform/host/rasters/Workspace.h"
#include "platform/host/stored/Pyramids.h"
#include "platform/pelmora/writing/CubeWriter.h"
#include "platform/pelmora/writing/FileFormat.h"
#include "platform/pelmora/writing/RasterWriter.h"
#include "platform/runtime/ErrorInfo.h"
#include "platform/runtime/Files.h"

namespace tovi {

decltype(filesBehindRaster) filesBehindRaster;
decltype(holdsSingles) holdsSingles;
decltype(showRadarPixels) showRadarPixels;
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

namespace {

HRESULT SaveChain(const Raster& raster, TextView path) {
  const auto chain = Query<ITemporaryDataset>(raster.view.Dataset());
  if (!chain || !raster.ShowsWholeDataset())
    return ChainError(E_INVALIDARG, path, {}, u"A chain keeps neither pixels nor a choice of bands, cells or slices.");
  const ClassesInMosaics classes;  // what is saved is opened again, and may be fit for nothing else
  ComPtr<IWorkspace> folder;
  ComPtr<IDataset> saved;
  RETURN_IF_FAILED(OpenFolderWorkspace(FolderOf(FullPath(path)), folder));
  return chain->MakePermanentAs(String(FileOf(path)).c_str(), folder, nullptr, &saved);
}

}  // namespace

HRESULT SaveRaster(const Raster& given, TextView path, const SaveOptions& options) {
  const GdalUse gdal{GdalUse::IfThere()};
  if (!gdal) return E_CANCELLED;
  return Guard([&]() -> HRESULT {
    try {
      if (IsFunctionDatasetFile(path)) return SaveChain(given, path);
      const ComPtr<Raster> copy = given.Copy();
      const Raster& raster = *copy;
      // Who looks at a map, or at a part of it, wants to keep what he sees.
      if (given.view.sparesCodes && options.window.width == 0 && given.ShowsWholeDataset())
        ShowSensorPixels(path, copy->view);
      const std::string target = ToNative(path);
      const FileFormat format(options.format, target);
      rstPixelType type = raster.view.pixelType;
      CheckTarget(target, format, type);
      if (format.Is("netCDF")) return SaveCube(raster, path, options);
      if (type == rstS8 && !format.TakesSignedBytes()) type = TypeWithRoom(type);
      if (IsComplex(type) && format.IsPicture()) type = rstF32;
      HRESULT result = WriteRaster(raster, type, target, options);
      // Each has room for all values and more; formats have one, both or none.
      for (const rstPixelType wider : {TypeWithRoom(type), rstF32}) {
        const bool hasRoom = wider != rstF32 || PixelSize(type) <= 2;
        if (result != S_FALSE || !IsInteger(type) || !hasRoom) continue;
        result = Guard([&] { return WriteRaster(raster, wider, target, options); });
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
    } catch (const std::filesystem::filesystem_error& error) {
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

void ShowSensorPixels(TextView path, RasterView& view) {
  if (FileFormat({}, ToNative(path)).Is("GTiff")) showRadarPixels(view);
}

bool CanSaveAs(TextView format) { return !FileFormat(format, {}).Driver().empty(); }

}  // namespace tovi
