// One small working example of each function, and the files that the examples read.
#pragma once

#include <vector>

#include "tests/Support.h"

namespace tovi::test {

// The rules that every function must keep for all kinds of inputs, callers and files. RulesTest.cpp tests each of
// them.
enum class Rule {
  Slices,      // slice k of the output is computed from slice k of the inputs
  Window,      // a window has the pixels of the whole raster, at any size and with any blocks
  Type,        // the values are the same if they are read as F64
  Arithmetic,  // the values are the same if another function adds 0
  Calculator,  // the values are the same if the raster calculator adds 0
  Asked,       // a pixel type requested from the next step has the same effect as one requested from the function
  Edge,        // pixels outside the output's extent are invalid
  Memory,      // the bytes of a block do not depend on its previous content, not even those of invalid pixels
  Chain,       // a saved chain has the same pixels
  Travel,      // a saved chain has the same pixels after it was moved together with all files that it reads
  Inputs,      // the chain lists all files that it reads, so that they are not overwritten
  Place,       // all valid pixels are inside the declared footprint
  File,        // a saved file has the same valid pixels, and no others
  Host,        // a program that opens the function as a template and saves it gets the same file as `render`
  Statistics,  // the statistics in that file are correct
  Colours,     // colours of an input's classes are not assigned to other values
  NoData,      // results do not depend on which NoData value the inputs have
  Scale,       // a scale or a unit is declared only if it is correct for the values
  Packing,     // functions compute with unpacked values, even if each raster has its own scale and offset
  Codes,       // codes are not averaged if the output is read in another size
  FileCodes,   // codes are not averaged after they were saved to a file, either
  Sizes,       // for an even slope, larger cells have the values of the original cells
  Steps,       // a chain gives the same result as single steps with files between them
  Neighbours,  // the result for a variable does not depend on other variables in the file
  Silence,     // ordinary use causes no warnings
};

// The reason why a function's method cannot keep a rule.
struct Exception {
  Rule rule;
  const char* reason;
};

// Whether an output contains measurements or codes, between which there are no intermediate values.
enum class Numbers { AreMeasurements, AreCodes };

struct Example {
  // Traits, in any order: whether blocks matter, measurements or codes, exceptions.
  template <class... Traits>
  Example(const char* name, std::vector<const char*> values, const Traits&... traits)
      : function(name), arguments(std::move(values)) {
    (Note(traits), ...);
  }

  const char* function;                // as in `render --list`
  std::vector<const char*> arguments;  // NAME=VALUE, like on the command line of `render`
  Blocks blocks = Blocks::DoNotMatter;
  Numbers numbers = Numbers::AreMeasurements;
  std::vector<Exception> exceptions = {};

 private:
  void Note(Blocks trait) { blocks = trait; }
  void Note(Numbers trait) { numbers = trait; }
  void Note(const Exception& trait) { exceptions.push_back(trait); }
};
inline void PrintTo(const Example& example, std::ostream* out) { *out << example.function; }

struct ExampleFamily {
  const char* name;               // the folder under functions/
  std::vector<Example> examples;  // long tests use only the first one
};

const std::vector<ExampleFamily>& ExampleFamilies();
std::vector<Example> AllExamples();

struct Packing {
  double scale, offset;  // values are numbers · scale + offset, and are the same for each packing
};
inline constexpr const char16_t* packedUnit = u"m";
// How the input rasters are stored. Only those on the map can have classes or be packed.
struct InputKind {
  std::uint32_t variation = 0;        // other variations have the same grids, but other pixels
  std::optional<double> noData = {};  // 0 or 255; both are missing pixels, so that the choice changes no pixel
  bool areClasses = false;            // rasters with a single band contain some of `classCodes`
  bool areEven = false;               // values increase evenly from pixel to pixel, and none are missing
  bool haveOverviews = false;
  std::optional<Packing> packing = {};
  std::optional<Packing> packingOfSecond = {};  // of other.tif and depths.tif, if it differs
  const char16_t* unit = nullptr;               // of the images on the map
  // Usual: each file has the type that is typical of its content. Whole and Floating: all have the same integers,
  // stored in integer types or as F64.
  enum class Type { Usual, Whole, Floating } type = Type::Usual;
};
inline constexpr double classCodes[] = {3, 50, 117, 200};

// Writes the files into the current folder.
void WriteExampleInputs(const InputKind& kind = {});

}  // namespace tovi::test
