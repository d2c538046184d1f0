// Colormaps and colour ramps by name, ignoring letter case.
#pragma once

#include "platform/host/colour/ColorRamp.h"

namespace tovi {

inline constexpr const char16_t* colorRampNames[] = {u"Black to White", u"White to Black", u"Blue to Red",
                                                     u"Red to Green",   u"Yellow to Red",  u"Green to Blue",
                                                     u"Elevation",      u"Spectrum"};
// Creates a ramp; E_INVALIDARG, with an error message, for any other name.
HRESULT CreateRampByName(TextView name, ComPtr<IColorRamp>& out);

// Seven colormaps, then the ramps. "Elevation" is a colormap here, with other colours than the ramp of this name.
inline constexpr const char16_t* colormapNames[] = {
    u"Random",       u"NDVI",          u"NDVI2",          u"NDVI3",          u"Elevation",
    u"Gray",         u"Hillshade",     u"Black to White", u"White to Black", u"Blue to Red",
    u"Red to Green", u"Yellow to Red", u"Green to Blue",  u"Spectrum"};
// Returns the colours of the pixel values 0, 1, 2 …; none for any other name.
std::vector<ColourEntry> NamedColours(TextView name);
// Returns whether a colormap is for vegetation indices, which are stored in bytes as 100 × index + 100. So it has
// colours for -1 to 1, and then repeats the last.
bool IsForVegetationIndices(TextView name);
inline constexpr std::size_t vegetationIndexColourCount = 201;

}  // namespace tovi
