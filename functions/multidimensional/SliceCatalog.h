// Slices as items of a catalog, for sources that no single grid holds: variables on uneven grids, or several files.
#pragma once

#include "platform/host/multidimensional/VariableMaps.h"
#include "platform/host/rasters/Raster.h"
#include "platform/host/stored/CubeFile.h"
#include "platform/host/tables/MemoryTable.h"

namespace tovi {

inline constexpr GUID CLSID_MultidimensionalFunctionMemoizer = "14D9A956-8D1D-48F2-A248-6228196B2612"_guid;

struct CatalogSources {
  std::vector<String> files;
  std::vector<String> variables;  // ignoring case; none: all
  String spatialReference;        // in place of the files' own
  std::int32_t method = 0;        // a toviSwathMethod, for variables on uneven grids
  double cellSize = 0;            // of theirs; 0: as their cells lie
};

// All that was found out about the sources. It never changes.
class SliceCatalog {
 public:
  struct Item {
    String variable, group;
    SlicePath path;
    WKSEnvelope extent;
    ComPtr<IGeometry> footprint;  // around it
    bool isPlaced;                // false for one whose columns and rows are all that is known
    double time;                  // of a variable without such a dimension; NaN when its file does not say
    bool isLasting;               // whatever the time
    ComPtr<IUnknown> raster;      // of an uneven grid: the name of what brings it to an even one
    std::vector<std::pair<String, DimensionValue>> dimensions;

    const DimensionValue* Find(TextView dimension) const {  // null where its file lacks it
      const auto found =
          std::ranges::find_if(dimensions, [&](const auto& own) { return EqualNoCase(own.first, dimension); });
      return found == dimensions.end() ? nullptr : std::addressof(found->second);
    }
  };

  static HRESULT Build(const CatalogSources& sources, std::shared_ptr<const SliceCatalog>& out);
  // The one that this thread keeps of the same sources, unless it is wanted anew.
  static HRESULT BuildOnce(const CatalogSources& sources, bool anew, std::shared_ptr<const SliceCatalog>& out);

  const CatalogSources& Sources() const { return m_sources; }
  const CubeInfo& Info() const { return m_cube; }
  // By which a read turns the stored numbers of a variable into values. Variables on uneven grids do that themselves,
  // and so do those that are packed in another way in each file.
  VariablePacking PackingOf(const String& variable) const;
  // Of a slice on an even grid, as stored numbers; empty when there is none.
  String FirstPathOf(const String& variable) const;
  rstPixelType PixelType() const { return m_type; }           // that holds the values of every variable
  ComPtr<BasicTable> MakeTable() const;                       // with a row for each slice
  const std::vector<Item>& Items() const { return m_items; }  // its rows
  std::vector<String> FilesOf(const String& variable) const;  // that have it, in the order of the sources
  // Files whose cells of a variable had to move, in sentences for people.
  const std::vector<String>& Warnings() const { return m_warnings; }
  // All slices that a file has of a variable, on an even grid and with their values.
  HRESULT OpenStack(const String& file, const String& variable, ComPtr<Raster>& out) const;

 private:
  friend class CatalogBuilder;

  CatalogSources m_sources;
  CubeInfo m_cube;
  RescaleMap m_packings;
  ComPtr<Fields> m_fields;
  RowMap m_rows;
  std::vector<Item> m_items;
  std::vector<String> m_warnings;
  rstPixelType m_type = rstUnknown;
};

}  // namespace tovi
