#include "platform/host/rasters/ComputeOnce.h"

#include <map>

#include "platform/host/pixels/PixelRows.h"
#include "platform/host/rasters/PixelKey.h"

namespace tovi {
namespace {

struct Computed {
  PixelKey key;
  CellOffset place;
  ComPtr<PixelBlock> pixels;
};

thread_local int depth = 0;
thread_local std::map<std::uint64_t, Computed> lastBlocks;  // by the serial number of their dataset

struct Nesting {
  Nesting() noexcept { ++depth; }
  ~Nesting() {
    if (--depth == 0) lastBlocks.clear();
  }
};

bool HaveSameShape(const PixelBlock& a, const PixelBlock& b) {
  return a.Width() == b.Width() && a.Height() == b.Height() && a.Bands() == b.Bands() && a.Type() == b.Type() &&
         a.SeriesLength() == b.SeriesLength();
}

}  // namespace

HRESULT ComputeOnce(BasicRasterDataset& dataset, std::int64_t column, std::int64_t row, const Raster& raster,
                    PixelBlock& block) {
  const Nesting nesting;
  if (!dataset.hasSeveralReaders) return dataset.ReadPixels(column, row, raster, block);
  const std::uint64_t serial = dataset.About().serial;
  Computed wanted{PixelKey(raster.view), {column, row}, nullptr};
  if (const auto found = lastBlocks.find(serial); found != lastBlocks.end()) {
    const Computed& last = found->second;
    if (last.place == wanted.place && HaveSameShape(*last.pixels, block) && last.key == wanted.key)
      return Convert(*last.pixels, block);
  }
  if (const HRESULT result = dataset.ReadPixels(column, row, raster, block); result != S_OK) return result;
  wanted.pixels = PixelBlock::Create(block.Width(), block.Height(), block.Bands(), block.Type(), block.SeriesLength());
  RETURN_IF_FAILED(Convert(block, *wanted.pixels));
  lastBlocks.insert_or_assign(serial, std::move(wanted));
  return S_OK;
}

}  // namespace tovi
