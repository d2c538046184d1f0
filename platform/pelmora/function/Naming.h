// What documents store in place of open datasets.
#pragma once

#include "platform/host/rasters/Raster.h"

namespace tovi {

// An open raster or dataset becomes its name, also inside arrays and property sets, which are copied for it. A raster
// that shows something else than its whole dataset, and all other values, stay as they are and persist themselves. In
// XML and JSON (`inDocument`) names travel in an object holder. A table without a name goes with its rows, as a record
// set.
HRESULT ConvertFunctionArgument(const VARIANT& value, bool inDocument, Variant& out);
// In a document the path of a raster becomes a name, which finds its data after both have moved. Templates do not say
// which of their values are rasters, so the files are asked.
Variant PlaceInDocument(const String& text, bool isRaster, bool isKnown);
// An empty list of the same kind, its elements named alike. Null when the kind is not available.
ComPtr<IArray> MakeListLike(IArray* list);
// What a holder was put around; any other object as it is.
ComPtr<IUnknown> TakeOut(IUnknown* object);

}  // namespace tovi
