#include "platform/host/gdal/CompressedChunks.h"

#include <hdf5/serial/hdf5.h>
#include <libdeflate.h>

#include <array>
#include <bit>
#include <numeric>

namespace tovi {
namespace {

// If HDF5 was built without thread safety, it cannot be used here, because GDAL may be using it on another thread.
bool IsHdf5ThreadSafe() {
  hbool_t isSafe = false;
  return H5is_library_threadsafe(&isSafe) >= 0 && isSafe;
}

// Checks the filters, in the order of compression. Returns false unless they are deflate, or shuffle and deflate.
bool ReadFilters(hid_t layout, bool& isShuffled) {
  std::vector<H5Z_filter_t> filters;
  for (int i = 0; i < H5Pget_nfilters(layout); ++i) {
    std::array<unsigned, 8> values{};
    std::size_t count = values.size();
    unsigned flags = 0, configuration = 0;
    filters.push_back(
        H5Pget_filter2(layout, static_cast<unsigned>(i), &flags, &count, values.data(), 0, nullptr, &configuration));
  }
  isShuffled = filters.size() == 2 && filters[0] == H5Z_FILTER_SHUFFLE;
  return !filters.empty() && filters.back() == H5Z_FILTER_DEFLATE && filters.size() == (isShuffled ? 2 : 1);
}

// Undoes the shuffle filter, which stores the first bytes of all numbers, then all second bytes, and so on.
template <std::size_t size>
void Unshuffle(const std::uint8_t* from, std::size_t count, std::uint8_t* to) {
  for (std::size_t i = 0; i < count; ++i)
    for (std::size_t byte = 0; byte < size; ++byte) to[i * size + byte] = from[byte * count + i];
}

struct FreeUnpacker {
  void operator()(libdeflate_decompressor* unpacker) const { libdeflate_free_decompressor(unpacker); }
};

bool Inflate(const std::uint8_t* packed, std::size_t packedBytes, std::uint8_t* out, std::size_t bytes) {
  thread_local const std::unique_ptr<libdeflate_decompressor, FreeUnpacker> unpacker(libdeflate_alloc_decompressor());
  return unpacker &&
         libdeflate_zlib_decompress(unpacker.get(), packed, packedBytes, out, bytes, nullptr) == LIBDEFLATE_SUCCESS;
}

}  // namespace

std::unique_ptr<const CompressedChunks> CompressedChunks::Open(const std::string& file, const std::string& path,
                                                               const GDALMDArray& array) {
  static const bool isThreadSafe = IsHdf5ThreadSafe();
  const std::size_t numberSize = array.GetDataType().GetSize();
  if (!isThreadSafe || std::endian::native != std::endian::little) return nullptr;
  if (H5Fis_hdf5(file.c_str()) <= 0) return nullptr;
  std::unique_ptr<CompressedChunks> chunks(new CompressedChunks);
  chunks->m_file = H5Fopen(file.c_str(), H5F_ACC_RDONLY, H5P_DEFAULT);
  if (chunks->m_file < 0) return nullptr;
  chunks->m_array = H5Dopen2(chunks->m_file, path.c_str(), H5P_DEFAULT);
  if (chunks->m_array < 0) return nullptr;

  const hid_t layout = H5Dget_create_plist(chunks->m_array), type = H5Dget_type(chunks->m_array);
  std::vector<hsize_t> size(array.GetDimensionCount());
  unsigned options = 0;  // stays 0 if chunks at the edges of the array are compressed, too
  const bool isPlain =
      H5Pget_layout(layout) == H5D_CHUNKED && H5Pget_chunk_opts(layout, &options) >= 0 && options == 0 &&
      ReadFilters(layout, chunks->m_isShuffled) &&
      H5Pget_chunk(layout, static_cast<int>(size.size()), size.data()) == static_cast<int>(size.size());
  const bool isFloating = H5Tequal(type, H5T_IEEE_F32LE) > 0 || H5Tequal(type, H5T_IEEE_F64LE) > 0;
  const bool isInteger = H5Tget_class(type) == H5T_INTEGER && (numberSize == 1 || H5Tget_order(type) == H5T_ORDER_LE);
  const bool hasSameNumbers =
      H5Tget_size(type) == numberSize &&
      (GDALDataTypeIsFloating(array.GetDataType().GetNumericDataType()) ? isFloating : isInteger);
  H5Tclose(type);
  H5Pclose(layout);
  if (!isPlain || !hasSameNumbers || !std::ranges::equal(size, array.GetBlockSize())) return nullptr;
  chunks->m_chunkSize.assign(size.begin(), size.end());
  chunks->m_numberSize = numberSize;
  chunks->m_chunkBytes = std::accumulate(size.begin(), size.end(), numberSize, std::multiplies<>());
  return chunks;
}

CompressedChunks::~CompressedChunks() {
  H5Eset_auto2(H5E_DEFAULT, nullptr, nullptr);  // HDF5 reports errors again if it was closed at the end of the process
  if (m_array >= 0) H5Dclose(m_array);
  if (m_file >= 0) H5Fclose(m_file);
}

bool CompressedChunks::Read(const std::vector<GUInt64>& start, std::uint8_t* out) const {
  const std::vector<hsize_t> place(start.begin(), start.end());
  hsize_t packedBytes = 0;
  std::uint32_t skippedFilters = 0;
  // Deflate hardly enlarges any data, so a chunk that is much larger than its numbers is damaged.
  if (H5Dget_chunk_storage_size(m_array, place.data(), &packedBytes) < 0 || packedBytes == 0 ||
      packedBytes > 2 * m_chunkBytes + 64)
    return false;
  const auto packed = std::make_unique_for_overwrite<std::uint8_t[]>(packedBytes);
  if (H5Dread_chunk(m_array, H5P_DEFAULT, place.data(), &skippedFilters, packed.get()) < 0 || skippedFilters != 0)
    return false;
  if (!m_isShuffled || m_numberSize == 1) return Inflate(packed.get(), packedBytes, out, m_chunkBytes);
  const auto shuffled = std::make_unique_for_overwrite<std::uint8_t[]>(m_chunkBytes);
  if (!Inflate(packed.get(), packedBytes, shuffled.get(), m_chunkBytes)) return false;
  const std::size_t count = m_chunkBytes / m_numberSize;
  switch (m_numberSize) {
    case 2: Unshuffle<2>(shuffled.get(), count, out); break;
    case 4: Unshuffle<4>(shuffled.get(), count, out); break;
    case 8: Unshuffle<8>(shuffled.get(), count, out); break;
    default: return false;
  }
  return true;
}

}  // namespace tovi
