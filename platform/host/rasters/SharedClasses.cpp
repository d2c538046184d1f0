#include "platform/host/rasters/SharedClasses.h"

#include <gdal_rat.h>

#include <algorithm>
#include <atomic>
#include <cmath>

#include "platform/host/rasters/Tiles.h"
#include "platform/host/tables/MemoryTable.h"
#include "platform/parallel/Lazy.h"

namespace tovi {
namespace {

constexpr ColourEntry black = 0xFF000000;
constexpr const char16_t* codeColumn = u"Value";

std::atomic<bool> areKept{false};

bool SayTheSame(const Variant& a, const Variant& b) {
  return IsNumeric(a) && IsNumeric(b) ? To<double>(a) == To<double>(b) : IsEqual(a, b);
}

// How many pixels a class has is true for one raster only.
bool CountsPixels(const Field& column) { return column.use == GFU_PixelCount || EqualNoCase(column.name, u"Count"); }

// By code, whether pixels of a raster with a colormap have it and are black. Of large rasters, a sample is looked at.
HRESULT FindBlackPixels(const Raster& raster, std::vector<bool>& out) {
  constexpr double mostPixels = 1 << 24;
  const ColourTable colours(*ColormapOf(*raster.view.Dataset()));
  out.resize(static_cast<std::size_t>(std::max(colours.last, 0)) + 1);
  const ComPtr<Raster> sample = raster.Copy();
  Grid& grid = sample->view.grid;
  if (const double part = std::sqrt(mostPixels / grid.columns / grid.rows); part < 1) {
    grid.columns = std::max(static_cast<std::int32_t>(grid.columns * part), 1);
    grid.rows = std::max(static_cast<std::int32_t>(grid.rows * part), 1);
    sample->view.resampling = rstNearest;
  }
  const auto take = [&](std::int32_t, std::int32_t, const PixelBlock& tile) {
    const std::int32_t* const codes = tile.Pixels<std::int32_t>(0);
    for (std::int64_t i = 0; i < tile.Count(); ++i)
      if (codes[i] >= 0 && colours.At(codes[i]) == black && tile.Mask(0).IsValid(i))
        out[static_cast<std::size_t>(codes[i])] = true;
    return S_OK;
  };
  for (const ComPtr<Raster>& slice : sample->EachSlice())
    RETURN_IF_FAILED(ReadTiles(*slice, {}, rstS32, BlocksOf(*slice, {1024, 512}), take));
  return S_OK;
}

}  // namespace

// Files also state black for codes that nobody has given a colour. Only pixels tell these from black classes, and are
// read when another raster has another colour for such a code.
struct SharedClasses::BlackCodes {
  explicit BlackCodes(ComPtr<Raster> of) : raster(std::move(of)) {}

  const ComPtr<Raster> raster;
  const Lazy<std::vector<bool>> havePixels = {};

