// What classes look like on a raster, learnt from areas where somebody has seen them.
#pragma once

#include "platform/host/rasters/Raster.h"
#include "platform/host/tables/Table.h"

namespace tovi {

// The table's field of class values, "Classvalue" or else "Value"; null without one.
const char16_t* ClassFieldOf(ITable& features);

// The name of each class value that the features have: what its first row has in the field "Classname", else the value.
HRESULT ReadClassNames(ITable& features, std::map<std::int32_t, String>& out);

// Those names, by ascending class value, and one mean value in each band (class by class): NaN where the class has no
// valid pixel. A pixel that is invalid in the first band counts in none.
HRESULT ComputeClassMeanSpectra(const ComPtr<Raster>& raster, ITable* features, std::vector<String>& names,
                                std::vector<double>& means);

}  // namespace tovi
