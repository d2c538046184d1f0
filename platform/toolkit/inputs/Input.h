// What a reader requests from a function, and how the function requests the same from its inputs.
#pragma once

#include "platform/toolkit/inputs/FunctionHelper.h"

namespace tovi {

// Number of pixels on each side of a block.
struct Border {
  std::int32_t left, above, right, below;

  constexpr Border(std::int32_t all) : Border(all, all) {}
  constexpr Border(std::int32_t columns, std::int32_t rows) : Border(columns, rows, columns, rows) {}
  constexpr Border(std::int32_t onLeft, std::int32_t onTop, std::int32_t onRight, std::int32_t onBottom)
      : left(onLeft), above(onTop), right(onRight), below(onBottom) {}

  constexpr std::int64_t Columns() const { return std::int64_t{left} + right; }
  constexpr std::int64_t Rows() const { return std::int64_t{above} + below; }
};

// A block that a reader requests.
struct Request {
  std::int64_t column, row;  // of the block's first pixel on the grid
  const Raster* reader;      // the raster for which the block is computed, with its bands and resampling; can be null
  const Grid& grid;          // the grid on which the block is computed: the reader's, otherwise the output's own

  // Returns the request for this block with more pixels on each side.
  Request WithBorder(std::int32_t dx, std::int32_t dy) const { return {column - dx, row - dy, reader, grid}; }

  // Returns a border of this width around the block, without the parts that lie outside the grid.
  Border BorderInsideGrid(const PixelBlock& block, std::int32_t width) const;

  // Map coordinates of a point so many cells away from the block's upper left corner. The first pixel's centre is at
  // X(0.5), Y(0.5).
  double X(double columns) const {
    return grid.extent.xmin + (static_cast<double>(column) + columns) * grid.CellWidth();
  }
  double Y(double rows) const { return grid.extent.ymax - (static_cast<double>(row) + rows) * grid.CellHeight(); }
  WKSEnvelope Extent(const PixelBlock& block) const { return {X(0), Y(block.Height()), X(block.Width()), Y(0)}; }

  // Returns the index of the output's band that a band of the block shows. The two differ if the function only computes
  // the requested bands.
  std::int32_t OutputBand(std::int32_t bandOfBlock) const {
    const bool isKnown = reader && bandOfBlock < reader->BandCount();
    return isKnown ? reader->view.bands[static_cast<std::size_t>(bandOfBlock)].index : bandOfBlock;
  }
};

inline constexpr std::int32_t usualReadOptions = ReadGrid | ReadResampling | ReadNeedForNearest;

// What an input takes over from the function's reader.
struct ReadSettings {
  std::int32_t options = usualReadOptions;  // a combination of ReadOptions
  bool onlyRequestedBands = false;          // only the bands that the reader asks for are read
  bool choosesSlices = false;               // the function chooses its input's slices; otherwise they are the reader's
  InputAveraging means = InputAveraging::AsReader;  // which values are averaged if the input is resampled
};

// An input raster of a bound function.
class Input {
 public:
  ComPtr<Raster> raster;
  const char16_t* argument = u"Raster";  // the argument's name, for error messages

  std::int32_t BandCount() const { return raster ? raster->BandCount() : 0; }
  rstPixelType PixelType() const { return raster ? raster->view.pixelType : rstUnknown; }
  // Returns the pixel type for reading this request if fractions matter, because resampled integers have fractions.
  rstPixelType TypeWithFractions(const Request& request) const;
  // Same, but only with fractions if the results are floating-point numbers.
  rstPixelType TypeFor(const Request& request, const PixelBlock& results) const {
    return IsFloating(results.Type()) ? TypeWithFractions(request) : PixelType();
  }
  // Reads integers as floating-point numbers from now on, because fractions of interpolated values, and of an
  // expression's earlier steps, must not be rounded before a formula uses them.
  void KeepFractions();
  // Whether the pixels are computed on the grid of any reader. A function that only passes them on does the same.
  bool ComputesOnAnyGrid() const {
    return BandCount() > 0 && raster->view.bands.front().dataset->About().cells == Cells::OfReaderOnAnyMap;
  }

  // Fills the block with the pixels of the request, in the block's own type, resampled to the output's grid if
  // necessary. Band i of the input goes to band i of the block. With `onlyRequestedBands`, the block gets the bands
  // that the reader requests.
  HRESULT Read(const Request& request, PixelBlock& block) const;
  // Creates a block with the size of `like`, plus a border, and reads into it. Its type is TypeFor(request, like), or
  // the given one.
  HRESULT ReadNewBlock(const Request& request, const PixelBlock& like, std::int32_t bands, ComPtr<PixelBlock>& out,
                       Border border = 0) const {
    return ReadNewBlock(request, like, bands, TypeFor(request, like), out, border);
  }
  HRESULT ReadNewBlock(const Request& request, const PixelBlock& like, std::int32_t bands, rstPixelType type,
                       ComPtr<PixelBlock>& out, Border border = 0) const;
  // Returns the input with a raster of its own, whose view may be changed.
  Input Copy() const {
    Input copy = *this;
    copy.raster = raster->Copy();
    return copy;
  }
  // Returns the input with only these slices, whichever its reader requests.
  Input FixedTo(SliceDefinition slices) const {
    Input fixed = Copy();
    fixed.raster->view.slices = std::move(slices);
    fixed.raster->view.slicesAreFixed = true;
    return fixed;
  }
  // Returns the input with only the slice that the request asks for, to analyse the whole extent of this slice. A
  // raster without slices does not change.
  Input SliceOf(const Request& request) const;

  // Returns the input's name of this variable of the output.
  const String& InputNameOf(const String& variable) const;

  // For an input that is read in another way than the function's other inputs, like a mask. Call this after opening it.
  void UseOwnSettings(const ReadSettings& settings) { m_settings = std::make_shared<ReadSettings>(settings); }

 private:
  friend class BoundInputs;
  ReadSettings Settings() const;
  // Returns the reader with this input's names of its variables; null if the request names no reader.
  ComPtr<Raster> ReaderOf(const Request& request) const;

  std::shared_ptr<const ReadSettings> m_settings;
  bool m_isNeverInterpolated = false, m_hasOwnResampling = false;  // from OpenOptions
  // The output's and this input's names of the same variables, if they differ.
  std::vector<std::pair<String, String>> m_outputAndInputNames;
};

// Several inputs: {&m_first, &m_second}, or a list that holds them or points to them.
template <class I>
class InputList : public std::vector<I*> {
 public:
  InputList(std::initializer_list<I*> inputs) : std::vector<I*>(inputs) {}
  template <std::ranges::range List>
  InputList(List&& list) {
    for (auto&& element : list)
      if constexpr (std::is_pointer_v<std::remove_cvref_t<decltype(element)>>) this->push_back(element);
      else this->push_back(&element);
  }
};

}  // namespace tovi
