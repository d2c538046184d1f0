#include "platform/host/rasters/ReadPlan.h"

#include "platform/host/geometry/CommonCells.h"
#include "platform/host/geometry/Projecting.h"
#include "platform/host/rasters/PixelKey.h"
#include "platform/host/rasters/Placement.h"
#include "platform/host/rasters/Resample.h"

namespace tovi {
namespace {

using Description = BasicRasterDataset::Description;

// A mean may be computed from an overview whose cells are this many times finer than the pixel, along each axis.
// Coarser ones will not do, because many overviews were made by nearest neighbour, and contain single cells instead of
// means.
constexpr double fewestCellsAcrossMean = 4;

// Finds the first cell of a grid among those of a dataset or an overview. False if their cells do not coincide.
bool FindOffset(const Grid& grid, const Grid& native, CellOffset& out) {
  const double width = native.CellWidth(), height = native.CellHeight();
  if (!(width > 0 && height > 0)) return false;
  const double left = (grid.extent.xmin - native.extent.xmin) / width;
  const double right = (grid.extent.xmax - native.extent.xmin) / width;
  const double top = (native.extent.ymax - grid.extent.ymax) / height;
  const double bottom = (native.extent.ymax - grid.extent.ymin) / height;
  out = {std::llround(left), std::llround(top)};
  // In cells, at both ends. Some text files round the cell size, and interpolation would change all whole numbers.
  constexpr double tolerance = 0.01;
  const auto near = [&](double a, double b) { return std::fabs(a - b) < tolerance; };
  return near(left, static_cast<double>(out.column)) && near(right, static_cast<double>(out.column + grid.columns)) &&
         near(top, static_cast<double>(out.row)) && near(bottom, static_cast<double>(out.row + grid.rows));
}

// Whether the grid's corners have the same coordinates on another map. Those of WGS 84 and ETRS89 differ by a tenth of
// a millimetre.
bool KeepsCoordinates(const Grid& grid, ISpatialReference* otherMap) {
  WKSPoint corners[] = {{grid.extent.xmin, grid.extent.ymin}, {grid.extent.xmax, grid.extent.ymax}};
  if (Failed(Project(corners, grid.reference, otherMap))) return false;
  Grid moved = grid;
  moved.extent = {corners[0].x, corners[0].y, corners[1].x, corners[1].y};
  CellOffset offset{};
  return FindOffset(moved, grid, offset) && offset.column == 0 && offset.row == 0;
}

// Whether overviews may be read. Not if the chain sets the cell size, because overviews may contain single cells
// instead of means. For remote files, overviews are read even then, unless the method needs all cells.
bool MayUseOverviews(const RasterView& view, const Description& about) {
  // JPEG 2000 overviews contain means, even of codes.
  if (about.format.starts_with(u"JP2") && MethodFor(view, view.bands.front()) == rstNearest) return false;
  const bool makesMeans = view.avoidsMeansOfOverviews && view.resampling != rstNearest;
  return !(view.prefersFullResolution || makesMeans) ||
         (about.isRemote && !about.isComputed && !TakesAllCells(view.resampling));
}

// Returns the position of a view on the same map in the dataset, or in an overview. Empty if the view has other cells.
std::optional<NativeWindow> FindCells(const RasterView& view, const BasicRasterDataset& dataset) {
  const Description& about = dataset.About();
  // Overviews of files may contain single cells instead of means.
  const bool needsMeans = !about.isComputed && Interpolates(view.resampling);
  const std::int32_t levels =
      !needsMeans && MayUseOverviews(view, about) ? static_cast<std::int32_t>(about.overviews.size()) : 0;
  for (std::int32_t level = 0; level <= levels; ++level)
    if (CellOffset offset{}; FindOffset(view.grid, dataset.LevelGrid(level), offset))
      return NativeWindow{level, offset.column, offset.row};
  return std::nullopt;
}

bool HasLargerCells(const RasterView& view, const BandOf& band) {
  constexpr double clearlyLarger = 1.5;
  return Placement(view, band.dataset->About().native).CellsPerPixel() >= clearlyLarger;
}

// Whether the reader does not accept means of the band's values.
bool RefusesMeans(const RasterView& view, const BandOf& band) {
  return view.readerNeedsCodes || WouldLoseMeaning(view, band) ||
         (view.HoldsCodes(band) && !view.averagesCodes && !GivesShares(view, band));
}

// Whether a pixel of the view depends on several cells of the dataset. Nearest neighbour and stored codes take the
// value of one cell, and so do measurements that are not averaged, unless there are overviews, which contain means.
// Codes that are computed from a window, like the direction of a slope, depend on all cells in it.
bool CombinesCells(const RasterView& view, const BasicRasterDataset& dataset) {
  return std::ranges::any_of(view.bands, [&](const BandOf& band) {
    if (band.dataset.Get() != &dataset) return false;
    const Quantity& quantity = view.QuantityOf(band);
    const bool areCodes = (RefusesMeans(view, band) && view.HoldsCodes(band)) || WouldLoseMeaning(view, band);
    const bool takesMeans =
        view.resampling != rstNearest && (!view.readerNeedsCodes || !dataset.About().overviews.empty());
    return (areCodes && quantity.dependsOnNeighbours) ||
           ((!areCodes || quantity.isComputedAfterResampling) && takesMeans);
  });
}

// Whether a function has to compute on its own cells, because it decides about each pixel, or is a mask whose share is
// wanted.
bool DecidesOnOwnCells(const RasterView& view, const BasicRasterDataset& dataset, double cellsPerPixel) {
  // In such large pixels, the seams between the inputs are invisible, so overviews of the inputs may be used.
  const bool hidesSeams = cellsPerPixel >= 2 * fewestCellsAcrossMean;
  const bool decides = dataset.About().pixelDecision > (hidesSeams ? PixelDecision::Joins : PixelDecision::Nothing);
  return (decides && CombinesCells(view, dataset)) ||
         std::ranges::any_of(view.bands, [&](const BandOf& band) { return GivesShares(view, band); });
}

// Whether a function can compute on the view's cells, which are not its own. If a function above has set larger cells
// (`prefersFullResolution`), these get the mean of the results, and not the result of mean inputs.
bool CanComputeOnGrid(const RasterView& view, const Description& about, bool isSameMap, double cellsPerPixel) {
  constexpr double rounding = 1 + 1e-9, clearlyCoarser = 1.05;
  const Grid &grid = view.grid, &native = about.native;
  const bool isCoarser =
      grid.CellWidth() > native.CellWidth() * rounding || grid.CellHeight() > native.CellHeight() * rounding;
  switch (about.CellsOf(about.VariableOf(view.slices))) {
    case Cells::Own: return false;
    case Cells::OfReader: return isSameMap && !(isCoarser && view.prefersFullResolution);
    case Cells::OfZoomedOutReader: return isSameMap && isCoarser && !view.prefersFullResolution;
    case Cells::OfCoarserReader: return isSameMap && isCoarser;
    case Cells::OfReaderOnAnyMap: break;
  }
  const bool addsTransform = MovesPixels(view.transform) && view.transform != about.transform;
  return !addsTransform && !(view.prefersFullResolution && about.mayBeNonlinear && cellsPerPixel > clearlyCoarser);
}

}  // namespace

ReadPlan PlanRead(const RasterView& view, const BasicRasterDataset& dataset) {
  using enum ReadPlan::Step;
  const Description& about = dataset.About();
  const bool movesPixels = MovesPixels(view.transform);
  if (about.isUnbounded && !movesPixels) return {ComputeOnGrid};
  const bool isSameMap = !movesPixels && !NeedsLongitudeShift(view.grid, about.native) &&
                         (!NeedProjecting(view.grid.reference, about.native.reference) ||
                          KeepsCoordinates(view.grid, about.native.reference));
  if (const std::optional<NativeWindow> cells = isSameMap ? FindCells(view, dataset) : std::nullopt) {
    // The functions below do not use a still finer level for this, because each function in a chain would multiply the
    // number of cells.
    const bool averagesResults = cells->level > 0 && about.pixelDecision > PixelDecision::Joins &&
                                 !TakesAllCells(view.resampling) && CombinesCells(view, dataset);
    if (averagesResults) return {AverageFinerCells};
    // These functions may depend on the view's extent, like a mosaic that starts with the images in the middle.
    const bool needsViewGrid = about.CellsOf(about.VariableOf(view.slices)) == Cells::OfReaderOnAnyMap;
    return needsViewGrid ? ReadPlan{ComputeOnGrid} : ReadPlan{TakeCells, *cells};
  }
  // The view gets one of the results, like the most frequent one, or the nearest if a function above requires that.
  const bool selectsResult = ChoosesCell(view.resampling) || (view.resampling == rstNearest && view.resamplingOfInputs);
  if (!about.isComputed || selectsResult) return {Resample};
  const double cellsPerPixel = Placement(view, about.native).CellsPerPixel();
  const bool computesOnGrid =
      !DecidesOnOwnCells(view, dataset, cellsPerPixel) && CanComputeOnGrid(view, about, isSameMap, cellsPerPixel);
  return {computesOnGrid ? ComputeOnGrid : Resample};
}

ReaderPreferences PreferencesForInputs(const RasterView& view, const BasicRasterDataset& function) {
  const Description& about = function.About();
  ReaderPreferences preferences = view;
  preferences.prefersFullResolution = view.prefersFullResolution || HaveCommonCells(view.grid, about.native);
  // A function with a window, like 3 × 3 cells, may use overviews if it is computed on a coarse grid.
  if (about.CellsOf(about.VariableOf(view.slices)) == Cells::OfZoomedOutReader)
    preferences.avoidsMeansOfOverviews = false;
  return preferences;
}

bool NeedsCells(const RasterView& view) {
  return view.isCompared && view.hasDefaultResampling && !view.HasCellsOfDatasets() &&
         (IsInteger(view.bands.front().dataset->About().pixelType) || HasLargerCells(view, view.bands.front()));
}

bool GivesShares(const RasterView& view, const BandOf& band) {
  return view.takesShares && view.hasDefaultResampling && IsFloating(view.pixelType) && HasLargerCells(view, band) &&
         !band.dataset->About().isThematic && band.dataset->PatternOf(band.index) == PixelPattern::Mask;
}

bool WouldLoseMeaning(const RasterView& view, const BandOf& band) {
  if (!view.hasDefaultResampling || view.showsPattern || view.resamplingOfInputs || view.avoidsMeansOfOverviews)
    return false;
  switch (band.dataset->PatternOf(band.index)) {
    case PixelPattern::Smooth: return false;
    case PixelPattern::Scattered: return !HasLargerCells(view, band);
    case PixelPattern::Mask: return !GivesShares(view, band);
    case PixelPattern::Classes: break;
  }
  return true;
}

rstResamplingTypes MethodFor(const RasterView& view, const BandOf& band) {
  const Description& about = band.dataset->About();
  if (!IsReal(about.pixelType)) return rstNearest;  // complex numbers and records
  const bool takesMean = view.resampling != rstNearest && !ChoosesCell(view.resampling);
  return takesMean && RefusesMeans(view, band) ? rstNearest : view.resampling;
}

std::int32_t LevelFor(const RasterView& view, const BasicRasterDataset& dataset, rstResamplingTypes method,
                      NumberPair cell) {
  const Description& about = dataset.About();
  if (!MayUseOverviews(view, about)) return 0;
  // A function's overviews already contain means, unless it decides about each pixel.
  const bool takesFinerCells =
      about.isComputed ? method == rstAverage && about.pixelDecision > PixelDecision::Joins : Interpolates(method);
  const double coarseness = std::min(cell.x, cell.y) / (takesFinerCells ? fewestCellsAcrossMean : 1);
  std::int32_t level = 0;
  double finer = 1;  // cell size of the level, in native cells
  for (const auto& [columns, rows] : about.overviews) {
    const double coarser = static_cast<double>(about.native.columns) / columns;
    if (!(coarseness - finer > view.overviewThreshold * (coarser - finer))) break;
    ++level;
    finer = coarser;
  }
  return level;
}

}  // namespace tovi
