// Datasets that write themselves elsewhere in a format of the caller's choice.
#pragma once

#include "platform/host/datasets/Dataset.h"

namespace tovi {

struct ISaveAs : Interface<> {
  static constexpr GUID iid = "C7A92E97-597E-4A69-A872-29CB60B5E0DB"_guid;
  // Answers what was written, opened anew.
  virtual HRESULT SaveAs(const char16_t* name, IWorkspace* workspace, const char16_t* format, IDataset** out) = 0;
  virtual HRESULT CanSaveAs(const char16_t* format, VARIANT_BOOL* out) = 0;
};

struct ISaveAs2 : Interface<ISaveAs> {
  static constexpr GUID iid = "BA3968E7-A18B-416D-8140-E4A06068CF1B"_guid;
  // `storage` says how pixels are stored; there are no such definitions yet, so it must be null.
  virtual HRESULT SaveAsRasterDataset(const char16_t* name, IWorkspace* workspace, const char16_t* format,
                                      IUnknown* storage, IRasterDataset** out) = 0;
};

}  // namespace tovi
