// Finds the items of a catalog for an area and a cell size, in the order that the mosaic's method defines.
#pragma once

#include "functions/mosaic/ItemFields.h"
#include "platform/query/WhereClause.h"

namespace tovi {

struct ItemQuery {
  IQueryFilter* filter;  // not modified
  NumberPair cellSize;   // in the catalog's units; negative for any
  // How much items with finer cells are preferred to items with coarser cells, if no item has the requested cell size:
  // an index of `finerCellPenalties` in ItemSearch.cpp, from 0 to 4.
  std::int32_t cellSizePreference = 0;
  WKSEnvelope area;  // the whole requested area, in the catalog's coordinates; empty if there is none
  rstMosaicOperatorType operatorType = rstMosaicFirst;
};

class ItemSearch {
 public:
  // `cellSize` and `corner`, the upper left one, are those of the mosaic, in the catalog's coordinates.
  ItemSearch(ComPtr<BasicTable> catalog, const MosaicSettings& settings, NumberPair cellSize, WKSPoint corner)
      : m_catalog(std::move(catalog)),
        m_fields(*m_catalog->TableFields(), settings),
        m_settings(settings),
        m_mosaicCellSize(cellSize),
        m_mosaicCorner(corner) {}

  // Returns the where clause for items that are shown at a cell size: "MinPS <= 30 AND MaxPS > 30". E_INVALIDARG if the
  // list of locked items contains anything but integers.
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
  NumberPair m_mosaicCellSize;
  WKSPoint m_mosaicCorner;
};

}  // namespace tovi
