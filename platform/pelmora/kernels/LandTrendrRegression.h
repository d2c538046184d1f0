// Temporal segmentation of yearly values, after Kennedy, Yang and Cohen (2010): a pixel's years are described by a few
// straight pieces that meet, so that a lasting change stands out from the noise between the years.
#pragma once

#include <array>

#include "platform/host/multidimensional/CubeInfo.h"

namespace tovi {

struct LandTrendrSettings {
  TextView snappingDate;  // "06-30", or a full date of which month and day count; the middle of the year when empty
  double bestModelProportion = 1.25;  // how much less significant than the best a model with more segments may be
  std::int32_t maximumSegments = 5, minimumObservations = 6;
  double spikeThreshold = 0.9;  // from 0, where every point counts as a spike, to 1, where none does
  std::int32_t vertexCountOvershoot = 2;
  double recoveryThreshold = 0.25;  // no recovery takes back more than this part of the range in a year
  double pValueThreshold = 0.1;
  bool preventsOneYearRecovery = true;
  bool recoveryIncreases = false;  // whether growing vegetation has rising values
  std::int32_t startYear, endYear;
  std::span<const double> outputYears;
  std::int32_t band;  // in which changes are looked for
  bool hasOtherBands = false;
};

struct LandTrendrObservation {
  double time;                 // in days
  std::vector<double> values;  // of all bands
};

enum LandTrendrCoefficient { landTrendrSlope, landTrendrIntercept, landTrendrRmse, landTrendrMagnitude };

struct LandTrendrSegment {
  std::int32_t first, last;                   // output years; the last one of a segment is the first one of the next
  std::vector<std::array<double, 4>> models;  // of the processing band, then of the others when they are asked for
};

// Segments are in time order and cover all output years. Too few years fail.
HRESULT LandTrendrRegression(std::span<const LandTrendrObservation> series, const LandTrendrSettings& settings,
                             std::vector<LandTrendrSegment>& out);

// The day of the year that observations are taken near to, as "MM-DD" or a full date; the first of July when empty.
struct SnappingDay {
  unsigned month = 7, day = 1;

  double In(std::int32_t year) const;  // the 28th of February where a year lacks the 29th
};
HRESULT ParseSnappingDate(TextView text, SnappingDay& out);

// The time of each slice along the dimension, and the calendar years of the first and the last. E_INVALIDARG when there
// are none.
HRESULT GetLandTrendrYearRange(const CubeDimension& dimension, std::int32_t& startYear, std::int32_t& endYear,
                               std::vector<double>& times);
// The years that a dimension of yearly values has, ascending, and the snapping date in each of them.
HRESULT GetLandTrendrYearValues(const CubeDimension& yearly, TextView snappingDate, std::vector<double>& years,
                                std::vector<DimensionValue>& dates);

}  // namespace tovi
