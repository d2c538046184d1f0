#include "platform/host/stored/SharedBlocks.h"

#include <algorithm>
#include <cerrno>
#include <cstring>

#include "platform/parallel/KeptParts.h"

namespace tovi {
namespace {

struct Block {
  std::unique_ptr<std::uint8_t[]> numbers;
};

// A box of an array whose numbers lie one after the other, the last axis fastest.
struct Box {
  std::vector<GUInt64> start;
  std::vector<std::size_t> count;

  std::size_t Numbers() const {
    std::size_t numbers = 1;
    for (const std::size_t length : count) numbers *= length;
    return numbers;
  }
};

// Where memory is missing, GDAL can fail without a word.
HRESULT ReadNumbers(const GDALMDArray& array, const Box& box, std::uint8_t* out) {
  errno = 0;
  if (array.Read(box.start.data(), box.count.data(), nullptr, nullptr, array.GetDataType(), out)) return S_OK;
  return errno == ENOMEM ? E_OUTOFMEMORY : E_FAIL;
}

// Copies what two boxes have in common, from `axis` on.
void CopyCommon(const Box& from, const std::uint8_t* source, const Box& to, std::uint8_t* target, std::size_t axis,
                std::size_t numberSize) {
  const GUInt64 first = std::max(from.start[axis], to.start[axis]);
  const GUInt64 end = std::min(from.start[axis] + from.count[axis], to.start[axis] + to.count[axis]);
  if (first >= end) return;
  const auto stepOf = [&](const Box& box) {
    std::size_t step = numberSize;
    for (std::size_t i = axis + 1; i < box.count.size(); ++i) step *= box.count[i];
    return step;
  };
  const std::size_t sourceStep = stepOf(from), targetStep = stepOf(to);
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

SharedBlocks::SharedBlocks(std::size_t xAxis, std::size_t yAxis)
    : m_xAxis(xAxis), m_yAxis(yAxis), m_blocks(std::make_unique<KeptParts>()) {}
SharedBlocks::~SharedBlocks() = default;

// Only then it pays to keep blocks: who wants a single slice gets it without them.
bool SharedBlocks::IsReadAgain(const Place& start, const std::vector<std::size_t>& count,
                               const Place& blockSize) const {
  bool isPart = false, isSameBlock = true, isSamePlace = true;
  const std::lock_guard lock(m_mutex);
  for (std::size_t axis = 0; axis < start.size(); ++axis) {
    if (axis == m_xAxis || axis == m_yAxis) continue;
    isPart = isPart || count[axis] < blockSize[axis];
    if (m_last.empty()) continue;
    isSameBlock = isSameBlock && m_last[axis] / blockSize[axis] == start[axis] / blockSize[axis];
    isSamePlace = isSamePlace && m_last[axis] == start[axis];
  }
  if (!isPart) return false;
  m_isReadBySlices = m_isReadBySlices || (!m_last.empty() && isSameBlock && !isSamePlace);
  m_last = start;
  return m_isReadBySlices;
}

HRESULT SharedBlocks::Read(const GDALMDArray& array, const std::vector<GUInt64>& start,
                           const std::vector<std::size_t>& count, std::uint8_t* out) const {
  constexpr std::size_t mostBytes = std::size_t{32} << 20;  // of a block that is kept
  const Box wanted{start, count};
  const GDALExtendedDataType& type = array.GetDataType();
  const auto& dimensions = array.GetDimensions();
  Place blockSize = array.GetBlockSize();
  std::size_t blockBytes = type.GetSize();
  for (std::size_t axis = 0; axis < blockSize.size(); ++axis) {
    const GUInt64 length = std::max<GUInt64>(dimensions[axis]->GetSize(), 1);
    blockSize[axis] = blockSize[axis] == 0 ? 1 : std::min(blockSize[axis], length);
    blockBytes = blockSize[axis] > mostBytes / blockBytes ? mostBytes + 1 : blockBytes * blockSize[axis];
    if (blockBytes > mostBytes) break;
  }
  if (blockBytes > mostBytes || !IsReadAgain(start, count, blockSize)) return ReadNumbers(array, wanted, out);

  Place block(start.size());  // counted along each axis
  for (std::size_t axis = 0; axis < start.size(); ++axis) block[axis] = start[axis] / blockSize[axis];
  while (true) {
    Box box;
    std::size_t number = 0;
    for (std::size_t axis = 0; axis < start.size(); ++axis) {
      const GUInt64 length = dimensions[axis]->GetSize(), first = block[axis] * blockSize[axis];
      box.start.push_back(first);
      box.count.push_back(static_cast<std::size_t>(std::min(blockSize[axis], length - first)));
      number = number * static_cast<std::size_t>((length + blockSize[axis] - 1) / blockSize[axis]) +
               static_cast<std::size_t>(block[axis]);
    }
    std::shared_ptr<const Block> kept;
    RETURN_IF_FAILED(m_blocks->Get<Block>(number, kept, [&](Block& fresh, std::size_t& bytes) -> HRESULT {
      bytes = box.Numbers() * type.GetSize();
      fresh.numbers = std::make_unique_for_overwrite<std::uint8_t[]>(bytes);
      return ReadNumbers(array, box, fresh.numbers.get());
    }));
    CopyCommon(box, kept->numbers.get(), wanted, out, 0, type.GetSize());

    std::size_t axis = start.size();
    while (axis > 0 && (block[axis - 1] + 1) * blockSize[axis - 1] >= start[axis - 1] + count[axis - 1]) {
      --axis;
      block[axis] = start[axis] / blockSize[axis];
    }
    if (axis == 0) return S_OK;
    ++block[axis - 1];
  }
}

}  // namespace tovi
