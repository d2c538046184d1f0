/*
 * The selection side of table queries: sets of row identifiers, and filters that hold fields, a
 * where clause, a geometry and the identifiers to choose from. QueryFilter keeps everything in one
 * Terms value, which is copied, stored and handed out as a whole. One class serves plain and
 * spatial filters, told apart by a flag given at construction. MakeQueryFilter and TermsOf let
 * other code work with Terms without going through the interfaces.
 */
#include "platform/host/QueryFilter.h"

namespace tovi {

// ---- identifiers

HRESULT IdentifierSet::Add(std::int64_t identifier) {
  // An identifier that is already there changes nothing and still gives S_OK.
  return Guard([&] { return values.insert(identifier), S_OK; });
}

HRESULT IdentifierSet::Next(std::int64_t* out) {
  // The position is kept as a number, not as an iterator, so values may change between calls.
  // After 3 is handed out from {3, 7}, m_next is 4 and the search finds 7; then it is 8, and the
  // answer is S_FALSE. An identifier added below m_next is not visited.
  const auto next = values.lower_bound(m_next);
  if (next == values.end()) return S_FALSE;
  *out = *next;
  m_next = *next == INT64_MAX ? *next : *next + 1;
  return S_OK;
}

HRESULT IdentifierSet::Save(IStream* stream, bool) {
  // The count goes first, because Load has no other way to know where the identifiers end.
  RETURN_IF_FAILED(Write(stream, static_cast<std::uint64_t>(values.size())));
  for (const std::int64_t identifier : values) RETURN_IF_FAILED(Write(stream, identifier));
  return S_OK;
}
HRESULT IdentifierSet::Load(IStream* stream) {
  return Guard([&]() -> HRESULT {
    std::uint64_t count = 0;
    // Read into a set of its own and moved over at the end, so a stream that breaks off leaves the
    // old values.
    std::set<std::int64_t> read;
    RETURN_IF_FAILED(Read(stream, count));
    for (std::uint64_t i = 0; i < count; ++i) {
      std::int64_t identifier = 0;
      RETURN_IF_FAILED(Read(stream, identifier));
      read.insert(identifier);
    }
    values = std::move(read);
    return S_OK;
  });
}

HRESULT IdentifierSet::Clone(IClone** out) {
  return Guard([&] {
    auto copy = Make<IdentifierSet>();
    copy->values = values;
    return HandOut(copy, out);
  });
}
HRESULT IdentifierSet::Assign(IClone* source) {
  const ComPtr<IdentifierSet> other = Query<IdentifierSet>(source);
  // A null source is an invalid argument; an object of another class is a failure.
  if (!other) return source ? E_FAIL : E_INVALIDARG;
  return Guard([&] { return values = other->values, S_OK; });
}
HRESULT IdentifierSet::IsEqual(IClone* source, VARIANT_BOOL* out) {
  const ComPtr<IdentifierSet> other = Query<IdentifierSet>(source);
  *out = ToVariantBool(other && other->values == values);
  return S_OK;
}

HRESULT MakeIdentifierSet(const VARIANT& identifiers, ComPtr<IdentifierSet>& out) {
  // Checked before anything is made, so a wrong type leaves the caller's set alone. Arrays of
  // 32-bit identifiers are widened to 64 bits.
  if (identifiers.vt != (VT_ARRAY | VT_I4) && identifiers.vt != (VT_ARRAY | VT_I8)) return E_INVALIDARG;
  return Guard([&] {
    out = Make<IdentifierSet>();
    for (const std::int32_t identifier : ArrayElements<std::int32_t>(identifiers, VT_I4))
      out->values.insert(identifier);
    for (const std::int64_t identifier : ArrayElements<std::int64_t>(identifiers, VT_I8))
      out->values.insert(identifier);
    return S_OK;
  });
}

// ---- filters

HRESULT QueryFilter::AddField(const char16_t* name) {
  return Guard([&] {
    // The fields form one text with commas: adding "A" and then "B" gives "A,B". A name added
    // twice appears twice.
    if (!terms.subFields.empty()) terms.subFields += u',';
    terms.subFields += View(name);
    return S_OK;
  });
}

HRESULT QueryFilter::Save(IStream* stream, bool clearDirty) {
  RETURN_IF_FAILED(Write(stream, TextView(terms.subFields)));
  RETURN_IF_FAILED(Write(stream, TextView(terms.whereClause)));
  RETURN_IF_FAILED(Write(stream, terms.relation));
  // Null parts go through SaveObject too, so that each keeps its place; Load reads three objects
  // in this same order.
  for (IUnknown* part : {static_cast<IUnknown*>(terms.identifiers), static_cast<IUnknown*>(terms.geometry),
                         static_cast<IUnknown*>(terms.outputReference)})
    RETURN_IF_FAILED(SaveObject(part, stream, clearDirty));
  return S_OK;
}
HRESULT QueryFilter::Load(IStream* stream) {
  return Guard([&]() -> HRESULT {
    // As with the identifiers, the terms are replaced only once everything has been read.
    Terms read;
    RETURN_IF_FAILED(Read(stream, read.subFields));
    RETURN_IF_FAILED(Read(stream, read.whereClause));
    RETURN_IF_FAILED(Read(stream, read.relation));
    RETURN_IF_FAILED(LoadObject(read.identifiers, stream));
    RETURN_IF_FAILED(LoadObject(read.geometry, stream));
    RETURN_IF_FAILED(LoadObject(read.outputReference, stream));
    terms = std::move(read);
    return S_OK;
  });
}

HRESULT QueryFilter::Clone(IClone** out) {
  return Guard([&] {
    // The copy must be of the same kind, since the terms alone do not say whether a filter is
    // spatial.
    auto copy = Make<QueryFilter>(m_isSpatial);
    copy->terms = terms;
    return HandOut(copy, out);
  });
}
HRESULT QueryFilter::Assign(IClone* source) {
  const ComPtr<QueryFilter> other = Query<QueryFilter>(source);
  if (!other) return source ? E_FAIL : E_INVALIDARG;
  // Only the terms are taken over; this filter stays plain or spatial as it was made.
  return Guard([&] { return terms = other->terms, S_OK; });
}

// A plain filter denies the spatial interface although the class has it, so callers can tell the
// two kinds apart by asking. The class's own iid gives the object itself, which is what TermsOf
// and Assign rely on.
void* QueryFilter::Find(const GUID& wanted) noexcept {
  if (wanted == iid) return this;
  return wanted == ISpatialQueryFilter::iid && !m_isSpatial ? nullptr : Object::Find(wanted);
}

ComPtr<QueryFilter> MakeQueryFilter(QueryFilter::Terms terms) {
  // The geometry decides the kind, and it has to be looked at before the terms are moved away.
  auto filter = Make<QueryFilter>(terms.geometry != nullptr);
  filter->terms = std::move(terms);
  return filter;
}

QueryFilter::Terms TermsOf(IQueryFilter* filter) {
  const ComPtr<QueryFilter> own = Query<QueryFilter>(filter);
  // A null filter or one of another class gives default terms, not an error.
  return own ? own->terms : QueryFilter::Terms();
}

const Class IdentifierSetClass{IdentifierSet::clsid, u"IdentifierSet", CreateObject<IdentifierSet>};
// A function of its own, because the constructor must be told the kind; the spatial class below
// differs only in that argument, its name and its identifier.
const Class QueryFilterClass{QueryFilter::clsid, u"QueryFilter",
                             [] { return static_cast<Unknown*>(new QueryFilter(false)); }};
const Class SpatialQueryFilterClass{QueryFilter::spatialClsid, u"SpatialQueryFilter",
                                    [] { return static_cast<Unknown*>(new QueryFilter(true)); }};

}  // namespace tovi
