// Opens the raster to which a path refers: in a scientific file, a function chain, or any other file that GDAL opens.
#include "platform/toolkit/arguments/RasterPaths.h"

#include <glob.h>

#include "platform/host/gdal/Subdatasets.h"
#include "platform/host/multidimensional/SliceNames.h"
#include "platform/host/stored/CellCoordinates.h"
#include "platform/host/stored/CubeDataset.h"
#include "platform/host/stored/StoredRasterDataset.h"
#include "platform/runtime/ErrorInfo.h"
#include "platform/runtime/FileEntries.h"
#include "platform/runtime/FileNames.h"
#include "platform/runtime/Files.h"
#include "platform/toolkit/arguments/FunctionCall.h"

namespace tovi {

// Whether GDAL knows the georeferencing of a layer without coordinates, for example from a sidecar file.
static bool IsPlacedByGdal(const CubeFile& file) {
  ComPtr<BasicRasterDataset> layer;
  const bool isPlaced = Succeeded(OpenStoredRasterDataset(file.Name(), layer)) &&
                        IsEmpty(layer->FullRaster()->BandProperty(c_name_IsUnplaced, /*band=*/0));
  if (!layer) ClearErrors();
  return isPlaced;
}

// Opens files with slices or variables on regular grids. GDAL also writes ordinary rasters into such files, as "Band1".
// These, and layers that only GDAL can georeference, are opened as ordinary rasters. Exceptions are variables that were
// selected, and spectra, because GDAL does not return their wavelengths.
static bool OpenAsCube(const CubeFile& file, const CubeOptions& options, ComPtr<BasicRasterDataset>& out) {
  const CubeInfo& cube = file.Info();
  const bool isOrdinary =
      cube.SliceCount() == 0 && cube.variables.size() == 1 && options.variables.empty() &&
      file.Array(0).bandWavelengths.empty() &&
      (cube.variables[0].name == u"Band1" || (!file.Array(0).isGeoreferenced && IsPlacedByGdal(file)));
  const bool isCube = !isOrdinary && Succeeded(OpenCubeDataset(file.Name(), options, out));
  if (!isCube) ClearErrors();
  return isCube;
}

// Opens files with swaths or curvilinear grids, which a function resamples to regular ones.
static bool OpenAsSwaths(const CubeFile& file, const CubeOptions& options, ComPtr<BasicRasterDataset>& out) {
  // The function reads the whole file that contains the swath. It does not get the path of the file, because opening
  // this would create the function again.
  String swath;
  for (std::size_t i = 0; i < file.Info().variables.size() && swath.empty(); ++i)
    if (!file.Array(i).longitudes.empty()) swath = ToText(SlicePath{file.Path(), file.Array(i).path, {}});
  ComPtr<Raster> raster;
  if (!swath.empty())
    ApplyFunction({u"MultidimensionalRasterFunction",
                   {{u"Raster", Variant(swath)},
                    {u"Variables", Variant(MakeStringArray(options.variables))},
                    {u"InterpolationMethod", Variant(methodOfReader)}}},
                  raster);
  ClearErrors();
  out = raster ? raster->view.Dataset() : nullptr;
  return out != nullptr;
}

// Rejects incomplete names of variables in multidimensional files: GDAL would open the variable, but without its times.
// For other files, a part of a name is sufficient, so this returns S_FALSE.
static HRESULT RejectIncompleteName(const String& path) {
  const TextView file = ContainerOf(path), item = TextView(path).substr(std::min(file.size() + 1, path.size()));
  std::shared_ptr<const CubeFile> whole;
  if (item.empty() || Failed(CubeFile::Open(String(file), /*options=*/{}, whole)) || whole->Info().SliceCount() == 0) {
    ClearErrors();
    return S_FALSE;
  }
  const std::optional<Subdataset> found = FindSubdataset(file, item);
  const CubeVariable* const variable = found ? whole->Info().Find(found->item) : nullptr;
  if (found && !(variable && variable->SliceCount() > 0)) return S_FALSE;
  return ChainError(E_INVALIDARG, path, {}, NoSuchVariable(whole->Info(), item));
}

// S_FALSE if the file should be opened as an ordinary raster.
static HRESULT OpenAsVariables(const String& path, ComPtr<BasicRasterDataset>& out) {
  std::shared_ptr<const CubeFile> file;       // keeps the file open, so that later callers do not need to open it again
  if (!IsCommonNDPath(path)) return S_FALSE;  // neither netCDF, nor HDF, GRIB and the like
  CubeOptions options = CubeOptions::GetCurrent();
  options.variables = {};
  if (Failed(CubeFile::Open(path, options, file))) {
    ClearErrors();
    return RejectIncompleteName(path);
  }
  options.variables = ChosenVariables(path);
  // The path also names a variable, and the file was opened with this one only.
  if (file->Name() != file->Path()) options.variables = {file->Info().variables[0].name};
  if (OpenAsCube(*file, options, out) || OpenAsSwaths(*file, options, out)) return S_OK;
  for (std::size_t i = 0; i < file->Info().variables.size(); ++i)
    if (!file->Array(i).movingCoordinates.empty())
      return ChainError(E_GEOLOCATION, path, {}, WhyNoCoordinates(file->Array(i)));
  return S_FALSE;
}

// Opens all slices of several files, for instance if they follow each other in time.
static HRESULT OpenTogether(const std::vector<String>& files, ComPtr<BasicRasterDataset>& out) {
  ComPtr<Raster> raster;
  RETURN_IF_FAILED(
      ApplyFunction({u"MultidimensionalRasterFunction",
                     {{u"Raster", Variant(Join(files, u";"))}, {u"InterpolationMethod", Variant(methodOfReader)}}},
                    raster));
  out = raster->view.Dataset();
  return S_OK;
}

static HRESULT OpenChain(const String& path, ComPtr<BasicRasterDataset>& out) {
  const auto dataset = Create<BasicRasterDataset>(CLSID_FunctionRasterDataset);
  if (!dataset) return REGDB_E_CLASSNOTREG;
  RETURN_IF_FAILED(dataset->OpenFromPath(path.c_str()));
  out = dataset;
  return S_OK;
}

// Removes the "/" that shells append to the name of a folder.
static String WithoutLastSlash(const String& path) {
  const TextView container = ContainerOf(path), folder = container.substr(0, container.find_last_not_of(u"/\\") + 1);
  if (folder.empty() || folder == container || !IsFolder(folder)) return path;
  return String(folder) + path.substr(container.size());
}

static HRESULT Open(const String& givenPath, ComPtr<BasicRasterDataset>& out) {
  const String path = WithoutLastSlash(givenPath);
  RETURN_IF_FAILED(RefusePipe(path));
  if (ParseSlicePath(path)) return OpenSliceDataset(path, out);
  if (IsFunctionDatasetFile(path)) return OpenChain(path, out);
  if (const std::vector<String> files = FilesOfList(path); !files.empty()) return OpenTogether(files, out);
  if (const HRESULT asVariables = OpenAsVariables(path, out); asVariables != S_FALSE) return asVariables;
  const HRESULT opened = OpenStoredRasterDataset(path, out);
  if (Succeeded(opened) || !IsCommonNDPath(path)) return opened;
  // In some files, GDAL finds arrays, but no bands. These are opened by their arrays.
  ComPtr<IErrorInfo> reason;
  GetErrorInfo(&reason);
  if (Succeeded(OpenCubeDataset(path, CubeOptions::GetCurrent(), out))) return S_OK;
  SetErrorInfo(reason);
  return opened;
}

const FunctionProvider rastersAt(openRasterAt, [](const String& path, ComPtr<IUnknown>& out) -> HRESULT {
  ComPtr<BasicRasterDataset> dataset;
  RETURN_IF_FAILED(Open(path, dataset));
  out = dataset->Identity();
  return S_OK;
});

std::vector<String> FilesOfList(const String& text) {
  const bool isAddress = text.find(u"://") != String::npos || text.starts_with(u"/vsi") || text.starts_with(u"<");
  if (text.find_first_of(u";*?[") == String::npos || isAddress) return {};
  const TextView first = ContainerOf(text);
  if (FileExists(first) && text.find(u';', first.size()) == String::npos) return {};
  std::vector<String> files;
  for (const String& part : Split(text, u";")) {
    const std::size_t item = std::min(part.find(u'\\'), part.size());
    glob_t found{};
    std::vector<String> names;
    if (glob(ToFileName(part.substr(0, item)).c_str(), GLOB_NOCHECK, nullptr, &found) == 0)
      for (std::size_t i = 0; i < found.gl_pathc; ++i) names.push_back(FromFileName(found.gl_pathv[i]));
    globfree(&found);
    std::ranges::sort(names, ComesBefore);
    for (const String& name : names) files.push_back(name + part.substr(item));
  }
  return std::ranges::all_of(files, IsCommonNDPath) ? files : std::vector<String>();
}

}  // namespace tovi
