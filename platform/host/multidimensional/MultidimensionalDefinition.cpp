/*
 * Converts definitions of slices between COM objects, JSON text and plain SliceDefinition values.
 * Comparing, saving and resolving work on the plain value, which ValueOf gathers through the
 * interfaces, so that definitions and entries of other classes can be read too. Text goes from
 * ParseDefinition through ReadEntry and ReadValue, and single values also through NamedSlices,
 * where a named period becomes coordinates on a dimension of the given cube. ToText writes the
 * form that ParseDefinition reads, and saving, loading and the JSON methods depend on this
 * pairing: a change to one side needs the same change on the other.
 */
#include "platform/host/multidimensional/MultidimensionalDefinition.h"

#include "platform/host/multidimensional/Aggregation.h"
#include "platform/host/multidimensional/MultidimensionalInfo.h"
#include "platform/host/tables/Dates.h"

namespace tovi {
namespace {

// One entry of a definition: a variable, a dimension and the values selected on it. Starts and
// ends are separate lists, as the interface wants them, and belong together by position. Whoever
// replaces one list by another of a different length has to replace the other as well, or ValueOf
// throws.
class DefinitionEntry final : public Object<IDefinitionEntry, IClone> {
 public:
  explicit DefinitionEntry(const SliceDefinition::Entry& entry = {})
      : m_variable(entry.variable), m_dimension(entry.dimension), m_properties(entry.properties) {
    if (entry.values.empty()) return;
    std::vector<double> starts, ends;
    for (const DimensionValue& value : entry.values) {
      starts.push_back(value.start);
      ends.push_back(value.end);
      m_twins.push_back(value.twin);
    }
    m_starts = MakeDoubleArray(starts);
    // Ends are stored only if at least one value is a range. The values 1 to 1 and 2 to 2 need no
    // second list, but 1 to 1 and 2 to 5 give the starts 1, 2 and the ends 1, 5.
    if (starts != ends) m_ends = MakeDoubleArray(ends);
  }

  HRESULT get_VariableName(BSTR* out) override { return CopyToOut(m_variable, out); }
  HRESULT put_VariableName(const char16_t* text) override { return SetMember(m_variable, View(text)); }
  HRESULT get_DimensionName(BSTR* out) override { return CopyToOut(m_dimension, out); }
  HRESULT put_DimensionName(const char16_t* text) override { return SetMember(m_dimension, View(text)); }
  HRESULT get_Values(IDoubleArray** out) override { return CopyToOut(m_starts, out); }
  HRESULT put_Values(IDoubleArray* values) override {
    m_starts = values;
    // The numbers belong to the old values by position and would mark the wrong slices among the
    // new ones.
    m_twins.clear();
    return S_OK;
  }
  // Without ranges, the starts serve as ends, so that readers get two lists of equal length.
  HRESULT get_EndValues(IDoubleArray** out) override { return CopyToOut(m_ends ? m_ends : m_starts, out); }
  HRESULT put_EndValues(IDoubleArray* values) override { return SetMember(m_ends, values); }
  HRESULT get_Properties(IPropertySet** out) override { return CopyToOut(m_properties, out); }
  HRESULT put_Properties(IPropertySet* properties) override { return SetMember(m_properties, properties); }

  HRESULT Clone(IClone** out) override;
  HRESULT Assign(IClone*) override { return E_NOTIMPL; }
  HRESULT IsEqual(IClone* other, VARIANT_BOOL* out) override;
  HRESULT GetClassID(GUID* out) override { return SetOut(CLSID_DefinitionEntry, out); }

  // Sets the numbers that distinguish slices at the same position, because the interface has only lists of coordinates.
  void RestoreTwins(std::vector<DimensionValue>& values) const {
    // After put_Values the list of numbers is empty, and the values then keep the number they came
    // with.
    for (std::size_t i = 0; i < std::min(values.size(), m_twins.size()); ++i) values[i].twin = m_twins[i];
  }

