/*
 * Turns a name into a colour ramp or into a list of colours for a colormap. Colormap names are
 * tried first, and they draw on three sources: RGB tables, control points that are blended in
 * between, and ramps that are sampled. Any other name goes on to the ramp presets, which are short
 * lists of colours joined into blends. An unknown name travels back as an empty list, which
 * CreateRampByName turns into an error and NamedColours returns as it is. The data is constant, so
 * calls share no changing state here.
 */
#include "platform/host/colour/NamedColours.h"

#include "platform/runtime/ErrorInfo.h"

namespace tovi {
namespace {

// All of these get the default alpha of 255. Black is therefore 0xFF000000 and stays distinct from
// noColour, which is 0.
constexpr ColourEntry black = MakeEntry(0, 0, 0), white = MakeEntry(255, 255, 255), red = MakeEntry(255, 0, 0),
                      yellow = MakeEntry(255, 255, 0), green = MakeEntry(0, 255, 0), cyan = MakeEntry(0, 255, 255),
                      blue = MakeEntry(0, 0, 255);

// A colour at an index in a colormap. The index of the last point is the number of entries, but its colour is used for
// the last entry.
struct ControlPoint {
  std::int32_t index;
  ColourEntry colour;
};

// A single blend over 256 entries, because 256 - 0 = 256.
constexpr ControlPoint grayPoints[] = {{0, black}, {256, white}};
// The blends cover 51, 51, 51, 51 and 52 entries, together 256. When a point is moved, the last
// index must stay 256 to keep that size.
constexpr ControlPoint elevationPoints[] = {{0, MakeEntry(0, 191, 191)},
                                            {51, green},
                                            {102, yellow},
                                            {153, MakeEntry(255, 127, 0)},
                                            {204, MakeEntry(191, 127, 63)},
                                            {256, MakeEntry(20, 20, 20)}};
// The last index equals vegetationIndexColourCount: there is one entry for each stored value from
// 0 to 200, so for indices from -1 to 1. Unlike the two RGB tables, this colormap is not extended
// to usualRampSize. Point 100 is the colour for index 0.
constexpr ControlPoint ndvi2Points[] = {{0, white},
                                        {70, blue},
                                        {80, MakeEntry(205, 193, 173)},
                                        {100, MakeEntry(150, 150, 150)},
                                        {110, MakeEntry(120, 100, 51)},
                                        {130, MakeEntry(120, 200, 100)},
                                        {140, MakeEntry(28, 144, 3)},
                                        {160, MakeEntry(6, 55, 0)},
                                        {180, MakeEntry(10, 30, 25)},
                                        {201, MakeEntry(6, 27, 7)}};

// Each part starts with the colour that ends the part before it, so the ramp has no visible steps.
// Change such a pair of colours together.
constexpr RampPart hillshadeParts[] = {
    {.from = MakeEntry(38, 54, 41), .to = MakeEntry(79, 90, 82), .proportion = 0.268},
    {.from = MakeEntry(79, 90, 82), .to = MakeEntry(156, 156, 156), .proportion = 0.238},
    {.from = MakeEntry(156, 156, 156), .to = MakeEntry(253, 241, 253), .proportion = 0.495}};

// Colours as 0xRRGGBB. The last one fills the rest of the colormap.
constexpr std::uint32_t ndviTable[] = {
    0x2400FF, 0x2400FF, 0x2400FF, 0x2400FF, 0x704B03, 0x714C03, 0x724D03, 0x734D03, 0x744E03, 0x754F03, 0x764F03,
    0x775003, 0x795104, 0x7A5204, 0x7B5204, 0x7C5304, 0x7D5404, 0x7E5404, 0x7F5504, 0x805604, 0x815604, 0x825704,
    0x835804, 0x845904, 0x855904, 0x865A04, 0x875B04, 0x885B04, 0x895C04, 0x8A5D04, 0x8B5E04, 0x8C5E04, 0x8E5F05,
    0x8F6005, 0x906005, 0x916105, 0x926205, 0x936305, 0x946305, 0x956405, 0x966505, 0x976505, 0x986605, 0x996705,
    0x9A6805, 0x9B6805, 0x9C6905, 0x9D6A05, 0x9E6A05, 0x9F6B05, 0xA06C05, 0xA16C05, 0xA26D05, 0xA46E06, 0xA56F06,
    0xA66F06, 0xA77006, 0xA87106, 0xA97106, 0xAA7206, 0xAB7306, 0xAC7406, 0xAD7406, 0xAE7506, 0xF50000, 0xF50500,
    0xF50A00, 0xF60F00, 0xF61400, 0xF61900, 0xF61E00, 0xF72300, 0xF72800, 0xF72D00, 0xF73200, 0xF73700, 0xF83C00,
    0xF84100, 0xF84600, 0xF84B00, 0xF95100, 0xF95600, 0xF95B00, 0xF96000, 0xFA6500, 0xFA6A00, 0xFA6F00, 0xFA7400,
    0xFA7900, 0xFB7E00, 0xFB8300, 0xFB8800, 0xFB8D00, 0xFC9200, 0xFC9700, 0xFC9C00, 0xFC9C00, 0xFB9F00, 0xFAA200,
    0xF9A500, 0xF8A800, 0xF7AB00, 0xF6AE00, 0xF5B100, 0xF5B300, 0xF4B600, 0xF3B900, 0xF2BC00, 0xF1BF00, 0xF0C200,
    0xEFC500, 0xEEC800, 0xEDCB00, 0xECCE00, 0xEBD100, 0xEAD400, 0xE9D700, 0xE8DA00, 0xE7DD00, 0xE6E000, 0xE6E200,
    0xE5E500, 0xE4E800, 0xE3EB00, 0xE2EE00, 0xE1F100, 0xE0F400, 0xDFF700, 0xA5F700, 0xA3F400, 0xA1F000, 0x9EED00,
    0x9CE901, 0x9AE601, 0x98E301, 0x95DF01, 0x93DC01, 0x91D801, 0x8FD501, 0x8CD202, 0x8ACE02, 0x88CB02, 0x86C802,
    0x84C402, 0x81C102, 0x7FBD02, 0x7DBA03, 0x7BB703, 0x78B303, 0x76B003, 0x74AC03, 0x72A903, 0x6FA603, 0x6DA204,
    0x6B9F04, 0x699B04, 0x679804, 0x649504, 0x629104, 0x608E04, 0x5E8A05, 0x5B8705, 0x598405, 0x578005, 0x557D05,
    0x527905, 0x507605, 0x4E7306, 0x4C6F06, 0x496C06, 0x476906, 0x456506, 0x436206, 0x415E06, 0x3E5B07, 0x3C5807,
    0x3A5407, 0x385107, 0x354D07, 0x334A07, 0x314707, 0x2F4308, 0x2C4008, 0x2A3C08, 0x283908};
// Has the same layout as ndviTable: the position is the stored value. The first four entries, for
// example, are for the values 0 to 3, which are indices from -1 to -0.97.
constexpr std::uint32_t ndvi3Table[] = {
    0x2400FF, 0x2400FF, 0x2400FF, 0x2400FF, 0xF51400, 0xF51800, 0xF51D00, 0xF51F00, 0xF72100, 0xF72100, 0xF72500,
    0xF72900, 0xF72900, 0xF72900, 0xF72D00, 0xF72D00, 0xF72F00, 0xF73100, 0xF73100, 0xF73600, 0xF73600, 0xF73800,
    0xF73A00, 0xF73A00, 0xFA3E00, 0xFA3E00, 0xFA3E00, 0xFA4300, 0xFA4300, 0xFA4300, 0xFA4500, 0xFA4700, 0xFA4700,
    0xFA4B00, 0xFA4B00, 0xFA4E00, 0xFA4F00, 0xFA4F00, 0xFA4F00, 0xFA5100, 0xFA5300, 0xFA5300, 0xFA5700, 0xFA5700,
    0xFA5A00, 0xFA5C00, 0xFC5D00, 0xFC5D00, 0xFC6100, 0xFC6100, 0xFC6100, 0xFC6100, 0xFC6500, 0xFC6500, 0xFC6500,
    0xFC6500, 0xFC6900, 0xFC6900, 0xFC6B00, 0xFC6D00, 0xFC6D00, 0xFC710D, 0xFF7614, 0xFF7717, 0xFF7919, 0xFF7E21,
    0xFF8426, 0xFF8528, 0xFF872B, 0xFF8D30, 0xFF9036, 0xFF963B, 0xFF983D, 0xFF9940, 0xFF9F45, 0xFFA34D, 0xFFA54F,
    0xFFA852, 0xFFAE57, 0xFFB05C, 0xFFB561, 0xFFB763, 0xFFBA66, 0xFFBF6B, 0xFFC573, 0xFFC978, 0xFFCB7B, 0xFFCD7D,
    0xFFD182, 0xFFD68A, 0xFFD88D, 0xFFDA8F, 0xFFE096, 0xFFE49C, 0xFFEAA3, 0xFFECA5, 0xFFEEA8, 0xFFF3AD, 0xFFF8B5,
    0xFFFCBA, 0xFDFCBA, 0xFAFCBB, 0xF4FAB4, 0xEEF7B0, 0xEAF6AD, 0xE7F5A9, 0xDFF0A3, 0xD9ED9D, 0xD3EB96, 0xCDE992,
    0xC8E68E, 0xC3E388, 0xBDE084, 0xB8DE7E, 0xB4DC7B, 0xAED977, 0xA9D672, 0xA3D46C, 0xA0D269, 0x9ACF65, 0x94CC60,
    0x8FC95D, 0x8AC758, 0x86C554, 0x82C251, 0x7EBF4D, 0x75BD46, 0x73BA44, 0x70B840, 0x6AB53C, 0x64B337, 0x5EB031,
    0x5CAE2F, 0x5AAD2D, 0x51A825, 0x4BA621, 0x47A31C, 0x42A018, 0x3E9E15, 0x389C0E, 0x339900, 0x339900, 0x339900,
    0x329600, 0x329600, 0x329600, 0x329600, 0x319400, 0x319400, 0x319400, 0x309100, 0x309100, 0x309100, 0x309100,
    0x308F00, 0x308F00, 0x308F00, 0x308F00, 0x2F8C00, 0x2F8C00, 0x2F8C00, 0x2F8C00, 0x2E8A00, 0x2E8A00, 0x2E8A00,
    0x2E8A00, 0x2D8700, 0x2D8700, 0x2D8700, 0x2D8700, 0x2C8500, 0x2C8500, 0x2C8500, 0x2B8200, 0x2B8200, 0x2B8200,
    0x2B8200, 0x2B8200, 0x2B8200, 0x2A8000, 0x2A8000, 0x2A8000, 0x2A7D00, 0x2A7D00, 0x2A7D00, 0x2A7D00, 0x297A00,
    0x297A00, 0x297A00, 0x297A00, 0x287800, 0x287800, 0x287800, 0x287800, 0x287800, 0x277500, 0x277500, 0x277500,
    0x277500, 0x267300};

// The shifted values still contain the higher colour parts, but MakeEntry keeps only the lowest 8
// bits of each. For 0xF51400 it gets 0xF5, 0xF514 and 0xF51400, keeps F5, 14 and 00, and returns
// 0xFF0014F5, with red in the lowest byte.
std::vector<ColourEntry> BuildColormapFromRgbTable(std::span<const std::uint32_t> table) {
  auto colours = ListOf(table, [](std::uint32_t rgb) { return MakeEntry(rgb >> 16, rgb >> 8, rgb); });
  // The table must have at least one colour, because back() is undefined for an empty vector. A
  // table longer than usualRampSize would be cut here.
  colours.resize(usualRampSize, colours.back());
  return colours;
}

// Blends each pair of neighbouring points and appends the result, so the entries come out in index
// order. The points must be sorted by rising index and start at 0: only differences between
// indices are used, so a first index of 10 would shift all colours down by 10. Fewer than two
// points give an empty colormap.
std::vector<ColourEntry> BuildColormapFromControlPoints(std::span<const ControlPoint> points) {
  std::vector<ColourEntry> colours;
  for (std::size_t i = 1; i < points.size(); ++i) {
    const ControlPoint &from = points[i - 1], &to = points[i];
    // For the NDVI2 points at 70 and 80, this asks for 80 - 70 = 10 entries, which become the
    // entries 70 to 79. Entry 80 then belongs to the next blend.
    AppendBlend({.from = from.colour, .to = to.colour}, to.index - from.index, colours);
  }
  return colours;
}

// Creates a ramp through these colours, at equal distances.
ComPtr<IColorRamp> RampThrough(const std::vector<ColourEntry>& colours) {
  // Neighbouring colours share a part, so n colours give n - 1 parts: the five colours of
  // "Spectrum" give four. No proportion is set, so all parts keep the same default, which makes
  // the distances equal. At least two colours are needed to get any part.
  std::vector<RampPart> parts;
  for (std::size_t i = 1; i < colours.size(); ++i) parts.push_back({.from = colours[i - 1], .to = colours[i]});
  // Two colours need only one blend, which becomes a plain algorithmic ramp instead of a multipart
  // ramp with a single part.
  return parts.size() == 1 ? MakeAlgorithmicRamp(parts.front()) : MakeMultipartRamp(std::move(parts));
}

// Returns nothing for an unknown name.
std::vector<ColourEntry> ColoursOfPreset(TextView name) {
  // Each name in colorRampNames needs a case in this chain, or CreateRampByName rejects a name
  // that is offered to users.
  if (EqualNoCase(name, u"Black to White")) return {black, white};
  if (EqualNoCase(name, u"White to Black")) return {white, black};
  if (EqualNoCase(name, u"Blue to Red")) return {blue, red};
  if (EqualNoCase(name, u"Red to Green")) return {red, green};
  if (EqualNoCase(name, u"Yellow to Red")) return {yellow, red};
  if (EqualNoCase(name, u"Green to Blue")) return {green, blue};
  if (EqualNoCase(name, u"Spectrum")) return {blue, cyan, green, yellow, red};
  // Only direct callers of CreateRampByName get these colours, since NamedColours handles this
  // name before it turns to the presets.
  if (EqualNoCase(name, u"Elevation"))  // lowland green, dry yellow, brown, rock and snow, as in an atlas
    return {MakeEntry(112, 164, 104), MakeEntry(176, 200, 128), MakeEntry(236, 224, 160),
            MakeEntry(208, 164, 112), MakeEntry(172, 144, 128), MakeEntry(250, 250, 250)};
  // The empty list is the sign for an unknown name that CreateRampByName tests, so no preset may
  // be empty.
  return {};
}

}  // namespace

HRESULT CreateRampByName(TextView name, ComPtr<IColorRamp>& out) {
  // Cleared first, so that the caller holds no old ramp after a failure.
  out = nullptr;
  const std::vector<ColourEntry> colours = ColoursOfPreset(name);
  if (colours.empty()) return ChainError(E_INVALIDARG, name, {}, u"There is no colour ramp of this name.");
  out = RampThrough(colours);
  return S_OK;
}

// A new colormap whose positions mean 100 × index + 100 must be added both here and in
// NamedColours.
bool IsForVegetationIndices(TextView name) {
  return EqualNoCase(name, u"NDVI") || EqualNoCase(name, u"NDVI2") || EqualNoCase(name, u"NDVI3");
}

// The order matters where a name is both a colormap and a ramp: the first match wins. The sizes
// differ too, as control points give as many entries as their last index, while ramps are sampled
// with the default size of SampleRamp.
std::vector<ColourEntry> NamedColours(TextView name) {
  if (EqualNoCase(name, u"Random")) return SampleRamp(*MakeRandomRamp());
  if (EqualNoCase(name, u"NDVI")) return BuildColormapFromRgbTable(ndviTable);
  if (EqualNoCase(name, u"NDVI2")) return BuildColormapFromControlPoints(ndvi2Points);
  if (EqualNoCase(name, u"NDVI3")) return BuildColormapFromRgbTable(ndvi3Table);
  // Must stay above the call of CreateRampByName, which knows a ramp of the same name with other
  // colours.
  if (EqualNoCase(name, u"Elevation")) return BuildColormapFromControlPoints(elevationPoints);
  if (EqualNoCase(name, u"Gray")) return BuildColormapFromControlPoints(grayPoints);
  if (EqualNoCase(name, u"Hillshade"))
    return SampleRamp(*MakeMultipartRamp({std::begin(hillshadeParts), std::end(hillshadeParts)}));
  ComPtr<IColorRamp> ramp;
  // The error code is dropped here, so callers recognise an unknown name by the empty result.
  return Succeeded(CreateRampByName(name, ramp)) ? SampleRamp(*ramp) : std::vector<ColourEntry>();
}

}  // namespace tovi
