// The name object and the workspace of a function dataset. Most datasets are links of a chain that nobody asks for
// these, so they are made on demand.
#pragma once

#include "platform/host/rasters/RasterElement.h"
#include "platform/host/rasters/Workspace.h"
#include "platform/runtime/Part.h"

namespace tovi {

class FunctionRasterDataset;
class FunctionRasterDatasetName;

class DatasetPlace final : public Part<IWorkspaceEvents, IRasterWorkspaceEventControl, IDatasetComponent> {
 public:
  explicit DatasetPlace(FunctionRasterDataset& dataset);

  // The dataset's one name object. Without a file or a place of its own, it has a new path in the temporary folder.
  ComPtr<FunctionRasterDatasetName> Name();
  ComPtr<FunctionRasterDatasetName> MadeName();        // null when nobody has asked for it yet
  ComPtr<FunctionRasterDatasetName> MakeName() const;  // a new one, without a path when the dataset has none
  void TellName();                                     // of the chain and the name to show
  HRESULT TakeName(IUnknown* name);                    // and the place that it stands for

  // Where the dataset lies or would be saved. Whoever learns it may ask the workspace for the dataset there, also
  // before it has a file.
  String Path();
  HRESULT Workspace(IWorkspace** out);
  HRESULT MoveTo(IWorkspace* workspace);
  void Share(bool isShared);  // whether its workspace finds it while it has no file
  void LeaveWorkspace();
  void ForgetMembers() { m_listener = nullptr; }  // they may be others after a Bind

  HRESULT OnCreateDataset(IDataset*) override { return S_OK; }
  HRESULT OnDeleteDataset(const char16_t*) override { return S_OK; }
  HRESULT OnCloseWorkspace() override;
  HRESULT put_WorkspaceEventsEnabled(VARIANT_BOOL value) override;
  HRESULT get_WorkspaceEventsEnabled(VARIANT_BOOL* out) override {
    return Answer(ToVariantBool(m_listener != nullptr), out);
  }
  HRESULT get_DataElement(IElementResult** out) override;
  HRESULT get_WorkspaceDataset(IDataset** out) override;

 private:
  void DescribeIn(FunctionRasterDatasetName& name) const;

  FunctionRasterDataset& m_dataset;
  std::recursive_mutex m_mutex;
  ComPtr<FunctionRasterDatasetName> m_name;
  String m_pathOfName;  // the dataset's path when the name was last looked at
  ComPtr<IWorkspace> m_workspace;
  String m_placeInWorkspace;
  bool m_isShared = true;
  ComPtr<IConnectionHelper> m_listener;  // to the workspaces of the members
};

}  // namespace tovi
