#include "platform/pelmora/writing/SamePixels.h"

#include <cmath>
#include <numeric>

#include "platform/host/pixels/PixelRows.h"
#include "platform/host/rasters/DatasetInterfaces.h"
#include "platform/host/rasters/Tiles.h"
#include "platform/runtime/ErrorInfo.h"

namespace tovi {
namespace {

// On the dataset's own cells, wherever these lie on the map.
HRESULT OpenNative(const String& path, ComPtr<Raster>& out) {
  ComPtr<BasicRasterDataset> dataset;
  RETURN_IF_FAILED(OpenRasterDataset(path, dataset));
  out = dataset->FullRaster();
  out->view.grid = dataset->About().native;
  out->view.transform = nullptr;
  return S_OK;
}

bool AreSame(const PixelBlock& a, const PixelBlock& b, double rounding) {
  bool areSame = true;
  const std::int64_t parts = IsComplex(a.Type()) ? 2 : 1;
  VisitPixelType(RealPixelType(a.Type()), [&](auto tag) {
    using Number = decltype(tag);
    const auto isSame = [&](Number one, Number other) {
      return one == other || (std::is_floating_point_v<Number> && std::fabs(one - other) <= rounding * std::fabs(one));
    };
    for (std::int32_t band = 0; band < a.Bands(); ++band) {
      const BitMask validA = a.Mask(band), validB = b.Mask(band);
      const Number *one = a.Pixels<Number>(band), *other = b.Pixels<Number>(band);
      for (std::int64_t i = 0; i < a.Count() && areSame; ++i, one += parts, other += parts) {
        areSame = validA.IsValid(i) == validB.IsValid(i);
        if (validA.IsValid(i))
          areSame = areSame && isSame(one[0], other[0]) && isSame(one[parts - 1], other[parts - 1]);
      }
    }
  });
  return areSame;
}

}  // namespace

HRESULT HaveSamePixels(const String& original, const String& copy, double rounding) {
  ComPtr<Raster> first, second;
  RETURN_IF_FAILED(OpenNative(original, first));
  RETURN_IF_FAILED(OpenNative(copy, second));
  const Grid &own = first->view.grid, &other = second->view.grid;
  if (own.columns != other.columns || own.rows != other.rows || first->BandCount() > second->BandCount())
    return S_FALSE;
  std::vector<std::int32_t> bands(static_cast<std::size_t>(first->BandCount()));
  std::iota(bands.begin(), bands.end(), 0);
  second = second->WithBands(bands);
  const rstPixelType type = first->view.pixelType;
  // Threads compare different tiles of the copy, each of which is decoded once.
  const auto compare = [&](std::int32_t column, std::int32_t row, PixelBlock& block) -> FinishTile {
    const auto same = PixelBlock::ForReading(block.Width(), block.Height(), block.Bands(), type);
    // The reason is known on this thread only, so a failure is none of the results that another one may take.
    if (const HRESULT result = second->Read(column, row, *same); Failed(result)) throw ResultError(result);
    const HRESULT result = AreSame(block, *same, rounding) ? S_OK : E_ABORT;
    return [result] { return result; };
  };
  const HRESULT result = PrepareTiles(*first, {}, type, BlocksOf(*second, {1024, 256}), compare);
  return result == E_ABORT ? S_FALSE : result;
}

}  // namespace tovi
