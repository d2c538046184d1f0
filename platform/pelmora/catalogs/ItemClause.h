// Where clauses over records, for the items that hold the records. An item's row tells the range of each of its
// records' fields: "Depth_Min" and "Depth_Max", "StartTime" and "EndTime". Its records have identifiers of their own,
// which begin at the item's identifier times 2^20; "TrajectoryID" is the item's identifier.
#pragma once

#include "platform/gavrinth/WhereClause.h"
#include "platform/host/tables/Fields.h"

namespace tovi {

inline constexpr int recordBits = 20;  // of a record's identifier; the others are its item's

// A clause that selects every item that may hold a record for which the first one is true. Nothing when that can be any
// item.
std::optional<SqlNode> MakeItemClause(const SqlNode& records, const Fields& items);

}  // namespace tovi
