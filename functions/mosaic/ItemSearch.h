// Finds the items of a catalog that belong into a place at a cell size, in the order of the mosaic's method.
#pragma once

#include "functions/mosaic/ItemFields.h"
#include "platform/gavrinth/WhereClause.h"

namespace tovi {

struct IRasterFunctionTemplate;

// What is asked of one search.
struct ItemQuery {
  IQueryFilter* filter;              // never changed
  PointPair cellSize;                // in the catalog's units; below 0: any
  std::int32_t levelPreference = 0;  // which of two levels serves a cell size between them, 0 to 4
  WKSEnvelope area;                  // of all that is asked for, in the catalog's coordinates; empty for none
  rstMosaicOperatorType operatorType = rstMosaicFirst;
};

class ItemSearch {
 public:
  // `cellSize` and `corner`, the upper left one, are the mosaic's, in the catalog's coordinates.
  ItemSearch(ComPtr<BasicTable> catalog, const MosaicSettings& settings, PointPair cellSize, WKSPoint corner)
      : m_catalog(std::move(catalog)),
        m_fields(*m_catalog->TableFields(), settings),
        m_settings(settings),
        m_cellSize(cellSize),
        m_corner(corner) {}

  // Of the items that serve a cell size: "MinPS <= 30 AND MaxPS > 30". E_INVALIDARG when the list of locked items holds
  // anything but whole numbers.
  HRESULT MakeClause(double cellSize, String& out) const;
  HRESULT Run(const ItemQuery& query, ICursor** out) const;

 private:
  String NameOf(std::int32_t field) const { return ToText(SqlColumn((*m_catalog->TableFields())[field].name)); }
  HRESULT MakeLockClause(String& out) const;
  String SortFields(const WKSEnvelope& area) const;
  bool IsReversed(const ItemQuery& query) const;
  bool PrepareSort(const ItemQuery& query, double cellSize, bool comparesZ, class MosaicSort& sort) const;
  bool FindReferencePoint(const WKSEnvelope& area, class MosaicSort& sort) const;
  void PutBaseValue(MosaicSort& sort) const;

  ComPtr<BasicTable> m_catalog;
  ItemFields m_fields;
  const MosaicSettings& m_settings;
  PointPair m_cellSize;
  WKSPoint m_corner;
};

// The inside of a clause's list of texts, without the outermost quotes: a','b
String JoinQuotedNames(const std::set<String, StringLess>& names);

// Restricts a search to the items that a template with named inputs can use.
String MakeTagClause(const Fields& fields, IRasterFunctionTemplate* itemTemplate);

}  // namespace tovi
