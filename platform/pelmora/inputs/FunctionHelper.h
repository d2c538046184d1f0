// Binding and reading one input raster on behalf of a function. The class belongs to the class library.
#pragma once

#include "platform/host/rasters/RasterInfo.h"

namespace tovi {

// What an input takes over from the raster that is read, before it is read itself.
enum ReadOptions : std::int32_t {
  ReadNothing = 0,
  ReadPixelType = 1,
  ReadNoData = 2,
  ReadGrid = 4,
  ReadResampling = 8,
  ReadSlices = 32,
  ReadNearest = 512,  // whether its reader wants nothing between two numbers
  ReadChoice = 256,   // of the resampling methods those that choose one of the cells: classes take these, too
};

// What a function takes an input's numbers for where they may be codes.
enum class DoubtfulNumbers {
  AsReader,      // what its own reader takes them for
  Measurements,  // they can be averaged
  Codes,
  AllCodes,  // and so are those that their own dataset takes for measurements
};

struct IRasterFunctionHelper : Interface<> {
  static constexpr GUID iid = "D6DEB4C8-8D59-4CCA-8174-8C7C95A5707A"_guid;
  virtual HRESULT Init(IUnknown* input) = 0;
  virtual HRESULT get_RasterInfo(IRasterInfo3** out) = 0;  // never null: an empty one is made and kept
  virtual HRESULT Read(IPnt* topLeft, IRaster* source, IRaster* output, IPixelBlock* block) = 0;
  virtual HRESULT get_ComputesOnAnyGrid(VARIANT_BOOL* out) = 0;
  virtual HRESULT put_ComputesOnAnyGrid(VARIANT_BOOL value) = 0;
  virtual HRESULT get_PropertyMask(std::int32_t* out) = 0;
  virtual HRESULT put_PropertyMask(std::int32_t options) = 0;
  virtual HRESULT get_PicksBands(VARIANT_BOOL* out) = 0;
  virtual HRESULT put_PicksBands(VARIANT_BOOL value) = 0;
  virtual HRESULT MatchBands(IRaster* source, IRaster* bandSource, ILongArray** indices, IRaster** out) = 0;
  virtual HRESULT get_Raster(IRaster** out) = 0;
  virtual HRESULT Reset() = 0;
};
struct IRasterFunctionHelper2 : Interface<IRasterFunctionHelper> {
  static constexpr GUID iid = "EB3AA1A6-1FA8-4F1B-9A4A-653A5D553212"_guid;
};

inline constexpr GUID CLSID_RasterFunctionHelper = "B55F1F83-3745-4C88-BBE1-4FC7A0273409"_guid;

// The source reduced to the bands that `bandSource` shows: its band i asks for the source's band of that index. The
// same object when nothing changes; indices past the source's end are skipped.
ComPtr<Raster> MatchBands(const ComPtr<Raster>& source, const Raster* bandSource);

// Reads the source for the block that begins at (column, row) of the output raster. Pixels of the source beyond the
// output's edge are read too, so neighbourhoods are whole. Without an output raster a plain read. S_FALSE and an
// untouched block when the output has no cells.
HRESULT ReadAligned(const Raster& source, const Raster* output, std::int64_t column, std::int64_t row,
                    PixelBlock& block, std::int32_t options, DoubtfulNumbers doubtful = DoubtfulNumbers::AsReader);

}  // namespace tovi
