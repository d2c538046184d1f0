#include "platform/names/Names.h"
#include "tests/Support.h"

namespace tovi::test {
namespace flowDirection {

// 3 x 3 cells of 1 x 1. Their surroundings are unknown, so only the middle cell has a complete neighbourhood.
ComPtr<Raster> Terrain(const Values& heights, rstPixelType type = rstF64) {
  return MakeRaster({.columns = 3, .rows = 3, .type = type, .bands = {heights}});
}

// Types: 1 the steepest direction, 2 the descent in percent, 4 azimuth and descent. The others are records for all
// eight directions: 3 weights, 5 partition, 6 pattern, 7 all patterns.
ComPtr<Raster> Flow(const ComPtr<Raster>& from, std::int32_t type, const Named& more = {}) {
  Named arguments{{u"DEM", ValueOf(from)}, {u"FlowDirectionType", type}};
  arguments.insert(arguments.end(), more.begin(), more.end());
  return Apply("FlowDirectionFunction", arguments);
}

double Middle(const ComPtr<Raster>& raster, std::int32_t band = 0) { return Read(raster, band)[4].value(); }

// The descent to an unknown neighbour counts as 0.0001 percent, or as 1e8 if ForceFlow is set. The azimuth is 0 if
// several directions are equally steep.
struct Case {
  const char* what;
  Values heights;
  double direction, percent, azimuth;
  rstPixelType type = rstF64;
  Named more = {};
};
class FlowDirection : public ::testing::TestWithParam<Case> {};

TEST_P(FlowDirection, OfTheMiddleCell) {
  const Case& c = GetParam();
  const auto terrain = Terrain(c.heights, c.type);
  EXPECT_EQ(Middle(Flow(terrain, 1, c.more)), c.direction);
  EXPECT_FLOAT_EQ(static_cast<float>(Middle(Flow(terrain, 2, c.more))), static_cast<float>(c.percent));
  const auto vector = Flow(terrain, 4, c.more);
  EXPECT_EQ(Middle(vector, 0), c.azimuth);
  EXPECT_EQ(Middle(vector, 1), c.azimuth ? std::min(std::floor(c.percent + 0.5), 32767.0) : 0);
}

const Named forced{{u"ForceFlow", true}};
constexpr double none = -3.4028234663852886e38;

INSTANTIATE_TEST_SUITE_P(
    Terrains, FlowDirection,
    ::testing::Values(
        Case{"one lower neighbour at a corner", {10, 10, 10, 10, 10, 10, 10, 10, 9}, 2, 70.71068, 135},
        Case{"a plane falls to the west", {1, 2, 3, 1, 2, 3, 1, 2, 3}, 16, 100, 270},
        Case{"the corner is farther away", {10, 10, 10, 10, 10, 7, 10, 10, 6}, 1, 300, 90},
        Case{"two equally steep ways", {10, 5, 10, 10, 10, 5, 10, 10, 10}, 1, 500, 0},
        Case{"a plain", {5, 5, 5, 5, 5, 5, 5, 5, 5}, 255, 0, 0},
        Case{"a pit fills to its lowest neighbours", {20, 15, 20, 20, 10, 20, 20, 15, 20}, 68, 0, 0},
        Case{"no pit beside an unknown cell", {20, hole, 20, 20, 10, 20, 20, 15, 20}, 64, 0.0001, 0},
        Case{"an unknown cell takes the water of a plain", {5, 5, 5, 5, 5, 5, 5, hole, 5}, 4, 0.0001, 180},
        Case{"an unknown cell takes no water of a slope", {5, 5, 5, 5, 5, 5, 4, hole, 5}, 8, 70.71068, 225},
        Case{"ForceFlow leads to unknown cells", {5, 5, 5, 5, 5, 5, 4, hole, 5}, 4, 1e8, 180, rstF64, forced},
        Case{"a number that means unknown", {5, 5, 5, 5, 5, none, 4, 5, 5}, 1, 1e8, 90, rstF32, forced},
        Case{"large numbers without a sign", {4e9, 4e9, 4e9, 9, 10, 4e9, 4e9, 4e9, 4e9}, 16, 100, 270, rstU32}),
    [](const auto& test) { return std::to_string(test.index); });

// Returns the bytes of the middle cell.
std::vector<int> Record(const ComPtr<Raster>& raster) {
  const auto block = PixelBlock::Create(3, 3, 1, raster->view.pixelType);
  EXPECT_EQ(raster->Read(0, 0, *block), S_OK);
  const std::size_t size = block->BytesPerPixel();
  return {block->Pixels(0) + 4 * size, block->Pixels(0) + 5 * size};
}

TEST(FlowRecords, ContainAllNeighbours) {
  using Bytes = std::vector<int>;
  // Down by 0.5 to the east and by 1 to the south-east, level to the south, up elsewhere.
  const auto slope = Terrain({20, 20, 20, 20, 10, 9.5, 20, 10, 9});
  const auto plain = Terrain({5, 5, 5, 5, 5, 5, 5, 5, 5});

  // 200 · 0.5 and 200 · 0.7071
  EXPECT_EQ(Record(Flow(slope, 3)), (Bytes{100, 141, 0, 0, 0, 0, 0, 0}));
  EXPECT_EQ(Record(Flow(plain, 3)), Bytes(8, 0));
  // 255 · 100 / 241 and 255 · 141 / 241
  EXPECT_EQ(Record(Flow(slope, 5)), (Bytes{106, 149, 0, 0, 0, 0, 0, 0, 2, 0}));
  EXPECT_EQ(Record(Flow(plain, 5)), (Bytes{0, 0, 0, 0, 0, 0, 0, 0, 0, 255}));
  // Twice the height difference is 2 = 2^(17 - 16); the run 2.828427 has the mantissa 0x3504F.
  EXPECT_EQ(Record(Flow(slope, 6)), (Bytes{0, 0, 0x4F, 0x50, 2, 0x88, 0, 0x8B}));
  EXPECT_EQ(Record(Flow(plain, 6)), (Bytes{0, 0, 0, 0, 0, 0, 255, 0}));
  // 16-bit words: descent in hundredths and run for each neighbour, then the direction on a slope and on a plain.
  const auto words = [](Bytes values) {
    Bytes bytes;
    for (const int value : values) bytes.insert(bytes.end(), {value & 255, value >> 8});
    return bytes;
  };
  EXPECT_EQ(Record(Flow(slope, 7)), words({50, 2, 100, 3, 0, 2, 0, 3, 0, 2, 0, 3, 0, 2, 0, 3, 2, 0}));
  EXPECT_EQ(Record(Flow(plain, 7)), words({0, 2, 0, 3, 0, 2, 0, 3, 0, 2, 0, 3, 0, 2, 0, 3, 0, 255}));
  const auto cliff = Terrain({20, 20, 20, 20, 2000, 2000, 2000, 2000, 2000});
  EXPECT_EQ(Record(Flow(cliff, 3)), (Bytes{0, 0, 0, 0, 255, 255, 255, 255}));
  EXPECT_EQ(Record(Flow(cliff, 7))[4 * 4 + 1], 65535 >> 8);  // the descent to the fifth neighbour is the largest word
}

TEST(FlowRecords, CanBeConvertedToOtherTypes) {
  const auto slope = Terrain({20, 20, 20, 20, 10, 9.5, 20, 10, 9});
  const auto plain = Terrain({5, 5, 5, 5, 5, 5, 5, 5, 5});
  for (const std::int32_t records : {3, 5, 7}) {
    EXPECT_EQ(Middle(Flow(Flow(slope, records), 1)), 2) << records;
    EXPECT_EQ(Middle(Flow(Flow(plain, records), 1)), 255) << records;
    EXPECT_EQ(Record(Flow(Flow(slope, records), records)), Record(Flow(slope, records)));
  }
  EXPECT_EQ(Record(Flow(Flow(slope, 3), 5)), Record(Flow(slope, 5)));
  EXPECT_FLOAT_EQ(static_cast<float>(Middle(Flow(Flow(slope, 3), 2))), 100 * 141 / 200.f);
  EXPECT_FLOAT_EQ(static_cast<float>(Middle(Flow(Flow(slope, 7), 2))), 100 * 100 / 3.f);
  // 200 · 50 / 2, clamped; 200 · 100 / 3, clamped
  EXPECT_EQ(Record(Flow(Flow(slope, 7), 3)), (std::vector<int>{255, 255, 0, 0, 0, 0, 0, 0}));
  // Shares of 25 and 33.3
  EXPECT_EQ(Record(Flow(Flow(slope, 7), 5)), (std::vector<int>{109, 146, 0, 0, 0, 0, 0, 0, 2, 0}));
}

TEST(FlowDirectionTest, FillsPitsAcrossBlocks) {
  // Small steps create pits everywhere, also next to each other.
  Values heights;
  for (int i = 0; i < 15 * 11; ++i) heights.push_back(i * i * 7 % 11 % 4);
  const auto flow = Flow(MakeRaster({.columns = 15, .rows = 11, .type = rstU8, .bands = {heights}}), 2);
  for (const std::int32_t size : {1, 2, 5}) ExpectValues(Read(flow, 0, size), Read(flow));
}

TEST(FlowDirectionTest, ReadsConsistently) {
  for (const std::int32_t type : {1, 2, 4, 6})
    for (const Named& more : {Named{}, forced}) {
      SCOPED_TRACE(type);
      ExpectConsistentReads(Flow(MakeRandomRasterWithHoles(), type, more));
    }
}

TEST(FlowDirectionTest, RefusesWhatItCannotCompute) {
  const auto terrain = Terrain({1, 2, 3, 4, 5, 6, 7, 8, 9});
  struct Refusal {
    std::int32_t records, type;  // without records, the input contains elevations
  };
  for (const auto [records, type] : {Refusal{0, 0}, {0, 8}, {3, 4}, {3, 6}, {3, 7}, {5, 2}, {5, 3}, {5, 7}, {7, 4}}) {
    ComPtr<BasicRasterDataset> dataset;
    const Variant input = ValueOf(records ? Flow(terrain, records) : terrain);
    EXPECT_EQ(Bind("FlowDirectionFunction", {{u"DEM", input}, {u"FlowDirectionType", type}}, dataset), E_INVALIDARG);
    EXPECT_NE(ErrorText().find(u"FlowDirectionType"), String::npos) << records << " " << type;
  }
  ComPtr<BasicRasterDataset> dataset;  // patterns have the pixel type of weights
  EXPECT_EQ(Bind("FlowDirectionFunction", {{u"DEM", ValueOf(Flow(terrain, 6))}}, dataset), E_PIXEL_TYPE);
}

TEST(FlowDirectionTest, DescribesEachType) {
  const auto terrain = Terrain({1, 2, 3, 4, 5, 6, 7, 8, 9});
  const rstPixelType types[] = {rstU8, rstF32, rstRecord15, rstS16, rstRecord16, rstRecord15, rstRecord22};
  const char16_t* contents[] = {c_value_Flow_Direction, nullptr,
                                c_value_Flow_MFD,       c_value_Vector_MagDir,
                                c_value_Flow_Partition, c_value_Flow_Pattern,
                                c_value_Flow_Pattern};
  for (std::int32_t type = 1; type <= 7; ++type) {
    const auto flow = Flow(terrain, type);
    EXPECT_EQ(flow->view.pixelType, types[type - 1]);
    EXPECT_EQ(flow->BandCount(), type == 4 ? 2 : 1);
    Variant content;
    flow->view.Dataset()->GetProperty(c_name_DataType, &content);
    EXPECT_EQ(To<String>(content), View(contents[type - 1])) << type;
  }
}

}  // namespace flowDirection
}  // namespace tovi::test
