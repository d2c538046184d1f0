/*
 * Turns samples of any supported pixel type into powers, lets a caller's formula change them, and
 * stores the result. MapPower first settles the output's masks, then works through the rows in
 * parallel, in runs of at most `pixelsPerRun` pixels. For each run, LoadPowers fills a buffer, the
 * formula changes `after` in place, and StorePairs or StorePixels writes it out. The unit
 * functions tell callers how to interpret real samples.
 */
#include "platform/radar/RadarPower.h"

#include "platform/parallel/Threads.h"
#include "platform/radar/RadarUtil.h"
#include "platform/runtime/ErrorInfo.h"
#include "platform/toolkit/kernels/BandUnits.h"

namespace tovi {
namespace {

bool HasNumbers(const PixelBlock& block) {
  return (IsReal(block.Type()) || IsComplex(block.Type())) && block.SeriesLength() == 1;
}

// Buffers for one run: the complex samples, and the powers before and after the formula.
struct RunBuffer {
  // `after` holds the powers from the start, and the formula overwrites them. `before` is only
  // filled for complex output, where StorePairs needs the ratio of the two.
  double real[pixelsPerRun], imaginary[pixelsPerRun], before[pixelsPerRun], after[pixelsPerRun];
};

ALSO_FOR_AVX2 void SquareAll(double* values, std::int64_t count) {
  for (std::int64_t i = 0; i < count; ++i) values[i] *= values[i];
}

void LoadPowers(const PixelBlock& samples, std::int32_t band, std::int64_t first, std::int64_t count, bool arePowers,
                RunBuffer& buffer) {
  if (IsReal(samples.Type())) {
    LoadPixels(samples, band, first, count, buffer.after);
    // Real samples that are not powers are amplitudes, so 5 becomes 25.
    if (!arePowers) SquareAll(buffer.after, count);
    return;
  }
  VisitPixelType(RealPixelType(samples.Type()), [&]<class T>(T) {
    // Real and imaginary parts alternate, so pixel 10 starts at element 20.
    const T* const pairs = samples.Pixels<T>(band) + 2 * first;
    for (std::int64_t i = 0; i < count; ++i) {
      buffer.real[i] = static_cast<double>(pairs[2 * i]);
      buffer.imaginary[i] = static_cast<double>(pairs[2 * i + 1]);
      buffer.after[i] = buffer.real[i] * buffer.real[i] + buffer.imaginary[i] * buffer.imaginary[i];
    }
  });
}

// Real samples have no phase, so they become the square root of the power.
void StorePairs(const RunBuffer& buffer, bool hasPhase, PixelBlock& out, std::int32_t band, std::int64_t first,
                std::int64_t count, const Store& rule) {
  VisitPixelType(RealPixelType(out.Type()), [&]<class T>(T) {
    T* const pairs = out.Pixels<T>(band) + 2 * first;
    for (std::int64_t i = 0; i < count; ++i) {
      // Scaling both parts by the same factor keeps the phase. For 3 + 4i the power is 25; if the
      // formula makes it 100, the factor is 2 and the result 6 + 8i. A zero sample has no phase to
      // keep and stays zero, which also avoids a division by zero.
      const double factor = buffer.before[i] == 0 ? 0 : std::sqrt(buffer.after[i] / buffer.before[i]);
      pairs[2 * i] = StoreValue<T>(hasPhase ? buffer.real[i] * factor : std::sqrt(buffer.after[i]), rule);
      pairs[2 * i + 1] = StoreValue<T>(hasPhase ? buffer.imaginary[i] * factor : 0, rule);
    }
  });
}

}  // namespace

// The whole text must match, unlike in StatesUnit, which accepts the word anywhere in the unit.
bool HoldsPowers(const Raster& raster) { return EqualNoCase(To<String>(raster.Property(c_name_Unit)), u"Intensity"); }

bool StatesUnit(const Raster& raster, TextView word) {
  if (FindNoCase(To<String>(raster.Property(c_name_Unit)), word) >= 0) return true;
  for (std::int32_t band = 0; band < raster.BandCount(); ++band)
    if (FindNoCase(raster.FactsOf(band).unit, word) >= 0) return true;
  return false;
}

// Both words are needed, because "decibel" does not contain "db".
bool HoldsDecibels(const Raster& raster) { return StatesUnit(raster, u"dB") || StatesUnit(raster, u"decibel"); }

HRESULT MapPower(const PixelBlock& samples, bool arePowers, PixelBlock& out, const Store& rule,
                 FunctionRef<HRESULT(const PowerRun&)> formula) {
  if (!HasNumbers(samples) || !HasNumbers(out)) return E_NOTIMPL;
  if (samples.Width() != out.Width() || samples.Height() != out.Height() || samples.Bands() < out.Bands())
    return E_INVALIDARG;
  for (std::int32_t band = 0; band < out.Bands(); ++band) {
    // Intersect can only remove pixels, so the mask must start out full. This happens before the
    // threads start, and the formula can already rely on the mask.
    out.Mask(band).SetAllValid();
    out.Mask(band).Intersect(samples.Mask(band));
  }
  const bool hasPhase = IsComplex(samples.Type()), makesPairs = IsComplex(out.Type());
  return ParallelRows(out, [&](std::int32_t firstRow, std::int32_t endRow) -> HRESULT {
    // One buffer for each range of rows, so threads never share one. It is not initialized, as
    // each run fills what it reads.
    const auto buffer = std::make_unique_for_overwrite<RunBuffer>();
    for (std::int32_t band = 0; band < out.Bands(); ++band)
      for (std::int32_t row = firstRow; row < endRow; ++row) {
        if (IsCancelled()) return E_CANCELLED;
        for (std::int32_t column = 0, count = 0; column < out.Width(); column += count) {
          count = std::min<std::int32_t>(out.Width() - column, pixelsPerRun);
          // Calculated in 64 bits, because the number of pixels in a block may exceed 32 bits.
          const std::int64_t first = std::int64_t{row} * out.Width() + column;
          LoadPowers(samples, band, first, count, arePowers, *buffer);
          // Must come before the formula, which overwrites `after`.
          if (makesPairs) std::copy_n(buffer->after, count, buffer->before);
          const std::span<double> power(buffer->after, static_cast<std::size_t>(count));
          RETURN_IF_FAILED(formula({band, column, row, power, out.Mask(band)}));
          if (makesPairs) StorePairs(*buffer, hasPhase, out, band, first, count, rule);
          else StorePixels(buffer->after, out, band, first, count, rule);
        }
      }
    return S_OK;
  });
}

void WriteRadarNoData(PixelBlock& block) {
  const double noData = RadarUtil::RadarNoDataValue(block.Type());
  for (std::int32_t band = 0; band < block.Bands(); ++band) {
    const BitMask mask = block.Mask(band);
    if (mask.AllValid()) continue;
    VisitPixelType(RealPixelType(block.Type()), [&]<class T>(T) {
      // Complex pixels get the value in both parts.
      const std::int64_t parts = IsComplex(block.Type()) ? 2 : 1;
      for (std::int64_t i = 0; i < block.Count(); ++i)
        if (!mask.IsValid(i)) std::fill_n(block.Pixels<T>(band) + i * parts, parts, static_cast<T>(noData));
    });
  }
}

}  // namespace tovi