  bool Contain(std::size_t code) const {
    const std::vector<bool>* found = nullptr;
    if (Failed(havePixels.Get(found, [&](auto& out) { return FindBlackPixels(*raster, out); }))) return true;
    return code < found->size() && (*found)[code];
  }
};

void SharedClasses::Add(const Raster& raster) {
  const BasicRasterDataset* const dataset = raster.BandCount() == 1 ? raster.view.bands.front().dataset.Get() : nullptr;
  if (m_isFirst) m_isFirstPlain = dataset && !ColormapOf(*dataset);
  if (m_isFirstPlain) m_lackColours = m_lackColours || (dataset && ColormapOf(*dataset));
  else AddColours(raster, dataset);
  if (m_isFirst || !m_table.rows.empty()) AddTable(dataset ? TableOf(*dataset) : Table());
  m_isFirst = false;
}

void SharedClasses::AddColours(const Raster& raster, const BasicRasterDataset* dataset) {
  std::vector<ColourEntry> colours;
  if (const auto colormap = dataset ? ColormapOf(*dataset) : nullptr) {
    const ColourTable table(*colormap);
    for (std::int32_t code = 0; code <= table.last; ++code) colours.push_back(table.At(code));
  }
  if (std::ranges::find(colours, black) != colours.end() && (m_isFirst || !m_colours.empty()))
    m_black.push_back(std::make_shared<BlackCodes>(raster.Copy()));
  if (m_isFirst) m_colours = std::move(colours);
  if (m_isFirst || m_colours.empty()) return;
  m_differInColours = colours.empty();
  m_lackColours = dataset && m_differInColours;
  m_colours.resize(std::max(m_colours.size(), colours.size()));
  for (std::size_t code = 0; code < colours.size() && !m_differInColours; ++code) {
    ColourEntry& known = m_colours[code];
    const ColourEntry other = colours[code];
    if (known == other || other == noColour) continue;
    const bool mayBeUnset = known == black || other == black;
    m_differInColours =
        known != noColour &&
        (!mayBeUnset || std::ranges::any_of(m_black, [&](const auto& codes) { return codes->Contain(code); }));
    if (known == noColour || known == black) known = other;
  }
  if (!m_differInColours) return;
  m_colours.clear();
  m_black.clear();
}

SharedClasses::Table SharedClasses::TableOf(const BasicRasterDataset& dataset) {
  const auto source = dataset.AttributeTable().Query<ITable>();
  ComPtr<IFields> fields;
  ComPtr<ICursor> cursor;
  std::int32_t count = 0, codes = -1;
  if (!source || Failed(source->get_Fields(&fields)) || Failed(fields->get_Count(&count)) ||
      Failed(fields->FindField(codeColumn, &codes)) || codes < 0 ||
      Failed(source->Search(nullptr, VARIANT_TRUE, &cursor)))
    return {};
  Table table;
  std::vector<std::int32_t> places{codes};
  for (std::int32_t place = 0; place < count; ++place) {
    Field column;
    fields->get_Field(place, &column);
    if (place == codes) table.columns.insert(table.columns.begin(), column);
    else if (column.type != toviFieldOID && !CountsPixels(column)) {
      table.columns.push_back(column);
      places.push_back(place);
    }
  }
  for (ComPtr<IRow> row; cursor->Next(&row) == S_OK;) {
    std::vector<Variant> values(places.size());
    for (std::size_t i = 0; i < places.size(); ++i) row->get_Value(places[i], &values[i]);
    if (double code = 0; IsNumeric(values[0]) && To(values[0], code)) table.rows.emplace(code, std::move(values));
  }
  return table;
}

void SharedClasses::AddTable(Table other) {
  if (m_isFirst) {
    m_table = std::move(other);
    return;
  }
  if (m_table.rows.empty()) return;
  Table joined;
  const std::vector<Field>&mine = m_table.columns, &theirs = other.columns;
  std::vector<std::pair<std::size_t, std::size_t>> places;  // of the columns that remain
  for (std::size_t i = 0; i < mine.size(); ++i) {
    const auto same =
        std::ranges::find_if(theirs, [&](const Field& column) { return EqualNoCase(column.name, mine[i].name); });
    const auto j = static_cast<std::size_t>(same - theirs.begin());
    const bool agrees = same != theirs.end() && std::ranges::all_of(other.rows, [&](const auto& row) {
                          const auto known = m_table.rows.find(row.first);
                          return known == m_table.rows.end() || SayTheSame(known->second[i], row.second[j]);
                        });
    if (!agrees) continue;
    joined.columns.push_back(mine[i]);
    places.emplace_back(i, j);
  }
  if (places.size() > 1) {  // codes alone say nothing
    const auto take = [&](const auto& rows, auto place) {
      for (const auto& [code, values] : rows) {
        std::vector<Variant> kept;
        for (const auto& both : places) kept.push_back(values[both.*place]);
        joined.rows.emplace(code, std::move(kept));
      }
    };
    take(m_table.rows, &std::pair<std::size_t, std::size_t>::first);
    take(other.rows, &std::pair<std::size_t, std::size_t>::second);
  }
  m_differInNames = joined.rows.empty();
  m_table = std::move(joined);
}

std::vector<String> SharedClasses::WhatIsLost() const {
  std::vector<String> lost;
  const bool colours = m_differInColours && !m_lackColours;
  if (m_lackColours)
    lost.emplace_back(
        u"Some of the rasters have no colours, so the output has none. The function Colormap gives it some.");
  if (colours || m_differInNames)
    lost.push_back(FormatString(u"The rasters have different %s for the same numbers, so the output has none.",
                                colours && m_differInNames ? u"colours and names"
                                : colours                  ? u"colours"
                                                           : u"names"));
  return lost;
}

void SharedClasses::PutInto(IRasterInfo3& info) const {
  info.put_Colormap(m_colours.empty() ? nullptr : MakeColormap(m_colours).Query<IUnknown>().Get());
  info.put_AttributeTable(nullptr);
  if (m_table.rows.empty()) return;
  info.put_AttributeTableRowLimit(INT32_MAX);  // documents hold no more rows than the limit
  const auto fields = MakeFields({{.name = u"OID", .type = toviFieldOID}});
  for (const Field& column : m_table.columns) fields->Add(column);
  RowMap rows;
  for (const auto& [code, values] : m_table.rows) {
    RowValues row{Variant(std::ssize(rows) + 1)};
    row.insert(row.end(), values.begin(), values.end());
    rows.emplace_hint(rows.end(), std::ssize(rows) + 1, std::make_shared<const RowValues>(std::move(row)));
  }
  info.put_AttributeTable(MakeMemoryTable(fields, u"Attributes", std::move(rows)).Query<IUnknown>());
}

void KeepClassesInMosaics(bool keeps) { areKept = keeps; }
bool AreClassesKeptInMosaics() { return areKept; }

}  // namespace tovi
