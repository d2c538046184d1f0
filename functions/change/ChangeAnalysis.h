// The change-analysis raster, which CCDCFunction and LandTrendrFunction create and DetectChangeFunction reads. Each
// slice holds the models that apply to the pixels at its time: for each analysed band of the images, one band for each
// coefficient of the model. The slices belong to the variable "Change_Analysis", and their times are days.
#pragma once

#include "platform/host/rasters/Raster.h"
#include "platform/toolkit/kernels/CCDCRegression.h"

namespace tovi {

enum class ChangeAnalysis { CCDC, LandTrendr };

inline constexpr int ccdcHarmonics = 3;

// For each analysed band, CCDC has the bands of CCDCCoefficient, and LandTrendr has the following bands. The first five
// bands belong to the band in which LandTrendr looked for changes.
enum LandTrendrBand : std::int32_t {
  landTrendrSlopeBand,
  landTrendrInterceptBand,
  landTrendrFittedValueBand,
  landTrendrRmseBand,
  landTrendrMagnitudeBand,
  landTrendrBands
};

// Returns the names of these bands for an analysed band.
std::vector<String> ModelBandNames(ChangeAnalysis analysis, TextView band);

// Returns the value of the key property c_name_ChangeAnalysisParameters.
Variant ChangeAnalysisParameters(ChangeAnalysis analysis, TextView timeDimension);
// Reads the type of analysis from the raster's key property; E_NOT_CHANGE_ANALYSIS if it has none.
HRESULT AnalysisOf(const Raster& raster, ChangeAnalysis& out);

}  // namespace tovi
