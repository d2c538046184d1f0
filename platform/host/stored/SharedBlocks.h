// Files often store their arrays in compressed blocks with a few columns and rows of many slices. Reading one slice
// unpacks all of them, so the unpacked blocks are kept here for reading slice after slice.
#pragma once

#include <gdal_priv.h>

#include <memory>
#include <mutex>
#include <string>
#include <vector>

#include "platform/runtime/Result.h"

namespace tovi {

class PartCache;
class CompressedChunks;

// The blocks of one array.
class SharedBlocks {
 public:
  // `path` is the array's path in the file.
  SharedBlocks(std::string file, std::string path, std::size_t xAxis, std::size_t yAxis);
  ~SharedBlocks();

  // Like GDALMDArray::Read, for `count` numbers on each axis from `start` on, in the array's own type.
  HRESULT Read(const GDALMDArray& array, const std::vector<GUInt64>& start, const std::vector<std::size_t>& count,
               std::uint8_t* out) const;

 private:
  using Place = std::vector<GUInt64>;  // on each axis of the array
  bool IsReadAgain(const Place& start, const std::vector<std::size_t>& count, const Place& blockSize) const;
  const CompressedChunks* ChunksOf(const GDALMDArray& array) const;
  struct Reading;
  HRESULT CopyBlock(const Reading& reading, std::size_t index, const CompressedChunks* compressed) const;

  const std::string m_file, m_path;
  const std::size_t m_xAxis, m_yAxis;
  const std::unique_ptr<PartCache> m_blocks;
  mutable std::mutex m_mutex;
  mutable Place m_lastStart;  // where the last read began
  mutable bool m_isReadBySlices = false;
  mutable std::once_flag m_looksForChunks;
  mutable std::unique_ptr<const CompressedChunks> m_chunks;  // null if only GDAL can read them
};

}  // namespace tovi
