// Names: small objects that can be persisted, and reopen a dataset. Arguments, catalogs and documents contain them in
// place of open datasets.
#pragma once

#include "platform/host/documents/Persist.h"

namespace tovi {

class Archive;
struct IPropertySet;

enum toviDatasetType : std::int32_t { toviFeatureClass = 5, toviTable = 10, toviRasterDataset = 12 };

struct IName : Interface<> {
  static constexpr GUID iid = "4BA33331-D55F-11D1-8882-0000F877762D"_guid;
  virtual HRESULT put_NameString(const char16_t* text) = 0;
  virtual HRESULT get_NameString(BSTR* out) = 0;  // the complete name, unless another text was put
  virtual HRESULT Open(IUnknown** out) = 0;       // an object, or a failure and null
};

struct IWorkspaceName : Interface<> {
  static constexpr GUID iid = "FADD975C-E36F-11D1-AA81-00C04FA33A15"_guid;
  virtual HRESULT get_PathName(BSTR* out) = 0;
  virtual HRESULT put_PathName(const char16_t* path) = 0;
  virtual HRESULT get_Type(std::int32_t* out) = 0;  // toviWorkspaceType
  // For hosts with other kinds of workspaces. These properties are persisted with the name.
  virtual HRESULT get_FactoryProgID(BSTR* out) = 0;
  virtual HRESULT put_FactoryProgID(const char16_t* text) = 0;
  virtual HRESULT get_BrowseName(BSTR* out) = 0;  // the last element of the path, unless another text was put
  virtual HRESULT put_BrowseName(const char16_t* text) = 0;
  virtual HRESULT get_ConnectionProperties(IPropertySet** out) = 0;  // may be null
  virtual HRESULT put_ConnectionProperties(IPropertySet* properties) = 0;
};

struct IDatasetName;
struct IEnumDatasetName : Interface<> {
  static constexpr GUID iid = "8C1F4B6E-52D7-4A39-B0E4-7F63A9D2C515"_guid;
  virtual HRESULT Next(IDatasetName** out) = 0;  // null and S_FALSE after the last
  virtual HRESULT Reset() = 0;
};

struct IDatasetName : Interface<> {
  static constexpr GUID iid = "89E75917-C287-11D1-AA77-00C04FA33A15"_guid;
  virtual HRESULT get_Name(BSTR* out) = 0;
  virtual HRESULT put_Name(const char16_t* text) = 0;
  virtual HRESULT get_Type(std::int32_t* out) = 0;  // toviDatasetType
  virtual HRESULT get_Category(BSTR* out) = 0;      // the type for users, like "Raster Dataset"
  virtual HRESULT put_Category(const char16_t* text) = 0;
  virtual HRESULT get_WorkspaceName(IWorkspaceName** out) = 0;  // the same object, so a new path takes effect at once
  virtual HRESULT putref_WorkspaceName(IWorkspaceName* workspace) = 0;
  virtual HRESULT get_SubsetNames(IEnumDatasetName** out) = 0;  // of the items of a file; null and S_FALSE if none
};

// Marks the name of a stored raster.
struct IRasterDatasetName : Interface<> {
  static constexpr GUID iid = "BC25E11E-168B-11D2-8D25-0000F8780535"_guid;
};

// Marks the name of a table.
struct ITableName : Interface<> {
  static constexpr GUID iid = "62EE07D6-09C4-11D4-A05E-00C04F6BDD84"_guid;
};

// Wraps a name in XML and JSON. A class that loads it replaces it by the name.
struct IObjectHolder : Interface<> {
  static constexpr GUID iid = "E2015546-27B9-4AC4-BB8B-64B429513D44"_guid;
  virtual HRESULT get_Object(IUnknown** out) = 0;
  virtual HRESULT put_Object(IUnknown* object) = 0;
};

// Stores the folder from which relative paths start.
struct IRelativePathSupport : Interface<> {
  static constexpr GUID iid = "20090409-297A-4AF0-8A04-8839FFC00845"_guid;
  virtual HRESULT get_BasePath(BSTR* out) = 0;
  virtual HRESULT put_BasePath(const char16_t* text) = 0;
};

// While an object of this class exists, dataset names that this thread writes also store a relative path to their data,
// and names that it reads use this path to find the data. If there are several objects, the last one applies.
class DataPlaces : NotCopied {
 public:
  DataPlaces();
  virtual ~DataPlaces();

  static DataPlaces* Current();  // null: paths are stored unchanged

