/*
 * Reads a box of an array block by block, so that blocks unpacked for one slice can serve the
 * next. Read hands the box straight to GDAL if the blocks are too big, or if neither
 * CompressedChunks nor earlier reads promise a gain. Otherwise CopyBlock handles one block per
 * index: CompressedChunks reads in parallel, and what it cannot read goes to GDAL, one block after
 * another. IsReadAgain remembers under a mutex where the last read began, which helps decide
 * whether blocks go through the cache.
 */
#include "platform/host/stored/SharedBlocks.h"

#include <cerrno>
#include <cstring>

#include "platform/host/gdal/CompressedChunks.h"
#include "platform/parallel/PartCache.h"
#include "platform/parallel/Threads.h"
#include "platform/runtime/UsableMemory.h"

namespace tovi {
namespace {

// The size stays with the numbers because blocks from both readers share one cache: those of
// CompressedChunks have the full size, those of GDAL end with the array.
struct Block {
  std::unique_ptr<std::uint8_t[]> numbers;
  std::vector<std::size_t> count;  // on each axis
};

// A contiguous box of an array; the last axis varies fastest.
struct Box {
  std::vector<GUInt64> start;
  std::vector<std::size_t> count;

  std::size_t Numbers() const {
    std::size_t numbers = 1;
    for (const std::size_t length : count) numbers *= length;
    return numbers;
  }
};

// GDAL can fail without an error if there is no memory.
HRESULT ReadNumbers(const GDALMDArray& array, const Box& box, std::uint8_t* out) {
  // An ENOMEM left over from an earlier call would otherwise turn any failure into a lack of
  // memory.
  errno = 0;
  if (array.Read(box.start.data(), box.count.data(), nullptr, nullptr, array.GetDataType(), out)) return S_OK;
  return errno == ENOMEM ? E_OUTOFMEMORY : E_FAIL;
}

// Copies the intersection of two boxes, from `axis` on.
void CopyCommon(const Box& from, const std::uint8_t* source, const Box& to, std::uint8_t* target, std::size_t axis,
                std::size_t numberSize) {
  const GUInt64 first = std::max(from.start[axis], to.start[axis]);
  const GUInt64 end = std::min(from.start[axis] + from.count[axis], to.start[axis] + to.count[axis]);
  // Boxes that do not meet must leave here, since the unsigned `end - first` below would wrap
  // around.
  if (first >= end) return;
  const auto stepOf = [&](const Box& box) {
    std::size_t step = numberSize;
    for (std::size_t i = axis + 1; i < box.count.size(); ++i) step *= box.count[i];
    return step;
  };
  const std::size_t sourceStep = stepOf(from), targetStep = stepOf(to);
  // If the source covers 0 to 10 on this axis and the target 4 to 12, the common part is 4 to 10:
  // the source skips 4 steps and the target none.
  source += (first - from.start[axis]) * sourceStep;
  target += (first - to.start[axis]) * targetStep;
  if (axis + 1 == from.count.size()) {
    std::memcpy(target, source, (end - first) * numberSize);
    return;
  }
  for (GUInt64 i = first; i < end; ++i, source += sourceStep, target += targetStep)
    CopyCommon(from, source, to, target, axis + 1, numberSize);
}

}  // namespace

SharedBlocks::SharedBlocks(std::string file, std::string path, std::size_t xAxis, std::size_t yAxis)
    : m_file(std::move(file)),
      m_path(std::move(path)),
      m_xAxis(xAxis),
      m_yAxis(yAxis),
      m_blocks(std::make_unique<PartCache>()) {}
// Defined here because the unique pointers need the complete types PartCache and CompressedChunks,
// which the header only declares.
SharedBlocks::~SharedBlocks() = default;

const CompressedChunks* SharedBlocks::ChunksOf(const GDALMDArray& array) const {
  // The first array decides for the lifetime of the object, and a null result is kept too.
  // Concurrent callers wait until the search is over.
  std::call_once(m_looksForChunks, [&] { m_chunks = CompressedChunks::Open(m_file, m_path, array); });
  return m_chunks.get();
}

// Whether slices are read one by one from the same block. Only then does it pay to keep blocks.
bool SharedBlocks::IsReadAgain(const Place& start, const std::vector<std::size_t>& count,
                               const Place& blockSize) const {
  bool isPart = false, isSameBlock = true, isSamePlace = true;
  const std::lock_guard lock(m_mutex);
  for (std::size_t axis = 0; axis < start.size(); ++axis) {
    if (axis == m_xAxis || axis == m_yAxis) continue;
    isPart = isPart || count[axis] < blockSize[axis];
    if (m_lastStart.empty()) continue;
    // With 10 slices in a block, a read at 3 and then one at 4 share block 0 but differ in place,
    // so the array counts as read by slices from then on. Repeating slice 3, or going from 9 to
    // 10, does not suffice.
    isSameBlock = isSameBlock && m_lastStart[axis] / blockSize[axis] == start[axis] / blockSize[axis];
    isSamePlace = isSamePlace && m_lastStart[axis] == start[axis];
  }
  if (!isPart) return false;
  m_isReadBySlices = m_isReadBySlices || (!m_lastStart.empty() && isSameBlock && !isSamePlace);
  m_lastStart = start;
  return m_isReadBySlices;
}

// A call of Read that needs these blocks.
struct SharedBlocks::Reading {
  const GDALMDArray& array;
  const Place& start;
  const std::vector<std::size_t>& count;
  const Place& blockSize;
  const std::vector<std::size_t>& blocksOnAxis;  // number of blocks on each axis
  const bool isReadAgain;
  std::uint8_t* const out;
};

// Copies the wanted part of a block. Without `compressed`, GDAL reads the block, and its arrays are not thread-safe.
HRESULT SharedBlocks::CopyBlock(const Reading& reading, std::size_t index, const CompressedChunks* compressed) const {
  const auto& [array, start, count, blockSize, blocksOnAxis, isReadAgain, out] = reading;
  const auto& dimensions = array.GetDimensions();
  const std::size_t numberSize = array.GetDataType().GetSize();
  Box box{Place(start.size()), std::vector<std::size_t>(start.size())};
  std::size_t blockNumber = 0, blocksPerStep = 1;  // the step leads to the next block on the axis
  // whether the read covers the block's whole part of the map; if not, the rest is probably read next
  bool isWhole = true;
  // Splits the index with the last axis varying fastest: with 2 and 3 blocks on the axes, index 5
  // gives 5 % 3 = 2 on the last axis, then 5 / 3 = 1 on the first.
  for (std::size_t axis = start.size(); axis-- > 0; index /= blocksOnAxis[axis]) {
    const GUInt64 length = dimensions[axis]->GetSize(),
                  place = start[axis] / blockSize[axis] + index % blocksOnAxis[axis];
    const GUInt64 first = place * blockSize[axis], end = std::min(first + blockSize[axis], length);
    box.start[axis] = first;
    box.count[axis] = static_cast<std::size_t>(end - first);
    // Counts within the whole array, unlike `index`, which counts within this read. As the key of
    // the cache it must be the same for any read that needs the block.
    blockNumber += static_cast<std::size_t>(place) * blocksPerStep;
    blocksPerStep *= static_cast<std::size_t>((length + blockSize[axis] - 1) / blockSize[axis]);
    if (axis == m_xAxis || axis == m_yAxis)
      isWhole = isWhole && first >= start[axis] && end <= start[axis] + count[axis];
  }
  const auto read = [&](Block& newBlock, std::size_t& bytes) -> HRESULT {
    newBlock.count = compressed ? compressed->Size() : box.count;
    bytes = compressed ? compressed->Bytes() : box.Numbers() * numberSize;
    newBlock.numbers = std::make_unique_for_overwrite<std::uint8_t[]>(bytes);
    if (!compressed) return ReadNumbers(reading.array, box, newBlock.numbers.get());
    // E_NOTIMPL tells Read to try this block again with GDAL; other failures end the whole read.
    return compressed->Read(box.start, newBlock.numbers.get()) ? S_OK : E_NOTIMPL;
  };
  std::shared_ptr<const Block> block;
  // Such a block is unlikely to be needed again, so it bypasses the cache and is freed after
  // copying.
  if (isWhole && !isReadAgain) {
    const auto newBlock = std::make_shared<Block>();
    std::size_t bytes = 0;
    RETURN_IF_FAILED(read(*newBlock, bytes));
    block = newBlock;
  } else {
    RETURN_IF_FAILED(m_blocks->Get<Block>(blockNumber, block, read));
  }
  box.count = block->count;  // a compressed block has its full size, even if the array ends inside
  CopyCommon(box, block->numbers.get(), {start, count}, out, /*axis=*/0, numberSize);
  return S_OK;
}

HRESULT SharedBlocks::Read(const GDALMDArray& array, const std::vector<GUInt64>& start,
                           const std::vector<std::size_t>& count, std::uint8_t* out) const {
  static const std::size_t mostBytes = MemoryUpTo(std::size_t{256} << 20);  // of a kept block
  const Box wanted{start, count};
  const GDALExtendedDataType& type = array.GetDataType();
  const auto& dimensions = array.GetDimensions();
  Place blockSize = array.GetBlockSize();
  std::size_t blockBytes = type.GetSize();
  for (std::size_t axis = 0; axis < blockSize.size(); ++axis) {
    const GUInt64 length = std::max<GUInt64>(dimensions[axis]->GetSize(), 1);
    blockSize[axis] = blockSize[axis] == 0 ? 1 : std::min(blockSize[axis], length);
    // Dividing avoids an overflow of the product. With a limit of 256 MiB and 4 bytes so far, up
    // to 64 Mi numbers fit on this axis; more gives a value just above the limit, which ends the
    // loop.
    blockBytes = blockSize[axis] > mostBytes / blockBytes ? mostBytes + 1 : blockBytes * blockSize[axis];
    if (blockBytes > mostBytes) break;
  }
  if (blockBytes > mostBytes) return ReadNumbers(array, wanted, out);
  const CompressedChunks* chunks = ChunksOf(array);
  // Checked separately, because a compressed chunk keeps its full size where `blockSize` was cut
  // to the array's length.
  if (chunks && chunks->Bytes() > mostBytes) chunks = nullptr;
  const bool isReadAgain = IsReadAgain(start, count, blockSize);
  if (!chunks && !isReadAgain) return ReadNumbers(array, wanted, out);

  std::vector<std::size_t> blocksOnAxis;  // number of blocks on each axis
  std::size_t blocks = 1;
  for (std::size_t axis = 0; axis < start.size(); ++axis) {
    // A read of 10 numbers from 25 on, in blocks of 10, touches blocks 2 and 3: 34 / 10 - 25 / 10
    // + 1 = 2.
    blocksOnAxis.push_back((start[axis] + count[axis] - 1) / blockSize[axis] - start[axis] / blockSize[axis] + 1);
    blocks *= blocksOnAxis.back();
  }
  const Reading reading{array, start, count, blockSize, blocksOnAxis, isReadAgain, out};
  // Bytes rather than bool, whose vector packs bits, so that threads can set neighbouring entries
  // without a race. All start as 1, so that without chunks GDAL reads every block.
  std::vector<std::uint8_t> needsGdal(blocks, 1);  // blocks that CompressedChunks cannot read
  // The threads share `out` without a lock, because blocks do not overlap and so write to
  // different places.
  if (chunks)
    RETURN_IF_FAILED(ParallelWork(static_cast<std::int64_t>(blocks), [&](std::int64_t first, std::int64_t end) {
      for (auto i = static_cast<std::size_t>(first); i < static_cast<std::size_t>(end); ++i) {
        if (IsCancelled()) return E_CANCELLED;
        const HRESULT result = CopyBlock(reading, i, chunks);
        if (Failed(result) && result != E_NOTIMPL) return result;
        needsGdal[i] = Failed(result);
      }
      return S_OK;
    }));
  for (std::size_t i = 0; i < blocks; ++i)
    if (needsGdal[i]) RETURN_IF_FAILED(CopyBlock(reading, i, /*compressed=*/nullptr));
  return S_OK;
}

}  // namespace tovi
