// Blocks that a function has computed and may be asked for again.
#pragma once

#include <list>

#include "platform/host/rasters/PixelKey.h"
#include "platform/parallel/FunctionRef.h"
#include "platform/runtime/UsableMemory.h"
#include "platform/toolkit/inputs/Input.h"

namespace tovi {

// Contains the most recently used blocks, up to a number of bytes. Functions have it as a member. It is thread-safe.
class BlockCache {
 public:
  // `blocks` limits the number of entries, so that the search is fast if blocks are small.
  explicit BlockCache(std::size_t bytes, std::size_t blocks = 256)
      : m_mostBytes(MemoryUpTo(bytes)), m_mostBlocks(blocks) {}

  // Fills `out` from a cached block that contains its pixels. Otherwise, `compute` fills a block of the same shape,
  // which is cached unless that failed. No lock is held meanwhile, so two readers may compute the same block.
  HRESULT Read(const Request& request, PixelBlock& out, FunctionRef<HRESULT(PixelBlock&)> compute) const;
  void Clear() const;  // does not disturb reads in progress

 private:
  ComPtr<PixelBlock> Find(const CachedPixels& wanted, const PixelBlock& shape, CellOffset& window) const;
  void Insert(CachedPixels entry) const;

  const std::size_t m_mostBytes, m_mostBlocks;
  mutable std::mutex m_mutex;
  mutable std::list<CachedPixels> m_entries;  // the last used one first; their pixels never change
  mutable std::size_t m_bytes = 0;
};

}  // namespace tovi
