// The output of a function as a dataset, and the name of such a dataset. The classes are in the class library.
#pragma once

#include "platform/host/rasters/DatasetInterfaces.h"
#include "platform/toolkit/arguments/FunctionInterfaces.h"

namespace tovi {

struct IFunctionRasterDataset : Interface<> {
  static constexpr GUID iid = "8ACCD1A4-1F81-42A8-AC88-B27564EB84DD"_guid;
  // A temporary dataset adopts the name object, including its path and display name, and is bound again. Others return
  // E_FAIL.
  virtual HRESULT putref_DatasetName(IUnknown* name) = 0;
  // Binds the function, and copies the description of its output. Returns the error of the function's Bind.
  virtual HRESULT Init(IRasterFunction* function, IUnknown* arguments) = 0;
  virtual HRESULT get_Function(IRasterFunction** out) = 0;
  virtual HRESULT putref_Function(IRasterFunction* function) = 0;  // does not call Bind
  virtual HRESULT get_Arguments(IUnknown** out) = 0;
  virtual HRESULT putref_Arguments(IUnknown* arguments) = 0;
  virtual HRESULT get_Properties(IPropertySet** out) = 0;
  virtual HRESULT putref_Properties(IPropertySet* properties) = 0;
  virtual HRESULT get_RasterInfo(IRasterInfo3** out) = 0;
  virtual HRESULT Refresh() = 0;  // calls Bind again, and updates the dataset's file
  // The stored and in-memory rasters that the chain reads, at any depth, and the names of those that have one.
  virtual HRESULT get_MemberDatasets(IArray** out) = 0;
  virtual HRESULT get_MemberDatasetNames(IArray** out) = 0;
  // These search the whole chain, and return the outermost result first.
  virtual HRESULT FindMemberFunctionsByCLSID(const GUID& clsid, IArray** out) = 0;
  virtual HRESULT FindMemberFunctionsByName(const char16_t* name, IArray** out) = 0;
  virtual HRESULT FindMemberFunctionsArgumentsByCLSID(const GUID& clsid, IArray** out) = 0;
  // Removes functions that change nothing, and joins successive selections of bands. S_FALSE if there is nothing to do.
  virtual HRESULT Simplify() = 0;
  // Returns the outline of the dataset, with this number of points on each side.
  virtual HRESULT ComputeFootprint(std::int32_t pointsOfSide, IGeometry** footprint) = 0;
  // These apply to the caches of the whole chain, the innermost first.
  virtual HRESULT RefreshCache() = 0;
  virtual HRESULT ClearCache() = 0;
  virtual HRESULT get_IsCacheStale(VARIANT_BOOL* out) = 0;
  // Returns the files from which the pixels come, with their sidecar files. If a function knows which ones are needed
  // for the area, returns only these.
  virtual HRESULT GetFiles(IGeometry* area, IStringArray** out) = 0;
  // Binds the open datasets of the chain again, the innermost first, and then refreshes this one.
  virtual HRESULT Update() = 0;
  virtual HRESULT ComputeFootprintAndCenter(std::int32_t pointsOfSide, IGeometry** footprint, IMapPoint** center) = 0;
};
// A later interface with the same methods.
struct IFunctionRasterDataset2 : Interface<IFunctionRasterDataset> {
  static constexpr GUID iid = "07C65BF7-D69A-41F6-BFB4-D3C79C4AC50D"_guid;
};

// Events of a function dataset: "CLOSE", "REOPEN", "RENAME_BEGIN" and "DELETE" with the dataset, "RENAME_FAILED" with
// its old full name, and "RENAME_SUCCEEDED" with the new one.
struct IFunctionRasterDatasetEvents : Interface<> {
  static constexpr GUID iid = "5901C657-D66F-4C40-8976-05B663CB38E2"_guid;
  virtual HRESULT OnDatasetEvent(const char16_t* event, const VARIANT& value) = 0;
};

// The name contains a chain, or the path of a file with one, or both. In the last case the file is used if it exists,
// except for a function or arguments that were assigned to the name.
struct IFunctionRasterDatasetName : Interface<> {
  static constexpr GUID iid = "5769D656-8973-4D0C-81CB-ACF0AC035AC2"_guid;
  // The folder must exist. The extension is replaced by "zfr", unless it is one of function datasets.
  virtual HRESULT put_Path(const char16_t* path) = 0;
  virtual HRESULT get_Path(BSTR* out) = 0;  // a new path in the temporary folder if there was none
  virtual HRESULT get_Function(IRasterFunction** out) = 0;
  virtual HRESULT putref_Function(IRasterFunction* function) = 0;
  virtual HRESULT get_Arguments(IUnknown** out) = 0;
  virtual HRESULT putref_Arguments(IUnknown* arguments) = 0;
  virtual HRESULT putref_Properties(IPropertySet* properties) = 0;
  virtual HRESULT get_Properties(IPropertySet** out) = 0;
  virtual HRESULT put_BrowseName(const char16_t* text) = 0;  // the name that hosts show to users
  virtual HRESULT get_BrowseName(BSTR* out) = 0;
};

inline constexpr GUID CLSID_FunctionRasterDatasetName = "EB07E8CC-EE78-438A-A2C1-BA80455ACB02"_guid;

inline constexpr GUID CLSID_IdentityFunction = "DC71D132-E02E-4DFF-852B-7E1F10024D9B"_guid;  // passes on its input

// Creates a dataset from a function and its arguments.
HRESULT MakeFunctionDataset(IRasterFunction* function, IUnknown* arguments, ComPtr<BasicRasterDataset>& out,
                            IPropertySet* properties = nullptr);

}  // namespace tovi
