#include "dataset/DatasetNameAndWorkspace.h"

#include "dataset/FunctionRasterDataset.h"
#include "dataset/FunctionRasterDatasetName.h"
#include "platform/parallel/HeldLock.h"
#include "platform/runtime/Files.h"
#include "platform/toolkit/chains/Members.h"

namespace tovi {

ComPtr<FunctionRasterDatasetName> DatasetNameAndWorkspace::ExistingNameObject() {
  return m_name ? NameObject() : nullptr;
}

ComPtr<FunctionRasterDatasetName> DatasetNameAndWorkspace::MakeNameObject() const {
  const auto name = Make<FunctionRasterDatasetName>();
  if (!m_dataset.About().path.empty()) name->PutCompleteName(m_dataset.About().path);
  FillNameObject(*name);
  return name;
}

void DatasetNameAndWorkspace::FillNameObject(FunctionRasterDatasetName& name) const {
  name.SetChain(m_dataset.Chain());
  name.put_BrowseName(m_dataset.ShownName().c_str());
  if (m_dataset.Product().Item().isWholeProduct)
    name.put_Category(m_dataset.Product().Item().isHypercube ? u"Raster Hypercube" : u"Raster Product");
  name.putref_SpatialReference(m_dataset.About().reference);
  name.putref_Extent(m_dataset.Info() ? MakeEnvelope(m_dataset.About().extent, m_dataset.About().reference) : nullptr);
}

// A dataset that was saved to another file gets a new name object; the old one still refers to the old file.
ComPtr<FunctionRasterDatasetName> DatasetNameAndWorkspace::NameObject() {
  const HeldLock lock(m_mutex);
  const bool hasMoved =
      m_name && m_dataset.About().path != m_lastSeenPath && m_dataset.About().path != m_name->CompleteName();
  if (!m_name || hasMoved) m_name = MakeNameObject();
  m_lastSeenPath = m_dataset.About().path;
  BString path;
  m_name->get_Path(&path);  // generates one if there is none
  return m_name;
}

// A name whose chain contains the name itself would never be released.
void DatasetNameAndWorkspace::UpdateNameObject() {
  const HeldLock lock(m_mutex);
  if (m_name && !m_dataset.ReadsItself()) FillNameObject(*NameObject());
}

String DatasetNameAndWorkspace::Path() {
  const HeldLock lock(m_mutex);
  String path = m_dataset.About().path.empty() ? NameObject()->CompleteName() : m_dataset.About().path;
  if (path == m_registeredPath) return path;
  UnregisterFromWorkspace();
  m_workspace = nullptr;
  if (IsFolder(FolderOf(path))) OpenFolderWorkspace(FolderOf(path), m_workspace);
  const auto registry = m_workspace.Query<IRasterRegistry>();
  if (!registry || !m_isShared || !m_dataset.Chain().function) return path;
  registry->Register(path.c_str(), &m_dataset);
  m_registeredPath = path;
  return path;
}

void DatasetNameAndWorkspace::UnregisterFromWorkspace() {
  const std::lock_guard lock(m_mutex);
  if (const auto registry = m_workspace.Query<IRasterRegistry>()) registry->Forget(&m_dataset);
  m_registeredPath.clear();
}

HRESULT DatasetNameAndWorkspace::SetNameObject(IUnknown* name) {
  if (!m_dataset.File().IsTemporary()) return E_FAIL;
  const auto newName = Query<FunctionRasterDatasetName>(name);
  if (!newName && Query<IDatasetName>(name)) return E_NOINTERFACE;  // the name of a stored raster has no chain
  return Guard([&]() -> HRESULT {
    UnregisterFromWorkspace();
    m_dataset.File().CancelDeletion();
    m_name = newName;
    m_lastSeenPath = newName ? newName->CompleteName() : String();
    m_dataset.PutPath(m_lastSeenPath);
    const BString browseName = CallGetter(newName, &FunctionRasterDatasetName::get_BrowseName);
    if (!browseName.Text().empty()) m_dataset.put_BrowseName(browseName.Get());
    return m_dataset.Chain().function && m_dataset.Chain().arguments ? m_dataset.Rebind() : S_OK;
  });
}

// ---- the workspace

HRESULT DatasetNameAndWorkspace::Workspace(IWorkspace** out) {
  return Guard([&] {
    const HeldLock lock(m_mutex);
    Path();  // opens the workspace
    return CopyToOut(m_workspace, out);
  });
}

HRESULT DatasetNameAndWorkspace::get_WorkspaceDataset(IDataset** out) {
  ComPtr<IWorkspace> workspace;
  RETURN_IF_FAILED(Workspace(&workspace));
  return CopyToOut(workspace.Query<IDataset>(), out);
}

HRESULT DatasetNameAndWorkspace::MoveTo(IWorkspace* workspace) {
  return Guard([&]() -> HRESULT {
    const String folder = FolderOf(workspace);
    if (folder.empty()) return E_INVALIDARG;
    const ComPtr<FunctionRasterDatasetName> moved = MakeNameObject();
    moved->PutCompleteName(JoinPath(folder, FileOf(Path())));
    return SetNameObject(moved->Identity());
  });
}

void DatasetNameAndWorkspace::SetShared(bool isShared) {
  m_isShared = isShared;
  UnregisterFromWorkspace();
  Path();  // registers the dataset again if it is shared
}

// The item of a product is listed under the product's file.
HRESULT DatasetNameAndWorkspace::get_DataElement(IElementResult** out) {
  return GuardOut(out, [&] {
    const ProductItem& product = m_dataset.Product().Item();
    const bool isItem = !product.item.empty();
    const String path = isItem ? product.Path() : Path();
    const TextView name =  // of an item: its path from the product's file on
        isItem ? TextView(path).substr(product.source.size() - FileOf(product.source).size()) : FileOf(path);
    return CopyToOut(MakeRasterElement(m_dataset, name, path), out);
  });
}

// ---- the workspaces of the datasets that the chain reads

HRESULT DatasetNameAndWorkspace::OnCloseWorkspace() {
  const auto notice = m_workspace.Query<IWorkspaceCloseNotice>();
  m_dataset.ReleaseChain();
  return notice ? notice->OnDatasetClosed(&m_dataset) : S_OK;
}

HRESULT DatasetNameAndWorkspace::put_WorkspaceEventsEnabled(VARIANT_BOOL value) {
  if (!value) m_listener = nullptr;
  if (!value || m_listener) return S_OK;
  m_listener = Create<IConnectionHelper>(CLSID_WorkspaceEventConnection);
  if (!m_listener) return S_OK;
  return ForeachDataset(m_dataset.Identity(), Members::All, [&](BasicRasterDataset& member) {
    ComPtr<IWorkspace> workspace;
    if (!member.About().path.empty()) member.get_Workspace(&workspace);
    if (workspace) m_listener->Connect(m_dataset.Identity(), IWorkspaceEvents::iid, workspace);
    return S_OK;
  });
}

}  // namespace tovi
