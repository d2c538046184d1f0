// Data elements: plain records, with which tools list a dataset and its bands without keeping it open.
#pragma once

#include "platform/host/rasters/RasterDataset.h"

namespace tovi {

struct IRasterElement : Interface<> {
  static constexpr GUID iid = "E2C87DF0-33D9-4A47-9B67-FA54B2FD7966"_guid;
  virtual HRESULT get_Name(BSTR* out) = 0;
  virtual HRESULT get_CatalogPath(BSTR* out) = 0;
  virtual HRESULT get_Children(IArray** out) = 0;  // the bands of a dataset; a band has none
  // Whether the children and the other values are filled in, or only the names.
  virtual HRESULT get_HasAllChildren(VARIANT_BOOL* out) = 0;
  virtual HRESULT get_HasAllValues(VARIANT_BOOL* out) = 0;
};

struct IElementGeography : Interface<> {
  static constexpr GUID iid = "5ED64E50-A2F2-11D5-931B-0080C71A3226"_guid;
  virtual HRESULT get_Extent(IEnvelope** out) = 0;
  virtual HRESULT get_SpatialReference(ISpatialReference** out) = 0;
};

struct IElementRaster : Interface<> {
  static constexpr GUID iid = "533C75E5-7CA0-40B5-9B20-5F6C1D4B4019"_guid;
  virtual HRESULT get_Format(BSTR* out) = 0;
  virtual HRESULT get_BandCount(std::int32_t* out) = 0;
};

struct IBandElement : Interface<> {
  static constexpr GUID iid = "6CB0DAF7-1E85-4822-850A-297F0FB76B1F"_guid;
  virtual HRESULT get_Width(std::int32_t* out) = 0;
  virtual HRESULT get_Height(std::int32_t* out) = 0;
  virtual HRESULT get_PixelType(rstPixelType* out) = 0;
  virtual HRESULT get_NoDataValue(VARIANT* out) = 0;
};

// Marks an element that a dataset has returned.
struct IElementResult : Interface<> {
  static constexpr GUID iid = "29FBED10-A332-11D5-931B-0080C71A3226"_guid;
};

struct IDatasetComponent : Interface<> {
  static constexpr GUID iid = "5F636F00-4B3C-46EB-A684-C2D746357061"_guid;
  virtual HRESULT get_DataElement(IElementResult** out) = 0;
  virtual HRESULT get_WorkspaceDataset(IDataset** out) = 0;  // the folder that contains it; may be null
};

// Creates an element for the dataset in its current state, with this name and path.
ComPtr<IElementResult> MakeRasterElement(const BasicRasterDataset& dataset, TextView name, TextView catalogPath);

}  // namespace tovi
