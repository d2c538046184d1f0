// What hosts that keep function datasets, in folders or tables of their own, ask of them and of their names.
#pragma once

#include "platform/pelmora/arguments/FunctionDataset.h"

namespace tovi {

struct IFunctionRasterDatasetImpl : Interface<> {
  static constexpr GUID iid = "325DEBE2-2C1C-4E1C-A54E-F7DE34EA77E7"_guid;
  // `name`, or null, says where the stream's file lies: data that moved along with it are found.
  virtual HRESULT LoadFromStream(IStream* stream, IUnknown* name, VARIANT_BOOL isPermanent) = 0;
  virtual HRESULT get_DefaultFormat(BSTR* out) = 0;
  // Writes the file when the workspace is a folder; any other one keeps the dataset's stream itself.
  virtual HRESULT SaveToWorkspace(const char16_t* name, IWorkspace* workspace) = 0;
  // Tells of arguments that were loaded. Function datasets have nothing to prepare: S_OK.
  virtual HRESULT PrepareLoadedArguments(IUnknown* name, IUnknown* arguments) = 0;
  virtual HRESULT SaveAsWithMetadata(const char16_t* name, IWorkspace* workspace, IDataset** out) = 0;
  virtual HRESULT get_MemberDatasets(IArray** out) = 0;
  // Datasets of a host's own kind give these two their meaning: S_FALSE.
  virtual HRESULT FirstHostOperation() = 0;
  virtual HRESULT SecondHostOperation() = 0;
  virtual HRESULT UpdateFunctionChain() = 0;           // as Update, but the file stays as it is
  virtual HRESULT put_LODInfoValue(double value) = 0;  // for the levels of detail of the input; not below 0
};

// Where a name's dataset lies on the map, for those who want to know without opening it. Both may be null.
struct IFunctionRasterDatasetNameImpl : Interface<> {
  static constexpr GUID iid = "8EFB5986-744F-4AAA-AAF8-F1D5BB27F1D8"_guid;
  virtual HRESULT get_SpatialReference(ISpatialReference** out) = 0;
  virtual HRESULT putref_SpatialReference(ISpatialReference* reference) = 0;
  virtual HRESULT get_Extent(IEnvelope** out) = 0;
  virtual HRESULT putref_Extent(IEnvelope* extent) = 0;
};

struct IClass;

// A name that stands for an item of a table: which table, the row's identifier, and the field that holds the raster.
struct IRasterDatasetNameEx : Interface<> {
  static constexpr GUID iid = "5F9195B9-D40D-4015-B0BE-153D0D8E2C75"_guid;
  virtual HRESULT FirstHostOperation() = 0;  // a host's own kind of name gives these their meaning: S_OK
  virtual HRESULT get_TagIntegerAgain(std::int32_t* out) = 0;
  virtual HRESULT SecondHostOperation() = 0;
  virtual HRESULT ThirdHostOperation() = 0;
  virtual HRESULT put_TagText(const char16_t* text) = 0;  // the field
  virtual HRESULT get_TagText(BSTR* out) = 0;
  virtual HRESULT put_FullPath(const char16_t* path) = 0;
  virtual HRESULT get_FullPath(BSTR* out) = 0;
  virtual HRESULT get_ResolvedPath(BSTR* out) = 0;
  virtual HRESULT put_TagInteger(std::int32_t value) = 0;  // the row; -1: none
  virtual HRESULT get_TagInteger(std::int32_t* out) = 0;
  virtual HRESULT get_Table(IClass** out) = 0;  // null without one, and when it cannot be opened
  virtual HRESULT putref_Table(IUnknown* table) = 0;
  // A copy that shares no file with this one, and neither do the function datasets that it reads.
  virtual HRESULT CreateCopyWithNewPaths(IName** out) = 0;
};

}  // namespace tovi
