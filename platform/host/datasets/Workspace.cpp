// Folders as workspaces.
#include "platform/host/datasets/Dataset.h"
#include "platform/host/rasters/RasterDataset.h"
#include "platform/runtime/ErrorInfo.h"
#include "platform/runtime/Files.h"

namespace tovi {
namespace {

class FolderWorkspace final : public Object<IWorkspace, IRasterFolder> {
 public:
  explicit FolderWorkspace(TextView folder) : m_folder(folder) {}

  HRESULT get_Type(std::int32_t* out) override { return Answer(toviFolderWorkspace, out); }
  HRESULT get_PathName(BSTR* out) override { return HandOut(m_folder, out); }
  HRESULT OpenRasterDataset(const char16_t* name, IRasterDataset** out) override {
    return Guard([&]() -> HRESULT {
      *out = nullptr;
      ComPtr<BasicRasterDataset> dataset;
      // A full path is opened as it is, even outside this folder; other names are joined to the
      // folder. The qualification is needed because this method hides the function of the same
      // name.
      RETURN_IF_FAILED(
          tovi::OpenRasterDataset(IsFullPath(View(name)) ? name : JoinPath(m_folder, View(name)), dataset));
      return HandOut(dataset, out);
    });
  }

 private:
  String m_folder;
};

}  // namespace

HRESULT OpenFolderWorkspace(TextView folder, ComPtr<IWorkspace>& out) {
  out = nullptr;
  // The folder is checked only here, as the constructor of FolderWorkspace takes any text.
  if (!IsFolder(folder)) return ChainError(E_FILE_NOT_FOUND, folder, {});
  out = Make<FolderWorkspace>(folder);
  return S_OK;
}

String FolderOf(IWorkspace* workspace) {
  std::int32_t type = toviDatabaseWorkspace;
  BString path;
  // For null, a failing get_Type or another type of workspace, the path is never requested and the
  // result is an empty text.
  if (workspace && workspace->get_Type(&type) == S_OK && type == toviFolderWorkspace) workspace->get_PathName(&path);
  return String(path.Text());
}

}  // namespace tovi
