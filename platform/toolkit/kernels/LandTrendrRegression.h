// Temporal segmentation of yearly values (Kennedy, Yang and Cohen 2010): a pixel's values are approximated by a few
// connected line segments, so that lasting changes stand out from the noise between years.
#pragma once

#include <array>

#include "platform/host/multidimensional/CubeInfo.h"

namespace tovi {

struct LandTrendrSettings {
  TextView snappingDate;  // "06-30", or a full date whose year is ignored; empty for the middle of the year
  // A model with more segments is preferred if its p-value is at most this multiple of the best one.
  double bestModelProportion;
  std::int32_t maximumSegments, minimumObservations;
  double spikeThreshold;              // from 0, where every point is a spike, to 1, where none is
  std::int32_t vertexCountOvershoot;  // how many vertices too many are found first; then the weakest are removed
  double recoveryThreshold;           // the largest fraction of the range that may be recovered in a year
  double pValueThreshold;
  bool preventsOneYearRecovery;
  bool recoveryIncreases;  // whether values increase when vegetation grows
  std::int32_t startYear, endYear;
  std::span<const double> outputYears;  // in ascending order
  std::int32_t band;                    // in which changes are searched
  bool modelsOtherBands;                // whether all other bands get models, too, with the same vertices
};

struct LandTrendrObservation {
  double time;                 // in days, see StdTime.h
  std::vector<double> values;  // of all bands
};

// The slope is the change per year, the intercept the value of the line in the year 0, and the magnitude the change
// over the whole segment. The RMSE is that of the whole series.
enum LandTrendrCoefficient { landTrendrSlope, landTrendrIntercept, landTrendrRmse, landTrendrMagnitude };

struct LandTrendrSegment {
  std::int32_t first, last;  // indices of output years; the last one of a segment is the first one of the next
  // Numbers in the order of LandTrendrCoefficient, for the band with the changes, then for the others if requested.
  std::vector<std::array<double, 4>> models;
};

// The segments are in order of time, and cover all output years. Fails if there are too few years.
HRESULT LandTrendrRegression(std::span<const LandTrendrObservation> series, const LandTrendrSettings& settings,
                             std::vector<LandTrendrSegment>& out);

// The day of the year from which the nearest observation is used, as "MM-DD" or a full date; the default is 1 July.
struct SnappingDay {
  unsigned month = 7, day = 1;

  double In(std::int32_t year) const;  // 28 February if the year has no 29th
};
HRESULT ParseSnappingDate(TextView text, SnappingDay& out);

// Returns the time of each slice along the dimension, and the years of the first and the last one. E_INVALIDARG if
// there are none.
HRESULT GetLandTrendrYearRange(const CubeDimension& dimension, std::int32_t& startYear, std::int32_t& endYear,
                               std::vector<double>& times);
// Returns the years in a dimension of yearly values, in ascending order, and the snapping date in each of them.
HRESULT GetLandTrendrYearValues(const CubeDimension& yearly, TextView snappingDate, std::vector<double>& years,
                                std::vector<DimensionValue>& dates);

}  // namespace tovi
