// What a reader asks of a function, and how the function asks the same of its inputs.
#pragma once

#include "platform/pelmora/inputs/FunctionHelper.h"

namespace tovi {

// Pixels around a block: so many on each of its sides.
struct Border {
  std::int32_t left, above, right, below;

  constexpr Border(std::int32_t all) : Border(all, all) {}
  constexpr Border(std::int32_t columns, std::int32_t rows) : Border(columns, rows, columns, rows) {}
  constexpr Border(std::int32_t onLeft, std::int32_t onTop, std::int32_t onRight, std::int32_t onBottom)
      : left(onLeft), above(onTop), right(onRight), below(onBottom) {}

  constexpr std::int64_t Columns() const { return std::int64_t{left} + right; }
  constexpr std::int64_t Rows() const { return std::int64_t{above} + below; }
};

// One block that a reader asks for.
struct Request {
  std::int64_t column, row;  // of the block's first pixel on the grid
  const Raster* output;      // the raster that is read: its grid, its bands, its resampling; a host may name none
  const Grid& grid;          // on which the block is computed: the reader's, else the output's own

  // The same block with more pixels on each side.
  Request Grown(std::int32_t dx, std::int32_t dy) const { return {column - dx, row - dy, output, grid}; }

  // So many pixels on each side of a block, as far as the grid has cells there.
  Border FrameOf(const PixelBlock& block, std::int32_t width) const;

  // On the map, so many cells from the block's upper left corner: the first pixel's centre is at X(0.5), Y(0.5).
  double X(double columns) const {
    return grid.extent.xmin + (static_cast<double>(column) + columns) * grid.CellWidth();
  }
  double Y(double rows) const { return grid.extent.ymax - (static_cast<double>(row) + rows) * grid.CellHeight(); }
  WKSEnvelope Extent(const PixelBlock& block) const { return {X(0), Y(block.Height()), X(block.Width()), Y(0)}; }

  // Which band of the output a band of the block is. They differ in a function that picks bands.
  std::int32_t Band(std::int32_t ofBlock) const {
    return output && ofBlock < output->BandCount() ? output->view.bands[static_cast<std::size_t>(ofBlock)].index
                                                   : ofBlock;
  }
};

inline constexpr std::int32_t usualReadOptions = ReadGrid | ReadResampling | ReadNearest | ReadChoice;

// What an input takes over from the function's reader.
struct ReadSettings {
  std::int32_t options = usualReadOptions;
  bool picksBands = false;     // only the bands that the reader asks for are read
  bool choosesSlices = false;  // the function chooses its input's slices; otherwise they are the reader's
  DoubtfulNumbers doubtful = DoubtfulNumbers::AsReader;
};

// An input raster of a bound function.
class Input {
 public:
  ComPtr<Raster> raster;
  const char16_t* argument = u"Raster";  // whose value it is, for error messages

  std::int32_t BandCount() const { return raster ? raster->BandCount() : 0; }
  rstPixelType PixelType() const { return raster ? raster->view.pixelType : rstUnknown; }
  // The type to read the request in when fractions count: between cells that hold whole numbers there are some.
  rstPixelType TypeWithFractions(const Request& request) const;
  // The type to read it in for a block of results, which may have fractions or not.
  rstPixelType TypeFor(const Request& request, const PixelBlock& results) const {
    return IsFloating(results.Type()) ? TypeWithFractions(request) : PixelType();
  }
  // Whether its pixels are computed on the grid of whoever reads them. A function that only hands them on does so too.
  bool ComputesOnAnyGrid() const {
    return BandCount() > 0 && raster->view.bands.front().dataset->About().cells == Cells::OfReaderOnAnyMap;
  }

  // Fills the block with the pixels that belong to the request, in the block's own type, resampled to the output's grid
  // where that differs. The input's band i goes to the block's band i; with a function that picks bands, the i-th band
  // that the reader asks for.
  HRESULT Read(const Request& request, PixelBlock& block) const;
  // Reads into a new block of the size of `like`, grown by a border, and of the type for such results or another one.
  HRESULT Read(const Request& request, const PixelBlock& like, std::int32_t bands, ComPtr<PixelBlock>& out,
               Border border = 0) const {
    return Read(request, like, bands, TypeFor(request, like), out, border);
  }
  HRESULT Read(const Request& request, const PixelBlock& like, std::int32_t bands, rstPixelType type,
               ComPtr<PixelBlock>& out, Border border = 0) const;
  // The input as it shows the slice that the request asks for, and no other: for what is learnt from its whole extent.
  // A raster without slices stays as it is.
  Input SliceOf(const Request& request) const;

  // What the input calls the output's variable of this name.
  const String& OwnNameOf(const String& variable) const;

  // For an input that is read unlike the others of its function, like a mask: after it is opened.
  void UseOwnSettings(const ReadSettings& settings) { m_settings = std::make_shared<ReadSettings>(settings); }

 private:
  friend class BoundInputs;
  ReadSettings Settings() const;
  // Who reads, with this input's names for its variables; null when the request names nobody.
  ComPtr<Raster> ReaderOf(const Request& request) const;

  std::shared_ptr<const ReadSettings> m_settings;
  bool m_isLookedUp = false, m_hasOwnMethod = false;  // as OpenOptions has said
  // What the output calls its variables and this input calls them, where that differs.
  std::vector<std::pair<String, String>> m_variableNames;
};

// Several inputs: {&m_first, &m_second}, or a list that holds them or points to them.
template <class I>
class InputList : public std::vector<I*> {
 public:
  InputList(std::initializer_list<I*> inputs) : std::vector<I*>(inputs) {}
  template <std::ranges::range List>
  InputList(List&& list) {
    for (auto&& one : list)
      if constexpr (std::is_pointer_v<std::remove_cvref_t<decltype(one)>>) this->push_back(one);
      else this->push_back(&one);
  }
};

}  // namespace tovi
