// A function dataset among others: closed and reopened, renamed and deleted with its side file, and telling its
// listeners.
#include "dataset/FunctionRasterDataset.h"
#include "platform/host/documents/MetadataFile.h"
#include "platform/pelmora/chains/Members.h"
#include "platform/runtime/ErrorInfo.h"
#include "platform/runtime/Files.h"

namespace tovi {

// A listener that throws does not keep the event from the others.
void FunctionRasterDataset::Raise(const char16_t* event, IUnknown* value) {
  m_events.Fire<IFunctionRasterDatasetEvents>(
      [&](IFunctionRasterDatasetEvents& sink) { Guard([&] { return sink.OnDatasetEvent(event, Variant(value)); }); });
}

void FunctionRasterDataset::LetGo() {
  m_listener = nullptr;
  LeaveWorkspace();
  m_chain = {};
  m_rawBlockSource = nullptr;
  m_reservation = nullptr;
  m_info = nullptr;
  m_about.bandCount = 0;
  ReleaseBands();
}

HRESULT FunctionRasterDataset::Close() {
  Raise(u"CLOSE", Identity());
  LetGo();
  return S_OK;
}

HRESULT FunctionRasterDataset::Reopen() {
  const String path = m_product.path.empty() ? m_about.path : m_product.Path();
  const bool isClosed = !m_chain.function && !path.empty();
  RETURN_IF_FAILED(isClosed ? OpenFromPath(path.c_str()) : Update());
  Raise(u"REOPEN", Identity());
  return S_OK;
}

HRESULT FunctionRasterDataset::OnCloseWorkspace() {
  const auto notice = m_workspace.Query<IWorkspaceCloseNotice>();
  LetGo();
  return notice ? notice->OnDatasetClosed(this) : S_OK;
}

HRESULT FunctionRasterDataset::put_WorkspaceEventsEnabled(VARIANT_BOOL value) {
  if (!value) m_listener = nullptr;
  if (!value || m_listener) return S_OK;
  m_listener = tovi::Create<IConnectionHelper>(CLSID_WorkspaceEventConnection);
  if (!m_listener) return S_OK;
  return ForeachDataset(Identity(), Members::All, [&](BasicRasterDataset& member) {
    ComPtr<IWorkspace> workspace;
    if (!member.About().path.empty()) member.get_Workspace(&workspace);
    if (workspace) m_listener->Connect(Identity(), IWorkspaceEvents::iid, workspace);
    return S_OK;
  });
}

HRESULT FunctionRasterDataset::put_IsPermanent(VARIANT_BOOL value) {
  if (!m_isTemporary && !value) m_isTemporary = m_deleteOnRelease = true;
  return S_OK;
}

// Rename and Delete let go of the chain only when they have succeeded: no file may hold it as it is now.
HRESULT FunctionRasterDataset::Rename(const char16_t* name) {
  if (!IsPlainName(View(name))) return E_INVALIDARG;
  return Guard([&]() -> HRESULT {
    Raise(u"RENAME_BEGIN", Identity());
    ComPtr<IName> fullName;
    get_FullName(&fullName);
    HRESULT result = S_OK;
    const String path = Place();
    String target = JoinPath(FolderOf(path), name);
    if (!IsFunctionDatasetFile(target)) target += u"." + String(ExtensionOf(path));
    const bool isSaved = path == m_ownFile && FileExists(path);
    const HRESULT moved = isSaved ? MoveFile(path, target) : FileExists(target) ? E_FILE_EXISTS : S_OK;
    if (Failed(moved)) {
      ChainError(moved, target, {});
      Raise(u"RENAME_FAILED", fullName);
      return E_FAIL;
    }
    m_about.path = target;
    m_ownFile = isSaved ? target : String();
    m_deleteOnRelease = false;
    if (isSaved) {
      MoveFile(MetadataFileOf(path), MetadataFileOf(target));
      result = OpenFromPath(target.c_str());
    }
    put_BrowseName(name);
    get_FullName(&fullName);
    Raise(u"RENAME_SUCCEEDED", fullName);
    return result;
  });
}

HRESULT FunctionRasterDataset::Delete() {
  if (m_about.path.empty()) return E_DELETE_DATASET;
  return Guard([&]() -> HRESULT {
    const String path = m_about.path;
    if (path != m_ownFile) return ChainError(E_DELETE_DATASET, path, {}, u"The dataset has no file of its own.");
    Raise(u"DELETE", Identity());
    if (const HRESULT deleted = DeleteFile(path); Failed(deleted))
      return ChainError(E_DELETE_DATASET, path, {}, View(RasterErrorMessage(deleted)));
    LetGo();
    DeleteFile(MetadataFileOf(path));
    m_isTemporary = true;
    m_deleteOnRelease = false;
    return S_OK;
  });
}

}  // namespace tovi
