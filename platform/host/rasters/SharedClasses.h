// The classes of rasters that are shown as one: their colours, and the names and whatever else their attribute tables
// tell.
#pragma once

#include "platform/host/rasters/Colormap.h"
#include "platform/host/rasters/RasterInfo.h"
#include "platform/host/tables/Table.h"

namespace tovi {

class SharedClasses {
 public:
  // Who tells nothing contradicts nobody, unless it is a photo in grey. Colours remain while no code has two, and
  // columns of the tables while all that state something for a code state the same.
  void Add(const Raster& raster);

  bool HaveColours() const { return !m_colours.colours.empty() || !m_colours.others.empty(); }
  bool DifferInColours() const { return m_differInColours; }
  // Sentences for users, of colours and names that rasters have and the output has not.
  std::vector<String> WhatIsLost() const;
  // Replaces what the info says of classes.
  void PutInto(IRasterInfo3& info) const;

 private:
  struct Column {
    Field field;
    std::map<double, Variant> values = {};  // by codes, which have a column, too
    bool differs = false;
  };
  void AddColours(IRasterColormap& colormap);
  void AddTable(ITable& table);
  std::vector<const Column*> CommonColumns() const;

  bool m_havePicture = false;  // of several bands, which has no classes
  bool m_differInColours = false;
  ColourTable m_colours;                     // from code 0 on
  std::vector<ComPtr<Raster>> m_uncoloured;  // files that came before these
  std::vector<Column> m_columns;
};

// For hosts that show classes by their colours themselves: functions that this thread binds while it lives, and
// whenever they are bound again, make mosaics of the classes that rasters share. Other hosts get red, green and blue.
class ClassesInMosaics : NotCopied {
 public:
  explicit ClassesInMosaics(bool areKept = true) noexcept;
  ~ClassesInMosaics();

  static bool AreKept() noexcept;

 private:
  const bool m_before;
};

}  // namespace tovi
