#include "apps/render/Output.h"

#include <unistd.h>

#include <cstdio>

#include "apps/render/Inputs.h"
#include "apps/render/PixelTypes.h"
#include "platform/host/geometry/Projecting.h"
#include "platform/host/rasters/Resample.h"
#include "platform/host/tables/TableFile.h"
#include "platform/runtime/ErrorInfo.h"
#include "platform/runtime/FileNames.h"
#include "platform/runtime/Files.h"
#include "platform/toolkit/arguments/Chain.h"
#include "platform/toolkit/binding/MainVariable.h"
#include "platform/toolkit/catalogs/Vectorization.h"
#include "platform/toolkit/kernels/Directions.h"
#include "platform/toolkit/texts/SliceChoice.h"
#include "platform/toolkit/texts/TemplatesWithTexts.h"
#include "platform/toolkit/writing/CubeWriter.h"

namespace tovi::render {
namespace {

void SaveChain(const Settings& settings, const ComPtr<BasicRasterDataset>& dataset) {
  if (settings.width > 0 || settings.window.width > 0 || settings.type != rstUnknown || settings.resampling ||
      !settings.slices.empty())
    ThrowError("A chain keeps no pixels: use --size, --window, --type, --resampling and --slice when you render it.");
  ShowWarnings(*dataset);
  ThrowIfFailed(SaveRaster(*dataset->FullRaster(), FromFileName(settings.out)));
}

// If the output has larger cells than the input, their means may mislead: means of decibels, and means that cover
// several latitudes, because cells shrink towards the poles.
void WarnOfMeans(const Raster& raster, const Grid& inputCells, bool isPicture) {
  // The maximum height of a cell without a warning, if it is at a pole. At the equator, cells hardly shrink, so the
  // maximum is larger.
  constexpr double maximumDegrees = 6;
  const Grid& grid = raster.view.grid;
  if (raster.view.resampling == rstNearest || !raster.view.HasMeans() || grid.rows >= inputCells.rows) return;
  if (const String warning = WarningOfDecibels(raster); !warning.empty() && !isPicture) Warn(ToUtf8(warning));
  const double latitude = std::max(-grid.extent.ymin, grid.extent.ymax) * std::numbers::pi / 180;
  if (IsGeographic(grid.reference) && grid.CellHeight() * std::sin(latitude) > maximumDegrees)
    Warn("Means ignore that cells shrink towards the poles. Reproject with SpatialReference=EPSG:6933 first.");
}

ComPtr<Raster> ChooseView(const Settings& settings, BasicRasterDataset& dataset) {
  const ComPtr<Raster> raster = ExactView(dataset);  // does not average codes, and shows all items of mosaics
  Grid& grid = raster->view.grid;
  ShowSensorPixels(FromFileName(settings.out), raster->view);  // for radar images, which are not resampled to the map
  // The mean of a photo is still a photo, although means of other rasters usually need a type with fractions.
  const bool isPicture = IsPictureFormat(FromFileName(settings.out)), hasChosenType = settings.type != rstUnknown;
  const NarrowType narrow = raster->view.CommonNarrowType();
  // Bytes are not a photo if the function computes fractions, like a quotient.
  const bool isPhoto = narrow.type == rstU8 && narrow.limitation != TypeLimitation::Fractions;
  if (hasChosenType) raster->view.pixelType = settings.type;
  else if (isPhoto && isPicture) raster->view.pixelType = rstU8;
  if (settings.resampling) raster->put_ResampleMethod(*settings.resampling);
  if (FindDirections(*raster)) raster->view.averagesCodes = false;  // the mean of 359 and 1 degree is not 180
  ChooseSlices(settings.slices, settings.openedFiles, *raster);
  bool needsFractions =  // codes are whole numbers, but not their means
      settings.width > 0 && Interpolates(settings.resampling.value_or(rstNearest)) && raster->view.HoldsOnlyCodes();
  if (settings.width > 0) {
    const Grid inputCells = grid;
    grid.columns = settings.width;
    grid.rows = settings.height;
    WarnOfMeans(*raster, inputCells, isPicture);
    // A single pixel represents the whole raster, so it is the mean, as a floating-point number. If the raster contains
    // 0 and 1, this is the share of 1. Only classes with colours or names have no mean.
    if (grid.columns == 1 && grid.rows == 1 && !grid.HasCellsOf(inputCells) && !settings.resampling) {
      const bool holdsCodes = raster->view.HoldsOnlyCodes(), areDirections = FindDirections(*raster).has_value();
      needsFractions = !areDirections && (!holdsCodes || !dataset.About().isThematic);
      if (areDirections)
        Warn("This is the direction of a single cell. --resampling Majority takes the most frequent one.");
      else if (!needsFractions)
        Warn(
            "This is the code of a single cell. --resampling Majority takes the most frequent one, "
            "--resampling Bilinear the mean.");
      else if (holdsCodes) raster->put_ResampleMethod(rstBilinear);
    }
  }
  if (needsFractions) KeepFractions(*raster, hasChosenType || isPicture);
  if (settings.window.column >= grid.columns || settings.window.row >= grid.rows)
    ThrowError("The window lies outside the output, which has " + std::to_string(grid.columns) + " columns and " +
               std::to_string(grid.rows) + " rows.");
  return raster;
}

// For an output format that can store only one slice: selects the first, and warns if there are others.
void SelectFirstSlice(Raster& raster) {
  const ComPtr<MultidimensionalInfo> info = raster.Slices();
  if (!info) return;
  const CubeInfo& cube = info->cube;
  const SliceSelection all = MatchSlices(cube, {});
  const std::vector<Slice> first = all.Slices(/*limit=*/1);
  if (first.empty()) return;
  raster.view.slices = cube.DefinitionOf(first[0]);
  raster.view.slicesAreFixed = true;
  const CubeVariable& variable = cube.variables[first[0].variable];
  const auto isOtherVariable = [&](const CubeVariable& other) {
    return &other != &variable && !IsQualityVariable(other);
  };
  if (variable.SliceCount() < 2 && std::ranges::none_of(cube.variables, isOtherVariable)) return;
  std::string slice = ToUtf8(variable.name), other = "Variable=" + ToUtf8(cube.variables.back().name);
  for (std::size_t i = variable.dimensions.size(); i-- > 0;) {  // so `other` names the first one with a choice
    const CubeDimension& dimension = variable.dimensions[i];
    const std::string name = ToUtf8(dimension.name) + "=";
    slice.insert(ToUtf8(variable.name).size(),
                 ", " + name + ShownValue(dimension, dimension.values[first[0].values[i]]));
    if (dimension.values.size() < 2) continue;
    const DimensionValue& next = dimension.values[1];
    // For a range of times, --slice needs only the start. A recurring season, like every March, needs both numbers.
    other = name + ShownValue(dimension, RECURRING(next.start) ? next : DimensionValue{next.start, next.start});
  }
  Warn("This is " + slice + ", one of " + std::to_string(all.RasterCount()) + " slices. --slice " + other +
       " selects another; a .nc file contains all.");
}

void ShowProgress(double done) {
  constexpr int barLength = 40;
  const int percent = static_cast<int>(done * 100);
  const std::string bar(static_cast<std::size_t>(percent * barLength / 100), '=');
  std::fprintf(stderr, "\r[%-*s] %3d %%%s", barLength, bar.c_str(), percent, percent == 100 ? "\n" : "");
}

void Report(Finding finding, const std::string& advice) {
  static const std::map<Finding, const char*> texts = {
      {Finding::NoPixels, "The output has no valid pixel."},
      {Finding::NoColours,
       "The colormap lists no colour for many pixels. Use a colour ramp, like ColorRamp=Elevation."},
      {Finding::LostColours, "The file does not keep these colours. Convert them to an RGB image with ColormapToRGB."},
      {Finding::LostBands, "A picture shows three bands, or one. Select them with ExtractBand, or write a .tif file."},
      {Finding::LostNames, "The format has no names of classes. Write a .tif file to keep them."},
      {Finding::LostOpacity,
       "The file keeps no opacity, so transparent pixels become opaque. Write a .png file to keep it."},
      {Finding::LostScale, "The format has no scale and offset. Convert the values with Reflectance and Albedo=true."},
      {Finding::SharedMask,
       "Pixels with NoData in some bands became NoData in all. A .tif file with --type F32 keeps them apart."},
  };
  Warn(texts.at(finding) + advice);
}

FunctionParts ChainOf(BasicRasterDataset& dataset) {
  FunctionParts chain;
  GetFunctionParts(dataset.Identity(), chain);
  return chain;
}

// Returns the window on the map, a little smaller, to exclude features that only touch it. Null without a window.
ComPtr<IEnvelope> ExtentOfWindow(const PixelWindow& window, const Grid& grid) {
  constexpr double inset = 0.25;  // in cells
  if (window.width < 1) return nullptr;
  const auto x = [&](double column) { return grid.extent.xmin + (window.column + column) * grid.CellWidth(); };
  const auto y = [&](double row) { return grid.extent.ymax - (window.row + row) * grid.CellHeight(); };
  return MakeEnvelope({x(inset), y(window.height - inset), x(window.width - inset), y(inset)}, grid.reference);
}

// Whether the dataset's function makes features and the output's format can store them.
bool WritesFeatures(const Settings& settings, BasicRasterDataset& dataset) {
  const auto vectorizer = ChainOf(dataset).function.Query<IVectorizationFunction>();
  if (!vectorizer || !IsFeatureFormat(FromFileName(settings.out))) return false;
  ComPtr<IFields> fields;
  ClearErrors();
  if (Failed(vectorizer->GetFields(&fields))) {
    if (!ErrorText().empty()) ThrowError(LibraryError());
    return false;  // every template has the interface, but only some implement it
  }
  if (settings.width > 0 || settings.type != rstUnknown || settings.resampling)
    ThrowError("--size, --type and --resampling are for pixels, not for vector features.");
  return true;
}

// Writes the features in the extent and the slices of the raster, which is a view of the dataset. Never replaces one of
// `inputFiles`.
void WriteFeatures(const Settings& settings, BasicRasterDataset& dataset, const ComPtr<Raster>& raster,
                   const std::vector<String>& inputFiles) {
  const auto filter = MakeQueryFilter({.geometry = ExtentOfWindow(settings.window, raster->view.grid)});
  const ComPtr<IPropertySet> properties = MakePropertySet();
  properties->SetProperty(slicesOfFeatures, Variant(static_cast<IRaster*>(raster)));
  const FunctionParts chain = ChainOf(dataset);
  const auto table = Create<IRasterFunctionTable>(CLSID_RasterFunctionTable);
  ComPtr<ICursor> features;
  ThrowIfFailed(table->Init(/*name=*/u"", chain.function, chain.arguments, properties));
  ThrowIfFailed(table.Query<ITable>()->Search(filter, /*recycling=*/VARIANT_TRUE, &features));
  ThrowIfFailed(SaveFeatures(*features, FromFileName(settings.out), inputFiles));
}

// Functions of several rasters may have no valid pixel because one of the rasters is NoData everywhere.
std::string AdviceOnNoData(BasicRasterDataset& dataset) {
  const auto arguments = ChainOf(dataset).arguments.Query<BasicFunctionArguments>();
  const ArgumentRow* const row = arguments ? arguments->FindRow(u"IgnoreNoData") : nullptr;
  const bool couldIgnoreNoData = row && row->fallback == 0 && !To<bool>(arguments->Value(row->name));
  return couldIgnoreNoData ? " One NoData value makes a pixel NoData. IgnoreNoData=true ignores NoData." : "";
}

void SaveView(const Settings& settings, BasicRasterDataset& dataset) {
  const bool wantsFeatures = WritesFeatures(settings, dataset);
  const ComPtr<Raster> raster = ChooseView(settings, dataset);
  const std::vector<String> inputFiles = CheckInputs(settings, dataset);
  const String out = FromFileName(settings.out);
  if (wantsFeatures || !IsCubeFormat(out)) SelectFirstSlice(*raster);
  if (wantsFeatures) return WriteFeatures(settings, dataset, raster, inputFiles);
  std::vector<Finding> findings;
  const auto note = [&](Finding finding) {
    if (finding == Finding::NoPixels) RefuseDisjointInputs(settings);
    findings.push_back(finding);
  };
  SaveOptions options{.window = settings.window,
                      .hasChosenType = settings.type != rstUnknown,
                      .protectedFiles = inputFiles,
                      .threads = settings.threads,
                      .report = note,
                      .showSource = ShowWarnings};
  if (isatty(STDERR_FILENO)) options.showProgress = ShowProgress;
  const HRESULT result = SaveRaster(*raster, out, options);
  // If there is no valid pixel, other findings do not matter.
  if (std::ranges::find(findings, Finding::NoPixels) != findings.end()) findings = {Finding::NoPixels};
  for (const Finding finding : findings) Report(finding, finding == Finding::NoPixels ? AdviceOnNoData(dataset) : "");
  ThrowIfFailed(result);
}

}  // namespace

void WriteOutput(const Settings& settings, const ComPtr<BasicRasterDataset>& dataset) {
  if (IsFunctionDatasetFile(FromFileName(settings.out))) SaveChain(settings, dataset);
  else SaveView(settings, *dataset);
}

}  // namespace tovi::render
