// The number that stands for missing pixels in rasters that are joined, also in one whose file does not say so.
#pragma once

#include "platform/host/rasters/Raster.h"

namespace tovi {

class SharedGaps {
 public:
  static constexpr int mostSamples = 10;  // that are worth their time when many rasters state no number

  // All rasters that state a number have to state the same.
  void Add(const Variant& noData);
  // Puts the number on the view of a stored raster that states none. False for all others.
  bool PutOn(RasterView& view) const;
  // What users are told then. It is empty when a sample of the pixels does not hold the number.
  String Message(const Raster& raster) const;

 private:
  std::optional<double> m_number;
  bool m_differ = false;
};

}  // namespace tovi
