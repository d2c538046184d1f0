#include "dataset/DatasetProduct.h"

#include "dataset/FunctionRasterDataset.h"
#include "platform/host/gdal/CloudAccess.h"
#include "platform/host/gdal/Subdatasets.h"
#include "platform/host/stored/CubeDataset.h"
#include "platform/runtime/ErrorInfo.h"
#include "platform/runtime/Files.h"
#include "platform/toolkit/arguments/Template.h"
#include "platform/toolkit/chains/ProductBuilder.h"

namespace tovi {
namespace {

constexpr const char16_t* wholeItem = u"Container";

String ItemPath(const String& file, const String& item) { return item.empty() ? file : file + u"\\" + item; }

bool IsStacItem(TextView path) { return FindNoCase(path, stacItemMark) >= 0; }

// Builds a chain for a variable, or for all of them, with their slices.
HRESULT BuildHypercube(const String& file, const String& item, StoredChain& out) {
  constexpr GUID multidimensionalRasterFunction = "7C99EF41-F156-46DB-BF1D-4B68EDAE62B3"_guid;
  constexpr GUID functionArguments = "65B4990C-276E-474E-B645-050F6C0ECC0E"_guid;
  const auto values = Create<IRasterFunctionArguments>(functionArguments);
  out.function = Create<IRasterFunction>(multidimensionalRasterFunction);
  if (!out.function || !values) return E_OUTOFMEMORY;
  RETURN_IF_FAILED(values->PutValue(u"Raster", Variant(MakeRasterDatasetName(file))));
  if (!item.empty()) RETURN_IF_FAILED(values->PutValue(u"Variables", Variant(MakeStringArray({&item, 1}))));
  out.arguments = values.Query<IUnknown>();
  out.properties = MakePropertySet();
  return out.properties->SetProperty(c_name_DataType, Variant(c_value_Scientific));
}

HRESULT BuildChain(const String& file, const String& item, StoredChain& out) {
  const auto builder = Create<IProductBuilder>(CLSID_ProductBuilder);
  const auto arguments = Create<IProductArguments>(CLSID_ProductArguments);
  if (!builder || !arguments) return E_OUTOFMEMORY;
  arguments->put_Source(file.c_str());
  arguments->put_Item(item.c_str());
  ComPtr<IFunctionRasterDataset> built;
  RETURN_IF_FAILED(builder->Build(arguments, &built));
  if (!built) return E_POINTER;
  built->get_Function(&out.function);
  built->get_Arguments(&out.arguments);
  return built->get_Properties(&out.properties);
}

class ItemEnumerator final : public Object<IEnumDataset> {
 public:
  explicit ItemEnumerator(IRasterDatasetContainer* container) : m_container(container) {}

  HRESULT Next(IDataset** out) override {
    RETURN_IF_FAILED(SetOut(nullptr, out));
    std::int32_t count = 0;
    RETURN_IF_FAILED(m_container->get_ItemCount(&count));
    if (m_next >= count) return S_FALSE;
    ComPtr<IRasterDataset> item;
    RETURN_IF_FAILED(m_container->OpenItem(m_next++, &item));
    return CopyToOut(item.Query<IDataset>(), out);
  }
  HRESULT Reset() override { return SetMember(m_next, 0); }

