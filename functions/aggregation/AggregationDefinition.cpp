// Defines how the slices of a multidimensional raster are grouped along one dimension, as a persistable object.
#include "module/ObjectMap.h"
#include "platform/host/multidimensional/Aggregation.h"
#include "platform/host/tables/Dates.h"

namespace tovi {
namespace {

// The class version for each document version; -1 if the document cannot store the class.
constexpr std::int16_t versions[] = {-1, -1, -1, -1, -1, -1, -1, -1, -1, -1, 2};
constexpr PersistedClass about{CLSID_AggregationDefinition, u"AggregationDefinition", versions};

class AggregationDefinition final : public Persisted<IAggregationDefinition2, IDocumentFault> {
 public:
  AggregationDefinition() : Persisted(about) {}

  HRESULT get_Dimension(BSTR* out) override { return CopyToOut(m_dimension, out); }
  HRESULT put_Dimension(const char16_t* text) override {
    return Guard([&] { m_dimension = View(text); });
  }
  HRESULT get_IntervalUnits(toviTimeUnits* out) override { return SetOut(m_units, out); }
  HRESULT put_IntervalUnits(toviTimeUnits units) override {
    m_fault.clear();
    return SetMember(m_units, units);
  }
  HRESULT get_Fault(BSTR* out) override { return CopyToOut(m_fault, out); }
  HRESULT get_IntervalValue(double* out) override { return SetOut(m_interval, out); }
  HRESULT put_IntervalValue(double value) override { return SetMember(m_interval, value); }
  HRESULT get_Minimum(double* out) override { return SetOut(m_minimum, out); }
  HRESULT put_Minimum(double value) override { return SetMember(m_minimum, value); }
  HRESULT get_Maximum(double* out) override { return SetOut(m_maximum, out); }
  HRESULT put_Maximum(double value) override { return SetMember(m_maximum, value); }
  HRESULT get_Duration(double* out) override { return SetOut(m_duration, out); }
  HRESULT put_Duration(double value) override { return SetMember(m_duration, value); }
  HRESULT GetMinMaxValues(IDoubleArray** starts, IDoubleArray** ends) override {
    if (!starts || !ends) return E_POINTER;
    CopyToOut(m_intervalStarts, starts);
    return CopyToOut(m_intervalEnds, ends);
  }
  HRESULT SetMinMaxValues(IDoubleArray* starts, IDoubleArray* ends) override {
    m_intervalStarts = starts;
    m_intervalEnds = ends;
    return S_OK;
  }
  HRESULT AggregateMultidimensionalInfo(IMultidimensionalInfo* source, IMultidimensionalInfo** out) override {
    if (!out) return E_POINTER;
    const auto info = Query<IMultidimensionalInfo3>(source);
    if (!info) return E_INVALIDARG;
    ComPtr<IMultidimensionalInfo3> aggregated;
    RETURN_IF_FAILED(info->Aggregate(this, &aggregated));
    return CopyToOut(aggregated, out);
  }

  void Persist(Archive& archive) override;
  HRESULT GetSizeMax(std::uint64_t*) override { return E_NOTIMPL; }
  HRESULT get_MinNamespaceSupported(BSTR* out) override { return CopyToOut(c_xml_ns_tovi_107, out); }

  // Hosts expect the quotation marks.
  const char16_t* ErrorSource() const noexcept override { return u"\"toviDataSourcesRaster.AggregationDefinition\""; }
  const char16_t* ErrorHelpFile() const noexcept override { return u"\"raster.hlp\""; }

 private:
  void PersistLists(Archive& archive) {
    archive(u"MinValues", m_intervalStarts, c_xml_type_ArrayOfDouble);
    archive(u"MaxValues", m_intervalEnds, c_xml_type_ArrayOfDouble);
  }
  void ReadJSON(Archive& archive);
  enum class Side { First, Last };
  bool ReadBound(const Variant& written, Side side, double& out);
  ComPtr<IDoubleArray> ReadBounds(IJSONObject* json, const char16_t* name, Side side);

