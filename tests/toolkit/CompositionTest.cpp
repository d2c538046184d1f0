/*
 * Tests how raster items are joined into one block: the operators, the placement of items and the
 * seams along the edges of their areas. Most tests start with an empty block and compose items
 * into it one after the other, so the order of the calls decides what the first and the last item
 * are. Operators that keep a state get it from an object, which is initialized for the size of the
 * block before the first item. For blending, the object also has to be told the extent and area of
 * each item before that item is composed. The helpers convert between blocks and lists of values
 * in which a hole stands for an invalid pixel.
 */
#include "platform/toolkit/catalogs/Composition.h"
#include "platform/toolkit/catalogs/SeamWeights.h"

#include "platform/host/geometry/Shape.h"
#include "tests/Support.h"

namespace tovi::test {
namespace composition {

// Fills band 0 row by row. The test of a value asks whether it is present, so 0 is a valid pixel
// and only a hole is marked invalid.
ComPtr<PixelBlock> MakeBlock(std::int32_t width, std::int32_t height, const Values& values, rstPixelType type) {
  const auto block = PixelBlock::Create(width, height, 1, type);
  VisitPixelType(type, [&](auto kind) {
    for (std::size_t i = 0; i < values.size(); ++i) {
      if (values[i]) block->Pixels<decltype(kind)>(0)[i] = static_cast<decltype(kind)>(*values[i]);
      else block->Mask(0).SetInvalid(static_cast<std::int64_t>(i));
    }
  });
  return block;
}

// The reverse of MakeBlock for band 0, so that pixels and holes can be compared in one list.
Values ValuesOf(const PixelBlock& block) {
  Values values;
  VisitPixelType(block.Type(), [&](auto kind) {
    for (std::int64_t i = 0; i < block.Count(); ++i)
      if (block.Mask(0).IsValid(i)) values.emplace_back(static_cast<double>(block.Pixels<decltype(kind)>(0)[i]));
      else values.emplace_back(hole);
  });
  return values;
}

ComPtr<PixelBlock> EmptyBlock(std::int32_t width, std::int32_t height, rstPixelType type) {
  const auto block = PixelBlock::Create(width, height, 1, type);
  block->Clear();
  return block;
}

// The second pixel gets 20, 250 and 100. Their sum of 370 is limited to 255 in bytes but kept in
// 16 bits, and their mean becomes 123 in bytes. Holes do not count: the last pixel has the mean of
// 40 and 100 only. The mixed case of the names must not matter, and an unknown name leaves the
// block empty without an error.
TEST(CompositionTest, EachOperatorJoinsThreeItems) {
  struct Case {
    const char16_t* name;
    rstPixelType type;
    Values expected;
  };
  // Three items in a row of five pixels: "10 20 30 - -", "- 250 5 - 40" and "- 100 100 100 100".
  const Case cases[] = {
      {u"first", rstU8, {10, 20, 30, 100, 40}},        {u"LAST", rstU8, {10, 100, 100, 100, 100}},
      {u"Min", rstU8, {10, 20, 5, 100, 40}},           {u"Max", rstF32, {10, 250, 100, 100, 100}},
      {u"Mean", rstU8, {10, 123, 45, 100, 70}},  // 370 / 3 = 123.3
      {u"Mean", rstF64, {10, 370.0 / 3, 45, 100, 70}}, {u"Sum", rstU8, {10, 255, 135, 100, 140}},
      {u"Sum", rstU16, {10, 370, 135, 100, 140}},      {u"unknown", rstU8, {hole, hole, hole, hole, hole}},
  };
  for (const Case& each : cases) {
    const rstMosaicOperatorType type = StringToMosaicOperatorType(each.name);
    const ComPtr<IMosaicOperator> object = MakeMosaicOperator(type);
    // There may be no object for an operator; ComposeBlock then gets a null pointer.
    if (object) ASSERT_EQ(object->Init(/*bands=*/1, /*width=*/5, /*height=*/1), S_OK);
    const auto block = EmptyBlock(5, 1, each.type);
    ASSERT_EQ(ComposeBlock(*MakeBlock(5, 1, {10, 20, 30, hole, hole}, each.type), 0, 0, *block, type, object), S_OK);
    // This item and the next are four pixels wide and begin in column 1, so pixel 0 has the value
    // of the first item alone.
    ASSERT_EQ(ComposeBlock(*MakeBlock(4, 1, {250, 5, hole, 40}, each.type), 1, 0, *block, type, object), S_OK);
    ASSERT_EQ(ComposeBlock(*MakeBlock(4, 1, {100, 100, 100, 100}, each.type), 1, 0, *block, type, object), S_OK);
    SCOPED_TRACE(ToUtf8(each.name));
    ExpectValues(ValuesOf(*block), each.expected, 1e-12);
  }
}

// Items extend beyond the block on all sides, and their rows begin at any bit of the masks.
TEST(CompositionTest, PlacesItemsOfAnySizeAnywhere) {
  // Neither 150 nor the item's width of 131 is a multiple of 8, so the rows of both masks begin at
  // changing bits.
  constexpr std::int32_t width = 150, height = 7;
  for (const std::int32_t column : {-70, -3, 0, 5, 64, 149})
    for (const std::int32_t row : {-2, 0, 3}) {
      Values there, item;
      // Values already in the block stay below 100 and those of the item begin at 100, so a wrong
      // source shows in the result.
      for (int i = 0; i < width * height; ++i) there.push_back(i % 3 ? Values::value_type(i % 100) : hole);
      for (int i = 0; i < 131 * 5; ++i) item.push_back(i % 5 ? Values::value_type(100 + i % 100) : hole);
      Values expected = there;
      for (int r = 0; r < 5; ++r)
        for (int c = 0; c < 131; ++c) {
          const int x = column + c, y = row + r;
          // The first operator keeps what is there, so the item fills only holes inside the block.
          // Where the item has a hole too, the hole remains.
          if (x < 0 || y < 0 || x >= width || y >= height || expected[static_cast<std::size_t>(y * width + x)])
            continue;
          expected[static_cast<std::size_t>(y * width + x)] = item[static_cast<std::size_t>(r * 131 + c)];
        }
      const auto block = MakeBlock(width, height, there, rstU8);
      ASSERT_EQ(ComposeBlock(*MakeBlock(131, 5, item, rstU8), column, row, *block, rstMosaicFirst), S_OK);
      ExpectValues(ValuesOf(*block), expected);
    }
}

TEST(CompositionTest, RefusesWhatItCannotJoin) {
  const auto bytes = EmptyBlock(2, 1, rstU8), floats = EmptyBlock(2, 1, rstF32),
             complex = EmptyBlock(2, 1, rstComplexF32);
  EXPECT_EQ(ComposeBlock(*bytes, 0, 0, *floats, rstMosaicFirst), E_INVALIDARG);
  EXPECT_EQ(ComposeBlock(*complex, 0, 0, *complex, rstMosaicFirst), E_INVALIDARG);
  // These operators cannot work without an object, which is left out here.
  for (const auto type : {rstMosaicMean, rstMosaicBlend, rstMosaicCustom})
    EXPECT_EQ(ComposeBlock(*bytes, 0, 0, *bytes, type), E_FAIL);
}

// The area ends between the third and the fourth of eight pixels, and extends far beyond the other borders.
TEST(CompositionTest, BlendsAlongTheEdgeOfAnArea) {
  const ComPtr<IGeometry> area = MakePolygon({-1000, -1000, 3, 1000}, nullptr);
  // Blends 100 over 0 in a block of count pixels whose left edge is at x = first, and returns the
  // result. As the lower item is 0, the result is the weight of the upper one in percent.
  const auto blend = [&](std::int32_t first, std::int32_t count) {
    const ComPtr<IMosaicOperator> object = MakeMosaicOperator(rstMosaicBlend);
    const ComPtr<IMosaicBlend> seam = object.Query<IMosaicBlend>();
    const auto block = EmptyBlock(count, 1, rstF64);
    const Values below(static_cast<std::size_t>(count), 0), above(static_cast<std::size_t>(count), 100);
    EXPECT_EQ(object->Init(/*bands=*/1, count, /*height=*/1), S_OK);
    EXPECT_EQ(seam->put_Width(2), S_OK);
    // Without an area, the first item has no seam and fills the block.
    EXPECT_EQ(seam->SetItem(count, 1, MakeEnvelope({-1000, -1000, 1000, 1000}), /*area=*/nullptr), S_OK);
    EXPECT_EQ(ComposeBlock(*MakeBlock(count, 1, below, rstF64), 0, 0, *block, rstMosaicBlend, object), S_OK);
    const double left = first, right = first + count;
    // The extent ties the pixels to coordinates, so the distance to the edge of the area at x = 3
    // can be measured.
    EXPECT_EQ(seam->SetItem(count, 1, MakeEnvelope({left, 0, right, 1}), area), S_OK);
    EXPECT_EQ(ComposeBlock(*MakeBlock(count, 1, above, rstF64), 0, 0, *block, rstMosaicBlend, object), S_OK);
    return ValuesOf(*block);
  };
  // The centres of the first pixels are 2.5, 1.5 and 0.5 pixels inside the area.
  ExpectValues(blend(0, 8), {100, 75, 25, 0, 0, 0, 0, 0});
  // Pixels 1 to 3 alone get the same values as within the larger block. Weights depend on the edge
  // of the area and not on the borders of a block, so neighbouring blocks join without a visible
  // line.
  ExpectValues(blend(1, 3), {75, 25, 0});
}

// At the outer border of all items, there is nothing to blend with.
TEST(CompositionTest, BlendsNoOuterEdges) {
  const Grid grid{.extent = {0, 0, 4, 1}, .columns = 4, .rows = 1};
  const ComPtr<IGeometry> area = MakePolygon({0, 0, 4, 1}, nullptr);
  // Pixel centres are 0.5 pixels from the upper and the lower edge, a quarter of the seam's width.
  EXPECT_EQ(SeamWeights(grid, area, /*width=*/2), (std::vector<double>{0.25, 0.25, 0.25, 0.25}));
  const WKSEnvelope allItems{0, 0, 9, 1};  // only the right edge lies inside
  // The other three edges coincide with the border of all items and are ignored. The centres are
  // 3.5, 2.5, 1.5 and 0.5 pixels from the right edge, and 1.5 / 2 = 0.75.
  EXPECT_EQ(SeamWeights(grid, area, /*width=*/2, allItems), (std::vector<double>{1, 1, 0.75, 0.25}));
}

TEST(CompositionTest, PlacesItemsOnTheGridOfABlock) {
  const WKSEnvelope block{100, 0, 200, 100};  // cells of 10
  struct Case {
    WKSEnvelope item;
    std::int32_t column, row, width, height;  // width 0 if the item covers less than 0.4 of any cell
  };
  // Rows count from the top. In the third case, 115.9 lies 0.59 cells into column 1, which is
  // still used. The top at 84.1 is 15.9 below the block's top and gives row 1, and the bottom at
  // 20 ends row 7: seven rows. At 116.1, the offset of 0.61 moves the item to column 2.
  const Case cases[] = {
      {{100, 0, 200, 100}, 0, 0, 10, 10},   {{0, 0, 300, 300}, 0, 0, 10, 10},
      {{115.9, 20, 150, 84.1}, 1, 1, 4, 7},  // begins less than 0.6 cells after a cell border
      {{116.1, 20, 150, 83.9}, 2, 2, 3, 6},  // begins later
      {{100, 0, 103, 100}, 0, 0, 0, 0},     {{200, 0, 300, 100}, 0, 0, 0, 0},
  };
  for (const Case& each : cases) {
    ItemWindow window;
    // PlaceItem returns false if no cell is covered enough, and the window is not examined then.
    EXPECT_EQ(PlaceItem(each.item, block, /*cellWidth=*/10, /*cellHeight=*/10, window), each.width > 0);
    if (each.width == 0) continue;
    EXPECT_EQ(window.column, each.column);
    EXPECT_EQ(window.row, each.row);
    EXPECT_EQ(window.width, each.width);
    EXPECT_EQ(window.height, each.height);
    // The extent of the window follows the cells and not the item: an item that begins at 115.9
    // gets xmin 110.
    EXPECT_DOUBLE_EQ(window.extent.xmin, 100 + each.column * 10);
    EXPECT_DOUBLE_EQ(window.extent.ymin, 100 - (each.row + each.height) * 10);
  }
}

}  // namespace composition
}  // namespace tovi::test