  // Called when a name is written. Returns the relative path to store in addition to the full one; empty for none.
  virtual String Note(const String& path) = 0;
  virtual void NoteRemoteData(const String&) {}  // called instead for data that are not in a local file
  // Called when a name is read, with both stored paths. Returns the path of the data.
  virtual String Find(const String& path, const String& relativePath) = 0;

 private:
  DataPlaces* m_outer;
};

// For a document in `folder`, where the relative paths start, so that the data are found after they were moved together
// with the document. The relative path takes precedence, unless only the old path exists.
class DocumentFolder final : public DataPlaces {
 public:
  explicit DocumentFolder(TextView folder);
  String Note(const String& path) override;
  String Find(const String& path, const String& relativePath) override;

 private:
  String m_folder;
};

// The common implementation of dataset names: a place (workspace and name), a category, persistence and copying.
class BasicDatasetName : public Object<IName, IDatasetName, IPersistStream, IClone> {
 public:
  HRESULT put_NameString(const char16_t* text) override { return SetMember(m_nameString, View(text)); }
  HRESULT get_NameString(BSTR* out) override;
  HRESULT get_Name(BSTR* out) override { return CopyToOut(m_name, out); }
  HRESULT put_Name(const char16_t* text) override { return SetMember(m_name, View(text)); }
  HRESULT get_Type(std::int32_t* out) override { return SetOut(toviRasterDataset, out); }
  HRESULT get_Category(BSTR* out) override { return CopyToOut(m_category, out); }
  HRESULT put_Category(const char16_t* text) override { return SetMember(m_category, View(text)); }
  HRESULT get_WorkspaceName(IWorkspaceName** out) override { return CopyToOut(m_workspace, out); }
  HRESULT putref_WorkspaceName(IWorkspaceName* workspace) override { return SetMember(m_workspace, workspace); }
  HRESULT get_SubsetNames(IEnumDatasetName** out) override;

  HRESULT Load(IStream* stream) override;
  HRESULT Save(IStream* stream, bool clearDirty) override;
  // Persists the common fields in XML and JSON.
  void PersistCommonFields(Archive& archive);
  HRESULT Clone(IClone** out) override { return CloneByStream(*this, out); }
  HRESULT Assign(IClone* source) override { return AssignByStream(*this, source); }
  HRESULT IsEqual(IClone* other, VARIANT_BOOL* out) override { return IsEqualByStream(*this, other, out); }

  // Returns the path, URL or other name that opens the dataset.
  String CompleteName() const;
  // Splits a path into workspace and name. Any other text becomes the name, without a workspace.
  void PutCompleteName(TextView text);

 protected:
  virtual String FileWithSubsets() const { return CompleteName(); }  // whose rasters get_SubsetNames lists
  // These two use the current DataPlaces, if there is one. The paths of several files are separated by ";".
  String RelativePathsOfFiles() const;
  void FindFiles(const String& relativePaths);  // changes the name to the path where the data are now

  String m_name, m_category = u"Raster Dataset", m_nameString;  // the last one is empty unless a host has put a text
  ComPtr<IWorkspaceName> m_workspace;
};

// The name of a dataset in a file.
template <class Mark>
class StoredName : public Extended<BasicDatasetName, Mark, IXMLSerialize, IJSONRasterSerialize>,
                   public PersistedFields {
 public:
  explicit StoredName(const char16_t* type) : m_type(type) {}

  void Persist(Archive& archive) override { this->PersistCommonFields(archive); }
  HRESULT Serialize(IXMLSerializeData* data) override { return WriteFields(data, m_type); }
  HRESULT Deserialize(IXMLSerializeData* data) override { return ReadFields(data); }
  HRESULT get_TypeName(BSTR* out) override { return CopyToOut(View(m_type), out); }
  HRESULT SerializeJSONObject(IPropertySet* options, IJSONObjectEx* json) override {
    return WriteFields(options, json);
  }
  HRESULT DeserializeJSONObject(IPropertySet* options, IJSONObjectEx* json) override {
    return ReadFields(options, json);
  }

 private:
  const char16_t* m_type;
};

// Open a raster, table or workspace by its path.
using Opener = ProvidedFunction<HRESULT(const String& path, ComPtr<IUnknown>& out)>;
extern Opener openRasterAt, openTableAt, openWorkspaceAt;

ComPtr<IName> MakeRasterDatasetName(TextView path);
ComPtr<IName> MakeFeatureClassName(TextView path);  // a table, with or without shapes
ComPtr<IWorkspaceName> MakeWorkspaceName(TextView folder);
ComPtr<IObjectHolder> MakeObjectHolder(IUnknown* object);

}  // namespace tovi
