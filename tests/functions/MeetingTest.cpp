// What every function keeps to wherever it meets others: kinds of inputs, readers, files.
#include <gdal_priv.h>

#include <algorithm>
#include <bit>
#include <cmath>
#include <complex>
#include <map>
#include <regex>
#include <set>

#include "apps/render/Functions.h"
#include "platform/host/documents/Array.h"
#include "platform/host/pixels/PixelRows.h"
#include "platform/pelmora/function/FunctionCall.h"
#include "platform/pelmora/function/Opening.h"
#include "platform/pelmora/parallel/Threads.h"
#include "platform/pelmora/writing/CubeWriter.h"
#include "platform/pelmora/writing/Saving.h"
#include "tests/Cubes.h"
#include "tests/functions/ExampleTest.h"

namespace tovi::test {
namespace {

enum class Inputs {
  Plain,
  Cubes,
  ZeroIsNoData,
  Classes,
  Prepared,  // with overviews and statistics
};

constexpr std::pair<Inputs, const char*> inputNames[] = {{Inputs::Plain, "Plain"},
                                                         {Inputs::Cubes, "Cubes"},
                                                         {Inputs::ZeroIsNoData, "ZeroIsNoData"},
                                                         {Inputs::Classes, "Classes"},
                                                         {Inputs::Prepared, "Prepared"}};
constexpr std::pair<Rule, const char*> ruleNames[] = {{Rule::Slices, "Slices"},
                                                      {Rule::Window, "Window"},
                                                      {Rule::Type, "Type"},
                                                      {Rule::Arithmetic, "Arithmetic"},
                                                      {Rule::Calculator, "Calculator"},
                                                      {Rule::Chain, "Chain"},
                                                      {Rule::File, "File"},
                                                      {Rule::Statements, "Statements"},
                                                      {Rule::NoData, "NoData"},
                                                      {Rule::Codes, "Codes"},
                                                      {Rule::FileCodes, "FileCodes"}};

template <class T, std::size_t count>
std::string NameOf(const std::pair<T, const char*> (&names)[count], T value) {
  return std::ranges::find(names, value, &std::pair<T, const char*>::first)->second;
}

struct Fault {
  std::string_view rule, function, inputs;
};
constexpr Fault faultsToMend[] = {
#include "tests/functions/FaultsToMend.inc"
    {}};

// ---- pixels

using Number = std::complex<double>;
using Pixels = std::vector<std::optional<Number>>;  // row by row

template <class Part>
Number ComplexPixel(const std::uint8_t* bytes) {
  Part parts[2];
  std::memcpy(parts, bytes, sizeof parts);
  return {static_cast<double>(parts[0]), static_cast<double>(parts[1])};
}

Number PixelOf(const PixelBlock& block, std::int32_t band, std::int64_t pixel) {
  const std::uint8_t* const bytes = block.Pixels(band) + static_cast<std::size_t>(pixel) * block.BytesPerPixel();
  switch (block.Type()) {
    case rstComplexF32: return ComplexPixel<float>(bytes);
    case rstComplexF64: return ComplexPixel<double>(bytes);
    case rstComplexS16: return ComplexPixel<std::int16_t>(bytes);
    case rstComplexS32: return ComplexPixel<std::int32_t>(bytes);
    default: break;
  }
  double value = 0;
  LoadPixels(block, band, pixel, 1, &value);
  return value;
}

struct Image {
  std::int32_t columns, rows;
  std::vector<Pixels> bands;
};

// Throws when the raster does not read.
Image ReadImage(const Raster& raster, std::int32_t blockSize = 0) {
  const Grid& grid = raster.view.grid;
  const std::int32_t size = blockSize > 0 ? blockSize : std::max(grid.columns, grid.rows);
  Image image{grid.columns, grid.rows, {}};
  image.bands.assign(static_cast<std::size_t>(raster.BandCount()),
                     Pixels(static_cast<std::size_t>(grid.columns) * static_cast<std::size_t>(grid.rows)));
  for (std::int32_t row = 0; row < grid.rows; row += size)
    for (std::int32_t column = 0; column < grid.columns; column += size) {
      const auto block = PixelBlock::Create(std::min(size, grid.columns - column), std::min(size, grid.rows - row),
                                            raster.BandCount(), raster.view.pixelType);
      ClearErrors();
      if (Failed(raster.Read(column, row, *block))) throw std::runtime_error("does not read: " + ToUtf8(ErrorText()));
      for (std::int32_t band = 0; band < block->Bands(); ++band)
        for (std::int64_t i = 0; i < block->Count(); ++i)
          if (block->Mask(band).IsValid(i))
            image.bands[static_cast<std::size_t>(band)][static_cast<std::size_t>(
                (row + i / block->Width()) * grid.columns + column + i % block->Width())] = PixelOf(*block, band, i);
    }
  return image;
}

Image Part(const Image& image, const PixelWindow& window) {
  Image part{window.width, window.height, {}};
  for (const Pixels& band : image.bands) {
    Pixels& pixels = part.bands.emplace_back();
    for (std::int32_t row = 0; row < window.height; ++row)
      for (std::int32_t column = 0; column < window.width; ++column)
        pixels.push_back(band[static_cast<std::size_t>((window.row + row) * image.columns + window.column + column)]);
  }
  return part;
}

std::string TextOf(const std::optional<Number>& pixel) {
  if (!pixel) return "invalid";
  std::ostringstream text;
  text.precision(10);
  text << pixel->real();
  if (pixel->imag() != 0) text << " + " << pixel->imag() << "i";
  return text.str();
}

bool IsNear(const std::optional<Number>& a, const std::optional<Number>& b, double distance) {
  if (a.has_value() != b.has_value()) return false;
  if (!a || *a == *b) return true;
  if (std::isnan(a->real()) || std::isnan(b->real())) return std::isnan(a->real()) && std::isnan(b->real());
  return std::abs(*a - *b) <= distance;
}

double LargestOf(const Pixels& pixels) {
  double largest = 0;
  for (const auto& pixel : pixels)
    if (pixel && std::isfinite(std::abs(*pixel))) largest = std::max(largest, std::abs(*pixel));
  return largest;
}

// The first pixel that differs, and how many do; empty for none. The tolerance is a part of the band's largest number.
std::string Difference(const Image& actual, const Image& expected, double tolerance = 0) {
  if (actual.columns != expected.columns || actual.rows != expected.rows ||
      actual.bands.size() != expected.bands.size())
    return "has " + std::to_string(actual.columns) + " x " + std::to_string(actual.rows) + " x " +
           std::to_string(actual.bands.size()) + " pixels, not " + std::to_string(expected.columns) + " x " +
           std::to_string(expected.rows) + " x " + std::to_string(expected.bands.size());
  std::string first;
  std::size_t count = 0, all = 0;
  for (std::size_t band = 0; band < actual.bands.size(); ++band) {
    const double distance = tolerance * LargestOf(expected.bands[band]);
    for (std::size_t i = 0; i < actual.bands[band].size(); ++i, ++all) {
      const auto &is = actual.bands[band][i], &was = expected.bands[band][i];
      if (IsNear(is, was, distance) || count++ > 0) continue;
      const auto columns = static_cast<std::size_t>(actual.columns);
      first = "band " + std::to_string(band) + ", column " + std::to_string(i % columns) + ", row " +
              std::to_string(i / columns) + " is " + TextOf(is) + ", not " + TextOf(was);
    }
  }
  return count == 0 ? "" : first + " (" + std::to_string(count) + " of " + std::to_string(all) + " pixels)";
}

ComPtr<Raster> Resized(const Raster& raster, std::int32_t columns, std::int32_t rows) {
  const ComPtr<Raster> resized = raster.Copy();
  resized->view.grid.columns = columns;
  resized->view.grid.rows = rows;
  return resized;
}

// A coarser size and a finer one. With powers of two, coordinates are exact, and no cell's centre lies between two
// cells of the full size: else rounding would choose the pixels.
std::vector<ComPtr<Raster>> OtherSizes(const Raster& raster) {
  const auto coarser = [](std::int32_t cells) {
    const auto count = static_cast<std::uint32_t>(cells);
    return std::has_single_bit(count) ? cells : static_cast<std::int32_t>(std::bit_floor(std::max(count / 2, 1u)));
  };
  const auto finer = [](std::int32_t cells) {
    return static_cast<std::int32_t>(std::bit_ceil(static_cast<std::uint32_t>(cells) + 1));
  };
  const Grid& grid = raster.view.grid;
  return {Resized(raster, coarser(grid.columns), coarser(grid.rows)),
          Resized(raster, finer(grid.columns), finer(grid.rows))};
}

std::string SizeOf(const Raster& raster) {
  return std::to_string(raster.view.grid.columns) + " x " + std::to_string(raster.view.grid.rows);
}

// ---- the rules, each of which gives what it found wrong

std::string CheckWindow(const ComPtr<Raster>& output) {
  constexpr double tolerance = 1e-4;  // of the largest number: projected places are near enough, not exact
  std::vector<ComPtr<Raster>> sizes = OtherSizes(*output);
  sizes.insert(sizes.begin(), output);
  for (const ComPtr<Raster>& whole : sizes) {
    const Grid& grid = whole->view.grid;
    const Image expected = ReadImage(*whole);
    const PixelWindow window{grid.columns / 3, grid.rows / 3, (grid.columns + 1) / 2, (grid.rows + 1) / 2};
    const ComPtr<Raster> part = whole->Copy();
    part->view.grid = WindowOf(grid, window);
    if (std::string found = Difference(ReadImage(*part), Part(expected, window), tolerance); !found.empty())
      return "a window of " + SizeOf(*whole) + ": " + found;
    if (std::string found = Difference(ReadImage(*whole, 3), expected, tolerance); !found.empty())
      return SizeOf(*whole) + " in small blocks: " + found;
  }
  return {};
}

std::string CheckType(const ComPtr<Raster>& output) {
  const ComPtr<Raster> wide = output->Copy();
  wide->view.pixelType = rstF64;
  return Difference(ReadImage(*wide), ReadImage(*output));
}

std::string CheckUnder(const ComPtr<Raster>& output, const FunctionCall& call) {
  ComPtr<Raster> result;
  ClearErrors();
  if (Failed(ApplyFunction(call, result))) return "is refused: " + ToUtf8(ErrorText());
  return Difference(ReadImage(*result), ReadImage(*output));
}

std::string CheckArithmetic(const ComPtr<Raster>& output) {
  return CheckUnder(output, {u"ArithmeticFunction", {{u"Raster", output}, {u"Raster2", 0.0}}, rstF64});
}

std::string CheckCalculator(const ComPtr<Raster>& output) {
  const String names[] = {u"A"};
  return CheckUnder(
      output,
      {u"RasterCalculatorFunction",
       {{u"Rasters", std::vector{output}}, {u"InputNames", Variant(MakeStringArray(names))}, {u"Expression", u"A + 0"}},
       rstF64});
}

std::string CheckChain(const ComPtr<BasicRasterDataset>& dataset, const String& name) {
  ComPtr<IWorkspace> folder;
  ComPtr<IDataset> saved;
  ComPtr<BasicRasterDataset> opened;
  ClearErrors();
  if (Failed(OpenFolderWorkspace(FullPath(u"."), folder)) ||
      Failed(dataset.Query<ITemporaryDataset>()->MakePermanentAs(name.c_str(), folder, nullptr, &saved)) ||
      Failed(OpenRasterDataset(FullPath(name), opened)))
    return "does not save: " + ToUtf8(ErrorText());
  return Difference(ReadImage(*opened->FullRaster()), ReadImage(*dataset->FullRaster()));
}

// As GDAL reads them.
Image ReadFile(GDALDataset& file) {
  Image image{file.GetRasterXSize(), file.GetRasterYSize(), {}};
  const auto count = static_cast<std::size_t>(image.columns) * static_cast<std::size_t>(image.rows);
  for (int i = 1; i <= file.GetRasterCount(); ++i) {
    GDALRasterBand& band = *file.GetRasterBand(i);
    std::vector<Number> numbers(count);
    std::vector<std::uint8_t> mask(count);
    EXPECT_EQ(band.RasterIO(GF_Read, 0, 0, image.columns, image.rows, numbers.data(), image.columns, image.rows,
                            GDT_CFloat64, 0, 0, nullptr),
              CE_None);
    EXPECT_EQ(band.GetMaskBand()->RasterIO(GF_Read, 0, 0, image.columns, image.rows, mask.data(), image.columns,
                                           image.rows, GDT_Byte, 0, 0, nullptr),
              CE_None);
    Pixels& pixels = image.bands.emplace_back();
    for (std::size_t pixel = 0; pixel < count; ++pixel)
      pixels.push_back(mask[pixel] ? std::optional(numbers[pixel]) : std::nullopt);
  }
  return image;
}

GDALDatasetUniquePtr OpenFile(const String& path) {
  return GDALDatasetUniquePtr(GDALDataset::Open(ToNative(path).c_str(), GDAL_OF_RASTER));
}

// A floating file has no other sign for gaps than NaN, so that a value that is no number becomes one.
void DropNaN(Image& image) {
  for (Pixels& band : image.bands)
    for (auto& pixel : band)
      if (pixel && std::isnan(pixel->real())) pixel = {};
}

std::string Save(const Raster& raster, const String& path) {
  ClearErrors();
  return Succeeded(SaveRaster(raster, path)) ? "" : "does not save: " + ToUtf8(ErrorText());
}

std::string CheckFile(const ComPtr<Raster>& output, const String& path) {
  if (std::string error = Save(*output, path); !error.empty()) return error;
  Image expected = ReadImage(*output);
  DropNaN(expected);
  if (std::string found = Difference(ReadFile(*OpenFile(path)), expected); !found.empty()) return found;
  ComPtr<BasicRasterDataset> opened;
  if (Failed(OpenRasterDataset(path, opened))) return "does not open: " + ToUtf8(ErrorText());
  const std::string found = Difference(ReadImage(*opened->FullRaster()), expected);
  return found.empty() ? "" : "read by the library: " + found;
}

struct Counted {
  double minimum, maximum, mean, deviation;
};
// None without a valid pixel.
std::optional<Counted> Count(const Pixels& pixels) {
  std::vector<double> values;
  for (const auto& pixel : pixels)
    if (pixel) values.push_back(pixel->real());
  if (values.empty()) return {};
  double sum = 0, squares = 0;
  for (const double value : values) sum += value;
  const auto count = static_cast<double>(values.size());
  for (const double value : values) squares += (value - sum / count) * (value - sum / count);
  return Counted{*std::ranges::min_element(values), *std::ranges::max_element(values), sum / count,
                 std::sqrt(squares / count)};
}

std::string CheckStatements(const ComPtr<Raster>& output, const String& path) {
  if (std::string error = Save(*output, path); !error.empty()) return error;
  const GDALDatasetUniquePtr file = OpenFile(path);
  const Image image = ReadFile(*file);
  for (int i = 0; i < file->GetRasterCount() && IsReal(output->view.pixelType); ++i) {
    Counted stated{};
    if (file->GetRasterBand(i + 1)->GetStatistics(FALSE, FALSE, &stated.minimum, &stated.maximum, &stated.mean,
                                                  &stated.deviation) != CE_None)
      continue;
    const std::optional<Counted> counted = Count(image.bands[static_cast<std::size_t>(i)]);
    if (!counted) return "states statistics of a band without a valid pixel";
    const std::tuple<const char*, double, double> facts[] = {{"minimum", stated.minimum, counted->minimum},
                                                             {"maximum", stated.maximum, counted->maximum},
                                                             {"mean", stated.mean, counted->mean},
                                                             {"deviation", stated.deviation, counted->deviation}};
    for (const auto& [name, is, should] : facts)
      if (!(std::fabs(is - should) <= 1e-9 * std::max({1.0, std::fabs(counted->mean), std::fabs(should)})))
        return "states of band " + std::to_string(i) + " the " + name + " " + TextOf(is) + ", not " + TextOf(should);
  }
  return {};
}

// Real and imaginary parts of all valid pixels of a band.
std::set<std::pair<double, double>> ValuesOf(const Pixels& pixels) {
  std::set<std::pair<double, double>> values;
  for (const auto& pixel : pixels)
    if (pixel && !std::isnan(pixel->real())) values.emplace(pixel->real(), pixel->imag());
  return values;
}

// At another size there is no number that the full one lacks.
std::string CheckCodes(const Raster& output, const Image& full) {
  for (const ComPtr<Raster>& other : OtherSizes(output)) {
    const Image image = ReadImage(*other);
    for (std::size_t band = 0; band < image.bands.size(); ++band) {
      const auto known = ValuesOf(full.bands[band]);
      for (const auto& value : ValuesOf(image.bands[band]))
        if (!known.contains(value))
          return SizeOf(*other) + " has in band " + std::to_string(band) + " a " +
                 TextOf(Number(value.first, value.second)) + ", which the full size lacks";
    }
  }
  return {};
}

std::string CheckFileCodes(const Raster& output, const Image& full, const String& path) {
  if (std::string error = Save(output, path); !error.empty()) return error;
  ComPtr<BasicRasterDataset> opened;
  if (Failed(OpenRasterDataset(path, opened))) return "does not open: " + ToUtf8(ErrorText());
  return CheckCodes(*opened->FullRaster(), full);
}

// ---- the test

struct Meeting {
  const Example* example;
  Inputs inputs;
  Rule rule;
};
void PrintTo(const Meeting& meeting, std::ostream* out) { *out << meeting.example->function; }

const std::map<Inputs, std::vector<Rule>> rulesOf{
    {Inputs::Plain,
     {Rule::Window, Rule::Type, Rule::Arithmetic, Rule::Calculator, Rule::Chain, Rule::File, Rule::Statements,
      Rule::Codes, Rule::FileCodes}},
    {Inputs::Cubes, {Rule::Slices}},
    {Inputs::ZeroIsNoData, {Rule::NoData, Rule::Arithmetic, Rule::File}},
    {Inputs::Classes, {Rule::Window, Rule::File, Rule::Statements, Rule::Codes, Rule::FileCodes}},
    {Inputs::Prepared, {Rule::Window, Rule::Statements, Rule::Codes}}};

std::vector<Meeting> AllMeetings() {
  std::vector<Meeting> all;
  for (const ExampleFamily& family : ExampleFamilies())
    for (const Example& example : family.examples)
      for (const auto& [inputs, rules] : rulesOf)
        for (const Rule rule : rules) all.push_back({&example, inputs, rule});
  return all;
}

// Of all rasters in the folder.
void KeepStatistics() {
  for (const auto& file : std::filesystem::directory_iterator("."))
    if (file.path().extension() == ".tif") {
      const GDALDatasetUniquePtr raster(GDALDataset::Open(file.path().c_str(), GDAL_OF_RASTER));
      const Image image = ReadFile(*raster);
      for (int i = 0; i < raster->GetRasterCount(); ++i)
        if (const auto counted = Count(image.bands[static_cast<std::size_t>(i)]))
          raster->GetRasterBand(i + 1)->SetStatistics(counted->minimum, counted->maximum, counted->mean,
                                                      counted->deviation);
    }
}

class MeetingTest : public ExampleTest, public ::testing::WithParamInterface<Meeting> {
 protected:
  static void SetUpTestSuite() {
    ExampleTest::SetUpTestSuite();
    s_root = std::filesystem::current_path();
  }
  void TearDown() override { std::filesystem::current_path(s_root); }

