/*
 * Replaces each pixel of a block by a weighted sum of its neighbourhood, one band at a time.
 * Transform copies a band into a Plane of doubles, lets Mirror fill the pixels outside the grid if
 * there is one, and then Sum writes the results back to the block. As Sum reads only the Plane, a
 * computed pixel never enters the sum of its neighbours. PredefinedKernel supplies weights that
 * can be given to the filter.
 */
#include "platform/toolkit/kernels/KernelFilter.h"

#include "platform/host/pixels/PixelRows.h"
#include "platform/parallel/Threads.h"

namespace tovi {
namespace {

struct SmallKernel {
  toviKernelType type;
  std::int8_t weights[9];
};
// The weights of gradients, lines and Laplacians add up to 0, so an even area gives 0. Those for
// sharpening add up to 1 and leave an even area as it is, for example 5 - 4 = 1.
constexpr SmallKernel smallKernels[] = {
    // gradients towards the east, and further clockwise
    {toviKernelGradientEast, {-1, 0, 1, -1, 0, 1, -1, 0, 1}},
    {toviKernelGradientSouthEast, {-1, -1, 0, -1, 0, 1, 0, 1, 1}},
    {toviKernelGradientSouth, {-1, -1, -1, 0, 0, 0, 1, 1, 1}},
    {toviKernelGradientSouthWest, {0, -1, -1, 1, 0, -1, 1, 1, 0}},
    {toviKernelGradientWest, {1, 0, -1, 1, 0, -1, 1, 0, -1}},
    {toviKernelGradientNorthWest, {1, 1, 0, 1, 0, -1, 0, -1, -1}},
    {toviKernelGradientNorth, {1, 1, 1, 0, 0, 0, -1, -1, -1}},
    {toviKernelGradientNorthEast, {0, 1, 1, -1, 0, 1, -1, -1, 0}},
    // lines: horizontal, vertical, rising to the right, falling to the right
    {toviKernelLineHorizontal, {-1, -1, -1, 2, 2, 2, -1, -1, -1}},
    {toviKernelLineVertical, {-1, 2, -1, -1, 2, -1, -1, 2, -1}},
    {toviKernelLineRising, {-1, -1, 2, -1, 2, -1, 2, -1, -1}},
    {toviKernelLineFalling, {2, -1, -1, -1, 2, -1, -1, -1, 2}},
    // edges in all directions
    {toviKernelLaplacian4, {0, -1, 0, -1, 4, -1, 0, -1, 0}},
    {toviKernelLaplacian8, {-1, -1, -1, -1, 8, -1, -1, -1, -1}},
    // smoothed gradients to the right and down
    {toviKernelSobelEast, {-1, 0, 1, -2, 0, 2, -1, 0, 1}},
    {toviKernelSobelSouth, {-1, -2, -1, 0, 0, 0, 1, 2, 1}},
    // sharpening
    {toviKernelSharpen, {0, -1, 0, -1, 5, -1, 0, -1, 0}},
    {toviKernelSharpenMore, {-1, -1, -1, -1, 9, -1, -1, -1, -1}},
};

// Returns the index of position i in a row whose cells from `first` to `end` are repeated outside in mirror order.
std::int64_t Mirrored(std::int64_t i, std::int64_t first, std::int64_t end) {
  // The pattern repeats after the row and its mirror image. With cells 10 to 13, the period is 8:
  // position 9 gives 7, hence 8 - 1 - 7 = 0 and cell 10, and position 14 gives 4, hence cell 13.
  // The edge cell is thus repeated.
  const std::int64_t length = end - first, period = 2 * length;
  // The remainder of a negative number is negative or zero in C++, so the period is added and the
  // remainder taken once more.
  const std::int64_t at = ((i - first) % period + period) % period;
  return first + (at < length ? at : period - 1 - at);
}

}  // namespace

Kernel PredefinedKernel(std::int32_t type) {
  for (const SmallKernel& kernel : smallKernels)
    if (kernel.type == type) return {3, 3, {std::begin(kernel.weights), std::end(kernel.weights)}};
  if (type == toviKernelMean3x3) return {3, 3, std::vector<double>(9, 1.0 / 9)};
  if (type == toviKernelMean5x5) return {5, 5, std::vector<double>(25, 1.0 / 25)};
  // Numbers without weights of their own, including toviKernelOwn and toviKernelNone, give an
  // empty kernel.
  if (type != toviKernelBinomial5x5) return {};
  Kernel binomial{5, 5, {}};
  constexpr double row[] = {1, 4, 6, 4, 1};
  // The row adds up to 16, so all products add up to 256 and the weights to 1. The centre gets 36
  // / 256.
  for (const double down : row)
    for (const double across : row) binomial.weights.push_back(down * across / 256);
  return binomial;
}

// The values of a band. `present` is empty if there are no invalid pixels.
struct KernelFilter::Plane {
  std::int32_t width, height;
  std::vector<double> values;
  std::vector<std::uint8_t> present;
};

HRESULT KernelFilter::Transform(PixelBlock& block, const Place& place) const {
  if (!IsReal(block.Type()) || block.SeriesLength() != 1) return E_PIXEL_TYPE;
  Plane plane{block.Width(), block.Height(), std::vector<double>(static_cast<std::size_t>(block.Count())), {}};
  for (std::int32_t band = 0; band < block.Bands(); ++band) {
    LoadPixels(block, band, /*first=*/0, block.Count(), plane.values.data());
    // The Plane is used for all bands, so the flags of the previous band must go before new ones
    // are appended.
    plane.present.clear();
    if (const BitMask mask = block.Mask(band); !mask.AllValid()) {
      for (std::int64_t i = 0; i < block.Count(); ++i) plane.present.push_back(mask.IsValid(i));
      if (m_mirroredGrid) Mirror(place, plane);  // outside the grid, all pixels are invalid
    }
    Sum(plane, block, band);
  }
  return S_OK;
}

// Needs `present` to be filled, since the validity of a pixel is copied together with its value.
// If the extent can't be projected, the pixels stay invalid and Sum replaces them by the centre.
void KernelFilter::Mirror(const Place& place, Plane& plane) const {
  WKSEnvelope box = m_mirroredGrid->extent;
  if (Failed(Project(box, m_mirroredGrid->reference, place.grid.reference))) return;
  const auto cells = [](double distance, double cell) { return std::llround(distance / cell); };
  const double width = place.grid.CellWidth(), height = place.grid.CellHeight();
  // Edges of the mirrored grid as columns and rows of the block, rounded to whole cells. If the
  // edge is 100 units from the origin, cells are 10 wide and the block starts at column 4, `left`
  // is 10 - 4 = 6.
  const std::int64_t left = cells(box.xmin - place.grid.extent.xmin, width) - place.column;
  const std::int64_t right = cells(box.xmax - place.grid.extent.xmin, width) - place.column;
  const std::int64_t top = cells(place.grid.extent.ymax - box.ymax, height) - place.row;
  const std::int64_t bottom = cells(place.grid.extent.ymax - box.ymin, height) - place.row;
  if (left >= right || top >= bottom) return;
  for (std::int32_t r = 0; r < plane.height; ++r)
    for (std::int32_t c = 0; c < plane.width; ++c) {
      if (c >= left && c < right && r >= top && r < bottom) continue;
      // Mirrored returns a cell inside the grid, and only cells outside are written, so copying in
      // place never reads a pixel that was already replaced.
      const std::int64_t column = Mirrored(c, left, right), row = Mirrored(r, top, bottom);
      // The mirror image may lie beyond this block; such a pixel stays invalid.
      if (column < 0 || column >= plane.width || row < 0 || row >= plane.height) continue;
      const auto to = static_cast<std::size_t>(r) * static_cast<std::size_t>(plane.width) + static_cast<std::size_t>(c);
      const auto from = static_cast<std::size_t>(row * plane.width + column);
      plane.values[to] = plane.values[from];
      plane.present[to] = plane.present[from];
    }
}

// Does not compute the margin, which is cut off later.
void KernelFilter::Sum(const Plane& plane, PixelBlock& block, std::int32_t band) const {
  const std::int32_t marginX = m_kernel.columns / 2, marginY = m_kernel.rows / 2;
  const std::int32_t width = plane.width - 2 * marginX, height = plane.height - 2 * marginY;
  // Distance from the kernel's first cell to its centre in the Plane. For an even size such as 4
  // columns, the centre is the second one, so one column is read to the left and two to the right,
  // which the margin of 2 covers.
  const std::int64_t corner = std::int64_t{(m_kernel.rows - 1) / 2} * plane.width + (m_kernel.columns - 1) / 2;
  const Store rule = IsInteger(block.Type()) ? Store::RoundClampToType : Store::RoundClamp;
  ParallelRows(height, width, [&](std::int32_t first, std::int32_t end) {
    // Each range of rows has its own buffer, as the ranges may run at the same time.
    std::vector<double> sums(static_cast<std::size_t>(width));
    for (std::int32_t row = first + marginY; row < end + marginY; ++row) {
      const std::int64_t start = std::int64_t{row} * plane.width + marginX;
      const double* centre = plane.values.data() + start;
      std::fill(sums.begin(), sums.end(), 0.0);
      for (std::size_t k = 0; k < m_kernel.weights.size(); ++k) {
        const double weight = m_kernel.weights[k];
        if (weight == 0) continue;
        const auto columns = static_cast<std::size_t>(m_kernel.columns);
        const std::int64_t offset =
            static_cast<std::int64_t>(k / columns) * plane.width + static_cast<std::int64_t>(k % columns) - corner;
        const double* values = centre + offset;
        if (plane.present.empty()) {
          for (std::size_t i = 0; i < sums.size(); ++i) sums[i] += weight * values[i];
        } else {
          const std::uint8_t* present = plane.present.data() + start + offset;
          // With toviKernelGradientEast, 3 to the left, 5 in the centre and nothing to the right,
          // a row contributes 5 - 3 = 2.
          for (std::size_t i = 0; i < sums.size(); ++i) sums[i] += weight * (present[i] ? values[i] : centre[i]);
        }
      }
      StorePixels(sums.data(), block, band, start, width, rule);
    }
  });
}

}  // namespace tovi
