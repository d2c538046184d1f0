// One small working example of each function, and the files that the examples read.
#pragma once

#include <vector>

#include "tests/Support.h"

namespace tovi::test {

struct Example {
  const char* function;                // as `render --list` names it
  std::vector<const char*> arguments;  // NAME=VALUE, as `render` takes them
  Blocks blocks = Blocks::DoNotMatter;
};
inline void PrintTo(const Example& example, std::ostream* out) { *out << example.function; }

struct ExampleFamily {
  const char* name;               // the folder under functions/
  std::vector<Example> examples;  // long tests take the first one only
};

const std::vector<ExampleFamily>& ExampleFamilies();

// Into the folder that the process works in.
void WriteExampleInputs();

}  // namespace tovi::test
