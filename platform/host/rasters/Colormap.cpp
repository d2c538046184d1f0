/*
 * Holds the colours of pixel values, reads them from text files and attribute tables, and converts
 * them to and from JSON, archives and GDAL colour tables. ReadEntry checks and packs one entry for
 * the text, JSON and attribute table readers, with the value as the index in an array that starts
 * at 0. Codes from attribute tables that such an array cannot hold go to a separate map.
 * ColourTable copies the array, the range and the map for lookups, and WriteColormap fills a
 * band's table through such a copy.
 */
#include "platform/host/rasters/Colormap.h"

#include <gdal_priv.h>

#include <filesystem>

#include "platform/host/rasters/RasterDataset.h"
#include "platform/host/tables/ColourColumns.h"
#include "platform/host/tables/Numbers.h"
#include "platform/runtime/ErrorInfo.h"
#include "platform/runtime/Files.h"

namespace tovi {
namespace {

constexpr std::int16_t versions[] = {1};
constexpr PersistedClass about{CLSID_RasterColormap, u"RasterColormap", versions};
constexpr std::int32_t mostValues = 1 << 16;  // pixel types with colours have up to 16 bits

// Reads a value, its red, green and blue, and optionally alpha.
bool ReadEntry(const std::vector<Variant>& numbers, std::vector<std::uint32_t>& colours) {
  std::int32_t value = 0;
  if (numbers.size() < 4 || numbers.size() > 5 || !JSONTo(numbers[0], value) || value < 0 || value >= mostValues)
    return false;
  std::uint32_t colour = numbers.size() == 4 ? 0xFF000000 : 0;  // opaque, unless alpha is given
  for (std::size_t i = 1; i < numbers.size(); ++i) {
    std::int32_t part = 0;
    if (!JSONTo(numbers[i], part) || part < 0 || part > 255) return false;
    // The entry 7 255 128 0 becomes 0xFF0080FF: red stays in the lowest byte, green moves up by 8
    // bits and blue by 16. A fifth number moves by 24 into the byte for alpha, which was left 0
    // for it.
    colour |= static_cast<std::uint32_t>(part) << 8 * (i - 1);
  }
  // Skipped values are filled with 0, which means no colour, and a later entry for the same value
  // replaces the earlier one. The check against mostValues bounds this growth.
  colours.resize(std::max(colours.size(), static_cast<std::size_t>(value) + 1));
  colours[static_cast<std::size_t>(value)] = colour;
  return true;
}

// Reports why these numbers are not a valid entry.
HRESULT RefuseEntry(const std::vector<Variant>& numbers, TextView path, const String& place) {
  // Read as a double, so that -9999 and 1.5 are recognised and get the hint. A whole number that
  // is too large, like 70000, gets the plain message.
  double value = 0;
  const bool isUnsupportedCode =
      !numbers.empty() && JSONTo(numbers[0], value) && (value < 0 || value != std::trunc(value));
  return ChainError(
      E_INVALIDARG, path, {},
      FormatString(u"%s is not a value from 0 to %d with red, green and blue from 0 to 255.%s", place, mostValues - 1,
                   isUnsupportedCode ? uR"( Remap makes classes first: render Remap Raster=FILE )"
                                       uR"(InputRanges="-100 0 0 100" OutputValues="1 2" -o classes.tif)"
                                     : u""));
}

// The path may come from a table and lead anywhere. So the size is limited, and messages do not quote the file.
HRESULT ReadColormapFile(TextView path, std::vector<std::uint32_t>& colours) {
  constexpr std::uintmax_t mostBytes = 8 << 20;  // 128 for each value
  std::error_code error;
  if (const auto size = std::filesystem::file_size(ToNative(path), error); !error && size > mostBytes)
    return ChainError(E_INVALIDARG, path, {}, u"The file is too large for a colormap.");
  String text;
  const HRESULT result = error ? ResultFromErrno(error.value()) : ReadFile(path, text);
  if (Failed(result)) return ChainError(result, path, {});

  // Exported files may have a header, and names after the colours.
  const auto isNumber = [](const Variant& word) {
    double number = 0;
    return JSONTo(word, number);
  };
  TextView rest = text;
  for (std::int32_t number = 1; !rest.empty(); ++number) {
    const TextView line = rest.substr(0, rest.find(u'\n'));
    // The last line may lack a line end, so the step past it is limited to what is left.
    rest.remove_prefix(std::min(line.size() + 1, rest.size()));
    std::vector<Variant> numbers;
    for (const String& word : Split(line.substr(0, line.find(u'#')), u" ,\t\r")) numbers.emplace_back(word);
    // The search for a name starts at the fifth word: 5 0 128 0 Forest keeps four numbers, and 5 0
    // 128 0 255 Forest keeps its alpha. Text among the first four words stays, so that ReadEntry
    // refuses the line.
    const auto name =
        std::find_if_not(numbers.begin() + std::min<std::ptrdiff_t>(std::ssize(numbers), 4), numbers.end(), isNumber);
    numbers.erase(name, numbers.end());
    // Lines that begin with text are skipped until the first colour has been read; after that they
    // are errors.
    const bool isHeading = colours.empty() && !numbers.empty() && !isNumber(numbers.front());
    if (!numbers.empty() && !isHeading && !ReadEntry(numbers, colours))
      return RefuseEntry(numbers, path, FormatString(u"Line %d", number));
  }
  return colours.empty() ? ChainError(E_INVALIDARG, path, {}, u"The file holds no colour.") : S_OK;
}

class RasterColormap final : public Persisted<IRasterColormap, IColormapRange, IColormapFile, IColoursOfCodes> {
 public:
  explicit RasterColormap(std::vector<ColourEntry> colours = {}, ColoursOfCodes others = {})
      : Persisted(about), m_colours(std::move(colours)), m_coloursOfOtherCodes(std::move(others)) {}

