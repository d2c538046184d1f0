// Statistics and histograms of bands, as plain records.
#pragma once

#include "platform/runtime/Class.h"
#include "platform/runtime/Stream.h"

namespace tovi {

inline constexpr double unknownNumber = std::numeric_limits<double>::quiet_NaN();

// Unknown values are NaN, and the pixel count is 0: a function often knows only the range of its results.
struct BandStatistics {
  bool isValid = false;
  // The standard deviation is divided by n, not by n - 1.
  double minimum = 0, maximum = 0, mean = unknownNumber, standardDeviation = unknownNumber;
  std::int32_t skipFactorX = 1, skipFactorY = 1;  // 0: pixels were not read, and the range is the possible one
  std::int64_t pixelCount = 0;
  double median = unknownNumber;
  std::vector<double> covariances = {};  // with each band of the dataset, divided by n; may be empty
  std::vector<double> ignoredValues = {};

  bool HasMoments() const { return isValid && mean == mean && standardDeviation == standardDeviation; }
};

// The raster info, the bands and the key properties of a raster refer to the same object.
struct IRasterStatistics : Interface<> {
  static constexpr GUID iid = "7E7E6103-FA34-11D1-8D22-0000F8780535"_guid;
  virtual HRESULT get_Values(BandStatistics* out) = 0;  // S_FALSE if they are not valid
  virtual HRESULT put_Values(const BandStatistics& values) = 0;
};

struct BandHistogram {
  double low = 0, high = 0;  // outer edges of the bins, which have equal widths
  std::vector<double> counts;
};

struct IRasterHistogram : Interface<> {
  static constexpr GUID iid = "7ACA3D0B-0629-11D2-8D24-0000F8780535"_guid;
  virtual HRESULT get_Values(BandHistogram* out) = 0;
  virtual HRESULT put_Values(const BandHistogram& values) = 0;
};

inline constexpr GUID CLSID_RasterStatistics = "8446EB83-3251-4F20-8B79-1D5421E39D4A"_guid;
inline constexpr GUID CLSID_RasterHistogram = "B01293EA-88D0-4E7D-AF82-A0B10BAC9B33"_guid;
ComPtr<IRasterStatistics> MakeStatistics(const BandStatistics& values = {});
ComPtr<IRasterHistogram> MakeHistogram(const BandHistogram& values = {});

}  // namespace tovi
