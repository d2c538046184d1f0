#include "functions/classification/InterIndexRaster.h"

#include "functions/classification/ClassifyFunctionArguments.h"
#include "platform/runtime/ErrorInfo.h"
#include "platform/runtime/Files.h"
#include "platform/toolkit/arguments/Opening.h"

namespace tovi {

using Args = ClassifyFunctionArguments;

// "folder/name.tif" has its segment numbers in "folder/name_index.tif".
static String PathOfNumbers(const String& segments) {
  const std::size_t name = segments.find_last_of(u"/\\") + 1;  // 0 if there is no folder
  const std::size_t dot = segments.rfind(u'.');
  String path = segments;
  return path.insert(dot == String::npos || dot < name ? path.size() : dot, u"_index");
}

static bool AreNearlyEqual(double a, double b) { return std::min(a, b) / std::max(a, b) >= 0.99999; }

HRESULT InterIndexRaster::Open(const Binding& binding, const Input& segments) {
  const OpenOptions options{.onlyFirstBand = true, .resampling = rstNearest};
  if (Args::InterIndexRaster.IsGiven(binding)) {
    RETURN_IF_FAILED(binding.Open(Args::InterIndexRaster, m_input, options));
    RETURN_IF_FAILED(binding.Check(Args::InterIndexRaster, ReadInfo()));
  } else {
    const BasicRasterDataset* const dataset = segments.raster->view.Dataset();
    const String path = dataset ? PathOfNumbers(dataset->About().path) : String();
    ComPtr<Raster> companion;
    if (!dataset || dataset->About().path.empty() || !FileExists(path)) return S_OK;
    if (Failed(OpenRaster(Variant(path), companion)) ||
        Failed(binding.Open(Args::InterIndexRaster, Variant(static_cast<IRaster*>(companion)), m_input, options)) ||
        Failed(ReadInfo())) {
      SetErrorInfo(nullptr);  // no error, because the user has not set this raster
      m_input = {};
    }
  }
  if (m_input.raster && !HasCellsOf(segments.raster->view.grid)) m_input = {};
  if (m_input.raster) m_input.UseOwnSettings({.options = ReadGrid});  // segment numbers must not be averaged
  return S_OK;
}

HRESULT InterIndexRaster::ReadInfo() {
  const auto read = [&](const char16_t* name, std::int32_t& out) {
    return Succeeded(To(m_input.raster->Property(name), out)) && out > 0;
  };
  return read(u"SegmentTileSize", m_tileSize) && read(u"SegmentCount", m_segmentCount) ? S_OK : E_FAIL;
}

bool InterIndexRaster::HasCellsOf(const Grid& segments) const {
  const Grid& grid = m_input.raster->view.grid;
  return IsSameSpatialReference(grid.reference, segments.reference) &&
         AreNearlyEqual(grid.CellWidth(), segments.CellWidth()) &&
         AreNearlyEqual(grid.CellHeight(), segments.CellHeight());
}

HRESULT InterIndexRaster::Read(const Request& request, PixelBlock& numbers) const {
  RETURN_IF_FAILED(m_input.Read(request, numbers));
  const BitMask mask = numbers.Mask(0);
  std::int32_t* const values = numbers.Pixels<std::int32_t>(0);
  for (std::int64_t i = 0; i < numbers.Count(); ++i) {
    if (values[i] < 0 || !mask.IsValid(i)) values[i] = 0;
    if (values[i] >= m_segmentCount) return E_FAIL;  // the count includes the number 0
  }
  return S_OK;
}

HRESULT InterIndexRaster::FindBoxOfSegments(const Request& request, const PixelBlock& block,
                                            std::span<const std::int32_t> segmentNumbers, PixelBox& out) const {
  const Grid& grid = m_input.raster->view.grid;
  const std::int64_t left = std::llround((grid.extent.xmin - request.grid.extent.xmin) / request.grid.CellWidth());
  const std::int64_t top = std::llround((request.grid.extent.ymax - grid.extent.ymax) / request.grid.CellHeight());
  const PixelBox whole{left, top, left + grid.columns, top + grid.rows};
  const auto tileOf = [&](std::int64_t pixel) {
    return static_cast<std::int64_t>(std::floor(static_cast<double>(pixel) / m_tileSize));
  };
  // The first and the last tile under the block, counted from the upper left corner of the raster.
  std::int64_t west = tileOf(request.column - left), east = tileOf(request.column + block.Width() - 1 - left);
  std::int64_t north = tileOf(request.row - top), south = tileOf(request.row + block.Height() - 1 - top);
  bool segmentsContinue = true;
  constexpr int mostExtraTiles = 2;  // on each side
  for (int extraTiles = 0; segmentsContinue; ++extraTiles) {
    out = {std::max(left + west * m_tileSize, whole.left), std::max(top + north * m_tileSize, whole.top),
           std::min(left + (east + 1) * m_tileSize, whole.right),
           std::min(top + (south + 1) * m_tileSize, whole.bottom)};
    if (extraTiles == mostExtraTiles) break;
    RETURN_IF_FAILED(DoSegmentsContinue(request, out, whole, segmentNumbers, segmentsContinue));
    --west;
    --north;
    ++east;
    ++south;
  }
  return S_OK;
}

// Reads only the pixels along the sides, because a connected segment leaves the box through them.
HRESULT InterIndexRaster::DoSegmentsContinue(const Request& request, const PixelBox& box, const PixelBox& whole,
                                             std::span<const std::int32_t> segmentNumbers, bool& out) const {
  const PixelBox left{box.left, box.top, box.left + 1, box.bottom};
  const PixelBox right{box.right - 1, box.top, box.right, box.bottom};
  const PixelBox top{box.left, box.top, box.right, box.top + 1};
  const PixelBox bottom{box.left, box.bottom - 1, box.right, box.bottom};
  out = false;
  for (const auto& [side, isInside] : {std::pair{left, box.left > whole.left},
                                       {right, box.right < whole.right},
                                       {top, box.top > whole.top},
                                       {bottom, box.bottom < whole.bottom}}) {
    if (out || !isInside) continue;
    const auto numbers = PixelBlock::Create(static_cast<std::int32_t>(side.right - side.left),
                                            static_cast<std::int32_t>(side.bottom - side.top), /*bands=*/1, rstS32);
    RETURN_IF_FAILED(Read({side.left, side.top, request.reader, request.grid}, *numbers));
    out = NumbersToIndexes(segmentNumbers, *numbers);
  }
  return S_OK;
}

bool NumbersToIndexes(std::span<const std::int32_t> segmentNumbers, PixelBlock& numbers) {
  std::int32_t last = 0, index = 0;  // most pixels have the same number as the previous one
  bool hasMatch = false;
  for (std::int32_t& number : std::span(numbers.Pixels<std::int32_t>(0), static_cast<std::size_t>(numbers.Count()))) {
    if (number != last) {
      last = number;
      const auto match = std::ranges::lower_bound(segmentNumbers, number);
      index = match != segmentNumbers.end() && *match == number
                  ? static_cast<std::int32_t>(match - segmentNumbers.begin()) + 1
                  : 0;
    }
    number = index;
    hasMatch = hasMatch || index > 0;
  }
  return hasMatch;
}

}  // namespace tovi
