/*
 * Approximates yearly values by connected line segments and returns the coefficients of each
 * segment. LandTrendrRegression picks one observation per year, flattens spikes in the searched
 * band and passes the series to ChooseVertices, which starts with many vertices, removes them one
 * by one and picks a model by its p-value. The vertices found there are then used by FitLine for
 * each requested band. Nearly all steps rely on years that strictly ascend and on at least two of
 * them, which LandTrendrRegression ensures before it calls them.
 */
#include "platform/toolkit/kernels/LandTrendrRegression.h"

#include <boost/math/distributions/fisher_f.hpp>
#include <boost/math/special_functions/binomial.hpp>
#include <numeric>
#include <set>

#include "platform/host/multidimensional/StdTime.h"

namespace tovi {
namespace {

using std::chrono::floor;
using std::chrono::year_month_day;

// Rounding down to days keeps times before 1970 in their year: a quarter of a day before 1970
// belongs to 31 December 1969, whereas truncation would give 1 January 1970.
std::int32_t YearOf(double time) {
  return static_cast<int>(year_month_day(floor<std::chrono::days>(ToTimePoint(time))).year());
}

// One value for each year.
struct Yearly {
  std::vector<double> years, values;
  std::size_t Count() const { return years.size(); }
};
using Vertices = std::vector<std::size_t>;  // indices of years in ascending order, including the first and the last one

// ---- line segments

// A continuous piecewise linear function with its breaks at the vertices, fitted by least squares.
struct BrokenLine {
  std::vector<double> heights;  // at the vertices
  double squaredError;
};
// Solves the normal equations for the heights at the vertices. For the years 2000 to 2002 with
// values 1, 2 and 6 and vertices at both ends, the heights are 0.5 and 5.5, and the squared error
// is 0.25 + 1 + 0.25 = 1.5. Vertices must be distinct, or a segment would have length 0.
BrokenLine FitLine(const Yearly& series, const Vertices& vertices) {
  const std::size_t corners = vertices.size();
  // Visits each year once, with its line segment and the relative position in it.
  const auto visit = [&](const auto& use) {
    for (std::size_t segment = 0; segment + 1 < corners; ++segment) {
      const double from = series.years[vertices[segment]], length = series.years[vertices[segment + 1]] - from;
      // A vertex between two segments belongs to both, so later segments skip their first year.
      // Otherwise, it would count twice.
      for (std::size_t i = vertices[segment] + (segment > 0); i <= vertices[segment + 1]; ++i)
        use(segment, (series.years[i] - from) / length, series.values[i]);
    }
  };
  // Each height only affects the two segments that meet there, so the normal equations are tridiagonal.
  std::vector<double> diagonal(corners), offDiagonal(corners);
  // The heights first hold the right-hand side of the equations and are then turned into the
  // solution in place.
  BrokenLine line{std::vector<double>(corners), 0};
  std::vector<double>& heights = line.heights;
  visit([&](std::size_t segment, double part, double value) {
    diagonal[segment] += (1 - part) * (1 - part);
    diagonal[segment + 1] += part * part;
    offDiagonal[segment] += part * (1 - part);
    heights[segment] += (1 - part) * value;
    heights[segment + 1] += part * value;
  });
  // Forward elimination, followed by back substitution from the last vertex. No pivoting is
  // needed: each vertex is itself a year and adds 1 to its diagonal element, which keeps the
  // matrix positive definite.
  for (std::size_t i = 1; i < corners; ++i) {
    const double share = offDiagonal[i - 1] / diagonal[i - 1];
    diagonal[i] -= share * offDiagonal[i - 1];
    heights[i] -= share * heights[i - 1];
  }
  heights[corners - 1] /= diagonal[corners - 1];
  for (std::size_t i = corners - 1; i-- > 0;) heights[i] = (heights[i] - offDiagonal[i] * heights[i + 1]) / diagonal[i];
  visit([&](std::size_t segment, double part, double value) {
    const double error = heights[segment] + part * (heights[segment + 1] - heights[segment]) - value;
    line.squaredError += error * error;
  });
  return line;
}

// ---- spikes

void RemoveSpikes(double threshold, std::vector<double>& values) {
  // Each round flattens only the worst spike, because this changes how its neighbours are rated.
  // The number of rounds is limited to the number of values.
  for (std::size_t round = 0; round < values.size(); ++round) {
    double largest = 0;
    std::size_t at = 0;
    for (std::size_t i = 1; i + 1 < values.size(); ++i) {
      const double before = values[i - 1], after = values[i + 1];
      const double height = std::max(std::fabs(values[i] - before), std::fabs(values[i] - after));
      // Compares the difference of the neighbours with the height of the point above or below
      // them. For 10, 50, 12 the result is 1 - 2 / 40 = 0.95. In a lasting step such as 10, 10,
      // 50, 50, both inner points get 0, so real changes are kept.
      const double spike = height > 0 ? 1 - std::fabs(before - after) / height : 0;
      if (spike > largest) {
        largest = spike;
        at = i;
      }
    }
    if (!(largest > threshold)) return;
    // The stronger the spike, the closer the value moves to the mean of its neighbours: 50 becomes
    // 50 + 0.95 * (11 - 50) = 12.95. The first and the last value are never changed.
    values[at] += largest * ((values[at - 1] + values[at + 1]) / 2 - values[at]);
  }
}

// ---- vertices

// The point with the largest distance from a segment's regression line, and the mean squared distance.
struct Departure {
  std::size_t farthest;
  double meanSquare = 0;
};
// Fits a separate regression line to this part of the series, which needn't meet the lines of the
// adjacent segments.
Departure DepartureOf(const Yearly& series, std::size_t first, std::size_t last) {
  const double n = static_cast<double>(last - first + 1);
  double meanYear = 0, mean = 0, product = 0, square = 0;
  for (std::size_t i = first; i <= last; ++i) {
    meanYear += series.years[i] / n;
    mean += series.values[i] / n;
  }
  for (std::size_t i = first; i <= last; ++i) {
    product += (series.years[i] - meanYear) * (series.values[i] - mean);
    square += (series.years[i] - meanYear) * (series.years[i] - meanYear);
  }
  const double slope = square > 0 ? product / square : 0;
  Departure result{first, 0};
  double largest = -1;
  for (std::size_t i = first; i <= last; ++i) {
    const double distance = std::fabs(series.values[i] - mean - slope * (series.years[i] - meanYear));
    result.meanSquare += distance * distance / n;
    // The ends already are vertices, so only years between them can become a new one. Without such
    // a year, `farthest` remains `first`, which is why FindVertices skips short segments.
    if (i > first && i < last && distance > largest) {
      largest = distance;
      result.farthest = i;
    }
  }
  return result;
}

// Removes the inner vertex that contributes least to the fit.
Vertices WithoutWeakest(const Yearly& series, const Vertices& vertices) {
  Vertices best;
  double smallestError = std::numeric_limits<double>::infinity();
  for (std::size_t i = 1; i + 1 < vertices.size(); ++i) {
    Vertices fewer = vertices;
    fewer.erase(fewer.begin() + static_cast<std::ptrdiff_t>(i));
    if (const double error = FitLine(series, fewer).squaredError; best.empty() || error < smallestError) {
      smallestError = error;
      best = std::move(fewer);
    }
  }
  return best;
}

// Repeatedly splits the segment with the largest mean squared distance at its farthest year, then
// reduces the surplus. With vertexCount 4 and overshoot 2, up to six vertices are found and the
// weakest are removed one at a time. Returns fewer than vertexCount if the segments fit exactly or
// are too short to split.
Vertices FindVertices(const Yearly& series, std::size_t vertexCount, std::size_t overshoot) {
  Vertices vertices{0, series.Count() - 1};
  while (vertices.size() < vertexCount + overshoot) {
    Departure worst{};
    std::size_t segment = 0;
    for (std::size_t i = 0; i + 1 < vertices.size(); ++i) {
      if (vertices[i + 1] - vertices[i] < 2) continue;
      const Departure departure = DepartureOf(series, vertices[i], vertices[i + 1]);
      if (departure.meanSquare > worst.meanSquare) {
        worst = departure;
        segment = i;
      }
    }
    if (!(worst.meanSquare > 0)) break;
    // The new vertex lies strictly between the ends of its segment, so inserting it here keeps the
    // indices in ascending order.
    vertices.insert(vertices.begin() + static_cast<std::ptrdiff_t>(segment) + 1, worst.farthest);
  }
  while (vertices.size() > vertexCount) vertices = WithoutWeakest(series, vertices);
  return vertices;
}

// Moves each inner vertex to the best year between its neighbours, until the fit no longer improves.
BrokenLine ImproveVertices(const Yearly& series, Vertices& vertices) {
  BrokenLine best = FitLine(series, vertices);
  for (bool isMoving = true; isMoving;) {
    isMoving = false;
    for (std::size_t i = 1; i + 1 < vertices.size(); ++i) {
      Vertices moved = vertices;
      // The range excludes both neighbours, so vertices stay distinct and in order.
      for (moved[i] = vertices[i - 1] + 1; moved[i] < vertices[i + 1]; ++moved[i]) {
        BrokenLine line = FitLine(series, moved);
        // Demands a real improvement, so that rounding errors can't move vertices back and forth
        // forever.
        if (!(line.squaredError < best.squaredError * (1 - 1e-9))) continue;
        best = std::move(line);
        // Changes the caller's vertices, too, so that they belong to the returned line.
        vertices[i] = moved[i];
        isMoving = true;
      }
    }
  }
  return best;
}

// ---- models

struct Candidate {
  Vertices vertices;
  double pValue;
};

// Returns the probability that pure noise can be fitted this well with one of all possible positions of the vertices.
double PValue(double total, double error, std::size_t segments, std::size_t count) {
  // One height is fitted for each vertex, and there is one vertex more than segments. Without a
  // remaining degree of freedom, a good fit proves nothing, hence the 1.
  const double freedom = static_cast<double>(count) - static_cast<double>(segments) - 1;
  if (freedom < 1 || !(total > 0)) return 1;
  // Must come before the division by the error. What is left at this size is rounding, so the fit
  // counts as exact.
  if (!(error > 1e-14 * total)) return 0;
  const double explained = std::max(0.0, total - error);
  const double f = explained / static_cast<double>(segments) / (error / freedom);
  const double pValue = cdf(complement(boost::math::fisher_f(static_cast<double>(segments), freedom), f));
  // The inner vertices were chosen to fit well, so the p-value of the F-test is multiplied by the
  // number of possible choices. With 20 years and 3 segments, there are 18 inner years for 2
  // vertices, so a p-value of 0.0001 becomes 153 * 0.0001 = 0.0153.
  const double placements =
      boost::math::binomial_coefficient<double>(static_cast<unsigned>(count - 2), static_cast<unsigned>(segments - 1));
  return std::min(1.0, pValue * placements);
}

// Rejects a model if any segment recovers too fast. With a range of 0.5 and a threshold of 0.25,
// 0.125 per year is allowed, so a recovery of 0.4 in two years is too fast. Changes in the
// opposite direction may have any speed.
bool HasImpossibleRecovery(const Yearly& series, const Vertices& vertices, const BrokenLine& line,
                           const LandTrendrSettings& settings, double range) {
  for (std::size_t i = 0; i + 1 < vertices.size(); ++i) {
    // Measured in years instead of indices, as years without an observation are missing from the
    // series.
    const double length = series.years[vertices[i + 1]] - series.years[vertices[i]];
    const double rise = line.heights[i + 1] - line.heights[i], recovery = settings.recoveryIncreases ? rise : -rise;
    if (!(recovery > 0)) continue;
    if (recovery / length > settings.recoveryThreshold * range) return true;
    if (settings.preventsOneYearRecovery && length <= 1) return true;
  }
  return false;
}

// Returns nothing if the values are constant or no model is acceptable; the caller then uses the
// mean.
std::optional<Vertices> ChooseVertices(const Yearly& series, const LandTrendrSettings& settings) {
  const auto [lowest, highest] = std::ranges::minmax_element(series.values);
  const double range = *highest - *lowest;
  if (!(range > 0)) return std::nullopt;
  const double mean = std::reduce(series.values.begin(), series.values.end()) / static_cast<double>(series.Count());
  double total = 0;
  for (const double value : series.values) total += (value - mean) * (value - mean);

  const auto vertexCount = static_cast<std::size_t>(std::max(settings.maximumSegments, 1)) + 1;
  Vertices vertices =
      FindVertices(series, vertexCount, static_cast<std::size_t>(std::max(settings.vertexCountOvershoot, 0)));
  std::vector<Candidate> candidates;
  for (;;) {
    // This also moves the vertices, and the next, simpler model starts from the improved
    // positions.
    const BrokenLine line = ImproveVertices(series, vertices);
    const double pValue = PValue(total, line.squaredError, vertices.size() - 1, series.Count());
    if (pValue <= settings.pValueThreshold && !HasImpossibleRecovery(series, vertices, line, settings, range))
      candidates.push_back({vertices, pValue});
    if (vertices.size() == 2) break;
    vertices = WithoutWeakest(series, vertices);
  }
  if (candidates.empty()) return std::nullopt;
  const double smallest = std::ranges::min_element(candidates, {}, &Candidate::pValue)->pValue;
  // Candidates with the most segments come first. If some fit every year exactly, the one with the fewest segments is
  // chosen.
  const auto isGood = [&](const Candidate& one) { return one.pValue <= settings.bestModelProportion * smallest; };
  if (smallest == 0) std::ranges::reverse(candidates);
  const auto chosen = std::ranges::find_if(candidates, isGood);
  return chosen != candidates.end() ? std::optional(chosen->vertices) : std::nullopt;
}

}  // namespace

// A date that doesn't exist in this year is replaced by the last day of its month.
double SnappingDay::In(std::int32_t year) const {
  using namespace std::chrono;
  year_month_day date{std::chrono::year(year), std::chrono::month(month), std::chrono::day(day)};
  if (!date.ok()) date = date.year() / date.month() / last;
  return FromTimePoint(sys_days(date));
}

// Resets the result first, so that an empty or unreadable text leaves the default day. Texts that
// are neither five characters long nor at least eight are refused.
HRESULT ParseSnappingDate(TextView text, SnappingDay& out) {
  out = {};
  if (text.empty()) return S_OK;
  double time = 0;
  // 2000 is a leap year, so it has all days.
  if (const String inLeapYear = u"2000-" + String(text);
      text.size() == 5 && Succeeded(StringToTime(inLeapYear, time))) {  // "06-30" needs no other conversion
  } else if (text.size() < 8 || Failed(StringToTime(text, time))) {
    return E_INVALIDARG;
  }
  const year_month_day date(floor<std::chrono::days>(ToTimePoint(time)));
  out = {static_cast<unsigned>(date.month()), static_cast<unsigned>(date.day())};
  return S_OK;
}

HRESULT LandTrendrRegression(std::span<const LandTrendrObservation> series, const LandTrendrSettings& settings,
                             std::vector<LandTrendrSegment>& out) {
  // All failures are returned before the first segment is added, so the list is empty after an
  // error.
  out.clear();
  SnappingDay day;
  RETURN_IF_FAILED(ParseSnappingDate(settings.snappingDate, day));
  if (settings.outputYears.empty()) return E_INVALIDARG;

  // Selects the observation of each year that is nearest to the snapping day.
  std::vector<const LandTrendrObservation*> chosen;
  for (const LandTrendrObservation& observation : series) {
    const std::int32_t year = YearOf(observation.time);
    if (year < settings.startYear || year > settings.endYear) continue;
    if (settings.band < 0 || static_cast<std::size_t>(settings.band) >= observation.values.size()) return E_INVALIDARG;
    const auto known = std::ranges::find_if(chosen, [&](const auto* other) { return YearOf(other->time) == year; });
    const auto distance = [&](const LandTrendrObservation& one) { return std::fabs(one.time - day.In(year)); };
    // If two observations are equally near, the earlier one is used, so the choice doesn't depend
    // on the order of the input. For 1 July, 26 June is preferred to 6 July.
    if (known == chosen.end()) chosen.push_back(&observation);
    else if (distance(observation) < distance(**known) ||
             (distance(observation) == distance(**known) && observation.time < (*known)->time))
      *known = &observation;
  }
  // The input may have any order. With one observation per year, sorting by time makes the years
  // strictly ascending, so no segment has length 0.
  std::ranges::sort(chosen, {}, [](const LandTrendrObservation* one) { return one->time; });
  if (chosen.size() < static_cast<std::size_t>(std::max(2, settings.minimumObservations))) return E_FAIL;

  const auto bandOf = [&](std::int32_t band) {
    Yearly yearly;
    for (const LandTrendrObservation* one : chosen) {
      yearly.years.push_back(YearOf(one->time));
      yearly.values.push_back(one->values[static_cast<std::size_t>(band)]);
    }
    return yearly;
  };
  Yearly searched = bandOf(settings.band);
  RemoveSpikes(settings.spikeThreshold, searched.values);
  const std::optional<Vertices> found = ChooseVertices(searched, settings);
  const Vertices vertices = found.value_or(Vertices{0, searched.Count() - 1});

  // Each segment extends from the output year of its first vertex to that of its last one. Together, they cover all
  // years.
  const std::span<const double> years = settings.outputYears;
  // Takes the first output year that isn't before the vertex, or the last one if there is none.
  // With 2000, 2005 and 2010, a vertex in 2003 gives index 1 and one in 2012 gives index 2.
  // Vertices in 2001 and 2004 both give 1, so a segment can start and end at the same index.
  const auto outputYearAt = [&](std::size_t vertex) {
    const auto later = std::ranges::lower_bound(years, searched.years[vertices[vertex]]);
    return static_cast<std::int32_t>(std::min(later, years.end() - 1) - years.begin());
  };
  for (std::size_t i = 0; i + 1 < vertices.size(); ++i)
    out.push_back({i == 0 ? 0 : outputYearAt(i),
                   i + 2 == vertices.size() ? static_cast<std::int32_t>(years.size()) - 1 : outputYearAt(i + 1),
                   {}});

  std::vector<std::int32_t> bands{settings.band};
  if (settings.modelsOtherBands)
    for (std::int32_t band = 0; band < static_cast<std::int32_t>(chosen.front()->values.size()); ++band)
      if (band != settings.band) bands.push_back(band);
  for (const std::int32_t band : bands) {
    // The searched band keeps its flattened spikes, so its RMSE refers to these values. Other
    // bands are fitted to their original values.
    const Yearly values = band == settings.band ? searched : bandOf(band);
    BrokenLine line;
    if (found) {
      line = FitLine(values, vertices);
    } else {  // only noise, so the mean is used
      const double mean = std::reduce(values.values.begin(), values.values.end()) / static_cast<double>(values.Count());
      // Without a model, there are just the first and the last vertex. Equal heights at both give
      // a slope and a change of 0.
      line.heights.assign(2, mean);
      line.squaredError = 0;
      for (const double value : values.values) line.squaredError += (value - mean) * (value - mean);
    }
    const double rmse = std::sqrt(line.squaredError / static_cast<double>(values.Count()));
    for (std::size_t i = 0; i + 1 < vertices.size(); ++i) {
      const double from = values.years[vertices[i]], to = values.years[vertices[i + 1]];
      const double change = line.heights[i + 1] - line.heights[i], slope = change / (to - from);
      // Extends the line back to the year 0: a height of 0.5 in 2000 with a slope of 2.5 gives 0.5
      // - 5000 = -4999.5.
      out[i].models.push_back({slope, line.heights[i] - slope * from, rmse, change});
    }
  }
  return S_OK;
}

HRESULT GetLandTrendrYearRange(const CubeDimension& dimension, std::int32_t& startYear, std::int32_t& endYear,
                               std::vector<double>& times) {
  times.clear();
  for (const DimensionValue& value : dimension.values) times.push_back(PositionOf(value));
  if (times.empty()) return E_INVALIDARG;
  // Looks for the smallest and largest time, as the slices needn't be in order. The returned times
  // keep the order of the dimension.
  const auto [first, last] = std::ranges::minmax(times);
  startYear = YearOf(first);
  endYear = YearOf(last);
  return S_OK;
}

HRESULT GetLandTrendrYearValues(const CubeDimension& yearly, TextView snappingDate, std::vector<double>& years,
                                std::vector<DimensionValue>& dates) {
  SnappingDay day;
  RETURN_IF_FAILED(ParseSnappingDate(snappingDate, day));
  years.clear();
  dates.clear();
  // The set sorts the years and drops duplicates, so slices in the same year give one entry.
  std::set<std::int32_t> found;
  for (const DimensionValue& value : yearly.values) found.insert(YearOf(PositionOf(value)));
  for (const std::int32_t year : found) {
    years.push_back(year);
    dates.push_back({day.In(year), day.In(year)});
  }
  return S_OK;
}

}  // namespace tovi
