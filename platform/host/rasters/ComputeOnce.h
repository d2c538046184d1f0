// Avoids computing a block repeatedly: a dataset used twice on each level of a chain would be computed 2^levels times.
#pragma once

#include "platform/host/rasters/Raster.h"

namespace tovi {

// Put this around a read into a new block that nobody will modify. Callers that read the same pixels then share one
// block. Stored values may come in their own, narrower type, since callers widen them anyway.
//
//   SharedRead read(block);
//   RETURN_IF_FAILED(raster.Read(column, row, *block));
//   block = read.Pixels();
class SharedRead : NotCopied {
 public:
  explicit SharedRead(const ComPtr<PixelBlock>& block) noexcept;
  ~SharedRead();

  const ComPtr<PixelBlock>& Pixels() const { return m_kept ? m_kept : m_block; }

  // Returns the SharedRead around the read of this block, but only once: nested reads may use the block as their own.
  static SharedRead* Of(const PixelBlock& block) noexcept;
  void Answer(const ComPtr<PixelBlock>& kept) { m_kept = kept; }

 private:
  const ComPtr<PixelBlock>& m_block;  // may be assigned after construction
  ComPtr<PixelBlock> m_kept;
  SharedRead* const m_outer;
};

// Returns what the dataset's ReadPixels does. If the dataset has several readers, the last block is cached until the
// thread's outermost call ends, and serves the same request again. Pass `shared` if nobody modifies the block later.
HRESULT ComputeOnce(BasicRasterDataset& dataset, std::int64_t column, std::int64_t row, const Raster& raster,
                    PixelBlock& block, SharedRead* shared);

}  // namespace tovi
