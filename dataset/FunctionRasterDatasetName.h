// The name of a function dataset.
#pragma once

#include "dataset/StoredChain.h"

namespace tovi {

class FunctionRasterDatasetName final : public Extended<BasicDatasetName, IFunctionRasterDatasetName,
                                                        IDocumentVersionSupport, IXMLSerialize, IJSONRasterSerialize>,
                                        public PersistedFields {
 public:
  static constexpr GUID iid = "EE12E323-FBAB-45F7-914C-07B9EFB6A48A"_guid;

  StoredChain chain;

  HRESULT Open(IUnknown** out) override;

  HRESULT put_Path(const char16_t* path) override;
  HRESULT get_Path(BSTR* out) override;
  HRESULT get_Function(IRasterFunction** out) override { return HandOut(chain.function, out); }
  HRESULT putref_Function(IRasterFunction* function) override {
    chain.function = function;
    return S_OK;
  }
  HRESULT get_Arguments(IUnknown** out) override { return HandOut(chain.arguments, out); }
  HRESULT putref_Arguments(IUnknown* arguments) override {
    chain.arguments = arguments;
    return S_OK;
  }
  HRESULT putref_Properties(IPropertySet* properties) override {
    chain.properties = properties;
    return S_OK;
  }
  HRESULT get_Properties(IPropertySet** out) override { return HandOut(chain.properties, out); }
  HRESULT put_BrowseName(const char16_t* text) override {
    m_browseName = View(text);
    return S_OK;
  }
  HRESULT get_BrowseName(BSTR* out) override { return HandOut(m_browseName, out); }

  HRESULT GetClassID(GUID* out) override { return Answer(CLSID_FunctionRasterDatasetName, out); }
  HRESULT Load(IStream* stream) override;
  HRESULT Save(IStream* stream, bool clearDirty) override;
  // XML and JSON hold the chain and no place: they are for carrying it elsewhere.
  void Persist(Archive& archive) override;
  HRESULT Serialize(IXMLSerializeData* data) override { return WriteFields(data, u"FunctionRasterDatasetName"); }
  HRESULT Deserialize(IXMLSerializeData* data) override { return ReadFields(data); }
  HRESULT get_TypeName(BSTR* out) override { return HandOut(u"FunctionRasterDatasetName", out); }
  HRESULT SerializeJSONObject(IPropertySet* options, IJSONObjectEx* json) override {
    return WriteFields(options, json);
  }
  HRESULT DeserializeJSONObject(IPropertySet* options, IJSONObjectEx* json) override;
  HRESULT IsSupportedAtVersion(std::int32_t version, VARIANT_BOOL* out) override {
    return Answer(ToVariantBool(version >= 4), out);
  }
  // For documents that know no functions: the first stored raster that the chain reads.
  HRESULT ConvertToSupportedObject(std::int32_t version, IUnknown** out) override;
  const char16_t* ErrorSource() const noexcept override {
    return u"\"toviDataSourcesRaster.FunctionRasterDatasetName\"";
  }
  const char16_t* ErrorHelpFile() const noexcept override { return u"\"raster.hlp\""; }

 protected:
  void* Find(const GUID& wanted) noexcept override { return wanted == iid ? this : Extended::Find(wanted); }

 private:
  HRESULT OpenChain(IUnknown** out);

  String m_browseName;
};

}  // namespace tovi
