// Datasets that can save themselves elsewhere, in a format of the caller's choice.
#pragma once

#include "platform/host/datasets/Dataset.h"
#include "platform/host/datasets/StorageDef.h"

namespace tovi {

struct ISaveAs : Interface<> {
  static constexpr GUID iid = "C7A92E97-597E-4A69-A872-29CB60B5E0DB"_guid;
  // Returns the saved dataset, reopened. An empty `format` saves a function dataset as its functions, and any other
  // dataset in the format of the name's extension.
  virtual HRESULT SaveAs(const char16_t* name, IWorkspace* workspace, const char16_t* format, IDataset** out) = 0;
  virtual HRESULT CanSaveAs(const char16_t* format, VARIANT_BOOL* out) = 0;
};

struct ISaveAs2 : Interface<ISaveAs> {
  static constexpr GUID iid = "BA3968E7-A18B-416D-8140-E4A06068CF1B"_guid;
  // `storage` determines how the pixels are stored; it may be null.
  virtual HRESULT SaveAsRasterDataset(const char16_t* name, IWorkspace* workspace, const char16_t* format,
                                      IRasterStorageDef* storage, IRasterDataset** out) = 0;
};

struct ISaveAsImpl : Interface<> {
  static constexpr GUID iid = "21812BBA-BABF-4372-B38A-C37E1A28E66C"_guid;
  // `properties` are written to the metadata of the raster file as texts; may be null.
  virtual HRESULT SaveAsRasterDatasetEx(const char16_t* name, IWorkspace* workspace, const char16_t* format,
                                        IRasterStorageDef* storage, IPropertySet* properties, IRasterDataset** out) = 0;
};

}  // namespace tovi
