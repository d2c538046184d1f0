// Where the images lie that a table only lists.
#pragma once

#include "platform/host/tables/BasicTable.h"

namespace tovi {

// Mosaics find their items by shapes: a table of images without any is replaced by a copy that has their outlines.
HRESULT AddOutlines(ComPtr<BasicTable>& table);

}  // namespace tovi
