// Interfaces of function datasets and their names, for hosts that store them in folders or tables of their own.
#pragma once

#include "platform/toolkit/arguments/FunctionDataset.h"

namespace tovi {

struct IFunctionRasterDatasetImpl : Interface<> {
  static constexpr GUID iid = "325DEBE2-2C1C-4E1C-A54E-F7DE34EA77E7"_guid;
  // `name`, which may be null, is the location of the stream's file. It is used to find data that were moved with the
  // file.
  virtual HRESULT LoadFromStream(IStream* stream, IUnknown* name, VARIANT_BOOL isPermanent) = 0;
  virtual HRESULT get_DefaultFormat(BSTR* out) = 0;
  // Writes a file if the workspace is a folder. All other workspaces store the dataset's stream themselves.
  virtual HRESULT SaveToWorkspace(const char16_t* name, IWorkspace* workspace) = 0;
  // Called after arguments were loaded. Function datasets have nothing to prepare, and return S_OK.
  virtual HRESULT PrepareLoadedArguments(IUnknown* name, IUnknown* arguments) = 0;
  virtual HRESULT SaveAsWithMetadata(const char16_t* name, IWorkspace* workspace, IDataset** out) = 0;
  virtual HRESULT get_MemberDatasets(IArray** out) = 0;  // the same as that of IFunctionRasterDataset
  // Only used by datasets of a host's own type. Returns S_FALSE.
  virtual HRESULT FirstHostOperation() = 0;
  virtual HRESULT SecondHostOperation() = 0;
  virtual HRESULT UpdateFunctionChain() = 0;  // like Update, but does not change the file
  // Passes a host's value on to the levels of detail (LOD) of the input. It must not be negative.
  virtual HRESULT put_LODInfoValue(double value) = 0;
};

// The location of a name's dataset on the map, which is available without opening it. Both may be null.
struct IFunctionRasterDatasetNameImpl : Interface<> {
  static constexpr GUID iid = "8EFB5986-744F-4AAA-AAF8-F1D5BB27F1D8"_guid;
  virtual HRESULT get_SpatialReference(ISpatialReference** out) = 0;
  virtual HRESULT putref_SpatialReference(ISpatialReference* reference) = 0;
  virtual HRESULT get_Extent(IEnvelope** out) = 0;
  virtual HRESULT putref_Extent(IEnvelope* extent) = 0;
};

struct IClass;

// A name that refers to an item of a table: the table, the row's identifier, and the field with the raster.
struct IRasterDatasetNameEx : Interface<> {
  static constexpr GUID iid = "5F9195B9-D40D-4015-B0BE-153D0D8E2C75"_guid;
  virtual HRESULT FirstHostOperation() = 0;                    // only used by a host's own type of name; returns S_OK
  virtual HRESULT get_TagIntegerAgain(std::int32_t* out) = 0;  // the same as get_TagInteger
  virtual HRESULT SecondHostOperation() = 0;
  virtual HRESULT ThirdHostOperation() = 0;
  virtual HRESULT put_TagText(const char16_t* text) = 0;  // the field
  virtual HRESULT get_TagText(BSTR* out) = 0;
  // The path of the dataset, which ResolvedPath returns, too.
  virtual HRESULT put_FullPath(const char16_t* path) = 0;
  virtual HRESULT get_FullPath(BSTR* out) = 0;
  virtual HRESULT get_ResolvedPath(BSTR* out) = 0;
  virtual HRESULT put_TagInteger(std::int32_t value) = 0;  // the row; -1 for none
  virtual HRESULT get_TagInteger(std::int32_t* out) = 0;
  virtual HRESULT get_Table(IClass** out) = 0;  // null if there is none, or if it cannot be opened
  virtual HRESULT putref_Table(IUnknown* table) = 0;
  // Creates a copy that shares no files with this one. The same applies to the function datasets that it reads.
  virtual HRESULT CreateCopyWithNewPaths(IName** out) = 0;
};

}  // namespace tovi
