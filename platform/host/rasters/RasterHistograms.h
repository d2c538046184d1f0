// The histograms of all bands of a raster.
#pragma once

#include "platform/host/rasters/Statistics.h"

namespace tovi {

// The class also implements IArray, so it can be used as a list of histograms.
struct IRasterHistograms : Interface<> {
  static constexpr GUID iid = "5BC31BB5-F7C3-4CAD-9B8E-176CD7399D22"_guid;
  virtual HRESULT get_Count(std::int32_t* out) = 0;
  virtual HRESULT get_Element(std::int32_t band, IRasterHistogram** out) = 0;  // may be null
  virtual HRESULT Add(IRasterHistogram* histogram) = 0;
};

inline constexpr GUID CLSID_RasterHistograms = "22185FBC-8AAE-43DF-BF15-9A0BD60AB0C4"_guid;
ComPtr<IRasterHistograms> MakeRasterHistograms();

}  // namespace tovi
