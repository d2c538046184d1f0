#include "apps/render/CommandLine.h"

#include <charconv>
#include <filesystem>

#include "apps/render/PixelTypes.h"
#include "platform/runtime/Similar.h"
#include "platform/toolkit/arguments/CommonChoices.h"

namespace tovi::render {

const char usage[] =
    "render FUNCTION [NAME=VALUE …] -o OUT [OPTION …]\n"
    "\n"
    "Runs a raster function, and writes its output to the file OUT:\n"
    "\n"
    "    render Hillshade DEM=elevation.tif Azimuth=300 -o hillshade.png\n"
    "\n"
    "render --list              lists all functions: render --list | grep -i mean\n"
    "render Hillshade --help    lists the arguments of a function\n"
    "\n"
    "Common tasks:\n"
    "\n"
    "    render Reproject Raster=in.tif SpatialReference=EPSG:3857 -o out.tif   # reproject\n"
    "    render Resample Raster=in.tif OutputCellsize=30 -o out.tif             # resample\n"
    "    render Clip Raster=in.tif ClippingGeometry=area.gpkg -o out.tif        # clip\n"
    "    render Mask Raster=in.tif NoDataValues=0 -o out.tif                    # set NoData\n"
    "    render Slope DEM=in.tif -o out.tif                                     # slope\n"
    "\n"
    "docs/jobs.md has more, also for zonal statistics and values at points.\n"
    "\n"
    "FUNCTION can also be a file: a template of nested functions in JSON or XML, whose\n"
    "variables are the NAMEs, or a chain of functions that was saved with -o NAME.zfr.\n"
    "\n"
    "-o OUT              The output file. An existing file is overwritten. The extension\n"
    "                    selects the format, like tif, png or nc. The extension zfr saves the\n"
    "                    chain of functions instead of pixels. Vector formats, like gpkg or\n"
    "                    geojson, are for functions that return features, like P2V.\n"
    "--size W H          The width and height of the output in pixels. Slopes, moving windows\n"
    "                    and kernels are computed on the resulting cells. To compute them on\n"
    "                    the original cells, apply Resample with OutputCellsize to the result.\n"
    "--window X Y W H    Writes only this part of the output: the first column and row, counted\n"
    "                    from 0, and the width and height in pixels. Pictures are stretched\n"
    "                    from the lowest to the highest value in the window.\n"
    "--type T            The pixel type of the output, like U8, S16 or F32, or GDAL's name, like\n"
    "                    Byte or Float32. Fractions are rounded. But if the input has whole\n"
    "                    numbers, Resample truncates averages, and Reproject truncates heights\n"
    "                    that it converts to another vertical datum.\n"
    "--resampling R      The resampling method of all functions in a chain that do not set their\n"
    "                    own: Nearest (nearest neighbour), Bilinear, Cubic, CubicSpline or\n"
    "                    Majority. Default: Nearest for classes, otherwise Bilinear; see\n"
    "                    docs/results.md. For larger cells, Bilinear returns the mean of the\n"
    "                    covered cells, or of the file's overviews.\n"
    "--slice NAME=VALUE  Selects a variable, time or depth of a file like netCDF: Variable=sst,\n"
    "                    StdTime=2020-01-31, depth=100. It can be repeated. A .nc file gets all\n"
    "                    selected slices, other formats get one.\n"
    "--threads N         The number of threads. Default: the number of processors.\n"
    "--trust FOLDER      Allows functions to run Python modules in this folder, with all your\n"
    "                    rights.\n";

namespace {

constexpr struct {
  const char *name, *example;
} knownOptions[] = {
    {"-o", "-o out.tif"},
    {"--size", "--size 800 600"},
    {"--window", "--window 0 0 800 600"},
    {"--type", "--type F32"},
    {"--resampling", "--resampling Nearest"},
    {"--slice", "--slice StdTime=2020-01-31"},
    {"--threads", "--threads 4"},
    {"--trust", "--trust FOLDER"},
    {"--list", "--list"},
    {"--help", "--help"},
    {"-h", "-h"},
};

const char* ExampleOf(const std::string& option) {
  for (const auto& known : knownOptions)
    if (known.name == option) return known.example;
  return nullptr;
}

// Options of GDAL's programs, with advice on what to use instead.
constexpr struct {
  const char *option, *advice;
} gdalOptions[] = {
    {"--output", "Name the output file with -o, as in -o out.tif."},
    {"--out", "Name the output file with -o, as in -o out.tif."},
    {"-i", "Input files are arguments of the function, like DEM=FILE."},
    {"-of", "The extension of the output file selects the format, as in -o out.png."},
    {"-ot", "Set the pixel type with --type, as in --type F32."},
    {"-r", "Set the resampling method with --resampling, as in --resampling Nearest."},
    {"-co", "Creation options are not supported."},
    {"-overwrite", "An existing output file is always overwritten."},
    {"-t_srs", "To reproject, use the function Reproject with SpatialReference=EPSG:CODE."},
    {"-tr", "For another cell size, use Resample with OutputCellsize, or Reproject with XCellsize and YCellsize."},
    {"-ts", "Set the size with --size, as in --size 800 600."},
    {"-outsize", "Set the size with --size, as in --size 800 600."},
    {"-srcwin", "Select a window with --window, as in --window 0 0 800 600."},
    {"-te", "To clip, use the function Clip with Extent=\"XMIN YMIN XMAX YMAX\"."},
    {"-projwin", "To clip, use the function Clip with Extent=\"XMIN YMIN XMAX YMAX\"."},
    {"-cutline", "To clip, use the function Clip with ClippingGeometry=FILE."},
    {"-b", "To select bands, use the function ExtractBand with BandIDs, which count from 0."},
    {"-a_nodata", "To set NoData, use the function Mask with NoDataValues."},
    {"-srcnodata", "To set NoData, use the function Mask with NoDataValues."},
    {"-scale", "To stretch values for display, use the function Stretch."},
};

[[noreturn]] void RefuseOption(const std::string& option, const Settings& settings) {
  const std::string unknown = "There is no option " + option + ". ";
  for (const auto& gdalOption : gdalOptions)
    if (gdalOption.option == option) ThrowError(unknown + gdalOption.advice);
  const std::vector<String> known = ListOf(knownOptions, [](const auto& each) { return FromUtf8(each.name); });
  if (const String similar = MostSimilar(FromUtf8(option), known); !similar.empty() && option.starts_with("--"))
    ThrowError(unknown + "Did you mean " + ToUtf8(similar) + "?");
  ThrowError(unknown + "Arguments are written NAME=VALUE, without dashes. render " +
             (settings.function.empty() ? "FUNCTION" : settings.function) + " --help lists them.");
}

// The words of the command that are still to be parsed.
class Words {
 public:
  explicit Words(std::vector<std::string> words) : m_words(std::move(words)) {}

