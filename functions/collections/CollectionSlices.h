// The slices that a raster collection shows: those of its source, groups of them, or groups of a catalog's items.
#pragma once

#include "functions/collections/CollectionSource.h"

namespace tovi {

// The items with the same value in the field by which they are grouped.
struct ItemGroup {
  String value;
  std::vector<std::int32_t> identifiers;
};
// Sorts the groups by the text of their value, with StringLess.
HRESULT GroupItems(IImageCatalog& catalog, IQueryFilter* filter, const String& field, std::vector<ItemGroup>& out);
// Returns one variable with a dimension that is named like the field, and has the groups' indices and texts.
CubeInfo DescribeGroups(const std::vector<ItemGroup>& groups, const String& variable, const String& field);

// How slices are grouped before an aggregation function joins them: by a definition, or by a field of the catalog. If
// both are empty, each slice is processed alone.
struct CollectionGrouping {
  ComPtr<IAggregationDefinition> definition;
  String field;
};
// Reads the grouping from the arguments or, if they have none, from the template of the aggregation function.
HRESULT FindGrouping(const Binding& binding, IRasterFunction* aggregation, CollectionGrouping& out);

// Returns the dimension along which the definition aggregates these slices. `newNames` has the new names of renamed
// dimensions by their old names, and may be null.
String AggregatedDimension(const CubeInfo& cube, const Aggregation& settings, IPropertySet* newNames);

// Gives the dataset the slices that `information`, an IMultidimensionalInfo, describes.
HRESULT PutSlices(const Binding& binding, IUnknown* information, CollectionSource& source);

// Makes the dataset multidimensional, by arranging the selected items along `source.dimensions` or, if that is
// empty, along the dimension of the grouping.
HRESULT MakeMultidimensional(const Binding& binding, const CollectionGrouping& grouping, CollectionSource& source);

}  // namespace tovi
