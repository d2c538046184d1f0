// Marks statistics and histograms that a user has stated. All others were computed from pixels.
#pragma once

#include "platform/host/rasters/Statistics.h"

namespace tovi {

// Stated statistics hold for each slice of a series, and computed ones for all of its slices together.
struct IStatedSummary : Interface<> {
  static constexpr GUID iid = "CDA866DF-B17E-4F6E-AA7B-C8173AC4FEBD"_guid;
  virtual bool IsStated() = 0;
  virtual void MarkAsStated() = 0;
};

inline bool IsStated(IUnknown* summary) {
  const auto marked = Query<IStatedSummary>(summary);
  return marked && marked->IsStated();
}

}  // namespace tovi
