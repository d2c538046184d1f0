// Values of the library as values of Python, and back. Whoever calls these holds the interpreter's lock.
#pragma once

#include "platform/host/rasters/RasterInfo.h"
#include "platform/python/bridge/Interpreter.h"

namespace tovi::python {

// Property sets are dicts, arrays are lists, dates are datetimes, an open raster is its dataset's name. What Python
// cannot hold is None.
py::object ToPython(const VARIANT& value);
py::dict ToPython(IPropertySet* set);
// The values of a function's arguments, behind their variables, without those that only the library uses.
py::dict ArgumentsToPython(IPropertySet* arguments);

// E_PYTHON, as a TypeError, for a type that the library has no form for.
Variant FromPython(py::handle value);
ComPtr<IPropertySet> SetFromPython(py::handle dict);  // null for None
// Puts every entry of a dict into the set.
void PutInto(IPropertySet* set, const py::dict& values);

// {"band_count", "pixel_type", "width", "height", "extent", "cell_size", "spatial_reference", "nodata",
//  "maximum_pyramid_level"}; what the info does not state is None. Pixel types have numpy's names.
py::dict InfoToPython(IRasterInfo3* info);
void PutChanges(const py::dict& changes, IRasterInfo3* info);
py::dict PropertiesToPython(IRasterProps* properties);

py::object DtypeName(rstPixelType type);  // the code of a type that numpy does not have

}  // namespace tovi::python
