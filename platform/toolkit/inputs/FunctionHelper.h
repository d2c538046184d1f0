// Describes and reads one input raster for a function. The library implements IRasterFunctionHelper.
#pragma once

#include "platform/host/rasters/RasterInfo.h"

namespace tovi {

// Settings of the function's reader that also apply to its input.
enum ReadOptions : std::int32_t {
  IgnoreReaderSettings = 0,
  ReadPixelType = 1,
  ReadNoData = 2,
  ReadGrid = 4,
  ReadResampling = 8,
  ReadSlices = 32,
  ReadNeedForNearest = 512,  // nearest neighbour, if the reader needs it
};

// Which values of an input may be averaged when it is resampled.
enum class InputAveraging {
  AsReader,        // measurements, and codes if the reader asks for their mean
  OfMeasurements,  // codes never
  None,            // each pixel has the value of one cell
};

struct IRasterFunctionHelper : Interface<> {
  static constexpr GUID iid = "D6DEB4C8-8D59-4CCA-8174-8C7C95A5707A"_guid;
  virtual HRESULT Init(IUnknown* input) = 0;               // a raster, or anything that can be opened as one
  virtual HRESULT get_RasterInfo(IRasterInfo3** out) = 0;  // never null: an empty one if there is no input
  // Like ReadAligned below, for the input if `source` is null.
  virtual HRESULT Read(IPnt* topLeft, IRaster* source, IRaster* output, IPixelBlock* block) = 0;
  // Whether the function computes on its reader's grid, instead of the input's. Set it before Init.
  virtual HRESULT get_ComputesOnAnyGrid(VARIANT_BOOL* out) = 0;
  virtual HRESULT put_ComputesOnAnyGrid(VARIANT_BOOL value) = 0;
  virtual HRESULT get_PropertyMask(std::int32_t* out) = 0;  // a combination of ReadOptions
  virtual HRESULT put_PropertyMask(std::int32_t options) = 0;
  // Whether only the bands are read that the output's reader requests.
  virtual HRESULT get_ComputesOnlyRequestedBands(VARIANT_BOOL* out) = 0;
  virtual HRESULT put_ComputesOnlyRequestedBands(VARIANT_BOOL value) = 0;
  // Like the function below, for the input if `source` is null.
  virtual HRESULT MatchBands(IRaster* source, IRaster* bandSource, ILongArray** indices, IRaster** out) = 0;
  virtual HRESULT get_Raster(IRaster** out) = 0;  // the input as the function reads it: a copy with other settings
  virtual HRESULT Reset() = 0;                    // releases the input, and resets all settings
};
struct IRasterFunctionHelper2 : Interface<IRasterFunctionHelper> {  // adds nothing; hosts query it
  static constexpr GUID iid = "EB3AA1A6-1FA8-4F1B-9A4A-653A5D553212"_guid;
};

inline constexpr GUID CLSID_RasterFunctionHelper = "B55F1F83-3745-4C88-BBE1-4FC7A0273409"_guid;

// Returns the source with the bands that `bandSource` shows, by their indices. Returns the same object if nothing
// changes. Skips indices that the source does not have.
ComPtr<Raster> MatchBands(const ComPtr<Raster>& source, const Raster* bandSource);

// Returns the source with the view in which ReadAligned reads it.
ComPtr<Raster> Align(const Raster& source, const Raster& output, std::int32_t options, InputAveraging averaging);

// Reads the source for the block that begins at (column, row) of the output raster. Includes pixels beyond the output's
// edge, so that neighbourhoods are complete. Without an output raster, reads the source as it is. Returns S_FALSE, and
// valid pixels of 0, if the output has no cells.
HRESULT ReadAligned(const Raster& source, const Raster* output, std::int64_t column, std::int64_t row,
                    PixelBlock& block, std::int32_t options, InputAveraging averaging = InputAveraging::AsReader);

}  // namespace tovi
