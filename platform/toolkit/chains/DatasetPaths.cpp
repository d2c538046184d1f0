/*
 * Finds the files behind an object by saving it to a stream while a collector on the same thread
 * receives the paths that the saving reports. These lists are then widened: AddPathsOfChains opens
 * stored chains and inserts their inputs, and FilesOfCatalogs follows the items of catalogs.
 * Identifiers are digests of the saved stream and of the versions of the files found. With a
 * replacer in place of the collector, the same mechanism makes copies that refer to other paths.
 */
#include "platform/toolkit/chains/DatasetPaths.h"

#include <filesystem>

#include "platform/host/gdal/CheckedFiles.h"
#include "platform/host/gdal/RasterFiles.h"
#include "platform/host/rasters/RasterCatalog.h"
#include "platform/runtime/Digest.h"
#include "platform/runtime/FileNames.h"
#include "platform/runtime/Files.h"
#include "platform/runtime/ObjectStreams.h"
#include "platform/toolkit/arguments/Definitions.h"
#include "platform/toolkit/arguments/OpenedInputs.h"
#include "platform/toolkit/arguments/Opening.h"
#include "platform/toolkit/arguments/PathManagers.h"

namespace tovi {
namespace {

// Collects the paths in all objects that this thread saves while the collector exists. `Places` is DataPlaces, or
// PathSearch, which leaves out large definitions.
template <class Places>
class PathCollector final : public Places {
 public:
  // Kept in the order of the first report, because IdentifyPixels digests the versions in this
  // order.
  std::vector<String> paths;
  bool hasOtherData = false;  // data that are not in local files

  String Note(const String& path) override {
    if (m_seen.insert(path).second) paths.push_back(path);
    return {};
  }
  void NoteRemoteData(const String& path) override {
    hasOtherData = true;
    // A path in memory is kept although it counts as other data: IdentifySource fails on it, but
    // QueryDatasetPaths still returns it, and FilesOfPaths can list its files.
    if (IsInMemory(ToFileName(path))) Note(path);
  }
  String Find(const String& path, const String&) override { return path; }

 private:
  std::set<String> m_seen;
};

class PathReplacer final : public DataPlaces {
 public:
  explicit PathReplacer(const std::function<String(const String&)>& newPath) : m_newPath(newPath) {}
  String Note(const String&) override { return {}; }
  String Find(const String& path, const String&) override { return m_newPath(path); }

