// Measures between two spectra:
//   SAM, spectral angle mapper: Kruse et al. 1993
//   SID, spectral information divergence: Chang 2000
//   SIDSAM, the divergence times the tangent of the angle: Du et al. 2004
//   NS3, normalized spectral similarity score: Nidamanuri and Zbell 2011
#include "functions/classification/SpectralMeasure.h"
#include "platform/host/pixels/PixelRows.h"

namespace tovi {
namespace {

constexpr double leastPart = 0.0001;   // smallest part of a spectrum for SID, because it takes logarithms
constexpr double steepestAngle = 1e6;  // largest tangent, because it would be infinite at a right angle

// A table with a row for each band and a column for each spectrum.
class BandRows {
 public:
  // The product is computed in 64 bits because `spectra` is. Zero bands make an empty table, which
  // SpectralComparison uses for the form of the spectra that its measure doesn't need.
  BandRows(std::int32_t bands, std::int64_t spectra)
      : m_spectra(spectra), m_numbers(static_cast<std::size_t>(bands * spectra)) {}

  // The values of one band lie side by side, so the inner loops run over consecutive samples. With
  // a single spectrum, as in a reference, the pointer leads straight to its value.
  double* operator[](std::int32_t band) { return m_numbers.data() + band * m_spectra; }
  const double* operator[](std::int32_t band) const { return m_numbers.data() + band * m_spectra; }

 private:
  std::int64_t m_spectra;
  std::vector<double> m_numbers;
};

// Spectra for the angle, in which negative values are 0.
struct Directions {
  Directions(std::int32_t bands, std::int64_t spectra)
      : values(bands, spectra), squares(static_cast<std::size_t>(spectra)) {}

  ALSO_FOR_AVX2 void Load(const Samples& samples) {
    // The object is loaded again for each part, so the sums must start anew. The values need no
    // clearing, as they are overwritten.
    std::ranges::fill(squares, 0.0);
    for (std::int32_t band = 0; band < samples.features; ++band) {
      const double* const from = samples.Feature(band);
      double *const to = values[band], *const sums = squares.data();
      for (std::int64_t i = 0; i < samples.count; ++i) {
        // NaN also becomes 0 here, because the comparison is false for it.
        to[i] = from[i] > 0 ? from[i] : 0;
        sums[i] += to[i] * to[i];
      }
    }
  }

  BandRows values;
  std::vector<double> squares;  // sum of the squares of each spectrum
};

// Spectra for the divergence, stretched to leastPart … 1.
struct Profiles {
  Profiles(std::int32_t bands, std::int64_t spectra)
      : parts(bands, spectra),
        logarithms(bands, spectra),
        lows(static_cast<std::size_t>(spectra)),
        ranges(static_cast<std::size_t>(spectra)) {}

  // The logarithms are taken after stretching, when no part is below leastPart, so they are all
  // finite.
  void Load(const Samples& samples) {
    Stretch(samples);
    for (std::int32_t band = 0; band < samples.features; ++band)
      for (std::int64_t i = 0; i < samples.count; ++i) logarithms[band][i] = std::log(parts[band][i]);
  }

  BandRows parts, logarithms;

 private:
  ALSO_FOR_AVX2 void Stretch(const Samples& samples) {
    double *const low = lows.data(), *const range = ranges.data();
    std::ranges::fill(lows, std::numeric_limits<double>::max());
    std::ranges::fill(ranges, 0.0);  // holds the highest values at first
    for (std::int32_t band = 0; band < samples.features; ++band) {
      const double* const from = samples.Feature(band);
      double* const to = parts[band];
      for (std::int64_t i = 0; i < samples.count; ++i) {
        // Raises low, negative and NaN values to the least part before the extremes are sought.
        to[i] = from[i] >= leastPart ? from[i] : leastPart;
        low[i] = to[i] < low[i] ? to[i] : low[i];
        range[i] = to[i] > range[i] ? to[i] : range[i];
      }
    }
    // From here on `range` is the width, no longer the highest value. The lower bound avoids a
    // division by zero: a spectrum that is 0.3 in all bands has width 0, is divided by 0.0001
    // instead, and becomes leastPart everywhere.
    for (std::int64_t i = 0; i < samples.count; ++i) range[i] = std::max(leastPart, range[i] - low[i]);
    for (std::int32_t band = 0; band < samples.features; ++band) {
      double* const values = parts[band];
      for (std::int64_t i = 0; i < samples.count; ++i) {
        // For 0.2, 0.4, 0.6 the low is 0.2 and the range 0.4, so the middle value becomes 0.5 *
        // 0.9999 + 0.0001 = 0.50005, and the ends become 0.0001 and 1.
        const double part = (values[i] - low[i]) / range[i] * (1 - leastPart) + leastPart;
        // Rounding could carry a part just past either end. The order of the tests also turns NaN
        // into leastPart.
        values[i] = part > leastPart ? (part < 1 ? part : 1) : leastPart;
      }
    }
  }

