// A dataset that stands twice on each level of a chain would be computed 2^levels times for one block.
#pragma once

#include "platform/host/rasters/Raster.h"

namespace tovi {

// Stands around a read into a new block that nobody will change. All who read the same pixels so share one block, and
// stored numbers may come in their own, narrower type, as whoever computes with them widens them anyway.
//
//   SharedRead read(block);
//   RETURN_IF_FAILED(raster.Read(column, row, *block));
//   block = read.Pixels();
class SharedRead : NotCopied {
 public:
  explicit SharedRead(const ComPtr<PixelBlock>& block) noexcept;
  ~SharedRead();

  const ComPtr<PixelBlock>& Pixels() const { return m_kept ? m_kept : m_block; }

  // The one around the read of this block, for the first who asks: reads inside that read may use the block as their
  // own.
  static SharedRead* Of(const PixelBlock& block) noexcept;
  void Answer(const ComPtr<PixelBlock>& kept) { m_kept = kept; }

 private:
  const ComPtr<PixelBlock>& m_block;  // may be made after this
  ComPtr<PixelBlock> m_kept;
  SharedRead* const m_outer;
};

// What the dataset's ReadPixels gives. Of a dataset with several readers the last block is kept until the thread's
// outermost call ends, and answers the same request again. With `shared`, nobody changes the block later.
HRESULT ComputeOnce(BasicRasterDataset& dataset, std::int64_t column, std::int64_t row, const Raster& raster,
                    PixelBlock& block, SharedRead* shared);

}  // namespace tovi
