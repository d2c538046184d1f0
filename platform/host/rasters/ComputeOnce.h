// Avoids computing a block repeatedly: a dataset used twice on each level of a chain would be computed 2^levels times.
#pragma once

#include "platform/host/rasters/Raster.h"

namespace tovi {

// Put this around a read into a new block that nobody will modify. Callers that read the same pixels then share one
// block. Its type may be narrower than that of the new block, if it contains stored values.
//
//   SharedRead read(block);
//   RETURN_IF_FAILED(raster.Read(column, row, *block));
//   block = read.Pixels();
class SharedRead : NotCopied {
 public:
  explicit SharedRead(const ComPtr<PixelBlock>& block) noexcept;
  ~SharedRead();

  // Returns the shared block if there is one, else the new block.
  const ComPtr<PixelBlock>& Pixels() const { return m_shared ? m_shared : m_block; }

  // Returns the SharedRead around the read of this block; null if there is none. Only the first call returns it, since
  // a function may read its input into the same block, and then modify it.
  static SharedRead* Claim(const PixelBlock& block) noexcept;
  void Share(const ComPtr<PixelBlock>& pixels) { m_shared = pixels; }  // instead of filling the new block

 private:
  const ComPtr<PixelBlock>& m_block;  // may be assigned after construction
  ComPtr<PixelBlock> m_shared;
  SharedRead* const m_outer;
};

// Calls the dataset's ReadPixels. If the dataset has several readers, the last block is cached until the thread's
// outermost call ends, and reused if the same pixels are requested again. Pass `shared` if nobody modifies the block
// later.
HRESULT ComputeOnce(BasicRasterDataset& dataset, std::int64_t column, std::int64_t row, const Raster& raster,
                    PixelBlock& block, SharedRead* shared);

}  // namespace tovi
