// The inputs of a function that is being bound.
#pragma once

#include "platform/host/multidimensional/Merging.h"
#include "platform/toolkit/arguments/FunctionCall.h"
#include "platform/toolkit/binding/BoundArguments.h"
#include "platform/toolkit/binding/CommonPacking.h"

namespace tovi {

struct OpenOptions {
  bool isOptional = false;  // no failure if the argument is missing: the input has no raster then
  bool onlyFirstBand = false;
  bool isNeverInterpolated = false;  // the function looks up the values in a table, so they must not be interpolated
  // The input only decides which pixels of the output are valid, and the output has none of its values.
  bool isMask = false;
  std::optional<rstResamplingTypes> resampling = {};  // replaces the method of the raster and of the reader
};

// Returns whether the predicate is true for any band of the rasters.
template <class Predicate>
bool AnyBand(std::span<const ComPtr<Raster>> rasters, const Predicate& predicate) {
  const auto hasBand = [&](const ComPtr<Raster>& raster) { return std::ranges::any_of(raster->view.bands, predicate); };
  return std::ranges::any_of(rasters, hasBand);
}

// How several inputs are resampled to one grid.
struct GridRules {
  std::optional<std::int32_t> extentType = {};    // a toviExtentType; none: the argument "ExtentType"
  std::optional<std::int32_t> cellsizeType = {};  // a toviCellsizeType; none: the argument "CellsizeType"
  double rounding = 0.5;                          // added to the grid's column and row counts before truncation
  bool sharesSlices = true;                       // otherwise, each input keeps its own slices
};

// An operation that fails has already added its error to the error chain, so callers only return its code.
class BoundInputs : public BoundArguments {
 public:
  // Each input has a copy of its raster, whose view the function may change. All of them are read with the
  // settings of Describe, whether they are opened before it or after.

  HRESULT Open(const char16_t* name, Input& out, const OpenOptions& options = {}) const;
  // Opens a value that the function has found or created itself. Errors name the argument `name`.
  HRESULT Open(const char16_t* name, const VARIANT& value, Input& out, const OpenOptions& options = {}) const;
  // Rejects an input with other numbers of bands. Leaves out a band of opacity, because transparent pixels are NoData
  // in all bands.
  HRESULT CheckBandCount(Input& input, std::initializer_list<std::int32_t> allowed, HRESULT code = E_BAND_COUNT) const;
  // Opens arguments of which some may be numbers. A number becomes a constant raster in the shape of the last real one
  // or, when there is none, of the argument "RasterInfo".
  struct Operand {
    const char16_t* name;
    Input& input;
  };
  HRESULT OpenOperands(std::initializer_list<Operand> operands) const;
  // Opens one input for each element of a list, with numbers as in OpenOperands. A single raster is a list of one. If
  // the function was bound with a raster or a list instead of arguments, opens that.
  HRESULT OpenList(const char16_t* name, std::vector<Input>& out, const OpenOptions& options = {}) const;
  // Opens the result of another function. Errors name the argument `name`. `out` may be one of the call's values.
  //   binding.OpenResult(u"Raster", {u"SlopeFunction", {{u"DEM", m_input}, {u"ZFactor", 2.0}}}, m_slope)
  HRESULT OpenResult(const char16_t* name, const FunctionCall& call, Input& out) const;

  // Resamples the inputs to one grid. Call this before Describe. The function can then compute on any grid. Exception:
  // if all inputs are pixels of one image with control points, the function computes on these pixels, and its output is
  // resampled.
  HRESULT ShareGrid(const InputList<Input>& inputs, const GridRules& rules = {});
  // For functions that pass on or multiply values, after ShareGrid: warns if the input may have counts per cell, and
  // the output has smaller cells, to which the user has not agreed.
  void WarnOfSpreadCounts(const Input& input) const;
  // Warns if the first input determines the cell size, and other inputs have much smaller cells. `advice` is a
  // sentence.
  void WarnOfCoarseCells(const InputList<const Input>& inputs, TextView advice) const;
  // Gives the output the slices that the inputs share, by the arguments "MatchVariable" and "UnionDimension". A raster
  // without slices is combined with each slice. ShareGrid does the same.
  HRESULT ShareSlices(const InputList<Input>& inputs);
  MergeRules RulesOfSlices() const;  // according to these two arguments
  // Repeats this Bind with unpacked inputs. For a function that passes on pixels, but combines or compares packed
  // values with other numbers.
  void RequireUnpacked() const { m_needsUnpacked = true; }
  // For a function that needs integers, of the type `widest` at most. If an earlier function has taken a wider type for
  // its results, this undoes it. Arguments that declare `.widestIntegerType` are converted automatically.
  HRESULT ConvertToIntegers(const char16_t* name, Raster& raster, rstPixelType widest) const;
  // Returns the raster in the pixel type that the host requested, for rasters that are not opened as inputs.
  Variant InRequestedType(const Variant& raster) const;

 protected:
  using BoundArguments::BoundArguments;

  // Replaces the input's raster by `bound`, which shows the same pixels.
  void Replace(Input& input, ComPtr<Raster> bound) const;

  bool m_passesTypeToInputs = false;  // inputs compute the type that the host requested
  bool m_unpacksInputs = false;       // inputs with a scale and an offset are unpacked
  const std::shared_ptr<ReadSettings> m_readSettings = std::make_shared<ReadSettings>();  // shared by all inputs
  mutable std::vector<ComPtr<Raster>> m_openedRasters;             // also those opened after Describe
  mutable std::set<const BasicRasterDataset*> m_constantDatasets;  // of inputs that are numbers
  mutable bool m_hasMask = false;                                  // an input only decides which pixels are valid
  mutable bool m_needsUnpacked = false;                            // RequireUnpacked was called
  bool m_sharesGrid = false;                                       // ShareGrid was called
  ComPtr<MultidimensionalInfo> m_commonSlices;  // of all inputs; null if the output has those of the described input

 private:
  HRESULT AddInput(const char16_t* name, const Raster& raster, const OpenOptions& options, Input& out) const;
  HRESULT OpenTogether(std::span<const Operand> operands, std::span<const Variant> values,
                       const OpenOptions& options) const;
};

}  // namespace tovi
