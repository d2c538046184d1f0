// Rasters that lack what says where they lie: a spatial reference, beside others that have one, or the ground's height.
// Also heights that count from another level than those beside them.
#pragma once

#include "platform/host/rasters/Raster.h"

namespace tovi {

class BoundArguments;

// "a.tif has no spatial reference, <what follows from that>. …", and how to give it one.
String WithoutReference(const Raster& raster, TextView consequence);

// A raster without a spatial reference counts in that of the one beside it, as the output does.
void PlaceLike(const ComPtr<Raster>& other, ComPtr<Raster>& raster);

// Whether the first band holds depths, according to its file.
bool HoldsDepths(const Raster& raster);

// Looks at the rasters that a function puts together.
class PlacesTogether {
 public:
  void Add(const Raster& raster);

  // What to say of each that is taken to have the reference of the others, and of images that are taken to show ground
  // of one height.
  std::vector<String> Assumptions() const;
  // What to say of heights that are joined as they are. Empty when all count alike from one level.
  String DifferingHeights() const;
  void Tell(const BoundArguments& binding) const;  // of both
  // What to say where images without any place, like tiles of one picture, hide each other.
  String HiddenImages() const;
  // What to say where the coordinates of one cannot be those of the others: the way between them is many times as large
  // as what they cover. Empty when all may lie on one map.
  String Problem() const;

 private:
  struct Unplaced {
    ComPtr<Raster> raster;
    WKSEnvelope extent;
  };
  struct Heights {
    String system;                   // empty where none is stated
    String level;                    // from where they count
    std::optional<bool> countsDown;  // none where nobody says

    bool CountLike(const Heights& other) const;
    bool operator==(const Heights&) const = default;
  };
  static Heights HeightsOf(const Raster& raster, ISpatialReference* reference);

  std::vector<Unplaced> m_unplaced;
  ComPtr<ISpatialReference> m_reference;  // of the others, or of the first of them
  bool m_haveOneReference = true;
  WKSEnvelope m_extent;                               // and what they cover
  double m_lowest = INFINITY, m_highest = -INFINITY;  // ground that models of sensors assume
  bool m_isGroundGiven = false;                       // for one of the images, and the others take it
  std::vector<Heights> m_heights;                     // all that are stated
};

}  // namespace tovi
