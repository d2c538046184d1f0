#include "platform/pelmora/writing/CubeWriter.h"

#include <gdal_pam.h>
#include <gdal_priv.h>
#include <ogr_spatialref.h>

#include <algorithm>
#include <map>

#include "platform/host/gdal/GdalSetup.h"
#include "platform/host/gdal/StagingFolder.h"
#include "platform/host/geometry/Units.h"
#include "platform/host/multidimensional/StdTime.h"
#include "platform/host/pixels/PixelRows.h"
#include "platform/host/rasters/Tally.h"
#include "platform/host/stored/GdalTypes.h"
#include "platform/host/stored/KeyProperties.h"
#include "platform/runtime/ErrorInfo.h"
#include "platform/runtime/FileNames.h"
#include "platform/runtime/Files.h"
#include "platform/vorlish/BandMeaning.h"
#include "platform/vorlish/Names.h"

namespace tovi {
namespace {

namespace fs = std::filesystem;

using Array = std::shared_ptr<GDALMDArray>;
using Dimension = std::shared_ptr<GDALDimension>;

constexpr const char* timeUnit = "days since 1899-12-30 00:00:00";

// Names of the file have no "/", which would be a group, and begin with a letter, a digit or "_".
std::string FileNameOf(TextView name) {
  std::string plain = ToUtf8(name);
  std::ranges::replace(plain, '/', '_');
  const auto first = static_cast<unsigned char>(plain.empty() ? '*' : plain[0]);
  return std::isalnum(first) || first == '_' || first >= 0x80 ? plain : "variable" + (plain == "*" ? "" : "_" + plain);
}

// Attributes that describe how the numbers of another file were stored, or that are written in another way.
bool IsOfStorage(TextView name, bool wasPacked) {
  if (IsKeyPropertySet(name)) return true;
  for (const char16_t* own :
       {u"_FillValue",   u"missing_value", u"scale_factor", u"add_offset", u"grid_spacing", u"description",
        u"Unit",         u"units",         u"Alias",        u"HasRanges",  u"Recurring",    u"coordinates",
        u"grid_mapping", u"bounds",        u"climatology",  u"calendar",   u"_ChunkSizes",  u"_Unsigned",
        u"Conventions",  u"_NCProperties", u"actual_range"})
    if (EqualNoCase(name, own)) return true;
  // Limits in stored numbers mean nothing for unpacked ones.
  return wasPacked && name.starts_with(u"valid_");
}

class CubeWriter {
 public:
  CubeWriter(const Raster& raster, const CubeInfo& cube, rstPixelType type, bool statesNoData, const Grid& grid,
             const fs::path& file)
      : m_raster(raster), m_cube(cube), m_type(type), m_grid(grid), m_file(file) {
    GDALDriver* const driver = GetGDALDriverManager()->GetDriverByName("netCDF");
    const char* const options[] = {"FORMAT=NC4", nullptr};
    if (driver) m_dataset.reset(driver->CreateMultiDimensional(file.c_str(), nullptr, options));
    if (!m_dataset) Fail();
    m_root = m_dataset->GetRootGroup();
    PutText(*m_root, "Conventions", "CF-1.8");
    PutAttributes(cube.properties.Set(), *m_root, false);
    PutKeyPropertySets(raster);
    double noData = 0;
    const auto [low, high] = QueryMinMax(type);
    // One variable's NoData may be a value of another, or of unpacked numbers; NaN never is.
    if (IsFloating(type)) m_noData = std::nan("");
    else if (statesNoData && NoDataOfBand(raster.view.noData, 0, noData) && noData >= low && noData <= high)
      m_noData = noData;
    m_gap = m_noData ? *m_noData : type == raster.view.pixelType ? To<double>(GetNoDataValue(type)) : low;
    PlaceOnMap();
    for (const CubeVariable& variable : cube.variables) m_arrays.push_back(Create(variable));
    m_tallies.resize(m_arrays.size());
  }

