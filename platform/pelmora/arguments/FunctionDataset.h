// A function's result as a dataset, and the name of such a dataset. The classes belong to the class library.
#pragma once

#include "platform/host/rasters/DatasetInterfaces.h"
#include "platform/pelmora/arguments/FunctionInterfaces.h"

namespace tovi {

struct IFunctionRasterDataset : Interface<> {
  static constexpr GUID iid = "8ACCD1A4-1F81-42A8-AC88-B27564EB84DD"_guid;
  // A temporary dataset takes the name object for its own, with the place and the name to show; it is bound anew.
  virtual HRESULT putref_DatasetName(IUnknown* name) = 0;
  // Binds the function and takes over its output's description. A failure is the inner Bind's.
  virtual HRESULT Init(IRasterFunction* function, IUnknown* arguments) = 0;
  virtual HRESULT get_Function(IRasterFunction** out) = 0;
  virtual HRESULT putref_Function(IRasterFunction* function) = 0;  // without binding
  virtual HRESULT get_Arguments(IUnknown** out) = 0;
  virtual HRESULT putref_Arguments(IUnknown* arguments) = 0;
  virtual HRESULT get_Properties(IPropertySet** out) = 0;
  virtual HRESULT putref_Properties(IPropertySet* properties) = 0;
  virtual HRESULT get_RasterInfo(IRasterInfo3** out) = 0;
  virtual HRESULT Refresh() = 0;  // binds anew, and brings the dataset's file up to date
  // The stored rasters and those in memory that the chain reads, at any depth, and the names of those that have one.
  virtual HRESULT get_MemberDatasets(IArray** out) = 0;
  virtual HRESULT get_MemberDatasetNames(IArray** out) = 0;
  // Searches of the whole chain, the outermost first.
  virtual HRESULT FindMemberFunctionsByCLSID(const GUID& clsid, IArray** out) = 0;
  virtual HRESULT FindMemberFunctionsByName(const char16_t* name, IArray** out) = 0;
  virtual HRESULT FindMemberFunctionsArgumentsByCLSID(const GUID& clsid, IArray** out) = 0;
  // Takes functions out of the chain that pass on their input as it is, and joins two choices of bands that follow each
  // other. S_FALSE when there is nothing to do.
  virtual HRESULT Simplify() = 0;
  virtual HRESULT ComputeFootprint(std::int32_t pointsOfSide, IGeometry** footprint) = 0;
  // Caches of the whole chain, the innermost first.
  virtual HRESULT RefreshCache() = 0;
  virtual HRESULT ClearCache() = 0;
  virtual HRESULT get_IsCacheStale(VARIANT_BOOL* out) = 0;
  // The files that the pixels come from, with their side files. A function that knows which serve the area names those.
  virtual HRESULT GetFiles(IGeometry* area, IStringArray** out) = 0;
  // Binds the open datasets of the chain anew, the innermost first, and then refreshes this one.
  virtual HRESULT Update() = 0;
  virtual HRESULT ComputeFootprintAndCenter(std::int32_t pointsOfSide, IGeometry** footprint, IMapPoint** center) = 0;
};
// The later interface has the same operations.
struct IFunctionRasterDataset2 : Interface<IFunctionRasterDataset> {
  static constexpr GUID iid = "07C65BF7-D69A-41F6-BFB4-D3C79C4AC50D"_guid;
};

// What a function dataset tells its listeners: "CLOSE", "REOPEN", "RENAME_BEGIN" and "DELETE" with the dataset,
// "RENAME_FAILED" with its old full name, "RENAME_SUCCEEDED" with the new one.
struct IFunctionRasterDatasetEvents : Interface<> {
  static constexpr GUID iid = "5901C657-D66F-4C40-8976-05B663CB38E2"_guid;
  virtual HRESULT OnDatasetEvent(const char16_t* event, const VARIANT& value) = 0;
};

// The name holds a chain, or the place of a file that does, or both: then the file counts while it exists, but
// for a function or arguments that were put into the name.
struct IFunctionRasterDatasetName : Interface<> {
  static constexpr GUID iid = "5769D656-8973-4D0C-81CB-ACF0AC035AC2"_guid;
  // The folder must exist. Another extension than those of function datasets becomes "zfr".
  virtual HRESULT put_Path(const char16_t* path) = 0;
  virtual HRESULT get_Path(BSTR* out) = 0;  // a new one in the temporary folder when there was none
  virtual HRESULT get_Function(IRasterFunction** out) = 0;
  virtual HRESULT putref_Function(IRasterFunction* function) = 0;
  virtual HRESULT get_Arguments(IUnknown** out) = 0;
  virtual HRESULT putref_Arguments(IUnknown* arguments) = 0;
  virtual HRESULT putref_Properties(IPropertySet* properties) = 0;
  virtual HRESULT get_Properties(IPropertySet** out) = 0;
  virtual HRESULT put_BrowseName(const char16_t* text) = 0;
  virtual HRESULT get_BrowseName(BSTR* out) = 0;
};

inline constexpr GUID CLSID_FunctionRasterDatasetName = "EB07E8CC-EE78-438A-A2C1-BA80455ACB02"_guid;

// Passes on its input as it is.
inline constexpr GUID CLSID_IdentityFunction = "DC71D132-E02E-4DFF-852B-7E1F10024D9B"_guid;

// A new dataset over a function and its arguments.
HRESULT MakeFunctionDataset(IRasterFunction* function, IUnknown* arguments, ComPtr<BasicRasterDataset>& out,
                            IPropertySet* properties = nullptr);

}  // namespace tovi
