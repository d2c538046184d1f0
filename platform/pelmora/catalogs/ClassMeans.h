// What classes look like on a raster, learnt from areas where somebody has seen them.
#pragma once

#include "platform/host/rasters/Raster.h"
#include "platform/host/tables/Table.h"

namespace tovi {

// The table's field of class values, "Classvalue" or else "Value"; null without one.
const char16_t* ClassFieldOf(ITable& features);

// One name and one mean value in each band (class by class) for the classes of the features, by ascending class value.
// A class is called what its first row has in the field "Classname", else its value. A class without a valid pixel has
// the means 0. A pixel that is invalid in the first band counts in none.
HRESULT ComputeClassMeanSpectra(const ComPtr<Raster>& raster, ITable* features, std::vector<String>& names,
                                std::vector<double>& means);

}  // namespace tovi
