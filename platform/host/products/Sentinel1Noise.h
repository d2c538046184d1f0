// The noise tables of Sentinel-1.
#pragma once

#include <pugixml.hpp>

#include "platform/host/documents/Json.h"

namespace tovi {

// The acquisition times of an image's lines, in microseconds as in SARTexts.h. `burstStarts` is empty if the image has
// no bursts.
struct AnnotatedLines {
  std::int64_t firstTime = 0;
  double interval = 0;
  std::int64_t linesPerBurst = 0, count = 0;
  std::vector<std::int64_t> burstStarts;

  std::int64_t TimeOf(std::int64_t line) const;
};

// Returns the list "SAR_Noise_NoiseVectors", with its values "noiseLut". Since 2018, the noise is the product of two
// tables: one along the columns, and one along the lines of each part of the image. The list has a vector for each
// value of the second table. Null if the document has no noise.
ComPtr<IJSONArray> ReadNoiseVectors(const pugi::xml_node& noise, const AnnotatedLines& lines);

// Returns the document and the lines as one text, which is much shorter than the list, so files store this. Empty if
// the document has no noise.
std::string TextOfNoise(const pugi::xml_node& noise, const AnnotatedLines& lines);
ComPtr<IJSONArray> ReadNoiseVectors(const std::string& text);

}  // namespace tovi
