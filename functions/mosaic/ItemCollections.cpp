#include "functions/mosaic/ItemCollections.h"

#include "functions/mosaic/MosaicMessages.h"
#include "platform/host/geometry/Shape.h"
#include "platform/toolkit/arguments/FunctionDataset.h"

namespace tovi {
constexpr TextView everyGroup = u"*";  // marks rows that belong to all groups, and templates without such a field

static String TextIn(Row& row, std::int32_t field) {
  Variant value;
  String text;
  if (field >= 0 && row.get_Value(field, &value) == S_OK && !IsEmpty(value)) To(value, text);
  return text;
}

// Returns the field that the variable's name or one of its aliases refers to, except for the raster itself.
static std::optional<FieldReference> ReferenceOf(const TemplateVariable& variable) {
  std::vector<String> names{variable.name};
  names.insert(names.end(), variable.aliases.begin(), variable.aliases.end());
  for (const String& name : names)
    if (auto reference = ParseFieldReference(name); reference && !EqualNoCase(name, u"@Field.Raster")) return reference;
  return std::nullopt;
}

void ItemCollections::FindFields() {
  const Fields& fields = *m_items.Catalog()->TableFields();
  BString group, tag;
  m_template->get_Group(&group);
  m_template->get_Tag(&tag);
  if (!group.IsEmpty() && group.Text() != everyGroup) m_groupField = fields.IndexOf(group.Text());
  if (!tag.IsEmpty() && tag.Text() != everyGroup) m_tagField = fields.IndexOf(tag.Text());
  for (const TemplateVariable& variable : VariablesOf(*m_template))
    if (const auto reference = ReferenceOf(variable))
      m_variables.push_back({variable.name, reference->key, fields.IndexOf(reference->field), reference->collects});
}

ItemCollections::Collection& ItemCollections::FindOrAdd(const String& name, const ComPtr<IGeometry>& footprint) {
  const auto isSame = [&](const Collection& collection) {
    return EqualNoCase(collection.name, name) &&
           (!footprint || !collection.footprint || !(AreaOf(collection.footprint) > 0) ||
            IntersectAreas(collection.footprint, footprint));
  };
  const auto found = std::find_if(m_collections.begin(), m_collections.end(), isSame);
  return found != m_collections.end() ? *found
                                      : m_collections.emplace_back(Collection{.name = name, .footprint = footprint});
}

HRESULT ItemCollections::MakeArguments(ComPtr<IRasterFunctionArguments>& out) const {
  ComPtr<IUnknown> copy;
  if (m_settings.itemFunctionArguments && Succeeded(CloneThroughStream(m_settings.itemFunctionArguments, copy)))
    out = copy.Query<IRasterFunctionArguments>();
  if (!out) out = Create<IRasterFunctionArguments>(CLSID_RasterFunctionTemplateArguments);
  if (!out) return REGDB_E_CLASSNOTREG;
  for (const char16_t* list : {u"Raster[]", u"Rasters"}) {
    Variant value;
    out->GetValue(list, &value);
    if (IsEmpty(value)) RETURN_IF_FAILED(out->PutValue(list, Variant(u"$$")));  // see BindItemPlaceholders
  }
  return S_OK;
}

// "@Field.Date[Pan]" is the date of the item with the tag Pan, and "@Field.Date[]" the list of all dates.
void ItemCollections::PutFieldValues(Row& row, IRasterFunctionArguments& arguments) const {
  for (const FieldVariable& variable : m_variables) {
    Variant value, earlier;
    if (variable.field < 0 ||
        (!variable.tagOfItem.empty() && !EqualNoCase(TextIn(row, m_tagField), variable.tagOfItem)))
      continue;
    row.get_Value(variable.field, &value);
    if (variable.listsAllItems) {
      arguments.GetValue(variable.name.c_str(), &earlier);
      auto list = ObjectOf<IVariantArray>(earlier);
      if (!list) list = MakeVariantArray();
      list->Add(value);
      value = Variant(list);
    }
    arguments.PutValue(variable.name.c_str(), value);
  }
}

HRESULT ItemCollections::Add(Row& row) {
  PreparedItem item;
  const HRESULT prepared = m_items.Prepare(row, m_settings, m_request, item);
  if (prepared != S_OK) return prepared == E_VALUE_32BIT ? prepared : S_FALSE;
  ComPtr<IGeometry> footprint;
  RETURN_IF_FAILED(row.get_ShapeCopy(&footprint));
  Collection& collection = FindOrAdd(TextIn(row, m_groupField), footprint);
  if (const String tag = TextIn(row, m_tagField); !tag.empty()) collection.tags.push_back(tag);
  collection.rasters.emplace_back(static_cast<IRaster*>(item.raster));
  if (!collection.arguments) RETURN_IF_FAILED(MakeArguments(collection.arguments));
  PutFieldValues(row, *collection.arguments);
  return S_OK;
}

HRESULT ItemCollections::MakeRaster(Collection& collection, const std::vector<const Collection*>& shared,
                                    std::vector<ComPtr<Raster>>& out) const {
  std::vector<const Collection*> parts{&collection};
  parts.insert(parts.end(), shared.begin(), shared.end());
  std::vector<Variant> rasters;
  for (const Collection* part : parts) {
    rasters.insert(rasters.end(), part->rasters.begin(), part->rasters.end());
    if (part->tags.size() != part->rasters.size()) continue;  // some have no tag
    for (std::size_t i = 0; i < part->tags.size(); ++i)
      RETURN_IF_FAILED(collection.arguments->PutValue(part->tags[i].c_str(), part->rasters[i]));
  }
  if (rasters.empty()) return S_OK;
  BindItemPlaceholders(*collection.arguments, rasters);
  ComPtr<IUnknown> function;
  ComPtr<BasicRasterDataset> dataset;
  RETURN_IF_FAILED(CloneThroughStream(m_template, function));
  RETURN_IF_FAILED(MakeFunctionDataset(function.Query<IRasterFunction>(), collection.arguments, dataset));
  out.push_back(ChooseBands(*dataset->FullRaster(), m_request.bands));
  return S_OK;
}

HRESULT ItemCollections::MakeRasters(ICursor& rows, std::int32_t mostItems, std::vector<ComPtr<Raster>>& out) {
  if (GetGroupTemplate(m_settings.itemFunction, m_template) != S_OK) return S_FALSE;
  FindFields();
  const std::int32_t category = ItemFields(*m_items.Catalog()->TableFields(), m_settings).category;
  std::int32_t accepted = 0;
  HRESULT result = S_OK;
  for (ComPtr<IRow> next; (result = rows.Next(&next)) == S_OK;) {
    if (mostItems > 0 && accepted > mostItems) {
      LogTooManyRasters(mostItems);
      break;
    }
    Row& row = *next.Query<Row>();
    if (!IsDrawn(IntegerOrDefault(row, category, toviItemPrimary))) continue;
    const HRESULT added = Add(row);
    RETURN_IF_FAILED(added);
    if (added == S_OK) ++accepted;
  }
  RETURN_IF_FAILED(result);
  std::vector<const Collection*> shared;
  for (const Collection& collection : m_collections)
    if (collection.name == everyGroup) shared.push_back(&collection);
  for (Collection& collection : m_collections)
    if (collection.name != everyGroup) RETURN_IF_FAILED(MakeRaster(collection, shared, out));
  return S_OK;
}

}  // namespace tovi
