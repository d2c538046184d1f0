#include "platform/host/products/BandNames.h"

#include "platform/vorlish/Names.h"

namespace tovi {
namespace {

constexpr TextView digits = u"0123456789";

// In small letters: "NearInfrared (B8A)" has the words "near", "infrared" and "b8a".
std::vector<String> WordsOf(TextView name) {
  std::vector<String> words(1);
  char16_t before = u' ';
  for (const char16_t c : name) {
    const char16_t small = LowerCase(c);
    const bool isLetter = small != UpperCase(c), beginsWord = small != c && before != UpperCase(before);
    if (beginsWord || !(isLetter || IsDigit(c))) words.emplace_back();
    if (isLetter || IsDigit(c)) words.back() += small;
    before = c;
  }
  std::erase(words, String());
  return words;
}

// ---- Words

struct Spelling {
  TextView text;  // the words without what parts them
  const char16_t* kind;
};
constexpr const char16_t *nir = c_band_NearInfrared, *swir1 = c_band_ShortWaveInfrared_1,
                         *swir2 = c_band_ShortWaveInfrared_2, *otherLight = u"";
// Those of one kind by how likely they are meant.
constexpr Spelling spellings[] = {
    {u"blue", c_band_Blue},
    {u"green", c_band_Green},
    {u"red", c_band_Red},
    {u"rededge", c_band_RedEdge},
    {u"rededge1", c_band_RedEdge},
    {u"rededge2", otherLight},
    {u"rededge3", otherLight},
    {u"nir", nir},
    {u"nearinfrared", nir},
    {u"nearir", nir},
    {u"nir1", nir},
    {u"nearinfrared1", nir},
    {u"nir08", nir},
    {u"narrownir", nir},
    {u"nirnarrow", nir},
    {u"narrownearinfrared", nir},
    {u"nir2", otherLight},
    {u"nir09", otherLight},
    {u"nearinfrared2", otherLight},
    {u"swir1", swir1},
    {u"swir16", swir1},
    {u"shortwaveinfrared1", swir1},
    {u"swir2", swir2},
    {u"swir22", swir2},
    {u"shortwaveinfrared2", swir2},
};
constexpr Spelling letters[] = {
    {u"b", c_band_Blue}, {u"g", c_band_Green}, {u"r", c_band_Red}, {u"re", c_band_RedEdge}, {u"n", nir}};

// They may stand beside the light, as numbers may.
constexpr TextView besides[] = {u"band",        u"channel",  u"light",  u"sr",   u"toa",     u"boa",        u"surface",
                                u"reflectance", u"radiance", u"median", u"mean", u"central", u"wavelength", u"nm"};

const Spelling* FindSpelling(std::span<const Spelling> list, TextView text) {
  const auto found = std::ranges::find(list, text, &Spelling::text);
  return found == list.end() ? nullptr : &*found;
}

// The longest one, and how many words it takes; 1 when there is none.
std::pair<const Spelling*, std::size_t> FindSpellingAt(const std::vector<String>& words, std::size_t first) {
  constexpr std::size_t mostWords = 4;  // "short wave infrared 1"
  for (std::size_t length = std::min(words.size() - first, mostWords); length > 0; --length) {
    String joined;
    for (std::size_t i = first; i < first + length; ++i) joined += words[i];
    if (const Spelling* const found = FindSpelling(spellings, joined)) return {found, length};
  }
  return {nullptr, 1};
}

// ---- Numbers

// "b4" for "b4", "b04" and "band4"; empty for other words. Letters follow the numbers of a few: "B8A", "B3N" and "B3B".
String NumberOfWord(TextView word) {
  for (const TextView start : {TextView(u"band"), TextView(u"b")}) {
    if (!word.starts_with(start)) continue;
    TextView number = word.substr(start.size());
    if (number.starts_with(u'0')) number.remove_prefix(1);
    const std::size_t end = std::min(number.find_first_not_of(digits), number.size());
    const TextView rest = number.substr(end);
    const bool isNumber = end > 0 && end <= 2 && (rest.empty() || rest == u"a" || number == u"3n" || number == u"3b");
    return isNumber ? u"b" + String(number) : String();
  }
  return {};
}

bool MayStandBeside(const String& word) {
  return IsDigit(word[0]) || !NumberOfWord(word).empty() || std::ranges::find(besides, word) != std::end(besides);
}

}  // namespace

const OtherImage* FindOtherImage(TextView name) {
  static constexpr OtherImage images[] = {
      {u"SCL", true, 0},    {u"BQA", true, 1},   {u"QA_PIXEL", true, 1}, {u"QA_AEROSOL", true, 1},
      {u"QA_RADSAT", true}, {u"pixel_qa", true}, {u"radsat_qa", true},   {u"CLOUD_QA", true},
      {u"QA60", true},      {u"Fmask", true},    {u"State_1km", true},   {u"TCI", false, 0},
      {u"AOT", false, 0},   {u"WVP", false, 0},  {u"CLD", false},        {u"SNW", false}};
  for (const TextView size : {u"_10m", u"_20m", u"_60m"})
    if (name.ends_with(size)) name.remove_suffix(size.size());
  const auto found = std::ranges::find_if(images, [&](const OtherImage& each) {
    if (name.size() < each.name.size()) return false;
    const std::size_t start = name.size() - each.name.size();
    return EqualNoCase(name.substr(start), each.name) && (start == 0 || name[start - 1] == u'_');
  });
  return found == std::end(images) ? nullptr : &*found;
}

NamedLight ReadLight(TextView name) {
  const std::vector<String> words = WordsOf(name);
  if (words.size() == 1)
    if (const Spelling* const letter = FindSpelling(letters, words[0])) return {letter->kind, std::size(spellings)};
  const Spelling* light = nullptr;
  for (std::size_t i = 0; i < words.size();) {
    const auto [found, length] = FindSpellingAt(words, i);
    if (!found && !MayStandBeside(words[i])) return {};
    if (found && light && found->kind != light->kind) return {};  // "red / green"
    if (!light) light = found;
    i += length;
  }
  return light && light->kind != otherLight ? NamedLight{light->kind, static_cast<std::size_t>(light - spellings)}
                                            : NamedLight();
}

String ReadBandNumber(TextView name) {
  String number;
  for (const String& word : WordsOf(name)) {
    String other = NumberOfWord(word);
    if (other.empty() || other == number) continue;
    if (!number.empty()) return {};  // computed from several bands
    number = std::move(other);
  }
  return number;
}

String ReadPolarisation(TextView name) {
  const std::vector<String> words = WordsOf(name);
  const char16_t* found = nullptr;
  for (const char16_t* const polarisation : {u"HH", u"HV", u"VV", u"VH"})
    if (std::ranges::find(words, MakeLower(polarisation)) != words.end())
      if (std::exchange(found, polarisation)) return {};
  return found ? found : u"";
}

String DescribeLight(TextView kind) { return Join(WordsOf(kind), u" "); }

}  // namespace tovi
