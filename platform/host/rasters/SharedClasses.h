// The classes of rasters that are shown as one: their colours, and the names and whatever else their attribute tables
// tell.
#pragma once

#include <map>
#include <optional>

#include "platform/host/rasters/Colormap.h"
#include "platform/host/rasters/RasterInfo.h"
#include "platform/host/tables/Fields.h"

namespace tovi {

class SharedClasses {
 public:
  // Colours remain while all rasters have some and no code has two. Of the tables, each column remains on which all
  // agree. Codes that only some rasters list count for all.
  void Add(const Raster& raster);

  bool HaveColours() const { return !m_colours.empty(); }
  // Whether the first raster has some, and they are not those of all.
  bool DifferInColours() const { return m_differInColours; }
  bool LackColours() const { return m_lackColours; }  // as only some of the single bands have any
  // Sentences for users, of colours and names that some rasters have and the output has not.
  std::vector<String> WhatIsLost() const;
  // Replaces what the info says of classes.
  void PutInto(IRasterInfo3& info) const;

 private:
  struct Table {
    std::vector<Field> columns;                   // the first one holds the codes
    std::map<double, std::vector<Variant>> rows;  // by their codes
  };
  static Table TableOf(const BasicRasterDataset& dataset);
  struct BlackCodes;
  void AddColours(const Raster& raster, const BasicRasterDataset* dataset);  // null for several bands
  void AddTable(Table other);

  bool m_isFirst = true, m_isFirstPlain = false;
  bool m_differInColours = false, m_lackColours = false;
  bool m_differInNames = false;        // and in all else that tables tell
  std::vector<ColourEntry> m_colours;  // from code 0 on
  std::vector<std::shared_ptr<const BlackCodes>> m_black;
  Table m_table;
};

// A host that shows classes by their colours itself says so before it binds functions. Mosaics of rasters with the same
// classes then hold these, where other hosts get red, green and blue.
void KeepClassesInMosaics(bool keeps);
bool AreClassesKeptInMosaics();

}  // namespace tovi
