// One small working example of each function, and the files that the examples read.
#pragma once

#include <vector>

#include "tests/Support.h"

namespace tovi::test {

// What every function keeps to wherever its inputs, its readers and files meet. MeetingTest.cpp has the test of each.
enum class Rule {
  Slices,      // slice k of the output is the function of slice k
  Window,      // a window is that part of the whole, at any size, whatever the blocks
  Type,        // a reader of F64 gets the same numbers
  Arithmetic,  // so does a function that adds 0,
  Calculator,  // and the calculator
  Asked,       // a type that is asked of the next step is computed as if it was asked of the function
  Edge,        // beyond the output's extent nothing is valid
  Memory,      // a block has the same bytes whatever lay in memory before, also under its invalid pixels
  Chain,       // a chain that was saved has the same pixels
  Travel,      // also after it went elsewhere, with all that it reads
  Inputs,      // which the chain names, so that nobody writes over them
  Place,       // no pixel lies outside the footprint that is stated
  File,        // so has a file, with those that were valid and no others
  Host,        // a program that opens the function as a template and saves it gets the file of `render`
  Statistics,  // what that file states about its pixels is true
  Colours,     // colours of an input's classes are not given to other numbers
  NoData,      // which number stands for the inputs' holes makes no difference
  Scale,       // a scale or a unit is only stated of numbers that it is true of
  Packing,     // what was measured counts, whatever scale and offset each of several rasters states
  Codes,       // numbers that stand for something are not averaged at another size
  FileCodes,   // not even after they were in a file
  Sizes,       // a smaller view of even ground has the numbers of the full size
  Steps,       // a chain gives what the same steps give through files
  Neighbours,  // a variable of a file is what it is alone, whatever else the file holds
  Silence,     // ordinary work brings no warning
};

// Why a function's method cannot keep a rule.
struct Exception {
  Rule rule;
  const char* reason;
};

// What the numbers of an output are. Codes stand for something, and there is nothing between two of them.
enum class Numbers { Measure, AreCodes };

struct Example {
  // In any order: how blocks matter, what the numbers are, exceptions.
  template <class... Traits>
  Example(const char* name, std::vector<const char*> values, const Traits&... traits)
      : function(name), arguments(std::move(values)) {
    (Note(traits), ...);
  }

  const char* function;                // as `render --list` names it
  std::vector<const char*> arguments;  // NAME=VALUE, as `render` takes them
  Blocks blocks = Blocks::DoNotMatter;
  Numbers numbers = Numbers::Measure;
  std::vector<Exception> exceptions = {};

 private:
  void Note(Blocks trait) { blocks = trait; }
  void Note(Numbers trait) { numbers = trait; }
  void Note(const Exception& trait) { exceptions.push_back(trait); }
};
inline void PrintTo(const Example& example, std::ostream* out) { *out << example.function; }

struct ExampleFamily {
  const char* name;               // the folder under functions/
  std::vector<Example> examples;  // long tests take the first one only
};

const std::vector<ExampleFamily>& ExampleFamilies();
std::vector<Example> AllExamples();

// How the rasters among the inputs are stored. Only those on the map are classes or packed.
struct Packing {
  double scale, offset;  // the values are numbers · scale + offset, and the same for each packing
};
inline constexpr const char16_t* packedUnit = u"m";
struct InputKind {
  std::uint32_t variation = 0;        // others have the same grids and other pixels
  std::optional<double> noData = {};  // 0 or 255, which no valid pixel has
  bool areClasses = false;            // those of a single band hold a few of `classCodes`
  bool areEven = false;               // they rise by the same from pixel to pixel, without holes
  bool haveOverviews = false;
  std::optional<Packing> packing = {};
  std::optional<Packing> packingOfSecond = {};  // of other.tif and depths.tif, when it differs
  const char16_t* unit = nullptr;               // of the images on the map
  // The same whole numbers, in types of their own or among fractions.
  enum class Type { Usual, Whole, Floating } type = Type::Usual;
};
inline constexpr double classCodes[] = {3, 50, 117, 200};

// Into the folder that the process works in.
void WriteExampleInputs(const InputKind& kind = {});

}  // namespace tovi::test
