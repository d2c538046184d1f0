// The name of a function dataset.
#pragma once

#include "dataset/StoredChain.h"
#include "platform/runtime/ObjectStreams.h"
#include "platform/toolkit/chains/FunctionDatasetFiles.h"

namespace tovi {

class FunctionRasterDatasetName final
    : public Extended<BasicDatasetName, IFunctionRasterDatasetName, IRasterDatasetNameEx,
                      IFunctionRasterDatasetNameImpl, IMetadata, IMetadataEdit, INativeTypeInfo,
                      IDocumentVersionSupport, IXMLSerialize, IXMLVersionSupport, IJSONRasterSerialize,
                      IWrittenOncePerDocument>,
      public PersistedFields {
 public:
  static constexpr GUID iid = "EE12E323-FBAB-45F7-914C-07B9EFB6A48A"_guid;

  // Thread-safe, because Open takes the chain from the file while other threads may read it.
  StoredChain Chain() const {
    const std::lock_guard lock(m_mutex);
    return m_chain;
  }
  // Sets the chain of the dataset. If the dataset has a file, Open still uses the chain in it.
  void SetChain(const StoredChain& chain) {
    Exchange(m_chain, chain);
    m_isFunctionSetByHost = m_areArgumentsSetByHost = false;
  }

  HRESULT Open(IUnknown** out) override;

  // Path, FullPath and ResolvedPath are the same path. put_Path makes it absolute and adds the extension "zfr";
  // get_Path generates a path in the temporary folder if there is none.
  HRESULT put_Path(const char16_t* path) override;
  HRESULT get_Path(BSTR* out) override;
  HRESULT get_Function(IRasterFunction** out) override { return CopyToOut(Chain().function, out); }
  // Open uses a function or arguments that were set here instead of those in the dataset's file, which does not change.
  HRESULT putref_Function(IRasterFunction* function) override {
    m_isFunctionSetByHost = true;
    return Exchange(m_chain.function, function);
  }
  HRESULT get_Arguments(IUnknown** out) override { return CopyToOut(Chain().arguments, out); }
  HRESULT putref_Arguments(IUnknown* arguments) override {
    m_areArgumentsSetByHost = true;
    return Exchange(m_chain.arguments, arguments);
  }
  HRESULT putref_Properties(IPropertySet* properties) override { return Exchange(m_chain.properties, properties); }
  HRESULT get_Properties(IPropertySet** out) override { return CopyToOut(Chain().properties, out); }
  // The name that users see.
  HRESULT put_BrowseName(const char16_t* text) override { return SetMember(m_browseName, View(text)); }
  HRESULT get_BrowseName(BSTR* out) override { return CopyToOut(m_browseName, out); }

  // Only used by a host's own type of names.
  HRESULT FirstHostOperation() override { return S_OK; }
  HRESULT SecondHostOperation() override { return S_OK; }
  HRESULT ThirdHostOperation() override { return S_OK; }
  // If the dataset is an item of a table: TagText is the field with the raster, and TagInteger the identifier of the
  // row.
  HRESULT put_TagText(const char16_t* text) override { return SetMember(m_rasterField, View(text)); }
  HRESULT get_TagText(BSTR* out) override { return CopyToOut(m_rasterField, out); }
  HRESULT put_FullPath(const char16_t* path) override;
  HRESULT get_FullPath(BSTR* out) override { return CopyToOut(CompleteName(), out); }
  HRESULT get_ResolvedPath(BSTR* out) override { return get_Path(out); }
  HRESULT put_TagInteger(std::int32_t value) override { return SetMember(m_row, value); }
  HRESULT get_TagInteger(std::int32_t* out) override { return SetOut(m_row, out); }
  HRESULT get_TagIntegerAgain(std::int32_t* out) override { return get_TagInteger(out); }
  HRESULT get_Table(IClass** out) override;
  HRESULT putref_Table(IUnknown* table) override;
  // The copy, and the function datasets that it reads, get paths of new files in the temporary folder.
  HRESULT CreateCopyWithNewPaths(IName** out) override;

  HRESULT get_SpatialReference(ISpatialReference** out) override { return CopyToOut(m_reference, out); }
  HRESULT putref_SpatialReference(ISpatialReference* reference) override { return SetMember(m_reference, reference); }
  HRESULT get_Extent(IEnvelope** out) override { return CopyToOut(m_extent, out); }
  HRESULT putref_Extent(IEnvelope* extent) override { return SetMember(m_extent, extent); }

  HRESULT get_Metadata(IMetadataDocument** out) override;
  HRESULT put_Metadata(IMetadataDocument* document) override;
  HRESULT Synchronize() override;
  HRESULT get_CanEditMetadata(VARIANT_BOOL* out) override { return SetOut(VARIANT_TRUE, out); }
  // The type of the dataset in a database. Function datasets have none.
  HRESULT get_NativeType(IUnknown** out) override { return SetOut(nullptr, out, S_FALSE); }

  HRESULT GetClassID(GUID* out) override { return SetOut(CLSID_FunctionRasterDatasetName, out); }
  HRESULT Load(IStream* stream) override;
  HRESULT Save(IStream* stream, bool clearDirty) override;
  // XML and JSON contain the chain but no path, because they are meant for use elsewhere.
  void Persist(Archive& archive) override;
  HRESULT Serialize(IXMLSerializeData* data) override {
    return data ? WriteFields(data, u"FunctionRasterDatasetName") : E_INVALIDARG;
  }
  HRESULT Deserialize(IXMLSerializeData* data) override { return ReadFields(data); }
  HRESULT get_MinNamespaceSupported(BSTR* out) override {
    return CopyToOut(View(MapVersionToNamespace(firstDocumentVersion)), out);
  }
  HRESULT get_TypeName(BSTR* out) override { return CopyToOut(u"FunctionRasterDatasetName", out); }
  HRESULT SerializeJSONObject(IPropertySet* options, IJSONObjectEx* json) override {
    return WriteFields(options, json);
  }
  HRESULT DeserializeJSONObject(IPropertySet* options, IJSONObjectEx* json) override;
  HRESULT IsSupportedAtVersion(std::int32_t version, VARIANT_BOOL* out) override {
    return SetOut(ToVariantBool(version >= firstDocumentVersion), out);
  }
  // For documents that do not support functions: returns the first stored raster that the chain reads.
  HRESULT ConvertToSupportedObject(std::int32_t version, IUnknown** out) override;
  const char16_t* ErrorSource() const noexcept override {
    return u"\"toviDataSourcesRaster.FunctionRasterDatasetName\"";
  }
  const char16_t* ErrorHelpFile() const noexcept override { return u"\"raster.hlp\""; }

 protected:
  void* Find(const GUID& wanted) noexcept override { return wanted == iid ? this : Extended::Find(wanted); }
  String FileWithSubsets() const override;  // of the product whose items the names list; empty for a single raster

 private:
  static constexpr std::int32_t firstDocumentVersion = 4;

  // Replaces the chain or a part of it. The earlier objects are released after the lock.
  template <class Member>
  HRESULT Exchange(Member& member, std::type_identity_t<Member> value) {
    const std::lock_guard lock(m_mutex);
    std::swap(member, value);
    return S_OK;
  }
  HRESULT OpenChain(IUnknown** out);
  HRESULT OpenFile(IUnknown** out);

  mutable std::mutex m_mutex;  // protects m_chain
  StoredChain m_chain;
  String m_browseName;
  String m_metadata;         // XML that a host stores here if the dataset has no file
  ComPtr<IUnknown> m_table;  // the name of the table that has the dataset as an item, or the table itself
  String m_rasterField;
  std::int32_t m_row = -1;
  ComPtr<ISpatialReference> m_reference;
  ComPtr<IEnvelope> m_extent;
  // These then replace the function and the arguments in the file.
  std::atomic<bool> m_isFunctionSetByHost = false, m_areArgumentsSetByHost = false;
};

}  // namespace tovi
