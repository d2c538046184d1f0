// Folders as workspaces. All callers that open a folder share one object, so that its events reach all of them.
#include "platform/host/rasters/Workspace.h"
#include "platform/host/rasters/RasterDataset.h"
#include "platform/host/tables/MemoryWorkspace.h"
#include "platform/runtime/ConnectionPoint.h"
#include "platform/runtime/ErrorInfo.h"
#include "platform/runtime/Files.h"
#include "platform/runtime/LiveList.h"

namespace tovi {
namespace {

// Events hold no reference to a sink, which must not be destroyed while another thread notifies it. So it disconnects
// under this lock, which is recursive, because a sink may also disconnect while it is notified.
std::recursive_mutex eventsMutex;

class FolderWorkspace;
// A static inside a function is created at the first call, so code that runs during static
// initialisation can use the list too.
LiveList<FolderWorkspace, LetterCase::Counts>& Folders() {
  static LiveList<FolderWorkspace, LetterCase::Counts> folders;
  return folders;
}

// The shared object of one folder. It is found through Folders() until it is closed or destroyed,
// and it keeps its own list of datasets that can be opened by path before they have a file.
class FolderWorkspace final
    : public EventSource<Object<IWorkspace, IDataset, IRasterFolder, IRasterRegistry, IWorkspaceCloseNotice>> {
 public:
  explicit FolderWorkspace(TextView folder) : EventSource({IWorkspaceEvents::iid}), m_folder(folder) {}
  ~FolderWorkspace() override { Folders().Remove(this); }

  void Close() {
    const EditScope edit;  // datasets release their chains
    // Held for the whole round of events, so a sink that is being destroyed on another thread
    // waits in Disconnect until the round is over.
    const std::lock_guard lock(eventsMutex);
    m_events.Fire<IWorkspaceEvents>([](IWorkspaceEvents& sink) { sink.OnCloseWorkspace(); });
    // Comes after the events. Callers may still hold this object, but OpenFolderWorkspace no
    // longer finds it and makes another for the same path.
    Folders().Remove(this);
  }

  HRESULT get_Type(std::int32_t* out) override { return SetOut(toviFolderWorkspace, out); }
  HRESULT get_PathName(BSTR* out) override { return CopyToOut(m_folder, out); }

  HRESULT OpenRasterDataset(const char16_t* name, IRasterDataset** out) override {
    return GuardOut(out, [&]() -> HRESULT {
      // A full path may lead out of the folder. Other names are taken relative to it: dem.tif in
      // /data becomes /data/dem.tif.
      const String path = IsFullPath(View(name)) ? name : JoinPath(m_folder, View(name));
      ComPtr<BasicRasterDataset> dataset = FileExists(path) ? nullptr : m_openDatasets.Find(path);  // not yet saved
      if (!dataset) RETURN_IF_FAILED(tovi::OpenRasterDataset(path, dataset));
      return CopyToOut(dataset, out);
    });
  }
  // The path is the key exactly as given, so it must be spelled like the one that
  // OpenRasterDataset builds, which is a full path if the folder's is.
  HRESULT Register(const char16_t* path, BasicRasterDataset* dataset) override {
    if (!dataset) return E_INVALIDARG;
    return Guard([&] { m_openDatasets.Add(View(path), dataset); });
  }
  // S_FALSE says that the dataset was not registered, which is no failure.
  HRESULT Forget(const BasicRasterDataset* dataset) override { return m_openDatasets.Remove(dataset) ? S_OK : S_FALSE; }
  HRESULT OnDatasetClosed(IDataset* dataset) override {
    m_openDatasets.Remove(Query<BasicRasterDataset>(dataset));
    return S_OK;
  }

  // As a dataset, a folder has a name, but cannot be copied, deleted or renamed.
  HRESULT get_Name(BSTR* out) override { return CopyToOut(FileOf(m_folder), out); }
  HRESULT get_FullName(IName** out) override {
    return Guard([&] { return CopyToOut(MakeWorkspaceName(m_folder).Query<IName>(), out); });
  }
  HRESULT get_BrowseName(BSTR* out) override { return get_Name(out); }
  HRESULT put_BrowseName(const char16_t*) override { return E_NOTIMPL; }
  HRESULT get_Category(BSTR* out) override { return CopyToOut(u"Folder", out); }
  HRESULT get_Subsets(IEnumDataset**) override { return E_NOTIMPL; }
  HRESULT get_Workspace(IWorkspace** out) override { return CopyToOut<IWorkspace>(this, out); }
  HRESULT get_PropertySet(IPropertySet** out) override { return SetOut(nullptr, out); }
  // The answer is given twice, as the value and as S_FALSE. Since S_FALSE is a success code,
  // callers must not test for failure alone.
  HRESULT CanCopy(VARIANT_BOOL* out) override { return SetOut(VARIANT_FALSE, out, S_FALSE); }
  HRESULT Copy(const char16_t*, IWorkspace*, IDataset**) override { return E_NOTIMPL; }
  HRESULT CanDelete(VARIANT_BOOL* out) override { return SetOut(VARIANT_FALSE, out, S_FALSE); }
  HRESULT Delete() override { return E_NOTIMPL; }
  HRESULT CanRename(VARIANT_BOOL* out) override { return SetOut(VARIANT_FALSE, out, S_FALSE); }
  HRESULT Rename(const char16_t*) override { return E_NOTIMPL; }

 private:
  const String m_folder;
  LiveList<BasicRasterDataset, LetterCase::Counts> m_openDatasets;
};

// Forwards events to a sink without holding a reference. A sink whose last reference is gone gets no more events.
class EventForwarder final : public Object<IWorkspaceEvents> {
 public:
  explicit EventForwarder(IWorkspaceEvents& sink) : m_sink(sink), m_object(dynamic_cast<Unknown*>(&sink)) {}
  HRESULT OnCreateDataset(IDataset* dataset) override { return Notify(&IWorkspaceEvents::OnCreateDataset, dataset); }
  HRESULT OnDeleteDataset(const char16_t* name) override { return Notify(&IWorkspaceEvents::OnDeleteDataset, name); }
  HRESULT OnCloseWorkspace() override { return Notify(&IWorkspaceEvents::OnCloseWorkspace); }

