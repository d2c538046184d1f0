#include "apps/render/Inputs.h"

#include "platform/host/gdal/DatasetFiles.h"
#include "platform/host/geometry/LayerShapes.h"
#include "platform/host/geometry/Projecting.h"
#include "platform/host/geometry/Transforms.h"
#include "platform/host/rasters/VariableRasters.h"
#include "platform/runtime/ErrorInfo.h"
#include "platform/runtime/FileNames.h"
#include "platform/runtime/Files.h"
#include "platform/toolkit/arguments/FunctionDataset.h"
#include "platform/toolkit/arguments/Opening.h"
#include "platform/toolkit/chains/DatasetPaths.h"
#include "platform/toolkit/texts/NamedFunctions.h"
#include "platform/toolkit/texts/SliceChoice.h"

namespace tovi::render {

// Returns the paths of all files that the chain reads. Pixels in memory have no path.
static std::vector<String> InputPaths(BasicRasterDataset& output) {
  std::vector<String> paths;
  QueryDatasetPaths(output.Identity(), paths);
  AddPathsOfChains(paths);
  return paths;
}

static bool IsTiff(TextView path) { return HasExtension(path, u"tif") || HasExtension(path, u"tiff"); }

// Returns all files that the output depends on: those of the inputs, and those that the command names.
static std::vector<String> FilesOf(const Settings& settings, std::vector<String> inputs) {
  const String out = FromFileName(settings.out);
  // A TIFF image refers to no other data, and its own files were recorded when it was opened. Inspecting a long list of
  // them again would take as long as reading them.
  std::set<String> files, tiffs;
  for (const String& path : settings.openedDatasets)
    if (IsTiff(path)) tiffs.insert(FullPath(path));
    else files.insert(path);
  std::erase_if(inputs, [&](const String& path) { return tiffs.contains(path); });
  // Shapes are read before the function gets them, so the chain does not know their file.
  for (const Assignment& assignment : settings.assignments) files.insert(FromFileName(assignment.text));
  files.insert(FromFileName(settings.function));  // may be the file of a template
  for (String& rasterFile : FilesOfCatalogs({files.begin(), files.end()}, out)) files.insert(std::move(rasterFile));
  files.insert(settings.openedDatasets.begin(), settings.openedDatasets.end());
  files.insert(settings.openedFiles.begin(), settings.openedFiles.end());
  for (String& file : FilesOfPaths(std::move(inputs), out)) files.insert(std::move(file));
  std::vector<String> inOrder;  // of the arguments, because netCDF files get the coordinates of the first input
  for (const String& file : settings.openedFiles)
    if (files.erase(file) > 0) inOrder.push_back(file);
  inOrder.insert(inOrder.end(), files.begin(), files.end());
  return inOrder;
}

static void RefuseToReplace(const Settings& settings, const std::vector<String>& files) {
  if (FindSameFile(settings.out, files))
    ThrowError(settings.out + ": The function reads this file and cannot replace it.");
}

void RefuseDisjointInputs(const Settings& settings) {
  const std::optional<NamedFunction> function = FindFunction(settings.function);
  std::vector<std::pair<std::string, ComPtr<IEnvelope>>> extents;
  for (const Assignment& given : settings.assignments) {
    const ArgumentRow* const row = function ? function->Row(FromUtf8(given.name)) : nullptr;
    const String path = FromFileName(given.text);
    const bool isFile = FileExists(FilePathIn(path));
    ComPtr<Raster> raster;
    ComPtr<IGeometry> shapes;
    ComPtr<IEnvelope> box;
    if (isFile && Succeeded(OpenRaster(Variant(path), raster)))
      box = MakeEnvelope(raster->view.grid.extent, raster->view.grid.reference);
    else if (isFile) OpenShapes(path, shapes);
    else if (row && row->kind == ArgumentKind::Geometry)
      shapes = ObjectOf<IGeometry>(ValueFor(*row, given.name, given.text));
    if (shapes) shapes->get_Envelope(&box);
    ClearErrors();  // of files that are no raster
    if (!box) continue;
    for (const auto& [name, other] : extents)
      if (WKSEnvelope extent = CoordsOf(box); Succeeded(Project(extent, ReferenceOf(box), ReferenceOf(other))) &&
                                              PartOf(CoordsOf(other), ReferenceOf(other), extent).IsEmpty())
        throw ResultError(
            ChainError(E_NO_COMMON_EXTENT, {}, {},
                       FromUtf8(name + " and " + (isFile ? given.text : given.name) + " do not overlap.")));
    extents.emplace_back(isFile ? given.text : given.name, box);
  }
}

std::vector<String> CheckInputs(const Settings& settings, BasicRasterDataset& output) {
  std::vector<String> files = FilesOf(settings, InputPaths(output));
  RefuseToReplace(settings, files);
  RefusePlaceholders(output);
  ShowWarnings(output);
  return files;
}

}  // namespace tovi::render
