#include "platform/toolkit/writing/WrittenPixels.h"

#include <gdal_priv.h>

#include "platform/host/gdal/GdalSetup.h"
#include "platform/host/pixels/PixelRows.h"

namespace tovi {
std::vector<ColourEntry> ColoursOf(const PixelBlock& codes, const ColourTable& table) {
  const BitMask mask = codes.Mask(0);
  std::vector<ColourEntry> colours(static_cast<std::size_t>(codes.Count()), noColour);
  VisitPixelType(codes.Type(), [&](auto tag) {
    using T = decltype(tag);
    const auto* const values = codes.Pixels<T>(0);
    const auto codeOf = [](T value) {
      if constexpr (std::is_integral_v<T>) return std::int64_t{value};
      else return StoreValue<std::int32_t>(static_cast<double>(value), Store::RoundClamp);
    };
    for (std::int64_t i = 0; i < codes.Count(); ++i)
      if (mask.IsValid(i)) colours[static_cast<std::size_t>(i)] = table.At(codeOf(values[i]));
  });
  return colours;
}

WrittenPixels::WrittenPixels(PlainPixels file, Validity validity, PixelCounts counts, IRasterColormap* colours)
    : m_file(std::move(file)), m_validity(std::move(validity)), m_counts(std::move(counts)) {
  if (!colours) return;
  m_colourTable.emplace(*colours);
  const auto listed = std::ssize(m_colourTable->colours) - std::ranges::count(m_colourTable->colours, noColour);
  m_maxUncoloured =
      std::max(m_maxUncoloured, static_cast<std::size_t>(listed) + m_colourTable->coloursOfOtherCodes.size());
}

WrittenPixels::Part WrittenPixels::Prepare(PixelBlock& block) const {
  Part part;
  const rstPixelType type = m_file.Type();
  part.pixels = IsComplex(block.Type()) && IsReal(type) ? Amplitudes(block) : ComPtr<PixelBlock>(&block);
  if (part.pixels->Type() != type) {
    const ComPtr<PixelBlock> source = part.pixels;
    part.fitsFileType = IsComplex(source->Type()) || CanStorePixels(type, *source);
    part.pixels = PixelBlock::ForReading(block.Width(), block.Height(), block.Bands(), type);
    if (const HRESULT result = Convert(*source, *part.pixels); Failed(result)) throw ResultError(result);
  }
  PixelBlock& pixels = *part.pixels;
  if (m_colourTable) {
    part.colours.valid = pixels.Mask(0).CountValidBits();
    const std::vector<ColourEntry> colours = ColoursOf(pixels, *m_colourTable);
    for (const ColourEntry colour : colours) {
      part.colours.coloured += AlphaOf(colour) > 0;
      part.colours.opaque += AlphaOf(colour) == opaque;
    }
    std::vector<double> codes(part.colours.coloured < part.colours.valid ? colours.size() : 0);
    LoadPixelsOrNaN(pixels, /*band=*/0, /*first=*/0, std::ssize(codes), codes.data());
    for (std::size_t i = 0; i < codes.size() && part.colours.uncoloured.size() <= m_maxUncoloured; ++i)
      if (colours[i] == noColour && codes[i] == codes[i]) part.colours.uncoloured.insert(codes[i]);
  }
  part.validity = m_validity.Inspect(pixels);
  part.counts = m_counts.EmptyCopy();
  const std::int32_t counted = !IsReal(type) ? 0 : pixels.Bands() - (m_validity.HasAlpha() ? 1 : 0);
  for (std::int32_t band = 0; band < counted; ++band)
    part.counts.Add(pixels, band, m_validity.MaskForStatistics(pixels, band));
  m_validity.Fill(pixels, part.counts.Tallies(), part.validity);
  return part;
}

void WrittenPixels::Write(std::int32_t column, std::int32_t row, Part part) {
  ForgetGdalError();
  m_validity.Add(column, row, *part.pixels, std::move(part.validity), m_file);
  m_colours.valid += part.colours.valid;
  m_colours.coloured += part.colours.coloured;
  m_colours.opaque += part.colours.opaque;
  m_colours.uncoloured.merge(part.colours.uncoloured);
  m_counts.Add(part.counts);
  m_allFitFileType = m_allFitFileType && part.fitsFileType;
}

void WrittenPixels::Replace(std::int32_t bands, rstPixelType type,
                            FunctionRef<ComPtr<PixelBlock>(const PixelBlock&)> convert) {
  PlainPixels converted = m_file.CreateSimilar(bands, type);
  m_validity.Convert(m_file, converted, convert);
  m_file.Remove();
  m_file = std::move(converted);
}

bool WrittenPixels::Finish() {
  if (!m_validity.Finish(m_file)) return false;
  for (int band = 1; m_validity.DeclaresNoData() && band <= m_file->GetRasterCount(); ++band)
    m_file->GetRasterBand(band)->SetNoDataValue(*m_validity.NoDataValue());
  m_counts.Finish(m_validity.KeepsAllValidPixels());
  return true;
}

}  // namespace tovi