 private:
  template <class... Values>
  HRESULT Notify(HRESULT (IWorkspaceEvents::*event)(Values...), Values... values) {
    // Fails once the last reference is gone, even if the sink's destructor has not yet
    // disconnected it. An ordinary AddRef would hand out an object that is already being
    // destroyed.
    if (m_object && !m_object->AddRefIfAlive()) return S_FALSE;
    // Adopts the reference taken above without adding another, and releases it after the call, so
    // the sink survives a handler that drops the last other reference. For a host's own sink
    // nothing is held, so it must disconnect before it goes away.
    const auto held = ComPtr<IUnknown>::Attach(m_object ? m_object->Identity() : nullptr);
    return (m_sink.*event)(values...);
  }

  IWorkspaceEvents& m_sink;
  Unknown* const m_object;  // the same object; null for a sink that a host has implemented by itself
};

// Remembers for each source what is needed to end the connection. It holds references to the
// sources and their connection points, so these live at least until Disconnect.
class WorkspaceEventConnection final : public Object<IConnectionHelper> {
 public:
  ~WorkspaceEventConnection() override { Disconnect(nullptr); }

  HRESULT Connect(IUnknown* sink, const GUID& events, IUnknown* source) override {
    const auto listener = Query<IWorkspaceEvents>(sink);
    if (!listener || events != IWorkspaceEvents::iid) return E_INVALIDARG;
    // COM gives one IUnknown pointer for each object, so the search below recognises a source
    // whichever interface the caller passed.
    Connection connection{Query<IUnknown>(source), nullptr, 0};
    const auto container = Query<IConnectionPointContainer>(source);
    if (!container || Failed(container->FindConnectionPoint(events, &connection.point))) return E_NOINTERFACE;
    // A second connection to a listed source would bring the sink each event twice.
    if (std::ranges::count(m_connections, connection.source, &Connection::source) > 0) return S_FALSE;
    return Guard([&]() -> HRESULT {
      const std::lock_guard lock(eventsMutex);
      // Allocated first, since a connection that was made must be remembered.
      m_connections.reserve(m_connections.size() + 1);
      // The connection point gets the forwarder instead of the sink. A reference to the sink would
      // keep it alive, and with it this object if the sink owns it, so neither would ever be
      // destroyed.
      RETURN_IF_FAILED(connection.point->Advise(Make<EventForwarder>(*listener)->Identity(), &connection.cookie));
      m_connections.push_back(connection);
      return S_OK;
    });
  }