  std::vector<double> lows, ranges;
};

// Computes the cosines of the angles to a reference. NaN if a spectrum is 0 in all bands.
ALSO_FOR_AVX2 void Cosines(const Directions& spectra, const Directions& reference, std::int32_t bands,
                           std::int64_t count, double* out) {
  std::fill_n(out, count, 0.0);
  for (std::int32_t band = 0; band < bands; ++band) {
    const double* const values = spectra.values[band];
    // The reference holds one spectrum, so its row for a band is a single number.
    const double referenceValue = *reference.values[band];
    for (std::int64_t i = 0; i < count; ++i) out[i] += values[i] * referenceValue;
  }
  const double *const squares = spectra.squares.data(), referenceSquare = reference.squares[0];
  for (std::int64_t i = 0; i < count; ++i) {
    // For (3, 4) and (4, 3) the sum of products is 24 and both squares are 25, so the cosine is 24
    // / 25 = 0.96.
    const double lengths = std::sqrt(squares[i] * referenceSquare), cosine = out[i] / lengths;
    // Rounding can push the cosine of parallel spectra just above 1, where acos and the square
    // root for the tangent would give NaN. No lower bound is needed, because without negative
    // values the cosine can't fall below 0.
    out[i] = lengths > 0 ? (cosine > 1 ? 1 : cosine) : std::numeric_limits<double>::quiet_NaN();
  }
}

// p ln(p/q) + q ln(q/p) = (p - q)(ln p - ln q). In this form, each logarithm is computed once for all references.
ALSO_FOR_AVX2 void Divergences(const Profiles& spectra, const Profiles& reference, std::int32_t bands,
                               std::int64_t count, double* out) {
  std::fill_n(out, count, 0.0);
  for (std::int32_t band = 0; band < bands; ++band) {
    const double *const parts = spectra.parts[band], *const logarithms = spectra.logarithms[band];
    const double part = *reference.parts[band], logarithm = *reference.logarithms[band];
    // Both differences have the same sign, because the logarithm rises with its argument, so no
    // band can lower the sum. Parts of 0.5 and 0.25 add 0.25 * ln 2, about 0.173.
    for (std::int64_t i = 0; i < count; ++i) out[i] += (parts[i] - part) * (logarithms[i] - logarithm);
  }
}

ALSO_FOR_AVX2 void MeanSquaredDifferences(const Directions& spectra, const Directions& reference, std::int32_t bands,
                                          std::int64_t count, double* out) {
  std::fill_n(out, count, 0.0);
  for (std::int32_t band = 0; band < bands; ++band) {
    const double* const values = spectra.values[band];
    const double referenceValue = *reference.values[band];
    for (std::int64_t i = 0; i < count; ++i) out[i] += (values[i] - referenceValue) * (values[i] - referenceValue);
  }
  // The mean keeps the result comparable between different numbers of bands: (3, 4) and (4, 3)
  // give (1 + 1) / 2 = 1.
  for (std::int64_t i = 0; i < count; ++i) out[i] /= bands;
}

// Prepares the references once, in the constructor, and brings samples into the same form part by
// part in Measure. The kind decides which forms are made, and Compare may only use those.
class SpectralComparison final : public SpectralMeasure {
 public:
  SpectralComparison(ClassifierKind kind, std::span<const std::vector<double>> references) : m_kind(kind) {
    for (const std::vector<double>& reference : references) {
      const auto bands = static_cast<std::int32_t>(reference.size());
      // Spectra asks this object, still under construction, which forms it needs. That works
      // because the answer depends on m_kind alone, which is declared before m_references and so
      // is already set.
      m_references.emplace_back(*this, bands, 1)
          .Load(*this, {.values = reference.data(), .stride = 1, .count = 1, .features = bands});
    }
  }

