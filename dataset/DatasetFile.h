// The file of a function dataset, which contains only its chain. Many datasets are temporary, and have no file.
#pragma once

#include "dataset/DatasetPart.h"
#include "dataset/StoredChain.h"
#include "platform/toolkit/chains/FunctionDatasetFiles.h"

namespace tovi {

struct SaveOptions;

class DatasetFile final
    : public DatasetPart<ITemporaryDataset, IFunctionRasterDatasetImpl, IRasterDatasetPrivate, IRasterDatasetInfo,
                         IPersistStream, IDocumentVersionSupport, IXMLSerialize, IXMLVersionSupport>,
      public PersistedFields {
 public:
  using DatasetPart::DatasetPart;

  HRESULT Open(const String& path);
  HRESULT Write(const String& path);
  // Writes the chain to the sidecar file of a product. The dataset stays temporary.
  HRESULT SaveAsSideFile(const String& sideFile);
  // Updates the file, if there is one, or the row of the table in which the dataset is an item.
  HRESULT Commit();
  HRESULT Rename(const char16_t* name);
  HRESULT Delete();
  HRESULT CheckIsNoInput(const String& path) const;  // fails if the chain reads the file
  // Gets the path for saving a chain under that name, with the extension of its format.
  static HRESULT PathForSaving(const char16_t* name, IWorkspace* workspace, const char16_t* format, String& out);
  HRESULT SavePixels(const char16_t* name, IWorkspace* workspace, const SaveOptions& options, IDataset** out);

  bool IsTemporary() const { return m_isTemporary; }
  void SetTemporaryPath(const String& path);  // makes the dataset temporary; an empty path means no file
  void DeleteFileIfRequested();  // called when the dataset is released; put_IsPermanent(VARIANT_FALSE) requests it
  void CancelDeletion();         // called before the dataset gets a new path, whose file must not be deleted

  HRESULT get_IsTemporary(VARIANT_BOOL* out) override { return SetOut(ToVariantBool(m_isTemporary), out); }
  HRESULT MakePermanent() override;
  HRESULT MakePermanentAs(const char16_t* name, IWorkspace* workspace, const char16_t* format, IDataset** out) override;

  HRESULT LoadFromStream(IStream* stream, IUnknown* name, VARIANT_BOOL isPermanent) override;
  HRESULT get_DefaultFormat(BSTR* out) override { return CopyToOut(u"ZFR", out); }
  HRESULT SaveToWorkspace(const char16_t* name, IWorkspace* workspace) override;
  HRESULT PrepareLoadedArguments(IUnknown*, IUnknown*) override { return S_OK; }
  HRESULT SaveAsWithMetadata(const char16_t* name, IWorkspace* workspace, IDataset** out) override;
  HRESULT get_MemberDatasets(IArray** out) override;
  // Only used by a host's own type of datasets.
  HRESULT FirstHostOperation() override { return S_FALSE; }
  HRESULT SecondHostOperation() override { return S_FALSE; }
  HRESULT UpdateFunctionChain() override;
  HRESULT put_LODInfoValue(double value) override;

  HRESULT get_IsPermanent(VARIANT_BOOL* out) override { return SetOut(ToVariantBool(!m_isTemporary), out); }
  HRESULT put_IsPermanent(VARIANT_BOOL value) override;
  HRESULT InnerItem(std::int32_t index, IRasterBand** out) override;
  HRESULT put_Shared(VARIANT_BOOL value) override;
  HRESULT Init() override;
  HRESULT Inner(IUnknown** out) override;
  HRESULT put_Workspace(IWorkspace* workspace) override;
  HRESULT get_Changed(VARIANT_BOOL* out) override;
  HRESULT UpdateTableItem(VARIANT_BOOL value) override;

  HRESULT get_StorageDef(IRasterStorageDef** out) override;
  HRESULT get_FileList(IStringArray** out) override;

  HRESULT GetClassID(GUID* out) override { return SetOut(CLSID_FunctionRasterDataset, out); }
  HRESULT Load(IStream* stream) override {
    return LoadFromStream(stream, /*name=*/nullptr, /*isPermanent=*/VARIANT_FALSE);
  }
  HRESULT Save(IStream* stream, bool clearDirty) override;
  HRESULT GetSizeMax(std::uint64_t*) override { return S_OK; }
  void Persist(Archive& archive) override;
  HRESULT Serialize(IXMLSerializeData* data) override { return WriteFields(data, u"FunctionRasterDataset"); }
  HRESULT Deserialize(IXMLSerializeData* data) override;
  HRESULT IsSupportedAtVersion(std::int32_t version, VARIANT_BOOL* out) override {
    return SetOut(ToVariantBool(version >= firstDocumentVersion), out);
  }
  HRESULT ConvertToSupportedObject(std::int32_t, IUnknown** out) override { return SetOut(nullptr, out); }
  HRESULT get_MinNamespaceSupported(BSTR* out) override {
    return CopyToOut(View(MapVersionToNamespace(firstDocumentVersion)), out);
  }

 private:
  static constexpr std::int32_t firstDocumentVersion = 4;

  HRESULT LoadBandStatistics(IStream* stream);
  HRESULT WriteTableItem();

  bool m_isTemporary = true;  // not saved as a file of its own
  bool m_deleteOnRelease = false;
  String m_ownFile;  // the file that was read or written; the dataset's path may be that of another file
};

}  // namespace tovi
