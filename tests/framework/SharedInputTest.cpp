// Inputs that are used several times in one chain.
#include <fstream>

#include "platform/host/tables/Table.h"
#include "platform/toolkit/arguments/OpenedInputs.h"
#include "platform/toolkit/arguments/Opening.h"
#include "platform/toolkit/arguments/Template.h"
#include "platform/toolkit/chains/Members.h"
#include "tests/Folders.h"

namespace tovi::test {
namespace {

// The chain holds several objects of the class below, so the counts are kept outside them and add
// up over all levels. This also lets Read, which is const, increase its count.
int binds = 0, reads = 0;

// Returns its input unchanged, and counts binds and reads.
class CountingFunction final : public RasterFunction {
 public:
  HRESULT Bind(Binding& binding) override {
    ++binds;
    RETURN_IF_FAILED(binding.Open(u"Raster", m_input));
    return binding.Describe(m_input);
  }
  HRESULT Read(const Request& request, PixelBlock& out) const override {
    ++reads;
    return m_input.Read(request, out);
  }

 private:
  Input m_input;
};
constexpr FunctionClass counting{
    .clsid = {}, .name = u"Counting", .title = u"Counting", .description = u"", .make = MakeFunction<CountingFunction>};

Variant Chain(IRasterFunction* function, IUnknown* arguments) {
  const auto made = Create<IRasterFunctionTemplate>(CLSID_RasterFunctionTemplate);
  made->put_Function(function);
  made->put_Arguments(arguments);
  return made;
}
Variant Sum(const Variant& a, const Variant& b) {
  return Chain(CreateFunction("ArithmeticFunction"),
               CreateArguments("ArithmeticFunction", {{u"Raster", a}, {u"Raster2", b}}));
}
// Two different cells, so that a mistake in position shows as well as one in the sum.
Variant TwoCells() { return ValueOf(MakeRaster({.columns = 2, .rows = 1, .bands = {{1, 3}}})); }

constexpr int levels = 12;

// Each level is counted, and is used twice by the next level.
Variant CountedChain() {
  Variant chain = TwoCells();
  for (int level = 0; level < levels; ++level) {
    const Variant counted =
        Chain(Make<BasicFunction>(counting), CreateArguments("RasterFunctionArguments", {{u"Raster", chain}}));
    // Both operands are the same object. The next level does this again, so the chain has 12
    // counting functions but 2^12 ways from the outermost sum to the raster.
    chain = Sum(counted, counted);
  }
  // The counts are cleared after the chain is built, so a test sees only the binds and reads that
  // it causes itself.
  binds = 0;
  reads = 0;
  return chain;
}

TEST(SharedInputTest, ATemplateUsedTwiceOnEachLevelIsBoundAndReadOnce) {
  const Variant chain = CountedChain();
  ComPtr<BasicRasterDataset> dataset;
  ASSERT_EQ(MakeFunctionDataset(ObjectOf<IRasterFunction>(chain), MakePropertySet(), dataset), S_OK);
  EXPECT_EQ(binds, levels);
  // The block covers both cells, so the whole raster is computed in one read.
  const auto block = PixelBlock::Create(2, 1, 1, rstF64);
  ASSERT_EQ(dataset->FullRaster()->Read(0, 0, *block), S_OK);
  // This has to be checked before the next line, which reads the raster again in blocks of one
  // cell and so raises the count.
  EXPECT_EQ(reads, levels);
  ExpectValues(Read(dataset->FullRaster(), 0, /*blockSize=*/1), {4096, 3 * 4096});  // 2^levels times the cells
}

TEST(SharedInputTest, AWalkOverTheMembersOfAChainBindsEachLevelOnce) {
  const Variant chain = CountedChain();
  int members = 0;
  const auto count = [&](BasicRasterDataset&) {
    ++members;
    return S_OK;
  };
  EXPECT_EQ(ForeachDataset(ObjectOf<IUnknown>(chain), Members::Functions, count), S_OK);
  EXPECT_EQ(binds, levels);
  // There are 12 counting functions and 12 sums. Without the outermost sum, which is the chain
  // itself, 23 members remain. The raster at the bottom is no function and is not visited.
  EXPECT_EQ(members, 2 * levels - 1) << "all sums and their operands, except the outermost sum";
}

// Forty levels have 2^40 paths, so the test would not end if any step followed them all.
TEST(SharedInputTest, NoStepFollowsEveryPath) {
  Variant chain = TwoCells();
  // Each sum doubles the cells, so 40 levels multiply 1 and 3 by 2^40.
  for (int level = 0; level < 40; ++level) chain = Sum(chain, chain);
  ComPtr<BasicRasterDataset> dataset;
  ASSERT_EQ(MakeFunctionDataset(ObjectOf<IRasterFunction>(chain), MakePropertySet(), dataset), S_OK);
  ExpectValues(Read(dataset->FullRaster()), {0x1p40, 3 * 0x1p40});
}

TEST(SharedInputTest, IsReopenedForNewValuesAndForTheNextBind) {
  const auto amount = Create<IRasterFunctionVariable2>(CLSID_RasterFunctionVariable);
  amount->put_Value(Variant(10));
  const Variant chain = Sum(Sum(TwoCells(), amount), 100);
  // The chain is (cell + amount) + 100. With an amount of 10 the cells 1 and 3 give 111 and 113,
  // and with 20 they give 121 and 123.
  ComPtr<Raster> first, again, changed, later;
  {
    const OpeningScope bind;
    ASSERT_EQ(OpenRaster(chain, first), S_OK);
    ASSERT_EQ(OpenRaster(chain, again), S_OK);
    // The variable changes while the scope is still open. What was opened for the old value must
    // not be handed out again.
    amount->put_Value(Variant(20));
    ASSERT_EQ(OpenRaster(chain, changed), S_OK);
  }
  const OpeningScope nextBind;
  ASSERT_EQ(OpenRaster(chain, later), S_OK);
  EXPECT_EQ(first->view.Dataset(), again->view.Dataset());
  EXPECT_NE(first.Get(), again.Get()) << "functions change the views that they open";
  // Both were opened with the value 20, so only the new scope can be the reason for a second
  // dataset.
  EXPECT_NE(changed->view.Dataset(), later->view.Dataset());
  ExpectValues(Read(first), {111, 113});
  ExpectValues(Read(changed), {121, 123});
}

using SharedTableTest = FolderTest;

TEST_F(SharedTableTest, IsOpenedOncePerBind) {
  const Variant path(PathOf(u"rates.csv"));
  // The stream is a temporary that closes at the end of the statement, so the rows are on disk
  // before the table is opened.
  const auto write = [&](const char* rows) { std::ofstream(ToNative(PathOf(u"rates.csv"))) << rows; };
  const auto rowsOf = [](ITable& table) {
    std::int64_t rows = 0;
    table.RowCount(nullptr, &rows);
    return rows;
  };
  ComPtr<ITable> first, again, later;
  write("code,rate\n1,5\n");
  {
    const OpeningScope bind;
    ASSERT_EQ(OpenTable(path, first), S_OK);
    ASSERT_EQ(OpenTable(path, again), S_OK);
  }
  write("code,rate\n1,5\n2,6\n");
  const OpeningScope nextBind;
  ASSERT_EQ(OpenTable(path, later), S_OK);
  // The very same table is returned, unlike a raster, for which each caller gets a view of its own
  // over the shared dataset.
  EXPECT_EQ(first, again);
  // The table opened first still has one row, although its file has two by now.
  EXPECT_EQ(rowsOf(*first), 1);
  EXPECT_EQ(rowsOf(*later), 2);
}

}  // namespace
}  // namespace tovi::test
