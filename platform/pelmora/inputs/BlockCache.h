// Blocks that a function has computed and may be asked for again.
#pragma once

#include <list>

#include "platform/host/rasters/PixelKey.h"
#include "platform/parallel/FunctionRef.h"
#include "platform/pelmora/inputs/Input.h"
#include "platform/runtime/UsableMemory.h"

namespace tovi {

// Keeps the blocks that were used last, up to a number of bytes. A member of a function; serves any number of readers.
class BlockCache {
 public:
  // `blocks` keeps the search short where blocks are small.
  explicit BlockCache(std::size_t bytes, std::size_t blocks = 256)
      : m_mostBytes(MemoryUpTo(bytes)), m_mostBlocks(blocks) {}

  // Fills `out` from a kept block that holds the same pixels, also as a part. Otherwise `compute` fills a block of the
  // same shape, which is kept unless that failed. No lock is held meanwhile, so two readers may compute the same.
  HRESULT Read(const Request& request, PixelBlock& out, FunctionRef<HRESULT(PixelBlock&)> compute) const;
  void Clear() const;  // readers that are at work go on

 private:
  ComPtr<PixelBlock> Find(const KeptPixels& wanted, const PixelBlock& shape, CellOffset& window) const;
  void Keep(KeptPixels entry) const;

  const std::size_t m_mostBytes, m_mostBlocks;
  mutable std::mutex m_mutex;
  mutable std::list<KeptPixels> m_entries;  // the last used one first; their pixels never change
  mutable std::size_t m_bytes = 0;
};

}  // namespace tovi
