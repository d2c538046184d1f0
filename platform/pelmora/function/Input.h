// What a reader asks of a function, and how the function asks the same of its inputs.
#pragma once

#include "platform/pelmora/function/FunctionHelper.h"

namespace tovi {

// One block that a reader asks for.
struct Request {
  std::int64_t column, row;  // of the block's first pixel on the output's grid
  const Raster* output;      // the raster that is read: its grid, its bands, its resampling

  // The same block with more pixels on each side.
  Request Grown(std::int32_t dx, std::int32_t dy) const { return {column - dx, row - dy, output}; }
};

// An input raster of a bound function.
class Input {
 public:
  ComPtr<Raster> raster;
  const char16_t* argument = u"Raster";  // whose value it is, for error messages

  std::int32_t BandCount() const { return raster ? raster->BandCount() : 0; }
  rstPixelType PixelType() const { return raster ? raster->view.pixelType : rstUnknown; }

  // Fills the block with the pixels that belong to the request, in the block's own type, resampled to the output's grid
  // where that differs. The input's band i goes to the block's band i; with a function that picks bands, the i-th band
  // that the reader asks for.
  HRESULT Read(const Request& request, PixelBlock& block) const;
  // The same into a new block of the size of `like`, grown by a border on each side.
  HRESULT Read(const Request& request, const PixelBlock& like, std::int32_t bands, rstPixelType type,
               ComPtr<PixelBlock>& out, std::int32_t border = 0) const;

 private:
  friend class Binding;
  std::int32_t m_options = ReadGrid | ReadResampling | ReadSlices;
  bool m_matchesBands = false;
};

}  // namespace tovi
