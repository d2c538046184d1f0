// Arguments of the band arithmetic function.
#pragma once

#include "platform/pelmora/function/TypedArguments.h"

namespace tovi {

enum toviBandArithmeticMethod : std::int32_t {
  toviMethodUserDefined = 0,  // an expression; all others are built-in indices
  toviMethodNDVI,
  toviMethodSAVI,
  toviMethodTSAVI,
  toviMethodMSAVI,
  toviMethodGEMI,
  toviMethodPVI,
  toviMethodGVI,
  toviMethodSultan,
  toviMethodVARI,
  toviMethodGNDVI,
  toviMethodSR,
  toviMethodNDVIre,
  toviMethodSRre,
  toviMethodMTVI2,
  toviMethodRTVICore,
  toviMethodCIre,
  toviMethodCIg,
  toviMethodNDWI,
  toviMethodEVI,
  toviMethodIronOxide,
  toviMethodFerrousMinerals,
  toviMethodClayMinerals,
  toviMethodWNDWI,
  toviMethodBAI,
  toviMethodNBR,
  toviMethodNDBI,
  toviMethodNDMI,
  toviMethodNDSI,
  toviMethodMNDWI,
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
