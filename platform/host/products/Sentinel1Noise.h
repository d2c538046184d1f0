// The noise tables of Sentinel-1.
#pragma once

#include <pugixml.hpp>

#include "platform/host/documents/Json.h"

namespace tovi {

// When the lines of an image were seen: `burstStarts` is empty for a continuous one. Microseconds.
struct AnnotatedLines {
  std::int64_t firstTime = 0;
  double interval = 0;
  std::int64_t linesPerBurst = 0, count = 0;
  std::vector<std::int64_t> burstStarts;

  std::int64_t TimeOf(std::int64_t line) const;
};

// The list "SAR_Noise_NoiseVectors" with its values "noiseLut". Since 2018 the noise is a product of two tables, one
// along the columns and one along the lines of each part of the image; the list has a vector wherever the second has a
// value. Null for a document without noise.
ComPtr<IJSONArray> ReadNoiseVectors(const pugi::xml_node& noise, const AnnotatedLines& lines);

// The document and the lines in one text, which is much shorter than the list; files keep the noise in this form. Empty
// for a document without noise.
std::string TextOfNoise(const pugi::xml_node& noise, const AnnotatedLines& lines);
ComPtr<IJSONArray> ReadNoiseVectors(const std::string& text);

}  // namespace tovi
