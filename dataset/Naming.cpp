// Name, place and workspace of a function dataset. Most datasets are links of a chain that nobody asks for these, so
// they are made on demand.
#include "dataset/FunctionRasterDataset.h"
#include "dataset/FunctionRasterDatasetName.h"
#include "platform/runtime/Files.h"

namespace tovi {

ComPtr<FunctionRasterDatasetName> FunctionRasterDataset::MakeName() const {
  const auto name = Make<FunctionRasterDatasetName>();
  if (!m_about.path.empty()) name->PutCompleteName(m_about.path);
  DescribeIn(*name);
  return name;
}

void FunctionRasterDataset::DescribeIn(FunctionRasterDatasetName& name) const {
  name.TakeChain(m_chain);
  name.put_BrowseName(m_browseName.c_str());
  if (m_product.isWhole) name.put_Category(m_product.isHypercube ? u"Raster Hypercube" : u"Raster Product");
  name.putref_SpatialReference(m_about.reference);
  name.putref_Extent(m_info ? MakeEnvelope(m_about.extent, m_about.reference) : nullptr);
}

// A dataset that went to another file has another name object; the earlier one goes on standing for the earlier file.
ComPtr<FunctionRasterDatasetName> FunctionRasterDataset::Name() {
  const std::lock_guard lock(m_mutex);
  const bool hasMoved = m_name && m_about.path != m_pathOfName && m_about.path != m_name->CompleteName();
  if (!m_name || hasMoved) m_name = MakeName();
  m_pathOfName = m_about.path;
  BString path;
  m_name->get_Path(&path);  // draws one where there is none
  return m_name;
}

// A name that held a chain with itself in it would never be released.
void FunctionRasterDataset::TellName() {
  const std::lock_guard lock(m_mutex);
  if (m_name && !ReadsItself()) DescribeIn(*Name());
}

// Whoever learns the place may ask the workspace for the dataset there, also before it has a file.
String FunctionRasterDataset::Place() {
  const std::lock_guard lock(m_mutex);
  String place = m_about.path.empty() ? Name()->CompleteName() : m_about.path;
  if (place == m_placeInWorkspace) return place;
  LeaveWorkspace();
  m_workspace = nullptr;
  if (IsFolder(FolderOf(place))) OpenFolderWorkspace(FolderOf(place), m_workspace);
  const auto registry = m_workspace.Query<IRasterRegistry>();
  if (!registry || !m_isShared || !m_chain.function) return place;
  registry->Register(place.c_str(), this);
  m_placeInWorkspace = place;
  return place;
}

void FunctionRasterDataset::LeaveWorkspace() {
  const std::lock_guard lock(m_mutex);
  if (const auto registry = m_workspace.Query<IRasterRegistry>()) registry->Forget(this);
  m_placeInWorkspace.clear();
}

HRESULT FunctionRasterDataset::putref_DatasetName(IUnknown* name) {
  if (!m_isTemporary) return E_FAIL;
  const auto own = Query<FunctionRasterDatasetName>(name);
  if (!own && Query<IDatasetName>(name)) return E_NOINTERFACE;  // the name of a stored raster holds no chain
  return Guard([&]() -> HRESULT {
    LeaveWorkspace();
    m_deleteOnRelease = false;  // what lies at the new place was never given up
    m_name = own;
    m_about.path = m_pathOfName = own ? own->CompleteName() : String();
    BString browseName;
    if (own) own->get_BrowseName(&browseName);
    if (!browseName.Text().empty()) m_browseName = browseName.Text();
    return m_chain.function && m_chain.arguments ? Rebind() : S_OK;
  });
}

HRESULT FunctionRasterDataset::get_FullName(IName** out) {
  return Guard([&] {
    Place();
    return HandOut<IName>(Name().Get(), out);
  });
}

// A path that was only drawn would make two documents of one chain differ, and name a file that nobody wrote.
HRESULT FunctionRasterDataset::NameInDocuments(ComPtr<IName>& out) {
  return Guard([&] { return HandOut<IName>(MakeName().Get(), &out); });
}

HRESULT FunctionRasterDataset::get_Name(BSTR* out) {
  return Guard([&] { return HandOut(FileOf(Place()), out); });
}
HRESULT FunctionRasterDataset::get_CompleteName(BSTR* out) {
  return Guard([&] { return HandOut(Place(), out); });
}

HRESULT FunctionRasterDataset::put_BrowseName(const char16_t* text) {
  return Guard([&] {
    m_browseName = View(text);
    if (m_name) Name()->put_BrowseName(text);
    return S_OK;
  });
}

// ---- the workspace

HRESULT FunctionRasterDataset::get_Workspace(IWorkspace** out) {
  return Guard([&] {
    const std::lock_guard lock(m_mutex);
    Place();
    return HandOut(m_workspace, out);
  });
}

HRESULT FunctionRasterDataset::get_WorkspaceDataset(IDataset** out) {
  ComPtr<IWorkspace> workspace;
  RETURN_IF_FAILED(get_Workspace(&workspace));
  return HandOut(workspace.Query<IDataset>(), out);
}

HRESULT FunctionRasterDataset::put_Workspace(IWorkspace* workspace) {
  return Guard([&]() -> HRESULT {
    const String folder = FolderOf(workspace);
    if (folder.empty()) return E_INVALIDARG;
    const ComPtr<FunctionRasterDatasetName> moved = MakeName();
    moved->PutCompleteName(JoinPath(folder, FileOf(Place())));
    return putref_DatasetName(moved->Identity());
  });
}

HRESULT FunctionRasterDataset::put_Shared(VARIANT_BOOL value) {
  return Guard([&] {
    m_isShared = value != VARIANT_FALSE;
    LeaveWorkspace();
    Place();
    return S_OK;
  });
}

// The item of a product is listed under the product's file.
HRESULT FunctionRasterDataset::get_DataElement(IElementResult** out) {
  if (!out) return E_POINTER;
  *out = nullptr;
  return Guard([&] {
    const bool isItem = !m_product.item.empty();
    const String path = isItem ? m_product.Path() : Place();
    const TextView name =
        isItem ? TextView(path).substr(m_product.path.size() - FileOf(m_product.path).size()) : FileOf(path);
    return HandOut(MakeRasterElement(*this, name, path), out);
  });
}

}  // namespace tovi
