// Converts between values of the library and values of Python. The caller holds the interpreter's lock.
#pragma once

#include "platform/host/rasters/RasterInfo.h"
#include "platform/python/bridge/Interpreter.h"

namespace tovi::python {

// Property sets become dicts, arrays become lists, dates become datetimes, and an open raster becomes the name of its
// dataset. Anything else becomes None.
py::object ToPython(const VARIANT& value);
py::dict ToPython(IPropertySet* set);
// Returns the arguments of a function, with variables replaced by their values, and without those that only the library
// uses.
py::dict ArgumentsToPython(IPropertySet* arguments);

// Raises a TypeError, which becomes E_PYTHON, for types that the library cannot convert.
Variant FromPython(py::handle value);
ComPtr<IPropertySet> SetFromPython(py::handle dict);      // null for None
void PutInto(IPropertySet* set, const py::dict& values);  // adds all entries of the dict

// Returns {"band_count", "pixel_type", "width", "height", "extent", "cell_size", "spatial_reference", "nodata",
// "maximum_pyramid_level"}. Properties that the info lacks are None. Pixel types have numpy's names. The extent is
// (xmin, ymin, xmax, ymax), and the cell size (width, height).
py::dict InfoToPython(IRasterInfo3* info);
// Changes the properties that the dict contains, under the names above.
void PutChanges(const py::dict& changes, IRasterInfo3* info);
// Returns the size, pixel type, extent, cell size and spatial reference under the same names.
py::dict PropertiesToPython(IRasterProps* properties);

py::object DtypeName(rstPixelType type);  // a number for types that numpy does not have

}  // namespace tovi::python
