#include "platform/pelmora/writing/WrittenPixels.h"

#include <gdal_priv.h>

#include "platform/host/gdal/GdalSetup.h"
#include "platform/host/pixels/PixelRows.h"

namespace tovi {
namespace {

template <class Take>
void ForEachColour(const PixelBlock& codes, const ColourTable& table, const Take& take) {
  const BitMask mask = codes.Mask(0);
  VisitPixelType(codes.Type(), [&](auto tag) {
    using T = decltype(tag);
    const auto* const values = codes.Pixels<T>(0);
    const auto codeOf = [](T value) {
      if constexpr (std::is_integral_v<T>) return std::int64_t{value};
      else return StoreValue<std::int32_t>(static_cast<double>(value), Store::RoundClamp);
    };
    for (std::int64_t i = 0; i < codes.Count(); ++i) take(i, mask.IsValid(i) ? table.At(codeOf(values[i])) : noColour);
  });
}

// The colour of each value; what has none is invalid.
ComPtr<PixelBlock> ColoursOf(const PixelBlock& codes, const ColourTable& table) {
  const auto colours = PixelBlock::Create(codes.Width(), codes.Height(), 3, rstU8);
  std::uint8_t *const red = colours->Pixels(0), *const green = colours->Pixels(1), *const blue = colours->Pixels(2);
  BitMask mask = colours->Mask(0);
  mask.Copy(codes.Mask(0), 0, 0, 0, 0, codes.Width(), codes.Height());
  ForEachColour(codes, table, [&](std::int64_t i, ColourEntry colour) {
    if (AlphaOf(colour) == 0) mask.SetInvalid(i);
    red[i] = RedOf(colour);
    green[i] = GreenOf(colour);
    blue[i] = BlueOf(colour);
  });
  for (const std::int32_t band : {1, 2}) colours->Mask(band).Copy(mask, 0, 0, 0, 0, codes.Width(), codes.Height());
  return colours;
}

}  // namespace

WrittenPixels::WrittenPixels(PlainPixels file, Validity validity, PixelCounts counts, IRasterColormap* colours)
    : m_file(std::move(file)), m_validity(std::move(validity)), m_counts(std::move(counts)) {
  if (colours) m_colourTable.emplace(*colours);
}

WrittenPixels::Part WrittenPixels::Prepare(PixelBlock& block) const {
  Part part;
  const rstPixelType type = m_file.Type();
  part.pixels = IsComplex(block.Type()) && IsReal(type) ? Amplitudes(block) : ComPtr<PixelBlock>(&block);
  if (part.pixels->Type() != type) {
    const ComPtr<PixelBlock> source = part.pixels;
    part.fits = IsComplex(source->Type()) || HoldsPixels(type, *source);
    part.pixels = PixelBlock::ForReading(block.Width(), block.Height(), block.Bands(), type);
    if (const HRESULT result = Convert(*source, *part.pixels); Failed(result)) throw ResultError(result);
  }
  PixelBlock& pixels = *part.pixels;
  if (m_colourTable) {
    part.colours.valid = pixels.Mask(0).CountValidBits();
    ForEachColour(pixels, *m_colourTable,
                  [&](std::int64_t, ColourEntry colour) { part.colours.coloured += AlphaOf(colour) > 0; });
  }
  part.validity = m_validity.Find(pixels);
  part.counts = m_counts.OfNothing();
  const std::int32_t counted = !IsReal(type) ? 0 : pixels.Bands() - (m_validity.HasAlpha() ? 1 : 0);
  for (std::int32_t band = 0; band < counted; ++band) part.counts.Add(pixels, band, m_validity.Counted(pixels, band));
  m_validity.Fill(pixels, part.counts.Tallies(), part.validity);
  return part;
}

void WrittenPixels::Write(std::int32_t column, std::int32_t row, Part part) {
  ForgetGdalError();
  m_validity.Add(column, row, *part.pixels, std::move(part.validity), m_file);
  m_colours.valid += part.colours.valid;
  m_colours.coloured += part.colours.coloured;
  m_counts.Add(part.counts);
  m_allFit = m_allFit && part.fits;
}

void WrittenPixels::ShowColours(const ColourTable& table) {
  PlainPixels picture = m_file.ForColours();
  m_validity.Convert(m_file, picture, [&](const PixelBlock& codes) { return ColoursOf(codes, table); });
  m_file.Remove();
  m_file = std::move(picture);
}

bool WrittenPixels::Settle(bool takesNumbers) {
  if (!m_validity.Settle(m_file, m_counts.Tallies(), takesNumbers)) return false;
  for (int band = 1; m_validity.StatesNumber() && band <= m_file->GetRasterCount(); ++band)
    m_file->GetRasterBand(band)->SetNoDataValue(*m_validity.Number());
  m_counts.Settle(m_validity.KeepsAll());
  return true;
}

}  // namespace tovi
