// The colormaps and ramps that are known by name, in any letter case.
#pragma once

#include "platform/host/colour/ColorRamp.h"

namespace tovi {

inline constexpr const char16_t* colorRampNames[] = {u"Black to White", u"White to Black", u"Blue to Red",
                                                     u"Red to Green",   u"Yellow to Red",  u"Green to Blue",
                                                     u"Elevation",      u"Spectrum"};
// A new ramp; E_INVALIDARG, chained, for any other name.
HRESULT CreateRampByName(TextView name, ComPtr<IColorRamp>& out);

// Seven colormaps, then the ramps. "Elevation" is the colormap here, which has other colours than the ramp.
inline constexpr const char16_t* colormapNames[] = {
    u"Random",       u"NDVI",          u"NDVI2",          u"NDVI3",          u"Elevation",
    u"Gray",         u"Hillshade",     u"Black to White", u"White to Black", u"Blue to Red",
    u"Red to Green", u"Yellow to Red", u"Green to Blue",  u"Spectrum"};
// The colours of the values from 0 on; none for any other name.
std::vector<ColourEntry> NamedColours(TextView name);
// Whether a colormap is for indices of vegetation: in bytes these are 100 times as large, and 100 is 0. So it has
// colours for -1 to 1, and then repeats the last.
bool IsForIndices(TextView name);
inline constexpr std::size_t coloursOfIndices = 201;

}  // namespace tovi
