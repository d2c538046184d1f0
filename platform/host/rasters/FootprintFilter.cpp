/*
 * Cuts resampling input to the footprint without opening a seam at its edge. ClipForResampling
 * gets the footprint as a mask from Select, then changes the mask and pixels of each band in
 * place. Shrink and the ring loop share VisitEdge, which pairs invalid pixels with a valid
 * neighbour.
 */
#include "platform/host/rasters/FootprintFilter.h"

namespace tovi {

constexpr std::int64_t noNeighbour = -1;

// Returns the first valid neighbour of a pixel, starting with those that share an edge.
static std::int64_t FindNeighbour(const BitMask& mask, std::int32_t column, std::int32_t row) {
  constexpr std::int32_t steps[][2] = {{-1, 0}, {1, 0}, {0, -1}, {0, 1}, {-1, -1}, {1, -1}, {-1, 1}, {1, 1}};
  for (const auto& [right, down] : steps) {
    const std::int32_t c = column + right, r = row + down;
    if (c < 0 || r < 0 || c >= mask.GetWidth() || r >= mask.GetHeight()) continue;
    if (const std::int64_t at = std::int64_t{r} * mask.GetWidth() + c; mask.IsValid(at)) return at;
  }
  return noNeighbour;
}

// Calls `visit` for each invalid pixel with a valid neighbour.
template <class Visit>
static void VisitEdge(const BitMask& mask, Visit visit) {
  for (std::int32_t r = 0; r < mask.GetHeight(); ++r)
    for (std::int32_t c = 0; c < mask.GetWidth(); ++c) {
      const std::int64_t at = std::int64_t{r} * mask.GetWidth() + c;
      if (mask.IsValid(at)) continue;
      if (const std::int64_t neighbour = FindNeighbour(mask, c, r); neighbour != noNeighbour) visit(at, neighbour);
    }
}

// Removes the pixels that touch an outside pixel, also diagonally. What lies beyond the block's
// border does not count as outside.
static void Shrink(BitMask& area) {
  std::vector<std::int64_t> edge;
  area.Invert();  // because VisitEdge finds invalid pixels
  // Collected first, since changing the mask during the scan would let the edge eat further
  // inwards.
  VisitEdge(area, [&](std::int64_t at, std::int64_t) { edge.push_back(at); });
  area.Invert();
  for (const std::int64_t at : edge) area.SetInvalid(at);
}

HRESULT FootprintFilter::ClipForResampling(PixelBlock& cells, const Place& place, bool areMeans) const {
  OwnMask inside(cells.Width(), cells.Height());
  RETURN_IF_FAILED(Select(place, inside));
  if (inside.AllValid()) return S_OK;
  if (areMeans) Shrink(inside);
  const std::size_t size = cells.BytesPerPixel();
  std::vector<std::int64_t> edge;
  for (std::int32_t band = 0; band < cells.Bands(); ++band) {
    BitMask mask = cells.Mask(band);
    // Copied before the clip, so that cells that were already NoData are not filled.
    const OwnMask wasValid(mask);
    std::uint8_t* const pixels = cells.Pixels(band);
    mask.Intersect(inside);
    for (int ring = 0; ring < (areMeans ? 2 : 1); ++ring) {  // for means, `Shrink` has removed one ring
      edge.clear();
      VisitEdge(mask, [&](std::int64_t at, std::int64_t neighbour) {
        if (!wasValid.IsValid(at) || inside.IsValid(at)) return;
        std::memcpy(pixels + static_cast<std::size_t>(at) * size, pixels + static_cast<std::size_t>(neighbour) * size,
                    size);
        edge.push_back(at);
      });
      // Set only after the scan, so that a pass adds one ring at most. For means and a footprint
      // that ends at column 9, Shrink drops 9, the first pass fills 9 from 8, and the second fills
      // 10 from 9.
      for (const std::int64_t at : edge) mask.SetValid(at);
    }
  }
  return S_OK;
}

}  // namespace tovi
