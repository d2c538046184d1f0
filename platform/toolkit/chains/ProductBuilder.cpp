/*
 * Builds a function raster dataset from a source path and an item name, and turns products into
 * streams and back. Build takes the two strings, drops a STAC mark from the source and lets
 * BuildItem choose the function. This is the identity for a whole source or one of its rasters,
 * and otherwise the chain of a registered template. The dataset gets its input as a name, which is
 * worked out from the source's subdatasets. ReadProduct and WriteProduct don't depend on Build and
 * share no state with it.
 */
#include "platform/toolkit/chains/ProductBuilder.h"

#include "platform/host/gdal/Subdatasets.h"
#include "platform/host/stored/StoredRasterDataset.h"
#include "platform/runtime/ErrorInfo.h"
#include "platform/runtime/Files.h"
#include "platform/toolkit/arguments/Template.h"

namespace tovi {
namespace {

class ProductArguments final : public Object<IProductArguments> {
 public:
  HRESULT put_Source(const char16_t* path) override { return SetMember(m_source, View(path)); }
  HRESULT get_Source(BSTR* out) override { return CopyToOut(m_source, out); }
  HRESULT put_Item(const char16_t* name) override { return SetMember(m_item, View(name)); }
  HRESULT get_Item(BSTR* out) override { return CopyToOut(m_item, out); }
  HRESULT GetClassID(GUID* out) override { return SetOut(CLSID_ProductArguments, out); }

 private:
  String m_source, m_item;
};

String WithoutStacMark(TextView source) {
  // The case of the mark is ignored. For "StacItemHref=/a/b", the mark is at 0 and has 12
  // characters, so the rest starts at 13: "/a/b". Anything before the mark is dropped too.
  const auto mark = FindNoCase(source, String(stacItemMark) + u"=");
  return String(mark < 0 ? source : source.substr(static_cast<std::size_t>(mark) + stacItemMark.size() + 1));
}

// The name of an item in a file contains the path of the file, so that it is updated if the file is moved.
ComPtr<IName> NameOf(const String& source, const Subdataset& item) {
  return MakeRasterDatasetName(FileExists(source) ? source + u"\\" + item.item : item.path);
}

// If a source only consists of a list of rasters, returns the first one.
ComPtr<IName> NameOfWhole(const String& source) {
  const std::vector<Subdataset> all = QuerySubdatasets(source);
  ComPtr<BasicRasterDataset> whole;
  // A source that can be opened as a raster itself keeps its own name, even if it also lists
  // subdatasets.
  if (all.empty() || Succeeded(OpenStoredRasterDataset(source, whole))) return MakeRasterDatasetName(source);
  return NameOf(source, all.front());
}

HRESULT ApplyTemplate(const String& name, const String& source, IFunctionRasterDataset& dataset) {
  ComPtr<IRasterFunctionTemplate> chain;
  if (const auto mapper = Create<IRasterFunctionTemplateMapper>(CLSID_RasterJSONTypeMapper))
    mapper->CreateFunctionTemplate(name.c_str(), &chain);
  // The result of the mapper is not looked at: a missing mapper and an unknown name both show as a
  // null chain.
  if (!chain) return ChainError(E_INVALIDARG, source, name, u"The product has no such raster or template.");
  // If the template has properties, they are kept and the name of the template is added to them.
  ComPtr<IPropertySet> properties = CallGetter(chain, &IRasterFunctionTemplate::get_Properties);
  if (!properties) properties = MakePropertySet();
  properties->SetProperty(c_name_ParentTemplate, Variant(name));
  RETURN_IF_FAILED(dataset.putref_Properties(properties));
  return dataset.Init(chain.Query<IRasterFunction>(), NameOfWhole(source));
}

// A raster in the source takes precedence over a template with the same name, because templates
// are only tried if no subdataset is found.
HRESULT BuildItem(const String& source, const String& item, IFunctionRasterDataset& dataset) {
  const auto identity = Create<IRasterFunction>(CLSID_IdentityFunction);
  if (item.empty()) return dataset.Init(identity, NameOfWhole(source));
  const std::optional<Subdataset> found = FindSubdataset(source, item);
  return found ? dataset.Init(identity, NameOf(source, *found)) : ApplyTemplate(item, source, dataset);
}

class ProductBuilder final : public Object<IProductBuilder, IProductStore> {
 public:
  HRESULT Build(IProductArguments* arguments, IFunctionRasterDataset** out) override {
    return GuardOut(out, [&]() -> HRESULT {
      if (!arguments) return E_INVALIDARG;
      BString source, item;
      RETURN_IF_FAILED(arguments->get_Source(&source));
      RETURN_IF_FAILED(arguments->get_Item(&item));
      const auto dataset = Create<IFunctionRasterDataset>(CLSID_FunctionRasterDataset);
      if (!dataset) return REGDB_E_CLASSNOTREG;
      RETURN_IF_FAILED(BuildItem(WithoutStacMark(source), String(item.Text()), *dataset));
      // The dataset is handed out only after its Init has succeeded, so callers don't get one
      // without a function.
      return CopyToOut(dataset, out);
    });
  }

  HRESULT ReadProduct(IStream* stream, IUnknown** out) override {
    if (!stream) return E_INVALIDARG;
    return Guard([&]() -> HRESULT {
      ComPtr<IUnknown> product;
      RETURN_IF_FAILED(LoadObject(product, stream));
      return CopyToOut(product, out);
    });
  }
  HRESULT WriteProduct(IUnknown* product, IStream** out) override {
    return Guard([&]() -> HRESULT {
      const ComPtr<IStream> stream = CreateMemoryStream();
      RETURN_IF_FAILED(SaveObject(product, stream));
      // Saving leaves the position behind the last byte, where a reader would find nothing.
      RETURN_IF_FAILED(Rewind(stream));
      return CopyToOut(stream, out);
    });
  }

  HRESULT GetClassID(GUID* out) override { return SetOut(CLSID_ProductBuilder, out); }
};

}  // namespace

const ClassRegistration ProductArgumentsClass{CLSID_ProductArguments, u"ProductArguments",
                                              CreateObject<ProductArguments>};
const ClassRegistration ProductBuilderClass{CLSID_ProductBuilder, u"ProductBuilder", CreateObject<ProductBuilder>};

}  // namespace tovi
