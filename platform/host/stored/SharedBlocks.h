// Files often keep their arrays in compressed blocks that hold a few columns and rows of many slices. Reading one slice
// unpacks all of them, so whoever reads slice after slice finds the unpacked blocks here.
#pragma once

#include <gdal_priv.h>

#include <memory>
#include <mutex>
#include <vector>

#include "platform/runtime/Result.h"

namespace tovi {

class KeptParts;

// Of one array.
class SharedBlocks {
 public:
  SharedBlocks(std::size_t xAxis, std::size_t yAxis);
  ~SharedBlocks();

  // Like GDALMDArray::Read of `count` numbers on each axis from `start` on, in the array's own type.
  HRESULT Read(const GDALMDArray& array, const std::vector<GUInt64>& start, const std::vector<std::size_t>& count,
               std::uint8_t* out) const;

 private:
  using Place = std::vector<GUInt64>;  // on each axis of the array
  bool IsReadAgain(const Place& start, const std::vector<std::size_t>& count, const Place& blockSize) const;

  const std::size_t m_xAxis, m_yAxis;
  const std::unique_ptr<KeptParts> m_blocks;
  mutable std::mutex m_mutex;
  mutable Place m_last;  // where the last read began
  mutable bool m_isReadBySlices = false;
};

}  // namespace tovi
