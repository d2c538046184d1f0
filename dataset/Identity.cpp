// The names of a function dataset, how it is opened, closed and reopened, and its events.
#include "dataset/FunctionRasterDataset.h"
#include "dataset/FunctionRasterDatasetName.h"
#include "platform/runtime/Files.h"

namespace tovi {

// If a listener throws, the others still get the event.
void FunctionRasterDataset::Raise(const char16_t* event, IUnknown* value) {
  m_events.Fire<IFunctionRasterDatasetEvents>(
      [&](IFunctionRasterDatasetEvents& sink) { Guard([&] { return sink.OnDatasetEvent(event, Variant(value)); }); });
}

void FunctionRasterDataset::ReleaseChain() {
  const EditScope edit(m_mayBeRead);
  m_nameAndWorkspace.StopWorkspaceEvents();
  m_nameAndWorkspace.UnregisterFromWorkspace();
  m_chain = {};
  m_function = nullptr;
  m_inputWithSameBlocks = nullptr;
  m_argumentsWithRasters = nullptr;
  m_reservation = nullptr;
  m_info = nullptr;
  m_about.bandCount = 0;
  ReleaseBands();
}

HRESULT FunctionRasterDataset::OpenFromPath(const char16_t* path) {
  const EditScope edit(m_mayBeRead);
  return Guard([&]() -> HRESULT {
    m_product.Clear();
    return IsFunctionDatasetFile(View(path)) ? m_file.Open(FullPath(View(path))) : m_product.Open(View(path));
  });
}

HRESULT FunctionRasterDataset::Close() {
  Raise(u"CLOSE", Identity());
  ReleaseChain();
  return S_OK;
}

HRESULT FunctionRasterDataset::Reopen() {
  const String path = m_product ? m_product.Item().Path() : m_about.path;
  const bool isClosed = !Chain().function && !path.empty();
  RETURN_IF_FAILED(isClosed ? OpenFromPath(path.c_str()) : Update());
  Raise(u"REOPEN", Identity());
  return S_OK;
}

// ---- names

HRESULT FunctionRasterDataset::get_FullName(IName** out) {
  return Guard([&] {
    m_nameAndWorkspace.Path();  // registers the dataset, so that the name can be opened
    return CopyToOut<IName>(m_nameAndWorkspace.NameObject().Get(), out);
  });
}

// The name has no generated path: that would name a file that does not exist, and two documents of the same chain would
// differ.
HRESULT FunctionRasterDataset::NameInDocuments(ComPtr<IName>& out) {
  return Guard([&] { return CopyToOut<IName>(m_nameAndWorkspace.MakeNameObject().Get(), &out); });
}

HRESULT FunctionRasterDataset::get_Name(BSTR* out) {
  return Guard([&] { return CopyToOut(FileOf(m_nameAndWorkspace.Path()), out); });
}
HRESULT FunctionRasterDataset::get_CompleteName(BSTR* out) {
  return Guard([&] { return CopyToOut(m_nameAndWorkspace.Path(), out); });
}

HRESULT FunctionRasterDataset::put_BrowseName(const char16_t* text) {
  const EditScope edit(m_mayBeRead);
  return Guard([&] {
    m_browseName = View(text);
    if (const auto name = m_nameAndWorkspace.ExistingNameObject()) name->put_BrowseName(text);
  });
}

HRESULT FunctionRasterDataset::get_Category(BSTR* out) {
  return CopyToOut(m_product.IsContainer() ? u"Raster Product" : u"Raster Dataset", out);
}

HRESULT FunctionRasterDataset::get_Subsets(IEnumDataset** out) {
  return m_product.IsContainer() ? m_product.Subsets(out) : BasicRasterDataset::get_Subsets(out);
}

}  // namespace tovi
