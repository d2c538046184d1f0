#include "platform/pelmora/writing/RasterWriter.h"

#include <cpl_conv.h>
#include <gdal_priv.h>

#include <algorithm>
#include <bit>
#include <cmath>
#include <cstring>

#include "platform/host/gdal/CheckedFiles.h"
#include "platform/host/gdal/DatasetFiles.h"
#include "platform/host/gdal/GdalSetup.h"
#include "platform/host/geometry/Transforms.h"
#include "platform/host/pixels/PixelRows.h"
#include "platform/host/products/PixelFacts.h"
#include "platform/host/products/RadarFacts.h"
#include "platform/host/rasters/BandSummaries.h"
#include "platform/host/rasters/Colormap.h"
#include "platform/host/rasters/StatisticsLists.h"
#include "platform/host/stored/AttributeTable.h"
#include "platform/host/stored/GdalTypes.h"
#include "platform/host/stored/KeyProperties.h"
#include "platform/host/stored/StoredStatistics.h"
#include "platform/host/tables/TableFile.h"
#include "platform/pelmora/kernels/BandUnits.h"
#include "platform/runtime/FileNames.h"
#include "platform/runtime/Files.h"
#include "platform/vorlish/BandMeaning.h"
#include "platform/vorlish/Names.h"

namespace tovi {
namespace {

namespace fs = std::filesystem;

constexpr std::int32_t tileSize = 256;

[[noreturn]] void Refuse(const fs::path& target, HRESULT code, TextView reason) {
  throw ResultError(ChainError(code, FromUtf8(target.string()), {}, reason));
}

// The number that invalid pixels are written as: the raster's NoData, when all bands share one that the type can hold.
// Else floating types have NaN, which readers take for NoData anyway; in integers each value may be meant, and the
// validity goes into a mask. A type wider than the raster's has room below its values. GDAL takes every complex number
// for missing whose real part is NoData, so these have a mask too.
std::optional<double> NoDataOfFile(const RasterView& view, rstPixelType type) {
  if (IsComplex(type)) return std::nullopt;
  const auto [low, high] = QueryMinMax(type);
  std::optional<double> otherwise;
  if (IsFloating(type)) otherwise = std::numeric_limits<double>::quiet_NaN();
  else if (type != view.pixelType) otherwise = low;
  double noData = 0, other = 0;
  if (type != view.pixelType || !NoDataOfBand(view.noData, 0, noData)) return otherwise;
  for (std::int32_t band = 1; band < std::ssize(view.bands); ++band)
    if (!NoDataOfBand(view.noData, band, other) || other != noData) return otherwise;
  const bool fits = noData >= low && noData <= high && (IsFloating(type) || noData == std::trunc(noData));
  return fits ? noData : otherwise;
}

ComPtr<IRasterColormap> ColormapOf(const Raster& raster, rstPixelType type) {
  return raster.BandCount() == 1 && IsReal(type) ? ColormapOf(*raster.view.bands.front().dataset) : nullptr;
}

bool AreEqual(const PixelRange& a, const PixelRange& b) { return a.low == b.low && a.high == b.high; }

// The values that a band shows as black and as white: those that it states, else those of a type for pictures, in
// whatever type it is read. Codes in few bits are the same in bytes.
std::optional<PixelRange> ShadesOfBand(const Raster& raster, std::int32_t band) {
  const Variant black = raster.BandProperty(c_name_BlackValue, band);
  const Variant white = raster.BandProperty(c_name_WhiteValue, band);
  if (IsNumeric(white)) return PixelRange{IsNumeric(black) ? To<double>(black) : 0, To<double>(white)};
  const BasicRasterDataset::Description& about = raster.view.bands[static_cast<std::size_t>(band)].dataset->About();
  const rstPixelType type = std::min(raster.view.pixelType, about.pixelType);
  if (type > rstU8) return std::nullopt;
  return QueryMinMax(about.numbers == NumberKind::Codes ? rstU8 : type);
}

// Colours keep their balance only when all bands are shown alike.
std::optional<PixelRange> ShadesOfAllBands(const Raster& raster) {
  const std::optional<PixelRange> first = ShadesOfBand(raster, 0);
  for (std::int32_t band = 1; first && band < raster.BandCount(); ++band)
    if (const auto other = ShadesOfBand(raster, band); !other || !AreEqual(*first, *other)) return std::nullopt;
  return first;
}

// Up to which highest value the bytes of a raster are codes and no shades. Few rasters say that they hold classes, so
// numbers that four bits would hold are taken for codes: as shades, all of them are black to the eye.
double HighestCode(const Raster& raster) {
  const std::optional<PixelRange> shades = ShadesOfBand(raster, 0);
  const bool areShades = IsNumeric(raster.BandProperty(c_name_BlackValue, 0)) || (shades && shades->high < 255);
  if (raster.BandCount() != 1 || areShades) return 0;
  return QueryMinMax(raster.view.bands.front().dataset->About().isThematic ? rstU8 : rstU4).high;
}

// Whether the coordinates are still the columns and rows of a file without a place on the map. A function may have
// given it one since.
bool IsInPixelSpace(const Raster& raster) {
  if (IsRealTransform(raster.view.transform) || IsEmpty(raster.BandProperty(c_name_IsUnplaced, 0))) return false;
  const Grid& native = raster.view.bands.front().dataset->About().native;
  const auto isBetweenCentres = [](double edge) { return edge - std::floor(edge) == 0.5; };
  return native.CellWidth() == 1 && native.CellHeight() == 1 && isBetweenCentres(native.extent.xmin) &&
         isBetweenCentres(native.extent.ymax);
}

// An image that is written as a sensor saw it keeps the points by which it is placed on the map. False for any other.
bool PlaceByControlPoints(const Raster& raster, const Grid& grid, GDALDataset& file) {
  const BasicRasterDataset* const dataset = raster.view.transform ? nullptr : raster.view.Dataset();
  IGeodataXform* const placed = dataset ? dataset->About().transform.Get() : nullptr;
  const auto fitted = Unwrapped(placed).Query<IControlPointXform>();
  std::vector<WKSPoint> native, map;
  std::int32_t order = 0;
  if (!fitted || Failed(fitted->GetControlPoints(native, map, order))) return false;
  std::vector<GDAL_GCP> points(native.size());
  for (std::size_t i = 0; i < points.size(); ++i) {
    points[i].pszId = points[i].pszInfo = const_cast<char*>("");
    points[i].dfGCPPixel = (native[i].x - grid.extent.xmin) / grid.CellWidth();
    points[i].dfGCPLine = (grid.extent.ymax - native[i].y) / grid.CellHeight();
    points[i].dfGCPX = map[i].x;
    points[i].dfGCPY = map[i].y;
  }
  KeepPixelSpace(grid.extent, file);
  return file.SetGCPs(static_cast<int>(points.size()), points.data(), OgrReference(MapReferenceOf(placed))) == CE_None;
}

void DescribeValues(const Raster& raster, std::int32_t band, GDALRasterBand& out) {
  if (const Variant stated = raster.BandProperty(c_name_ValueScale, band); !IsEmpty(stated)) {
    const auto scale = To<double>(stated), offset = To<double>(raster.BandProperty(c_name_ValueOffset, band));
    if (scale != 1 || offset != 0) {
      out.SetScale(scale);
      out.SetOffset(offset);
    }
  }
  if (const String unit = UnitOfBand(raster, band); !unit.empty()) out.SetUnitType(ToUtf8(unit).c_str());
}

// Whether a valid pixel of the band has this value, which stands for invalid ones.
bool IsTaken(const PixelBlock& block, std::int32_t band, double value) {
  const BitMask mask = block.Mask(band);
  bool isTaken = false;
  VisitPixelType(block.Type(), [&](auto tag) {
    using Number = decltype(tag);
    const auto wanted = StoreValue<Number>(value, Store::RoundClamp);
    const Number* const pixels = block.Pixels<Number>(band);
    for (std::int64_t i = 0; i < block.Count() && !isTaken; ++i) isTaken = pixels[i] == wanted && mask.IsValid(i);
  });
  return isTaken;
}

void FillInvalid(PixelBlock& block, double value) {
  VisitPixelType(RealPixelType(block.Type()), [&](auto tag) {
    using Number = decltype(tag);
    const auto number = StoreValue<Number>(value, Store::RoundClamp);
    const std::int64_t parts = IsComplex(block.Type()) ? 2 : 1;
    for (std::int32_t band = 0; band < block.Bands(); ++band) {
      const BitMask mask = block.Mask(band);
      Number* pixel = block.Pixels<Number>(band);
      for (std::int64_t i = 0; i < block.Count(); ++i, pixel += parts)
        if (!mask.IsValid(i)) {
          pixel[0] = number;
          if (parts == 2) pixel[1] = 0;
        }
    }
  });
}

// Invalid pixels are written as 0, which in an alpha band is transparent. True when pixels are lost that are invalid in
// some bands only.
bool FoldIntoAlpha(PixelBlock& block) {
  const std::int32_t last = block.Bands() - 1;
  BitMask alpha = block.Mask(last);
  for (std::int32_t band = 0; band < last; ++band) alpha.Intersect(block.Mask(band));
  for (std::int32_t band = 0; band < last; ++band)
    if (block.Mask(band).CountValidBits() != alpha.CountValidBits()) return true;
  return false;
}

// A block's pixels, which have this range, by the bins of a histogram; nothing when some lie outside.
void CountInto(BandHistogram& histogram, const PixelRange& range, const PixelBlock& block, std::int32_t band,
               const BitMask& counted) {
  if (histogram.counts.empty() || range.low < histogram.low || range.high > histogram.high) return;
  HistogramBins bins(histogram);
  double numbers[runLength];
  for (std::int64_t first = 0; first < block.Count(); first += runLength)
    bins.Add(numbers, GatherNumbers(block, band, counted, first, std::min(runLength, block.Count() - first), numbers));
}

// The colour of each value; what has none is invalid.
ComPtr<PixelBlock> ColoursOf(const PixelBlock& codes, const ColourTable& table) {
  const auto colours = PixelBlock::Create(codes.Width(), codes.Height(), 3, rstU8);
  std::uint8_t *const red = colours->Pixels(0), *const green = colours->Pixels(1), *const blue = colours->Pixels(2);
  BitMask mask = colours->Mask(0);
  mask.Copy(codes.Mask(0), 0, 0, 0, 0, codes.Width(), codes.Height());
  VisitPixelType(codes.Type(), [&](auto tag) {
    const auto* const values = codes.Pixels<decltype(tag)>(0);
    for (std::int64_t i = 0; i < codes.Count(); ++i) {
      const ColourEntry colour =
          mask.IsValid(i) ? table.At(StoreValue<std::int32_t>(static_cast<double>(values[i]), Store::RoundClamp))
                          : noColour;
      if (AlphaOf(colour) == 0) mask.SetInvalid(i);
      red[i] = RedOf(colour);
      green[i] = GreenOf(colour);
      blue[i] = BlueOf(colour);
    }
  });
  for (const std::int32_t band : {1, 2}) colours->Mask(band).Copy(mask, 0, 0, 0, 0, codes.Width(), codes.Height());
  return colours;
}

String WhyNoFormat(const fs::path& target) {
  const String name = FromFileName(target.string());
  if (fs::is_directory(target)) return u"This is a folder. Name a file in it.";
  if (!target.has_extension()) return u"The extension of a format is missing, like .tif or .png.";
  if (IsFeatureFormat(name))
    return u"This format holds shapes, and the function makes pixels. P2V makes points or polygons of them, and "
           u"gdal_contour lines of heights.";
  return u"GDAL writes no rasters with this extension. Take one like .tif or .png.";
}

CPLStringList PlainOptions() {
  CPLStringList options;
  options.SetNameValue("TILED", "YES");
  options.SetNameValue("INTERLEAVE", "BAND");
  options.SetNameValue("BIGTIFF", "IF_SAFER");
  options.SetNameValue("ALPHA", "NO");  // GDAL takes the last of four bands of bytes for one
  // GDAL would put off tiles of zeros until the file closes, and then fill them with the NoData that was set meanwhile.
  options.SetNameValue("@WRITE_EMPTY_TILES_SYNCHRONOUSLY", "YES");
  return options;
}

}  // namespace

void RasterWriter::Close::operator()(GDALDataset* dataset) const { GDALClose(GDALDataset::ToHandle(dataset)); }

void RasterWriter::Fail() const { throw ResultError(ChainGdalError(FromUtf8(m_target.string()))); }

RasterWriter::RasterWriter(const fs::path& target, const Raster& raster, rstPixelType type, const Grid& grid,
                           const SaveOptions& options)
    : m_target(fs::absolute(target)),
      m_driver(DriverFor(options.format, target)),
      m_type(type),
      m_colormap(ColormapOf(raster, type)),
      m_standsIn(options.standsIn),
      m_tallies(static_cast<std::size_t>(raster.BandCount())) {
  ForgetGdalError();
  if (m_driver.empty()) Refuse(target, E_NOTIMPL, WhyNoFormat(m_target));
  if (!KeepsColours(m_driver, m_type)) {
    if (m_colormap && raster.view.bands.front().dataset->Colormap()) m_lostColours.emplace(*m_colormap);
    m_colormap = nullptr;
  }
  if (GdalType(m_type) == GDT_Unknown)
    Refuse(target, E_PIXEL_TYPE,
           u"Files hold no pixels of this type. An output with the extension \"zfr\" keeps what computes them.");
  // Some formats are folders, and replace an earlier one with all that it holds.
  if (const char* const only[] = {m_driver.c_str(), nullptr};
      fs::is_directory(m_target) && !GDALIdentifyDriverEx(m_target.c_str(), GDAL_OF_RASTER, only, nullptr))
    Refuse(target, E_FILE_EXISTS, u"This is a folder, and all that it holds would be lost.");
  if (const DatasetContents earlier = ContentsOf(m_target); earlier.tables > 0 || (IsDatabase() && earlier.rasters > 1))
    Refuse(target, E_FILE_EXISTS, u"The file holds other tables or rasters, which would all be lost.");
  m_staging.emplace(m_target, options.spared);
  m_raw = m_staging->File() += ".plain";

  const bool compresses = options.compression != Compression::None && m_driver == "GTiff" && !IsComplex(m_type);
  CPLStringList creation = PlainOptions();
  // GDAL also takes three for a photograph, which suits most results, but not a file that said otherwise.
  if (To<String>(raster.BandProperty(c_name_ColorInterpretation, 0)) == u"Gray" && !m_colormap)
    creation.SetNameValue("PHOTOMETRIC", "MINISBLACK");
  // JPEG stores only bytes and alters them, so validity goes into a mask.
  m_isJpeg = compresses && options.compression == Compression::Jpeg && m_type == rstU8 && !m_colormap;
  if (m_isJpeg) {
    creation.SetNameValue("COMPRESS", "JPEG");
    creation.SetNameValue("JPEG_QUALITY", CPLSPrintf("%d", std::clamp(options.quality, 1, 100)));
  } else if (compresses) {
    creation.SetNameValue("COMPRESS", "DEFLATE");
    creation.SetNameValue("PREDICTOR", IsFloating(m_type) ? "3" : m_type < rstU8 ? "1" : "2");
  }
  if (m_type == rstS8) creation.SetNameValue("PIXELTYPE", "SIGNEDBYTE");
  if (m_type < rstU8) creation.SetNameValue("NBITS", m_type == rstU1 ? "1" : m_type == rstU2 ? "2" : "4");
  PlanStorage(options, creation);
  m_dataset = CreatePlain(grid.columns, grid.rows, raster.BandCount(), m_type, creation);
  Describe(raster, grid, options);
  if (IsPicture(m_driver)) {
    m_shades = ShadesOfAllBands(raster);
    m_highestCode = HighestCode(raster);
  }

  // JPEG changes numbers, so they cannot tell what is valid.
  if (!m_isJpeg) m_noData = m_firstNoData = NoDataOfFile(raster.view, type);
  double own = 0;
  m_keepsNoData = m_noData && NoDataOfBand(raster.view.noData, 0, own) && IsEqual(Variant(own), Variant(*m_noData)) &&
                  type == raster.view.pixelType;
  if (!m_isJpeg) DescribeColors(raster);
  for (BandHistogram& histogram : m_bins) std::ranges::fill(histogram.counts, 0);
  m_histograms = m_bins;
}

RasterWriter::GdalFile RasterWriter::CreatePlain(int columns, int rows, int bands, rstPixelType type,
                                                 const CPLStringList& options) const {
  GDALDriver* const tiff = GetGDALDriverManager()->GetDriverByName("GTiff");
  GdalFile created(tiff->Create(CheckedPath(m_raw).c_str(), columns, rows, bands, GdalType(type),
                                const_cast<CPLStringList&>(options).List()));
  if (!created) Fail();
  return created;
}

// Colours count only in their usual order: who reorders the bands wants to see them so.
void RasterWriter::DescribeColors(const Raster& raster) {
  const auto has = [&](int band, GDALColorInterp color) {
    return band <= raster.BandCount() && To<String>(raster.BandProperty(c_name_ColorInterpretation, band - 1)) ==
                                             FromUtf8(GDALGetColorInterpretationName(color));
  };
  const auto state = [&](int band, GDALColorInterp color) {
    m_dataset->GetRasterBand(band)->SetColorInterpretation(color);
  };
  if (has(1, GCI_RedBand) && has(2, GCI_GreenBand) && has(3, GCI_BlueBand)) {
    state(1, GCI_RedBand);
    state(2, GCI_GreenBand);
    state(3, GCI_BlueBand);
  }
  const int last = raster.BandCount();
  if (last == 1 || !has(last, GCI_AlphaBand)) return;
  state(last, GCI_AlphaBand);
  m_hasAlpha = !m_noData && (last == 2 || last == 4) && (m_type == rstU8 || m_type == rstU16);  // as readers take it
}

void RasterWriter::Describe(const Raster& raster, const Grid& grid, const SaveOptions& options) {
  double placement[] = {grid.extent.xmin, grid.CellWidth(), 0, grid.extent.ymax, 0, -grid.CellHeight()};
  const bool hasPoints = !options.standsIn && PlaceByControlPoints(raster, grid, *m_dataset);
  if (!hasPoints && (options.standsIn || !IsInPixelSpace(raster))) m_dataset->SetGeoTransform(placement);
  const OGRSpatialReference* const reference = hasPoints ? nullptr : OgrReference(grid.reference);
  if (reference) m_dataset->SetSpatialRef(reference);
  if (m_colormap && !IsPicture(m_driver) && m_driver != "Zarr")
    WriteColormap(*m_colormap, *m_dataset->GetRasterBand(1));
  // Without the names of its classes a raster of codes says little.
  if (raster.BandCount() == 1 && (options.standsIn || (IsInteger(m_type) && m_type == raster.view.pixelType)))
    m_attributeTable = raster.view.bands.front().dataset->AttributeTable();
  for (const auto& [name, text] : options.notes) m_dataset->SetMetadataItem(ToUtf8(name).c_str(), ToUtf8(text).c_str());
  if (options.standsIn && m_type != raster.view.pixelType)
    m_dataset->SetMetadataItem(ToUtf8(typeNote).c_str(), ToUtf8(PixelTypeName(raster.view.pixelType)).c_str());
  if (!IsPicture(m_driver)) WritePixelFacts(raster, *m_dataset);
  // Only what says that it holds segments can be classified by them.
  if (const Variant isSegmented = raster.Property(c_name_Segmented); !IsEmpty(isSegmented))
    WriteKeyProperty(*m_dataset, c_name_Segmented, isSegmented);
  if (!options.standsIn && m_driver == "GTiff") m_source = raster.view.Dataset();
  ComPtr<IStringArray> names;
  ComPtr<IVariantArray> values;
  const auto keepProperties = [&](GDALMajorObject& object) {
    for (const auto& [name, value] : ValuesOf(names, values)) WriteKeyProperty(object, name, value);
  };
  if (BasicRasterDataset* dataset = raster.view.Dataset();
      options.standsIn && dataset && dataset->GetAllProperties(&names, &values) == S_OK)
    keepProperties(*m_dataset);
  for (std::int32_t i = 0; i < raster.BandCount(); ++i) {
    const BandOf& band = raster.view.bands[static_cast<std::size_t>(i)];
    GDALRasterBand* out = m_dataset->GetRasterBand(i + 1);
    if (options.standsIn && band.dataset->GetAllBandProperties(band.index, &names, &values) == S_OK)
      keepProperties(*out);
    DescribeValues(raster, i, *out);
    // GDAL gives netCDF files a band's items, but not its unit.
    if (m_driver == "netCDF" && *out->GetUnitType()) out->SetMetadataItem("units", out->GetUnitType());
    const String name = band.dataset->BandName(band.index);
    if (name != FormatString(u"Band_%ld", i + 1)) out->SetDescription(ToUtf8(name).c_str());
    const BasicRasterDataset::Description& about = band.dataset->About();
    if (about.isComputed || about.numbers == NumberKind::Codes) NoteKind(about.numbers, m_type, *m_dataset, i);
    if (about.isThematic && raster.BandCount() == 1 && IsInteger(m_type)) NoteClasses(*m_dataset);
    // A stand-in has the histogram's bins, and counts anew.
    if (options.standsIn) m_bins.push_back(RecordOf(band.dataset->Histogram(band.index).Get()));
  }
}

void RasterWriter::KeepTables(GDALDataset& dataset) const {
  const auto table = m_attributeTable.Query<ITable>();
  const HRESULT kept = table ? WriteAttributeTable(*table, *dataset.GetRasterBand(1)) : S_OK;
  if (Failed(kept) && m_driver == "GTiff") throw ResultError(kept);
  if (Failed(kept)) ForgetGdalError();  // some formats have no place for it, or only for colours
  for (int band = 0; const BandHistogram& histogram : m_histograms) {
    ++band;
    if (!histogram.counts.empty()) WriteHistogram(*MakeHistogram(histogram), *dataset.GetRasterBand(band));
  }
}

// ---- blocks

RasterWriter::Part RasterWriter::Prepare(PixelBlock& block) const {
  Part part;
  part.pixels = IsPicture(m_driver) && IsComplex(block.Type()) ? Amplitudes(block) : ComPtr<PixelBlock>(&block);
  if (part.pixels->Type() != m_type) {
    const ComPtr<PixelBlock> source = part.pixels;
    part.pixels = PixelBlock::ForReading(block.Width(), block.Height(), block.Bands(), m_type);
    if (const HRESULT result = tovi::Convert(*source, *part.pixels); Failed(result)) throw ResultError(result);
  }
  PixelBlock& pixels = *part.pixels;
  if (m_lostColours) part.colours.Add(pixels, *ColoursOf(pixels, *m_lostColours));
  for (std::int32_t band = 0; band < pixels.Bands(); ++band)
    part.hasInvalid = part.hasInvalid || !pixels.Mask(band).AllValid();
  for (std::int32_t band = 0; band < pixels.Bands(); ++band)
    part.hasValid = part.hasValid || !part.hasInvalid || pixels.Mask(band).AnyValid();
  const std::int32_t last = pixels.Bands() - 1;
  if (m_hasAlpha) {
    part.losesPixels = part.hasInvalid && FoldIntoAlpha(pixels);
    MaskValue(pixels, last, 0, true, false);
  } else if (!m_firstNoData && part.hasInvalid) {
    part.masks = PackedMasks(pixels);
  }
  part.tallies.resize(m_tallies.size());
  part.histograms = m_bins;
  for (std::int32_t band = 0; band <= last; ++band) {
    const auto index = static_cast<std::size_t>(band);
    Tally& tally = part.tallies[index];
    const BitMask counted = pixels.Mask(m_hasAlpha ? last : band);  // transparent pixels show nothing
    if (IsReal(m_type) && !(m_hasAlpha && band == last)) tally.Add(pixels, band, counted);
    if (!m_bins.empty()) CountInto(part.histograms[index], tally.Range(), pixels, band, counted);
    if (!m_firstNoData || std::isnan(*m_firstNoData)) continue;
    const auto [low, high] = tally.Range();
    const double number = m_type == rstF32 ? static_cast<float>(*m_firstNoData) : *m_firstNoData;
    part.takesNoData = part.takesNoData || (number >= low && number <= high && IsTaken(pixels, band, number));
  }
  if (part.hasInvalid) FillInvalid(pixels, m_firstNoData.value_or(0));
  return part;
}

void RasterWriter::Write(std::int32_t column, std::int32_t row, Part part) {
  ForgetGdalError();
  if (part.takesNoData && !m_gaveUpNoData) GiveUpNoData();
  const PixelBlock& block = *part.pixels;
  if (part.hasInvalid && m_gaveUpNoData) {
    if (m_noData) FillInvalid(*part.pixels, *m_noData);
    else part.masks = PackedMasks(block);
  }
  m_masksDiffer = m_masksDiffer || part.masks.Differ();
  WritePixels(*m_dataset, column, row, block);
  m_anyInvalid = m_anyInvalid || part.hasInvalid;
  m_anyValid = m_anyValid || part.hasValid;
  m_losesPixels = m_losesPixels || part.losesPixels;
  m_colours.Add(part.colours);
  for (std::size_t band = 0; band < m_tallies.size(); ++band) m_tallies[band].Add(part.tallies[band]);
  for (std::size_t band = 0; band < m_histograms.size(); ++band)
    std::ranges::transform(m_histograms[band].counts, part.histograms[band].counts, m_histograms[band].counts.begin(),
                           std::plus());
  m_written.push_back({column, row, block.Width(), block.Height(), part.hasInvalid, std::move(part.masks)});
}

// Whole tiles go past GDAL's block cache.
void RasterWriter::WritePixels(GDALDataset& file, std::int32_t column, std::int32_t row, const PixelBlock& block) {
  const std::size_t size = block.BytesPerPixel();
  m_tile.resize(size * tileSize * tileSize);
  for (std::int32_t band = 0; band < block.Bands(); ++band)
    for (std::int32_t x = 0; x < block.Width(); x += tileSize)
      for (std::int32_t y = 0; y < block.Height(); y += tileSize) {
        const std::int32_t width = std::min(tileSize, block.Width() - x),
                           height = std::min(tileSize, block.Height() - y);
        for (std::int32_t r = 0; r < height; ++r)
          std::memcpy(m_tile.data() + static_cast<std::size_t>(r) * tileSize * size,
                      block.Pixels(band) + (static_cast<std::size_t>(y + r) * static_cast<std::size_t>(block.Width()) +
                                            static_cast<std::size_t>(x)) *
                                               size,
                      static_cast<std::size_t>(width) * size);
        if (file.GetRasterBand(band + 1)->WriteBlock((column + x) / tileSize, (row + y) / tileSize, m_tile.data()) !=
            CE_None)
          Fail();
      }
  if (HasGdalError()) Fail();  // not every failing write fails the call
}

// ---- validity

// The pixels as they are in the file, with the validity that they had when they were written.
ComPtr<PixelBlock> RasterWriter::Reread(const Written& part) const {
  auto block = PixelBlock::Create(part.width, part.height, m_dataset->GetRasterCount(), m_type);
  for (std::int32_t band = 0; band < block->Bands(); ++band) {
    if (m_dataset->GetRasterBand(band + 1)->RasterIO(GF_Read, part.column, part.row, part.width, part.height,
                                                     block->Pixels(band), part.width, part.height, GdalType(m_type), 0,
                                                     0, nullptr) != CE_None)
      Fail();
    if (part.hasInvalid && part.masks.IsEmpty()) MaskValue(*block, band, *m_noData, true, false);
  }
  if (!part.masks.IsEmpty()) part.masks.Restore(*block);
  return block;
}

// Until now, exactly the invalid pixels have the number.
void RasterWriter::GiveUpNoData() {
  const bool hasNaN = IsFloating(m_type);
  constexpr double nan = std::numeric_limits<double>::quiet_NaN();
  for (Written& part : m_written) {
    if (!part.hasInvalid) continue;
    const ComPtr<PixelBlock> block = Reread(part);
    if (hasNaN) {
      FillInvalid(*block, nan);
      WritePixels(*m_dataset, part.column, part.row, *block);
    } else {
      part.masks = PackedMasks(*block);
      m_masksDiffer = m_masksDiffer || part.masks.Differ();
    }
  }
  m_gaveUpNoData = true;
  m_noData = hasNaN ? std::optional(nan) : std::nullopt;
  m_keepsNoData = false;
}

// A number that no valid pixel has; none where that cannot be found out soon.
std::optional<double> RasterWriter::FindFreeNumber() const {
  if (!IsInteger(m_type)) return std::nullopt;
  const PixelRange all = QueryMinMax(m_type);
  PixelRange used = Tally().Range();
  for (const Tally& tally : m_tallies)
    used = {std::min(used.low, tally.Range().low), std::max(used.high, tally.Range().high)};
  const bool isSigned = all.low < 0;
  if (isSigned && used.low > all.low) return all.low;
  if (used.high < all.high) return all.high;
  if (used.low > all.low) return all.low;
  if (PixelSize(m_type) > 2) return std::nullopt;

  const auto lowest = static_cast<std::int32_t>(all.low);
  std::vector<bool> isUsed(std::size_t{1} << 8 * PixelSize(m_type));
  for (const Written& part : m_written) {
    const ComPtr<PixelBlock> block = Reread(part);
    for (std::int32_t band = 0; band < block->Bands(); ++band)
      VisitPixelType(m_type, [&](auto tag) {
        const auto* const pixels = block->Pixels<decltype(tag)>(band);
        const BitMask mask = block->Mask(band);
        for (std::int64_t i = 0; i < block->Count(); ++i)
          if (mask.IsValid(i)) isUsed[static_cast<std::size_t>(static_cast<std::int64_t>(pixels[i]) - lowest)] = true;
      });
  }
  for (auto number = static_cast<std::int32_t>(all.high); number >= lowest; --number)
    if (!isUsed[static_cast<std::size_t>(number - lowest)]) return number;
  return std::nullopt;
}

// Looks for a free number after 1, 2, 4, 8 … parts: most often all are taken from the first on.
bool RasterWriter::IsHopeless() const {
  if (!m_standsIn) return false;
  return m_losesPixels || (m_masksDiffer && std::has_single_bit(m_written.size()) && (m_isJpeg || !FindFreeNumber()));
}

// A mask is the same for all bands, and few formats have one. A number says more, if one is free.
void RasterWriter::SettleValidity() {
  if (!HasMask() || m_hasAlpha) return;
  if (!m_isJpeg && (!IsPicture(m_driver) || m_keepsCodes) && (m_masksDiffer || m_driver != "GTiff"))
    if (const std::optional<double> number = FindFreeNumber()) {
      for (const Written& part : m_written) {
        if (!part.hasInvalid) continue;
        const ComPtr<PixelBlock> block = Reread(part);
        FillInvalid(*block, *number);
        WritePixels(*m_dataset, part.column, part.row, *block);
      }
      m_noData = number;
      return;
    }
  m_losesPixels = m_masksDiffer;
  WriteMask();
}

void RasterWriter::WriteMask() {
  const CPLConfigOptionSetter internal("GDAL_TIFF_INTERNAL_MASK", "YES", false);
  if (m_dataset->CreateMaskBand(GMF_PER_DATASET) != CE_None) Fail();
  GDALRasterBand* const band = m_dataset->GetRasterBand(1)->GetMaskBand();
  for (const Written& part : m_written) {
    std::vector<std::uint8_t> bits;
    if (part.hasInvalid) bits = part.masks.Common(std::int64_t{part.width} * part.height);
    const BitMask mask(bits.data(), part.width, part.height);
    for (std::int32_t x = 0; x < part.width; x += tileSize)
      for (std::int32_t y = 0; y < part.height; y += tileSize) {
        m_tile.assign(std::size_t{tileSize} * tileSize, 255);
        const std::int32_t columns = std::min(tileSize, part.width - x), rows = std::min(tileSize, part.height - y);
        for (std::int32_t r = 0; r < rows && part.hasInvalid; ++r) {
          const std::int64_t first = std::int64_t{y + r} * part.width + x;
          std::uint8_t* const out = m_tile.data() + std::int64_t{r} * tileSize;
          for (std::int32_t c = 0; c < columns; ++c) out[c] = mask.IsValid(first + c) ? 255 : 0;
        }
        if (band->WriteBlock((part.column + x) / tileSize, (part.row + y) / tileSize, m_tile.data()) != CE_None) Fail();
      }
  }
}

// ---- the end

// Makes the plain pixels red, green and blue. What has no colour becomes invalid.
void RasterWriter::ShowColours() {
  const ColourTable table(*m_colormap);
  const fs::path plain = m_raw;
  m_raw += ".colours";
  GdalFile picture = CreatePlain(m_dataset->GetRasterXSize(), m_dataset->GetRasterYSize(), 3, rstU8, PlainOptions());
  for (Written& part : m_written) {
    const ComPtr<PixelBlock> codes = Reread(part), block = ColoursOf(*codes, table);
    m_colours.Add(*codes, *block);
    part.hasInvalid = !block->Mask(0).AllValid();
    part.masks = part.hasInvalid ? PackedMasks(*block) : PackedMasks();
    m_anyInvalid = m_anyInvalid || part.hasInvalid;
    WritePixels(*picture, part.column, part.row, *block);
  }
  m_dataset = std::move(picture);
  fs::remove(plain);
  m_type = rstU8;
  m_colormap = nullptr;
  m_noData = std::nullopt;
  m_shades = QueryMinMax(rstU8);
}

// Those whose bins do not hold all pixels are the histograms of others.
void RasterWriter::CheckHistograms() {
  for (std::size_t band = 0; band < m_histograms.size(); ++band) {
    const auto [low, high] = m_tallies[band].Range();
    BandHistogram& histogram = m_histograms[band];
    const bool holdsAll = m_tallies[band].Count() > 0 && low >= histogram.low && high <= histogram.high;
    if (!holdsAll || m_losesPixels || !KeepsNumbers()) histogram.counts.clear();
  }
}

// What was counted is not true of pixels that the format changes, or that a mask of all bands takes away.
void RasterWriter::StateStatistics(GDALDataset& dataset) const {
  if (m_losesPixels || !KeepsNumbers()) return;
  for (int band = 0; const Tally& tally : m_tallies) {
    GDALRasterBand& out = *dataset.GetRasterBand(++band);
    const BandStatistics counted = tally.Summarise();
    if (counted.isValid && !out.GetMetadataItem("STATISTICS_MEAN"))
      out.SetStatistics(counted.minimum, counted.maximum, counted.mean, counted.standardDeviation);
  }
}

bool RasterWriter::Finish() {
  ForgetGdalError();
  if (IsPicture(m_driver)) SettleShades();
  if (ShowsColours()) ShowColours();
  SettleValidity();
  if (m_standsIn && m_losesPixels) return false;
  for (int band = 1; (m_anyInvalid || m_keepsNoData) && m_noData && band <= m_dataset->GetRasterCount(); ++band)
    m_dataset->GetRasterBand(band)->SetNoDataValue(*m_noData);
  CheckHistograms();
  if (m_source) WriteRadarProperties(*m_source, *m_dataset);  // at the end, as GDAL would write it twice otherwise
  StateStatistics(*m_dataset);
  if (WritesTargetItself()) KeepTables(*m_dataset);
  m_dataset->FlushCache(true);
  m_dataset.reset();  // writes the file's directory
  if (HasGdalError()) Fail();
  if (WritesTargetItself()) {
    fs::rename(m_raw, m_staging->File());
    // What the format itself has no place for.
    if (const fs::path side = fs::path(m_raw) += ".aux.xml"; fs::exists(side))
      fs::rename(side, m_staging->File() += ".aux.xml");
  } else if (!Convert()) {
    return false;
  }
  m_staging->Deliver();
  return true;
}

}  // namespace tovi