  // A part of the slices; it lies in the written window.
  HRESULT Write(std::span<const Slice> slices, const PixelWindow& part, const SaveOptions& options,
                FunctionRef<void(std::int64_t)> tellPixels) {
    std::vector<ComPtr<Raster>> layers;
    for (const Slice& slice : slices) {
      RasterView& view = layers.emplace_back(m_raster.Copy())->view;
      view.slices = m_cube.DefinitionOf(slice);
      view.slicesAreFixed = true;
      view.request = m_grid.extent;
      view.showsAllItems = true;
    }
    const auto prepare = [&](std::size_t layer, std::int32_t column, std::int32_t row,
                             PixelBlock& block) -> FinishTile {
      const Slice& slice = slices[layer];
      const Tally tally = Count(block);
      return [&, column, row, tally]() -> HRESULT {
        m_tallies[slice.variable].Add(tally);
        for (std::int32_t band = 0; band < block.Bands(); ++band)
          WriteBand(slice, part.column + column, part.row + row, block, band);
        tellPixels(block.Count());
        return IsMistakable() ? E_ABORT : S_OK;
      };
    };
    const PixelWindow window{options.window.column + part.column, options.window.row + part.row, part.width,
                             part.height};
    return PrepareTiles(layers, window, m_type, BlocksOf(m_raster, {2048, 512}), prepare, options.threads);
  }

  // All slices of a variable, for a source that computes them together and would do so again for each.
  HRESULT WriteTogether(std::span<const Slice> slices, const SaveOptions& options,
                        FunctionRef<void(std::int64_t)> tellPixels) {
    const ComPtr<Raster> layer = m_raster.Copy();
    layer->view.hasNaNGaps = true;
    layer->view.request = m_grid.extent;
    layer->view.showsAllItems = true;
    layer->view.slices.entries.clear();
    const CubeVariable& variable = m_cube.variables[slices[0].variable];
    for (const CubeDimension& dimension : variable.dimensions)
      layer->view.slices.entries.push_back({variable.name, dimension.name, dimension.values});
    const auto take = [&](std::int32_t column, std::int32_t row, PixelBlock& series) -> HRESULT {
      const auto block = PixelBlock::Create(series.Width(), series.Height(), series.Bands(), m_type);
      for (std::size_t k = 0; k < slices.size(); ++k) {
        TakeSlice(series, k, *block);
        m_tallies[slices[k].variable].Add(Count(*block));
        for (std::int32_t band = 0; band < series.Bands(); ++band) WriteBand(slices[k], column, row, *block, band);
        tellPixels(series.Count());
      }
      return S_OK;
    };
    constexpr std::size_t tileBytes = std::size_t{64} << 20;
    const std::size_t pixelBytes = PixelSize(m_type) * slices.size() * static_cast<std::size_t>(m_raster.BandCount());
    const auto pixels = static_cast<std::int32_t>(std::clamp<std::size_t>(tileBytes / pixelBytes, 1, 1 << 20));
    const std::int32_t width = std::min(pixels, m_grid.columns);
    return ReadTiles(*layer, options.window, m_type, {width, pixels / width}, take, options.threads,
                     static_cast<std::int32_t>(slices.size()));
  }

  // False when an integer type has no number left for invalid pixels.
  bool Finish() {
    if (IsMistakable()) return false;
    // The number of the gaps is stated at the end: a file without any needs none.
    if (m_hasGaps && !m_noData && IsInteger(m_type))
      for (const Array& array : m_arrays)
        if (const auto attribute = array->CreateAttribute("missing_value", {}, array->GetDataType()))
          attribute->Write(m_gap);
    std::vector<std::string> paths;
    for (std::size_t i = 0; i < m_arrays.size(); ++i) {
      paths.push_back(m_arrays[i]->GetFullName());
      const double range[] = {m_tallies[i].Range().low, m_tallies[i].Range().high};
      if (m_tallies[i].Count() == 0) continue;
      if (const auto attribute = m_arrays[i]->CreateAttribute("actual_range", {2}, m_arrays[i]->GetDataType()))
        attribute->Write(range, 2);
    }
    m_arrays.clear();
    m_dimensions.clear();
    m_x = m_y = m_bands = nullptr;
    m_root = nullptr;
    ForgetGdalError();
    m_dataset.reset();
    if (HasGdalError()) Fail();
    GDALPamMultiDim beside(m_file.string());
    for (std::size_t i = 0; i < paths.size(); ++i)
      if (const BandStatistics all = m_tallies[i].Summarise(); all.isValid)
        beside.SetStatistics(paths[i], false, all.minimum, all.maximum, all.mean, all.standardDeviation,
                             static_cast<GUInt64>(all.pixelCount));
    return true;
  }

 private:
  bool IsMistakable() const { return m_isAmbiguous && (m_hasGaps || m_noData); }

  [[noreturn]] static void Fail() { throw ResultError(ChainGdalError(u"netCDF")); }