  HRESULT get_Colors(VARIANT* out) override {
    return Guard([&] {
      // The array is of signed numbers but holds the same 32 bits, so opaque red, 0xFF0000FF,
      // appears to callers as -16776961.
      Variant colours = MakeArray(VT_I4, m_colours.size());
      std::copy(m_colours.begin(), m_colours.end(), ArrayElements<std::uint32_t>(colours, VT_I4).begin());
      return VariantCopy(out, colours);
    });
  }
  HRESULT put_Colors(const VARIANT& colours) override {
    if (!(colours.vt & VT_ARRAY)) return E_INVALIDARG;
    return Guard([&] {
      const auto elements = ArrayElements<std::uint32_t>(colours, VT_I4);
      m_colours.assign(elements.begin(), elements.end());
    });
  }
  // An empty colormap gives 0 to -1, a range that covers no value.
  HRESULT GetRange(std::int32_t* first, std::int32_t* last) override {
    RETURN_IF_FAILED(SetOut(0, first));
    return SetOut(static_cast<std::int32_t>(m_colours.size()) - 1, last);
  }
  HRESULT ReadFile(const char16_t* path) override {
    return Guard([&]() -> HRESULT {
      std::vector<std::uint32_t> colours;
      RETURN_IF_FAILED(ReadColormapFile(View(path), colours));
      m_colours = std::move(colours);
      return S_OK;
    });
  }

  const ColoursOfCodes& ColoursOfOtherCodes() const override { return m_coloursOfOtherCodes; }

  // The colours are collected apart and moved in at the end, so a bad entry leaves the colormap as
  // it was.
  HRESULT Read(const std::vector<Variant>& entries) {
    std::vector<std::uint32_t> colours;
    for (const Variant& entry : entries)
      if (const auto numbers = ElementsOf(ObjectOf<IJSONArray>(entry).Get()); !ReadEntry(numbers, colours))
        return RefuseEntry(numbers, /*path=*/{}, u"An entry");
    m_colours = std::move(colours);
    return S_OK;
  }

