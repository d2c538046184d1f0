/*
 * Tests RecastFunction, which evaluates an existing function chain again with other values for its
 * variables. Most tests build the one-pixel chain Raster + Amount with MakeSum, bound to 10 and 1,
 * and read the result through Recast. The expected pixel is therefore 10 plus the new Amount, and
 * 11 shows that the bound Amount stayed in force.
 */
#include "platform/toolkit/arguments/Template.h"
#include "tests/Support.h"

namespace tovi::test {
namespace {

ComPtr<Raster> Cell(double value) { return MakeRaster({.columns = 1, .rows = 1, .type = rstU8, .bands = {{value}}}); }

// Makes a dataset of Raster + Amount, which are 10 and 1.
ComPtr<BasicRasterDataset> MakeSum() {
  // Each call builds a new dataset, which matters because a recast can change the dataset that it
  // is given.
  const auto raster = Create<IRasterFunctionVariable>(CLSID_RasterFunctionVariable),
             amount = Create<IRasterFunctionVariable>(CLSID_RasterFunctionVariable);
  raster->put_Name(u"Raster");
  amount->put_Name(u"Amount");
  const auto chain = Create<IRasterFunctionTemplate>(CLSID_RasterFunctionTemplate);
  chain->put_Function(CreateFunction("ArithmeticFunction"));
  chain->put_Arguments(CreateArguments("ArithmeticFunction", {{u"Raster", raster}, {u"Raster2", amount}}));
  const auto values = CreateArguments("RasterFunctionArguments", {{u"Raster", ValueOf(Cell(10))}, {u"Amount", 1}});
  ComPtr<BasicRasterDataset> dataset;
  // ASSERT_EQ needs a function that returns void, so a failure here is recorded and the dataset is
  // still returned.
  EXPECT_EQ(MakeFunctionDataset(chain.Query<IRasterFunction>(), values, dataset), S_OK) << ToUtf8(ErrorText());
  return dataset;
}
// Hides test::ValueOf from here on, so later code must qualify that name for other types. MakeSum
// stands above and still finds the outer one.
Variant ValueOf(const ComPtr<BasicRasterDataset>& dataset) { return dataset.Query<IUnknown>(); }

double Recast(const Variant& raster, Named values) {
  values.insert(values.begin(), {u"Raster", raster});
  return Read(Apply("RecastFunction", values))[0].value();
}

TEST(RecastTest, GivesVariablesNewValues) {
  const auto set = MakePropertySet();
  set->SetProperty(u"Amount", Variant(3));
  set->SetProperty(u"Other", Variant(5));
  EXPECT_EQ(Recast(ValueOf(MakeSum()), {{u"Arguments", set}}), 13);
  EXPECT_EQ(Recast(ValueOf(MakeSum()), {{u"Arguments", u"{\"Amount\": 4, \"Other\": 5}"}}), 14);
  // A null leaves the variable as it was bound: 10 + 1.
  EXPECT_EQ(Recast(ValueOf(MakeSum()), {{u"Arguments", u"{\"Amount\": null}"}}), 11);
}

TEST(RecastTest, ReadsConsistently) {
  const Variant speckled = test::ValueOf(MakeRandomRasterWithHoles(2));
  const auto sum = Apply("ArithmeticFunction", {{u"Raster", speckled}, {u"Raster2", 1}});
  for (const Variant& input : {speckled, test::ValueOf(sum), ValueOf(MakeSum())})
    ExpectConsistentReads(Apply("RecastFunction", {{u"Raster", input}, {u"Amount", 5}}));
}

// The input is rstU8, which can hold neither -10 nor 10.5, so the result needs another pixel type.
TEST(RecastTest, TheOutputTypeFitsNewValues) {
  EXPECT_EQ(Recast(ValueOf(MakeSum()), {{u"Amount", -20}}), -10);
  EXPECT_EQ(Recast(ValueOf(MakeSum()), {{u"Amount", 0.5}}), 10.5);
}

// If the Raster argument did replace the variable Raster, the sum would start from the dataset's
// own 11 and give 16, not 15.
TEST(RecastTest, UsesItsOtherArgumentsIfThereIsNoPropertySet) {
  // Its own raster is not a new value, although a variable has this name.
  for (const Variant& nothing : {Variant(), Variant(ComPtr<IUnknown>()), Variant(u"{}"), Variant(7)})
    EXPECT_EQ(Recast(ValueOf(MakeSum()), {{u"Amount", 5}, {u"Arguments", nothing}}), 15);
}

TEST(RecastTest, FollowsVariablesInTheNewValues) {
  const auto first = Create<IRasterFunctionVariable>(CLSID_RasterFunctionVariable),
             second = Create<IRasterFunctionVariable>(CLSID_RasterFunctionVariable);
  // The value is found through two steps, from first to second to 6.
  first->put_Value(Variant(second));
  second->put_Value(Variant(6));
  EXPECT_EQ(Recast(ValueOf(MakeSum()), {{u"Amount", first}}), 16);
  second->put_Value(Variant(first));  // a cycle has no value
  EXPECT_EQ(Recast(ValueOf(MakeSum()), {{u"Amount", first}}), 11);
  second->put_Value(Variant());  // otherwise the two would keep each other alive
}

TEST(RecastTest, KeepsNewValuesWhenTheChainIsBoundAgain) {
  const auto dataset = MakeSum();
  // The result is dropped, since the 15 is read from the dataset itself, after a refresh.
  Recast(ValueOf(dataset), {{u"Amount", 5}});
  ASSERT_EQ(dataset->RefreshFromFunction(), S_OK);
  ExpectValues(Read(dataset->FullRaster()), {15});
}

TEST(RecastTest, RecastsTheNameOfADataset) {
  const auto dataset = MakeSum().Query<IFunctionRasterDataset>();
  const auto name = Create<IFunctionRasterDatasetName>(CLSID_FunctionRasterDatasetName);
  ComPtr<IRasterFunction> function;
  ComPtr<IUnknown> arguments;
  dataset->get_Function(&function);
  dataset->get_Arguments(&arguments);
  // The name gets only the function and its arguments, which must be enough to evaluate the chain.
  name->putref_Function(function);
  name->putref_Arguments(arguments);
  EXPECT_EQ(Recast(Variant(name), {{u"Amount", 5}}), 15);
}

TEST(RecastTest, PassesOnRastersWithoutVariables) {
  EXPECT_EQ(Recast(test::ValueOf(Cell(8)), {{u"Amount", 5}}), 8);
  ComPtr<BasicRasterDataset> none;
  // Without a Raster argument the bind fails, and the error text names the function and the
  // argument.
  EXPECT_EQ(Bind("RecastFunction", {{u"Amount", 5}}, none), E_INVALIDARG);
  EXPECT_NE(ErrorText().find(u"Recast Function: Raster:"), String::npos);
}

TEST(RecastTest, FailsIfTheChainRefusesTheNewValue) {
  ComPtr<BasicRasterDataset> none;
  EXPECT_TRUE(Failed(Bind("RecastFunction", {{u"Raster", ValueOf(MakeSum())}, {u"Amount", u"/no/such.tif"}}, none)));
}

}  // namespace
}  // namespace tovi::test
