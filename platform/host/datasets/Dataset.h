// The interfaces of all types of datasets, and of the workspaces that contain them.
#pragma once

#include "platform/host/datasets/Names.h"
#include "platform/host/documents/PropertySet.h"
#include "platform/runtime/Path.h"

namespace tovi {

struct IRasterDataset;

enum toviWorkspaceType : std::int32_t { toviFolderWorkspace = 0, toviDatabaseWorkspace = 1 };

struct IWorkspace : Interface<> {
  static constexpr GUID iid = "D4803EE1-79F4-11D0-97FC-0080C7F79481"_guid;
  virtual HRESULT get_Type(std::int32_t* out) = 0;  // toviWorkspaceType
  virtual HRESULT get_PathName(BSTR* out) = 0;
};

// Implemented by databases with a special SQL dialect.
struct IDatabaseKind : Interface<> {
  static constexpr GUID iid = "6557F590-8A8E-4F2C-A910-4EAC2785F986"_guid;
  virtual HRESULT get_Kind(std::int32_t* out) = 0;
};
constexpr std::int32_t toviDatabaseWithShortLists = 1;  // IN takes at most 1000 values

// Implemented by folders.
struct IRasterFolder : Interface<> {
  static constexpr GUID iid = "AAE25031-35FB-11D2-B1F2-00C04F8EDEFF"_guid;
  virtual HRESULT OpenRasterDataset(const char16_t* name, IRasterDataset** out) = 0;
};

struct IDataset;
struct IEnumDataset : Interface<> {
  static constexpr GUID iid = "2D04C044-7766-11D0-B77D-00805F7CED21"_guid;
  virtual HRESULT Next(IDataset** out) = 0;  // null and S_FALSE after the last
  virtual HRESULT Reset() = 0;
};

struct IDataset : Interface<> {
  static constexpr GUID iid = "2D04C042-7766-11D0-B77D-00805F7CED21"_guid;
  virtual HRESULT get_Name(BSTR* out) = 0;
  virtual HRESULT get_FullName(IName** out) = 0;  // can reopen this dataset, also in another process
  virtual HRESULT get_BrowseName(BSTR* out) = 0;  // the name that is shown to users
  virtual HRESULT put_BrowseName(const char16_t* text) = 0;
  virtual HRESULT get_Type(std::int32_t* out) = 0;          // toviDatasetType
  virtual HRESULT get_Category(BSTR* out) = 0;              // the type for users, like "Raster Dataset"
  virtual HRESULT get_Subsets(IEnumDataset** out) = 0;      // the parts of this dataset; null if there are none
  virtual HRESULT get_Workspace(IWorkspace** out) = 0;      // may be null
  virtual HRESULT get_PropertySet(IPropertySet** out) = 0;  // like a raster's key properties; may be null
  virtual HRESULT CanCopy(VARIANT_BOOL* out) = 0;  // may return S_FALSE if false, like the next two Can methods
  virtual HRESULT Copy(const char16_t* name, IWorkspace* workspace, IDataset** out) = 0;
  virtual HRESULT CanDelete(VARIANT_BOOL* out) = 0;
  virtual HRESULT Delete() = 0;
  virtual HRESULT CanRename(VARIANT_BOOL* out) = 0;
  virtual HRESULT Rename(const char16_t* name) = 0;
};

// Implemented by datasets that were opened as a whole file with several rasters.
struct IRasterDatasetContainer : Interface<> {
  static constexpr GUID iid = "EFF39177-B690-40A3-BF51-59CEA71FD197"_guid;
  virtual HRESULT get_IsContainer(VARIANT_BOOL* out) = 0;
  virtual HRESULT get_ItemCount(std::int32_t* out) = 0;
  // These four methods return E_FAIL if the index is out of range.
  virtual HRESULT get_ItemName(std::int32_t index, BSTR* out) = 0;
  virtual HRESULT get_ItemPath(std::int32_t index, BSTR* out) = 0;
  virtual HRESULT get_ItemDatasetName(std::int32_t index, IName** out) = 0;
  virtual HRESULT OpenItem(std::int32_t index, IRasterDataset** out) = 0;
  virtual HRESULT OpenItemByName(const char16_t* name, IRasterDataset** out) = 0;
};

// Implemented by datasets that can exist without a file.
struct ITemporaryDataset : Interface<> {
  static constexpr GUID iid = "C9E5B7D0-3758-11D4-A421-0004AC1B1D86"_guid;
  virtual HRESULT get_IsTemporary(VARIANT_BOOL* out) = 0;
  virtual HRESULT MakePermanent() = 0;
  // Returns the saved dataset, reopened. If `format` is empty, the dataset keeps its format.
  virtual HRESULT MakePermanentAs(const char16_t* name, IWorkspace* workspace, const char16_t* format,
                                  IDataset** out) = 0;
};

// The paths of the data that an object refers to.
struct IItemPaths : Interface<> {
  static constexpr GUID iid = "CAFD4E87-0672-43E0-B92D-175306C1A309"_guid;
  virtual HRESULT GetPaths(IStringArray** out) = 0;
  // Replaces each old path, or the start of a path, by the new one with the same index. S_FALSE if nothing matched.
  virtual HRESULT ReplacePaths(IStringArray* old, IStringArray* replacements) = 0;
};
// Selects the paths that IItemPaths2::GetPathsEx lists. Both options are initially false.
struct IItemPathOptions : Interface<> {
  static constexpr GUID iid = "03AB09FC-CC80-4F8B-B09C-E0AC241E5912"_guid;
  virtual HRESULT get_OnlyMissing(VARIANT_BOOL* out) = 0;  // only paths that do not exist
  virtual HRESULT put_OnlyMissing(VARIANT_BOOL value) = 0;
  virtual HRESULT get_Folders(VARIANT_BOOL* out) = 0;  // the folders of files instead of the files
  virtual HRESULT put_Folders(VARIANT_BOOL value) = 0;
};
inline constexpr GUID CLSID_ItemPathOptions = "21A197DB-67E1-4F40-88C4-FB8518F9EF6F"_guid;
struct IItemPaths2 : Interface<IItemPaths> {
  static constexpr GUID iid = "9C76B127-61AC-4E66-99B0-8C14A9A386EA"_guid;
  virtual HRESULT GetPathsEx(IItemPathOptions* options, IStringArray** out) = 0;
};

// Returns the path of a folder workspace; empty for null and for databases.
String FolderOf(IWorkspace* workspace);

}  // namespace tovi
