// The chunks of a netCDF or HDF5 file as they lie there. The library of these files unpacks one at a time for the whole
// process; here each thread unpacks its own.
#pragma once

#include <gdal_priv.h>

#include <memory>
#include <string>
#include <vector>

#include "platform/runtime/NotCopied.h"

namespace tovi {

// Of one array, for any thread.
class PackedChunks : NotCopied {
 public:
  // Null unless all of its chunks are packed in the usual way, which are most by far: deflated, and shuffled or not.
  // The array is named by its path in the file.
  static std::unique_ptr<const PackedChunks> Open(const std::string& file, const std::string& path,
                                                  const GDALMDArray& array);
  ~PackedChunks();

  // Of each chunk, which may be longer than the array.
  const std::vector<std::size_t>& Size() const { return m_size; }  // on each axis
  std::size_t Bytes() const { return m_bytes; }
  // All numbers of the chunk that begins at `start`, also those beyond the array's end. False when the file lacks the
  // chunk, or it is damaged: the file's library knows what stands there, or what to say.
  bool Read(const std::vector<GUInt64>& start, std::uint8_t* out) const;

 private:
  PackedChunks() = default;

  std::int64_t m_file = -1, m_array = -1;  // the library's own numbers
  std::vector<std::size_t> m_size;
  std::size_t m_numberSize = 0, m_bytes = 0;
  bool m_isShuffled = false;
};

}  // namespace tovi
