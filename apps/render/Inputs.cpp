#include "apps/render/Inputs.h"

#include <algorithm>
#include <filesystem>
#include <set>

#include "apps/render/Messages.h"
#include "apps/render/Slices.h"
#include "platform/host/gdal/RasterFiles.h"
#include "platform/pelmora/chains/DatasetPaths.h"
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
  std::set<String> files;
  const String out = FromFileName(settings.out);
  // Shapes are read before the function sees them, so the chain does not know their file.
  for (const Assignment& assignment : settings.assignments) files.insert(FromFileName(assignment.text));
  files.insert(settings.openedFiles.begin(), settings.openedFiles.end());
  files.insert(FromFileName(settings.function));  // may be the file of a template
  for (String& item : FilesOfItems({files.begin(), files.end()}, out)) files.insert(std::move(item));
  for (String& file : FilesOfPaths(inputs, out)) files.insert(std::move(file));
  return {files.begin(), files.end()};
}

void RefuseToReplace(const Settings& settings, const std::vector<String>& files) {
  std::error_code none;
  for (const String& file : files)
    if (std::filesystem::equivalent(ToFileName(file), settings.out, none))
      Complain(settings.out + ": The function reads this file and cannot replace it.");
}

using Packing = std::pair<double, double>;  // scale and offset

std::set<Packing> PackingsOf(BasicRasterDataset& dataset) {
  std::set<Packing> packings;
  const ComPtr<Raster> raster = dataset.FullRaster();
  for (std::int32_t band = 0; band < raster->BandCount(); ++band)
    if (const Variant scale = raster->BandProperty(c_name_ValueScale, band); !IsEmpty(scale))
      packings.emplace(To<double>(scale), To<double>(raster->BandProperty(c_name_ValueOffset, band)));
  return packings;
}

// Scale and offset reach the output only through functions that leave the values alone.
void WarnOfPackedValues(const std::vector<String>& inputs, BasicRasterDataset& output) {
  for (const String& path : inputs) {
    ComPtr<BasicRasterDataset> input;
    if (IsFunctionDatasetFile(path) || Failed(OpenRasterDataset(path, input))) continue;  // a chain or a table
    WarnOfUnknownTimes(path, *input);
    const std::set<Packing> packings = PackingsOf(*input);
    if (packings.empty()) continue;
    const std::set<Packing> kept = PackingsOf(output);
    if (std::ranges::any_of(packings, [&](const Packing& packing) { return kept.contains(packing); })) continue;
    const auto [scale, offset] = *packings.begin();
    Warn(ToUtf8(path + u" holds packed values (scale " + NumberToText(scale) + u", offset " + NumberToText(offset) +
                u"), and functions compute on the stored numbers. gdal_translate -unscale -ot Float32 unpacks them."));
  }
}

}  // namespace

std::vector<String> CheckInputs(const Settings& settings, BasicRasterDataset& output) {
  const std::vector<String> inputs = InputPaths(output);
  std::vector<String> files = FilesOf(settings, inputs);
  RefuseToReplace(settings, files);
  WarnOfPackedValues(inputs, output);
  ClearErrors();  // of paths that are no rasters
  return files;
}

}  // namespace tovi::render
