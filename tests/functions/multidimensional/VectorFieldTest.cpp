/*
 * Tests the function that joins two components into a two-band vector field and converts between
 * u/v and magnitude/direction. Component builds each input as a one-row raster, Of and From put
 * the rasters and data types into named arguments, and Apply binds the function so that Read can
 * fetch a band of the result. Later tests chain the field with unit conversion, band extraction
 * and arithmetic, because these depend on the data type and units that the field declares.
 */
#include "platform/names/Names.h"
#include "tests/Cubes.h"
#include "tests/functions/display/OneRow.h"

namespace tovi::test::one_row {
namespace {

constexpr char function[] = "VectorFieldFunction";
constexpr const char16_t* untyped = nullptr;  // the raster does not declare what it contains

// The identity function supplies a dataset whose properties a test can set freely. The data type
// is set before the raster is made from the dataset. With a null dataType the property stays
// unset, which is how a test leaves the roles of the inputs undeclared.
ComPtr<Raster> Component(const char16_t* dataType, const Values& values, rstPixelType type = rstF64) {
  ComPtr<BasicRasterDataset> dataset;
  EXPECT_EQ(Bind("IdentityFunction", On(Line(type, {values})), dataset), S_OK);
  if (dataType) EXPECT_EQ(dataset->SetProperty(c_name_DataType, Variant(dataType)), S_OK);
  return dataset->FullRaster();
}

Named Of(const ComPtr<Raster>& first, const ComPtr<Raster>& second, const Named& more = {}) {
  return With({{u"Raster1", ValueOf(first)}, {u"Raster2", ValueOf(second)}}, more);
}
// In system 0, directions are clockwise from north. In system 1, they are counterclockwise from east.
Named From(const char16_t* input, const char16_t* output = u"", std::int32_t system = 0) {
  return {{u"InputDataType", input}, {u"OutputDataType", output}, {u"AngleReferenceSystem", system}};
}

// One row of the table below. Inputs and expected bands have the same length, and a hole marks a
// missing pixel in one band.
struct Case {
  const char* what;
  Named arguments;
  rstPixelType type;
  Values first, second;
  Values expectedFirst, expectedSecond;
};

// Two spellings of one unit, m/s and m s-1, must pass in silence, while a different unit must be
// named in the warning. If the input is magnitude and direction, the second raster is an angle:
// degrees are then expected beside m/s, but radians are not.
TEST(VectorField, WarnsOfComponentsInTwoUnits) {
  const auto wind = [](const char16_t* unit) {
    // A new component for each call keeps the unit of one raster from reaching another.
    const auto speed = Component(untyped, {3});
    EXPECT_EQ(speed->view.Dataset()->SetBandProperty(c_name_ValueUnit, 0, Variant(unit)), S_OK);
    return speed;
  };
  const Named toMagDir = From(c_value_Vector_UV, c_value_Vector_MagDir);
  EXPECT_EQ(WarningsOf(function, Of(wind(u"m/s"), wind(u"m s-1"), toMagDir)), "");
  EXPECT_NE(WarningsOf(function, Of(wind(u"m/s"), wind(u"knots"), toMagDir)).find("knots"), std::string::npos);
  const Named toUV = From(c_value_Vector_MagDir, c_value_Vector_UV);
  EXPECT_EQ(WarningsOf(function, Of(wind(u"m/s"), wind(u"degree"), toUV)), "");
  EXPECT_NE(WarningsOf(function, Of(wind(u"m/s"), wind(u"radians"), toUV)).find("radians"), std::string::npos);
}

TEST(VectorField, ConvertsPixelByPixel) {
  // The lower-case vector_uv must work like the capitalised names.
  const Named toMagDir = From(u"vector_uv", u"Vector_MagDir"), toUV = From(u"Vector_MagDir", u"Vector_UV");
  const double diagonal = std::sqrt(2.0);
  // With u = 3 and v = 4, the magnitude is 5 and the direction atan2(3, 4) = 36.87 degrees, which
  // integer output cuts to 36. The range starts at -90, so u = v = -1 gives 225 and not -135. In
  // system 1, an angle of 400 becomes 90 - 400 = -310, without wrapping. A conversion needs both
  // components, so a hole in one makes both results holes; without conversion the bands stay
  // independent.
  const Case cases[] = {
      {"magnitudes and compass directions, from -90 to 270",
       toMagDir,
       rstF64,
       {3, 0, -1, -1, -1, 1},
       {4, 0, 1, 0, -1, hole},
       {5, 0, diagonal, 1, diagonal, hole},
       {36.86989764584402, 90, -45, -90, 225, hole}},
      {"integers are truncated", toMagDir, rstS16, {3, 1, -1}, {4, 1, 1}, {5, 1, 1}, {36, 45, -45}},
      {"the largest unsigned integer is exact", toMagDir, rstU16, {0}, {65535}, {65535}, {0}},
      {"components", toUV, rstF64, {10, 10, hole}, {0, 90, 1}, {0, 10, hole}, {10, 0, hole}},
      {"components of arithmetic directions",
       From(u"Vector_MagDir", u"Vector_UV", /*system=*/1),
       rstF64,
       {10, 10},
       {0, 90},
       {10, 0},
       {0, 10}},
      {"arithmetic directions to geographic ones: 90 minus the angle",
       From(u"Vector_MagDir", u"", /*system=*/1),
       rstF32,
       {7, 8, 9},
       {30, 180, 400},
       {7, 8, 9},
       {60, -90, -310}},
      {"nothing to convert, each band has its own holes",
       From(u"Vector_MagDir"),
       rstU8,
       {1, hole},
       {hole, 4},
       {1, hole},
       {hole, 4}},
  };
  for (const Case& c : cases) {
    // Names the failing case, since all cases share the same expectations.
    SCOPED_TRACE(c.what);
    const auto output =
        Apply(function, Of(Component(untyped, c.first, c.type), Component(untyped, c.second, c.type), c.arguments));
    EXPECT_EQ(output->view.pixelType, c.type);
    // An assertion, because the reads below need the second band to exist.
    ASSERT_EQ(output->BandCount(), 2);
    ExpectValues(Read(output, 0), c.expectedFirst, 1e-12);
    ExpectValues(Read(output, 1), c.expectedSecond, 1e-12);
  }
}

// Binds the same function object twice with different pixel types. The magnitude of (1, 1) is
// 1.414: it must be 1 for the integers and keep its fraction for the doubles, so nothing about the
// type may remain from the first bind.
TEST(VectorField, ASecondBindUsesThePixelTypeOfItsInputs) {
  const auto bound = CreateFunction(function);
  const auto output = [&](rstPixelType type) {
    return Output(bound, CreateArguments(function, Of(Component(untyped, {1}, type), Component(untyped, {1}, type),
                                                      From(u"Vector_UV", u"Vector_MagDir"))));
  };
  ExpectValues(Read(output(rstS16)), {1});
  ExpectValues(Read(output(rstF64)), {std::sqrt(2.0)});
}

// A vector with u = 0 and v = -4 points south, at 180 degrees. A signed byte ends at 127, so the
// output cannot keep the input type here.
TEST(VectorField, DirectionsFromBytesAreFloats) {
  const auto output = Apply(function, Of(Component(untyped, {0}, rstS8), Component(untyped, {-4}, rstS8),
                                         From(u"Vector_UV", u"Vector_MagDir")));
  ExpectValues(Read(output, 1), {180}, 1e-5);
}

// If the same two-band raster is given twice, its first band serves as the first component and its
// second band as the second. With three bands the choice would be ambiguous, and the refusal names
// Raster2.
TEST(VectorField, OneRasterMayContainBothComponents) {
  const auto both = MakeRaster({1, 1, rstF32, {{3}, {4}}}), more = MakeRaster({1, 1, rstF32, {{3}, {4}, {5}}});
  ExpectValues(Read(Apply(function, Of(both, both, From(u"Vector_UV", u"Vector_MagDir"))), 1), {36.869896}, 1e-5);
  ExpectRefused(function, Of(more, more, From(u"Vector_UV", u"Vector_MagDir")), "Raster2");
  const auto field = Apply(function, Of(both, both, From(u"Vector_UV")));  // which declares its type
  // InputDataType is left out here, and the second input is a copy and not the same object. The
  // pair must still be read as the two bands of one field.
  const Named toMagDir{{u"OutputDataType", u"Vector_MagDir"}};
  ExpectValues(Read(Apply(function, Of(field, field->Copy(), toMagDir)), 1), {36.869896}, 1e-5);
}

// Speeds of 3 and 4 m/s give a magnitude of 5 m/s, or 5 / 0.514444 = 9.72 knots, while the
// direction must stay at 36.87 degrees. After the way back to components both bands are speeds, so
// both must be scaled to return to 3 and 4.
TEST(VectorField, ConversionToKnotsKeepsDirections) {
  const auto east = Component(u"Vector_U", {3}), north = Component(u"Vector_V", {4});
  for (const ComPtr<Raster>& part : {east, north}) {
    // The unit is given twice, in different words: for the band and for the whole dataset.
    EXPECT_EQ(part->view.Dataset()->SetBandProperty(c_name_ValueUnit, 0, Variant(u"m s-1")), S_OK);
    EXPECT_EQ(part->view.Dataset()->SetProperty(c_name_Unit, Variant(u"Meters per Second")), S_OK);
  }
  const auto field = Apply(function, Of(east, north, {{u"OutputDataType", u"Vector_MagDir"}}));
  const auto inKnots = Apply("UnitConversionFunction", {{u"Raster", ValueOf(field)}, {u"ToUnit", u"Knots"}});
  ExpectValues(Read(inKnots, 0), {5 / 0.514444}, 1e-9);
  ExpectValues(Read(inKnots, 1), {36.86989764584402}, 1e-9);
  const auto parts = Apply(function, Of(inKnots, inKnots, {{u"OutputDataType", u"Vector_UV"}}));
  const auto inMetres = Apply("UnitConversionFunction", {{u"Raster", ValueOf(parts)}, {u"ToUnit", u"m/s"}});
  ExpectValues(Read(inMetres, 0), {3}, 1e-9);
  ExpectValues(Read(inMetres, 1), {4}, 1e-9);
}

// The variable also contains directions, so only the band can have the unit of the speeds.
TEST(VectorField, SpeedsOfSeriesKeepTheirUnit) {
  const auto part = [](double value) {
    // Both days have the same value, so the series adds a time dimension without changing the
    // numbers.
    const ComPtr<Raster> day = Line(rstF64, {{value}}), series = MakeCube({day, day});
    const auto shown = Apply("IdentityFunction", {{u"Raster", ValueOf(series)}});
    EXPECT_EQ(shown->view.Dataset()->SetBandProperty(c_name_ValueUnit, 0, Variant(u"m s-1")), S_OK);
    return shown;
  };
  const auto field = Apply(function, Of(part(3), part(4), From(c_value_Vector_UV, c_value_Vector_MagDir)));
  // Takes the magnitudes out of the field. Their unit must come along, or the arithmetic below
  // could not compare it.
  const auto speeds = Apply("ExtractBandFunction", {{u"Raster", ValueOf(field)}, {u"BandIDs", u"0"}});
  const auto knots = Apply("UnitConversionFunction", {{u"Raster", ValueOf(speeds)}, {u"ToUnit", u"Knots"}});
  const auto difference = [&](const ComPtr<Raster>& first) {
    return Named{{u"Raster", ValueOf(first)}, {u"Raster2", ValueOf(speeds)}, {u"Operation", u"Difference"}};
  };
  // A difference between knots and m s-1 must name both units. Between equal units it must be
  // silent and keep the unit.
  EXPECT_NE(WarningsOf("ArithmeticFunction", difference(knots)).find("knot and m s-1"), std::string::npos);
  EXPECT_EQ(WarningsOf("ArithmeticFunction", difference(speeds)), "");
  EXPECT_EQ(To<String>(Apply("ArithmeticFunction", difference(speeds))->BandProperty(c_name_ValueUnit, 0)), u"m s-1");
}

// The mean of 359 and 1 would be 180, the opposite of both directions. A reduced read must
// therefore return one of the source directions.
TEST(VectorField, DoesNotAverageDirections) {
  const auto output =
      Apply(function, Of(Component(untyped, {1, 1}), Component(untyped, {359, 1}), From(u"Vector_MagDir")));
  // One column over an unchanged extent makes the read merge two pixels into one.
  output->view.grid.columns = 1;
  const double direction = Read(output, 1)[0].value();
  EXPECT_TRUE(direction == 359 || direction == 1) << direction;
  // Components may be averaged, but only after the conversion: the mean direction of 60 degrees
  // would give sin 60 = 0.87 instead of 0.75.
  const auto parts = Apply(function, Of(Component(untyped, {1, 1}), Component(untyped, {90, 30}),
                                        From(c_value_Vector_MagDir, c_value_Vector_UV)));
  parts->view.grid.columns = 1;
  ExpectValues(Read(parts, 0), {0.75}, 1e-6);  // the mean of 1 and 0.5, the sines of 90 and 30 degrees
}

// The declared types decide the roles, not the argument order. Here v comes first; taken in the
// given order, 4 and 3 would yield 53.13 degrees instead of 36.87.
TEST(VectorField, RecognisesItsInputsInEitherOrder) {
  const auto u = Component(u"Vector_U", {3}), v = Component(u"Vector_V", {4});
  // Both rounds share these arguments on purpose. Binding writes the detected type into
  // InputDataType, so the second round sees an explicit type next to rasters that are still in
  // reverse order.
  const auto arguments = CreateArguments(function, Of(v, u, {{u"OutputDataType", u"Vector_MagDir"}}));
  for (const char* time : {"first", "second"}) {
    SCOPED_TRACE(time);  // what the first Bind stores must not mislead the second one
    const auto output = Output(CreateFunction(function), arguments);
    ExpectValues(Read(output, 1), {36.86989764584402}, 1e-12);
    EXPECT_EQ(To<String>(output->Property(c_name_DataType)), c_value_Vector_MagDir);
    EXPECT_EQ(To<String>(output->BandProperty(c_name_BandName, 0)), c_value_Vector_Magnitude);
    EXPECT_EQ(To<String>(output->BandProperty(c_name_BandName, 1)), c_value_Vector_Direction);
    Variant kept;
    arguments->GetValue(u"InputDataType", &kept);
    EXPECT_EQ(To<String>(kept), c_value_Vector_UV);
  }
  const auto turned = Apply(function, Of(Component(u"Vector_Direction", {30}), Component(u"Vector_Magnitude", {7})));
  ExpectValues(Read(turned, 0), {7});
  // If neither raster declares a type, the first is taken as magnitude and the second as
  // direction.
  const auto plain = Apply(function, Of(Component(untyped, {1}), Component(untyped, {2})));
  EXPECT_EQ(To<String>(plain->Property(c_name_DataType)), c_value_Vector_MagDir);
  ExpectValues(Read(plain, 1), {2});
  // A u component and a magnitude do not form a pair. The refusals that follow cover unknown type
  // names and a missing second raster, and each must name the argument concerned.
  ExpectRefused(function, Of(u, Component(u"Vector_Magnitude", {1})), "InputDataType");
  ExpectRefused(function, Of(u, v, From(u"polar")), "InputDataType");
  ExpectRefused(function, Of(u, v, {{u"OutputDataType", u"polar"}}), "OutputDataType");
  ExpectRefused(function, {{u"Raster1", ValueOf(u)}}, "Raster2");
}

TEST(VectorField, ReadsConsistently) {
  const auto first = MakeRandomRasterWithHoles(2), second = MakeRandomRasterWithHoles(1, rstS16, /*seed=*/2);
  // Repeats the check of reads with empty types and with a conversion in either direction, on
  // inputs that contain holes.
  for (const Named& types : {From(u""), From(u"Vector_UV", u"Vector_MagDir"), From(u"Vector_MagDir", u"Vector_UV")})
    ExpectConsistentReads(Apply(function, Of(first, second, types)));
}

}  // namespace
}  // namespace tovi::test::one_row