  static void PutText(GDALIHasAttribute& object, const char* name, const std::string& text) {
    if (const auto attribute = object.CreateAttribute(name, {}, GDALExtendedDataType::CreateString()))
      attribute->Write(text.c_str());
  }

  static void PutNumbers(GDALIHasAttribute& object, const std::string& name, const std::vector<double>& numbers) {
    const std::vector<GUInt64> size(numbers.size() > 1 ? 1 : 0, numbers.size());
    if (const auto attribute = object.CreateAttribute(name, size, GDALExtendedDataType::Create(GDT_Float64)))
      attribute->Write(numbers.data(), numbers.size());
  }

  // Those of the raster itself: an attribute that came along from an input may no longer be true.
  void PutKeyPropertySets(const Raster& raster) {
    ComPtr<IStringArray> names;
    ComPtr<IVariantArray> values;
    BasicRasterDataset* const dataset = raster.view.Dataset();
    if (!dataset || dataset->GetAllProperties(&names, &values) != S_OK) return;
    for (const auto& [name, value] : ValuesOf(names, values))
      if (const auto set = ObjectOf<IPropertySet>(value); set && IsKeyPropertySet(name))
        PutText(*m_root, ToUtf8(name).c_str(), ToUtf8(TextOfKeyPropertySet(set)));
  }

  static void PutAttributes(IPropertySet* attributes, GDALIHasAttribute& out, bool wasPacked) {
    for (const auto& [name, value] : ValuesOf(attributes)) {
      if (IsOfStorage(name, wasPacked) || name.empty()) continue;
      const std::string plain = ToUtf8(name);
      if (IsNumeric(value)) {
        PutNumbers(out, plain, {To<double>(value)});
        continue;
      }
      const String text = To<String>(value);
      std::vector<double> numbers;
      if (text.starts_with(u'{') && text.ends_with(u'}'))
        for (const String& item : Split(text, u"{,}")) {
          double number = 0;
          if (!ParseNumber(item, number)) break;
          numbers.push_back(number);
        }
      if (numbers.size() > 1 && numbers.size() == Split(text, u"{,}").size()) PutNumbers(out, plain, numbers);
      else if (!text.empty()) PutText(out, plain.c_str(), ToUtf8(text));
    }
  }

  Array CreateArray(const std::string& name, const std::vector<Dimension>& dimensions, GDALDataType type) {
    Array array = m_root->CreateMDArray(name, dimensions, GDALExtendedDataType::Create(type), nullptr);
    if (!array) Fail();
    return array;
  }

  static void WriteAll(const Array& array, const std::vector<double>& numbers) {
    std::vector<GUInt64> start;
    std::vector<std::size_t> count;
    for (const Dimension& dimension : array->GetDimensions()) {
      start.push_back(0);
      count.push_back(static_cast<std::size_t>(dimension->GetSize()));
    }
    if (!array->Write(start.data(), count.data(), nullptr, nullptr, GDALExtendedDataType::Create(GDT_Float64),
                      numbers.data()))
      Fail();
  }

  void NameBands() {
    std::vector<std::string> names;
    bool isAnyNamed = false;
    for (std::int32_t i = 0; i < m_raster.BandCount(); ++i) {
      const BandOf& band = m_raster.view.bands[static_cast<std::size_t>(i)];
      const String name = band.dataset->BandName(band.index);
      isAnyNamed = isAnyNamed || name != FormatString(u"Band_%ld", i + 1);
      names.push_back(ToUtf8(name));
    }
    if (!isAnyNamed) return;
    std::vector<const char*> texts;
    for (const std::string& name : names) texts.push_back(name.c_str());
    const GUInt64 start = 0;
    const std::size_t count = texts.size();
    const GDALExtendedDataType type = GDALExtendedDataType::CreateString();
    const Array labels = m_root->CreateMDArray("band", {m_bands}, type, nullptr);
    if (!labels || !labels->Write(&start, &count, nullptr, nullptr, type, texts.data())) Fail();
  }