  // Works in a folder with such files from now on.
  static void Enter(const std::string& name, const InputKind& kind) {
    const std::filesystem::path folder = s_root / name;
    const bool isNew = std::filesystem::create_directory(folder);
    std::filesystem::current_path(folder);
    if (!isNew) return;
    WriteExampleInputs(kind);
    if (kind.haveOverviews) KeepStatistics();
  }
  static void Enter(Inputs inputs) {
    Enter(NameOf(inputNames, inputs), {.noData = inputs == Inputs::ZeroIsNoData ? std::optional(0.0) : std::nullopt,
                                       .areClasses = inputs == Inputs::Classes,
                                       .haveOverviews = inputs == Inputs::Prepared});
  }

  // With full paths, as rasters of several folders meet.
  static ComPtr<BasicRasterDataset> BindHere(const Example& example) {
    static const std::regex file(R"(\b\w+\.(tif|vrt|nc|csv|json|geojson|py)\b)");
    const std::string here = std::filesystem::current_path().string() + "/$&";
    std::vector<std::string> texts;
    for (const char* argument : example.arguments) texts.push_back(std::regex_replace(argument, file, here));
    Example placed = example;
    std::ranges::transform(texts, placed.arguments.begin(), &std::string::c_str);
    return BindExample(placed);
  }

