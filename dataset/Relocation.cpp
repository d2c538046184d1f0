#include "dataset/Relocation.h"

#include "platform/host/gdal/RasterFiles.h"
#include "platform/host/rasters/DatasetInterfaces.h"
#include "platform/host/rasters/Workspace.h"
#include "platform/runtime/ErrorInfo.h"
#include "platform/runtime/Files.h"
#include "platform/toolkit/chains/DatasetPaths.h"

namespace tovi {

static void Require(HRESULT result) {
  if (Failed(result)) throw ResultError(result);
}

// Returns the folder for all data of a copy if the host uses an ICopyRelocation.
static String FolderForHostService(const String& folder) { return folder + u".Cache"; }

// Copies a file that contains a chain, with its data.
static HRESULT CopyChainFile(const String& folder, const String& path, const String& target) {
  ComPtr<BasicRasterDataset> chain;
  ComPtr<IDataset> copy, saved;
  ComPtr<IWorkspace> workspace;
  RETURN_IF_FAILED(OpenRasterDataset(path, chain));
  RETURN_IF_FAILED(chain.Query<IRasterDatasetImpl>()->CopyToFolder(folder.c_str(), /*reserved=*/VARIANT_FALSE, &copy));
  RETURN_IF_FAILED(OpenFolderWorkspace(FolderOf(target), workspace));
  return copy.Query<ITemporaryDataset>()->MakePermanentAs(String(FileOf(target)).c_str(), workspace, /*format=*/nullptr,
                                                          &saved);
}

// Returns the files of a dataset and, if it is a catalog, the files that it lists by relative paths.
static std::vector<String> FilesToCopy(const String& path, const String& oldFolder) {
  std::vector<String> files = AllFilesOf(path);
  std::set<String> known(files.begin(), files.end());
  for (const String& item : FilesOfCatalogs({path}))
    if (!RelativePath(NormalizePath(item), oldFolder).starts_with(u"../"))
      for (const String& file : AllFilesOf(item))
        if (known.insert(file).second) files.push_back(file);
  return files;
}

// Copies the files of a dataset so that its main file is in `folder`. They keep their names and relative paths, by
// which they refer to each other. False if a path is outside `root` or has another file, or if an unrelated sidecar
// file there would change the dataset.
static bool CopyBeside(const String& path, const String& folder, const String& root) {
  const String target = JoinPath(folder, FileOf(path));
  if (FileExists(target)) return AreSameDatasets(path, target);
  const String oldFolder = NormalizePath(FullPath(FolderOf(path)));
  std::vector<std::pair<String, String>> copies;
  for (const String& file : FilesToCopy(path, oldFolder)) {
    const String newPath = NormalizePath(JoinPath(folder, RelativePath(NormalizePath(FullPath(file)), oldFolder)));
    if (RelativePath(newPath, root).starts_with(u"../")) return false;
    if (!FileExists(newPath)) copies.emplace_back(file, newPath);
    else if (!AreSameFiles(file, newPath)) return false;
  }
  std::ranges::reverse(copies);  // the main file is last, because it refers to the others
  for (const auto& [file, newPath] : copies) {
    Require(MakeFolder(FolderOf(newPath)));
    Require(CopyFile(file, newPath, /*failIfExists=*/true));
  }
  return AreSameDatasets(path, target);
}

Relocation::Relocation(TextView folder) : m_folder(NormalizePath(FullPath(folder))) {
  const auto service = Create<ICopyRelocation>(CLSID_CopyRelocation);
  VARIANT_BOOL wantsOffers = VARIANT_FALSE;
  if (service && service->get_UsesCacheFolder(&wantsOffers) == S_OK && wantsOffers) m_hostService = service;
}

String Relocation::CopyData(const String& path) {
  if (const auto known = m_newPaths.find(path); known != m_newPaths.end()) return known->second;
  const std::optional<String> taken = OfferDataToHost(path);
  if (taken || !FileExists(path)) return m_newPaths[path] = taken.value_or(path);
  return m_newPaths[path] = IsFunctionDatasetFile(path) ? CopyChain(path) : CopyFiles(path);
}

String Relocation::CopyProductFile(const String& path) {
  return IsFunctionDatasetFile(path) ? CopyFiles(path) : CopyData(path);
}

String Relocation::Root() const { return m_hostService ? FolderForHostService(m_folder) : m_folder; }
String Relocation::FolderFor(const String& path) const { return m_hostService ? Root() : GetNewPath(m_folder, path); }

std::optional<String> Relocation::OfferDataToHost(const String& path) const {
  VARIANT_BOOL isTaken = VARIANT_FALSE;
  BString old, replacement;
  if (!m_hostService ||
      m_hostService->OfferWorkspace(MakeWorkspaceName(FolderOf(path)), &isTaken, &old, &replacement) != S_OK ||
      !isTaken)
    return std::nullopt;
  String moved = path;
  if (!replacement.IsEmpty() && ReplacePath(old, replacement, moved) && moved != path) return moved;
  return JoinPath(FolderForHostService(m_folder), FileOf(path));
}

// An existing file is used only if it has the same bytes. Otherwise it is kept, because other datasets may read it.
String Relocation::CopyFiles(const String& path) const {
  String folder = FolderFor(path);
  if (!CopyBeside(path, folder, Root())) {
    folder = GetNewPath(GenerateFileName(Root(), u"data.", /*extension=*/{}), path);
    if (!CopyBeside(path, folder, Root())) Require(ChainError(E_FAIL, path, {}, u"Its files cannot be copied."));
  }
  return JoinPath(folder, FileOf(path));
}

String Relocation::CopyChain(const String& path) const {
  const String folder = FolderFor(path);
  String target = JoinPath(folder, FileOf(path));
  if (FileExists(target)) target = GenerateFileName(folder, String(BaseNameOf(path)) + u"_", ExtensionOf(path));
  Require(MakeFolder(folder));
  Require(CopyChainFile(m_folder, path, target));
  return target;
}

String Relocation::CopyCache(const String& folder, const String& name) {
  VARIANT_BOOL isTaken = VARIANT_FALSE;
  BString old, replacement;
  if (m_hostService && m_hostService->OfferPath(folder.c_str(), &isTaken, &old, &replacement) == S_OK && isTaken)
    if (String moved = folder; !replacement.IsEmpty() && ReplacePath(old, replacement, moved) && moved != folder)
      return moved;
  String newFolder = GenerateFileName(Root(), u"cache.", /*extension=*/{});
  if (!IsPlainName(name) || !FileExists(JoinPath(folder, name))) return newFolder;
  Require(MakeFolder(newFolder));
  Require(CopyRasterFiles(JoinPath(folder, name), JoinPath(newFolder, name)));
  return newFolder;
}

}  // namespace tovi