  void PlaceOnMap() {
    const bool isGeographic = IsGeographic(m_grid.reference);
    const auto side = [&](const char* name, const char* type, std::int32_t size) {
      Dimension dimension = m_root->CreateDimension(name, type, "", static_cast<GUInt64>(size));
      if (!dimension) Fail();
      return dimension;
    };
    m_y = side(isGeographic ? "lat" : "y", GDAL_DIM_TYPE_HORIZONTAL_Y, m_grid.rows);
    m_x = side(isGeographic ? "lon" : "x", GDAL_DIM_TYPE_HORIZONTAL_X, m_grid.columns);
    if (m_raster.BandCount() > 1) {
      m_bands = side("band", "", m_raster.BandCount());
      NameBands();
    }
    const OGRSpatialReference* const system = OgrReference(m_grid.reference);
    const std::string length = system && system->IsProjected() && system->GetLinearUnits() != 1 ? "" : "m";
    const auto put = [&](const Dimension& dimension, const char* standardName, const std::string& unit, double first,
                         double step) {
      const Array array = CreateArray(dimension->GetName(), {dimension}, GDT_Float64);
      PutText(*array, "standard_name", standardName);
      if (!unit.empty()) array->SetUnit(unit);
      std::vector<double> centres(static_cast<std::size_t>(dimension->GetSize()));
      for (std::size_t i = 0; i < centres.size(); ++i) centres[i] = first + (static_cast<double>(i) + 0.5) * step;
      WriteAll(array, centres);
    };
    put(m_y, isGeographic ? "latitude" : "projection_y_coordinate", isGeographic ? "degrees_north" : length,
        m_grid.extent.ymax, -m_grid.CellHeight());
    put(m_x, isGeographic ? "longitude" : "projection_x_coordinate", isGeographic ? "degrees_east" : length,
        m_grid.extent.xmin, m_grid.CellWidth());
  }

  // Variables share a dimension when it has the same values for them.
  Dimension DimensionOf(const CubeDimension& wanted) {
    const bool isTime = wanted.IsTime() && !std::ranges::any_of(wanted.values, [](const DimensionValue& value) {
                          return RECURRING(value.start);
                        });
    String shown = wanted.name;
    if (isTime) shown = wanted.properties.Text(c_name_MdInfo_Dimension_Alias);
    if (shown.empty()) shown = u"time";
    std::string name = FileNameOf(shown);
    for (int next = 2;; ++next) {
      const auto known = m_dimensions.find(name);
      if (known == m_dimensions.end()) break;
      if (known->second.second == wanted.values) return known->second.first;
      name = FileNameOf(shown) + "_" + std::to_string(next);
    }
    const Dimension dimension = m_root->CreateDimension(name, isTime ? GDAL_DIM_TYPE_TEMPORAL : "", "",
                                                        static_cast<GUInt64>(wanted.values.size()));
    if (!dimension) Fail();
    m_dimensions[name] = {dimension, wanted.values};

    const Array array = CreateArray(name, {dimension}, GDT_Float64);
    PutAttributes(wanted.properties.Set(), *array, false);
    if (isTime) {
      array->SetUnit(timeUnit);
      PutText(*array, "calendar", "proleptic_gregorian");
    } else if (const String unit = wanted.properties.Text(c_name_MdInfo_Dimension_Unit); !unit.empty()) {
      array->SetUnit(ToUtf8(UnitInFiles(unit)));
    }
    std::vector<double> positions, bounds;
    for (const DimensionValue& value : wanted.values) {
      positions.push_back(PositionOf(value));
      bounds.push_back(value.start);
      bounds.push_back(value.end);
    }
    WriteAll(array, positions);
    if (!wanted.HasRanges()) return dimension;
    if (!m_ends) m_ends = m_root->CreateDimension("bnds", "", "", 2);
    PutText(*array, "bounds", name + "_bnds");
    WriteAll(CreateArray(name + "_bnds", {dimension, m_ends}, GDT_Float64), bounds);
    return dimension;
  }

  Array Create(const CubeVariable& variable) {
    std::vector<Dimension> dimensions;
    for (const CubeDimension& dimension : variable.dimensions) dimensions.push_back(DimensionOf(dimension));
    if (m_bands) dimensions.push_back(m_bands);
    dimensions.push_back(m_y);
    dimensions.push_back(m_x);
    const Array array = CreateArray(FileNameOf(variable.name), dimensions, StoredType());
    if (const OGRSpatialReference* const system = OgrReference(m_grid.reference)) array->SetSpatialRef(system);
    if (m_noData) array->SetNoDataValue(*m_noData);
    if (const String unit = variable.properties.Text(c_name_MdInfo_Variable_Unit); !unit.empty())
      array->SetUnit(ToUtf8(UnitInFiles(unit)));
    PutAttributes(variable.properties.Set(), *array, !IsEmpty(variable.properties.Get(u"scale_factor")));
    if (!m_raster.view.bands.front().dataset->About().hasMeans && IsEmpty(variable.properties.Get(c_name_HasMeans)))
      PutText(*array, ToUtf8(c_name_HasMeans).c_str(), "NO");
    return array;
  }

