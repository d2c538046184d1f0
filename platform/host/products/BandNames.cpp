#include "platform/host/products/BandNames.h"

#include "platform/names/Names.h"

namespace tovi {
TextView FindClassOrFlagBand(TextView name) {
  for (const TextView size : {u"_10m", u"_20m", u"_60m"})
    if (name.ends_with(size)) name.remove_suffix(size.size());
  for (const TextView flags : {u"SCL", u"QA_PIXEL", u"QA_RADSAT", u"QA_AEROSOL"})
    if (name == flags || name.ends_with(u"_" + String(flags))) return flags;
  return {};
}

const char16_t* SpectralBandOfName(TextView name) {
  static constexpr std::pair<TextView, const char16_t*> names[] = {
      {u"blue", c_band_Blue},
      {u"green", c_band_Green},
      {u"red", c_band_Red},
      {u"rededge", c_band_RedEdge},
      {u"nir", c_band_NearInfrared},
      {u"nearinfrared", c_band_NearInfrared},
      {u"swir1", c_band_ShortWaveInfrared_1},
      {u"shortwaveinfrared1", c_band_ShortWaveInfrared_1},
      {u"swir2", c_band_ShortWaveInfrared_2},
      {u"shortwaveinfrared2", c_band_ShortWaveInfrared_2},
      {u"b", c_band_Blue},  // as WorldView's documents call them
      {u"g", c_band_Green},
      {u"r", c_band_Red},
      {u"re", c_band_RedEdge},
      {u"n", c_band_NearInfrared},
  };
  String letters = MakeLower(name);
  std::erase_if(letters, [](char16_t c) { return c == u' ' || c == u'_' || c == u'-'; });
  const auto found = std::ranges::find(names, letters, &std::pair<TextView, const char16_t*>::first);
  return found == std::end(names) ? nullptr : found->second;
}

String ReadBandNumber(TextView name) {
  for (const String& part : Split(MakeLower(name), u"_. ")) {
    TextView number = part;
    if (!number.starts_with(u'b')) continue;
    number.remove_prefix(number.starts_with(u"b0") ? 2 : 1);
    const std::size_t digits = std::min(number.find_first_not_of(u"0123456789"), number.size());
    if (digits > 0 && digits <= 2 && (digits == number.size() || number == u"8a")) return u"b" + String(number);
  }
  return {};
}

String DescribeSpectralBand(TextView spectralBand) {
  String words;
  for (const char16_t c : spectralBand) {
    if (c != LowerCase(c) && !words.empty()) words += u' ';
    words += c == u'_' ? u' ' : LowerCase(c);
  }
  return words;
}

}  // namespace tovi
