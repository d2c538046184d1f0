#include "apps/render/Inputs.h"

#include <algorithm>
#include <filesystem>
#include <set>

#include "apps/render/Messages.h"
#include "apps/render/Slices.h"
#include "platform/host/gdal/DatasetFiles.h"
#include "platform/host/gdal/RasterFiles.h"
#include "platform/host/rasters/VariableRasters.h"
#include "platform/pelmora/chains/DatasetPaths.h"
#include "platform/pelmora/chains/Members.h"
#include "platform/pelmora/function/FunctionDataset.h"
#include "platform/runtime/ErrorInfo.h"
#include "platform/runtime/FileNames.h"
#include "platform/runtime/Files.h"
#include "platform/vorlish/BandMeaning.h"

namespace tovi::render {
namespace {

// As far as they can be found: a chain that holds pixels in memory does not tell.
std::vector<String> InputPaths(BasicRasterDataset& output) {
  std::vector<String> paths;
  QueryDatasetPaths(output.Identity(), paths);
  AddPathsOfChains(paths);
  return paths;
}

std::vector<String> FilesOf(const Settings& settings, const std::vector<String>& inputs) {
  std::set<String> files(settings.openedDatasets.begin(), settings.openedDatasets.end());
  const String out = FromFileName(settings.out);
  // Shapes are read before the function sees them, so the chain does not know their file.
  for (const Assignment& assignment : settings.assignments) files.insert(FromFileName(assignment.text));
  files.insert(FromFileName(settings.function));  // may be the file of a template
  for (String& item : FilesOfItems({files.begin(), files.end()}, out)) files.insert(std::move(item));
  files.insert(settings.openedFiles.begin(), settings.openedFiles.end());
  for (String& file : FilesOfPaths(inputs, out)) files.insert(std::move(file));
  return {files.begin(), files.end()};
}

void RefuseToReplace(const Settings& settings, const std::vector<String>& files) {
  if (FindSameFile(settings.out, files))
    Complain(settings.out + ": The function reads this file and cannot replace it.");
}

bool IsFunction(BasicRasterDataset& dataset) { return Query<IFunctionRasterDataset>(dataset.Identity()) != nullptr; }

struct Packing {
  bool isStated = false;
  double scale = 1, offset = 0;

  bool IsReal() const { return scale != 1 || offset != 0; }
};

// That of the first band that has one.
Packing PackingOf(BasicRasterDataset& dataset) {
  Packing first;
  const ComPtr<Raster> raster = dataset.FullRaster();
  for (std::int32_t band = 0; band < raster->BandCount() && !first.IsReal(); ++band)
    if (const Variant scale = raster->BandProperty(c_name_ValueScale, band); !IsEmpty(scale))
      first = {true, To<double>(scale), To<double>(raster->BandProperty(c_name_ValueOffset, band))};
  return first;
}

// The first stored raster behind a part of the chain that holds packed values.
String PackedFileBehind(BasicRasterDataset& part) {
  String file = IsFunction(part) ? String() : part.About().path;
  const auto choose = [&](BasicRasterDataset& dataset) {
    if (file.empty() && !IsFunction(dataset) && PackingOf(dataset).IsReal()) file = dataset.About().path;
    return S_OK;
  };
  if (file.empty()) ForeachDataset(part.Identity(), Members::All, choose);
  return file;
}

// A function that leaves the values alone, unpacks them or packs them anew says so by stating a scale. All others take
// the stored numbers for what was measured.
void WarnOfPackedValues(BasicRasterDataset& output) {
  std::set<String> files;
  const auto checkFunction = [&](BasicRasterDataset& function) {
    if (PackingOf(function).isStated) return S_OK;
    return ForeachDataset(function.Identity(), Members::Direct, [&](BasicRasterDataset& input) {
      const Packing packing = PackingOf(input);
      if (!packing.IsReal()) return S_OK;
      if (const String file = PackedFileBehind(input); !file.empty() && files.insert(file).second)
        Warn(ToUtf8(file + u" holds packed values (scale " + NumberToText(packing.scale) + u", offset " +
                    NumberToText(packing.offset) +
                    u"), and functions compute on the stored numbers. The function Reflectance unpacks them, with "
                    u"Albedo=true."));
      return S_OK;
    });
  };
  checkFunction(output);
  ForeachDataset(output.Identity(), Members::Functions, checkFunction);
}

ComPtr<BasicFunction> FunctionOf(BasicRasterDataset& dataset) {
  ComPtr<IRasterFunction> function;
  if (const auto chain = Query<IFunctionRasterDataset>(dataset.Identity())) chain->get_Function(&function);
  return function.Query<BasicFunction>();
}

// What the functions of the chain say about themselves, the innermost first.
void CollectWarnings(BasicRasterDataset& dataset, std::vector<String>& warnings) {
  const ComPtr<BasicFunction> own = FunctionOf(dataset);
  if (!own) return;
  for (const ComPtr<Raster>& input : own->Inputs())
    if (BasicRasterDataset* const behind = input->view.Dataset()) CollectWarnings(*behind, warnings);
  for (const String& warning : own->Warnings())
    if (std::ranges::find(warnings, warning) == warnings.end()) warnings.push_back(warning);
}

void WarnOfCubes(const std::vector<String>& inputs) {
  for (const String& path : inputs) {
    ComPtr<BasicRasterDataset> input;
    if (IsFunctionDatasetFile(path) || Failed(OpenRasterDataset(path, input))) continue;
    WarnOfUnknownTimes(path, *input);
  }
}

// Functions that hand pixels on leave each variable on its own cells.
void WarnOfMovedVariables(BasicRasterDataset& dataset, std::set<const BasicRasterDataset*>& seen) {
  const ComPtr<BasicFunction> function = FunctionOf(dataset);
  if (!function) return;
  const bool computes = !function.Query<IVariableRasters>();
  for (const ComPtr<Raster>& input : function->Inputs()) {
    BasicRasterDataset* const behind = input->view.Dataset();
    if (!behind) continue;
    WarnOfMovedVariables(*behind, seen);
    if (computes && seen.insert(behind).second) WarnOfOtherGrids(*behind);
  }
}

}  // namespace

void ShowWarnings(BasicRasterDataset& output) {
  std::vector<String> warnings;
  CollectWarnings(output, warnings);
  for (const String& warning : warnings) Warn(ToUtf8(warning));
}

std::vector<String> CheckInputs(const Settings& settings, BasicRasterDataset& output) {
  const std::vector<String> inputs = InputPaths(output);
  std::vector<String> files = FilesOf(settings, inputs);
  RefuseToReplace(settings, files);
  WarnOfCubes(inputs);
  std::set<const BasicRasterDataset*> seen;
  WarnOfMovedVariables(output, seen);
  WarnOfPackedValues(output);
  ShowWarnings(output);
  ClearErrors();  // of paths that are no rasters
  return files;
}

}  // namespace tovi::render
