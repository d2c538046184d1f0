#include "platform/pelmora/binding/BandWords.h"

#include "platform/host/multidimensional/SliceNames.h"

namespace tovi {

static bool IsOfWord(char16_t c) {
  return (c >= u'0' && c <= u'9') || (c >= u'A' && c <= u'Z') || (c >= u'a' && c <= u'z') || c == u'_' || c > 0x7F;
}

// Whether the place lies between two characters of one word.
static bool IsInsideWord(TextView text, std::size_t place) {
  return place > 0 && place < text.size() && IsOfWord(text[place - 1]) && IsOfWord(text[place]);
}

static TextView WordAt(TextView text, std::size_t place) {
  const TextView rest = text.substr(std::min(place, text.size()));
  return rest.substr(0, static_cast<std::size_t>(std::ranges::find_if_not(rest, IsOfWord) - rest.begin()));
}

// Whether somebody asks for a band by its number, which may end with a letter like that of "B8A".
static bool IsNumbered(TextView word) {
  const TextView digits = DigitsIn(word);
  if (!digits.empty()) return digits != word;
  return word.find(u'_') == TextView::npos && !ReadBandNumber(word).empty();
}

static bool IsNumber(TextView text) {
  double number = 0;
  return ParseNumber(text, number);
}

BandWords::BandWords(const Binding& binding, const Raster& raster, std::span<const String> texts, Reading reading)
    : m_raster(raster),
      m_names(NamesOfBands(raster)),
      m_reading(reading),
      m_countsPlaces(reading == Reading::Places),
      m_haveNumbers(HaveNumbers(raster)) {
  if (reading != Reading::AsMeant) return;
  String unknown, doubtful;  // no name, and a name that is not that of the band in this place
  bool haveAllPlaces = true;
  for (const String& text : texts)
    for (std::size_t place = 0; place < text.size(); ++place) {
      const TextView word = IsInsideWord(text, place) ? TextView() : WordAt(text, place);
      if (!IsNumbered(word)) continue;
      const std::int32_t band = Called(word), inPlace = FindPlace(raster, word);
      haveAllPlaces = haveAllPlaces && inPlace != noBand;
      if (band == noBand) unknown = word;
      else if (band != inPlace) doubtful = word;
    }
  m_countsPlaces = !m_haveNumbers || (!unknown.empty() && haveAllPlaces);
  if (!m_haveNumbers || !m_countsPlaces) return;
  const auto nameInPlace = [&](TextView word) { return m_names[static_cast<std::size_t>(FindPlace(raster, word))]; };
  binding.Warn(doubtful.empty()
                   ? FormatString(u"No band is called %s, so it stands for a place: that of the band called %s.",
                                  unknown, nameInPlace(unknown))
                   : FormatString(u"No band is called %s, so %s stands for a place, too: that of the band called %s.",
                                  unknown, doubtful, nameInPlace(doubtful)));
}

std::int32_t BandWords::Called(TextView word) const {
  if (!m_haveNumbers && IsNumbered(word)) return noBand;
  std::vector<std::int32_t> bands;
  ComputeBandIndexes(m_raster, {.names = {String(word)}, .action = toviMissingBandFail}, bands);
  return bands[0];
}

BandWords::Found BandWords::At(TextView text, std::size_t place) const {
  if (IsInsideWord(text, place)) return {};
  if (text[place] == u'#') {
    const TextView digits = WordAt(text, place + 1);
    return {FindPlace(m_raster, digits), digits.size() + 1};
  }
  const TextView word = WordAt(text, place);
  Found found;
  for (std::size_t band = 0; band < m_names.size(); ++band) {
    const String& name = m_names[band];
    const bool isLonger =
        name.size() > found.length || (name.size() == found.length && text.substr(place).starts_with(name));
    if (!isLonger || !EqualNoCase(text.substr(place, name.size()), name) || IsInsideWord(text, place + name.size()) ||
        (m_reading != Reading::Names && IsNumber(name)))
      continue;
    found = {static_cast<std::int32_t>(band), name.size()};
  }
  const bool isNumbered = IsNumbered(word);
  if (found.length > word.size() || (found.length > 0 && !(isNumbered && m_countsPlaces))) return found;
  if (word.size() < 2 || IsNumber(word)) return {};  // "N 650" is light, too
  std::int32_t band = isNumbered && m_countsPlaces ? noBand : Called(word);
  if (band == noBand && isNumbered && (m_countsPlaces || m_reading == Reading::Names)) band = FindPlace(m_raster, word);
  return {band, word.size()};
}

std::int32_t BandWords::Only(TextView text) const {
  text = Trim(text);
  if (text.empty()) return noBand;
  const Found found = At(text, 0);
  if (found.length == text.size()) return found.band;
  return text.find_first_not_of(u"0123456789") == TextView::npos ? FindPlace(m_raster, text) : noBand;
}

String BandWords::WithPlaces(TextView text) const {
  String written;
  for (std::size_t place = 0; place < text.size();) {
    const Found found = At(text, place);
    if (found.band == noBand) {
      written += text[place++];
      continue;
    }
    written += FormatString(m_haveNumbers ? u"#%d" : u"B%d", found.band + 1);
    place += found.length;
  }
  return written;
}

String BandWords::NoSuch(TextView word) const {
  if (m_haveNumbers) return FormatString(u"There is no band %s, only %s", word, Listed(m_names));
  const TextView digits = DigitsIn(word);
  return FormatString(u"There is no band %s, only 1 to %d", digits.empty() ? word : digits, m_raster.BandCount());
}

}  // namespace tovi
