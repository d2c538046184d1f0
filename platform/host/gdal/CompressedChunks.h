// Reads compressed chunks of netCDF and HDF5 files. The HDF5 library decompresses only one at a time in the whole
// process; here each thread decompresses its own.
#pragma once

#include <gdal_priv.h>

#include <memory>
#include <string>
#include <vector>

#include "platform/runtime/NotCopied.h"

namespace tovi {

// The chunks of one array. Thread-safe.
class CompressedChunks : NotCopied {
 public:
  // Returns null unless all chunks are compressed in the usual way: by deflate, with or without shuffling. `path` is
  // the path of the array in the file.
  static std::unique_ptr<const CompressedChunks> Open(const std::string& file, const std::string& path,
                                                      const GDALMDArray& array);
  ~CompressedChunks();

  // The size of each chunk, which may extend beyond the array.
  const std::vector<std::size_t>& Size() const { return m_chunkSize; }  // in each dimension
  std::size_t Bytes() const { return m_chunkBytes; }                    // of a decompressed chunk
  // Reads all numbers of the chunk that begins at `start`, including those beyond the array's end. Returns false if the
  // chunk is missing or damaged; the HDF5 library then returns the fill value or an error.
  bool Read(const std::vector<GUInt64>& start, std::uint8_t* out) const;

 private:
  CompressedChunks() = default;

  std::int64_t m_file = -1, m_array = -1;  // HDF5 identifiers
  std::vector<std::size_t> m_chunkSize;
  std::size_t m_numberSize = 0, m_chunkBytes = 0;
  bool m_isShuffled = false;
};

}  // namespace tovi