  bool AtEnd() const { return m_next == m_words.size(); }
  std::string Next() { return m_words[m_next++]; }
  // Returns the word before the last one that Next() has returned; "" if there is none.
  std::string Previous() const { return m_next < 2 ? std::string() : m_words[m_next - 2]; }

  // Returns the option in a word. For "--type=F32", this is "--type", and the next word becomes "F32".
  std::string OptionIn(const std::string& word) {
    const std::size_t equal = word.find('=');
    if (equal == std::string::npos || !ExampleOf(word.substr(0, equal))) return word;
    m_words[--m_next] = word.substr(equal + 1);
    return word.substr(0, equal);
  }

  std::string TextFor(const std::string& option) {
    const auto count = std::ranges::count(std::string_view(ExampleOf(option)), ' ');
    if (AtEnd() || ExampleOf(m_words[m_next]))
      ThrowError(option + " lacks a value. It takes " + std::to_string(count) + ", as in " + ExampleOf(option) + ".");
    return Next();
  }

  std::int32_t NumberFor(const std::string& option, std::int32_t minimum) {
    const std::string text = TextFor(option);
    std::int32_t value = 0;
    const auto [end, error] = std::from_chars(text.data(), text.data() + text.size(), value);
    if (error != std::errc() || end != text.data() + text.size() || value < minimum)
      ThrowError(option + ": " + text + " is not a whole number of at least " + std::to_string(minimum) +
                 ". Write it as in " + ExampleOf(option) + ".");
    return value;
  }

