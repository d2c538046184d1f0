#include "functions/mosaic/ItemSearch.h"

#include "functions/mosaic/ItemTemplates.h"
#include "functions/mosaic/MosaicSort.h"
#include "platform/host/rasters/SensorTransform.h"
#include "platform/host/tables/Dates.h"
#include "platform/toolkit/log/RasterLog.h"

namespace tovi {

constexpr std::int32_t ownCellSizePreference = 4;  // searches with the mosaic's own cell size, whatever is requested
// How much finer cells count against an item, compared with coarser ones; by ItemQuery::cellSizePreference.
constexpr double finerCellPenalties[] = {0.5, 1.0, 0.01, 0.99, 0.01};
constexpr std::int32_t nearestLevel = 1;  // a mode of FindLevel
constexpr std::size_t mostTags = 99;
constexpr std::size_t mostListedValues = 1000;

static String NumberInClause(double value) { return FormatString(u"%.15g", value); }

static bool IsWholeNumber(TextView text) {
  text = Trim(text);
  if (text.starts_with(u'-')) text.remove_prefix(1);
  return !text.empty() && std::ranges::all_of(text, [](char16_t c) { return c >= u'0' && c <= u'9'; });
}

// Returns whether the catalog is in a database that limits the length of lists in where clauses.
static bool HasShortLists(BasicTable& catalog) {
  ComPtr<IWorkspace> workspace;
  std::int32_t kind = 0;
  if (Failed(catalog.get_Workspace(&workspace))) return false;
  const auto database = workspace.Query<IDatabaseKind>();
  return database && Succeeded(database->get_Kind(&kind)) && kind == toviDatabaseWithShortLists;
}

static void LogFailure(const char* what, HRESULT code, const String* sortFields, const String& clause,
                       const String& filter) {
  std::string line = std::string("MosaicFunction: ") + what + " failed, error = " + std::to_string(code);
  if (sortFields) line += ", sort column = " + WideToNarrow(sortFields->c_str());
  RasterLogMessage(line + ", where clauses: " + WideToNarrow(clause.c_str()) + ", " + WideToNarrow(filter.c_str()));
}

// Restricts a filter to rows with these identifiers; no effect if the set is null.
static void RestrictToIdentifiers(IIdentifierSet* identifiers, QueryFilter::Terms& terms) {
  const auto more = Query<IdentifierSet>(identifiers);
  if (!more) return;
  const auto earlier = terms.identifiers.Query<IdentifierSet>();
  const auto both = Make<IdentifierSet>();
  for (const std::int64_t identifier : more->values)
    if (!earlier || earlier->values.contains(identifier)) both->values.insert(identifier);
  terms.identifiers = both;
}

// ---- clauses

HRESULT ItemSearch::MakeLockClause(String& out) const {
  const std::vector<String> identifiers = Split(m_settings.lockRasterIds, u",");
  if (!std::ranges::all_of(identifiers, IsWholeNumber)) return E_INVALIDARG;
  const String field = NameOf(m_fields.lock);
  if (identifiers.size() == 1) {
    out = field + u" = " + identifiers[0];
    return S_OK;
  }
  const bool isSplit = identifiers.size() > mostListedValues && HasShortLists(*m_catalog);
  const String start = field + (isSplit ? u" IN (" : u" IN ( ");
  out = start;
  for (std::size_t i = 0; i < identifiers.size(); ++i) {
    if (i > 0) out += isSplit && i % mostListedValues == 0 ? u") OR " + start : u",";
    out += identifiers[i];
  }
  out += isSplit ? u")" : u" )";
  return S_OK;
}

HRESULT ItemSearch::MakeClause(double cellSize, String& out) const {
  const String base = CombineQueryExpression(m_settings.whereClause, m_settings.extraWhereClause);
  String selection;
  out = base;
  if (m_settings.method == toviMosaicLockRaster) {
    if (m_settings.lockRasterIds.empty() || m_fields.lock < 0) return S_OK;
    RETURN_IF_FAILED(MakeLockClause(selection));
    out = CombineQueryExpression(selection, base);
    return S_OK;
  }
  if (cellSize < 0) return S_OK;
  const double limit = m_settings.maxPSLimit >= 0 ? std::min(m_settings.maxPSLimit, cellSize) : cellSize;
  double levelCellSize = 0, level = 0;
  if (m_fields.minPS >= 0 && m_fields.maxPS >= 0)
    selection = NameOf(m_fields.minPS) + u" <= " + NumberInClause(cellSize) + u" AND " + NameOf(m_fields.maxPS) +
                u" > " + NumberInClause(limit);
  else if (m_fields.level >= 0 && m_settings.lodInfos &&
           m_settings.lodInfos->FindLevel(cellSize, nearestLevel, &levelCellSize, &level) == S_OK)
    selection = NameOf(m_fields.level) + u" = " + NumberInClause(level);
  if (!selection.empty()) out = base.empty() ? selection : u"( " + base + u" ) AND " + selection;
  return S_OK;
}

// Returns the names for a clause's list, separated by quotes and commas, without the outermost quotes: a','b
static String JoinQuotedNames(const std::set<String, StringLess>& names) {
  String list;
  for (const String& name : names) {
    if (!list.empty()) list += u"','";
    for (const char16_t c : name) list.append(c == u'\'' ? 2 : 1, c);
  }
  return list;
}

// Returns the where clause for the items that a template with named inputs can use. Empty if it can use all.
static String MakeTagClause(const Fields& fields, IRasterFunctionTemplate* itemTemplate) {
  BString tagText;
  if (!itemTemplate || Failed(itemTemplate->get_Tag(&tagText)) || tagText.IsEmpty()) return {};
  const std::int32_t tag = fields.IndexOf(tagText);
  if (tag < 0) return {};
  std::set<String, StringLess> names;
  for (const TemplateVariable& variable : VariablesOf(*itemTemplate)) {
    if (EqualNoCase(variable.name, u"Raster[]")) return {};  // an input for any items
    if (!variable.isDataset) continue;
    names.insert(variable.name);
    if (!ParseFieldReference(variable.name)) names.insert(variable.aliases.begin(), variable.aliases.end());
  }
  if (names.empty() || names.size() > mostTags) return {};
  return u"LOWER(" + ToText(SqlColumn(fields[tag].name)) + u") IN ( '" + MakeLower(JoinQuotedNames(names)) + u"' )";
}

// ---- order

// Returns the fields by which items are sorted: first ZOrder, by which a host puts single items on top, then the cell
// size, and then the fields of the method.
String ItemSearch::SortFields(const WKSEnvelope& area) const {
  const auto name = [&](std::int32_t field) {
    return field < 0 ? TextView() : TextView((*m_catalog->TableFields())[field].name);
  };
  if (m_settings.method == toviMosaicNone) return {};
  if (m_settings.method == toviMosaicLockRaster) return String(name(m_fields.lock));
  if (m_settings.method == toviMosaicSeamline)
    return Join({name(m_fields.zOrder), name(m_fields.sLevelPS), u"SOrder"}, u",");
  if (area.IsEmpty()) return {};
  String list = Join({name(m_fields.zOrder), name(m_fields.lowPS)}, u",");
  const bool hasCenter = m_fields.centerX >= 0;
  TextView positionFields;
  switch (m_settings.method) {
    case toviMosaicCenter:
    case toviMosaicNorthwest: positionFields = hasCenter ? u"CenterX,CenterY" : u""; break;
    case toviMosaicNadir:
    case toviMosaicViewpoint:
      if (m_fields.nadirX >= 0) positionFields = u"NadirX,NadirY";
      else if (hasCenter && m_fields.centerZ < 0) positionFields = u"CenterX,CenterY";
      else if (hasCenter) {
        if (m_settings.viewerPoint) list = Join({list, name(m_fields.raster)}, u",");
        positionFields = u"CenterX,CenterY,CenterZ";
      }
      break;
    case toviMosaicAttribute: positionFields = name(m_fields.order); break;
    default: break;
  }
  return Join({list, positionFields}, u",");
}

// A text may be a date, a year, or begin with a number. Without a value, items are compared with 0.
void ItemSearch::PutBaseValue(MosaicSort& sort) const {
  const Variant& base = m_settings.orderBaseValue;
  const double number = NumberOf(base);
  sort.baseDate = IsEmpty(base) ? 0 : DateOf(base);
  sort.baseValue = std::isnan(number) ? 0 : number;
  if (base.vt != VT_BSTR) return;
  const String text = WithDateSeparators(View(base.bstrVal));
  if (double year = 0; std::isnan(sort.baseDate) && Succeeded(StringToTime(text, year)))
    sort.baseDate = TimeToDate(year);
  if (const double first = ToDouble(text); std::isnan(number) && !std::isnan(first)) sort.baseValue = first;
}

// Finds the point to which distances are measured; false if there is none. The settings `viewpoint` and `viewerPoint`
// are the place that is viewed, and the place from which it is viewed.
bool ItemSearch::FindReferencePoint(const WKSEnvelope& area, MosaicSort& sort) const {
  WKSPoint point = m_mosaicCorner;  // for toviMosaicNorthwest
  double z = noCoordinate;
  if (m_settings.method == toviMosaicViewpoint) {
    if (!m_settings.viewpoint) return false;
    ComPtr<IMapPoint> placed;  // a copy, because the host's own point must not change
    if (Failed(CloneAs(m_settings.viewpoint.Get(), &placed)) ||
        Failed(placed->Project(m_catalog->TableFields()->ReferenceOfShapes())))
      return false;
    placed->get_X(&point.x);
    placed->get_Y(&point.y);
    placed->get_Z(&z);
  } else if (m_settings.method != toviMosaicNorthwest) {
    point = {(area.xmin + area.xmax) / 2, (area.ymin + area.ymax) / 2};
  }
  if (point.IsEmpty()) return false;
  sort.refX = point.x;
  sort.refY = point.y;
  if (sort.zField >= 0 && (std::isnan(z) || z == UndefinedElevation)) sort.zField = -1;
  else if (sort.zField >= 0) {
    sort.refZ = z;
    if (m_settings.viewerPoint) {
      sort.sortValueField = m_fields.raster;
      m_settings.viewerPoint->get_X(&sort.viewerX);
      m_settings.viewerPoint->get_Y(&sort.viewerY);
      m_settings.viewerPoint->get_Z(&sort.viewerZ);
    }
  }
  return true;
}

// Blending begins with the lowest item, other operators with the one on top.
bool ItemSearch::IsReversed(const ItemQuery& query) const {
  const bool isUpward = m_settings.method == toviMosaicSeamline || m_settings.isAscending;
  return isUpward == (query.operatorType == rstMosaicBlend);
}

// False if the method's fields are missing: the table then sorts with its default comparison.
bool ItemSearch::PrepareSort(const ItemQuery& query, double cellSize, bool comparesZ, MosaicSort& sort) const {
  if (m_settings.method == toviMosaicLockRaster) {
    if (m_fields.lock < 0) return false;
    sort.lockField = m_fields.lock;
    for (const String& identifier : Split(m_settings.lockRasterIds, u",")) sort.lockIds.push_back(ToLong(identifier));
    return true;
  }
  sort.zOrderField = m_fields.zOrder;
  if (cellSize > 0 && m_fields.lowPS >= 0) {
    sort.lowPSField = m_fields.lowPS;
    sort.cellSize = cellSize;
    sort.finerCellPenalty = finerCellPenalties[std::clamp(query.cellSizePreference, 0, 4)];
    sort.cellSizeTolerance = m_settings.cellSizeTolerance;
  }
  switch (m_settings.method) {
    case toviMosaicSeamline:
      if (m_fields.sOrder < 0) return false;
      sort.sOrderField = m_fields.sOrder;
      sort.distanceField = m_fields.sLevelPS;
      sort.baseValue = cellSize;
      return true;
    case toviMosaicAttribute:
      if (m_fields.order < 0) return false;
      sort.distanceField = m_fields.order;
      PutBaseValue(sort);
      return true;
    case toviMosaicCenter:
    case toviMosaicNadir:
    case toviMosaicViewpoint:
    case toviMosaicNorthwest: {
      const bool usesNadir =
          (m_settings.method == toviMosaicNadir || m_settings.method == toviMosaicViewpoint) && m_fields.nadirX >= 0;
      sort.xField = usesNadir ? m_fields.nadirX : m_fields.centerX;
      sort.yField = usesNadir ? m_fields.nadirY : m_fields.centerY;
      sort.zField = comparesZ ? m_fields.centerZ : -1;
      return FindReferencePoint(query.area, sort);
    }
    default: return false;
  }
}

HRESULT ItemSearch::Run(const ItemQuery& query, ICursor** out) const {
  return GuardOut(out, [&]() -> HRESULT {
    QueryFilter::Terms terms = TermsOf(query.filter);
    RestrictToIdentifiers(m_settings.filterDefinition, terms);
    RestrictToIdentifiers(m_settings.extraFilterDefinition, terms);
    const auto itemTemplate = m_settings.itemFunction.Query<IRasterFunctionTemplate>();
    terms.whereClause =
        CombineQueryExpression(terms.whereClause, MakeTagClause(*m_catalog->TableFields(), itemTemplate));
    const NumberPair cell = query.cellSizePreference == ownCellSizePreference ? m_mosaicCellSize : query.cellSize;
    const double cellSize = (cell.x + cell.y) * 0.5;
    const String requestedClause = terms.whereClause;
    String clause;
    RETURN_IF_FAILED(MakeClause(cellSize, clause));
    terms.whereClause = CombineQueryExpression(requestedClause, clause);
    const ComPtr<QueryFilter> filter = MakeQueryFilter(std::move(terms));

    const String fields = SortFields(query.area);
    if (fields.empty() && !IsReversed(query)) {
      const HRESULT result = m_catalog->Search(filter, /*recycling=*/VARIANT_TRUE, out);
      if (Failed(result)) LogFailure("Search", result, /*sortFields=*/nullptr, clause, requestedClause);
      return result;
    }
    const auto sort = Make<MosaicSort>();
    const bool hasMethodFields = PrepareSort(query, cellSize, fields.ends_with(u"CenterZ"), *sort);
    const HRESULT result =
        SortRows(m_catalog, filter, fields, hasMethodFields ? sort.Get() : nullptr, out, IsReversed(query));
    if (Failed(result)) LogFailure("Search sort", result, &fields, clause, requestedClause);
    return result;
  });
}

}  // namespace tovi
