// Interfaces for the slices of rasters, datasets and bands.
#pragma once

#include "platform/host/documents/Array.h"

namespace tovi {

struct IMultidimensionalDefinition;
struct IMultidimensionalInfo;
struct IRaster;
struct IRasterHistogram;
struct IRasterStatistics;

// Selects the slices to read by a definition. Implemented by every raster, because composed rasters pass the definition
// on to their sources.
struct IMultidimensionalDefinitionAccess : Interface<> {
  static constexpr GUID iid = "C36CB5B7-ECEE-429A-9856-56513B04DC06"_guid;
  virtual HRESULT get_Definition(IMultidimensionalDefinition** out) = 0;        // S_OK and null if there is none
  virtual HRESULT put_Definition(IMultidimensionalDefinition* definition) = 0;  // S_FALSE if it is fixed
};

struct IRasterEnumeration : Interface<> {
  static constexpr GUID iid = "F0600C72-3980-4E95-9AD0-D6C02B747C37"_guid;
  virtual HRESULT Next(IRaster** out) = 0;  // S_FALSE and null at the end
  virtual HRESULT Reset() = 0;
  virtual HRESULT get_Count(std::int32_t* out) = 0;
  virtual HRESULT GetAll(IArray** out) = 0;  // regardless of the position
};

// Implemented only by rasters with slices.
struct IMultidimensionalRaster : Interface<IMultidimensionalDefinitionAccess> {
  static constexpr GUID iid = "C733AA49-C849-40FC-9054-9E6D0BB02CB0"_guid;
  virtual HRESULT get_MultidimensionalInfo(IMultidimensionalInfo** out) = 0;  // of the selected slices
  virtual HRESULT get_SliceCount(std::int32_t* out) = 0;
  virtual HRESULT get_RasterCount(std::int32_t* out) = 0;  // slices, and variables without dimensions; at least 1
  virtual HRESULT get_VariableNames(IStringArray** out) = 0;
  virtual HRESULT GetSliceEnumeration(IRasterEnumeration** out) = 0;
  virtual HRESULT GetSliceRasters(IArray** out) = 0;            // the same rasters as a list
  virtual HRESULT put_DefinitionFixed(VARIANT_BOOL value) = 0;  // whether put_Definition changes nothing
};

// Implemented by datasets, bands and rasters alike. Tells whether they have slices.
struct IMultidimensionalDataset : Interface<> {
  static constexpr GUID iid = "54CEA947-0DA1-4EFD-AE5A-119E15AF7DB4"_guid;
  virtual HRESULT putref_MultidimensionalInfo(IMultidimensionalInfo* info) = 0;  // E_PENDING if there is no raster info
  virtual HRESULT get_MultidimensionalInfo(IMultidimensionalInfo** out) = 0;     // S_FALSE and null if there is none
  virtual HRESULT get_IsMultidimensional(VARIANT_BOOL* out) = 0;
};

struct IMultidimensionalRasterDataset : Interface<> {
  static constexpr GUID iid = "3F5EBFC5-3E28-4EFC-8838-F740B6074FB2"_guid;
  virtual HRESULT CreateRasters(IArray** out) = 0;  // one for each slice
};

struct IMultidimensionalRasterBand : Interface<> {
  static constexpr GUID iid = "A7BC5D91-6767-4E04-BBC5-4AD3DAC02A59"_guid;
  // Return what the source stores for all slices of a variable. S_FALSE and null if there is nothing.
  virtual HRESULT GetStatistics(const char16_t* variable, IRasterStatistics** out) = 0;
  virtual HRESULT GetHistogram(const char16_t* variable, IRasterHistogram** out) = 0;
};

}  // namespace tovi
