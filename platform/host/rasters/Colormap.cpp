#include "platform/host/rasters/Colormap.h"

#include <gdal_priv.h>

#include "platform/host/documents/Persist.h"

namespace tovi {
namespace {

constexpr std::int16_t versions[] = {1};
constexpr PersistedClass about{CLSID_RasterColormap, u"RasterColormap", versions};
constexpr std::int32_t mostValues = 1 << 16;  // of the pixel types that have colours

bool ReadEntry(const VARIANT& json, std::vector<std::uint32_t>& colours) {
  const std::vector<Variant> numbers = ElementsOf(ObjectOf<IJSONArray>(json).Get());
  std::int32_t value = 0;
  if (numbers.size() < 4 || numbers.size() > 5 || !JSONTo(numbers[0], value) || value < 0 || value >= mostValues)
    return false;
  std::uint32_t colour = numbers.size() == 4 ? 0xFF000000 : 0;
  for (std::size_t i = 1; i < numbers.size(); ++i) {
    std::int32_t part = 0;
    if (!JSONTo(numbers[i], part) || part < 0 || part > 255) return false;
    colour |= static_cast<std::uint32_t>(part) << 8 * (i - 1);
  }
  colours.resize(std::max(colours.size(), static_cast<std::size_t>(value) + 1));
  colours[static_cast<std::size_t>(value)] = colour;
  return true;
}

class RasterColormap final : public Persisted<IRasterColormap> {
 public:
  RasterColormap() : Persisted(about) {}

  HRESULT get_Colors(VARIANT* out) override {
    return Guard([&] {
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
      return S_OK;
    });
  }

  HRESULT Read(const std::vector<Variant>& entries) {
    std::vector<std::uint32_t> colours;
    for (const Variant& entry : entries)
      if (!ReadEntry(entry, colours)) return E_INVALIDARG;
    m_colours = std::move(colours);
    return S_OK;
  }

  void Persist(Archive& archive) override {
    if (archive.form != Archive::Json) {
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
      if (colour == 0) continue;
      const ComPtr<IJSONArrayEx> entry = MakeJSONArray();
      entry->AddValue(Variant(static_cast<std::int32_t>(value)));
      for (const int shift : {0, 8, 16, 24})
        if (shift < 24 || colour >> shift != 255)
          entry->AddValue(Variant(static_cast<std::int32_t>(colour >> shift & 255)));
      entries->AddValue(Variant(entry));
    }
    return entries;
  }

  std::vector<std::uint32_t> m_colours;
};

}  // namespace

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
  Variant colours = MakeArray(VT_I4, static_cast<std::size_t>(table->GetColorEntryCount()));
  int value = 0;
  for (std::uint32_t& colour : ArrayElements<std::uint32_t>(colours, VT_I4)) {
    GDALColorEntry entry{};
    table->GetColorEntryAsRGB(value++, &entry);
    for (const int part : {entry.c4, entry.c3, entry.c2, entry.c1})
      colour = colour << 8 | static_cast<std::uint8_t>(part);
  }
  const auto colormap = Make<RasterColormap>();
  colormap->put_Colors(colours);
  return colormap;
}

void WriteColormap(IRasterColormap& colormap, GDALRasterBand& band) {
  Variant colours;
  if (Failed(colormap.get_Colors(&colours))) return;
  GDALColorTable table;
  int value = 0;
  for (const std::uint32_t colour : ArrayElements<std::uint32_t>(colours, VT_I4)) {
    const auto part = [&](int shift) { return static_cast<short>(colour >> shift & 255); };
    const GDALColorEntry entry{part(0), part(8), part(16), part(24)};
    table.SetColorEntry(value++, &entry);
  }
  band.SetColorTable(&table);
}

const LayerClass RasterColormapClass{about.clsid, about.name, CreateObject<RasterColormap>};

}  // namespace tovi
