// Small tables of points.
#pragma once

#include "platform/host/tables/MemoryTable.h"
#include "tests/Support.h"

namespace tovi::test {

struct Observation {
  double x, y;
  Variant value;
  Variant further = {};  // a time, a variance or a number to filter by
  double z = noCoordinate;
};

// Makes a feature class with the fields "Value" and "Further".
inline Variant Observations(const std::vector<Observation>& observations, toviFieldType further = toviFieldDouble) {
  RowMap rows;
  bool hasZ = false;
  for (const auto& [x, y, value, more, z] : observations) {
    const ComPtr<IMapPoint> point = MakePoint(x, y);
    if (!std::isnan(z)) point->put_Z(z);
    hasZ = hasZ || !std::isnan(z);
    rows.emplace(rows.size() + 1, std::make_shared<const RowValues>(RowValues{{}, value, more, point}));
  }
  const auto fields =
      MakeFields({{.name = u"ID", .type = toviFieldOID},
                  {.name = u"Value", .type = toviFieldDouble},
                  {.name = u"Further", .type = further},
                  {.name = u"Shape", .type = toviFieldGeometry, .geometryType = toviGeometryPoint, .hasZ = hasZ}});
  return Variant(MakeMemoryTable(fields, u"Points", std::move(rows))->Identity());
}

}  // namespace tovi::test
