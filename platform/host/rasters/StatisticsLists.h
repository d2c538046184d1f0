// Lists of statistics and histograms, one for each band.
#pragma once

#include "platform/host/documents/TypedList.h"
#include "platform/host/pixels/Packing.h"
#include "platform/host/rasters/Statistics.h"

namespace tovi {

struct IRasterStatisticsArray : TypedListInterface<IRasterStatistics> {
  static constexpr GUID iid = "A5FC656A-1A54-4CFE-A663-FCAAD164E6AD"_guid;
  static constexpr GUID clsid = "2F5E98E2-87B5-4BDC-AA0B-A38E21B70372"_guid;
  static constexpr const char16_t* elementName = u"RasterStatistics";
};

struct IRasterHistogramArray : TypedListInterface<IRasterHistogram> {
  static constexpr GUID iid = "55AECCF5-B4D9-4E69-AF51-76327E50F3E2"_guid;
  static constexpr GUID clsid = "C6173BE6-8C5D-4C9C-97AE-72F337BB3CE4"_guid;
  static constexpr const char16_t* elementName = u"RasterHistogram";
};

// The statistics and the histogram of one band, as stored with a function.
struct IBandStatisticsResult : Interface<> {
  static constexpr GUID iid = "DBE269BF-6BDE-43F2-9BFB-D90551D7EFE3"_guid;
  virtual HRESULT get_Statistics(IRasterStatistics** out) = 0;  // null if there are none
  virtual HRESULT get_Histogram(IRasterHistogram** out) = 0;
};
ComPtr<IBandStatisticsResult> MakeBandStatisticsHolder(IRasterStatistics* statistics, IRasterHistogram* histogram);

// Returns the record in an object. Null gives invalid statistics, or a histogram without bins.
BandStatistics RecordOf(IRasterStatistics* statistics);
BandHistogram RecordOf(IRasterHistogram* histogram);

// Converts declared statistics of packed values to those of the unpacked ones.
ComPtr<IRasterStatistics> UnpackSummary(IRasterStatistics* statistics, const Packing& packing);
ComPtr<IRasterHistogram> UnpackSummary(IRasterHistogram* histogram, const Packing& packing);

}  // namespace tovi
