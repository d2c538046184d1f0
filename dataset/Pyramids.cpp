// A function dataset has no pixels to reduce: its pyramids are those of the stored rasters that its chain reads.
#include "platform/host/stored/Pyramids.h"

#include <set>

#include "dataset/FunctionRasterDataset.h"
#include "platform/runtime/Files.h"

namespace tovi {
namespace {

// How often a grid is halved until it fits into the size.
std::int32_t LevelsDownTo(const Grid& grid, const PointPair& size) {
  std::int32_t levels = 0;
  while ((grid.columns >> levels) > size.x || (grid.rows >> levels) > size.y) ++levels;
  return levels;
}

}  // namespace

HRESULT FunctionRasterDataset::get_MaximumPyramidLevel(std::int32_t* out) {
  return m_info ? m_info->get_MaximumPyramidLevel(out) : BasicRasterDataset::get_MaximumPyramidLevel(out);
}
HRESULT FunctionRasterDataset::get_FirstPyramidLevel(std::int32_t* out) {
  return m_info ? m_info->get_FirstPyramidLevel(out) : BasicRasterDataset::get_FirstPyramidLevel(out);
}
HRESULT FunctionRasterDataset::get_PyramidResamplingMethod(std::int32_t* out) {
  return m_info ? m_info->get_PyramidResamplingType(out) : Answer(-1, out);
}
HRESULT FunctionRasterDataset::get_Present(VARIANT_BOOL* out) {
  std::int32_t levels = 0;
  RETURN_IF_FAILED(get_MaximumPyramidLevel(&levels));
  return Answer(ToVariantBool(levels > 0), out);
}

HRESULT FunctionRasterDataset::put_MinimumSize(IPnt* size) {
  const PointPair wanted = CoordsOf(size);
  if (!(wanted.x >= 1 && wanted.y >= 1)) return E_INVALIDARG;
  m_minimumPyramidSize = wanted;
  return S_OK;
}
HRESULT FunctionRasterDataset::get_MinimumSize(IPnt** out) {
  return Guard([&] { return HandOut(Make<Pnt>(m_minimumPyramidSize.x, m_minimumPyramidSize.y), out); });
}

// Each file once. Nothing can be written beside pixels in memory or those of a service.
HRESULT FunctionRasterDataset::ForStoredRasters(const std::function<HRESULT(const BasicRasterDataset&)>& use) {
  return Guard([&]() -> HRESULT {
    ComPtr<IArray> members;
    RETURN_IF_FAILED(get_MemberDatasets(&members));
    std::set<String> done;
    for (const ComPtr<IUnknown>& member : ElementsOf(members)) {
      const auto raster = member.Query<BasicRasterDataset>();
      const String& path = raster->About().path;
      if (FileExists(path) && done.insert(path).second) RETURN_IF_FAILED(use(*raster));
    }
    return S_OK;
  });
}

HRESULT FunctionRasterDataset::Create() {
  return ForStoredRasters([&](const BasicRasterDataset& raster) {
    const Description& about = raster.About();
    return tovi::BuildPyramids(about.path, LevelsDownTo(about.native, m_minimumPyramidSize),
                               about.hasMeans ? rstBilinear : rstNearest);
  });
}

HRESULT FunctionRasterDataset::Build(std::int32_t levels, std::int32_t resampling) {
  RETURN_IF_FAILED(ForStoredRasters([&](const BasicRasterDataset& raster) {
    return tovi::BuildPyramids(raster.About().path, levels, static_cast<rstResamplingTypes>(resampling));
  }));
  return Update();
}

HRESULT FunctionRasterDataset::DeletePyramids() {
  RETURN_IF_FAILED(
      ForStoredRasters([](const BasicRasterDataset& raster) { return tovi::DeletePyramids(raster.About().path); }));
  return Update();
}

HRESULT FunctionRasterDataset::BuildAs(IRasterStorageDef* storage) {
  if (!storage) return E_INVALIDARG;
  std::int32_t levels = 0, resampling = rstNearest;
  RETURN_IF_FAILED(storage->get_PyramidLevel(&levels));
  RETURN_IF_FAILED(storage->get_PyramidResampleType(&resampling));
  return Build(levels, resampling);
}

// What the dataset does not know stays as a new definition has it.
HRESULT FunctionRasterDataset::get_StorageDef(IRasterStorageDef** out) {
  return Guard([&] {
    const ComPtr<IRasterStorageDef2> storage = MakeStorageDef();
    std::int32_t levels = 0, resampling = rstNearest;
    get_MaximumPyramidLevel(&levels);
    get_PyramidResamplingMethod(&resampling);
    storage->put_TileWidth(m_about.blockWidth);
    storage->put_TileHeight(m_about.blockHeight);
    storage->put_PyramidLevel(levels);
    storage->put_PyramidResampleType(resampling);
    return HandOut(storage, out);
  });
}

}  // namespace tovi
