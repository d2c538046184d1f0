/*
 * Holds the tasseled cap coefficients as constant tables and finds the set for a sensor by its
 * name. A component is one output: a weight for each input band plus a constant, which is nonzero
 * only in the Landsat 5 table. Weights that a row leaves out are zero, so a row for four bands
 * still fills the array of eight. The sensor table joins a name to a component table and to the
 * band count and pixel type of the images that it fits, and the lookup walks through that table.
 * All of it is built at compile time, so there is no state to set up or to lock.
 */
#include "functions/bands/TasseledCaps.h"

#include "platform/vorlish/Names.h"

namespace tovi {
namespace {

using Component = TasseledCap::Component;

// Huang et al. 2002.
constexpr Component landsat7[] = {
    {{0.3561, 0.3972, 0.3904, 0.6966, 0.2286, 0.1596}},     {{-0.3344, -0.3544, -0.4556, 0.6966, -0.0242, -0.263}},
    {{0.2626, 0.2141, 0.0926, 0.0656, -0.7629, -0.5388}},   {{0.0805, -0.0498, 0.195, -0.1327, 0.5752, -0.7775}},
    {{-0.7252, -0.0202, 0.6683, 0.0631, -0.1494, -0.0274}}, {{0.4, -0.8172, 0.3832, 0.0602, -0.1095, 0.0985}},
};
// Crist et al. 1986.
constexpr Component landsat5[] = {
    {{0.2909, 0.2493, 0.4806, 0.5568, 0.4438, 0.1706}, 10.3695},
    {{-0.2728, -0.2174, -0.5508, 0.722, 0.0733, -0.1648}, -0.731},
    {{0.1446, 0.1761, 0.3322, 0.3396, -0.621, -0.4186}, -3.3828},
    {{0.8461, -0.0731, -0.464, -0.0032, -0.0492, 0.0119}, 0.7879},
    {{0.0549, -0.0232, 0.0339, -0.1937, 0.4162, -0.7823}, -2.475},
    {{0.1186, -0.8069, 0.4094, 0.0571, -0.0228, 0.022}, -0.0336},
};
// Brightness, greenness and wetness are those of Crist and Cicone 1984.
constexpr Component landsat4[] = {
    {{0.3037, 0.2793, 0.4743, 0.5585, 0.5082, 0.1863}},   {{-0.2848, -0.2435, -0.5436, 0.7243, 0.084, -0.18}},
    {{0.1509, 0.1973, 0.3279, 0.3406, -0.7112, -0.4572}}, {{0.8832, -0.0819, -0.458, -0.0032, -0.0563, 0.013}},
    {{0.0573, -0.026, 0.0335, -0.1943, 0.4766, -0.8545}}, {{0.1238, -0.9038, 0.4041, 0.0573, -0.0261, 0.024}},
};
// Kauth and Thomas 1976.
constexpr Component landsatMss[] = {
    {{0.433, 0.632, 0.586, 0.264}},
    {{-0.29, -0.562, 0.6, 0.491}},
    {{-0.829, 0.522, -0.039, 0.194}},
    {{0.223, 0.012, -0.543, 0.81}},
};
// Horne 2003.
constexpr Component ikonos[] = {
    {{0.326, 0.509, 0.56, 0.567}},
    {{-0.311, -0.356, -0.325, 0.819}},
    {{-0.612, -0.312, 0.722, -0.081}},
    {{-0.65, 0.719, -0.243, -0.031}},
};
// Yarbrough et al. 2005.
constexpr Component quickBird[] = {
    {{0.319, 0.542, 0.49, 0.604}},
    {{-0.121, -0.331, -0.517, 0.78}},
    {{0.652, 0.375, -0.639, -0.163}},
    {{0.677, -0.675, 0.292, 0.011}},
};
// Baig et al. 2014.
constexpr Component landsat8[] = {
    {{0.3029, 0.2786, 0.4733, 0.5599, 0.508, 0.1872}},    {{-0.2941, -0.243, -0.5424, 0.7276, 0.0713, -0.1608}},
    {{0.1511, 0.1973, 0.3283, 0.3407, -0.7117, -0.4559}}, {{-0.8239, 0.0849, 0.4396, -0.058, 0.2013, -0.2773}},
    {{-0.3294, 0.0557, 0.1056, 0.1855, -0.4349, 0.8085}}, {{0.1079, -0.9023, 0.4119, 0.0575, -0.0259, 0.0252}},
};
// Yarbrough et al. 2014.
constexpr Component worldView2[] = {
    {{-0.060436, 0.012147, 0.125846, 0.313039, 0.412175, 0.482758, -0.160654, 0.67351}},
    {{-0.140191, -0.206224, -0.215854, -0.314441, -0.410892, 0.095786, 0.600549, 0.503672}},
    {{-0.270951, -0.315708, -0.317263, -0.242544, -0.256463, -0.09655, -0.742535, 0.20243}},
    {{0.546979, 0.392244, 0.232894, -0.151027, -0.540102, 0.327952, -0.24374, 0.10601}},
    {{0.267866, 0.308146, 0.000612, -0.067485, 0.166343, -0.754436, -0.035407, 0.480251}},
    {{0.514241, -0.023394, -0.808751, 0.069436, 0.206846, 0.164753, 0.032835, -0.071435}},
    {{0.117733, -0.293298, -0.008261, 0.808922, -0.445007, -0.206894, 0.019853, 0.06679}},
    {{0.504021, -0.722684, 0.358508, -0.240345, 0.187906, -0.042093, -0.006202, 0.01668}},
};
// Schönert et al. 2014.
constexpr Component rapidEye[] = {
    {{0.2435, 0.3448, 0.4881, 0.493, 0.5835}},
    {{-0.2216, -0.2319, -0.4622, -0.2154, 0.7981}},
    {{-0.7564, -0.3916, 0.5049, 0.14, 0.0064}},
};

// One row of the lookup table. Several rows may refer to the same components, since the
// coefficients hold only a span over them and not a copy.
struct Sensor {
  const char16_t* name;
  TasseledCap coefficients;
  // Without this flag the name must match exactly, including upper and lower case.
  bool anyCase = false;
};
// A fourth value inside the inner braces is isOfReflectance, not anyCase: Landsat 7 has
// reflectance coefficients, yet its name is compared exactly. The later rows name their fields to
// keep the two flags apart. The band count and the number of components are independent: RapidEye
// takes 5 bands but has 3 components, so code that loops over outputs must use the size of the
// span. A table for more than 8 bands would first need a larger weights array.
constexpr Sensor sensors[] = {
    {u"Landsat-7-ETM+", {6, rstU8, landsat7, true}},
    {u"Landsat-5-TM", {6, rstU8, landsat5}},
    {u"Landsat-4-TM", {6, rstU8, landsat4}},
    {u"Landsat-5-MSS", {4, rstU8, landsatMss}},
    {u"Landsat-4-MSS", {4, rstU8, landsatMss}},
    {u"Landsat-3-MSS", {4, rstU8, landsatMss}},
    {u"Landsat-2-MSS", {4, rstU8, landsatMss}},
    {u"Landsat-1-MSS", {4, rstU8, landsatMss}},
    {u"IKONOS-2", {4, rstU16, ikonos}},
    {u"QB02", {4, rstU16, quickBird}},
    {u"QuickBird", {4, rstU16, quickBird}},
    {.name = c_SensorName_Landsat_8, .coefficients = {6, rstU16, landsat8, true}, .anyCase = true},
    {.name = c_SensorName_Landsat_9, .coefficients = {6, rstU16, landsat8, true}, .anyCase = true},
    {.name = c_SensorName_WorldView_2, .coefficients = {8, rstU16, worldView2}, .anyCase = true},
    {.name = u"RapidEye", .coefficients = {5, rstU16, rapidEye}, .anyCase = true},
};

}  // namespace

// Returns a pointer into the static table, so the result stays valid while the program runs and
// the caller must not free it. Two results can be different pointers although their components are
// the same, as for "QB02" and "QuickBird".
const TasseledCap* FindTasseledCap(TextView sensor) {
  // The whole name has to match, not just its beginning: "rapideye" finds RapidEye, but "ikonos-2"
  // finds nothing because that row is compared exactly.
  for (const Sensor& known : sensors)
    if (known.anyCase ? EqualNoCase(sensor, known.name) : sensor == known.name) return &known.coefficients;
  return nullptr;
}

}  // namespace tovi
