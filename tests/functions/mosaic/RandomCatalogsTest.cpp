// Compares mosaics of random rasters with a composition that is computed pixel by pixel.
#include <algorithm>
#include <random>

#include "platform/toolkit/catalogs/MosaicFunction.h"
#include "tests/functions/mosaic/Catalogs.h"

namespace tovi::test {
namespace {

struct Item {
  Picture picture;
  int rank;

  // Returns the pixel at a location. Nothing if this is on the border between two pixels, where either is correct.
  std::optional<Values::value_type> At(double x, double y) const {
    const double column = (x - picture.left) / picture.cellSize, row = (picture.top - y) / picture.cellSize;
    if (std::abs(column - std::round(column)) < 1e-6 || std::abs(row - std::round(row)) < 1e-6) return std::nullopt;
    if (column < 0 || row < 0 || column > picture.columns || row > picture.rows) return Values::value_type();
    return picture.bands[0][static_cast<std::size_t>(std::floor(row) * picture.columns + std::floor(column))];
  }
};

struct Scene {
  std::vector<Item> items;
  rstPixelType type;
  double low, high;
};

Scene MakeScene(std::mt19937& random) {
  const auto among = [&](int first, int last) { return std::uniform_int_distribution(first, last)(random); };
  const Scene kinds[] = {{{}, rstU8, 0, 255}, {{}, rstS16, -32768, 32767}, {{}, rstF64, -1e300, 1e300}};
  constexpr double cellFractions[] = {0, 0.3, 0.61};
  Scene scene = kinds[among(0, 2)];
  const bool isOnGrid = among(0, 1), isMixed = among(0, 1);
  for (int count = among(1, 9); count > 0; --count) {
    Picture picture{.columns = among(1, 30), .rows = among(1, 30), .type = scene.type, .bands = {{}}};
    picture.left = among(-20, 40) + (isOnGrid ? 0 : cellFractions[among(0, 2)]);
    picture.top = among(-20, 40) + (isOnGrid ? 0 : cellFractions[among(0, 2)]);
    if (isMixed) picture.cellSize = among(1, 3);
    const bool hasHoles = among(0, 1);
    for (int i = 0; i < picture.columns * picture.rows; ++i)
      picture.bands[0].push_back(hasHoles && among(0, 3) == 0 ? hole : Values::value_type(among(0, 250)));
    scene.items.push_back({std::move(picture), among(0, 4)});
  }
  return scene;
}

Values::value_type Composed(const Values& found, rstMosaicOperatorType type, const Scene& scene) {
  Values::value_type result;
  double count = 0;
  for (const auto& value : found) {
    if (!value) continue;
    ++count;
    if (!result) result = value;
    else if (type == rstMosaicLast) result = value;
    else if (type == rstMosaicMin) result = std::min(*result, *value);
    else if (type == rstMosaicMax) result = std::max(*result, *value);
    else if (type == rstMosaicSum) result = std::min(*result + *value, scene.high);
    else if (type == rstMosaicMean) *result += *value;
  }
  if (result && type == rstMosaicMean) *result /= count;
  if (result && type == rstMosaicMean && scene.type != rstF64) result = std::floor(*result + 0.5);
  return result;
}

TEST(RandomCatalogsTest, EachPixelIsComposedOfItsItemsInAnyBlocks) {
  constexpr rstMosaicOperatorType operators[] = {rstMosaicFirst, rstMosaicLast, rstMosaicMin,  rstMosaicMax,
                                                 rstMosaicMean,  rstMosaicSum,  rstMosaicBlend};
  for (unsigned seed = 0; seed < 49; ++seed) {
    SCOPED_TRACE("seed " + std::to_string(seed));
    std::mt19937 random(seed);
    Scene scene = MakeScene(random);
    std::vector<CatalogItem> rows;
    for (const Item& item : scene.items) rows.push_back({MakeRaster(item.picture), {{u"Rank", item.rank}}});
    const rstMosaicOperatorType type = operators[seed % std::size(operators)];
    const bool clips = random() % 2 == 0;
    Named settings{{u"Catalog", ValueOf(MakeCatalog(rows))},
                   {u"MosaicOperator", static_cast<int>(type)},
                   {u"ClipToFootprint", clips}};
    if (type == rstMosaicBlend) settings.emplace_back(u"BlendWidth", static_cast<int>(random() % 12));
    if (random() % 2 == 0) {
      settings.insert(settings.end(),
                      {{u"MosaicMethod", toviMosaicAttribute}, {u"OrderField", u"Rank"}, {u"OrderBaseValue", 0.0}});
      std::stable_sort(scene.items.begin(), scene.items.end(),
                       [](const Item& a, const Item& b) { return a.rank < b.rank; });
    }
    const ComPtr<Raster> mosaic = Apply("MosaicFunction", settings);
    mosaic->view.resampling = rstNearest;
    const Values whole = Read(mosaic);
    ExpectValues(Read(mosaic, /*band=*/0, /*blockSize=*/static_cast<std::int32_t>(random() % 40) + 3), whole);
    if (type == rstMosaicBlend) continue;

    const Grid& grid = mosaic->view.grid;
    if (clips)  // ignores footprints that are smaller than a pixel
      std::erase_if(scene.items, [&](const Item& item) {
        const Picture& own = item.picture;
        return own.columns * own.rows * own.cellSize * own.cellSize < grid.CellWidth() * grid.CellHeight() - 1e-9;
      });
    int wrong = 0;
    for (std::int64_t pixel = 0; pixel < std::ssize(whole); ++pixel) {
      const double x = grid.extent.xmin + (static_cast<double>(pixel % grid.columns) + 0.5) * grid.CellWidth();
      const double y = grid.extent.ymax - (static_cast<double>(pixel / grid.columns) + 0.5) * grid.CellHeight();
      Values found;
      bool isUnambiguous = true;
      for (const Item& item : scene.items) {
        const auto value = item.At(x, y);
        isUnambiguous = isUnambiguous && value;
        found.push_back(value.value_or(hole));
      }
      const auto expected = Composed(found, type, scene);
      const auto& actual = whole[static_cast<std::size_t>(pixel)];
      const bool isSame =
          expected.has_value() == actual.has_value() && (!expected || std::abs(*expected - *actual) < 1e-9);
      if (isUnambiguous && !isSame && ++wrong == 1)
        ADD_FAILURE() << "at " << x << ", " << y << " is " << actual.value_or(-1) << ", not " << expected.value_or(-1)
                      << "; operator " << type << ", cells of " << grid.CellWidth();
    }
    EXPECT_EQ(wrong, 0);
  }
}

}  // namespace
}  // namespace tovi::test
