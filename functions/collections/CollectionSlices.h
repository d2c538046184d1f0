// The slices that a raster collection shows: those of its source, groups of them, or groups of a catalog's items.
#pragma once

#include "functions/collections/CollectionSource.h"

namespace tovi {

// The items that have one value in the field by which they are grouped.
struct ItemGroup {
  String value;
  std::vector<std::int32_t> identifiers;
};
// By the text of their value, in the order of StringLess.
HRESULT GroupItems(IImageCatalog& catalog, IQueryFilter* filter, const String& field, std::vector<ItemGroup>& out);
// One variable whose only dimension, named like the field, has the groups' positions as values and their texts as
// labels.
CubeInfo DescribeGroups(const std::vector<ItemGroup>& groups, const String& variable, const String& field);

// What becomes of the slices when an aggregation function joins them: groups by a definition, or by a field of the
// catalog. Neither: each slice is joined for itself.
struct CollectionGrouping {
  ComPtr<IAggregationDefinition> definition;
  String field;
};
HRESULT FindGrouping(const Binding& binding, IRasterFunction* aggregation, CollectionGrouping& out);

// The dimension along which a definition aggregates slices that have these dimensions.
String AggregatedDimension(const CubeInfo& cube, const Aggregation& how, IPropertySet* newNames);

// Shows the dataset with the slices of a multidimensional information.
HRESULT PutSlices(const Binding& binding, IUnknown* information, CollectionSource& source);

// Arranges the selected items of the catalog along dimensions: the dataset becomes multidimensional, unless the items
// have none.
HRESULT MakeMultidimensional(const Binding& binding, const CollectionGrouping& grouping, CollectionSource& source);

}  // namespace tovi