  void Persist(Archive& archive) override {
    if (archive.form != Archive::Json) {
      // One path serves both directions: the archive either stores this array or replaces it, and
      // the colours are then taken from it. Converting to signed numbers and back keeps the 32
      // bits.
      ComPtr<ILongArray> colours = MakeLongArray(std::vector<std::int32_t>(m_colours.begin(), m_colours.end()));
      archive(u"Colors", colours, u"ArrayOfLong");
      const auto read = ElementsOf(colours.Get());
      m_colours.assign(read.begin(), read.end());
    } else if (ComPtr<IJSONArray> entries; archive.reads) {
      if (TryGet(archive.json, u"colors", entries)) archive.Note(Read(ElementsOf(entries.Get())));
    } else {
      archive.Note(archive.json->AddValue(u"colors", Variant(WriteEntries())));
    }
  }

 private:
  ComPtr<IJSONArrayEx> WriteEntries() const {
    ComPtr<IJSONArrayEx> entries = MakeJSONArray();
    for (std::size_t value = 0; value < m_colours.size(); ++value) {
      const std::uint32_t colour = m_colours[value];
      // Reading fills such gaps with 0 again. Those after the last colour are not restored, which
      // shortens the array, but a lookup there finds no colour either way.
      if (colour == 0) continue;
      const ComPtr<IJSONArrayEx> entry = MakeJSONArray();
      entry->AddValue(Variant(static_cast<std::int32_t>(value)));
      for (const int shift : {0, 8, 16, 24})
        if (shift < 24 || colour >> shift != 255)  // alpha only if it is not opaque
          entry->AddValue(Variant(static_cast<std::int32_t>(colour >> shift & 255)));
      entries->AddValue(Variant(entry));
    }
    return entries;
  }