 private:
  // A reference, so the function must outlive the replacer. CopyWithNewPaths needs both just for
  // the duration of one call.
  const std::function<String(const String&)>& m_newPath;
};

bool IsSeparator(char16_t c) { return c == u'/' || c == u'\\'; }

// Writes the versions of the path's files, which change whenever a file does. A dataset that is contained in the chain
// itself may have no file.
HRESULT WriteFileVersions(const String& path, IStream* stream) {
  const std::vector<String> files = AllFilesOf(path);
  if (files.empty() && !IsFunctionDatasetFile(path)) return E_FAIL;
  for (const String& file : files) {
    String version;
    RETURN_IF_FAILED(GetFileVersion(file, version));
    RETURN_IF_FAILED(Write(stream, TextView(version)));
  }
  return S_OK;
}

// Returns parts of file names. Only files whose names contain one of them can be the target, refer to it, or belong to
// it, because these have the same base name. Empty without a target.
std::vector<String> NamePartsOfRelatedFiles(TextView target) {
  if (target.empty()) return {};
  std::error_code unknown;
  // Resolves links, so that files named after the real target are found as well as those named
  // after the link. With the error code, a path that cannot be resolved does not throw.
  const std::filesystem::path realPath = std::filesystem::weakly_canonical(ToNative(target), unknown);
  return {String(BaseNameOf(target)), FromFileName(realPath.stem().string()), u".vrt", u".zfr", u".zmd"};
}

// Both results come from one save: the digest from the stream, the paths from the collector, which
// must exist before SaveObject runs. Neither is set on failure.
HRESULT IdentifySource(IUnknown* object, String& out, std::vector<String>& paths) {
  const ComPtr<IStream> record = CreateMemoryStream();
  PathCollector<DataPlaces> collector;
  RETURN_IF_FAILED(SaveObject(object, record));
  if (collector.hasOtherData) return E_FAIL;
  out = GetDigest(record);
  paths = std::move(collector.paths);
  return S_OK;
}

}  // namespace

// The stream's content is not used, and data outside of local files are no error here. On success,
// `out` is replaced, not extended.
HRESULT QueryDatasetPaths(IUnknown* object, std::vector<String>& out) {
  return Guard([&]() -> HRESULT {
    PathCollector<PathSearch> collector;
    RETURN_IF_FAILED(SaveObject(object, CreateSharingStream()));
    out = std::move(collector.paths);
    return S_OK;
  });
}

HRESULT AddPathsOfChains(std::vector<String>& paths) {
  const OpeningScope opening;  // opens each input only once, although several chains may read it
  return Guard([&]() -> HRESULT {
    // The list grows during the loop. Inputs go directly behind their chain, so the loop reaches
    // them next and opens those that are chains themselves. If chain a reads c and b, the list {a,
    // b} becomes {a, c, b}. After an error, the paths inserted so far remain.
    for (std::size_t i = 0; i < paths.size(); ++i) {
      if (!IsFunctionDatasetFile(paths[i]) || !FileExists(paths[i])) continue;
      ComPtr<Raster> chain;
      std::vector<String> below;
      RETURN_IF_FAILED(OpenRaster(Variant(paths[i]), chain));
      RETURN_IF_FAILED(QueryDatasetPaths(chain->view.Dataset()->Identity(), below));
      // Besides avoiding duplicates, this ends the loop if chains refer to each other.
      std::erase_if(below, [&](const String& path) { return std::ranges::count(paths, path) > 0; });
      paths.insert(paths.begin() + static_cast<std::ptrdiff_t>(i) + 1, below.begin(), below.end());
    }
    return S_OK;
  });
}

// Works off `paths` as a stack, while `seen` keeps a catalog that is reached twice, or that
// contains itself, from being expanded again. The result is sorted and has no duplicates, since it
// comes from a set.
std::vector<String> FilesOfCatalogs(std::vector<String> paths, TextView target) {
  const std::vector<String> nameParts = NamePartsOfRelatedFiles(target);
  std::set<String> seen, files;
  while (!paths.empty()) {
    const String path = std::move(paths.back());
    paths.pop_back();
    if (!seen.insert(path).second) continue;
    for (const String& item : PathsOfItems(path, nameParts)) {
      files.emplace(FullPath(FilePathIn(item)));
      if (HasExtension(item, u"vrt")) std::ranges::copy(AllFilesOf(item, nameParts), std::inserter(files, files.end()));
      if (!IsFunctionDatasetFile(item) || seen.contains(item)) continue;
      std::vector<String> below{item};  // the inputs of the chain, which may be catalogs again
      // The result is ignored: if a chain cannot be opened, the paths found until then still
      // count.
      AddPathsOfChains(below);
      files.insert(below.begin(), below.end());
      std::ranges::copy(below, std::back_inserter(paths));
    }
  }
  return {files.begin(), files.end()};
}

HRESULT CopyWithNewPaths(IUnknown* object, const std::function<String(const String&)>& newPath, ComPtr<IUnknown>& out) {
  return Guard([&] {
    const PathReplacer replacer(newPath);  // applies to this thread
    return CloneWithSharedPixels(object, out);
  });
}

// Either kind of separator matches the other, but letters must agree in case. With `from`
// "C:/data/" and `to` "D:/new", "C:\data\x.tif" becomes "D:/new\x.tif", while "C:/database/x.tif"
// is left alone because no separator follows the matched part.
bool ReplacePath(TextView from, TextView to, String& path) {
  while (!from.empty() && IsSeparator(from.back())) from.remove_suffix(1);
  const auto same = [](char16_t a, char16_t b) { return a == b || (IsSeparator(a) && IsSeparator(b)); };
  if (from.empty() || path.size() < from.size() || !std::equal(from.begin(), from.end(), path.begin(), same) ||
      (path.size() > from.size() && !IsSeparator(path[from.size()])))
    return false;
  path = String(to) + path.substr(from.size());
  return true;
}

String FindMoved(const String& path) {
  // The host is asked only if the file is missing. Without a path manager, or with any result but
  // S_OK, even S_FALSE, the path is returned unchanged.
  const auto pathManager = FileExists(path) ? nullptr : Create<IRelativePathManager>(CLSID_RelativePathManager);
  BString moved;
  return pathManager && pathManager->ResolvePath(path.c_str(), &moved) == S_OK && FileExists(moved)
             ? String(moved.Text())
             : path;
}

// With the target "D:/copy", "C:/data/a/x.tif" gives "D:/copy/data/a". Leading separators and the
// drive are removed because the rest must be a relative path.
String GetNewPath(TextView target, TextView path) {
  const String plain = NormalizePath(FullPath(path));  // ".." would lead outside of the target
  TextView folder = FolderOf(plain);
  while (!folder.empty() && IsSeparator(folder.front())) folder.remove_prefix(1);
  if (folder.size() >= 2 && folder[1] == u':') folder.remove_prefix(std::min<std::size_t>(3, folder.size()));  // "C:/"
  return folder.empty() ? String(target) : JoinPath(target, folder);
}

HRESULT IdentifySource(IUnknown* object, String& out) {
  std::vector<String> paths;
  return Guard([&] { return IdentifySource(object, out, paths); });
}

HRESULT IdentifyPixels(IUnknown* object, String& out) {
  return Guard([&]() -> HRESULT {
    String source;
    std::vector<String> paths;
    RETURN_IF_FAILED(IdentifySource(object, source, paths));
    RETURN_IF_FAILED(AddPathsOfChains(paths));
    const ComPtr<IStream> versions = CreateMemoryStream();
    for (const String& path : paths) RETURN_IF_FAILED(WriteFileVersions(path, versions));
    // Without a target, the items are not filtered, so a change to any file found in a catalog
    // changes the identifier.
    for (const String& item : FilesOfCatalogs(paths)) RETURN_IF_FAILED(WriteFileVersions(item, versions));
    out = source + u"-" + GetDigest(versions);
    return S_OK;
  });
}

// The result is a view into `identity` and is valid only as long as that text. "ab12-cd34" gives
// "ab12".
TextView SourceIdentityIn(TextView identity) {
  const std::size_t end = identity.find(u'-');
  return end == TextView::npos ? TextView() : identity.substr(0, end);
}

std::vector<String> FilesOfPaths(std::vector<String> paths, TextView target) {
  const std::vector<String> nameParts = NamePartsOfRelatedFiles(target);
  std::vector<String> files;
  // Must come before the catalogs are searched, so that catalogs read by a chain are included.
  AddPathsOfChains(paths);
  for (const String& path : paths) {
    if (IsFolder(path)) files.push_back(path);
    const bool isOnDisk = !IsInMemory(ToFileName(path));
    std::ranges::move(isOnDisk ? AllFilesOf(path, nameParts) : QueryFileList(path), std::back_inserter(files));
  }
  std::ranges::move(FilesOfCatalogs(std::move(paths), target), std::back_inserter(files));
  return files;
}

std::vector<String> SourceFilesOf(const Raster& raster, TextView target) {
  // Several bands may share a dataset; the set makes sure that it is searched once.
  std::set<BasicRasterDataset*> datasets;
  for (const BandOf& band : raster.view.bands) datasets.insert(band.dataset);
  std::vector<String> paths;
  for (BasicRasterDataset* dataset : datasets) {
    std::vector<String> datasetPaths;
    if (dataset->About().isComputed) QueryDatasetPaths(dataset->Identity(), datasetPaths);
    else datasetPaths.emplace_back(FilePathIn(dataset->About().path));
    std::ranges::move(datasetPaths, std::back_inserter(paths));
  }
  return FilesOfPaths(std::move(paths), target);
}

}  // namespace tovi
