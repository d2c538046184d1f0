// The name object and the workspace of a function dataset. They are created on demand, because most datasets are inside
// a chain, and never need them.
#pragma once

#include "dataset/DatasetPart.h"
#include "dataset/FunctionRasterDatasetName.h"
#include "platform/host/rasters/RasterElement.h"
#include "platform/host/rasters/Workspace.h"

namespace tovi {

class DatasetNameAndWorkspace final
    : public DatasetPart<IWorkspaceEvents, IRasterWorkspaceEventControl, IDatasetComponent> {
 public:
  using DatasetPart::DatasetPart;

  // Returns the dataset's only name object. If the dataset has no path, the name gets a new one in the temporary
  // folder.
  ComPtr<FunctionRasterDatasetName> NameObject();
  ComPtr<FunctionRasterDatasetName> ExistingNameObject();    // null if it was never requested
  ComPtr<FunctionRasterDatasetName> MakeNameObject() const;  // a new one, without a path if the dataset has none
  void UpdateNameObject();                                   // updates the chain and the displayed name in it
  HRESULT SetNameObject(IUnknown* name);                     // the dataset also gets the path of this name

  // Returns the dataset's path, or where it would be saved. The workspace finds the dataset under this path, even
  // before it has a file.
  String Path();
  HRESULT Workspace(IWorkspace** out);
  HRESULT MoveTo(IWorkspace* workspace);
  void SetShared(bool isShared);  // whether the workspace finds the dataset before it has a file
  void UnregisterFromWorkspace();
  // Disconnects from the workspaces of the datasets that the chain reads, because a Bind may change these datasets.
  void StopWorkspaceEvents() { m_listener = nullptr; }

  HRESULT OnCreateDataset(IDataset*) override { return S_OK; }
  HRESULT OnDeleteDataset(const char16_t*) override { return S_OK; }
  HRESULT OnCloseWorkspace() override;
  HRESULT put_WorkspaceEventsEnabled(VARIANT_BOOL value) override;
  HRESULT get_WorkspaceEventsEnabled(VARIANT_BOOL* out) override {
    return SetOut(ToVariantBool(m_listener != nullptr), out);
  }
  HRESULT get_DataElement(IElementResult** out) override;
  HRESULT get_WorkspaceDataset(IDataset** out) override;

 private:
  void FillNameObject(FunctionRasterDatasetName& name) const;

  std::recursive_mutex m_mutex;
  ComPtr<FunctionRasterDatasetName> m_name;
  String m_lastSeenPath;  // the dataset's path when the name was last checked
  ComPtr<IWorkspace> m_workspace;
  String m_registeredPath;
  bool m_isShared = true;
  ComPtr<IConnectionHelper> m_listener;  // for events of the workspaces of the datasets that the chain reads
};

}  // namespace tovi
