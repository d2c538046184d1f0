// Arguments of the band arithmetic function.
#pragma once

#include "platform/pelmora/function/TypedArguments.h"

namespace tovi {

// Beside each index stands what BandIndexes must list for the result to be that index. Several share one formula, and
// the bands that are taken without a list go by position, not by their light (Indices.cpp).
enum toviBandArithmeticMethod : std::int32_t {
  toviMethodUserDefined = 0,  // an expression; all others are built-in indices
  toviMethodNDVI,             // NIR, red
  toviMethodSAVI,             // NIR, red; soil factor
  toviMethodTSAVI,            // NIR, red; slope and intercept of the soil line, adjustment
  toviMethodMSAVI,            // NIR, red
  toviMethodGEMI,             // NIR, red
  toviMethodPVI,              // NIR, red; slope and intercept of the soil line
  toviMethodGVI,              // blue, green, red, NIR, SWIR 1, SWIR 2
  toviMethodSultan,           // blue, red, NIR, SWIR 1, SWIR 2
  toviMethodVARI,             // red, green, blue
  toviMethodGNDVI,            // NIR, green
  toviMethodSR,               // NIR, red
  toviMethodNDVIre,           // NIR, red edge
  toviMethodSRre,             // NIR, red edge
  toviMethodMTVI2,            // NIR, red, green
  toviMethodRTVICore,         // NIR, red edge, green
  toviMethodCIre,             // NIR, red edge
  toviMethodCIg,              // NIR, green
  toviMethodNDWI,             // NIR, green
  toviMethodEVI,              // NIR, red, blue
  toviMethodIronOxide,        // red, blue
  toviMethodFerrousMinerals,  // SWIR 1, NIR
  toviMethodClayMinerals,     // SWIR 1, SWIR 2
  toviMethodWNDWI,            // green, NIR, SWIR 1; weight of NIR
  toviMethodBAI,              // red, NIR
  toviMethodNBR,              // NIR, SWIR 2
  toviMethodNDBI,             // SWIR 1, NIR
  toviMethodNDMI,             // NIR, SWIR 1
  toviMethodNDSI,             // green, SWIR 1
  toviMethodMNDWI,            // green, SWIR 1
};
inline constexpr Choice bandArithmeticMethods[] = {
    {u"UserDefined", toviMethodUserDefined},
    {u"NDVI", toviMethodNDVI},
    {u"SAVI", toviMethodSAVI},
    {u"TSAVI", toviMethodTSAVI},
    {u"MSAVI", toviMethodMSAVI},
    {u"GEMI", toviMethodGEMI},
    {u"PVI", toviMethodPVI},
    {u"GVI", toviMethodGVI},
    {u"Sultan", toviMethodSultan},
    {u"VARI", toviMethodVARI},
    {u"GNDVI", toviMethodGNDVI},
    {u"SR", toviMethodSR},
    {u"NDVIre", toviMethodNDVIre},
    {u"SRre", toviMethodSRre},
    {u"MTVI2", toviMethodMTVI2},
    {u"RTVICore", toviMethodRTVICore},
    {u"CIre", toviMethodCIre},
    {u"CIg", toviMethodCIg},
    {u"NDWI", toviMethodNDWI},
    {u"EVI", toviMethodEVI},
    {u"IronOxide", toviMethodIronOxide},
    {u"FerrousMinerals", toviMethodFerrousMinerals},
    {u"ClayMinerals", toviMethodClayMinerals},
    {u"WNDWI", toviMethodWNDWI},
    {u"BAI", toviMethodBAI},
    {u"NBR", toviMethodNBR},
    {u"NDBI", toviMethodNDBI},
    {u"NDMI", toviMethodNDMI},
    {u"NDSI", toviMethodNDSI},
    {u"MNDWI", toviMethodMNDWI},
};

struct IBandArithmeticFunctionArguments : ArgumentsInterface {
  static constexpr GUID iid = "9F61EE8E-8B7F-43ED-B59A-3D866BDF3F10"_guid;
  ARGUMENT(IUnknown*, Raster)
  ARGUMENT(toviBandArithmeticMethod, Method, .fallback = toviMethodNDVI, .choices = bandArithmeticMethods,
           .whenAbsent = S_OK)
  // Bands and numbers of an index ("4 3 0.5"), or the expression ("(B4 - B3) / (B4 + B3)").
  ARGUMENT(String, BandIndexes)
};

}  // namespace tovi
