// Adds the outlines of images to a table that only lists them.
#pragma once

#include "platform/host/tables/BasicTable.h"

namespace tovi {

// Replaces a table of images without shapes by a copy with their outlines, because mosaics find their items by shape.
HRESULT AddOutlines(ComPtr<BasicTable>& table);

}  // namespace tovi