 private:
  String m_variable, m_dimension;
  // A null m_ends means that each value ends where it starts.
  ComPtr<IDoubleArray> m_starts, m_ends;
  // Runs parallel to the starts that the constructor stored.
  std::vector<std::int32_t> m_twins;
  ComPtr<IPropertySet> m_properties;
};

// Throws E_INVALIDARG if the lists differ in length.
SliceDefinition::Entry ValueOf(IDefinitionEntry& entry) {
  SliceDefinition::Entry value;
  value.variable = CallGetter(&entry, &IDefinitionEntry::get_VariableName).Text();
  value.dimension = CallGetter(&entry, &IDefinitionEntry::get_DimensionName).Text();
  value.properties = CallGetter(&entry, &IDefinitionEntry::get_Properties);
  const std::vector<double> first = ElementsOf(CallGetter(&entry, &IDefinitionEntry::get_Values)),
                            last = ElementsOf(CallGetter(&entry, &IDefinitionEntry::get_EndValues));
  // This happens, for example, if put_EndValues was given three ends for two starts. Because of
  // this exception, callers run inside Guard or pass the exception on.
  if (first.size() != last.size()) throw ResultError(E_INVALIDARG);
  for (std::size_t i = 0; i < first.size(); ++i) value.values.push_back({first[i], last[i]});
  // The interface cannot convey the numbers of twins, so only entries of this class keep them;
  // those of other classes give plain coordinates.
  if (const auto* const definitionEntry = dynamic_cast<const DefinitionEntry*>(&entry))
    definitionEntry->RestoreTwins(value.values);
  return value;
}

// The constructor builds new lists from the value, so that the clone does not share its
// coordinates with this entry.
HRESULT DefinitionEntry::Clone(IClone** out) {
  return Guard([&] {
    SliceDefinition::Entry value = ValueOf(*this);
    // ValueOf passes on the property set that this entry holds. The clone gets the one made by
    // OwnProperties instead.
    if (m_properties) value.properties = ComPtr<IPropertySet>(OwnProperties(m_properties).Set());
    return CopyToOut(Make<DefinitionEntry>(value), out);
  });
}

HRESULT DefinitionEntry::IsEqual(IClone* other, VARIANT_BOOL* out) {
  return Guard([&] {
    // An object that is no entry is unequal, which is an answer and not an error.
    const auto entry = Query<IDefinitionEntry>(other);
    return SetOut(ToVariantBool(entry && ValueOf(*entry) == ValueOf(*this)), out);
  });
}

// An ordered list of entries with the index of a slice. The entries are kept as objects that
// callers may hold and change at the same time, so their content is read again whenever it is
// needed.
class MultidimensionalDefinition final
    : public Object<IMultidimensionalDefinition, ISliceDefinition, IClone, IPersistStream, IJSONObjectSerialize> {
 public:
  explicit MultidimensionalDefinition(const SliceDefinition& definition = {}) { SetEntries(definition); }

  HRESULT get_Count(std::int32_t* out) override { return SetOut(static_cast<std::int32_t>(m_entries.size()), out); }
  HRESULT GetEntry(std::int32_t index, IDefinitionEntry** out) override {
    if (index < 0 || index >= static_cast<std::int32_t>(m_entries.size())) return SetOut(nullptr, out, E_INVALIDARG);
    return CopyToOut(m_entries[static_cast<std::size_t>(index)], out);
  }
  HRESULT Add(IDefinitionEntry* entry) override {
    if (!entry) return E_INVALIDARG;
    // Keeps the caller's object itself, not a clone: later changes to it also change this
    // definition.
    return Guard([&] { m_entries.emplace_back(entry); });
  }

  HRESULT get_Index(std::int32_t* out) override { return SetOut(m_index, out); }
  HRESULT put_Index(std::int32_t index) override { return SetMember(m_index, index); }
  HRESULT get_VariableName(BSTR* out) override {
    return Guard([&] { return CopyToOut(Value().VariableName(), out); });
  }
  HRESULT GetDimensionValue(const char16_t* dimension, double* out) override {
    if (!out) return E_POINTER;
    return Guard([&] {
      const double position = Value().PositionOn(View(dimension));
      // NaN means that the definition gives no position on this dimension. The output then stays
      // as it was.
      if (std::isnan(position)) return E_INVALIDARG;
      *out = position;
      return S_OK;
    });
  }
  // A null variable stands for all variables. Names of variables must match exactly, whereas those
  // of dimensions match in any case. An entry without a variable stays if a variable is named
  // here.
  HRESULT DropDimension(const char16_t* variable, const char16_t* dimension) override {
    std::erase_if(m_entries, [&](const ComPtr<IDefinitionEntry>& entry) {
      const BString ownVariable = CallGetter(entry, &IDefinitionEntry::get_VariableName);
      return (!variable || ownVariable.Text() == View(variable)) &&
             EqualNoCase(CallGetter(entry, &IDefinitionEntry::get_DimensionName), View(dimension));
    });
    return S_OK;
  }
  HRESULT Resolve(IMultidimensionalInfo* info, IMultidimensionalDefinition** out) override {
    // Clears the output first, because S_FALSE below returns no object. Callers must therefore
    // tell S_FALSE from S_OK, although both count as success.
    RETURN_IF_FAILED(SetOut(nullptr, out));
    const auto described = Query<MultidimensionalInfo>(info);
    if (!described) return E_INVALIDARG;
    return Guard([&]() -> HRESULT {
      const SliceDefinition definition = Value(), resolved = tovi::Resolve(described->cube, definition);
      // There is nothing to hand out if no entry is left or if resolving changed nothing; the
      // caller can go on with this definition in the latter case.
      if (resolved.entries.empty() || resolved == definition) return S_FALSE;
      return CopyToOut(MakeDefinition(resolved), out);
    });
  }

  HRESULT Clone(IClone** out) override { return CloneByAssign(*this, out); }
  HRESULT Assign(IClone* source) override {
    const auto other = Query<IMultidimensionalDefinition>(source);
    if (!other) return E_INVALIDARG;
    return Guard([&]() -> HRESULT {
      // Copies are gathered apart, so that a failure halfway leaves the present entries in place.
      std::vector<ComPtr<IDefinitionEntry>> copies;
      const std::int32_t count = CallGetter(other, &IMultidimensionalDefinition::get_Count);
      for (std::int32_t i = 0; i < count; ++i) {
        ComPtr<IDefinitionEntry> entry;
        RETURN_IF_FAILED(other->GetEntry(i, &entry));
        RETURN_IF_FAILED(CloneAs(entry.Get(), &copies.emplace_back()));
      }
      m_entries = std::move(copies);
      // A source without this interface has no index to offer, and the present one stays.
      if (const auto slice = other.Query<ISliceDefinition>()) slice->get_Index(&m_index);
      return S_OK;
    });
  }
  HRESULT IsEqual(IClone* other, VARIANT_BOOL* out) override {
    return Guard([&] {
      const auto definition = Query<IMultidimensionalDefinition>(other);
      return SetOut(ToVariantBool(definition && tovi::ValueOf(definition) == Value()), out);
    });
  }

  HRESULT GetClassID(GUID* out) override { return SetOut(CLSID_MultidimensionalDefinition, out); }
  // Writes the text, the index and then the properties of each entry, which the text does not
  // contain. Load must read them in the same order.
  HRESULT Save(IStream* stream, bool) override {
    if (!stream) return E_POINTER;
    return Guard([&]() -> HRESULT {
      const SliceDefinition value = Value();
      RETURN_IF_FAILED(Write(stream, TextView(ToText(value))));
      RETURN_IF_FAILED(Write(stream, m_index));
      for (const SliceDefinition::Entry& entry : value.entries) RETURN_IF_FAILED(SaveObject(entry.properties, stream));
      return S_OK;
    });
  }
  HRESULT Load(IStream* stream) override {
    if (!stream) return E_POINTER;
    return Guard([&]() -> HRESULT {
      String text;
      SliceDefinition read;
      RETURN_IF_FAILED(Read(stream, text));
      RETURN_IF_FAILED(Read(stream, read.index));
      // Parsing replaces only the entries, so the index read just before survives. It returns one
      // entry for each element in the order of the text, which is how the properties that follow
      // find their entries.
      if (Failed(ParseDefinition(text, /*cube=*/nullptr, read))) return E_FAIL;
      for (SliceDefinition::Entry& entry : read.entries) RETURN_IF_FAILED(LoadObject(entry.properties, stream));
      // Comes last, so that a stream that breaks off does not leave a half loaded definition.
      SetEntries(read);
      return S_OK;
    });
  }

  // Writes the entries as in the text form.
  HRESULT SerializeJSONObject(IPropertySet*, IJSONObjectEx* json) override {
    if (!json) return E_INVALIDARG;
    return Guard([&]() -> HRESULT {
      const ComPtr<IJSONArrayEx> entries = MakeJSONArray();
      // Parses the text again to store a real array under "entries" and not a quoted string.
      // ParseDefinition looks for this member when the object is read back.
      RETURN_IF_FAILED(entries->Parse(ToText(Value()).c_str()));
      return json->AddValue(u"entries", Variant(entries));
    });
  }
  HRESULT DeserializeJSONObject(IPropertySet*, IJSONObjectEx* json) override {
    return Guard([&]() -> HRESULT {
      String text;
      SliceDefinition read;
      RETURN_IF_FAILED(TextOf(json, text));
      RETURN_IF_FAILED(ParseDefinition(text, /*cube=*/nullptr, read));
      SetEntries(read);
      return S_OK;
    });
  }

 private:
  void SetEntries(const SliceDefinition& definition) {
    m_entries.clear();
    for (const SliceDefinition::Entry& entry : definition.entries) m_entries.push_back(Make<DefinitionEntry>(entry));
    m_index = definition.index;
  }
  // Nothing is cached, because entries obtained from GetEntry can change without this object
  // noticing.
  SliceDefinition Value() { return tovi::ValueOf(static_cast<IMultidimensionalDefinition*>(this)); }

  std::vector<ComPtr<IDefinitionEntry>> m_entries;
  std::int32_t m_index = SliceDefinition::noIndex;
};

// ---- text

// Reads a number or a text. Whole numbers like 2020 and 20200131 are dates too, because counts of days are written with
// a decimal point.
bool ReadValue(const Variant& written, const CubeDimension& dimension, DimensionValue& out) {
  String text = written.vt == VT_BSTR ? String(View(written.bstrVal)) : String();
  if (text.empty()) {
    if (!JSONTo(written, out.start)) return false;
    out.end = out.start;
    // An integer such as 20200131 may be a date, but a VT_R8 such as 43861.5 stays a count of
    // days. If DateInDigits returns no text, the number is kept as it is.
    if (dimension.IsTime() && written.vt != VT_R8) text = DateInDigits(out.start);
  }
  return text.empty() || Succeeded(ParseDimensionValue(dimension, text, out));
}

// Returns what a single value selects. A new slice (SlicesAre::Made) gets the position of the only existing slice in
// the named period or, if there is not exactly one, the start of the period.
DimensionValue NamedSlices(const CubeDimension& dimension, const DimensionValue& named, SlicesAre slices) {
  // An exact position names no period, so there is nothing to look up.
  if (named.start == named.end) return named;
  if (slices == SlicesAre::Chosen) return dimension.Within(named);
  const std::vector<std::size_t> matches = dimension.Match(named);
  const double place =
      matches.size() == 1 ? PositionOf(PlaceFunctionOf(dimension)(dimension.values[matches[0]])) : std::nan("");
  // With no match or several, place is NaN, both comparisons are false and the start of the period
  // is used. The same happens if the only match has its place outside the named period. For the
  // year 2020, a single slice in June 2020 gives the values of that slice, but two slices give 1
  // January 2020.
  return named.start <= place && place <= named.end ? dimension.values[matches[0]]
                                                    : DimensionValue{named.start, named.start};
}

// Takes the dimension from the first variable that has it. Returns null without a cube or if no
// variable has it.
const CubeDimension* FindDimension(const CubeInfo* cube, TextView name) {
  for (const CubeVariable& variable : cube ? std::span(cube->variables) : std::span<const CubeVariable>())
    if (const CubeDimension* const dimension = variable.Find(name)) return dimension;
  return nullptr;
}

bool ReadEntry(IJSONObject* json, const CubeInfo* cube, SlicesAre slices, SliceDefinition::Entry& out) {
  const std::int32_t count = CallGetter(json, &IJSONObject::get_Count);
  // Counts the members that are understood, to compare them with all members at the end. With
  // "variable" and a misspelt "dimenson", one of two is understood and the entry is rejected, so
  // typing errors do not silently widen a selection. An empty object is rejected, too.
  std::int32_t members = 0;
  const auto text = [&](const char16_t* name, String& member) {
    Variant value;
    // A missing member is allowed and not counted; one that is present must be a string.
    if (!TryGet(json, name, value)) return true;
    ++members;
    member = value.vt == VT_BSTR ? String(View(value.bstrVal)) : String();
    return value.vt == VT_BSTR;
  };
  // The dimension has to be read before the values, because it decides how these are understood.
  if (!text(u"variable", out.variable) || !text(u"dimension", out.dimension)) return false;
  Variant values;
  if (TryGet(json, u"values", values)) {
    ++members;
    const auto list = ObjectOf<IJSONArray>(values);
    if (!list || out.dimension.empty()) return false;
    // Stands in for a dimension that the cube lacks, or if there is no cube, so that values can
    // still be read by the name of the dimension alone.
    const CubeDimension unknown{.name = out.dimension}, *const known = FindDimension(cube, out.dimension);
    const CubeDimension& dimension = known ? *known : unknown;
    for (const Variant& element : ElementsOf(list.Get())) {
      DimensionValue value{}, last{};
      if (const auto pair = ObjectOf<IJSONArray>(element)) {
        const std::vector<Variant> ends = ElementsOf(pair.Get());
        if (ends.size() != 2 || !ReadValue(ends[0], dimension, value) || !ReadValue(ends[1], dimension, last))
          return false;
        // The range goes from the start of the first value to the end of the last: [3, 5] is read
        // as 3 to 3 and 5 to 5, and becomes 3 to 5. Such a range is kept as written and does not
        // pass through NamedSlices.
        value.end = last.end;
      } else if (ReadValue(element, dimension, value)) {
        value = NamedSlices(dimension, value, slices);
      } else {
        return false;
      }
      out.values.push_back(value);
    }
  }
  return members > 0 && members == count;  // false if any member is unknown
}

const ClassRegistration entryClass(CLSID_DefinitionEntry, u"DefinitionEntry", CreateObject<DefinitionEntry>);
const ClassRegistration definitionClass(CLSID_MultidimensionalDefinition, u"MultidimensionalDefinition",
                                        CreateObject<MultidimensionalDefinition>);

}  // namespace

// Null gives an empty definition. Entries that cannot be fetched are left out, so there may be
// fewer than get_Count says. Throws if an entry has lists of different lengths.
SliceDefinition ValueOf(IMultidimensionalDefinition* definition) {
  SliceDefinition value;
  if (!definition) return value;
  const std::int32_t count = CallGetter(definition, &IMultidimensionalDefinition::get_Count);
  for (std::int32_t i = 0; i < count; ++i) {
    ComPtr<IDefinitionEntry> entry;
    if (Succeeded(definition->GetEntry(i, &entry)) && entry) value.entries.push_back(ValueOf(*entry));
  }
  if (const auto slice = Query<ISliceDefinition>(definition)) slice->get_Index(&value.index);
  return value;
}

ComPtr<IMultidimensionalDefinition> MakeDefinition(const SliceDefinition& definition) {
  return Make<MultidimensionalDefinition>(definition);
}

// Accepts an array of entries, an object with such an array under "entries", or a single entry as
// an object. An empty array is valid and gives no entries. On failure, the output is unchanged; on
// success, only its entries are replaced, not its index.
HRESULT ParseDefinition(TextView text, const CubeInfo* cube, SliceDefinition& out, SlicesAre slices) {
  std::vector<Variant> members;
  const ComPtr<IJSONArrayEx> list = MakeJSONArray();
  if (const ComPtr<IJSONObjectEx> json = ParseJSONObject(text)) {
    ComPtr<IJSONArray> entries;  // a stored definition object
    if (TryGet(json.Get(), u"entries", entries)) members = ElementsOf(entries.Get());
    else members.emplace_back(json);
  } else if (Succeeded(list->Parse(String(text).c_str()))) {
    members = ElementsOf(list.Get());
  } else {
    return E_INVALIDARG;
  }
  std::vector<SliceDefinition::Entry> read;
  for (const Variant& member : members) {
    const auto json = ObjectOf<IJSONObject>(member);
    // One bad entry rejects the whole text, because the rest would select other slices than were
    // asked for.
    if (!json || !ReadEntry(json, cube, slices, read.emplace_back())) return E_INVALIDARG;
  }
  out.entries = std::move(read);
  return S_OK;
}

HRESULT ReadDefinition(const Variant& written, const CubeInfo& cube, SliceDefinition& out, SlicesAre slices) {
  // An object already has coordinates, so neither the cube nor the kind of slices matters to it.
  if (const auto object = ObjectOf<IMultidimensionalDefinition>(written)) {
    out = ValueOf(object);
    return S_OK;
  }
  String text;
  if (written.vt == VT_UNKNOWN) RETURN_IF_FAILED(TextOf(written.punkVal, text));
  else if (!IsEmpty(written) && !To(written, text)) return E_INVALIDARG;
  // An empty value or text counts as success and leaves the output alone, so whatever the caller
  // put there stays in force.
  return text.empty() ? S_OK : ParseDefinition(text, &cube, out, slices);
}

HRESULT ToMultidimensionalDefinition(const char16_t* text, IMultidimensionalInfo* info,
                                     IMultidimensionalDefinition** out) {
  return GuardOut(out, [&]() -> HRESULT {
    SliceDefinition definition;
    RETURN_IF_FAILED(ParseDefinition(View(text), CubeOf(info), definition));
    return CopyToOut(MakeDefinition(definition), out);
  });
}

ComPtr<IJSONArrayEx> ToJSON(std::span<const DimensionValue> values) {
  const ComPtr<IJSONArrayEx> list = MakeJSONArray();
  for (const DimensionValue& value : values) {
    const ComPtr<IJSONArrayEx> pair = MakeJSONArray();
    pair->AddValue(Variant(value.start));
    pair->AddValue(Variant(value.end));
    // A single position becomes a number and a range becomes a pair: 3 to 3 is written as 3, and 3
    // to 5 as [3, 5]. ReadEntry tells them apart by this.
    list->AddValue(value.start == value.end ? Variant(value.start) : Variant(pair));
  }
  return list;
}

String ToText(const SliceDefinition& definition) {
  const ComPtr<IJSONArrayEx> list = MakeJSONArray();
  for (const SliceDefinition::Entry& entry : definition.entries) {
    const ComPtr<IJSONObjectEx> json = MakeJSONObject();
    // Written even if empty, because ReadEntry rejects an object without members.
    json->AddValue(u"variable", Variant(entry.variable));
    if (!entry.dimension.empty()) json->AddValue(u"dimension", Variant(entry.dimension));
    if (!entry.values.empty()) json->AddValue(u"values", Variant(ToJSON(entry.values)));
    list->AddValue(Variant(json));
  }
  String text;
  TextOf(list, text);
  return text;
}

}  // namespace tovi
