// Converts where clauses on records to clauses on the items that contain the records. Records are the features that the
// function of an item returns, like the points of a trajectory. The row of an item has the range of each field of its
// records: "Depth_Min" and "Depth_Max", "StartTime" and "EndTime". The identifiers of its records begin at the item's
// identifier times 2^20; "TrajectoryID" is the item's identifier.
#pragma once

#include "platform/gavrinth/WhereClause.h"
#include "platform/host/tables/Fields.h"

namespace tovi {

// Number of bits for the record in its identifier; the others are those of the item.
inline constexpr int recordBits = 20;

// Returns a clause that selects every item that may contain a matching record. Empty if any item may contain one.
std::optional<SqlNode> MakeItemClause(const SqlNode& records, const Fields& items);

}  // namespace tovi
