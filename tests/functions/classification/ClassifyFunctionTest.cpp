#include "platform/host/documents/Json.h"
#include "platform/host/tables/Table.h"
#include "platform/pelmora/function/RasterInfo.h"
#include "platform/vorlish/Names.h"
#include "tests/Support.h"

namespace tovi::test {
namespace {

// One row of pixels, with a list for each band.
ComPtr<Raster> Pixels(std::vector<Values> bands, rstPixelType type = rstF32) {
  const auto columns = static_cast<std::int32_t>(bands.front().size());
  return MakeRaster({.columns = columns, .rows = 1, .type = type, .bands = std::move(bands)});
}

// A definition with one entry, whose members are these.
String Definition(const std::string& members) {
  return FromUtf8(R"({"FileVersion": 3, "Definitions": [{"RasterIsSegmented": false, )" + members + "}]}");
}

ComPtr<Raster> Classify(const ComPtr<Raster>& raster, const String& definition, Named more = {}) {
  more.insert(more.end(), {{u"Raster", ValueOf(raster)}, {u"ClassifierDefinition", Variant(definition)}});
  return Apply("ClassifyFunction", more);
}

// Three normal distributions over two bands, with the covariances [[1, 0], [0, 1]], [[2, 1], [1, 2]] and
// [[4, 0], [0, 0.25]].
const std::string distributions = R"("NumberBands": 2,
    "Classes": [{"ClassValue": 10, "ClassName": "Water", "Red": 1, "Green": 2, "Blue": 3},
                {"ClassValue": 20, "ClassName": "Forest", "Red": 4, "Green": 5, "Blue": 6}, {"ClassValue": 30}],
    "MLC_Stats": [
      {"LnDet": 0, "Means": [2, 2], "InvCovarMat": [1, 0, 1]},
      {"LnDet": 1.0986122886681098, "Means": [6, 2],
       "InvCovarMat": [0.6666666666666666, -0.3333333333333333, 0.6666666666666666]},
      {"LnDet": 0, "Means": [4, 8], "InvCovarMat": [0.25, 0, 4]}])";
const String maximumLikelihood = Definition(R"("Classifier": "MaximumLikelihood", )" + distributions);

TEST(ClassifyFunctionTest, FindsTheLikeliestClass) {
  const auto raster = Pixels(
      {{2, 6, 4, 4, 3.9, 4.2, 8, 8, 4, 1, 4, -9, 4, hole, 2}, {2, 2, 8, 2, 2, 2.1, 4, 0, 5, 7, 20, 8, 5.9, 2, hole}});
  const auto classes = Classify(raster, maximumLikelihood);
  EXPECT_EQ(classes->view.pixelType, rstU8);
  ExpectValues(Read(classes), {0, 1, 2, 1, 0, 1, 1, 1, 0, 2, 1, 2, 2, hole, hole});
  ExpectSound(Classify(MakeSpeckledRaster(2), maximumLikelihood));
}

}  // namespace
}  // namespace tovi::test