 private:
  ComPtr<IRasterDatasetContainer> m_container;
  std::int32_t m_next = 0;
};

}  // namespace

String ProductItem::Path() const { return ItemPath(source, isWholeProduct ? String(wholeItem) : item); }

// Items may have separators, for groups inside the file or in the name of a template.
String ProductItem::ShownName() const {
  String prefix = item.empty() ? String() : item + u"_";
  std::ranges::replace_if(
      prefix, [](char16_t c) { return c == u'/' || c == u'\\'; }, u'_');
  return prefix + String(BaseNameOf(source));
}

String ProductItem::SideFile() const {
  const String extension = sideFileKeepsExtension ? u"." + String(ExtensionOf(source)) : String();
  return JoinPath(FolderOf(source), ShownName() + extension + u".zfrx");
}

// False while the dataset is closed.
bool DatasetProduct::IsContainer() const { return Item().isWholeProduct && m_dataset.Chain().function; }

HRESULT DatasetProduct::Open(TextView signedPath) {
  const String path = StripAndStoreSignature(signedPath);  // a signature gives access to a file in cloud storage
  const std::size_t last = path.rfind(u'\\');
  if (last == String::npos || last + 1 == path.size()) return E_INVALIDARG;
  const String file = path.substr(0, last);
  ProductItem product{IsStacItem(file) || IsCloudStorage(file) ? file : FullPath(file), path.substr(last + 1)};
  product.isWholeProduct = EqualNoCase(product.item, wholeItem);
  if (product.isWholeProduct) product.item.clear();
  // The first call only tests the extension; the second one opens the file.
  product.isHypercube = IsCommonNDPath(product.source) && IsNDPath(product.source);

  if (!OpenSideFile(product)) RETURN_IF_FAILED(Bind(product));
  // A template has the name that its builder gives it.
  if (Variant name; m_dataset.Chain().function.Query<IRasterFunctionTemplate>() &&
                    m_dataset.GetProperty(c_name_ParentTemplate, &name) == S_OK && !To<String>(name).empty())
    product.item = To<String>(name);
  m_item = product;
  m_dataset.put_BrowseName(product.ShownName().c_str());
  RETURN_IF_FAILED(m_dataset.SetProperty(itemPathProperty, Variant(ItemPath(product.source, product.item))));
  m_dataset.NameAndWorkspace().UpdateNameObject();
  return S_OK;
}

// "scene.nc" and "scene.hdf" would have the same sidecar file. So a sidecar file must state which product it describes,
// and the second product keeps its extension in the file name.
bool DatasetProduct::OpenSideFile(ProductItem& product) {
  if (IsStacItem(product.source)) return false;
  ProductItem second = product;
  second.sideFileKeepsExtension = true;
  product.sideFileKeepsExtension = FileExists(second.SideFile());
  if (!FileExists(product.SideFile())) return false;
  const HRESULT opened = m_dataset.File().Open(product.SideFile());
  const String describedItem = To<String>(PropertyOf(m_dataset.Chain().properties, itemPathProperty));
  if (Succeeded(opened) &&
      (describedItem.empty() || describedItem.ends_with(ItemPath(String(FileOf(product.source)), product.item))))
    return true;
  // So the existing file is never replaced, not even if it does not open now.
  product.sideFileKeepsExtension = true;
  return false;
}

HRESULT DatasetProduct::Bind(const ProductItem& product) {
  const String file = IsFolder(product.source) ? FindProductFile(product.source) : product.source;
  if (!IsCloudStorage(file) && !IsStacItem(file) && !FileExists(file))
    return ChainError(E_INVALIDARG, product.source, {}, u"There is no such product.");
  StoredChain built;
  const auto bind = [&] {
    m_dataset.PutChain(built);
    m_dataset.File().SetTemporaryPath({});  // so that the dataset has no file
    return m_dataset.Init(built.function, built.arguments);
  };
  if (product.isHypercube) {
    RETURN_IF_FAILED(BuildHypercube(file, product.item, built));
    if (Succeeded(bind())) return S_OK;
    ClearErrors();  // the file has a swath, or the item is a template and not a variable
    built = {};
  }
  RETURN_IF_FAILED(BuildChain(file, product.item, built));
  return bind();
}

HRESULT DatasetProduct::SaveSideFile() { return m_dataset.File().SaveAsSideFile(Item().SideFile()); }

// ---- the file as a container

HRESULT DatasetProduct::Subsets(IEnumDataset** out) {
  return Guard([&] { return CopyToOut(Make<ItemEnumerator>(this), out); });
}

std::vector<String> DatasetProduct::ItemNames() const {
  const String path = Item().source, file = IsFolder(path) ? FindProductFile(path) : path;
  const std::vector<String> names = ListOf(QuerySubdatasets(file), &Subdataset::item);
  // GDAL lists no subdatasets of a file with a single variable.
  const ReadLock hold;
  const ComPtr<MultidimensionalInfo>& slices = m_dataset.About().slices;
  return names.empty() && slices ? ListOf(slices->cube.variables, &CubeVariable::name) : names;
}

HRESULT DatasetProduct::get_ItemCount(std::int32_t* out) {
  if (!out) return E_POINTER;
  return Guard([&] { return SetOut(static_cast<std::int32_t>(ItemNames().size()), out); });
}

HRESULT DatasetProduct::get_ItemName(std::int32_t index, BSTR* out) {
  return GuardOut(out, [&] {
    const std::vector<String> names = ItemNames();
    const auto at = static_cast<std::size_t>(index);
    return index < 0 || at >= names.size() ? E_FAIL : CopyToOut(names[at], out);
  });
}

HRESULT DatasetProduct::get_ItemPath(std::int32_t index, BSTR* out) {
  if (!out) return E_POINTER;
  BString name;
  RETURN_IF_FAILED(get_ItemName(index, &name));
  return Guard([&] { return CopyToOut(ItemPath(Item().source, String(name.Text())), out); });
}

HRESULT DatasetProduct::get_ItemDatasetName(std::int32_t index, IName** out) {
  RETURN_IF_FAILED(SetOut(nullptr, out));
  BString path;
  RETURN_IF_FAILED(get_ItemPath(index, &path));
  return Guard([&] { return CopyToOut(MakeRasterDatasetName(path.Text()), out); });
}

HRESULT DatasetProduct::OpenItem(std::int32_t index, IRasterDataset** out) {
  return GuardOut(out, [&]() -> HRESULT {
    BString path;
    RETURN_IF_FAILED(get_ItemPath(index, &path));
    const auto item = Make<FunctionRasterDataset>();
    RETURN_IF_FAILED(item->OpenFromPath(path.Get()));
    return CopyToOut<IRasterDataset>(item.Get(), out);
  });
}

HRESULT DatasetProduct::OpenItemByName(const char16_t* name, IRasterDataset** out) {
  return GuardOut(out, [&]() -> HRESULT {
    const std::vector<String> names = ItemNames();
    for (std::size_t i = 0; i < names.size(); ++i)
      if (EqualNoCase(names[i], View(name))) return OpenItem(static_cast<std::int32_t>(i), out);
    return E_INVALIDARG;
  });
}

}  // namespace tovi
