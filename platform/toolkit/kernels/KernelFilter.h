// Convolution: replaces each pixel by a weighted sum of the pixels around it.
#pragma once

#include "platform/host/rasters/Raster.h"

namespace tovi {

struct Kernel {
  std::int32_t columns = 0, rows = 0;
  std::vector<double> weights;  // in row-major order
};

enum toviKernelType : std::int32_t {
  toviKernelOwn = -1,  // uses the given weights
  // Gradients are positive if the values increase in this direction.
  toviKernelGradientEast,
  toviKernelGradientSouthEast,
  toviKernelGradientSouth,
  toviKernelGradientSouthWest,
  toviKernelGradientWest,
  toviKernelGradientNorthWest,
  toviKernelGradientNorth,
  toviKernelGradientNorthEast,
  toviKernelLineHorizontal,
  toviKernelLineVertical,
  toviKernelLineRising,
  toviKernelLineFalling,
  toviKernelLaplacian4,
  toviKernelMean3x3,
  toviKernelMean5x5,
  toviKernelLaplacian8,
  toviKernelSobelEast,
  toviKernelSobelSouth,
  toviKernelBinomial5x5,
  toviKernelSharpen,
  toviKernelSharpenMore,
  toviKernelNone = 255,  // passes the pixels on unchanged
};

// Returns the kernel with this number; without weights if there is none.
Kernel PredefinedKernel(std::int32_t type);

// Missing pixels count as equal to the pixel that is computed. Results are rounded and clamped to the pixel type.
class KernelFilter final : public PixelFilter {
 public:
  // If `mirrored` is given, the pixels of this grid are repeated outside its edges in mirror order.
  explicit KernelFilter(Kernel kernel, const std::optional<Grid>& mirrored = {})
      : m_kernel(std::move(kernel)), m_mirroredGrid(mirrored) {}

  NumberPair Margin() const override { return {m_kernel.columns / 2 + 0.0, m_kernel.rows / 2 + 0.0}; }  // whole cells
  HRESULT Transform(PixelBlock& block, const Place& place) const override;

 private:
  struct Plane;
  void Mirror(const Place& place, Plane& plane) const;
  void Sum(const Plane& plane, PixelBlock& block, std::int32_t band) const;

  Kernel m_kernel;
  std::optional<Grid> m_mirroredGrid;
};

}  // namespace tovi