  String m_dimension;
  String m_fault;  // an error message about the document that was read; empty if it is valid
  toviTimeUnits m_units = toviTimeUnknown;
  double m_interval = 0, m_minimum = unsetBound, m_maximum = unsetBound, m_duration = -1;  // -1: not set
  ComPtr<IDoubleArray> m_intervalStarts, m_intervalEnds;
};

void AggregationDefinition::Persist(Archive& archive) {
  if (archive.form == Archive::Json && archive.reads) return ReadJSON(archive);
  archive(u"Dimension", m_dimension);
  archive(u"IntervalUnits", m_units);
  archive(u"IntervalValue", m_interval);
  if (archive.form == Archive::Stream) {
    PersistLists(archive);
    if (archive.version < 2) return;
    archive(u"Minimum", m_minimum);
    archive(u"Maximum", m_maximum);
    archive(u"Duration", m_duration);
    return;
  }
  // A duration means nothing without the start that it is counted from.
  if (archive.reads || !std::isnan(m_minimum)) {
    archive(u"Minimum", m_minimum);
    archive(u"Duration", m_duration);
  }
  if (archive.reads || !std::isnan(m_maximum)) archive(u"Maximum", m_maximum);
  if (archive.reads || m_intervalStarts) PersistLists(archive);
}

// Dates may be texts, or whole numbers like 2020 and 20200131. As the last bound, 2020 means the end of that year.
bool AggregationDefinition::ReadBound(const Variant& written, Side side, double& out) {
  String text = written.vt == VT_BSTR ? String(View(written.bstrVal)) : String();
  if (written.vt != VT_BSTR) {
    if (!JSONTo(written, out)) return false;
    if (written.vt != VT_R8 && EqualNoCase(m_dimension, c_name_StdTime)) text = DateInDigits(out);
    if (text.empty()) return true;
  }
  double start = 0, end = 0;
  if (Succeeded(SourceTime().FromText(text, start, end))) {
    out = side == Side::First ? start : end;
    return true;
  }
  m_fault = FormatString(u"%s is not a date. Write dates like 1990-12-01, and other values as numbers.", text);
  return false;
}

ComPtr<IDoubleArray> AggregationDefinition::ReadBounds(IJSONObject* json, const char16_t* name, Side side) {
  ComPtr<IJSONArray> list;
  if (!TryGet(json, name, list)) return nullptr;
  std::vector<double> bounds;
  for (const Variant& element : ElementsOf(list.Get()))
    if (!ReadBound(element, side, bounds.emplace_back())) return nullptr;
  return MakeDoubleArray(bounds);
}

// Hand-written documents give the unit by name. Intervals of this object are removed if the document has none.
void AggregationDefinition::ReadJSON(Archive& archive) {
  archive(u"Dimension", m_dimension);
  Variant units, kind;
  TryGet(archive.json, u"definitionType", kind);  // ignored, because it only states which other members exist
  if (!TryGet(archive.json, u"intervalUnits", units)) TryGet(archive.json, u"IntervalUnits", units);
  if (units.vt == VT_BSTR) m_units = StringToTimeUnits(View(units.bstrVal));
  else archive(u"IntervalUnits", m_units);
  const auto unknown = m_units == toviTimeUnknown ? To<String>(units) : String();
  m_fault = unknown.empty() ? String() : NoSuchTimeUnits(unknown);
  archive(u"IntervalValue", m_interval);
  const auto readBound = [&](const char16_t* name, Side side, double& member) {
    Variant written;
    archive(name, written);
    if (!IsEmpty(written)) ReadBound(written, side, member);
  };
  readBound(u"Minimum", Side::First, m_minimum);
  readBound(u"Maximum", Side::Last, m_maximum);
  archive(u"Duration", m_duration);
  m_intervalStarts = ReadBounds(archive.json, u"minValues", Side::First);
  m_intervalEnds = ReadBounds(archive.json, u"maxValues", Side::Last);
}

const ObjectMapEntry entry({CLSID_AggregationDefinition, u"AggregationDefinition",
                            CreateObject<AggregationDefinition>});

}  // namespace
}  // namespace tovi
