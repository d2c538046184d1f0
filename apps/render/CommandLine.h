// Parses the words of the command. The meaning of NAME=VALUE depends on the function: see ValuesOfTexts.h.
#pragma once

#include "platform/host/rasters/Tiles.h"
#include "platform/toolkit/texts/UserErrors.h"
#include "platform/toolkit/texts/ValuesOfTexts.h"

namespace tovi::render {

extern const char usage[];

using namespace texts;

struct Settings {
  enum class Task {
    Render,
    List,  // the arguments of `function`, or all functions if it is empty
    Help,  // prints `usage`
  };

  Task task = Task::Render;
  std::string function;  // or the file of a template or a chain
  std::vector<Assignment> assignments;
  std::vector<Assignment> slices;  // a name may occur several times
  std::string out;
  // These two are set when the function is bound, and not by ParseCommandLine.
  std::vector<String> openedFiles;               // all files that the function has opened
  std::vector<String> openedDatasets;            // the same without dependent files, like the tiles of a mosaic
  std::int32_t width = 0, height = 0;            // 0: the function's own size
  PixelWindow window = {};                       // a width of 0 means the whole output
  rstPixelType type = rstUnknown;                // unknown: the function's own
  std::optional<rstResamplingTypes> resampling;  // empty: nearest for classes, otherwise bilinear
  std::int32_t threads = GetProcessorCount();
  std::vector<std::string> trustedFolders;  // their Python modules may run
};

// `words` are the arguments of the program, without its name.
Settings ParseCommandLine(std::vector<std::string> words);

}  // namespace tovi::render