  void Measure(const Samples& samples, ResultHandler use) const override {
    // One working table serves all parts of a call. It is local, so calls of this const method
    // share only the references, which they don't change.
    Spectra spectra(*this, samples.features, samplesAtOnce);
    samples.ForeachPart(samplesAtOnce, [&](const Samples& part, std::int64_t first) {
      double values[samplesAtOnce];
      spectra.Load(*this, part);
      for (std::size_t i = 0; i < m_references.size(); ++i) {
        Compare(spectra, m_references[i], part.features, part.count, values);
        // The handler gets a view of a buffer that the next reference overwrites, so it must use
        // or copy the values before it returns. References come in ascending order within each
        // part.
        use(i, first, {values, static_cast<std::size_t>(part.count)});
      }
    });
  }

 private:
  // True for SAM, SIDSAM and NS3, which all start from the cosine.
  bool NeedsDirections() const { return m_kind != ClassifierKind::SID; }
  bool NeedsProfiles() const { return m_kind == ClassifierKind::SID || m_kind == ClassifierKind::SIDSAM; }

  struct Spectra {
    Spectra(const SpectralComparison& measure, std::int32_t bands, std::int64_t count)
        : directions(measure.NeedsDirections() ? bands : 0, count),
          profiles(measure.NeedsProfiles() ? bands : 0, count) {}

    void Load(const SpectralComparison& measure, const Samples& samples) {
      if (measure.NeedsDirections()) directions.Load(samples);
      if (measure.NeedsProfiles()) profiles.Load(samples);
    }

    Directions directions;
    Profiles profiles;
  };

  // Walks the bands of the samples, so each reference must have as many bands as they do.
  void Compare(const Spectra& spectra, const Spectra& reference, std::int32_t bands, std::int64_t count,
               double* out) const {
    double secondMeasure[samplesAtOnce];  // is combined with the cosine
    // Returns before the cosines, because for SID the tables of directions are empty.
    if (m_kind == ClassifierKind::SID) return Divergences(spectra.profiles, reference.profiles, bands, count, out);
    Cosines(spectra.directions, reference.directions, bands, count, out);
    if (m_kind == ClassifierKind::SAM) {
      // Replaces the NaN of a spectrum without direction by a value that callers can compare.
      for (std::int64_t i = 0; i < count; ++i) out[i] = std::isnan(out[i]) ? noAngle : std::acos(out[i]);
    } else if (m_kind == ClassifierKind::SIDSAM) {
      Divergences(spectra.profiles, reference.profiles, bands, count, secondMeasure);
      for (std::int64_t i = 0; i < count; ++i) {
        // The tangent follows from the cosine without the angle: for 0.6 it is 0.8 / 0.6, about
        // 1.333. A cosine of 0 gives infinity, which the next line limits; NaN passes through and
        // makes the result NaN.
        const double tangent = std::sqrt((1 - out[i]) * (1 + out[i])) / out[i];
        out[i] = (tangent > steepestAngle ? steepestAngle : tangent) * secondMeasure[i];
      }
    } else {  // NS3
      MeanSquaredDifferences(spectra.directions, reference.directions, bands, count, secondMeasure);
      // Combines the lack of similarity in angle with the difference in values, so equal spectra
      // give about 0. A cosine of 0.96 and a mean square of 1 give the root of 0.0016 + 1, about
      // 1.0008.
      for (std::int64_t i = 0; i < count; ++i) out[i] = std::sqrt((1 - out[i]) * (1 - out[i]) + secondMeasure[i]);
    }
  }

  const ClassifierKind m_kind;
  std::vector<Spectra> m_references;  // one spectrum in each
};

}  // namespace

std::unique_ptr<SpectralMeasure> MakeSpectralComparison(ClassifierKind kind,
                                                        std::span<const std::vector<double>> references) {
  // The constructor copies the references into its own tables, so the caller's spectra may go
  // after this call.
  return std::make_unique<SpectralComparison>(kind, references);
}

}  // namespace tovi
