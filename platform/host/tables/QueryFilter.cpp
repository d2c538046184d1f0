/*
 * Holds the conditions of a search and saves, copies and registers them. A filter keeps all of
 * them in one Terms structure, which MakeQueryFilter fills and TermsOf copies out again, so that
 * searches need not ask for each property. One C++ class serves as both the plain and the spatial
 * filter; a flag set at construction tells them apart.
 */
#include "platform/host/tables/QueryFilter.h"

#include "platform/names/Names.h"

namespace tovi {

constexpr std::int16_t versions[] = {1};
constexpr PersistedClass aboutIdentifiers{"D79BDAF0-CAA8-11D2-B2BE-0000F878229E"_guid, u"IdentifierSet", versions};
// The constructor of QueryFilter hands one of the next two to its base, so the same class has two
// identities.
constexpr PersistedClass aboutPlain{"FDFEBD95-ED75-11D0-9A95-080009EC734B"_guid, u"QueryFilter", versions};
constexpr PersistedClass aboutSpatial{"FDFEBD96-ED75-11D0-9A95-080009EC734B"_guid, u"SpatialQueryFilter", versions};

// ---- identifiers

IdentifierSet::IdentifierSet() : Persisted(aboutIdentifiers) {}

HRESULT IdentifierSet::Add(std::int64_t identifier) {
  return Guard([&] { values.insert(identifier); });
}

// The position is a value, not an iterator, so the set may change between calls. With 3 and 7, the
// first call returns 3 and sets m_next to 4; if 5 is added now, the next call returns it.
HRESULT IdentifierSet::Next(std::int64_t* out) {
  const auto next = values.lower_bound(m_next);
  if (next == values.end()) return S_FALSE;
  *out = *next;
  m_next = *next == INT64_MAX ? *next : *next + 1;
  return S_OK;
}

// Saved as a text, because documents have no 64-bit integers.
void IdentifierSet::Persist(Archive& archive) {
  String list = Join(values, u" ");
  archive(u"Identifiers", list);
  // When writing, the set must stay as it is. When reading, the list replaces it, and parts that
  // are not integers are skipped.
  if (!archive.reads) return;
  values.clear();
  for (const String& text : Split(list, u" "))
    if (std::int64_t identifier = 0; To(Variant(text), identifier)) values.insert(identifier);
}

HRESULT IdentifierSet::Assign(IClone* source) {
  const ComPtr<IdentifierSet> other = Query<IdentifierSet>(source);
  if (!other) return source ? E_FAIL : E_INVALIDARG;
  // Copies only the identifiers; the position of Next stays that of this set.
  return Guard([&] { values = other->values; });
}

HRESULT MakeIdentifierSet(const VARIANT& identifiers, ComPtr<IdentifierSet>& out) {
  // The type must match exactly, so an array passed by reference is refused too. An empty array
  // gives an empty set, which selects nothing.
  if (identifiers.vt != (VT_ARRAY | VT_I4) && identifiers.vt != (VT_ARRAY | VT_I8)) return E_INVALIDARG;
  return Guard([&] {
    out = Make<IdentifierSet>();
    for (const std::int32_t identifier : ArrayElements<std::int32_t>(identifiers, VT_I4))
      out->values.insert(identifier);
    for (const std::int64_t identifier : ArrayElements<std::int64_t>(identifiers, VT_I8))
      out->values.insert(identifier);
  });
}

// ---- filters

QueryFilter::QueryFilter(bool isSpatial) : Persisted(isSpatial ? aboutSpatial : aboutPlain), m_isSpatial(isSpatial) {}

HRESULT QueryFilter::AddField(const char16_t* name) {
  return Guard([&] {
    if (!terms.subFields.empty()) terms.subFields += u',';
    terms.subFields += View(name);
  });
}

void QueryFilter::Persist(Archive& archive) {
  archive(u"SubFields", terms.subFields);
  archive(u"WhereClause", terms.whereClause);
  archive(u"IdentifierSet", terms.identifiers);
  archive(u"SpatialRelation", terms.relation);
  archive(u"Geometry", terms.geometry);
  archive(u"OutputReference", terms.outputReference, c_xml_type_SpatialReference);
}

HRESULT QueryFilter::Assign(IClone* source) {
  const ComPtr<QueryFilter> other = Query<QueryFilter>(source);
  if (!other) return source ? E_FAIL : E_INVALIDARG;
  // Includes the options, which Persist leaves out. m_isSpatial does not change: a plain filter
  // may receive a geometry here but still does not offer ISpatialQueryFilter.
  return Guard([&] { terms = other->terms; });
}

void* QueryFilter::Find(const GUID& wanted) noexcept {
  // Lets Query<QueryFilter> get from an interface to the object itself, as Assign and TermsOf
  // need.
  if (wanted == iid) return this;
  return wanted == ISpatialQueryFilter::iid && !m_isSpatial ? nullptr : Persisted::Find(wanted);
}

ComPtr<QueryFilter> MakeQueryFilter(QueryFilter::Terms terms) {
  // Reads the geometry before the next line moves the terms away. Setting a geometry later does
  // not make a plain filter spatial.
  auto filter = Make<QueryFilter>(terms.geometry != nullptr);
  filter->terms = std::move(terms);
  return filter;
}

QueryFilter::Terms TermsOf(IQueryFilter* filter) {
  // A filter of another class also yields no conditions.
  const ComPtr<QueryFilter> queryFilter = Query<QueryFilter>(filter);
  return queryFilter ? queryFilter->terms : QueryFilter::Terms();
}

const ClassRegistration IdentifierSetClass{aboutIdentifiers.clsid, aboutIdentifiers.name, CreateObject<IdentifierSet>};
// The constructor needs an argument, so each of the two filter classes has its own function to
// create it.
const ClassRegistration QueryFilterClass{aboutPlain.clsid, aboutPlain.name,
                                         [] { return static_cast<Unknown*>(new QueryFilter(/*isSpatial=*/false)); }};
const ClassRegistration SpatialQueryFilterClass{
    aboutSpatial.clsid, aboutSpatial.name, [] { return static_cast<Unknown*>(new QueryFilter(/*isSpatial=*/true)); }};

}  // namespace tovi
