#include "platform/host/stored/GribVariables.h"

#include "platform/host/multidimensional/SourceTime.h"

namespace tovi {
namespace {

struct Message {
  Array array;                         // in which GDAL shows the message
  std::optional<std::uint64_t> place;  // among the array's times; empty if the array has no other message
  OwnProperties attributes;
  String subject;         // equal for messages that differ only in their run, their time and the length of their period
  String length;          // equal for periods of the same length
  String pollutant;       // a suffix for the name
  DimensionValue period;  // a single time if the message describes a moment; NaN if unknown
};

// ---- the numbers that define a message

using Numbers = std::span<const double>;

// Returns a suffix like "_PM10", or with the wavelength of optical quantities, "_62000_550nm". Empty for other
// subjects.
String PollutantIn(Numbers subject) {
  constexpr std::pair<int, const char16_t*> names[] = {{0, u"O3"},       {2, u"CH4"},     {3, u"CO2"}, {4, u"CO"},
                                                       {5, u"NO2"},      {8, u"SO2"},     {9, u"NH3"}, {11, u"NO"},
                                                       {40008, u"PM10"}, {40009, u"PM25"}};
  constexpr std::size_t substance = 2, wavelength = 9;  // indices; subject[10] / 10^subject[9] is in metres
  if (subject.size() <= substance) return {};
  String text = u"_" + NumberToText(std::round(subject[substance]));
  for (const auto& [code, name] : names)
    if (code == subject[substance]) text = String(u"_") + name;
  if (subject.size() > wavelength + 1 && subject[wavelength + 1] > 0)
    text += u"_" + NumberToText(std::round(subject[wavelength + 1] * std::pow(10, 9 - subject[wavelength]))) + u"nm";
  return text;
}

// Adds a period to a time, or subtracts it if `direction` is -1. Its numbers are the code of its unit, and its length.
double AddPeriod(double time, int direction, Numbers period) {
  constexpr std::pair<int, std::pair<double, toviTimeUnits>> units[] = {
      {0, {1, toviTimeMinutes}}, {1, {1, toviTimeHours}},   {2, {1, toviTimeDays}},
      {3, {1, toviTimeMonths}},  {4, {1, toviTimeYears}},   {10, {3, toviTimeHours}},
      {11, {6, toviTimeHours}},  {12, {12, toviTimeHours}}, {13, {1, toviTimeSeconds}}};
  if (std::isnan(time) || period.size() < 2) return time;
  for (const auto& [code, unit] : units)
    if (code == period[0]) return AddTime(time, direction * period[1] * unit.first, unit.second);
  return time;
}

// `step` is the time from the start of the run to the start of the period.
DimensionValue PeriodOf(const OwnProperties& attributes, Numbers step, Numbers length) {
  SourceTime scale;
  SourceTime::Parse(unitOfGrib, /*calendar=*/{}, scale);
  const auto timeIn = [&](const char16_t* name) {
    const Variant seconds = attributes.Get(name);
    return IsEmpty(seconds) ? std::nan("") : scale.ToStdTime(To<double>(seconds));
  };
  double end = timeIn(u"validity_time");
  // GDAL cannot read the times of many templates, and returns 0.
  if (end == scale.ToStdTime(0) && !step.empty())
    end = AddPeriod(AddPeriod(timeIn(u"reference_time"), /*direction=*/1, step), /*direction=*/1, length);
  const double start = AddPeriod(end, /*direction=*/-1, length);
  return start < end ? DimensionValue{.start = start, .end = end, .centre = end} : DimensionValue{end, end};
}

Message Interpret(const Array& array, std::optional<std::uint64_t> place, OwnProperties attributes) {
  // A template begins with the subject, which includes the pollutant, its size and its wavelength. Then come 5 numbers
  // about how the message was made, 2 for the step, and the level. Sums, means and extremes also have the date of their
  // end (6 numbers), 4 numbers about the statistic, and 2 for the length of their period.
  struct Template {
    double kind = 0;                                  // its number in GRIB2
    std::size_t subjectEnd = 2, date = SIZE_MAX / 2;  // positions; a date beyond the end means that there is none
  };
  constexpr Template templates[] = {{8, 2, 15}, {9, 2, 22},  {10, 2, 16}, {11, 2, 18}, {12, 2, 17},
                                    {40, 3},    {41, 3},     {42, 3, 16}, {43, 3, 19}, {44, 8},
                                    {45, 8},    {46, 8, 21}, {47, 8, 24}, {48, 13},    {49, 13}};
  Template known;
  for (const Template& each : templates)
    if (each.kind == To<double>(attributes.Get(u"product_definition_template_number"))) known = each;
  std::vector<double> numbers;
  for (const String& number : Split(attributes.Text(u"product_definition_numbers"), u"{,}"))
    numbers.push_back(ToDouble(number));
  const auto part = [&](std::size_t begin, std::size_t end) {
    end = std::min(end, numbers.size());
    begin = std::min(begin, end);
    return Numbers(numbers).subspan(begin, end - begin);
  };
  const auto textOf = [](Numbers all) {
    String text;
    for (const double number : all) text += NumberToText(number) + u" ";
    return text;
  };
  const std::size_t level = known.subjectEnd + 7, dateEnd = known.date + 6, span = known.date + 10, spanEnd = span + 2;
  const Numbers subject = part(0, known.subjectEnd), step = part(level - 2, level), length = part(span, spanEnd);

  String identity =
      textOf(subject) + textOf(part(level, known.date)) + textOf(part(dateEnd, span)) + textOf(part(spanEnd, SIZE_MAX));
  const auto& dimensions = array->GetDimensions();
  for (std::size_t i = place ? 1 : 0; i < dimensions.size(); ++i)
    identity += FromUtf8(dimensions[i]->GetFullName()) + u"\n";
  for (const char16_t* const name :
       {u"first_level", u"center_name", u"product_definition_template_number", u"discipline_code"})
    identity += attributes.Text(name) + u"\n";
  // Names may contain the hour, or the length of a sum.
  if (numbers.empty()) identity += attributes.Text(u"name") + u"\n" + attributes.Text(u"long_name");
  const DimensionValue period = PeriodOf(attributes, step, length);
  if (attributes.Text(u"discipline_code") == u"0")
    for (const auto& [wind, name] : {std::pair{u"2 2 ", u"x_wind"}, {u"2 3 ", u"y_wind"}})
      if (textOf(subject) == wind) attributes.Put(u"standard_name", Variant(name));
  return {array, place, std::move(attributes), identity, textOf(length), PollutantIn(subject), period};
}

// ---- messages

// Returns a number, a list of numbers, or else the text.
Variant ToValue(const String& text) {
  std::vector<double> numbers;
  for (const String& part : Split(text, u" "))
    if (!ParseNumber(part, numbers.emplace_back())) return Variant(text);
  return numbers.size() == 1 ? Variant(numbers[0]) : InBraces(numbers);
}

Message OnlyMessageOf(const Array& array) {
  OwnProperties attributes;
  PutAttributes(*array, attributes);
  return Interpret(array, /*place=*/{}, std::move(attributes));
}

// GDAL shows successive messages as times of one array, even if they differ in ensemble member, threshold or statistic.
// But they are also the bands of the file as an ordinary raster, in the same order, and each band has its own items.
std::vector<Message> ReadMessages(const std::vector<Array>& arrays, const char* path) {
  std::vector<Message> messages;
  GDALDatasetUniquePtr file;
  int bandNumber = 0;
  for (const Array& array : arrays) {
    if (array->GetDimensionCount() == 2) {
      messages.push_back(OnlyMessageOf(array));
      ++bandNumber;
      continue;
    }
    if (!file) file.reset(GDALDataset::Open(path, GDAL_OF_RASTER));
    std::map<std::string, std::string> about;
    for (const Attribute& attribute : array->GetAttributes()) about[attribute->GetName()] = attribute->ReadAsString();
    for (GUInt64 place = 0; place < array->GetDimensions()[0]->GetSize(); ++place) {
      GDALRasterBand* const band =
          file && bandNumber < file->GetRasterCount() ? file->GetRasterBand(++bandNumber) : nullptr;
      const char* const element = band ? band->GetMetadataItem("GRIB_ELEMENT") : nullptr;
      // If they differ, the .idx file beside this one belongs to another file.
      if (!element || about["name"] != element) return ListOf(arrays, OnlyMessageOf);
      for (const auto& [name, item] : {std::pair{"long_name", "GRIB_COMMENT"},
                                       {"product_definition_template_number", "GRIB_PDS_PDTN"},
                                       {"product_definition_numbers", "GRIB_PDS_TEMPLATE_ASSEMBLED_VALUES"},
                                       {"forecast_time", "GRIB_FORECAST_SECONDS"},
                                       {"reference_time", "GRIB_REF_TIME"},
                                       {"validity_time", "GRIB_VALID_TIME"}})
        if (const char* const text = band->GetMetadataItem(item)) about[name] = text;
      const CPLStringList origin(CSLTokenizeString(band->GetMetadataItem("GRIB_IDS")));
      if (const char* const run = origin.FetchNameValue("REF_TIME")) about["reference_time_iso8601"] = run;
      OwnProperties attributes;
      for (const auto& [name, text] : about) attributes.Put(FromUtf8(name).c_str(), ToValue(FromUtf8(text)));
      messages.push_back(Interpret(array, place, std::move(attributes)));
    }
  }
  return messages;
}

// ---- series

using Series = std::vector<const Message*>;

String RunOf(const Message* message) { return message->attributes.Text(u"reference_time"); }
String StepOf(const Message* message) { return message->attributes.Text(u"forecast_time"); }

// Groups messages by a text, in the order of the first one in each group.
template <class Text>
std::vector<Series> GroupBy(const Series& messages, const Text& textOf) {
  std::vector<Series> found;
  std::map<String, std::size_t> places;
  for (const Message* const message : messages) {
    const auto [place, isNew] = places.try_emplace(std::invoke(textOf, message), found.size());
    if (isNew) found.emplace_back();
    found[place->second].push_back(message);
  }
  return found;
}

bool HaveOwnTimes(const Series& series) {
  std::set<double> times;
  return std::ranges::all_of(series, [&](const Message* message) {
    return !std::isnan(message->period.end) && times.insert(message->period.end).second;
  });
}

Series WithoutRepeated(const Series& messages) {
  return ListOf(GroupBy(messages, [](const Message* message) { return TimeToString(message->period.end); }),
                [](const Series& repeated) { return repeated.front(); });
}

// Messages are one series if each has its own time. Otherwise, each run of the model is a series, or each message.
void SplitRuns(const Series& messages, std::vector<Series>& out) {
  if (messages.size() == 1 || HaveOwnTimes(messages)) return out.push_back(messages);
  for (const Series& run : GroupBy(messages, RunOf))
    if (run.size() == 1 || HaveOwnTimes(run)) out.push_back(run);
    else
      for (const Message* const message : run) out.push_back({message});
}

// A forecast may contain sums (or means) since the start of the run, and sums over periods of equal length, like each
// hour. These are two series. The sum of the first hour belongs to both, and may be in the file twice.
void SplitSpans(const Series& messages, std::vector<Series>& out) {
  const std::vector<Series> ofOneLength = GroupBy(messages, &Message::length);
  Series remaining = messages;
  if (ofOneLength.size() > 1) {
    const bool haveOneStep = GroupBy(messages, StepOf).size() == 1;
    const auto hasOwnLength = [&](const Message* message) {
      return std::ranges::count(ofOneLength, Series{message}) > 0;
    };
    for (const Series& sameStart :
         GroupBy(messages, [](const Message* message) { return RunOf(message) + u" " + StepOf(message); })) {
      const Series series = WithoutRepeated(sameStart);
      if (series.size() < 2 || !HaveOwnTimes(series) || !(haveOneStep || std::ranges::any_of(series, hasOwnLength)))
        continue;
      out.push_back(series);
      std::erase_if(remaining, [&](const Message* message) { return std::ranges::count(sameStart, message) > 0; });
    }
  }
  for (const Series& series : ofOneLength)
    if (std::ranges::any_of(series, [&](const Message* message) { return std::ranges::count(remaining, message) > 0; }))
      SplitRuns(remaining.size() < messages.size() ? WithoutRepeated(series) : series, out);
}

// Returns "APCP01_0-SFC" for sums of 1 hour, "APCP12_0-SFC" for 12 hours, and "APCP_0-SFC" for sums of various lengths.
String NameOf(const Series& series) {
  const OwnProperties& first = series.front()->attributes;
  String subject = first.Text(u"name");
  if (subject != series.back()->attributes.Text(u"name")) subject.erase(subject.find_last_not_of(u"0123456789") + 1);
  return subject + u"_" + first.Text(u"first_level");
}

SourceVariable JoinMessages(Series series, const String& name) {
  const Message& first = *series.front();
  SourceVariable variable{.name = name, .array = first.array};
  const OwnProperties& last = series.back()->attributes;
  for (const auto& [attribute, value] : ValuesOf(first.attributes.Set()))
    if (last.Get(attribute.c_str()) == value) variable.attributes.Put(attribute.c_str(), value);
  if (series.size() == 1 && !first.place) return variable;
  std::ranges::sort(series, {}, [](const Message* message) { return message->period.end; });
  for (const Message* const message : series) {
    variable.messages.push_back({message->array->GetFullName(), message->place.value_or(0)});
    variable.times.push_back(message->period);
  }
  // Sums since the start of a run overlap, so only their ends are kept.
  const auto overlap = [](const DimensionValue& one, const DimensionValue& next) { return next.start < one.end; };
  if (std::ranges::adjacent_find(variable.times, overlap) != variable.times.end())
    for (DimensionValue& time : variable.times) time = {time.end, time.end};
  return variable;
}

}  // namespace

double TimeOfMessage(const Array& array) { return OnlyMessageOf(array).period.end; }

std::vector<SourceVariable> FindGribVariables(const std::vector<Array>& arrays, const char* path) {
  const std::vector<Message> messages = ReadMessages(arrays, path);
  std::vector<Series> found;
  for (const Series& ofSubject :
       GroupBy(ListOf(messages, [](const Message& each) { return &each; }), &Message::subject))
    SplitSpans(ofSubject, found);
  std::map<String, std::set<String>> pollutants;
  for (const Series& series : found) pollutants[NameOf(series)].insert(series.front()->pollutant);
  std::map<String, std::size_t> timesUsed;
  return ListOf(found, [&](const Series& series) {
    String name = NameOf(series);
    if (pollutants[name].size() > 1) name += series.front()->pollutant;
    if (const std::size_t number = ++timesUsed[name]; number > 1) name += u"_" + NumberToText(std::uint64_t{number});
    return JoinMessages(series, name);
  });
}

}  // namespace tovi
