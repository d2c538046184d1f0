#include "platform/pelmora/writing/WrittenPixels.h"

#include <gdal_priv.h>

#include "platform/host/gdal/GdalSetup.h"
#include "platform/host/pixels/PixelRows.h"

namespace tovi {
namespace {

// The colour of each value; what has none is invalid.
ComPtr<PixelBlock> ColoursOf(const PixelBlock& codes, const ColourTable& table, WrittenPixels::ColourCount& count) {
  const auto colours = PixelBlock::Create(codes.Width(), codes.Height(), 3, rstU8);
  std::uint8_t *const red = colours->Pixels(0), *const green = colours->Pixels(1), *const blue = colours->Pixels(2);
  BitMask mask = colours->Mask(0);
  mask.Copy(codes.Mask(0), 0, 0, 0, 0, codes.Width(), codes.Height());
  count.valid += mask.CountValidBits();
  VisitPixelType(codes.Type(), [&](auto tag) {
    const auto* const values = codes.Pixels<decltype(tag)>(0);
    for (std::int64_t i = 0; i < codes.Count(); ++i) {
      const ColourEntry colour =
          mask.IsValid(i) ? table.At(StoreValue<std::int32_t>(static_cast<double>(values[i]), Store::RoundClamp))
                          : noColour;
      if (AlphaOf(colour) == 0) mask.SetInvalid(i);
      red[i] = RedOf(colour);
      green[i] = GreenOf(colour);
      blue[i] = BlueOf(colour);
    }
  });
  count.coloured += mask.CountValidBits();
  for (const std::int32_t band : {1, 2}) colours->Mask(band).Copy(mask, 0, 0, 0, 0, codes.Width(), codes.Height());
  return colours;
}

}  // namespace

WrittenPixels::WrittenPixels(PlainPixels file, Validity validity, PixelCounts counts, IRasterColormap* lost)
    : m_file(std::move(file)), m_validity(std::move(validity)), m_counts(std::move(counts)) {
  if (lost) m_lost.emplace(*lost);
}

WrittenPixels::Part WrittenPixels::Prepare(PixelBlock& block) const {
  Part part;
  const rstPixelType type = m_file.Type();
  part.pixels = IsComplex(block.Type()) && IsReal(type) ? Amplitudes(block) : ComPtr<PixelBlock>(&block);
  if (part.pixels->Type() != type) {
    const ComPtr<PixelBlock> source = part.pixels;
    part.pixels = PixelBlock::ForReading(block.Width(), block.Height(), block.Bands(), type);
    if (const HRESULT result = Convert(*source, *part.pixels); Failed(result)) throw ResultError(result);
  }
  PixelBlock& pixels = *part.pixels;
  if (m_lost) ColoursOf(pixels, *m_lost, part.colours);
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
}

void WrittenPixels::ShowColours(const ColourTable& table) {
  PlainPixels picture = m_file.ForColours();
  m_validity.Convert(m_file, picture, [&](const PixelBlock& codes) { return ColoursOf(codes, table, m_colours); });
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
