// No argument is ignored silently: each one changes the output of a function, or causes a warning or an error.
#include <algorithm>

#include "platform/host/documents/Xml.h"
#include "platform/parallel/Threads.h"
#include "platform/toolkit/arguments/ArgumentValues.h"
#include "platform/toolkit/arguments/IdleArguments.h"
#include "tests/Images.h"
#include "tests/functions/ExampleTest.h"

namespace tovi::test {
namespace {

using render::Assignment;

// A raster with other cells and another extent than the images of the examples.
#define SMALL(raster)                                                                                               \
  R"({"rasterFunction": "Clip", "rasterFunctionArguments": {"Extent": "500020 5199920 500080 5199980", "Raster": )" \
  R"({"rasterFunction": "Resample", "rasterFunctionArguments": {"OutputCellsize": "20 20", "Raster": ")" raster     \
  R"("}}}})"

// Additional calls for arguments that have no effect in the examples.
const std::vector<Example> furtherCalls{
    {"ApplyMask", {"Raster=heights.tif", "MaskRaster=" SMALL("classes.tif")}},
    {"ArgStatistics", {R"(Rasters=["heights.tif", )" SMALL("depths.tif") "]"}},
    {"ArgStatistics", {R"(Rasters=["classes.tif", "classes.tif"])"}},
    {"ArgStatistics", {"Rasters=seasons.nc"}},
    {"Arithmetic", {"Raster=heights.tif", "Raster2=" SMALL("depths.tif")}},
    {"CompositeBand", {R"(Rasters=["heights.tif", )" SMALL("depths.tif") "]"}},
    {"ComputeChange", {"Raster=heights.tif", "Raster2=" SMALL("depths.tif")}},
    {"ContrastBrightness", {"Raster=image.tif"}},
    {"Convolution", {"Raster=heights.tif", "Type=Binomial5x5"}},
    {"CreateColorComposite", {"Raster=image.tif", "BandIndexesR=B4", "BandIndexesG=B3", "BandIndexesB=B2"}},
    {"ExtractBand", {"Raster=image.tif", "BandWavelengths=610"}},
    {"ExtractBand", {"Raster=image.tif", "BandWavelengths=610 2200"}},
    {"FlowDirection", {"DEM=heights.tif", "FlowDirectionType=Drop"}},
    {"GSD", {"Raster=photograph.vrt", "ConstantZ=100"}},
    {"GeometricMedian", {R"(Rasters=["image.tif", "other.tif", )" SMALL("image.tif") "]"}},
    {"LocalOperation", {R"(Rasters=["heights.tif", )" SMALL("depths.tif") "]", "Operation=Greater"}},
    {"Mosaic", {"Catalog=index.geojson"}},
    {"MosaicRasters", {R"(Rasters=["heights.tif", "depths.tif"])", "_LockRasterID=2"}},
    {"NDVI", {"Raster=image.tif"}},
    {"NDVI", {"Raster=image.tif", "VisibleBandWavelength=610", "InfraredBandWavelength=810"}},
    {"Random", {"RasterInfo=heights.tif", "Distribution=Binomial", "N=9", "Probability=0.5"}},
    {"RasterCalculator", {R"(Rasters=["heights.tif", )" SMALL("depths.tif") "]", "InputNames=A,B", "Expression=A - B"}},
    {"RasterCollection", {"RasterCollection=seasons.nc"}},
    {"Reflectance",
     {"Raster=image.tif", "SunElevation=30", "ReflectanceGainValues=0.002 0.002 0.002 0.002",
      "ReflectanceBiasValues=0 0 0 0"}},
    {"RegionPixelCount",
     {R"(Raster={"rasterFunction": "Threshold", "rasterFunctionArguments": {"Raster": "heights.tif", "Thresholds": [15]}})",
      "MaxRegionSize=50"}},
    {"Stretch", {"Raster=image.tif", "StretchType=MinimumMaximum"}},
    {"Stretch", {"Raster=image.tif", "Gamma=2"}},
    {"SubsetBands", {"Raster=image.tif", "Bands=1 7"}},
    {"TransposeBits", {"Raster=classes.tif", "InputBitPositions=1", "FillRaster=colours.tif"}},
};

// Arguments whose effect these calls cannot show. An empty name stands for all arguments of the function.
constexpr struct {
  const char *function, *argument, *reason;
} unseen[] = {
    {"ArgStatistics", "Dimension", "the series has only one"},
    {"Arithmetic", "RasterToGenerate", "is for rows of a catalog"},
    {"BufferedRaster", "KeepsBlocks", "affects only how often blocks are read"},
    {"CCDC", "", "the series is too short for changes"},
    {"CachedRaster", "", "describes a file that only programs create"},
    {"Classify", "ClassifierDefinition", "is used only if the file is missing"},
    {"ColormapToRGB", "UnmappedAsRandomColor", "the colormap has all values"},
    {"CoregistrationMapping", "ReverseXformName",
     "SARXform and RDXform both find each pixel of an image at its own place"},
    {"CreateColorComposite", "Method", "the bands are given by their numbers"},
    {"DetectChange", "", "the series is too short for changes"},
    {"Downsample", "StopBlurAllAtScaleFactor", "affects only the speed"},
    {"GCS360", "WGS84", "the raster is in degrees of WGS 84"},
    {"GSD", "DEM", "no elevation raster covers the photograph"},
    {"Geometric", "UseDEM", "there is no DEM to ignore"},
    {"InterpolateIrregularData", "TempPath", "is a path that does not affect the output"},
    {"LandTrendr", "", "the series is too short for changes"},
    {"Merge", "Fields", "affects only features"},
    {"MergeRasters", "_NonMDim", "the rasters have no slices"},
    {"MergeRasters", "_ReinitSourcesOnRead", "the files do not change"},
    {"Mosaic", "", "the rasters have the same cells"},
    {"MosaicRasters", "_cachefile", "is a path that does not affect the output"},
    {"MultidimensionalFilter", "isAggregate", "is used only by some sources"},
    {"MultidimensionalFilter", "RenameDimensionMap", "the raster has no such dimension"},
    {"MultidimensionalRaster", "", "the file has one variable, on an even grid"},
    {"P2V", "GeometryType", "affects only features"},
    {"PanSharpenGramSchmidt", "AllowQuickOpen", "the images have no sensor model"},
    {"PanSharpenGramSchmidt", "EnforceGlobal", "a sample contains all pixels of the images"},
    {"PanSharpenGramSchmidt", "Resampling", "only aligns images with sensor models"},
    {"Pansharpening", "AllowQuickOpen", "the images have no sensor model"},
    {"Pansharpening", "EnforceGlobal", "a sample contains all pixels of the images"},
    {"Pansharpening", "MaximumPansharpeningCellsize", "the images have the same cells"},
    {"Pansharpening", "Resampling", "only aligns images with sensor models"},
    {"Pansharpening", "UseFourthBandOfMSAsIR", "the fourth band is used in any case"},
    {"PredictUsingRegression", "RegressionDefinition", "is used only if the file is missing"},
    {"PrincipalComponentAnalysis", "MeanMat", "has no effect with ModeType=Components"},
    {"PythonAdapter", "ImageSpace", "affects only features"},
    {"PythonAdapter", "ProcessFullImage", "the image is a single tile"},
    {"Radiometric", "EnableFallback", "the image can be calibrated"},
    {"Radiometric", "RadiometricProperties",
     "the property that is tried, the reflectance of a calibration panel, does not affect temperatures"},
    {"RasterCache", "CacheLocation", "is a path that does not affect the output"},
    {"RasterCache", "CacheName", "is a path that does not affect the output"},
    {"RasterCollection", "CopyAttributeTable", "the slices have no table"},
    {"RasterCorrelation", "MatchVariable", "both rasters have one variable"},
    {"RasterInfo", "Caching", "is used only if the raster is missing later"},
    {"RasterInfo", "Overwrite", "the description has no extent"},
    {"Rasterset", "", "returns properties that only hosts ask for"},
    {"RegionGrow", "AttributeTableAsRecordSet", "is used only if the file is missing"},
    {"Reproject", "VCS", "no vertical datum is declared"},
    {"Resample", "ResamplingHint", "the raster has no overviews"},
    {"SegmentMeanShift", "AddedFrameWidth", "the image is a single block"},
    {"SegmentMeanShift", "NumThreadsToUse", "affects only the speed"},
    {"SegmentToIndex", "AddedFrameWidth", "the image is a single block"},
    {"SpectralAngleMapper", "SpectralProfileDefinition", "is used only if the file is missing"},
    {"SpectralUnmixing", "SpectralProfileDefinition", "is used only if the file is missing"},
    {"Stretch", "EstimateStatsHistogram", "the file has statistics"},
    {"Stretch", "Histograms", "a histogram of the same range gives the same limits"},
    {"SubsetBands", "ExcludeBadBands", "no band is bad"},
    {"Swath", "Reopen", "the file does not change"},
    {"Table", "AttributeTableAsRecordSet", "is used only if the file is missing"},
    {"TransposeBits", "QualityClass", "only describes the bits"},
};

class EffectsOf : public ExampleTest, public ::testing::WithParamInterface<Example> {
 protected:
  const ThreadLimit m_limit{1};
};

INSTANTIATE_TEST_SUITE_P(, EffectsOf, ::testing::ValuesIn(AllExamples()),
                         [](const auto& example) { return std::string(example.param.function); });

// Everything that a host can see of an output.
struct VisibleOutput {
  std::string description;
  std::vector<Image> images;
  std::vector<String> warnings;
};

void Append(std::string& text, const String& name, const Variant& value) {
  String written;
  if (value.vt != VT_UNKNOWN) To(value, written);
  else if (Failed(SaveAsXmlString(value.punkVal, u"Value", written))) written.clear();
  text += ToUtf8(name) + "=" + ToUtf8(written) + "\n";
}

std::string DescriptionOf(BasicRasterDataset& dataset) {
  std::string text;
  ComPtr<IRasterInfo3> info;
  dataset.get_RasterInfo(&info);
  Append(text, u"RasterInfo", Variant(info));
  for (std::int32_t band = -1; band < dataset.About().bandCount; ++band) {
    ComPtr<IStringArray> names;
    ComPtr<IVariantArray> values;
    if (band < 0) dataset.GetAllProperties(&names, &values);
    else dataset.GetAllBandProperties(band, &names, &values);
    const std::vector<String> listed = ElementsOf(names.Get());
    const std::vector<Variant> held = ElementsOf(values.Get());
    for (std::size_t i = 0; i < listed.size(); ++i) Append(text, listed[i], held[i]);
  }
  return text;
}

VisibleOutput Observe(const std::string& function, const std::vector<Assignment>& assignments) {
  const ComPtr<BasicRasterDataset> dataset = OnCommandLine(function, assignments);
  VisibleOutput seen{.description = DescriptionOf(*dataset), .images = {}, .warnings = {}};
  const ComPtr<Raster> whole = dataset->FullRaster();
  const Grid& grid = whole->view.grid;
  for (const ComPtr<Raster>& slice : SlicesOf(whole)) {
    seen.images.push_back(ReadImage(*slice));
    seen.images.push_back(ReadImage(*Resized(*slice, std::max(grid.columns / 2, 1), std::max(grid.rows / 2, 1))));
  }
  ComPtr<IRasterFunction> made;
  dataset.Query<IFunctionRasterDataset>()->get_Function(&made);
  if (const auto own = made.Query<BasicFunction>()) seen.warnings = own->Warnings();
  return seen;
}

bool Differ(const VisibleOutput& a, const VisibleOutput& b) {
  const auto same = [](const Image& one, const Image& other) {
    return one.columns == other.columns && one.rows == other.rows && one.bands.size() == other.bands.size() &&
           Difference(one, other).empty();
  };
  return a.description != b.description || !std::ranges::equal(a.images, b.images, same);
}

std::vector<std::string> OtherValues(const ArgumentRow& row) {
  std::vector<std::string> values;
  if (row.kind == ArgumentKind::Filter) return {"OBJECTID < 1", "class = 2", "value = 3"};
  for (const Choice& choice : row.choices) values.push_back(ToUtf8(choice.name));
  for (const char16_t* text : row.texts) values.push_back(ToUtf8(text));
  if (const char16_t* const form = JsonExampleOf(row)) values.push_back(ToUtf8(form));
  if (!values.empty()) return values;
  switch (row.kind) {
    case ArgumentKind::Raster:
    case ArgumentKind::RasterInfo:
      return {"depths.tif", "classes.tif", "image.tif", "other.tif", "ground.tif", "colours.tif"};
    case ArgumentKind::Rasters: return {R"(["depths.tif", "heights.tif"])", R"(["other.tif"])"};
    case ArgumentKind::Long:
    case ArgumentKind::Short:
    case ArgumentKind::Double:
      for (const double number : {row.fallback + 1, 2.0, 3.0, 7.0, 0.5, 0.0, 20.0, 90.0, 150.0, row.fallback * 2})
        if (Allows(row, number) && number != row.fallback) values.push_back(ToUtf8(NumberToText(number)));
      return values;
    case ArgumentKind::Boolean: return {"true", "false"};
    case ArgumentKind::DoubleArray:
    case ArgumentKind::LongArray: return {"1", "2 1", "0 9", "2 2 2", "3 1 2 4", "20 20", "1 2 3 4 5 6 7 8 9"};
    case ArgumentKind::StringArray: return {"1", "a,b", "20 21 22 23 24 25 26 27 28 29 30 31 32 33 34 35 36 37 38 39"};
    case ArgumentKind::Geometry: return {"areas.geojson", "500020 5199950 500060 5199980"};
    case ArgumentKind::Envelope: return {"500020 5199950 500060 5199980", "0 0 5 5"};
    case ArgumentKind::Point: return {"500100 5199900"};
    case ArgumentKind::SpatialReference: return {"EPSG:3857", "EPSG:32632"};
    case ArgumentKind::Table: return {"areas.geojson", "points.csv", "classes.csv", "tones.csv"};
    case ArgumentKind::Filter: return {"value = 3"};
    case ArgumentKind::File: return {"classes.json", "regression.json", "materials.json"};
    case ArgumentKind::OutputPath: return {"elsewhere"};
    default: return {"1", "abc"};
  }
}

enum class Outcome {
  Refused,   // the function accepts no other value, so there is nothing to compare
  Ignored,   // other values change nothing
  HasEffect  // another value changes the output or the warnings, or is refused with an error
};

// Tries other values for one argument of a call.
Outcome Try(const std::string& function, const std::vector<Assignment>& call, const ArgumentRow& row,
            std::string& tried) {
  const std::vector<Assignment> others = Without(function, call, row);
  std::optional<VisibleOutput> without;
  try {
    without = Observe(function, others);
  } catch (const std::runtime_error&) {
    // The argument is required, so other values are compared with that of the call.
  }
  const bool isNeeded = !without;
  if (isNeeded) try {
      without = Observe(function, call);
    } catch (const std::runtime_error&) {
      return Outcome::Refused;
    }
  // An error also counts as an effect if the function has to accept all values that are tried.
  const bool areValid = !row.choices.empty() || row.kind == ArgumentKind::Boolean;
  Outcome outcome = Outcome::Refused;
  for (const std::string& value : OtherValues(row)) {
    const auto isGiven = [&](const Assignment& given) { return given.text == value; };
    if (value == ToUtf8(DefaultOf(row)) || (isNeeded && std::ranges::any_of(call, isGiven))) continue;
    std::vector<Assignment> assignments = others;
    assignments.push_back({ToUtf8(row.name), value});
    try {
      const VisibleOutput with = Observe(function, assignments);
      if (with.warnings != without->warnings || Differ(with, *without)) return Outcome::HasEffect;
      outcome = Outcome::Ignored;
      tried += " " + value;
    } catch (const std::runtime_error&) {
      if (areValid) return Outcome::HasEffect;
    }
  }
  return outcome;
}

bool IsUnseen(const std::string& function, const ArgumentRow& row) {
  return std::ranges::any_of(unseen, [&](const auto& known) {
    return known.function == function && (!*known.argument || FromUtf8(known.argument) == row.name);
  });
}

// Checks that an argument has an effect in any of the function's calls, after `prepare` has changed them.
template <class Prepare>
void ExpectEffect(const Example& example, const ArgumentRow& row, const Prepare& prepare) {
  const std::string function = example.function;
  std::vector<Example> calls{example};
  std::ranges::copy_if(furtherCalls, std::back_inserter(calls),
                       [&](const Example& call) { return call.function == function; });
  std::string tried;
  bool isIgnored = false;
  for (const Example& call : calls) {
    const Outcome outcome = Try(function, prepare(AssignmentsOf(call)), row, tried);
    if (outcome == Outcome::HasEffect) return;
    isIgnored |= outcome == Outcome::Ignored;
  }
  EXPECT_FALSE(isIgnored) << ToUtf8(row.name) << " is ignored:" << tried;
}

TEST_P(EffectsOf, ArgumentsHaveAnEffectOrCauseAWarning) {
  const auto found = render::FindFunction(GetParam().function);
  for (const ArgumentRow* row : found->Rows())
    if (!IsUnseen(GetParam().function, *row)) ExpectEffect(GetParam(), *row, std::identity());
}

TEST_P(EffectsOf, StatedDefaultsChangeNothing) {
  const std::string function = GetParam().function;
  const auto found = render::FindFunction(function);
  for (const ArgumentRow* row : found->Rows()) {
    const std::string value = ToUtf8(DefaultOf(*row));
    if (value.empty()) continue;
    SCOPED_TRACE(ToUtf8(row->name) + "=" + value);
    std::vector<Assignment> call = AssignmentsWithout(GetParam(), *row);
    std::optional<VisibleOutput> without;
    try {
      without = Observe(function, call);
    } catch (const std::runtime_error&) {
      continue;  // the example needs another value
    }
    call.push_back({ToUtf8(row->name), value});
    const VisibleOutput with = Observe(function, call);
    EXPECT_EQ(with.warnings, without->warnings);
    EXPECT_FALSE(Differ(with, *without));
  }
}

// An argument that depends on another one has an effect if the other one has the value that its row requires.
TEST_P(EffectsOf, ArgumentsDependOnWhatTheirRowsSay) {
  const std::string function = GetParam().function;
  const auto found = render::FindFunction(function);
  for (const ArgumentRow* row : found->Rows()) {
    const OtherArgument& other = row->onlyWith;
    if (row->onlyWithout) EXPECT_TRUE(found->Row(row->onlyWithout)) << ToUtf8(row->onlyWithout);
    if (!other.name) continue;
    const ArgumentRow* const needed = found->Row(other.name);
    ASSERT_TRUE(needed) << ToUtf8(other.name);
    if (IsUnseen(function, *row) || (!other.text && other.count == 0)) continue;
    const std::string accepted = other.text ? ToUtf8(other.text) : std::to_string(other.values[0]);
    SCOPED_TRACE(ToUtf8(other.name) + "=" + accepted);
    ExpectEffect(GetParam(), *row, [&](std::vector<Assignment> call) {
      call = Without(function, std::move(call), *needed);
      call.push_back({ToUtf8(other.name), accepted});
      return call;
    });
  }
}

}  // namespace
}  // namespace tovi::test
