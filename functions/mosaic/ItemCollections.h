// Combines the items that a template processes together: returns one raster for each group of a catalog.
#pragma once

#include <list>

#include "functions/mosaic/ItemTemplates.h"
#include "functions/mosaic/MosaicItems.h"

namespace tovi {

class ItemCollections {
 public:
  ItemCollections(const MosaicItems& items, const MosaicSettings& settings, const ItemRequest& request)
      : m_items(items), m_settings(settings), m_request(request) {}

  // Returns one raster for each value of the template's group field, or several if items with the same value do not
  // overlap. Rows with the value "*" belong to every group. Items that cannot be opened are reported and skipped. No
  // limit if `mostItems` is 0 or negative. S_FALSE if the item function is not a group template.
  HRESULT MakeRasters(ICursor& rows, std::int32_t mostItems, std::vector<ComPtr<Raster>>& out);

 private:
  struct Collection {
    String name;
    ComPtr<IGeometry> footprint;  // of its first item
    std::vector<String> tags;     // names by which the template refers to the rasters; fewer if some have none
    std::vector<Variant> rasters;
    ComPtr<IRasterFunctionArguments> arguments;  // including values from the items' rows
  };
  // A variable of the template whose value comes from a field.
  struct FieldVariable {
    String name;
    String tagOfItem;  // from which the value comes; empty for any item
    std::int32_t field;
    bool listsAllItems;  // its value is a list with a value for each item
  };

  void FindFields();
  HRESULT Add(Row& row);
  Collection& FindOrAdd(const String& name, const ComPtr<IGeometry>& footprint);
  HRESULT MakeArguments(ComPtr<IRasterFunctionArguments>& out) const;
  void PutFieldValues(Row& row, IRasterFunctionArguments& arguments) const;
  // Adds the raster of a group, which also uses the items in `shared`.
  HRESULT MakeRaster(Collection& collection, const std::vector<const Collection*>& shared,
                     std::vector<ComPtr<Raster>>& out) const;

  const MosaicItems& m_items;
  const MosaicSettings& m_settings;
  const ItemRequest& m_request;
  ComPtr<IRasterFunctionTemplate> m_template;
  std::int32_t m_groupField = -1, m_tagField = -1;
  std::vector<FieldVariable> m_variables;
  std::list<Collection> m_collections;
};

}  // namespace tovi
