// Slices as items of a catalog, for sources that do not fit into a single grid: variables on irregular grids, or
// several files.
#pragma once

#include "platform/host/multidimensional/VariableMaps.h"
#include "platform/host/rasters/Raster.h"
#include "platform/host/stored/CubeFile.h"
#include "platform/host/tables/MemoryTable.h"

namespace tovi {

inline constexpr GUID CLSID_MultidimensionalFunctionMemoizer = "14D9A956-8D1D-48F2-A248-6228196B2612"_guid;

struct CatalogSources {
  std::vector<String> files;
  std::vector<String> variables;  // all if it is empty; upper and lower case are the same
  String spatialReference;        // replaces that of the files
  std::int32_t method = 0;        // a toviSwathMethod, for variables on irregular grids
  double cellSize = 0;            // for variables on irregular grids; 0: as wide as their cells
};

// A description of the sources. It is never modified.
class SliceCatalog {
 public:
  struct Item {
    String variable, group;  // group: its path in the file, like "/"
    SlicePath path;
    WKSEnvelope extent;
    ComPtr<IGeometry> footprint;  // outline of the extent
    bool isGeoreferenced;
    double time;              // for a variable without a time dimension; NaN if unknown
    bool isValidAtAnyTime;    // like a land mask in a file of temperatures
    ComPtr<IUnknown> raster;  // for an irregular grid: names the dataset that resamples it to a regular one
    std::vector<std::pair<String, DimensionValue>> dimensions;

    const DimensionValue* Find(TextView dimension) const {  // null if the file lacks the dimension
      const auto found =
          std::ranges::find_if(dimensions, [&](const auto& own) { return EqualNoCase(own.first, dimension); });
      return found == dimensions.end() ? nullptr : std::addressof(found->second);
    }
  };

  static HRESULT Build(const CatalogSources& sources, std::shared_ptr<const SliceCatalog>& out);
  // Returns this thread's cached catalog of the same sources, or builds it. `refresh` always builds it.
  static HRESULT BuildOnce(const CatalogSources& sources, bool refresh, std::shared_ptr<const SliceCatalog>& out);

  const CatalogSources& Sources() const { return m_sources; }
  const CubeInfo& Info() const { return m_cube; }
  // Returns the packing by which a read must convert a variable's values. Variables on irregular grids are unpacked
  // already, and so are variables whose files have different packings.
  VariablePacking PackingOf(const String& variable) const;
  // Returns the path of the first slice on a regular grid, with packed values; empty if there is none.
  String FirstPathOf(const String& variable) const;
  rstPixelType PixelType() const { return m_type; }           // a type that holds the values of every variable
  ComPtr<BasicTable> MakeTable() const;                       // creates a table with a row for each slice
  const std::vector<Item>& Items() const { return m_items; }  // the rows of that table
  // Returns the files that have the variable, in the order of the sources.
  std::vector<String> FilesOf(const String& variable) const;
  // Warnings for users, for example about files whose cells were resampled.
  const std::vector<String>& Warnings() const { return m_warnings; }
  // Opens all slices of a variable in one file, on a regular grid, with unpacked values.
  HRESULT OpenStack(const String& file, const String& variable, ComPtr<Raster>& out) const;

 private:
  friend class CatalogBuilder;

  CatalogSources m_sources;
  CubeInfo m_cube;
  RescaleMap m_packings;  // for PackingOf, by variable
  ComPtr<Fields> m_fields;
  RowMap m_rows;  // of the table
  std::vector<Item> m_items;
  std::vector<String> m_warnings;
  rstPixelType m_type = rstUnknown;
};

}  // namespace tovi
