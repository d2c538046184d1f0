// Slices as rows of a catalog's table. Converts definitions to SQL clauses, and rows to a description of the slices.
#pragma once

#include "platform/host/multidimensional/CubeInfo.h"

namespace tovi {

struct IMultidimensionalInfo;
struct IFields;
struct IQueryFilter;
struct ITable;

// Additional fields of a dimension: the end of a range, and the number of a slice among several at the same position.
inline String EndFieldOf(TextView dimension) { return String(dimension) + u"_Max"; }
inline String TwinFieldOf(TextView dimension) { return String(dimension) + u"_Twin"; }

struct ClauseOptions {
  bool hasVariableField = true;
  String timeField = u"StdTime";  // compared instead of "StdTime"; "" ignores time
  bool usesBetween = false;       // writes ranges with BETWEEN instead of two comparisons
};
// Returns the where clause for the rows of the selected slices: "" if the definition restricts nothing, and "1 = 0" if
// it selects nothing. With `cube`, the clause compares exact values. Without `fields`, every dimension is taken for a
// field.
String ConstructQueryExpression(const SliceDefinition& definition, const CubeInfo* cube, IFields* fields,
                                const ClauseOptions& options = {});

// Reads a row's position on a dimension; a date is converted to StdTime. False for a value that is neither a number nor
// a date.
bool ReadPlace(const Variant& value, double& out);

// Describes the rows that the filter selects. `variable` is their variable if the table has no field "Variable";
// `dimensions` has names of fields, separated by commas, "" for "StdTime". Fields with dates are times, whatever their
// name. S_FALSE and no variable if there is no dimension or no row.
HRESULT ComputeMultidimensionalInfo(ITable* table, IQueryFilter* filter, TextView variable, TextView dimensions,
                                    CubeInfo& out);

}  // namespace tovi
