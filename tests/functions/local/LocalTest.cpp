// Masks, transposed bits, converted units and anomalies. Expected values are computed by hand; tests/render/local.py
// compares them with numpy.
#include <limits>
#include <numbers>

#include "platform/host/geometry/Units.h"
#include "platform/host/tables/MemoryTable.h"
#include "platform/names/Names.h"
#include "platform/toolkit/kernels/CommonGrid.h"
#include "tests/functions/display/OneRow.h"

namespace tovi::test {
namespace {

// NaN is a value that a pixel can have, as opposed to `hole`, which stands for a missing pixel.
// Expected values use both, so they are not interchangeable.
constexpr double nan = std::numeric_limits<double>::quiet_NaN(), infinity = std::numeric_limits<double>::infinity();

// Makes one band with a column per value, so the input and the expected values of a case can be
// compared by position.
ComPtr<Raster> Row(rstPixelType type, const Values& values) {
  return MakeRaster({.columns = static_cast<std::int32_t>(values.size()), .rows = 1, .type = type, .bands = {values}});
}
Variant Positions(std::initializer_list<std::int32_t> list) {
  return MakeLongArray(std::span(list.begin(), list.size()));
}

// Gives the last member of Case a readable name in the list of cases.
constexpr bool typeIsRequested = true;
// One call of a function on a single row of pixels. `more` holds the arguments besides Raster,
// which the test adds itself.
struct Case {
  const char* what;
  const char* function;
  rstPixelType type;
  Values input;
  Named more;
  // Has two roles: it is the expected type of the output, and with isTypeRequested also the type
  // that the host asks for.
  rstPixelType outputType;
  Values expected;
  bool isTypeRequested = false;  // by the host; otherwise, the function chooses the output's type
};

class Local : public ::testing::TestWithParam<Case> {};

// Builds the function by hand instead of calling Apply, because a host's request for a pixel type
// has to be made on the function object before the dataset exists.
TEST_P(Local, Computes) {
  const Case& c = GetParam();
  Named arguments{{u"Raster", ValueOf(Row(c.type, c.input))}};
  arguments.insert(arguments.end(), c.more.begin(), c.more.end());
  const auto function = CreateFunction(c.function);
  // Must come before MakeFunctionDataset, which settles the output's type. Without a request, the
  // type that is compared below is the function's own choice.
  if (c.isTypeRequested) function->put_PixelType(c.outputType);
  ComPtr<BasicRasterDataset> dataset;
  // Stops here on failure, as the lines below use the dataset. The error text is added because the
  // code alone rarely tells which argument was wrong.
  ASSERT_EQ(MakeFunctionDataset(function, CreateArguments(c.function, arguments), dataset), S_OK)
      << c.what << ToUtf8(ErrorText());
  const auto output = dataset->FullRaster();
  EXPECT_EQ(output->view.pixelType, c.outputType) << c.what;
  SCOPED_TRACE(c.what);
  ExpectConsistentReads(output);
  ExpectValues(Read(output), c.expected);
}

constexpr char mask[] = "ApplyMaskFunction", bits[] = "TransposeBitsFunction", units[] = "UnitConversionFunction";

Named MaskOf(rstPixelType type, const Values& values) { return {{u"MaskRaster", ValueOf(Row(type, values))}}; }
// Takes Variants because a unit can be given as a number or as a name, and the cases use both.
Named Units(Variant from, Variant to) { return {{u"FromUnit", std::move(from)}, {u"ToUnit", std::move(to)}}; }

// Bits 4, 5 and 6 are all set in 112, which gives 7. In 80, bit 5 is missing, which gives 5, and
// 65423 has none of the three. For unit conversions to whole numbers, -40 °C is -40 °F, and -40 +
// 0.5 is truncated to -39. 1 km is 1000 m, of which U8 keeps 1000 - 3 × 256 = 232. ApplyMask
// limits such numbers instead, so 300 becomes 255. Tests are named by index because the
// descriptions contain characters that names of tests cannot have.
INSTANTIATE_TEST_SUITE_P(
    Functions, Local,
    ::testing::Values(
        Case{"zero masks, NaN does not",
             mask,
             rstU8,
             {1, 2, 3, 4, 5, hole},
             MaskOf(rstF32, {0.1, 0, -0.0, nan, hole, 1}),
             rstU8,
             {1, hole, hole, 4, hole, hole}},
        Case{"masked pixels are limited to the output's type",
             mask,
             rstF64,
             {254.4, 254.5, 300, -1, nan},
             MaskOf(rstU8, {1, 1, 1, 1, 1}),
             rstU8,
             {254, 255, 255, 0, hole},
             typeIsRequested},
        Case{"halves are rounded upwards",
             mask,
             rstF64,
             {-2.5, 2.5, -infinity},
             MaskOf(rstU8, {1, 1, 1}),
             rstS16,
             {-2, 3, -32768},
             typeIsRequested},

        Case{"the lowest bit", bits, rstU16, {6, 7, hole}, {}, rstU16, {0, 1, hole}},
        Case{"a field of bits",
             bits,
             rstU16,
             {112, 80, 65423},
             {{u"InputBitPositions", Positions({4, 5, 6})}},
             rstU8,
             {7, 5, 0},
             typeIsRequested},
        Case{"Invert gives 1 if no bit is set",
             bits,
             rstU8,
             {80, 0, hole},
             {{u"InputBitPositions", u"4 6"}, {u"ConstantFillCheck", false}, {u"Invert", u"True"}},
             rstU8,
             {0, 1, hole}},
        Case{"bits beyond a signed type equal the sign",
             bits,
             rstS8,
             {-128, 127},
             {{u"InputBitPositions", Positions({9})}},
             rstS8,
             {1, 0}},
        Case{"bits beyond an unsigned type are 0",
             bits,
             rstU8,
             {128},
             {{u"InputBitPositions", Positions({9})}},
             rstU8,
             {0}},
        Case{"positions repeat after 32 bits",
             bits,
             rstU32,
             {2, 2147483648.0, 1},
             {{u"InputBitPositions", Positions({33, -1})}},
             rstU32,
             {1, 2, 0}},
        Case{"bits beyond the output are lost",
             bits,
             rstU8,
             {1},
             {{u"OutputBitPositions", Positions({9})}, {u"ConstantFillValue", 15}},
             rstU8,
             {15}},
        Case{"no bits leave the constant",
             bits,
             rstU16,
             {1},
             {{u"InputBitPositions", Positions({})}, {u"ConstantFillValue", -1}},
             rstU16,
             {65535}},
        Case{"bits are put into another raster, of which U8 keeps the low byte",
             bits,
             rstS16,
             {1, 0, 1},
             {{u"ConstantFillCheck", false}, {u"FillRaster", ValueOf(Row(rstS16, {300, 301, hole}))}},
             rstU8,
             {45, 44, hole},
             typeIsRequested},
        Case{"FillRaster needs ConstantFillCheck=false",
             bits,
             rstS16,
             {1},
             {{u"FillRaster", ValueOf(Row(rstS16, {300}))}},
             rstS16,
             {1}},

        Case{"by default, metres become feet", units, rstU8, {0, 1, hole}, {}, rstF64, {0, 1 / 0.3048, hole}},
        Case{"knots", units, rstU8, {1}, Units(u"Knots", u"m/s"), rstF64, {0.514444}},
        Case{"boiling water: the offset is rounded to -17.777778",
             units,
             rstF32,
             {212},
             Units(u"fahrenheit", u"CELSIUS"),
             rstF64,
             {99.99999977777779}},
        Case{"0.5 is added before truncation, also below zero",
             units,
             rstS16,
             {100, -40},
             Units(toviCelsius, toviFahrenheit),
             rstS16,
             {212, -39},
             typeIsRequested},
        Case{"numbers outside the pixel type wrap",
             units,
             rstU16,
             {1, 2},
             Units(toviKilometers, toviMeters),
             rstU8,
             {232, 208},
             typeIsRequested},
        Case{"equal units, even if their code is unknown",
             units,
             rstS16,
             {-7, hole},
             Units(105, u"105"),
             rstS16,
             {-7, hole}},
        Case{"intensities", units, rstU16, {3, 0}, Units(toviAmplitude, toviIntensity), rstF64, {9, 0}},
        Case{"in decibels zero has no value",
             units,
             rstU16,
             {10, 0},
             Units(toviAmplitude, toviIntensityDB),
             rstF64,
             {20, hole}},
        Case{"from decibels", units, rstS8, {20, 0}, Units(toviIntensityDB, toviAmplitude), rstF64, {10, 1}},
        Case{"among decibels", units, rstU8, {10, 0}, Units(toviAmplitudeDB, toviIntensityDB), rstF64, {20, 0}},
        Case{"roots of negative numbers", units, rstS8, {-1}, Units(toviIntensity, toviAmplitude), rstF64, {nan}}),
    [](const auto& test) { return std::to_string(test.index); });

TEST(ApplyMaskTest, TakesTheFirstBandOfTheMaskForEveryBand) {
  const auto image = MakeRaster({.columns = 2, .rows = 1, .bands = {{1, 2}, {3, 4}, {5, 6}}});
  // The first band differs from the others, so pairing the third band of the image with that of
  // the mask would give 5 and a hole.
  const auto masks = MakeRaster({.columns = 2, .rows = 1, .bands = {{0, 1}, {1, 0}, {1, 0}}});
  const auto masked = Apply(mask, {{u"Raster", ValueOf(image)}, {u"MaskRaster", ValueOf(masks)}});
  ExpectValues(Read(masked, 2), {hole, 6});
  // Choosing bands of the output must not choose bands of the mask: the third band is still masked
  // by the first one.
  const std::int32_t last[] = {2};
  ExpectValues(Read(masked->WithBands(last)), {hole, 6});
}

TEST(ApplyMaskTest, AMaskedCellMasksAllPixelsInside) {
  // Each cell of the mask is two pixels wide. The 0 removes 1 and 2, and the 1 keeps 3 and 4.
  const auto coarse = MakeRaster({.columns = 2, .rows = 1, .type = rstF32, .bands = {{0, 1}}, .cellSize = 2});
  const auto masked = Apply(mask, {{u"Raster", ValueOf(Row(rstU8, {1, 2, 3, 4}))}, {u"MaskRaster", ValueOf(coarse)}});
  ExpectValues(Read(masked), {hole, hole, 3, 4});
}

TEST(ApplyMaskTest, KeepsWholeCellsFromTheUpperLeftCorner) {
  const auto image = Row(rstU8, {1, 2, 3, 4});
  // The common area is 0 to 2.4 or 0 to 2.5, which is rounded to 2 or 3 cells of the first raster.
  // The right edge moves to a whole cell, and the left one stays at 0.
  for (const auto& [width, columns] : {std::pair{2.4, 2}, std::pair{2.5, 3}}) {
    // A single pixel that is stretched to the width. Its value does not matter, since the test
    // looks at the grid alone.
    const auto narrow =
        MakeMemoryDataset({{0, -1, width, 0}, 1, 1, nullptr}, PixelBlock::Create(1, 1, 1, rstU8))->FullRaster();
    const auto masked = Apply(mask, {{u"Raster", ValueOf(image)},
                                     {u"MaskRaster", ValueOf(narrow)},
                                     {u"ExtentType", toviExtentIntersection},
                                     {u"CellsizeType", toviCellsizeFirst}});
    const Grid& grid = masked->view.grid;
    EXPECT_EQ(grid.columns, columns);
    EXPECT_EQ(grid.extent.xmin, 0);
    EXPECT_EQ(grid.extent.xmax, columns);
  }
}

TEST(TransposeBitsTest, KeepsResultsThatEqualTheNoDataValueOfTheInput) {
  const auto flags = Row(rstU8, {1, 2, hole});
  // Makes the first pixel missing. Bit 1 of the second one, 2, gives 1, the very number that marks
  // missing pixels in the input. It must remain a valid result, so the output cannot take over the
  // input's NoData value.
  flags->view.noData = 1.0;
  const auto output = Apply(bits, {{u"Raster", ValueOf(flags)}, {u"InputBitPositions", Positions({1})}});
  ExpectValues(Read(output), {hole, 1, hole});
}

TEST(TransposeBitsTest, WarnsOfArgumentsWithoutEffect) {
  const Variant flags = ValueOf(Row(rstU8, {1}));
  // Adds the arguments to a raster without fault, so a warning can come from nothing but the
  // arguments.
  const auto warnings = [&](const Named& more) {
    Named all{{u"Raster", flags}};
    all.insert(all.end(), more.begin(), more.end());
    return one_row::WarningsOf(bits, all);
  };
  EXPECT_NE(warnings({{u"Invert", true}}).find("Invert does nothing"), std::string::npos);
  EXPECT_NE(warnings({{u"FillRaster", flags}}).find("FillRaster does nothing"), std::string::npos);
  // With ConstantFillCheck=false, both arguments are accepted without a warning, also together.
  EXPECT_EQ(warnings({{u"FillRaster", flags}, {u"Invert", true}, {u"ConstantFillCheck", false}}), "");
}

TEST(TransposeBitsTest, WarnsOfLostBits) {
  // By default no output type is requested, so the function chooses one for the U8 input.
  const auto hasWarning = [](const Named& bit, rstPixelType outputType = rstUnknown) {
    return !one_row::WarningsOf(bits, one_row::With({{u"Raster", ValueOf(Row(rstU8, {1}))}}, bit), outputType).empty();
  };
  // U8 has the bits 0 to 7. Bit 8 is lost there but fits if U16 is requested. The constant 256
  // needs a ninth bit as well, whereas -1 is accepted as a way to set all bits.
  EXPECT_TRUE(hasWarning({{u"OutputBitPositions", Positions({8})}}));
  EXPECT_FALSE(hasWarning({{u"OutputBitPositions", Positions({7})}}));
  EXPECT_FALSE(hasWarning({{u"OutputBitPositions", Positions({8})}}, rstU16));
  EXPECT_TRUE(hasWarning({{u"ConstantFillValue", 256}}));
  EXPECT_FALSE(hasWarning({{u"ConstantFillValue", -1}}));
}

// Bit 0 of each band goes into a copy of the fill values 16 and 32: the bits 1 and 0 give 17 and
// 32, and 0 and 1 give 16 and 33. If the second band started from the result of the first, it
// would begin with 17.
TEST(TransposeBitsTest, EachBandPutsItsBitsIntoTheSameFillRaster) {
  const auto flags = MakeRaster({.columns = 2, .rows = 1, .type = rstU8, .bands = {{1, 0}, {0, 1}}});
  const auto output = Apply(
      bits,
      {{u"Raster", ValueOf(flags)}, {u"ConstantFillCheck", false}, {u"FillRaster", ValueOf(Row(rstU8, {16, 32}))}});
  ExpectValues(Read(output, 0), {17, 32});
  ExpectValues(Read(output, 1), {16, 33});
}

TEST(TransposeBitsTest, PassesOnARasterThatIsGivenInsteadOfArguments) {
  // The default bit of 513 would be 1, so an output of 513 shows that the function has passed the
  // raster on without computing.
  const auto raster = Row(rstU16, {513, 7, hole});
  ComPtr<BasicRasterDataset> dataset;
  ASSERT_EQ(MakeFunctionDataset(CreateFunction(bits), raster->Identity(), dataset), S_OK);
  ExpectValues(Read(dataset->FullRaster()), {513, 7, hole});
}

TEST(UnitConversionTest, KnowsTheUnitOfAConvertedRaster) {
  const auto raster = Row(rstF64, {0});
  const auto fahrenheit =
      Apply(units, {{u"Raster", ValueOf(raster)}, {u"FromUnit", toviCelsius}, {u"ToUnit", toviFahrenheit}});
  // The unit is recorded twice, under different names: as a property of the whole raster and, in
  // another spelling, for the band.
  EXPECT_EQ(To<String>(fahrenheit->Property(c_name_Unit)), u"Fahrenheit");
  EXPECT_EQ(To<String>(fahrenheit->BandProperty(c_name_ValueUnit, 0)), u"degree_Fahrenheit");
  // FromUnit 0 stands for the unit that the raster declares, here the one that the previous
  // conversion has recorded. Leaving FromUnit out, as in the last conversion, has the same effect.
  const auto kelvin = Apply(units, {{u"Raster", ValueOf(fahrenheit)}, {u"FromUnit", 0}, {u"ToUnit", u"Kelvin"}});
  ExpectValues(Read(kelvin), {273.15}, 1e-12);
  ExpectValues(Read(Apply(units, {{u"Raster", ValueOf(kelvin)}, {u"ToUnit", u"Celsius"}})), {0}, 1e-12);
}

// Returns the raster with these units of its bands.
Variant WithUnits(const Variant& raster, std::initializer_list<const char16_t*> unitsOfBands) {
  // The identity function gives the raster a dataset of its own, so tests can derive several
  // inputs with different units from one plain raster.
  const auto input = Apply("IdentityFunction", {{u"Raster", raster}});
  std::int32_t band = 0;
  // Units belong to the bands in the order of the list. Bands beyond its end stay without one.
  // EXPECT is used because ASSERT cannot stand in a function that returns a value.
  for (const char16_t* unit : unitsOfBands)
    EXPECT_EQ(input->view.Dataset()->SetBandProperty(c_name_ValueUnit, band++, Variant(unit)), S_OK);
  return ValueOf(input);
}

TEST(UnitConversionTest, WarnsWhichUnitItAssumes) {
  const auto warningsFor = [](const Variant& raster, const char16_t* from, const char16_t* to) {
    Named values{{u"Raster", raster}, {u"ToUnit", to}};
    // A null `from` leaves the argument out, which is not the same as passing an empty name.
    if (from) values.emplace_back(u"FromUnit", from);
    return one_row::WarningsOf(units, values);
  };
  const Variant plain = ValueOf(Row(rstF64, {1}));
  EXPECT_NE(warningsFor(plain, nullptr, u"Feet").find("count as metres"), std::string::npos);
  EXPECT_EQ(warningsFor(plain, u"Meters", u"Feet"), "");
  // A contradiction can lie in the kind of unit (K and metres) or within one kind (K and Celsius).
  // "mm/day" agrees with millimetres because the time part is not compared, and "fathom" is not
  // known here, so it cannot contradict.
  for (const auto& [declared, from, to, isContradicted] : {std::tuple{u"K", u"Meters", u"Feet", true},
                                                           {u"K", u"Celsius", u"Fahrenheit", true},
                                                           {u"cm s-1", u"MetersPerSecond", u"Knots", true},
                                                           {u"K", u"Kelvin", u"Celsius", false},
                                                           {u"mm/day", u"Millimeters", u"Inches", false},
                                                           {u"fathom", u"Meters", u"Feet", false}}) {
    const std::string warning = warningsFor(WithUnits(plain, {declared}), from, to);
    EXPECT_EQ(warning.find("'" + ToUtf8(declared) + "'") != std::string::npos, isContradicted) << warning;
    // Also rules out other warnings in the cases without a contradiction.
    EXPECT_EQ(warning.empty(), !isContradicted) << warning;
  }
}

// Wind speeds without a unit, their direction, and a pressure.
TEST(UnitConversionTest, AGivenUnitDoesNotApplyToBandsWithAnotherOne) {
  const Variant wind = ValueOf(MakeRaster({1, 1, rstF64, {{10}, {30}, {1000}}}));
  const Variant input = WithUnits(wind, {u"", u"degree", u"Pa"});
  // FromUnit fills in for the first band, whose unit is empty. The direction and the pressure
  // declare units of other kinds, so their numbers and units stay as they are.
  const auto output = Apply(units, {{u"Raster", input}, {u"FromUnit", u"MetersPerSecond"}, {u"ToUnit", u"Knots"}});
  ExpectValues(Read(output, 0), {10 / 0.514444}, 1e-9);
  ExpectValues(Read(output, 1), {30});
  ExpectValues(Read(output, 2), {1000});
  EXPECT_EQ(To<String>(output->BandProperty(c_name_ValueUnit, 1)), u"degree");
}

// 15000 × 0.02 K.
TEST(UnitConversionTest, ConvertsUnpackedValues) {
  const Variant packed = WithUnits(ValueOf(Row(rstU16, {15000})), {u"K"});
  // Scale and offset are set on the dataset behind the raster, where the function looks for them.
  // The stored 15000 then counts as 300 K, which is 26.85 °C. Taken as kelvins directly, it would
  // give 14726.85.
  const auto dataset = ObjectOf<IUnknown>(packed).Query<Raster>()->view.Dataset();
  EXPECT_EQ(dataset->SetBandProperty(c_name_ValueScale, 0, Variant(0.02)), S_OK);
  EXPECT_EQ(dataset->SetBandProperty(c_name_ValueOffset, 0, Variant(0.0)), S_OK);
  ExpectValues(Read(Apply(units, {{u"Raster", packed}, {u"ToUnit", u"Celsius"}})), {26.85}, 1e-4);
}

TEST(KeptUnitsTest, SumsAndChoicesKeepTheUnitOfTheirInputs) {
  // `same` is a raster of its own with the unit of `rain`, and `plain` has no unit. The pixel
  // values are alike because this test compares units alone.
  const Variant plain = ValueOf(Row(rstF32, {1, 2})), rain = WithUnits(plain, {u"mm"}),
                same = WithUnits(plain, {u"mm"}), inches = WithUnits(plain, {u"in"}),
                heat = WithUnits(plain, {u"degC"}), dates = WithUnits(plain, {u"days since 2020-01-01"}),
                daily = WithUnits(plain, {u"mm/day"}), fluxes = WithUnits(plain, {u"kg m-2 s-1"}),
                energy = WithUnits(plain, {u"J m-2"});
  // Collects the rasters in an array object, the form in which functions with several inputs take
  // them.
  const auto list = [](std::initializer_list<Variant> rasters) {
    const ComPtr<IArray> all = MakeObjectArray();
    for (const Variant& raster : rasters) all->Add(ObjectOf<IUnknown>(raster));
    return Variant(all);
  };
  const auto formula = [&](const char16_t* text) -> Named {
    const String names[] = {u"A"};
    return {{u"Rasters", list({rain})}, {u"InputNames", MakeStringArray(names)}, {u"Expression", text}};
  };
  // An operand can be a plain number, which is why both are Variants.
  const auto arithmetic = [](const Variant& a, const Variant& b, const char16_t* operation) -> Named {
    return {{u"Raster", a}, {u"Raster2", b}, {u"Operation", operation}};
  };
  // Ranges are pairs of lower and upper bounds, with one output per pair. AllowUnmatched lets
  // values outside the ranges through. With {-9, 0} and {0}, low amounts become 0 and the others
  // remain millimetres; two ranges with the outputs 1 and 2 make classes instead, which have no
  // unit.
  const auto remap = [&](std::initializer_list<double> ranges, std::initializer_list<double> outputs) -> Named {
    return {{u"Raster", rain},
            {u"InputRanges", MakeDoubleArray(std::span(ranges.begin(), ranges.size()))},
            {u"OutputValues", MakeDoubleArray(std::span(outputs.begin(), outputs.size()))},
            {u"AllowUnmatched", true}};
  };
  constexpr std::int32_t relative = 1;  // method of ComputeChangeFunction
  // A unit is kept if the result is still an amount of the same kind. Sums of mm and inches have
  // no common unit, a product would be in square units, and adding 273.15 to °C makes kelvins. A
  // mosaic's Sum drops the unit of rates such as mm/day but keeps that of amounts such as J m-2;
  // its Mean keeps both kinds.
  const struct {
    const char* function;
    Named values;
    // An empty text means that the output declares no unit.
    const char16_t* unit;
  } cases[] = {{"ArithmeticFunction", arithmetic(rain, 1.0, u"Sum"), u"mm"},
               {"ArithmeticFunction", arithmetic(5.0, rain, u"Difference"), u"mm"},
               {"ArithmeticFunction", arithmetic(rain, same, u"Sum"), u"mm"},
               {"ArithmeticFunction", arithmetic(rain, inches, u"Sum"), u""},
               {"ArithmeticFunction", arithmetic(rain, plain, u"Sum"), u""},
               {"ArithmeticFunction", arithmetic(rain, same, u"Product"), u""},
               {"ArithmeticFunction", arithmetic(heat, 273.15, u"Sum"), u""},       // kelvins
               {"ArithmeticFunction", arithmetic(dates, 365, u"Difference"), u""},  // days of a year
               {"ArithmeticFunction", arithmetic(daily, daily, u"Sum"), u"mm/day"},
               {"RasterCalculatorFunction", formula(u"con(A < 0, 0.0, A)"), u"mm"},
               {"RasterCalculatorFunction", formula(u"abs(A - 3)"), u"mm"},
               {"RasterCalculatorFunction", formula(u"A * A"), u""},
               {"RasterCalculatorFunction", formula(u"A + A * A"), u""},
               {"RasterCalculatorFunction", formula(u"A > 1"), u""},
               {"MosaicRastersFunction", {{u"Rasters", list({rain, same})}, {u"MosaicType", u"Sum"}}, u"mm"},
               {"MosaicRastersFunction", {{u"Rasters", list({rain, inches})}, {u"MosaicType", u"Sum"}}, u""},
               {"MosaicRastersFunction", {{u"Rasters", list({daily, daily})}, {u"MosaicType", u"Sum"}}, u""},
               {"MosaicRastersFunction", {{u"Rasters", list({fluxes, fluxes})}, {u"MosaicType", u"Sum"}}, u""},
               {"MosaicRastersFunction", {{u"Rasters", list({energy, energy})}, {u"MosaicType", u"Sum"}}, u"J m-2"},
               {"MosaicRastersFunction", {{u"Rasters", list({daily, daily})}, {u"MosaicType", u"Mean"}}, u"mm/day"},
               {"MergeRastersFunction", {{u"Rasters", list({rain, same})}, {u"MosaicOperator", u"Sum"}}, u"mm"},
               {"ComputeChangeFunction", {{u"Raster", rain}, {u"Raster2", same}}, u"mm"},
               {"ComputeChangeFunction", {{u"Raster", rain}, {u"Raster2", same}, {u"Method", relative}}, u""},
               {"StatisticsFunction", {{u"Raster", rain}, {u"Type", u"StandardDeviation"}}, u"mm"},
               {"GradientFunction", {{u"Raster", rain}}, u"mm"},
               {"GradientFunction", {{u"Raster", rain}, {u"DenominatorUnit", u"CELLSIZE"}}, u""},
               {"RemapFunction", remap({-9, 0}, {0}), u"mm"},
               {"RemapFunction", remap({0, 1, 1, 9}, {1, 2}), u""}};
  for (const auto& [function, values, unit] : cases) {
    SCOPED_TRACE(function + (" " + std::to_string(&values - &cases[0].values)));
    EXPECT_EQ(To<String>(Apply(function, values)->BandProperty(c_name_ValueUnit, 0)), unit);
  }
  const auto feet = Apply(units, {{u"Raster", plain}, {u"FromUnit", u"Meters"}, {u"ToUnit", u"Feet"}});
  const auto area = Apply("ArithmeticFunction", arithmetic(ValueOf(feet), ValueOf(feet), u"Product"));
  // A product of feet is an area, so the unit that the conversion has recorded for the raster must
  // not be inherited.
  EXPECT_TRUE(IsEmpty(area->Property(c_name_Unit)));
}

// The first band is rain, not a temperature, and the unit of the third band is unknown.
TEST(UnitConversionTest, EachBandHasItsOwnUnit) {
  // The bands are declared as mm, K and nothing. Without FromUnit, a band is converted if its own
  // unit is of the same kind as the target: 300 K becomes 26.85 °C, and the others pass through
  // unchanged.
  const auto input = Apply("IdentityFunction", {{u"Raster", ValueOf(MakeRaster({1, 1, rstF32, {{1}, {300}, {-7}}}))}});
  EXPECT_EQ(input->view.Dataset()->SetBandProperty(c_name_ValueUnit, 0, Variant(u"mm")), S_OK);
  EXPECT_EQ(input->view.Dataset()->SetBandProperty(c_name_ValueUnit, 1, Variant(u"K")), S_OK);
  const auto output = Apply(units, {{u"Raster", ValueOf(input)}, {u"ToUnit", u"Celsius"}});
  ExpectValues(Read(output, 0), {1});
  ExpectValues(Read(output, 1), {26.85}, 1e-4);
  ExpectValues(Read(output, 2), {-7});
  EXPECT_EQ(To<String>(output->BandProperty(c_name_ValueUnit, 0)), u"mm");
  EXPECT_EQ(To<String>(output->BandProperty(c_name_ValueUnit, 1)), u"degree_Celsius");
  EXPECT_TRUE(IsEmpty(output->BandProperty(c_name_ValueUnit, 2)));
  // Within the same kind, a given FromUnit takes precedence over the declared unit: the 1 of the
  // first band counts as a metre, not as a millimetre, and gives 100 cm. The band in K is not a
  // length and stays 300.
  const Named lengths{{u"Raster", ValueOf(input)}, {u"FromUnit", u"Meters"}, {u"ToUnit", u"Centimeters"}};
  ExpectValues(Read(Apply(units, lengths), 0), {100});
  ExpectValues(Read(Apply(units, lengths), 1), {300});
}

TEST(UnitConversionTest, ReadsDeclaredUnitsInTheirUsualSpellings) {
  // Declares the unit on a single pixel of 254, which is 10 inches if it is in millimetres. This
  // makes many of the expected values round.
  const auto convert = [](const char16_t* declared, const char16_t* to) {
    const auto input = Apply("IdentityFunction", {{u"Raster", ValueOf(Row(rstF64, {254}))}});
    EXPECT_EQ(input->view.Dataset()->SetBandProperty(c_name_ValueUnit, 0, Variant(declared)), S_OK);
    return Apply(units, {{u"Raster", ValueOf(input)}, {u"ToUnit", to}});
  };
  // `value` is the converted 254, and `unit` is how the output declares its unit.
  struct Spelling {
    const char16_t *declared, *to;
    double value;
    const char16_t* unit;
  };
  // The time part of a rate is kept as it was written: "mm day-1" becomes "in day-1", and "mm/day"
  // becomes "in/day". Targets that are speeds themselves replace the whole unit, so "cm s-1"
  // becomes "knot". "Meters / 1000.000000" is a millimetre, and additions such as "w.e." or
  // "(NAVD88)" do not change the length.
  for (const auto& [declared, to, value, unit] : {
           Spelling{u"inch", u"Millimeters", 6451.6, u"mm"},
           {u"Metre", u"Centimeters", 25400, u"cm"},
           {u"kilometres", u"Meters", 254000, u"m"},
           {u"yard", u"Feet", 762, u"ft"},
           {u"US survey foot", u"Meters", 254 * 1200 / 3937.0, u"m"},
           {u"mm/day", u"Inches", 10, u"in/day"},
           {u"mm day-1", u"Inches", 10, u"in day-1"},
           {u"millimeters per hour", u"Inches", 10, u"in per hour"},
           {u"m sec**-1", u"FeetPerSecond", 254 / 0.3048, u"ft/s"},
           {u"mm s^-1", u"Centimeters", 25.4, u"cm s^-1"},
           {u"miles/hr", u"MetersPerSecond", 254 * 0.44704, u"m/s"},
           {u"mps", u"Knots", 254 / 0.514444, u"knot"},
           {u"cm s-1", u"Knots", 2.54 / 0.514444, u"knot"},
           {u"m of water equivalent", u"Centimeters", 25400, u"cm"},
           {u"mm w.e.", u"Centimeters", 25.4, u"cm"},
           {u"m w.eq.", u"Centimeters", 25400, u"cm"},
           {u"Meters / 1000.000000", u"Centimeters", 25.4, u"cm"},
           {u"in.", u"Centimeters", 645.16, u"cm"},
           {u"rain [cm]", u"Millimeters", 2540, u"mm"},
           {u"ft (NAVD88)", u"Inches", 3048, u"in"},
           {u"degrees Celsius", u"Kelvin", 527.15, u"K"},
           {u"\u2103", u"Kelvin", 527.15, u"K"},
           {u"degrees Kelvin", u"Celsius", -19.15, u"degree_Celsius"},
       }) {
    SCOPED_TRACE(ToUtf8(declared));
    const auto output = convert(declared, to);
    ExpectValues(Read(output), {value}, 1e-9);
    EXPECT_EQ(To<String>(output->BandProperty(c_name_ValueUnit, 0)), unit);
  }
  // A plain "dB" does not say of what. It is accepted as the unit of IntensityDB, and the number
  // stays the same.
  ExpectValues(Read(convert(u"dB", u"IntensityDB")), {254});
}

// A wave of 299792458 / 5.4e9 m travels there and back, so a full turn of the phase is half a wavelength.
TEST(UnitConversionTest, ComputesTheWavelengthOfARadarFromItsFrequency) {
  // One full turn of the phase. The wavelength is about 0.0555 m, so the result is about -0.0278
  // m: a growing phase counts as negative displacement.
  const auto phase = Apply("IdentityFunction", {{u"Raster", ValueOf(Row(rstF64, {2 * std::numbers::pi}))}});
  // No wavelength is passed, so this property is its sole source. Without it, the conversion fails
  // with E_NO_WAVELENGTH, as LocalTest checks.
  EXPECT_EQ(phase->view.Dataset()->SetProperty(u"SAR_Product_RadarFrequency", Variant(5.4e9)), S_OK);
  Named arguments = Units(toviRadians, toviDisplacement);
  arguments.emplace_back(u"Raster", ValueOf(phase));
  ExpectValues(Read(Apply(units, arguments)), {-299792458 / 5.4e9 / 2}, 1e-9);
}

TEST(UnitConversionTest, UsesTheAmplitudeOfComplexNumbers) {
  const auto block = PixelBlock::Create(2, 1, 1, rstComplexS16);
  // Pairs of a real and an imaginary part: 3 + 4i and -5 - 12i, with the amplitudes 5 and 13. Two
  // pixels therefore need four numbers.
  const std::int16_t parts[] = {3, 4, -5, -12};
  std::copy_n(parts, 4, block->Pixels<std::int16_t>(0));
  const auto raster = MakeMemoryDataset({{0, 0, 2, 1}, 2, 1, nullptr}, block)->FullRaster();
  const auto intensity =
      Apply(units, {{u"Raster", ValueOf(raster)}, {u"FromUnit", toviAmplitude}, {u"ToUnit", toviIntensity}});
  ExpectValues(Read(intensity), {25, 169}, 1e-13);
  // Equal units need no conversion, so the output stays complex, even for toviAmplitude. The
  // amplitude is taken only when real numbers are requested.
  for (const std::int32_t unit : {toviAmplitude, toviIntensityDB, toviComplex}) {
    const auto same = Apply(units, {{u"Raster", ValueOf(raster)}, {u"FromUnit", unit}, {u"ToUnit", unit}});
    EXPECT_EQ(same->view.pixelType, rstComplexS16);
    ExpectValues(Read(ComputedInType(same, rstF32)), {5, 13});
  }
}

TEST(UnitConversionTest, EqualUnitsKeepWholeNumbersAndRoundFractionsLikeOtherConversions) {
  // Fractions get 0.5 and are then truncated: 2.6 gives 3, and -1.7 gives -1.2 and thus -1. In U8,
  // 255.6 reaches 256 and wraps to 0, and -2 becomes -1 and wraps to 255. Whole numbers must skip
  // this step, or -40 would become -39.
  const struct {
    rstPixelType inputType, requestedType;
    Values input, expected;
  } cases[] = {{rstS16, rstS16, {-40, 7}, {-40, 7}},
               {rstS16, rstS32, {-40, 7}, {-40, 7}},
               {rstF32, rstS16, {2.6, -1.7}, {3, -1}},
               {rstF32, rstU8, {255.6, -2}, {0, 255}}};
  for (const auto& [inputType, requestedType, input, expected] : cases) {
    const auto same = ComputedInType(
        Apply(units,
              {{u"Raster", ValueOf(Row(inputType, input))}, {u"FromUnit", toviCelsius}, {u"ToUnit", toviCelsius}}),
        requestedType);
    // Reads directly into a block of the requested type, so that the raw converted numbers are
    // compared, and then wraps the block in a dataset for ExpectValues.
    const auto block = PixelBlock::Create(2, 1, 1, requestedType);
    ASSERT_EQ(same->Read(0, 0, *block), S_OK);
    ExpectValues(Read(MakeMemoryDataset(same->view.grid, block)->FullRaster()), expected);
  }
}

// ---- anomalies

// One pixel of 5 among ones.
const Picture spot{.columns = 3, .rows = 3, .bands = {{1, 1, 1, 1, 5, 1, 1, 1, 1}}};

// The numbers are the values of DetectionMethod. The third one belongs to neither method and is
// used to check how the function treats it.
constexpr std::int32_t rxd = 0, utd = 1, unknownMethod = 2;
// Without a global mean, a pixel is compared with the mean of its neighbourhood.
constexpr std::nullopt_t localMean = std::nullopt;

// Returns the score of the pixel in the centre, which has index 4 of 9, or NaN if the output has
// no value there.
double ScoreOfSpot(std::int32_t method, std::optional<double> globalMean, double threshold = 0) {
  Named arguments{{u"Raster", ValueOf(MakeRaster(spot))}, {u"KernelSize", 3}, {u"DetectionMethod", method}};
  // MeanVec holds the mean of the band, followed by the threshold. Without a global mean, the
  // first number is a placeholder, and ComputeGlobalMean is false.
  const double numbers[] = {globalMean.value_or(0), threshold};
  arguments.push_back({u"MeanVec", MakeDoubleArray(numbers)});
  arguments.push_back({u"ComputeGlobalMean", globalMean.has_value()});
  return Read(Apply("AnomalyDetectionFunction", arguments))[4].value_or(nan);
}

TEST(AnomalyDetectionTest, ScoresAPixel) {
  // The neighbourhood has the mean 13/9, this pixel deviates by 32/9, and the scatter (the sum of squared deviations)
  // is 128/9.
  EXPECT_NEAR(ScoreOfSpot(rxd, localMean), 8 / 9.0, 1e-6);
  // This method multiplies (1 - mean) by the deviation: -4/9 × 32/9, divided by 128/9, is -1/9.
  // The other one squares the deviation, which gives 1024/81 divided by 128/9, or 8/9.
  EXPECT_EQ(ScoreOfSpot(utd, localMean), 0);             // -1/9; scores below 0 become 0
  // The global mean replaces the local one in the deviation but not in the scatter: 4 × 4 divided
  // by 128/9 is 1.125.
  EXPECT_EQ(ScoreOfSpot(rxd, 1.0), 1);                   // 1.125
  EXPECT_NEAR(ScoreOfSpot(utd, 0.5), 81 / 512.0, 1e-6);  // (1 - 0.5) (5 - 0.5) / scatter
  EXPECT_EQ(ScoreOfSpot(rxd, -5.0), 1);                  // 7.03; scores above 1 become 1
  EXPECT_TRUE(std::isnan(ScoreOfSpot(rxd, -10.0)));      // 15.8; from 10 × 13/9 on, they become NoData
  // An unknown method is not refused but scores 0.
  EXPECT_EQ(ScoreOfSpot(unknownMethod, localMean), 0);
  // Scores below the threshold become missing. 0 is less than 0.1 here, and 8/9 is less than 0.9
  // below.
  EXPECT_TRUE(std::isnan(ScoreOfSpot(unknownMethod, localMean, 0.1)));
  EXPECT_TRUE(std::isnan(ScoreOfSpot(rxd, localMean, 0.9)));
}

TEST(AnomalyDetectionTest, IgnoresMissingPixelsAndBadBands) {
  // With two pixels, the mean is 2, each deviates by 1, and the scatter is 2. A single pixel has no scatter.
  const auto raster = MakeRaster({.columns = 4, .rows = 1, .bands = {{1, 3, hole, 7}, {1, 1, 1, 1}}});
  // Bands count from 0, so this is the band with the values 1, 3 and 7.
  const std::int32_t first[] = {0};
  const auto scores = [](const ComPtr<Raster>& input) {
    return Read(Apply("AnomalyDetectionFunction", {{u"Raster", ValueOf(input)}, {u"KernelSize", 3}}));
  };
  // The hole is left out of both neighbourhoods that contain it. The last pixel has no other valid
  // neighbour, so its scatter is 0, and it scores 0 instead of dividing by zero.
  ExpectValues(scores(raster->WithBands(first)), {0.5, 0.5, hole, 0});
  ExpectValues(scores(raster), {0, 0, hole, 0});  // the second band has no scatter, so both together have none
  // Marks the second band, index 1, as bad. The scores must equal those of the first band alone,
  // so a bad band has to be left out before the scatter is computed.
  const auto marked = Apply("LabelBadBandsFunction", {{u"Raster", ValueOf(raster)}, {u"Bands", u"1"}});
  ExpectValues(scores(marked), {0.5, 0.5, hole, 0});
}

// The same deviations as in `spot`, but for values so large that squaring them would lose the deviations.
TEST(AnomalyDetectionTest, ScoresSmallDifferencesOfLargeNumbers) {
  // A float still holds 1e7 and 1e7 + 4 exactly, but their squares are near 1e14, where
  // neighbouring floats are more than 8 million apart. The scatter of about 14 would vanish, so
  // the expected score depends on subtracting a mean or similar value first.
  for (const double height : {1e3, 1e5, 1e7}) {
    Picture raised = spot;
    raised.type = rstF32;
    // The pixels can be dereferenced without a check because `spot` has no holes.
    for (auto& pixel : raised.bands[0]) *pixel += height;
    const auto scores =
        Apply("AnomalyDetectionFunction", {{u"Raster", ValueOf(MakeRaster(raised))}, {u"KernelSize", 3}});
    EXPECT_NEAR(Read(scores)[4].value_or(nan), 8 / 9.0, 1e-6) << height;
  }
}

// Two bands, with some pixels missing in only one of them. The scatter is summed up pixel by pixel here.
TEST(AnomalyDetectionTest, ComparesWithTheWholeNeighbourhood) {
  constexpr int columns = 9, rows = 8;
  Picture picture{.columns = columns, .rows = rows, .type = rstF32, .bands = {{}, {}}};
  for (int i = 0; i < columns * rows; ++i) {
    // The remainders spread holes and values irregularly over both bands. Different divisors keep
    // the bands from being proportional, in which case the determinant below would be 0.
    picture.bands[0].push_back(i % 11 == 4 ? hole : std::optional<double>(1000 + i * i % 17));
    picture.bands[1].push_back(i % 13 == 5 ? hole : std::optional<double>(500 + i * 7 % 23));
  }
  // An even size, an odd one, and one that covers the whole raster from any centre.
  for (const int size : {4, 5, 100}) {
    Values expected;
    for (int centre = 0; centre < columns * rows; ++centre) {
      double mean[2] = {}, scatter[2][2] = {}, count[2] = {}, rest[2];
      const auto eachAround = [&](const auto& take) {
        for (int i = 0; i < columns * rows; ++i) {
          // The window starts size / 2 before the centre. Size 5 covers -2 to 2, but size 4 covers
          // -2 to 1, so an even window reaches further to the left and upwards.
          const int dx = i % columns - centre % columns + size / 2, dy = i / columns - centre / columns + size / 2;
          if (dx >= 0 && dx < size && dy >= 0 && dy < size) take(static_cast<std::size_t>(i));
        }
      };
      // A missing value deviates by 0 and thus adds nothing to the scatter. The lambda reads
      // `mean` when it is called, so it gives deviations only after the sums have been divided by
      // the counts.
      const auto deviation = [&](std::size_t band, std::size_t i) {
        return picture.bands[band][i] ? *picture.bands[band][i] - mean[band] : 0;
      };
      eachAround([&](std::size_t i) {
        for (std::size_t band = 0; band < 2; ++band)
          if (picture.bands[band][i]) {
            mean[band] += *picture.bands[band][i];
            ++count[band];
          }
      });
      // Has to stand between the two passes: the first collects sums, the second needs means. Each
      // band is divided by its own count, as holes lie at different places.
      for (int band = 0; band < 2; ++band) mean[band] /= count[band];
      // The products are summed but not divided by the count. Dividing would multiply the
      // distances by the number of pixels.
      eachAround([&](std::size_t i) {
        for (std::size_t a = 0; a < 2; ++a)
          for (std::size_t b = 0; b < 2; ++b) scatter[a][b] += deviation(a, i) * deviation(b, i);
      });
      for (std::size_t band = 0; band < 2; ++band) rest[band] = deviation(band, static_cast<std::size_t>(centre));
      // Needed to invert the symmetric 2 × 2 scatter matrix. The distance below is the deviation
      // times this inverse times the deviation, written out.
      const double determinant = scatter[0][0] * scatter[1][1] - scatter[0][1] * scatter[1][0];
      // A pixel that is missing in one band has no score, although its value in the other band
      // still counts for its neighbours.
      const bool isValid =
          picture.bands[0][static_cast<std::size_t>(centre)] && picture.bands[1][static_cast<std::size_t>(centre)];
      const double distance = (rest[0] * rest[0] * scatter[1][1] - 2 * rest[0] * rest[1] * scatter[0][1] +
                               rest[1] * rest[1] * scatter[0][0]) /
                              determinant;
      // No limit to 1 is needed, unlike with a global mean: the centre is part of its own scatter,
      // so its distance cannot exceed 1.
      expected.push_back(isValid ? std::optional<double>(distance) : hole);
    }
    const auto output =
        Apply("AnomalyDetectionFunction", {{u"Raster", ValueOf(MakeRaster(picture))}, {u"KernelSize", size}});
    ExpectValues(Read(output), expected, 1e-5);
  }
}

// ---- all

TEST(LocalTest, FunctionsReadConsistently) {
  // Raster is left out of the lists because the loop adds the same kind of input to each case.
  const std::pair<const char*, Named> cases[] = {
      {mask, {{u"MaskRaster", ValueOf(MakeRandomRasterWithHoles(1, rstU8, /*seed=*/2))}}},
      {bits, {{u"InputBitPositions", Positions({1})}}},
      {units, {{u"FromUnit", toviCelsius}, {u"ToUnit", toviFahrenheit}}},
      {"AnomalyDetectionFunction", {{u"KernelSize", 3}, {u"DetectionMethod", rxd}}},
      {"AnomalyDetectionFunction", {{u"KernelSize", 5}, {u"DetectionMethod", utd}}},
      {"AnomalyDetectionFunction", {{u"KernelSize", 3}, {u"DetectionMethod", unknownMethod}}}};
  // Copies the case on purpose, since its arguments are extended while the list itself is
  // constant.
  for (auto [function, arguments] : cases) {
    SCOPED_TRACE(function);
    arguments.emplace_back(u"Raster", ValueOf(MakeRandomRasterWithHoles(2, rstU8)));
    ExpectConsistentReads(Apply(function, arguments));
  }
}

TEST(LocalTest, RefusesWhatCannotBeComputed) {
  // The same number in two types: the floating-point raster is for the refusal of TransposeBits,
  // which has no bits to take from it, and the U8 one keeps the type from being the reason
  // elsewhere.
  const Variant numbers = ValueOf(Row(rstF32, {1})), whole = ValueOf(Row(rstU8, {1}));
  const auto pressure = Apply("IdentityFunction", {{u"Raster", numbers}});
  // A pressure unit, for which no conversion exists here. Asking for inches must therefore fail
  // instead of treating the numbers as lengths.
  EXPECT_EQ(pressure->view.Dataset()->SetBandProperty(c_name_ValueUnit, 0, Variant(u"hPa")), S_OK);
  // Three input bits cannot be paired with two output bits, and three bands cannot use a fill
  // raster with two, although a fill raster with one band serves several. A misspelled unit is
  // refused and not taken as unknown, and the error code tells which of the two units was wrong.
  const struct {
    const char* function;
    Named arguments;
    HRESULT code;
  } cases[] = {
      {mask, {{u"Raster", whole}}, E_INVALIDARG},
      {mask, {{u"Raster", whole}, {u"MaskRaster", whole}, {u"ExtentType", u"widest"}}, E_INVALIDARG},
      {bits, {{u"Raster", numbers}}, E_NOTIMPL},
      {bits, {{u"Raster", whole}, {u"InputBitPositions", u"high"}}, E_INVALIDARG},
      {bits,
       {{u"Raster", whole}, {u"InputBitPositions", Positions({1, 2, 3})}, {u"OutputBitPositions", Positions({1, 2})}},
       E_FAIL},
      {bits,
       {{u"Raster", ValueOf(MakeRandomRasterWithHoles(3, rstU8))},
        {u"ConstantFillCheck", false},
        {u"FillRaster", ValueOf(MakeRandomRasterWithHoles(2, rstU8))}},
       E_BAND_COUNT},
      // The raster states no unit, or one that is not known here.
      {units, {{u"Raster", whole}, {u"FromUnit", 0}}, E_PENDING},
      {units, {{u"Raster", ValueOf(pressure)}, {u"ToUnit", u"Inches"}}, E_PENDING},
      {units, {{u"Raster", whole}, {u"FromUnit", u"Farenheit"}}, E_FROM_UNIT},
      // 150 is in no kind's range of codes. 2, 105, 203 and 1002 are unused codes within one.
      {units, {{u"Raster", whole}, {u"FromUnit", 150}, {u"ToUnit", 150}}, E_FROM_UNIT},
      {units, {{u"Raster", whole}, {u"FromUnit", 5}, {u"ToUnit", 150}}, E_TO_UNIT},
      {units, {{u"Raster", whole}, {u"FromUnit", 2}, {u"ToUnit", 5}}, E_LINEAR_UNIT},
      {units, {{u"Raster", whole}, {u"FromUnit", 104}, {u"ToUnit", 105}}, E_FAIL},
      {units, {{u"Raster", whole}, {u"FromUnit", toviCelsius}, {u"ToUnit", 203}}, E_FAIL},
      {units, {{u"Raster", whole}, {u"FromUnit", toviComplex}, {u"ToUnit", toviAmplitude}}, E_FAIL},
      {units, {{u"Raster", whole}, {u"FromUnit", toviRadians}, {u"ToUnit", 1002}}, E_FAIL},
      {units, {{u"Raster", whole}, {u"FromUnit", toviRadians}, {u"ToUnit", toviDisplacement}}, E_NO_WAVELENGTH},
      {"AnomalyDetectionFunction", {{u"Raster", whole}, {u"KernelSize", 0}}, E_INVALIDARG},
      {"AnomalyDetectionFunction", {{u"Raster", whole}, {u"KernelSize", u"2,5"}}, E_INVALIDARG},
      {"AnomalyDetectionFunction", {{u"Raster", whole}, {u"MeanVec", u"none"}}, E_INVALIDARG},
      {"AnomalyDetectionFunction", {{u"Raster", whole}, {u"ComputeGlobalMean", true}}, E_INVALIDARG},
  };
  ComPtr<BasicRasterDataset> dataset;
  // The index is printed because several cases share a function name.
  for (const auto& c : cases)
    EXPECT_EQ(Bind(c.function, c.arguments, dataset), c.code) << c.function << " " << &c - cases;
}

TEST(LocalTest, FunctionsOverOneRasterDoNotDisturbEachOther) {
  const auto input =
      MakeRaster({.columns = 4, .rows = 4, .type = rstU8, .bands = {{1, 2, 3, 4, 5, 6, 7, 8, 9, 8, 7, 6, 5, 4, 3, 2}}});
  // Its cells are 1.5 wide and start at x = 1, so they do not line up with those of `input`.
  // Functions that combine the two have to resample an input that others also read.
  const auto other =
      MakeRaster({.columns = 2, .rows = 2, .type = rstF32, .bands = {{1, 0, 2, 3}}, .left = 1, .cellSize = 1.5});
  const Variant value = ValueOf(input), coarse = ValueOf(other);
  // One raster appears in several roles, as the input, the mask and the fill raster, once even
  // twice in the same call.
  const std::pair<const char*, Named> functions[] = {
      {mask, {{u"Raster", value}, {u"MaskRaster", coarse}}},
      {mask,
       {{u"Raster", coarse},
        {u"MaskRaster", value},
        {u"CellsizeType", toviCellsizeLargest},
        {u"ExtentType", toviExtentUnion}}},
      {bits, {{u"Raster", value}, {u"ConstantFillCheck", false}, {u"FillRaster", value}}},
      {units, {{u"Raster", value}}},
      {"AnomalyDetectionFunction", {{u"Raster", value}, {u"KernelSize", 3}}},
  };
  // Keeps the outputs alive so that they exist side by side over the same inputs while later
  // functions are created and read.
  std::vector<ComPtr<Raster>> outputs;
  std::vector<Values> pixels;
  for (const auto& [function, arguments] : functions) {
    outputs.push_back(Apply(function, arguments));
    pixels.push_back(Read(outputs.back()));
  }
  // Reads again after the other functions have run. A function that wrote into a shared input, or
  // left its own state changed, would now give other pixels than the first time.
  for (std::size_t i = 0; i < outputs.size(); ++i) ExpectValues(Read(outputs[i]), pixels[i]);
}

}  // namespace
}  // namespace tovi::test
