// Units in the spellings that files use.
#include <gtest/gtest.h>

#include "platform/host/geometry/Units.h"

namespace tovi::test {
namespace {

TEST(SameUnits, AreKnownInAnySpelling) {
  // A pair must agree in scale as well as in dimension: a kWh is 1000 W for 3600 s, which is 3.6
  // MJ. "(0 - 1)" is a range of fractions, not a subtraction that yields -1. Additions such as
  // "NAVD88" or "w.e." leave the unit as it is.
  const std::pair<TextView, TextView> same[] = {
      {u"m", u"Meters"},
      {u"m", u"m a.s.l."},
      {u"m", u"metres above sea level"},
      {u"m", u"m \u00FC. NHN"},
      {u"ft", u"ft NAVD88"},
      {u"m s-1", u"m/s"},
      {u"m s**-1", u"m s^-1"},
      {u"m s\u207B\u00B9", u"Meters per Second"},
      {u"cm s-1", u"cm/s"},
      {u"degC", u"Celsius"},
      {u"mm/day", u"mm d-1"},
      {u"mm per day", u"Millimeters/day"},
      {u"mm/day", u"rain [mm day-1]"},
      {u"MM/DAY", u"mm/day"},
      {u"kg m-2 s-1", u"kg/(m2 s)"},
      {u"kg m**-2 s**-1", u"kg/m^2/s"},
      {u"kg m-2 s-1", u"mm/s"},  // for water
      {u"kg m-2", u"mm"},
      {u"mm w.e.", u"mm"},
      {u"mm w.eq.", u"kg m-2"},
      {u"m w.e. a-1", u"m/yr"},
      {u"Meters / 1000.000000", u"mm"},
      {u"m3 m-3", u"1"},
      {u"m**3 m**-3", u"fraction"},
      {u"kg kg-1", u"g/g"},
      {u"m3 m-3", u"unitless"},
      {u"(0 - 1)", u"1"},
      {u"%", u"Percent"},
      {u"K km-1", u"degC/km"},  // lapse rates
      {u"Knots", u"nmi/h"},
      {u"1e-3", u"PSU"},
      {u"10^-6", u"ppm"},
      {u"hPa", u"mbar"},
      {u"mb", u"millibars"},
      {u"Pascal", u"Pa"},
      {u"mg/l", u"g m-3"},
      {u"\u00B5g m-3", u"ug/m3"},
      {u"W m-2", u"J s-1 m-2"},
      {u"m2 s-2", u"J/kg"},
      {u"kWh", u"3.6 MJ"},
      {u"degrees", u"deg"},
      {u"nT", u"nanotesla"},
      {u"NDVI", u"ndvi"},
  };
  // K and degC differ by an offset of 273.15, which cancels out in the lapse rates above. Case
  // matters for prefixes, since MW is 10^9 times mW. The US survey foot is longer than the foot by
  // about 2 millionths, so a tolerance for scales must be finer than that.
  const std::pair<TextView, TextView> different[] = {
      {u"mm/day", u"mm/h"},
      {u"mm/h", u"in/h"},
      {u"mm/day", u"m/day"},
      {u"kg m-2 s-1", u"mm/day"},
      {u"m3 m-3", u"%"},
      {u"J m-2", u"W m-2"},
      {u"kg m-3", u"mg m-3"},
      {u"m s-1", u"cm s-1"},
      {u"g/kg", u"%"},
      {u"g/kg", u"kg kg-1"},
      {u"m", u"mm"},
      {u"K", u"degC"},
      {u"MW", u"mW"},
      {u"gm", u"Gm"},
      {u"Pa", u"hPa"},
      {u"ft", u"us-ft"},
      {u"m s-1", u"knots"},
      {u"mm", u"mm/day"},
      {u"rad", u"degree"},
      {u"mm/month", u"mm/day"},
      {u"MJ m-2 day-1", u"W m-2"},
      {u"ug m-3", u"mg/m3"},
      {u"mol m-3", u"mmol/m3"},
      {u"counts", u"m"},
      {u"dB", u"1"},
  };
  for (const auto& [a, b] : same)
    EXPECT_TRUE(AreSameUnits(a, b) && AreSameUnits(b, a)) << ToUtf8(a) << ", " << ToUtf8(b);
  // With || the check fails if either order reports a match; && would let a one-sided match pass.
  for (const auto& [a, b] : different)
    EXPECT_FALSE(AreSameUnits(a, b) || AreSameUnits(b, a)) << ToUtf8(a) << ", " << ToUtf8(b);
  // Placeholders for a missing unit must not count as names of one, unlike "1" or "unitless"
  // above.
  for (const TextView none : {u"", u" ", u"None", u"n/a"}) EXPECT_FALSE(NamesUnit(none)) << ToUtf8(none);
}

}  // namespace
}  // namespace tovi::test