  std::string CheckSlices() const;
  std::string Check() const;

  // Other threads only cost time with such small inputs.
  const ThreadLimit m_limit{1};

 private:
  static inline std::filesystem::path s_root;
};

bool IsOrdinary(const ComPtr<Raster>& raster) { return raster && !raster->Slices(); }

// One ordinary raster, or none.
ComPtr<Raster> OrdinaryRaster(const Variant& value) {
  ComPtr<Raster> raster;
  ClearErrors();
  return Succeeded(OpenRaster(value, raster)) && IsOrdinary(raster) ? raster : nullptr;
}

// A cube of ordinary rasters; of others the last one.
Variant JoinIntoCube(const std::vector<Variant>& slices, const CubeInfo& cube) {
  std::vector<ComPtr<Raster>> rasters;
  for (const Variant& slice : slices) rasters.push_back(OrdinaryRaster(slice));
  return std::ranges::count(rasters, nullptr) > 0 ? slices.back() : ValueOf(MakeCube(std::move(rasters), cube));
}

Variant JoinIntoCubes(const std::vector<Variant>& slices, const CubeInfo& cube) {
  std::vector<std::vector<ComPtr<IUnknown>>> lists;
  for (const Variant& slice : slices) {
    const auto list = ObjectOf<IArray>(slice);
    if (!list) return JoinIntoCube(slices, cube);
    lists.push_back(ElementsOf(list.Get()));
  }
  const auto joined = MakeObjectArray();
  for (std::size_t i = 0; i < lists[0].size(); ++i) {
    std::vector<Variant> elements;
    for (const auto& list : lists) elements.emplace_back(list[i]);
    joined->Add(ObjectOf<IUnknown>(JoinIntoCube(elements, cube)));
  }
  return Variant(joined);
}

// Two variables, the first with three slices.
std::string MeetingTest::CheckSlices() const {
  const Example& example = *GetParam().example;
  const CubeInfo cube{
      .variables = {{u"sst", {{u"StdTime", {{1, 1}, {2, 2}, {3, 3}}}}}, {u"ice", {{u"StdTime", {{1, 1}}}}}}};
  std::map<String, std::vector<Variant>> inputs;
  std::vector<Image> expected;
  ComPtr<BasicRasterDataset> last;
  for (std::uint32_t variation = 0; variation < cube.SliceCount(); ++variation) {
    Enter("Variation" + std::to_string(variation), {.variation = variation});
    last = BindHere(example);
    expected.push_back(ReadImage(*last->FullRaster()));
    ComPtr<IUnknown> arguments;
    last.Query<IFunctionRasterDataset>()->get_Arguments(&arguments);
    for (const ArgumentRow* row : render::FindFunction(example.function)->Rows()) {
      if (row->kind != ArgumentKind::Raster && row->kind != ArgumentKind::Rasters) continue;
      Variant value;
      if (arguments.Query<BasicFunctionArguments>()->GetValue(row->name, &value) == S_OK)
        inputs[row->name].push_back(value);
    }
  }
  ComPtr<IUnknown> object;
  last.Query<IFunctionRasterDataset>()->get_Arguments(&object);
  const auto arguments = object.Query<BasicFunctionArguments>();
  bool joinsAny = false;
  for (const auto& [name, slices] : inputs) {
    arguments->PutValue(name.c_str(), JoinIntoCubes(slices, cube));
    const std::vector<Variant> first = ListedRasters(slices.front());
    joinsAny = joinsAny || std::ranges::any_of(first, OrdinaryRaster);
  }
  if (!joinsAny) return {};
  ComPtr<BasicRasterDataset> dataset;
  ClearErrors();
  if (Failed(MakeFunctionDataset(render::FindFunction(example.function)->function, object, dataset)))
    return "is refused: " + ToUtf8(ErrorText());
  const ComPtr<Raster> output = dataset->FullRaster();
  const ComPtr<MultidimensionalInfo> info = output->Slices();
  if (!info) return "The output has no slices.";
  const std::vector<Slice> slices = MatchSlices(info->cube, {}).Slices();
  if (slices.size() != expected.size()) return "The output has " + std::to_string(slices.size()) + " slices.";
  std::string found;
  for (std::size_t k = 0; k < slices.size(); ++k) {
    const ComPtr<Raster> slice = output->Copy();
    slice->view.slices = info->cube.DefinitionOf(slices[k]);
    slice->view.slicesAreFixed = true;
    if (const std::string difference = Difference(ReadImage(*slice), expected[k]); !difference.empty())
      found += (found.empty() ? "slice " : "; slice ") + std::to_string(k) + ": " + difference;
  }
  return found;
}

bool HandsOnClasses(const Image& pixels) {
  const auto isClass = [](const auto& value) { return std::ranges::count(classCodes, value.first) > 0; };
  return std::ranges::all_of(pixels.bands,
                             [&](const Pixels& band) { return std::ranges::all_of(ValuesOf(band), isClass); });
}

std::string MeetingTest::Check() const {
  const Meeting& meeting = GetParam();
  if (meeting.rule == Rule::Slices) return CheckSlices();
  Enter(meeting.inputs);
  const ComPtr<BasicRasterDataset> dataset = BindHere(*meeting.example);
  const ComPtr<Raster> output = dataset->FullRaster();
  const String name = FromUtf8(meeting.example->function);
  const bool isReal = IsReal(output->view.pixelType);
  switch (meeting.rule) {
    case Rule::Window: return meeting.example->blocks == Blocks::DoNotMatter ? CheckWindow(output) : "";
    case Rule::Type: return isReal ? CheckType(output) : "";
    case Rule::Arithmetic: return isReal ? CheckArithmetic(output) : "";
    case Rule::Calculator: return isReal ? CheckCalculator(output) : "";
    case Rule::Chain: return CheckChain(dataset, name + u".zfr");
    case Rule::File: return CheckFile(output, name + u"_pixels.tif");
    case Rule::Statements: return CheckStatements(output, name + u"_facts.tif");
    case Rule::NoData: {
      const Image pixels = ReadImage(*output);
      Enter("OtherNoData", {.noData = 255});
      return Difference(pixels, ReadImage(*BindHere(*meeting.example)->FullRaster()));
    }
    default: break;
  }
  const Image full = ReadImage(*output);
  const bool areClasses = meeting.inputs == Inputs::Classes && HandsOnClasses(full);
  const bool areCodes = meeting.example->numbers == Numbers::AreCodes || !dataset->About().hasMeans;
  if (!areClasses && !areCodes) return {};
  if (meeting.rule == Rule::FileCodes) return CheckFileCodes(*output, full, name + u"_codes.tif");
  // A function that computes on its reader's cells may find other codes there.
  return areClasses || !dataset->About().computesOnAnyGrid ? CheckCodes(*output, full) : "";
}

INSTANTIATE_TEST_SUITE_P(, MeetingTest, ::testing::ValuesIn(AllMeetings()), [](const auto& meeting) {
  return std::string(meeting.param.example->function) + "_" + NameOf(inputNames, meeting.param.inputs) + "_" +
         NameOf(ruleNames, meeting.param.rule);
});

TEST_P(MeetingTest, KeepsTheRule) {
  const Meeting& meeting = GetParam();
  std::string found;
  try {
    found = Check();
  } catch (const std::runtime_error& error) {
    found = error.what();
  }
  const auto isThis = [&](const Fault& fault) {
    return fault.function == meeting.example->function && fault.inputs == NameOf(inputNames, meeting.inputs) &&
           fault.rule == NameOf(ruleNames, meeting.rule);
  };
  const bool isKnown = std::ranges::any_of(faultsToMend, isThis);
  if (found.empty()) {
    EXPECT_FALSE(isKnown) << "The fault is mended. Take it off the list in FaultsToMend.inc.";
    return;
  }
  RecordProperty("found", found);  // for --gtest_output=xml
  const bool isException = std::ranges::count(meeting.example->exceptions, meeting.rule, &Exception::rule) > 0;
  EXPECT_TRUE(isKnown || isException) << meeting.example->function << " breaks the rule "
                                      << NameOf(ruleNames, meeting.rule) << " on the inputs "
                                      << NameOf(inputNames, meeting.inputs) << ": " << found;
}

}  // namespace
}  // namespace tovi::test