 private:
  std::vector<std::string> m_words;
  std::size_t m_next = 0;
};

std::optional<Assignment> ParseAssignment(const std::string& word) {
  const std::size_t equal = word.find('=');
  if (equal == std::string::npos || equal == 0) return std::nullopt;
  return Assignment{word.substr(0, equal), word.substr(equal + 1)};
}

void ReadOption(const std::string& option, Words& words, Settings& settings) {
  if (option == "--list") {
    settings.task = Settings::Task::List;
  } else if (option == "-h" || option == "--help") {
    settings.task = Settings::Task::Help;
  } else if (option == "-o") {
    settings.out = words.TextFor(option);
  } else if (option == "--size") {
    settings.width = words.NumberFor(option, 1);
    settings.height = words.NumberFor(option, 1);
  } else if (option == "--window") {
    settings.window = {words.NumberFor(option, 0), words.NumberFor(option, 0), words.NumberFor(option, 1),
                       words.NumberFor(option, 1)};
  } else if (option == "--threads") {
    settings.threads = words.NumberFor(option, 1);
  } else if (option == "--trust") {
    settings.trustedFolders.push_back(words.TextFor(option));
  } else if (option == "--resampling") {
    constexpr ArgumentRow methods{.kind = ArgumentKind::Long, .choices = resamplingTypes};
    const Variant method = ValueFor(methods, option, words.TextFor(option));
    settings.resampling = static_cast<rstResamplingTypes>(To<std::int32_t>(method));
  } else if (option == "--slice") {
    const std::string text = words.TextFor(option);
    const std::optional<Assignment> slice = ParseAssignment(text);
    if (!slice) ThrowError("--slice " + text + ": Write the dimension too, as in " + ExampleOf(option) + ".");
    settings.slices.push_back(*slice);
  } else if (option == "--type") {
    settings.type = OutputTypeNamed(words.TextFor(option));
  } else {
    RefuseOption(option, settings);
  }
}

// Handles a word that is neither an option nor NAME=VALUE. Either the shell has split an argument, or a name is
// missing.
void ReadUnnamedWord(const std::string& word, Words& words, Settings& settings) {
  const std::string previous = words.Previous();
  const std::optional<Assignment> before = ParseAssignment(previous);
  if (word.starts_with('=') || (before && before->text.empty()))
    ThrowError("Write " + previous + word + (word == "=" && !words.AtEnd() ? words.Next() : "") + ", without blanks.");
  if (before && std::filesystem::exists(word))
    ThrowError(word +
               " has no argument name. For several files, use a list in an argument like Rasters of MosaicRasters: "
               "Rasters='[\"" +
               before->text + "\", \"" + word + "\"]'");
  if (before && !std::filesystem::exists(before->text) && word.find(':') == std::string::npos)
    ThrowError(word + " has no argument name. Quote values with blanks: " + before->name + "=\"" + before->text + " " +
               word + "\"");
  settings.assignments.push_back({.name = {}, .text = word});  // RefuseUnnamedWords will suggest a name
}

void ReadArgument(const std::string& word, Words& words, Settings& settings) {
  const std::optional<Assignment> assignment = ParseAssignment(word);
  if (!assignment) return ReadUnnamedWord(word, words, settings);
  if (std::ranges::count(settings.assignments, assignment->name, &Assignment::name) > 0)
    ThrowError(assignment->name +
               " is given twice. For several values, write one list, like '[\"a.tif\", \"b.tif\"]'. To merge several "
               "rasters, use MosaicRasters.");
  settings.assignments.push_back(*assignment);
}

void CheckSettings(const Settings& settings) {
  if (settings.function.empty())
    ThrowError("The function is missing. render --list names them all, and render --help tells how to run one.");
  if (ExampleOf("--" + settings.function)) ThrowError("Did you mean render --" + settings.function + "?");
  if (settings.out.empty()) ThrowError("The output file is missing. Name it with -o, as in -o out.tif.");
  const std::filesystem::path folder = std::filesystem::path(settings.out).parent_path();
  if (!folder.empty() && !std::filesystem::exists(folder))
    ThrowError("-o " + settings.out + ": There is no folder " + folder.string() + ".");
}

}  // namespace

Settings ParseCommandLine(std::vector<std::string> all) {
  Settings settings;
  Words words(std::move(all));
  while (!words.AtEnd() && settings.task != Settings::Task::Help) {
    const std::string word = words.Next();
    if (word.starts_with('-')) ReadOption(words.OptionIn(word), words, settings);
    else if (settings.function.empty()) settings.function = word;
    else ReadArgument(word, words, settings);
  }
  if (settings.task == Settings::Task::Help) {
    if (settings.function.empty() && !words.AtEnd()) settings.function = words.Next();  // --help FUNCTION
    if (!settings.function.empty()) settings.task = Settings::Task::List;
  }
  if (settings.task == Settings::Task::Render) CheckSettings(settings);
  return settings;
}

}  // namespace tovi::render
