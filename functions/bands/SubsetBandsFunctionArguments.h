// Arguments of the subset bands function.
#pragma once

#include "functions/bands/BandChoices.h"

namespace tovi {

// Selects how the text in Bands is to be read. The enumerators are numbered explicitly because the
// value travels through the interface as a plain 32-bit integer, so renumbering one changes what
// existing callers ask for.
enum toviSubsetBandsMethod : std::int32_t {
  toviSubsetByID = 0,  // counted from 0
  toviSubsetByWavelength = 1,
  toviSubsetByName = 2,
};
// Pairs the text form of each method with its value. A new enumerator needs an entry here too, or
// the Method argument has no name for it.
inline constexpr Choice subsetBandsMethods[] = {
    {u"BandIDs", toviSubsetByID}, {u"BandWavelengths", toviSubsetByWavelength}, {u"BandNames", toviSubsetByName}};

struct ISubsetBandsFunctionArguments : ArgumentsInterface {
  static constexpr GUID iid = "6A5891BA-988D-4441-9FAE-282110CE42C7"_guid;
  ARGUMENT(IUnknown*, Raster, .help = u"An image of several bands.")
  ARGUMENT(toviSubsetBandsMethod, Method, .choices = subsetBandsMethods, .whenAbsent = S_OK,
           .help = u"Whether Bands holds numbers of bands, wavelengths or names.")
  ARGUMENT(String, Bands, .whenAbsent = S_OK, .need = Need::Depends,
           .help =
               u"The bands to keep: numbers and ranges like \"0; 5-7\", counted from 0, wavelengths in the unit that "
               u"the image states them in, or names.")
  ARGUMENT(
      toviMissingBandAction, MissingBandAction, .choices = missingBandActions, .whenAbsent = S_OK,
      .help =
          u"What happens when a band is not there: it is left out, or the one with the nearest wavelength is taken; "
          u"or the function refuses to work.")
};

// Adds to the first interface by inheritance and has its own identifier, because a COM interface
// must keep its identifier and its order of methods once clients use it.
struct ISubsetBandsFunctionArguments2 : Interface<ISubsetBandsFunctionArguments> {
  static constexpr GUID iid = "3869231F-6DE0-4FED-9BDD-19B6D57EF2B6"_guid;
  ARGUMENT(bool, ExcludeBadBands, .whenAbsent = S_OK, .putsShort = true,
           .help = u"Whether bands that are marked as bad are left out; then Bands may be missing.")
};

}  // namespace tovi
