// Functions through which a dataset reaches the catalog of the rasters below it.
#pragma once

#include "platform/runtime/Unknown.h"

namespace tovi {

// Answered by datasets that are made of a table of rasters. Functions only hand it on.
struct IImageCatalog;
inline constexpr GUID IID_IImageCatalog = "8606C338-6DB1-416F-A561-C4727177D4B3"_guid;

struct ISimpleCollectionFunction : Interface<> {
  static constexpr GUID iid = "4CEDFCFF-C264-4C18-BF62-CFDA3FCB1063"_guid;
  virtual HRESULT get_Catalog(IImageCatalog** out) = 0;        // S_FALSE, and `out` untouched, when there is none
  virtual HRESULT putref_Catalog(IImageCatalog* catalog) = 0;  // S_FALSE from a function that keeps its input's
};

}  // namespace tovi
