// Arguments of the multidimensional filter function.
#pragma once

#include "platform/host/multidimensional/MultidimensionalDefinition.h"
#include "platform/pelmora/arguments/TypedArguments.h"
#include "platform/vorlish/Names.h"

namespace tovi {

struct IMultidimensionalFilterFunctionArguments : ArgumentsInterface {
  static constexpr GUID iid = "A5D1C1B7-3E0F-4B7E-9A55-6C0D2B8E7F14"_guid;
  ARGUMENT(IUnknown*, Raster, .help = u"A raster with slices, like a netCDF file with variables, times or depths.")
  // A definition of slices, or its text.
  ARGUMENT_ROW(Variant, Filter, .kind = ArgumentKind::Text,
               .form = uR"([{"dimension": "StdTime", "values": [["2000", "2001"]]}])",
               .help = u"Slices that stay, here those of two years; missing: all of them.")
  ARGUMENT_GET(IMultidimensionalDefinition*, get_Filter, Filter)
  ARGUMENT_PUT(IUnknown*, put_Filter, Filter)
  ARGUMENT_ROW(Variant, MultidimensionalInfo, .objectClass = u"MultidimensionalInfo",
               .help = u"Variables and dimensions of a raster that does not describe them itself.")
  ARGUMENT_ROW(bool, isAggregate, .help = u"Tells the source that the slices are wanted for an aggregation.")
  ARGUMENT_ROW(bool, Dimensionless, .help = u"Makes an ordinary raster of a single slice.")
  ARGUMENT_ROW(IPropertySet*, RenameVariableMap, .name = c_name_MdInfo_RenameVariableMap,
               .form = uR"({"temperature": "sst"})",
               .help = u"New names of variables: a property has the new name, and its value is the name in the raster.")
  ARGUMENT_ROW(
      IPropertySet*, RenameDimensionMap, .name = c_name_MdInfo_RenameDimensionMap, .form = uR"({"time": "StdTime"})",
      .help = u"New names of dimensions: a property has the new name, and its value is the name in the raster.")
};

}  // namespace tovi
