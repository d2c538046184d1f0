#include "platform/host/rasters/ComputeOnce.h"

#include "platform/host/pixels/PixelRows.h"
#include "platform/host/rasters/PixelKey.h"

namespace tovi {
namespace {

thread_local SharedRead* unclaimedRead = nullptr;  // the innermost one, until the read of its block claims it
thread_local int nestedCalls = 0;                  // of ComputeOnce
thread_local std::map<std::uint64_t, CachedPixels> lastBlocks;  // by the dataset's serial number

struct NestingCounter {
  NestingCounter() noexcept { ++nestedCalls; }
  ~NestingCounter() {
    if (--nestedCalls == 0) lastBlocks.clear();
  }
};

// Fills the block from cached pixels of the same dataset, if they contain it. Returns false if not. Both grids must be
// equal, and not only their cells, since a function's results may depend on its reader's grid.
bool ReuseCached(const CachedPixels& last, const CachedPixels& wanted, PixelBlock& block, SharedRead* shared) {
  const std::optional<CellOffset> window = last.Find(wanted, block);
  if (!window || !(last.key == wanted.key)) return false;
  const PixelBlock& cached = *last.pixels;
  if (shared && cached.Width() == block.Width() && cached.Height() == block.Height()) {
    shared->Share(last.pixels);
    return true;
  }
  CopyWindow(cached, static_cast<std::int32_t>(window->column), static_cast<std::int32_t>(window->row), block,
             /*column=*/0, /*row=*/0, block.Width(), block.Height());
  return true;
}

}  // namespace

SharedRead::SharedRead(const ComPtr<PixelBlock>& block) noexcept
    : m_block(block), m_outer(std::exchange(unclaimedRead, this)) {}
SharedRead::~SharedRead() { unclaimedRead = m_outer; }

SharedRead* SharedRead::Claim(const PixelBlock& block) noexcept {
  return unclaimedRead && unclaimedRead->m_block.Get() == &block ? std::exchange(unclaimedRead, nullptr) : nullptr;
}

HRESULT ComputeOnce(BasicRasterDataset& dataset, std::int64_t column, std::int64_t row, const Raster& raster,
                    PixelBlock& block, SharedRead* shared) {
  const NestingCounter nesting;
  if (!dataset.hasSeveralReaders) return dataset.ReadPixels(column, row, raster, block);
  const std::uint64_t serial = dataset.About().serial;
  CachedPixels wanted{PixelKey(raster.view), {column, row}, /*pixels=*/nullptr};
  if (const auto last = lastBlocks.find(serial);
      last != lastBlocks.end() && ReuseCached(last->second, wanted, block, shared))
    return S_OK;
  if (const HRESULT result = dataset.ReadPixels(column, row, raster, block); result != S_OK) return result;
  if (shared) {
    wanted.pixels = &block;
  } else {
    wanted.pixels =
        PixelBlock::ForReading(block.Width(), block.Height(), block.Bands(), block.Type(), block.SeriesLength());
    CopyWindow(block, 0, 0, *wanted.pixels, 0, 0, block.Width(), block.Height());  // all of it
  }
  lastBlocks.insert_or_assign(serial, std::move(wanted));
  return S_OK;
}

}  // namespace tovi
