// Functions through which a dataset reaches the catalog of the rasters below it.
#pragma once

#include "platform/pelmora/catalogs/ImageCatalog.h"

namespace tovi {

struct ISimpleCollectionFunction : Interface<> {
  static constexpr GUID iid = "4CEDFCFF-C264-4C18-BF62-CFDA3FCB1063"_guid;
  virtual HRESULT get_Catalog(IImageCatalog** out) = 0;     // S_FALSE, and `out` untouched, when there is none
  virtual HRESULT get_QueryFilter(IQueryFilter** out) = 0;  // what the function selects from it; null: all
};

}  // namespace tovi
