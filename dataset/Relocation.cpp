#include "dataset/Relocation.h"

#include "platform/host/rasters/DatasetInterfaces.h"
#include "platform/host/stored/RasterFiles.h"
#include "platform/pelmora/chains/DatasetPaths.h"
#include "platform/runtime/Files.h"

namespace tovi {
namespace {

void Require(HRESULT result) {
  if (Failed(result)) throw ResultError(result);
}

// Where all data of a copy lie when the host's service takes part.
String CacheFolderOf(const String& folder) { return folder + u".Cache"; }

// The chain in a file, with its data.
HRESULT CopyChainFile(const String& folder, const String& path, const String& target) {
  ComPtr<BasicRasterDataset> chain;
  ComPtr<IDataset> copy, saved;
  ComPtr<IWorkspace> workspace;
  RETURN_IF_FAILED(OpenRasterDataset(path, chain));
  RETURN_IF_FAILED(chain.Query<IRasterDatasetImpl>()->CopyToFolder(folder.c_str(), VARIANT_FALSE, &copy));
  RETURN_IF_FAILED(OpenFolderWorkspace(FolderOf(target), workspace));
  return copy.Query<ITemporaryDataset>()->MakePermanentAs(String(FileOf(target)).c_str(), workspace, nullptr, &saved);
}

}  // namespace

Relocation::Relocation(TextView folder) : m_folder(NormalizePath(FullPath(folder))) {
  const auto service = Create<ICopyRelocation>(CLSID_CopyRelocation);
  VARIANT_BOOL wantsOffers = VARIANT_FALSE;
  if (service && service->get_UsesCacheFolder(&wantsOffers) == S_OK && wantsOffers) m_service = service;
}

String Relocation::PlaceData(const String& path) {
  if (const auto known = m_places.find(path); known != m_places.end()) return known->second;
  const std::optional<String> taken = OfferData(path);
  return m_places[path] = taken ? *taken : CopyData(path);
}

std::optional<String> Relocation::OfferData(const String& path) const {
  VARIANT_BOOL isTaken = VARIANT_FALSE;
  BString old, replacement;
  if (!m_service ||
      m_service->OfferWorkspace(MakeWorkspaceName(FolderOf(path)), &isTaken, &old, &replacement) != S_OK || !isTaken)
    return std::nullopt;
  String moved = path;
  if (!replacement.IsEmpty() && ReplacePath(old, replacement, moved) && moved != path) return moved;
  return JoinPath(CacheFolderOf(m_folder), FileOf(path));
}

// What lies at the target serves only when it has the same bytes. Anything else stays for those who read it.
String Relocation::CopyData(const String& path) const {
  if (!FileExists(path)) return path;
  const bool isChain = IsFunctionDatasetFile(path);
  const String folder = m_service ? CacheFolderOf(m_folder) : GetNewPath(m_folder, path);
  String target = JoinPath(folder, FileOf(path));
  if (FileExists(target)) {
    if (!isChain && HaveSameBytes(path, target)) return target;
    target = GenerateFileName(folder, String(BaseNameOf(path)) + u"_", ExtensionOf(path));
  }
  Require(MakeFolder(folder));
  Require(isChain ? CopyChainFile(m_folder, path, target) : CopyRasterFiles(path, target));
  return target;
}

String Relocation::PlaceCache(const String& folder, const String& name) {
  VARIANT_BOOL isTaken = VARIANT_FALSE;
  BString old, replacement;
  if (m_service && m_service->OfferPath(folder.c_str(), &isTaken, &old, &replacement) == S_OK && isTaken)
    if (String moved = folder; !replacement.IsEmpty() && ReplacePath(old, replacement, moved) && moved != folder)
      return moved;
  String own = GenerateFileName(m_service ? CacheFolderOf(m_folder) : m_folder, u"cache.", {});
  if (!IsPlainName(name) || !FileExists(JoinPath(folder, name))) return own;
  Require(MakeFolder(own));
  Require(CopyRasterFiles(JoinPath(folder, name), JoinPath(own, name)));
  return own;
}

}  // namespace tovi
