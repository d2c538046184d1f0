// Converts where clauses on records to clauses on the items that contain the records. Records are the features that the
// function of an item returns, like the points of a trajectory. The row of an item has the range of each field of its
// records: "Depth_Min" and "Depth_Max", "StartTime" and "EndTime". The identifiers of its records begin at the item's
// identifier times 2^20; "TrajectoryID" is the item's identifier.
#pragma once

#include "platform/host/tables/Fields.h"
#include "platform/query/WhereClause.h"

namespace tovi {

// So many lowest bits of a record's identifier number the item's records. The higher bits are the item's identifier.
inline constexpr int recordBits = 20;

// Returns a clause that selects every item that may contain a matching record. Empty if any item may contain one.
std::optional<SqlNode> MakeItemClause(const SqlNode& records, const Fields& items);

}  // namespace tovi
