#include "apps/render/CommandLine.h"

#include <algorithm>
#include <charconv>

#include "apps/render/Messages.h"
#include "apps/render/PixelTypes.h"
#include "apps/render/Values.h"
#include "platform/pelmora/function/CommonChoices.h"

namespace tovi::render {

const char usage[] =
    "render FUNCTION [NAME=VALUE …] -o OUT [--size W H] [--window X Y W H] [--type T] [--resampling R]\n"
    "       [--slice NAME=VALUE …] [--threads N]\n"
    "       [--trust FOLDER]\n"
    "render TEMPLATE [NAME=VALUE …] -o OUT …\n"
    "render CHAIN.zfr -o OUT …\n"
    "render --list [FUNCTION]\n"
    "render FUNCTION --help\n\n"
    "--list shows all functions, or the arguments of one with their choices, ranges and defaults. A choice is given\n"
    "by its name or its number. TEMPLATE is a JSON or XML file of nested functions, and NAME one of its variables.\n"
    "--trust lets functions run Python modules of that folder, with all rights that you have.\n"
    "R says how pixels are taken onto other cells: Nearest, Bilinear, Cubic, Majority or CubicSpline.\n"
    "--slice chooses among variables, times and depths: Variable=sst, StdTime=2020-01-31, depth=100. OUT holds all\n"
    "chosen slices when its extension is nc, and else one.\n"
    "T is a pixel type such as U8, S16 or F32, or GDAL's name for it. The extension of OUT chooses the format;\n"
    "\"zfr\" keeps the chain of functions itself, which renders again later. A function that makes features, like "
    "P2V,\n"
    "writes them when OUT has the extension of a vector format, such as gpkg, shp, geojson or csv.\n";

namespace {

// The words that are still to be read.
class Words {
 public:
  explicit Words(std::vector<std::string> words) : m_words(std::move(words)) {}

  bool AtEnd() const { return m_next == m_words.size(); }
  std::string Next() { return m_words[m_next++]; }

  std::string TextFor(const std::string& option) {
    if (AtEnd()) Complain(option + " needs more values.\n\n" + usage);
    return Next();
  }

  std::int32_t NumberFor(const std::string& option, std::int32_t least) {
    const std::string text = TextFor(option);
    std::int32_t value = 0;
    const auto [end, error] = std::from_chars(text.data(), text.data() + text.size(), value);
    if (error != std::errc() || end != text.data() + text.size() || value < least)
      Complain(option + ": " + text + " is no whole number of at least " + std::to_string(least) + ".");
    return value;
  }

 private:
  std::vector<std::string> m_words;
  std::size_t m_next = 0;
};

Assignment ReadPair(const std::string& word) {
  const std::size_t equal = word.find('=');
  if (equal == std::string::npos || equal == 0) Complain("What is " + word + "?\n\n" + usage);
  return {word.substr(0, equal), word.substr(equal + 1)};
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
    settings.slices.push_back(ReadPair(words.TextFor(option)));
  } else if (option == "--type") {
    settings.type = OutputTypeNamed(words.TextFor(option));
  } else {
    Complain("What is " + option + "?\n\n" + usage);
  }
}

void ReadAssignment(const std::string& word, std::vector<Assignment>& assignments) {
  const Assignment assignment = ReadPair(word);
  if (std::ranges::count(assignments, assignment.name, &Assignment::name) > 0)
    Complain(assignment.name + " is given twice. Several values go into one list, like '[\"a.tif\", \"b.tif\"]'.");
  assignments.push_back(assignment);
}

}  // namespace

Settings ParseCommandLine(std::vector<std::string> all) {
  Settings settings;
  Words words(std::move(all));
  while (!words.AtEnd() && settings.task != Settings::Task::Help) {
    const std::string word = words.Next();
    if (word.starts_with('-')) ReadOption(word, words, settings);
    else if (settings.function.empty()) settings.function = word;
    else ReadAssignment(word, settings.assignments);
  }
  if (settings.task == Settings::Task::Help && !settings.function.empty()) settings.task = Settings::Task::List;
  if (settings.task == Settings::Task::Render && (settings.function.empty() || settings.out.empty())) Complain(usage);
  return settings;
}

}  // namespace tovi::render
