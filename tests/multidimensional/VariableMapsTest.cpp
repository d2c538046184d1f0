/*
 * Checks the conversion of maps from variable names to settings into nested variant arrays and
 * back. Each entry becomes one inner array that begins with the name, so a map survives the way
 * through a Variant. Reading replaces the contents of the target map, and it keeps what came
 * before an invalid array.
 */
#include "platform/host/multidimensional/VariableMaps.h"

#include "platform/host/documents/Array.h"

namespace tovi::test {
namespace {

// Keeps the order of the values. A value may itself hold such an array, which is how the nested
// ones below are made.
Variant ArrayOf(const std::vector<Variant>& values) {
  const auto array = MakeVariantArray();
  for (const Variant& value : values) array->Add(value);
  return Variant(array);
}

TEST(VariableMapsTest, AreArraysOfArrays) {
  // The scale, the offset and the fill value of each variable.
  const RescaleMap map{{u"sst", {{0.01, 0}, -9999}}, {u"chl", {}}};
  Variant value;
  ASSERT_EQ(RescaleMapToVariant(map, value), S_OK);
  const std::vector<Variant> all = ElementsOf(ObjectOf<IVariantArray>(value).Get());
  ASSERT_EQ(all.size(), 2u);
  const std::vector<Variant> sst = ElementsOf(ObjectOf<IVariantArray>(all[1]).Get());  // after "chl"
  ASSERT_EQ(sst.size(), 4u);
  EXPECT_EQ(To<String>(sst[0]), u"sst");
  EXPECT_EQ(sst[1].dblVal, 0.01);
  EXPECT_EQ(sst[3].dblVal, -9999);

  // The old entry must disappear. The size is checked before the entries, because operator[] would
  // add a missing one.
  RescaleMap read{{u"old", {}}};
  ASSERT_EQ(VariantToRescaleMap(read, value), S_OK);
  EXPECT_EQ(read.size(), 2u);
  EXPECT_EQ(read[u"sst"].scale, 0.01);
  EXPECT_TRUE(std::isnan(read[u"chl"].fill));

  IrregularMap flags;
  ASSERT_EQ(IrregularMapToVariant({{u"a", true}, {u"b", false}}, value), S_OK);
  ASSERT_EQ(VariantToIrregularMap(flags, value), S_OK);
  EXPECT_EQ(flags, (IrregularMap{{u"a", true}, {u"b", false}}));
}

TEST(VariableMapsTest, StopAtTheFirstInvalidArray) {
  // Both arrays have the name "a" and differ only in the scale, which shows below which one was
  // kept.
  const Variant good = ArrayOf({u"a", 2.0, 1.0, 0.0}), again = ArrayOf({u"a", 3.0, 1.0, 0.0});
  RescaleMap map{{u"old", {}}};
  // An empty Variant and an array without elements are no errors: both give S_FALSE, and the old
  // entry is gone.
  EXPECT_EQ(VariantToRescaleMap(map, Variant()), S_FALSE);
  EXPECT_TRUE(map.empty());
  EXPECT_EQ(VariantToRescaleMap(map, ArrayOf({})), S_FALSE);
  // Three fields, a fill value that is not a double, and no name.
  for (const Variant& bad : {ArrayOf({u"b", 2.0, 1.0}), ArrayOf({u"b", 2.0, 1.0, 7}), ArrayOf({1.0, 2.0, 1.0, 0.0})}) {
    EXPECT_EQ(VariantToRescaleMap(map, ArrayOf({good, again, bad})), E_FAIL);
    ASSERT_EQ(map.size(), 1u);
    EXPECT_EQ(map[u"a"].scale, 2);  // the first array of a variable counts
  }
}

}  // namespace
}  // namespace tovi::test
