// The words of the command, sorted. What NAME=VALUE means depends on the function: see ValuesOfTexts.h.
#pragma once

#include "platform/host/rasters/Tiles.h"
#include "platform/pelmora/texts/Complaints.h"
#include "platform/pelmora/texts/ValuesOfTexts.h"

namespace tovi::render {

extern const char usage[];

using namespace texts;

struct Settings {
  enum class Task { Render, List, Help };

  Task task = Task::Render;
  std::string function;  // or the file of a template or a chain
  std::vector<Assignment> assignments;
  std::vector<Assignment> slices;  // a name may stand there several times
  std::string out;
  std::vector<String> openedFiles;               // that were read for the arguments; known once these are bound
  std::vector<String> openedDatasets;            // the same without what belongs to them, like the tiles of a mosaic
  std::int32_t width = 0, height = 0;            // 0: the function's own size
  PixelWindow window = {};                       // no width: all
  rstPixelType type = rstUnknown;                // unknown: the function's own
  std::optional<rstResamplingTypes> resampling;  // none: bilinear, and nearest for what may be classes
  std::int32_t threads = GetProcessorCount();
  std::vector<std::string> trustedFolders;  // whose Python modules may run
};

// The words after the program's name.
Settings ParseCommandLine(std::vector<std::string> words);

}  // namespace tovi::render
