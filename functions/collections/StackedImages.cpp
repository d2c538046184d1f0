/*
 * Finds images that cover one another within the same slice of a catalog and splits them into sets
 * without overlap. Find groups the rows by variable and dimension positions and stores only the
 * slices that need at least two sets. CountHiddenImages and SetsWithoutOverlap read this result,
 * so Find has to run first. m_fields records the order of the dimensions in a key, and a lookup
 * must build its key in the same order.
 */
#include "functions/collections/StackedImages.h"

#include "platform/host/geometry/CommonCells.h"
#include "platform/host/geometry/Shape.h"
#include "platform/host/multidimensional/CatalogClauses.h"
#include "platform/names/Names.h"

namespace tovi {

// Reads one value for each item.
static HRESULT ReadField(IImageCatalog& catalog, IQueryFilter* filter, const String& field, std::size_t items,
                         std::vector<Variant>& out) {
  ComPtr<IVariantArray> values;
  constexpr std::int32_t noLimit = 0;
  RETURN_IF_FAILED(catalog.GetFieldValues(filter, field.c_str(), noLimit, &values));
  out = ElementsOf(values);
  // Values and identifiers are matched by index, so a different number of values would assign them
  // to the wrong images.
  return out.size() == items ? S_OK : E_FAIL;
}

static WKSEnvelope BoundsOf(const Variant& shape) {
  return CoordsOf(CallGetter(ObjectOf<IGeometry>(shape), &IGeometry::get_Envelope));
}

// Adds each image to the first set in which it overlaps no other.
static std::vector<std::vector<std::size_t>> SplitIntoSets(const std::vector<std::size_t>& images,
                                                           const std::vector<WKSEnvelope>& bounds) {
  // If A overlaps B and B overlaps C, but A and C are apart, the sets are {A, C} and {B}. The
  // result depends on the order of the images, and the first one is always in set 0.
  std::vector<std::vector<std::size_t>> sets;
  for (const std::size_t image : images) {
    const auto hasRoom = [&](const std::vector<std::size_t>& set) {
      return std::ranges::none_of(set, [&](std::size_t other) { return ShowSamePlace(bounds[other], bounds[image]); });
    };
    const auto set = std::ranges::find_if(sets, hasRoom);
    if (set == sets.end()) sets.push_back({image});
    else set->push_back(image);
  }
  return sets;
}

HRESULT StackedImages::Find(IImageCatalog& catalog, IQueryFilter* filter, const CubeInfo& slices) {
  ComPtr<IFields> fields;
  RETURN_IF_FAILED(catalog.get_Fields(&fields));
  const auto table = fields.Query<Fields>();
  // Without a table, variables or a shape field nothing can be compared. This is a success with no
  // sets, not an error.
  if (!table || slices.variables.empty()) return S_OK;
  const std::int32_t shape = table->IndexOf(toviFieldGeometry);
  if (shape < 0) return S_OK;

  ComPtr<ILongArray> identifiers;
  RETURN_IF_FAILED(catalog.GetItemIDs(filter, &identifiers));
  const Identifiers items = ElementsOf(identifiers);
  const bool hasVariables = table->IndexOf(c_name_Variable) >= 0;
  // If the table has no variable field, every row gets the name of the first variable.
  std::vector<SliceKey> keys(items.size(), {hasVariables ? String() : slices.variables.front().name, {}});
  std::vector<Variant> values, ends;
  if (hasVariables) {
    RETURN_IF_FAILED(ReadField(catalog, filter, c_name_Variable, items.size(), values));
    for (std::size_t i = 0; i < items.size(); ++i) keys[i].first = To<String>(values[i]);
  }
  for (const CubeDimension& dimension : slices.variables.front().dimensions) {
    const String alias = dimension.properties.Text(c_name_MdInfo_Dimension_Alias);
    // The table may have the dimension under its alias. The field is only a reference, either to
    // the dimension's name or to the local alias.
    const String& field = table->IndexOf(dimension.name) >= 0 ? dimension.name : alias;
    // Fields found so far stay in m_fields, but no sets are added, and SetsWithoutOverlap returns
    // before it reads the fields if there are none.
    if (table->IndexOf(field) < 0) return S_OK;  // the slices do not come from the table
    m_fields.push_back(field);
    const bool hasRanges = table->IndexOf(EndFieldOf(field)) >= 0;
    RETURN_IF_FAILED(ReadField(catalog, filter, field, items.size(), values));
    if (hasRanges) RETURN_IF_FAILED(ReadField(catalog, filter, EndFieldOf(field), items.size(), ends));
    for (std::size_t i = 0; i < items.size(); ++i) {
      DimensionValue value{std::nan(""), std::nan("")};  // NaN if the row has no value; a single point if it has no end
      // A row with start 5 and no readable end becomes 5 to 5. Without a readable start both stay
      // NaN, even if there is an end.
      if (ReadPlace(values[i], value.start) && !(hasRanges && ReadPlace(ends[i], value.end))) value.end = value.start;
      keys[i].second.push_back(PositionOf(value));
    }
  }

  std::map<SliceKey, std::vector<std::size_t>> images;
  // Rows without a position in some dimension belong to no slice. NaN also has no place in an
  // order, so it must not get into the keys of a sorted map.
  for (std::size_t i = 0; i < items.size(); ++i)
    if (std::ranges::none_of(keys[i].second, [](double position) { return std::isnan(position); }))
      images[keys[i]].push_back(i);
  // A slice with one image cannot have overlap. Removing these first can avoid reading the shapes
  // at all.
  std::erase_if(images, [](const auto& slice) { return slice.second.size() < 2; });
  if (images.empty()) return S_OK;
  std::vector<WKSEnvelope> bounds;
  RETURN_IF_FAILED(ReadField(catalog, filter, (*table)[shape].name, items.size(), values));
  for (const Variant& value : values) bounds.push_back(BoundsOf(value));
  for (const auto& [key, imagesOfSlice] : images) {
    const std::vector<std::vector<std::size_t>> sets = SplitIntoSets(imagesOfSlice, bounds);
    // One set means that no images overlap, so the slice is not stored.
    if (sets.size() < 2) continue;
    for (const std::vector<std::size_t>& set : sets) {
      Identifiers& newSet = m_sets[key].emplace_back();
      // Up to here images are indexes into the arrays; the stored sets contain their identifiers.
      for (const std::size_t image : set) newSet.push_back(items[image]);
    }
  }
  return S_OK;
}

// Sets of 3, 2 and 1 images in a slice add 2 + 1 = 3 to the count.
std::int64_t StackedImages::CountHiddenImages() const {
  std::int64_t count = 0;
  for (const auto& [key, sets] : m_sets)
    for (std::size_t set = 1; set < sets.size(); ++set) count += std::ssize(sets[set]);  // set 0 is visible
  return count;
}

// Returns the sets of one slice, the visible one first. An empty result means that Find stored no
// overlap for this slice or that its images are already separate slices.
std::vector<StackedImages::Identifiers> StackedImages::SetsWithoutOverlap(const CubeInfo& cube,
                                                                          const Slice& slice) const {
  if (m_sets.empty()) return {};
  const CubeVariable& variable = cube.variables[slice.variable];
  for (std::size_t i = 0; i < slice.values.size(); ++i)
    if (variable.dimensions[i].values[slice.values[i]].twin != 0)
      return {};  // images of the same position are separate slices
  SliceKey key{variable.name, {}};
  // Positions are added in the order in which Find added them; in another order the key would not
  // be found.
  for (const String& field : m_fields) key.second.push_back(cube.PositionOf(slice, field));
  const auto found = m_sets.find(key);
  return found == m_sets.end() ? std::vector<Identifiers>() : found->second;
}

}  // namespace tovi
