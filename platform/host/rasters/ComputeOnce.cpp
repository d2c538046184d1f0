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

thread_local SharedRead* nextShared = nullptr;
thread_local int depth = 0;
thread_local std::map<std::uint64_t, Computed> lastBlocks;  // by the serial number of their dataset

struct Nesting {
  Nesting() noexcept { ++depth; }
  ~Nesting() {
    if (--depth == 0) lastBlocks.clear();
  }
};

// Fills the block from pixels of the same dataset that are kept already, also from a part of them.
bool TakeFrom(const Computed& last, const Computed& wanted, PixelBlock& block, SharedRead* shared) {
  const PixelBlock& kept = *last.pixels;
  if (kept.Type() != block.Type() || kept.Bands() != block.Bands() || kept.SeriesLength() != block.SeriesLength())
    return false;
  const std::int64_t left = wanted.place.column - last.place.column, top = wanted.place.row - last.place.row;
  if (left < 0 || top < 0 || left + block.Width() > kept.Width() || top + block.Height() > kept.Height() ||
      !(last.key == wanted.key))
    return false;
  if (shared && kept.Width() == block.Width() && kept.Height() == block.Height()) {
    shared->Answer(last.pixels);
    return true;
  }
  CopyWindow(kept, static_cast<std::int32_t>(left), static_cast<std::int32_t>(top), block, 0, 0, block.Width(),
             block.Height());
  return true;
}

}  // namespace

SharedRead::SharedRead(const ComPtr<PixelBlock>& block) noexcept
    : m_block(block), m_outer(std::exchange(nextShared, this)) {}
SharedRead::~SharedRead() { nextShared = m_outer; }

SharedRead* SharedRead::Of(const PixelBlock& block) noexcept {
  return nextShared && nextShared->m_block.Get() == &block ? std::exchange(nextShared, nullptr) : nullptr;
}

HRESULT ComputeOnce(BasicRasterDataset& dataset, std::int64_t column, std::int64_t row, const Raster& raster,
                    PixelBlock& block, SharedRead* shared) {
  const Nesting nesting;
  if (!dataset.hasSeveralReaders) return dataset.ReadPixels(column, row, raster, block);
  const std::uint64_t serial = dataset.About().serial;
  Computed wanted{PixelKey(raster.view), {column, row}, nullptr};
  if (const auto last = lastBlocks.find(serial);
      last != lastBlocks.end() && TakeFrom(last->second, wanted, block, shared))
    return S_OK;
  if (const HRESULT result = dataset.ReadPixels(column, row, raster, block); result != S_OK) return result;
  if (shared) {
    wanted.pixels = &block;
  } else {
    wanted.pixels =
        PixelBlock::ForReading(block.Width(), block.Height(), block.Bands(), block.Type(), block.SeriesLength());
    CopyWindow(block, 0, 0, *wanted.pixels, 0, 0, block.Width(), block.Height());
  }
  lastBlocks.insert_or_assign(serial, std::move(wanted));
  return S_OK;
}

}  // namespace tovi
