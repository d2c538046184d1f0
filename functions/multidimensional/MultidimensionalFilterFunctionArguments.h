// Arguments of the multidimensional filter function.
#pragma once

#include "platform/host/multidimensional/MultidimensionalDefinition.h"
#include "platform/pelmora/function/TypedArguments.h"
#include "platform/vorlish/Names.h"

namespace tovi {

struct IMultidimensionalFilterFunctionArguments : ArgumentsInterface {
  static constexpr GUID iid = "A5D1C1B7-3E0F-4B7E-9A55-6C0D2B8E7F14"_guid;
  ARGUMENT(IUnknown*, Raster)
  // A definition of slices, or its text: [{"variable": "sst", "dimension": "StdTime", "values": ["2020-01-01"]}]
  ARGUMENT_ROW(Variant, Filter, .kind = ArgumentKind::Text)
  ARGUMENT_GET(IMultidimensionalDefinition*, get_Filter, Filter)
  ARGUMENT_PUT(IUnknown*, put_Filter, Filter)
  ARGUMENT_ROW(Variant, MultidimensionalInfo, .objectClass = u"MultidimensionalInfo",
               .inJson = false)  // of an input that has none itself
  ARGUMENT_ROW(bool, isAggregate, .inJson = false)
  ARGUMENT_ROW(bool, Dimensionless, .inJson = false)  // a single slice becomes an ordinary raster
  // From the names that the output shows to those of the input.
  ARGUMENT_ROW(IPropertySet*, RenameVariableMap, .name = c_name_MdInfo_RenameVariableMap, .inJson = false)
  ARGUMENT_ROW(IPropertySet*, RenameDimensionMap, .name = c_name_MdInfo_RenameDimensionMap, .inJson = false)
};

}  // namespace tovi
