// Slices as rows of a catalog's table: definitions become clauses, and rows become an information.
#pragma once

#include "platform/host/multidimensional/CubeInfo.h"

namespace tovi {

struct IMultidimensionalInfo;
struct IFields;
struct IQueryFilter;
struct ITable;

// The fields beside a dimension's own: where a range ends, and which of several slices at the same place a row is.
inline String EndFieldOf(TextView dimension) { return String(dimension) + u"_Max"; }
inline String TwinFieldOf(TextView dimension) { return String(dimension) + u"_Twin"; }

struct ClauseOptions {
  bool hasVariableField = true;
  String timeField = u"StdTime";  // compared instead of "StdTime"; "" leaves time out
  bool usesBetween = false;
};
// "" when the definition restricts nothing, "1 = 0" when it selects nothing. With the cube's information the clause
// compares exact values. Without fields every name counts as one.
String ConstructQueryExpression(const SliceDefinition& definition, const CubeInfo* cube, IFields* fields,
                                const ClauseOptions& options = {});

// A row's place on a dimension, from the dimension's field. False for a value that is no number and no date.
bool ReadPlace(const Variant& value, double& out);

// The rows that the filter selects. `variable` names the only one where the table has no field "Variable"; `dimensions`
// are names of fields with commas between, "" for "StdTime". Dates are times, whatever their field is called. S_FALSE
// and no variable without a dimension or a row.
HRESULT ComputeMultidimensionalInfo(ITable* table, IQueryFilter* filter, TextView variable, TextView dimensions,
                                    CubeInfo& out);

}  // namespace tovi
