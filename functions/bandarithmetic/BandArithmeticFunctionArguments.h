// Arguments of the band arithmetic function.
#pragma once

#include "platform/pelmora/arguments/TypedArguments.h"

namespace tovi {

// Several share one formula. The bands that are taken without a list go by their light where the raster tells it, else
// by position (Indices.cpp).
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
// Beside each index stands what BandIndexes must list for the result to be that index.
inline constexpr Choice bandArithmeticMethods[] = {
    {u"UserDefined", toviMethodUserDefined, u"an expression"},
    {u"NDVI", toviMethodNDVI, u"NIR, red"},
    {u"SAVI", toviMethodSAVI, u"NIR, red; soil factor"},
    {u"TSAVI", toviMethodTSAVI, u"NIR, red; slope and intercept of the soil line, adjustment"},
    {u"MSAVI", toviMethodMSAVI, u"NIR, red"},
    {u"GEMI", toviMethodGEMI, u"NIR, red"},
    {u"PVI", toviMethodPVI, u"NIR, red; slope and intercept of the soil line"},
    {u"GVI", toviMethodGVI, u"blue, green, red, NIR, SWIR 1, SWIR 2"},
    {u"Sultan", toviMethodSultan, u"blue, red, NIR, SWIR 1, SWIR 2"},
    {u"VARI", toviMethodVARI, u"red, green, blue"},
    {u"GNDVI", toviMethodGNDVI, u"NIR, green"},
    {u"SR", toviMethodSR, u"NIR, red"},
    {u"NDVIre", toviMethodNDVIre, u"NIR, red edge"},
    {u"SRre", toviMethodSRre, u"NIR, red edge"},
    {u"MTVI2", toviMethodMTVI2, u"NIR, red, green"},
    {u"RTVICore", toviMethodRTVICore, u"NIR, red edge, green"},
    {u"CIre", toviMethodCIre, u"NIR, red edge"},
    {u"CIg", toviMethodCIg, u"NIR, green"},
    {u"NDWI", toviMethodNDWI, u"NIR, green"},
    {u"EVI", toviMethodEVI, u"NIR, red, blue"},
    {u"IronOxide", toviMethodIronOxide, u"red, blue"},
    {u"FerrousMinerals", toviMethodFerrousMinerals, u"SWIR 1, NIR"},
    {u"ClayMinerals", toviMethodClayMinerals, u"SWIR 1, SWIR 2"},
    {u"WNDWI", toviMethodWNDWI, u"green, NIR, SWIR 1; weight of NIR"},
    {u"BAI", toviMethodBAI, u"red, NIR"},
    {u"NBR", toviMethodNBR, u"NIR, SWIR 2"},
    {u"NDBI", toviMethodNDBI, u"SWIR 1, NIR"},
    {u"NDMI", toviMethodNDMI, u"NIR, SWIR 1"},
    {u"NDSI", toviMethodNDSI, u"green, SWIR 1"},
    {u"MNDWI", toviMethodMNDWI, u"green, SWIR 1"},
};

struct IBandArithmeticFunctionArguments : ArgumentsInterface {
  static constexpr GUID iid = "9F61EE8E-8B7F-43ED-B59A-3D866BDF3F10"_guid;
  ARGUMENT(IUnknown*, Raster, .help = u"An image with the bands that the index needs.")
  ARGUMENT(toviBandArithmeticMethod, Method, .fallback = toviMethodNDVI, .choices = bandArithmeticMethods,
           .whenAbsent = S_OK,
           .help =
               u"The index to compute. Beside each stands what BandIndexes must list; NIR is near infrared, SWIR "
               u"short-wave infrared.")
  ARGUMENT(String, BandIndexes, .need = Need::Depends,
           .help =
               u"The bands that the index needs, counted from 1, and then its numbers, like \"4 3 0.5\"; for "
               u"UserDefined an expression like \"(B4 - B3) / (B4 + B3)\". Missing: an index without numbers finds its "
               u"bands itself, in images that tell what these see.")
};

}  // namespace tovi