  HRESULT Disconnect(IUnknown* source) override {
    const std::lock_guard lock(eventsMutex);
    // Null selects all connections, which is how the destructor uses it.
    const auto isSelected = [&](const Connection& connection) {
      return !source || IsSameObject(connection.source.Get(), source);
    };
    // Unadvise needs the stored cookies, so the entries are erased only afterwards.
    for (const Connection& connection : m_connections)
      if (isSelected(connection)) connection.point->Unadvise(connection.cookie);
    std::erase_if(m_connections, isSelected);
    return S_OK;
  }

 private:
  struct Connection {
    ComPtr<IUnknown> source;
    ComPtr<IConnectionPoint> point;
    std::uint32_t cookie;
  };
  std::vector<Connection> m_connections;
};

}  // namespace

HRESULT OpenFolderWorkspace(TextView folder, ComPtr<IWorkspace>& out) {
  out = nullptr;
  if (!IsFolder(folder)) return ChainError(E_FILE_NOT_FOUND, folder, {});
  // The path is the key of the shared object, so /data and /data/ must become the same text. The
  // root keeps its only slash.
  String path = FullPath(folder);
  while (path.size() > 1 && path.ends_with(u'/')) path.pop_back();
  static std::mutex mutex;
  // Covers both the search and the addition. Otherwise two threads could both find nothing and
  // create two workspaces for one folder, and events of one would not reach listeners of the
  // other.
  const std::lock_guard lock(mutex);
  ComPtr<FolderWorkspace> workspace = Folders().Find(path);
  if (!workspace) {
    workspace = Make<FolderWorkspace>(path);
    Folders().Add(path, workspace);
  }
  out = workspace;
  return S_OK;
}

HRESULT CloseWorkspace(IWorkspace* workspace) {
  return Guard([&] {
    const ComPtr<FolderWorkspace> folder = Folders().Find(FolderOf(workspace));
    // The path alone is not enough: a workspace that was closed before may have a successor at the
    // same path, which must stay open. The result is then S_FALSE.
    if (!folder || !IsSameObject(workspace, folder->Identity())) return S_FALSE;
    folder->Close();
    return S_OK;
  });
}

// Defines openWorkspaceAt, which files of lower levels call.
const FunctionProvider workspacesAt(openWorkspaceAt, [](const String& path, ComPtr<IUnknown>& out) -> HRESULT {
  // Workspaces in memory have plain names instead of paths.
  ComPtr<IWorkspace> workspace = IsFullPath(path) ? nullptr : FindMemoryWorkspace(path);
  // Reached by full paths, and by plain names that no workspace in memory has. These are tried as
  // folders, and the failure is returned if there is none.
  if (!workspace) RETURN_IF_FAILED(OpenFolderWorkspace(path, workspace));
  out = workspace.Query<IUnknown>();
  return S_OK;
});

const ClassRegistration WorkspaceEventConnectionClass{CLSID_WorkspaceEventConnection, u"WorkspaceEventConnection",
                                                      CreateObject<WorkspaceEventConnection>};

}  // namespace tovi