  std::vector<std::uint32_t> m_colours;
  ColoursOfCodes m_coloursOfOtherCodes;
};

}  // namespace

ComPtr<IRasterColormap> MakeColormap(std::vector<ColourEntry> colours, ColoursOfCodes others) {
  return Make<RasterColormap>(std::move(colours), std::move(others));
}

HRESULT LoadColormap(const String& path, ComPtr<IRasterColormap>& out) {
  const auto colormap = Make<RasterColormap>();
  RETURN_IF_FAILED(colormap->ReadFile(path.c_str()));
  out = colormap;
  return S_OK;
}

// A failed read or an invalid colour gives null instead of a colormap that lacks some classes.
static ComPtr<IRasterColormap> ColormapOfClasses(ITable& table) {
  const ColourColumns columns(table);
  std::int32_t valueField = -1;
  ComPtr<ICursor> cursor;
  if (!columns.AreComplete() || Failed(table.FindField(u"Value", &valueField)) || valueField < 0) return nullptr;
  if (Failed(table.Search(/*filter=*/nullptr, /*recycling=*/VARIANT_TRUE, &cursor))) return nullptr;
  std::vector<ColourEntry> colours, onlyEntry;  // `onlyEntry` receives the colour of a code outside the array
  ColoursOfCodes others;
  HRESULT result = S_OK;
  // The rows end with a success code other than S_OK, so a failure of the cursor can be told apart
  // after the loop.
  for (ComPtr<IRow> row; (result = cursor->Next(&row)) == S_OK;) {
    Variant value;
    std::array<std::int32_t, 3> colour;
    if (Failed(row->get_Value(valueField, &value))) return nullptr;
    const std::optional<double> code = NumberIn(value);
    if (!code || !columns.Read(*row, colour)) continue;  // e.g. a row with totals
    const bool isOutside = *code == std::trunc(*code) && (*code < 0 || *code >= mostValues);
    // A code outside the array is replaced by 0 here: ReadEntry then checks its colour and packs
    // it into the first element of `onlyEntry`, from where it goes to the map.
    if (!ReadEntry({isOutside ? Variant(0) : value, colour[0], colour[1], colour[2]}, isOutside ? onlyEntry : colours))
      return nullptr;
    // The conversion through 64 bits keeps the lower 32: -9999 stays as it is, and 3000000000
    // becomes -1294967296. ColourTable::At narrows a value in the same way, so it arrives at the
    // same key. Codes beyond these limits get no colour.
    if (isOutside && *code >= -0x1p31 && *code < 0x1p32)
      others[static_cast<std::int32_t>(static_cast<std::int64_t>(*code))] = onlyEntry.front();
  }
  if (Failed(result) || (colours.empty() && others.empty())) return nullptr;
  return MakeColormap(std::move(colours), std::move(others));
}

ComPtr<IRasterColormap> ColormapOf(const BasicRasterDataset& dataset) {
  if (const auto colormap = dataset.Colormap().Query<IRasterColormap>()) return colormap;
  const auto classes = dataset.AttributeTable().Query<ITable>();
  return classes ? ColormapOfClasses(*classes) : nullptr;
}

// Copies the contents, so later changes to the colormap do not show here. The array may be shorter
// than the range; At checks both.
ColourTable::ColourTable(IRasterColormap& colormap) {
  const Variant array = CallGetter(&colormap, &IRasterColormap::get_Colors);
  const auto elements = ArrayElements<ColourEntry>(array, VT_I4);
  colours.assign(elements.begin(), elements.end());
  if (const auto range = Query<IColormapRange>(&colormap)) range->GetRange(&first, &last);
  if (const auto codes = Query<IColoursOfCodes>(&colormap)) coloursOfOtherCodes = codes->ColoursOfOtherCodes();
}

HRESULT ToRasterColormap(IJSONArray* json, ComPtr<IRasterColormap>& out) {
  out = nullptr;
  if (!json) return E_INVALIDARG;
  return Guard([&]() -> HRESULT {
    const auto colormap = Make<RasterColormap>();
    RETURN_IF_FAILED(colormap->Read(ElementsOf(json)));
    out = colormap;
    return S_OK;
  });
}

ComPtr<IRasterColormap> ReadColormap(GDALRasterBand& band) {
  const GDALColorTable* table = band.GetColorTable();
  if (!table) return nullptr;
  return MakeColormap(ListOf(table->GetColorEntryCount(), [table](int value) {
    // Starts as zeros, since GDAL leaves the entry alone if it cannot give the colour as RGB.
    GDALColorEntry entry{};
    table->GetColorEntryAsRGB(value, &entry);
    const auto part = [](short number) { return static_cast<std::uint8_t>(number); };
    return MakeEntry(part(entry.c1), part(entry.c2), part(entry.c3), part(entry.c4));
  }));
}

void WriteColormap(IRasterColormap& colormap, GDALRasterBand& band) {
  const ColourTable colours(colormap);
  // Bands of bytes get 256 entries. Others end after the last colour of the array: with a first
  // value of 10 and 5 colours, 15 entries are written, of which the first 10 have no colour.
  const std::int64_t end = band.GetRasterDataType() == GDT_Byte ? 256 : colours.first + std::ssize(colours.colours);
  GDALColorTable table;
  for (std::int32_t value = 0; value < end; ++value) {
    const ColourEntry colour = colours.At(value);
    const auto part = [&](int shift) { return static_cast<short>(colour >> shift & 255); };
    const GDALColorEntry entry{part(0), part(8), part(16), part(24)};
    table.SetColorEntry(value, &entry);
  }
  // GDAL copies what it needs from the table, so a local one is enough.
  band.SetColorTable(&table);
}

const ClassRegistration RasterColormapClass{about.clsid, about.name, CreateObject<RasterColormap>};

}  // namespace tovi
