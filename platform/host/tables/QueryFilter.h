// The conditions of a search: identifiers, an extent or a geometry, and a where clause.
#pragma once

#include "platform/host/documents/Persist.h"
#include "platform/host/documents/PropertySet.h"
#include "platform/host/geometry/Geometry.h"

namespace tovi {

// Identifiers of rows, without duplicates, in ascending order. Next has one position for all callers, so clone a set
// that others may be reading.
struct IIdentifierSet : Interface<> {
  static constexpr GUID iid = "D79BDAF1-CAA8-11D2-B2BE-0000F878229E"_guid;
  virtual HRESULT Add(std::int64_t identifier) = 0;
  virtual HRESULT Next(std::int64_t* out) = 0;  // S_FALSE after the last
  virtual HRESULT Reset() = 0;                  // Next then returns the first identifier
};

class IdentifierSet final : public Persisted<IIdentifierSet, IClone> {
 public:
  static constexpr GUID iid = "D1227548-4586-4888-8E35-0263199C07AB"_guid;

  IdentifierSet();

  std::set<std::int64_t> values;

  HRESULT Add(std::int64_t identifier) override;
  HRESULT Next(std::int64_t* out) override;
  HRESULT Reset() override { return SetMember(m_next, INT64_MIN); }

  void Persist(Archive& archive) override;
  HRESULT Clone(IClone** out) override { return CloneByAssign(*this, out); }
  HRESULT Assign(IClone* source) override;
  HRESULT IsEqual(IClone* other, VARIANT_BOOL* out) override { return IsEqualByStream(*this, other, out); }

 protected:
  void* Find(const GUID& wanted) noexcept override { return wanted == iid ? this : Persisted::Find(wanted); }

 private:
  std::int64_t m_next = INT64_MIN;  // Next returns the first identifier that is not smaller
};

// Accepts only arrays of 32-bit or 64-bit integers; E_INVALIDARG for any other value.
HRESULT MakeIdentifierSet(const VARIANT& identifiers, ComPtr<IdentifierSet>& out);

struct IQueryFilter : Interface<> {
  static constexpr GUID iid = "FDFEBD93-ED75-11D0-9A95-080009EC734B"_guid;
  virtual HRESULT AddField(const char16_t* name) = 0;
  virtual HRESULT get_SubFields(BSTR* out) = 0;  // fields that the caller needs; rows have all fields anyway
  virtual HRESULT put_SubFields(const char16_t* names) = 0;
  virtual HRESULT get_WhereClause(BSTR* out) = 0;
  virtual HRESULT put_WhereClause(const char16_t* clause) = 0;
  virtual HRESULT get_OutputReference(ISpatialReference** out) = 0;  // shapes are projected to it
  virtual HRESULT putref_OutputReference(ISpatialReference* reference) = 0;
};

enum toviSpatialRelation : std::int32_t { toviShapesIntersect = 1, toviEnvelopesIntersect = 2 };

struct ISpatialQueryFilter : Interface<IQueryFilter> {
  static constexpr GUID iid = "FDFEBD94-ED75-11D0-9A95-080009EC734B"_guid;
  virtual HRESULT get_SpatialRelation(toviSpatialRelation* out) = 0;
  virtual HRESULT put_SpatialRelation(toviSpatialRelation relation) = 0;
  virtual HRESULT get_Geometry(IGeometry** out) = 0;
  virtual HRESULT putref_Geometry(IGeometry* geometry) = 0;  // null: no restriction; an empty one selects nothing
};

struct IFilterIdentifiers : Interface<> {
  static constexpr GUID iid = "4430BBBE-47B7-11D4-9F52-00C04F79927C"_guid;
  virtual HRESULT get_IdentifierSet(IIdentifierSet** out) = 0;
  // null: no restriction; an empty one selects nothing
  virtual HRESULT putref_IdentifierSet(IIdentifierSet* identifiers) = 0;
};

// The order of a catalog's items: "_order_by", the fields to sort by, and "_ascending". Other tables ignore it.
struct IFilterOptions : Interface<> {
  static constexpr GUID iid = "4A04EFE3-7383-48C4-AF08-E0A359A327CD"_guid;
  virtual HRESULT get_Options(IPropertySet** out) = 0;  // null when there are none
  virtual HRESULT putref_Options(IPropertySet* options) = 0;
};

// The filter for all searches. It has the interface ISpatialQueryFilter only if it was created as spatial.
class QueryFilter final : public Persisted<ISpatialQueryFilter, IFilterIdentifiers, IFilterOptions, IClone> {
 public:
  static constexpr GUID iid = "B7AF9852-669D-4496-9041-C2AFD5598265"_guid;

  // All conditions and options. A copy shares the identifiers and the geometry.
  struct Terms {
    String subFields = {}, whereClause = {};
    ComPtr<IIdentifierSet> identifiers = {};
    ComPtr<IGeometry> geometry = {};
    toviSpatialRelation relation = toviShapesIntersect;
    ComPtr<ISpatialReference> outputReference = {};
    ComPtr<IPropertySet> options = {};  // not saved
  };
  Terms terms;

  explicit QueryFilter(bool isSpatial);

  HRESULT AddField(const char16_t* name) override;
  HRESULT get_SubFields(BSTR* out) override { return CopyToOut(terms.subFields, out); }
  HRESULT put_SubFields(const char16_t* names) override { return SetMember(terms.subFields, View(names)); }
  HRESULT get_WhereClause(BSTR* out) override { return CopyToOut(terms.whereClause, out); }
  HRESULT put_WhereClause(const char16_t* clause) override { return SetMember(terms.whereClause, View(clause)); }
  HRESULT get_OutputReference(ISpatialReference** out) override { return CopyToOut(terms.outputReference, out); }
  HRESULT putref_OutputReference(ISpatialReference* reference) override {
    return SetMember(terms.outputReference, reference);
  }
  HRESULT get_SpatialRelation(toviSpatialRelation* out) override { return SetOut(terms.relation, out); }
  HRESULT put_SpatialRelation(toviSpatialRelation relation) override { return SetMember(terms.relation, relation); }
  HRESULT get_Geometry(IGeometry** out) override { return CopyToOut(terms.geometry, out); }
  HRESULT putref_Geometry(IGeometry* geometry) override { return SetMember(terms.geometry, geometry); }
  HRESULT get_IdentifierSet(IIdentifierSet** out) override { return CopyToOut(terms.identifiers, out); }
  HRESULT putref_IdentifierSet(IIdentifierSet* identifiers) override {
    return SetMember(terms.identifiers, identifiers);
  }
  HRESULT get_Options(IPropertySet** out) override { return CopyToOut(terms.options, out); }
  HRESULT putref_Options(IPropertySet* options) override { return SetMember(terms.options, options); }

  void Persist(Archive& archive) override;
  HRESULT Clone(IClone** out) override { return CloneByAssign(*this, out, m_isSpatial); }
  HRESULT Assign(IClone* source) override;
  HRESULT IsEqual(IClone* other, VARIANT_BOOL* out) override { return IsEqualByStream(*this, other, out); }

 protected:
  void* Find(const GUID& wanted) noexcept override;

 private:
  bool m_isSpatial;
};

// Returns a spatial filter if there is a geometry.
ComPtr<QueryFilter> MakeQueryFilter(QueryFilter::Terms terms);
// Returns the conditions of a filter; no conditions if it is null.
QueryFilter::Terms TermsOf(IQueryFilter* filter);

}  // namespace tovi