  // The format's signed bytes are no type of GDAL's.
  GDALDataType StoredType() const { return m_type == rstS8 ? GDT_Int16 : GdalType(m_type); }

  static Tally Count(const PixelBlock& block) {
    Tally tally;
    for (std::int32_t band = 0; band < block.Bands(); ++band) tally.Add(block, band, block.Mask(band));
    return tally;
  }

  // Slice k of a block with series of floating pixels, where NaN stands for invalid ones.
  static void TakeSlice(const PixelBlock& series, std::size_t k, PixelBlock& out) {
    out.SetAllValid();
    for (std::int32_t band = 0; band < series.Bands(); ++band)
      VisitPixelType(out.Type(), [&](auto tag) {
        using Pixel = decltype(tag);
        const Pixel* from = series.Pixels<Pixel>(band) + k;
        BitMask mask = out.Mask(band);
        for (std::int64_t i = 0; i < out.Count(); ++i, from += series.SeriesLength()) {
          out.Pixels<Pixel>(band)[i] = *from;
          if (!series.Mask(band).IsValid(i) || *from != *from) mask.SetInvalid(i);
        }
      });
  }

  void WriteBand(const Slice& slice, std::int32_t column, std::int32_t row, PixelBlock& block, std::int32_t band) {
    const BitMask mask = block.Mask(band);
    const bool allValid = mask.AllValid();
    m_hasGaps = m_hasGaps || !allValid;
    const bool mayBeAmbiguous = IsInteger(m_type);
    std::vector<std::int16_t> wide;
    VisitPixelType(m_type, [&](auto tag) {
      using Pixel = decltype(tag);
      Pixel* const pixels = block.Pixels<Pixel>(band);
      const Pixel gap = StoreValue<Pixel>(m_gap, Store::RoundClamp);
      for (std::int64_t i = 0; i < block.Count() && (mayBeAmbiguous || !allValid); ++i) {
        if (!mask.IsValid(i)) pixels[i] = gap;
        else if (mayBeAmbiguous && pixels[i] == gap) m_isAmbiguous = true;
      }
      if constexpr (std::is_same_v<Pixel, std::int8_t>) wide.assign(pixels, pixels + block.Count());
    });
    std::vector<GUInt64> start(slice.values.begin(), slice.values.end());
    if (m_bands) start.push_back(static_cast<GUInt64>(band));
    start.push_back(static_cast<GUInt64>(row));
    start.push_back(static_cast<GUInt64>(column));
    std::vector<std::size_t> count(start.size(), 1);
    count[count.size() - 2] = static_cast<std::size_t>(block.Height());
    count[count.size() - 1] = static_cast<std::size_t>(block.Width());
    const void* const pixels = wide.empty() ? static_cast<const void*>(block.Pixels(band)) : wide.data();
    if (!m_arrays[slice.variable]->Write(start.data(), count.data(), nullptr, nullptr,
                                         GDALExtendedDataType::Create(StoredType()), pixels))
      Fail();
  }

