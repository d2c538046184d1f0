// Decides how a view gets the pixels of a dataset: from which cells, and whether a function computes on these or on the
// view's. ARCHITECTURE.md lists the cases. `Raster` and `ResampleBands` carry the plan out.
#pragma once

#include "platform/host/rasters/Raster.h"

namespace tovi {

struct ReadPlan {
  enum class Step {
    TakeCells,          // the view has the cells of the dataset or of an overview, which are read or computed
    ComputeOnGrid,      // the function computes on the view's grid, and its inputs are resampled to it
    Resample,           // the cells of the dataset are read or computed, and resampled to the view's grid
    AverageFinerCells,  // the same for an overview of a function, from a finer one
  };
  Step step;
  NativeWindow firstCell{};  // for TakeCells: the cell of the view's first pixel

  bool Resamples() const { return step == Step::Resample || step == Step::AverageFinerCells; }
};

ReadPlan PlanRead(const RasterView& view, const BasicRasterDataset& dataset);

// Returns the preferences with which a function reads its inputs if it computes on the view's cells.
ReaderPreferences PreferencesForInputs(const RasterView& view, const BasicRasterDataset& function);

// Whether means of the band's values have no meaning on the view's cells, going by the pixels of a file that declares
// nothing. Not if somebody has chosen a resampling method, or if a single pixel covers the whole raster.
bool WouldLoseMeaning(const RasterView& view, const BandOf& band);

// Whether a formula needs single cells. No fire burnt between day 0 and day 200, and the mean depth of water is above 0
// wherever a corner is wet.
bool NeedsCells(const RasterView& view);

// Whether the band is a mask without colours and names, of which larger cells get the share.
bool GivesShares(const RasterView& view, const BandOf& band);

// Returns the method by which a band is resampled: that of the view, or nearest neighbour if the band's values must not
// be averaged.
rstResamplingTypes MethodFor(const RasterView& view, const BandOf& band);

// Returns the overview whose cells are resampled by this method; 0 is the full resolution. `cell` is the number of
// native columns and rows that a pixel covers.
std::int32_t LevelFor(const RasterView& view, const BasicRasterDataset& dataset, rstResamplingTypes method,
                      NumberPair cell);

}  // namespace tovi
