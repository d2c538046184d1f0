// Folders as workspaces, and the events between a workspace and its open datasets.
#pragma once

#include "platform/host/datasets/Dataset.h"

namespace tovi {

class BasicRasterDataset;

// Fails if there is no such folder.
HRESULT OpenFolderWorkspace(TextView folder, ComPtr<IWorkspace>& out);

struct IWorkspaceEvents : Interface<> {
  static constexpr GUID iid = "DA10C1C4-09A3-11D4-9FAA-00C04F6BDF0C"_guid;
  virtual HRESULT OnCreateDataset(IDataset* dataset) = 0;
  virtual HRESULT OnDeleteDataset(const char16_t* name) = 0;
  virtual HRESULT OnCloseWorkspace() = 0;  // called before it closes
};

// Notifies the listeners of a folder that it closes, as hosts do before they remove the folder. Opening it afterwards
// creates a new workspace.
HRESULT CloseWorkspace(IWorkspace* workspace);

// Connects a sink to event sources. It holds no reference to the sink, so the sink can own it, and it disconnects when
// it is destroyed.
struct IConnectionHelper : Interface<> {
  static constexpr GUID iid = "DD94E2FF-873B-11D3-9F69-00C04F6BC61A"_guid;
  // Call it once for each source. E_NOINTERFACE if the source does not raise these events.
  virtual HRESULT Connect(IUnknown* sink, const GUID& events, IUnknown* source) = 0;
  virtual HRESULT Disconnect(IUnknown* source) = 0;  // null: from all sources
};
inline constexpr GUID CLSID_WorkspaceEventConnection = "1CE23CAB-8FC6-4116-B9F0-D921988E3A3A"_guid;

// Whether a dataset closes when the workspace of a dataset that it reads closes.
struct IRasterWorkspaceEventControl : Interface<> {
  static constexpr GUID iid = "872C9B77-D894-4F2E-A8F8-4DEF0AF2EF35"_guid;
  virtual HRESULT put_WorkspaceEventsEnabled(VARIANT_BOOL value) = 0;
  virtual HRESULT get_WorkspaceEventsEnabled(VARIANT_BOOL* out) = 0;
};

// Finds open datasets that were not saved yet, by the path that they will have. Once there is a file, the file is
// opened instead.
struct IRasterRegistry : Interface<> {
  static constexpr GUID iid = "31E6C043-EC46-11D1-8D21-0000F8780535"_guid;
  virtual HRESULT OpenRasterDataset(const char16_t* name, IRasterDataset** out) = 0;
  virtual HRESULT Register(const char16_t* path, BasicRasterDataset* dataset) = 0;  // holds no reference
  virtual HRESULT Forget(const BasicRasterDataset* dataset) = 0;  // at the latest when the dataset is destroyed
};

// Implemented by workspaces.
struct IWorkspaceCloseNotice : Interface<> {
  static constexpr GUID iid = "C8404257-0CBD-11D4-9FAC-00C04F6BDF0C"_guid;
  virtual HRESULT OnDatasetClosed(IDataset* dataset) = 0;  // called when a dataset has closed itself after an event
};

}  // namespace tovi
