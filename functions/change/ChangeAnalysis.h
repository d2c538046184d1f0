// The change-analysis raster, which CCDCFunction and LandTrendrFunction make and DetectChangeFunction reads. Each slice
// holds the models that describe the pixels at its time: for each analysed band of the images, one band for each number
// of the model. The slices are those of the variable "Change_Analysis", along time; PositionOf gives a slice's day.
#pragma once

#include "platform/host/rasters/Raster.h"
#include "platform/pelmora/kernels/CCDCRegression.h"

namespace tovi {

enum class ChangeAnalysis { CCDC, LandTrendr };

// CCDC has the bands of CCDCCoefficient for each analysed band, LandTrendr these. Its first five belong to the band in
// which it looked for changes.
enum LandTrendrBand : std::int32_t {
  landTrendrSlopeBand,
  landTrendrInterceptBand,
  landTrendrFittedValueBand,
  landTrendrRmseBand,
  landTrendrMagnitudeBand,
  landTrendrBands
};

// The names of these bands, from the name of the analysed one.
std::vector<String> ModelBandNames(ChangeAnalysis analysis, TextView band);

// The key property c_name_ChangeAnalysisParameters.
Variant ChangeAnalysisParameters(ChangeAnalysis analysis, TextView timeDimension);
// Which analysis the raster's key property names; E_NOT_CHANGE_ANALYSIS when it names none.
HRESULT AnalysisOf(const Raster& raster, ChangeAnalysis& out);

}  // namespace tovi
