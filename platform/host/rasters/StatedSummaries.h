// Marks statistics and histograms that a user has declared, instead of computing them from pixels.
#pragma once

#include "platform/host/rasters/Statistics.h"

namespace tovi {

// Declared ones hold for each slice of a series, computed ones for all of its slices together.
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