  const Raster& m_raster;
  const CubeInfo& m_cube;
  const rstPixelType m_type;
  const Grid& m_grid;
  const fs::path m_file;
  GDALDatasetUniquePtr m_dataset;
  std::shared_ptr<GDALGroup> m_root;
  Dimension m_x, m_y, m_bands, m_ends;
  std::map<std::string, std::pair<Dimension, std::vector<DimensionValue>>> m_dimensions;
  std::vector<Array> m_arrays;     // one for each variable
  std::vector<Tally> m_tallies;    // likewise
  std::optional<double> m_noData;  // stated in the file
  double m_gap = 0;                // what invalid pixels are written as
  bool m_hasGaps = false;
  bool m_isAmbiguous = false;  // a valid pixel has the number of the gaps
};

// The parts of the written window, each of which is best read in all slices before the next: whole blocks of the
// source's file that fit into the memory where they are kept unpacked.
std::vector<PixelWindow> PartsOf(const Raster& raster, const CubeVariable& variable, const SaveOptions& options,
                                 const Grid& grid) {
  if (variable.slicesInBlock < 2 || !raster.view.Dataset()) return {{0, 0, grid.columns, grid.rows}};
  constexpr std::int64_t mostBytes = std::int64_t{64} << 20;
  const std::int64_t pixels = std::max<std::int64_t>(mostBytes / 4 / variable.slicesInBlock, 1);
  const auto wholeBlocks = [](std::int64_t length, std::int32_t block) {
    return std::max<std::int64_t>(length / std::max(block, 1), 1) * std::max(block, 1);
  };
  const BasicRasterDataset::Description& about = raster.view.Dataset()->About();
  const std::int64_t height = wholeBlocks(pixels / grid.columns, about.blockHeight);
  const std::int64_t width = wholeBlocks(std::min<std::int64_t>(pixels / height, grid.columns), about.blockWidth);
  // Where the part ends that begins at `first`; blocks are counted from the raster's corner.
  const auto endOf = [](std::int32_t first, std::int32_t ofWindow, std::int64_t length, std::int32_t all) {
    const std::int64_t place = std::int64_t{ofWindow} + first;
    return static_cast<std::int32_t>(std::min<std::int64_t>((place / length + 1) * length - ofWindow, all));
  };
  std::vector<PixelWindow> parts;
  for (std::int32_t row = 0, bottom = 0; row < grid.rows; row = bottom) {
    bottom = endOf(row, options.window.row, height, grid.rows);
    for (std::int32_t column = 0, right = 0; column < grid.columns; column = right) {
      right = endOf(column, options.window.column, width, grid.columns);
      parts.push_back({column, row, right - column, bottom - row});
    }
  }
  return parts;
}

// S_FALSE when invalid pixels would not be told from others.
HRESULT SaveAs(const Raster& raster, const CubeInfo& cube, rstPixelType type, bool statesNoData, const fs::path& target,
               const SaveOptions& options) {
  const Grid grid = WindowOf(raster.view.grid, options.window);
  StagingFolder staging(target, options.spared);
  CubeWriter writer(raster, cube, type, statesNoData, grid, staging.File());
  const SliceSelection all = MatchSlices(cube, {});
  const double total = static_cast<double>(grid.columns) * grid.rows * static_cast<double>(all.RasterCount());
  double done = 0;
  const auto tell = [&](std::int64_t pixels) {
    done += static_cast<double>(pixels);
    if (options.showProgress) options.showProgress(done / total);
  };
  const std::vector<Slice> slices = all.Slices();
  const BasicRasterDataset* const source = raster.view.Dataset();
  const bool isTogether =
      IsFloating(type) && source && source->About().slices && source->About().slices->layout == LayoutSeries;
  for (std::size_t i = 0, end = 0; i < slices.size(); i = end) {
    end = i + 1;
    while (end < slices.size() && slices[end].variable == slices[i].variable) ++end;
    const std::span<const Slice> ofVariable(&slices[i], end - i);
    HRESULT result = S_OK;
    if (isTogether && ofVariable.size() > 1) {
      result = writer.WriteTogether(ofVariable, options, tell);
    } else {
      for (const PixelWindow& part : PartsOf(raster, cube.variables[slices[i].variable], options, grid))
        if (Succeeded(result)) result = writer.Write(ofVariable, part, options, tell);
    }
    if (result == E_ABORT) return S_FALSE;
    RETURN_IF_FAILED(result);
  }
  if (!writer.Finish()) return S_FALSE;
  staging.Deliver();
  return S_OK;
}

}  // namespace

bool IsCubeFormat(TextView path) { return HasExtension(path, u"nc"); }

HRESULT SaveCube(const Raster& raster, TextView path, const SaveOptions& options) {
  return Guard([&]() -> HRESULT {
    const ComPtr<MultidimensionalInfo> slices = raster.Slices();
    if (!slices) return ChainError(E_NOT_MULTIDIMENSIONAL, path, {});
    const rstPixelType type = raster.view.pixelType;
    if (!IsReal(type)) return ChainError(E_PIXEL_TYPE, path, {}, u"The format holds real numbers only.");
    SetUpGdal();
    ForgetGdalError();
    const fs::path target = fs::absolute(ToNative(path));
    try {
      HRESULT result = SaveAs(raster, slices->cube, type, true, target, options);
      if (result == S_FALSE) result = SaveAs(raster, slices->cube, type, false, target, options);
      if (result == S_FALSE) result = SaveAs(raster, slices->cube, TypeWithRoom(type), false, target, options);
      return result;
    } catch (const fs::filesystem_error& error) {
      return ChainError(ResultFromErrno(error.code().value()), path, {});
    }
  });
}

}  // namespace tovi
