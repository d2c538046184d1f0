// Learns the mean spectra of classes from training areas on a raster.
#pragma once

#include "platform/host/rasters/Raster.h"
#include "platform/host/tables/Table.h"

namespace tovi {

// Returns the table's field with the class values, "Classvalue" or else "Value"; null if there is none.
const char16_t* ClassFieldOf(ITable& features);

// Reads the name of each class value: the field "Classname" in its first row, or else the class value as text.
HRESULT ReadClassNames(ITable& features, std::map<std::int32_t, String>& out);

// Returns these names in the order of class values, and the mean value of each band (class by class); NaN if the class
// has no valid pixel. Pixels that are invalid in the first band are ignored in all.
HRESULT ComputeClassMeanSpectra(const ComPtr<Raster>& raster, ITable* features, std::vector<String>& names,
                                std::vector<double>& means);

}  // namespace tovi
