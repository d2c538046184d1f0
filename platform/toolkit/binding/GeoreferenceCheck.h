// Checks for rasters without a spatial reference, if other rasters have one, and for heights with different datums.
#pragma once

#include "platform/host/rasters/Raster.h"

namespace tovi {

class BoundArguments;

// Returns the message "a.tif has no spatial reference, <consequence>.", and the command that adds one.
String DescribeMissingReference(const Raster& raster, TextView consequence);

// If `raster` has no spatial reference, replaces it by a copy with the spatial reference of `other`.
void CopyMissingReference(const ComPtr<Raster>& other, ComPtr<Raster>& raster);

// Refuses cells in degrees if the output would be a single one, whose centre is outside the raster.
HRESULT CheckCells(const BoundArguments& binding, const char16_t* size, const WKSEnvelope& raster, const Grid& out);

// Whether the first band holds depths, according to its file.
bool HoldsDepths(const Raster& raster);

// Checks whether the rasters that a function combines fit on one map.
class GeoreferenceCheck {
 public:
  void Add(const Raster& raster);

  // Returns a warning for each raster that is assumed to have the spatial reference of the other rasters.
  std::vector<String> Assumptions() const;
  // Returns a warning if heights with different vertical datums are combined; otherwise empty.
  String DifferingHeights() const;
  void AddWarnings(const BoundArguments& binding) const;  // those of Assumptions and DifferingHeights
  // Returns an error message if a raster cannot have the spatial reference of the others, because its coordinates are
  // too far away from them. Empty if all may lie on one map.
  String Problem() const;

 private:
  struct RasterWithoutReference {
    ComPtr<Raster> raster;
    WKSEnvelope extent;
  };
  struct Heights {
    String system;                   // the vertical datum; empty if there is none
    String level;                    // the level whose height is 0
    std::optional<bool> countsDown;  // none if it is not declared

    bool HasSameZeroAndDirection(const Heights& other) const;
    bool operator==(const Heights&) const = default;
  };
  static Heights HeightsOf(const Raster& raster, ISpatialReference* reference);

  std::vector<RasterWithoutReference> m_rastersWithoutReference;
  ComPtr<ISpatialReference> m_reference;  // of the rasters that have one; if they differ, that of the first
  bool m_haveOneReference = true;
  WKSEnvelope m_extent;            // the extent of the rasters with a spatial reference
  std::vector<Heights> m_heights;  // all different ones
};

}  // namespace tovi
