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
#include "platform/host/stored/FileProperties.h"
#include "platform/host/stored/GdalTypes.h"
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

[[noreturn]] void Refuse(const fs::path& target, HRESULT code, TextView reason) {
  throw ResultError(ChainError(code, FromUtf8(target.string()), {}, reason));
}

// Codes are never moved, and nor are the few values of small types.
bool AreMeasurements(const Raster& raster, rstPixelType type) {
  const auto isMeasured = [](const BandOf& band) { return band.dataset->About().numbers == NumberKind::Measurements; };
  return IsInteger(type) && type >= rstU8 && std::ranges::all_of(raster.view.bands, isMeasured);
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
  if (const DatasetContents earlier = ContentsOf(m_target);
      earlier.hasRows || (IsDatabase() && (earlier.tables > 0 || earlier.rasters > 1)))
    Refuse(target, E_FILE_EXISTS, u"The file holds other tables or rasters, which would all be lost.");
  m_staging.emplace(m_target, FilesToSpare(raster, FromFileName(m_target.string()), options));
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
  m_plain = PlainPixels(m_raw, m_target, grid.columns, grid.rows, raster.BandCount(), m_type, creation);
  Describe(raster, grid, options);
  if (IsPicture(m_driver)) {
    m_shades = ShadesOfAllBands(raster);
    m_highestCode = HighestCode(raster);
  }

  // JPEG changes numbers, so they cannot tell what is valid.
  const bool isPicture = IsPicture(m_driver), hasAlpha = !m_isJpeg && DescribeColors(raster);
  m_validity = Validity(raster, type,
                        {.number = !m_isJpeg,
                         .mask = m_driver == "GTiff",
                         .alpha = hasAlpha,
                         .shared = !m_standsIn && (isPicture || m_isJpeg || hasAlpha),
                         .moving = !m_standsIn && !isPicture && AreMeasurements(raster, type)});
  for (BandHistogram& histogram : m_bins) std::ranges::fill(histogram.counts, 0);
  m_histograms = m_bins;
}

// Colours count only in their usual order: who reorders the bands wants to see them so. True when readers will take the
// last band for the mask of the others.
bool RasterWriter::DescribeColors(const Raster& raster) {
  const auto has = [&](int band, GDALColorInterp color) {
    return band <= raster.BandCount() && To<String>(raster.BandProperty(c_name_ColorInterpretation, band - 1)) ==
                                             FromUtf8(GDALGetColorInterpretationName(color));
  };
  const auto state = [&](int band, GDALColorInterp color) {
    m_plain->GetRasterBand(band)->SetColorInterpretation(color);
  };
  if (has(1, GCI_RedBand) && has(2, GCI_GreenBand) && has(3, GCI_BlueBand)) {
    state(1, GCI_RedBand);
    state(2, GCI_GreenBand);
    state(3, GCI_BlueBand);
  }
  const int last = raster.BandCount();
  if (last == 1 || !has(last, GCI_AlphaBand)) return false;
  state(last, GCI_AlphaBand);
  return (last == 2 || last == 4) && (m_type == rstU8 || m_type == rstU16);
}

void RasterWriter::Describe(const Raster& raster, const Grid& grid, const SaveOptions& options) {
  double placement[] = {grid.extent.xmin, grid.CellWidth(), 0, grid.extent.ymax, 0, -grid.CellHeight()};
  const bool hasPoints = !options.standsIn && PlaceByControlPoints(raster, grid, *m_plain);
  if (!hasPoints && (options.standsIn || !IsInPixelSpace(raster))) m_plain->SetGeoTransform(placement);
  const OGRSpatialReference* const reference = hasPoints ? nullptr : OgrReference(grid.reference);
  if (reference) m_plain->SetSpatialRef(reference);
  if (m_colormap && !IsPicture(m_driver) && m_driver != "Zarr") WriteColormap(*m_colormap, *m_plain->GetRasterBand(1));
  // Without the names of its classes a raster of codes says little.
  if (raster.BandCount() == 1 && (options.standsIn || (IsInteger(m_type) && m_type == raster.view.pixelType)))
    m_attributeTable = raster.view.bands.front().dataset->AttributeTable();
  for (const auto& [name, text] : options.notes) m_plain->SetMetadataItem(ToUtf8(name).c_str(), ToUtf8(text).c_str());
  if (options.standsIn && m_type != raster.view.pixelType)
    m_plain->SetMetadataItem(ToUtf8(typeNote).c_str(), ToUtf8(PixelTypeName(raster.view.pixelType)).c_str());
  if (!IsPicture(m_driver)) WritePixelFacts(raster, *m_plain);
  // Only what says that it holds segments can be classified by them.
  if (const Variant isSegmented = raster.Property(c_name_Segmented); !IsEmpty(isSegmented))
    WriteKeyProperty(*m_plain, c_name_Segmented, isSegmented);
  if (!options.standsIn && m_driver == "GTiff") m_source = raster.view.Dataset();
  const auto keepProperties = [](GDALMajorObject& object, auto&& list) {
    for (const auto& [name, value] : Listed(list)) WriteKeyProperty(object, name, value);
  };
  if (BasicRasterDataset* dataset = raster.view.Dataset(); options.standsIn && dataset)
    keepProperties(*m_plain, [&](auto n, auto v) { return dataset->GetAllProperties(n, v); });
  for (std::int32_t i = 0; i < raster.BandCount(); ++i) {
    const BandOf& band = raster.view.bands[static_cast<std::size_t>(i)];
    GDALRasterBand* out = m_plain->GetRasterBand(i + 1);
    if (options.standsIn)
      keepProperties(*out, [&](auto n, auto v) { return band.dataset->GetAllBandProperties(band.index, n, v); });
    DescribeValues(raster, i, *out);
    // GDAL gives netCDF files a band's items, but not its unit.
    if (m_driver == "netCDF" && *out->GetUnitType()) out->SetMetadataItem("units", out->GetUnitType());
    const String name = band.dataset->BandName(band.index);
    if (name != FormatString(u"Band_%ld", i + 1)) out->SetDescription(ToUtf8(name).c_str());
    const BasicRasterDataset::Description& about = band.dataset->About();
    if (about.isComputed || about.numbers == NumberKind::Codes) NoteKind(about.numbers, m_type, *m_plain, i);
    if (about.isThematic && raster.BandCount() == 1 && IsInteger(m_type)) NoteClasses(*m_plain);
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
  part.validity = m_validity.Find(pixels);
  part.tallies.resize(m_tallies.size());
  part.histograms = m_bins;
  for (std::int32_t band = 0; band < pixels.Bands(); ++band) {
    const auto index = static_cast<std::size_t>(band);
    const BitMask counted = m_validity.Counted(pixels, band);
    if (IsReal(m_type) && !(m_validity.HasAlpha() && band == pixels.Bands() - 1))
      part.tallies[index].Add(pixels, band, counted);
    if (!m_bins.empty()) CountInto(part.histograms[index], part.tallies[index].Range(), pixels, band, counted);
  }
  m_validity.Fill(pixels, part.tallies, part.validity);
  return part;
}

void RasterWriter::Write(std::int32_t column, std::int32_t row, Part part) {
  ForgetGdalError();
  m_validity.Add(column, row, *part.pixels, std::move(part.validity), m_plain);
  m_colours.Add(part.colours);
  for (std::size_t band = 0; band < m_tallies.size(); ++band) m_tallies[band].Add(part.tallies[band]);
  for (std::size_t band = 0; band < m_histograms.size(); ++band)
    std::ranges::transform(m_histograms[band].counts, part.histograms[band].counts, m_histograms[band].counts.begin(),
                           std::plus());
}

// ---- the end

// Makes the plain pixels red, green and blue. What has no colour becomes invalid.
void RasterWriter::ShowColours() {
  const ColourTable table(*m_colormap);
  const fs::path plain = m_raw;
  m_raw += ".colours";
  PlainPixels picture(m_raw, m_target, m_plain->GetRasterXSize(), m_plain->GetRasterYSize(), 3, rstU8, PlainOptions());
  m_validity.Convert(m_plain, picture, [&](const PixelBlock& codes) {
    ComPtr<PixelBlock> colours = ColoursOf(codes, table);
    m_colours.Add(codes, *colours);
    return colours;
  });
  m_plain = std::move(picture);
  fs::remove(plain);
  m_type = rstU8;
  m_colormap = nullptr;
  m_shades = QueryMinMax(rstU8);
}

// Those whose bins do not hold all pixels are the histograms of others.
void RasterWriter::CheckHistograms() {
  for (std::size_t band = 0; band < m_histograms.size(); ++band) {
    const auto [low, high] = m_tallies[band].Range();
    BandHistogram& histogram = m_histograms[band];
    const bool holdsAll = m_tallies[band].Count() > 0 && low >= histogram.low && high <= histogram.high;
    if (!holdsAll || m_validity.LosesPixels() || m_isJpeg) histogram.counts.clear();
  }
}

// What was counted is not true of pixels that the format changes, or that a mask of all bands takes away.
void RasterWriter::StateStatistics(GDALDataset& dataset) const {
  if (m_validity.LosesPixels() || m_isJpeg) return;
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
  if (!m_validity.Settle(m_plain, m_tallies, !IsPicture(m_driver) || m_keepsCodes)) return false;
  for (int band = 1; m_validity.StatesNumber() && band <= m_plain->GetRasterCount(); ++band)
    m_plain->GetRasterBand(band)->SetNoDataValue(*m_validity.Number());
  CheckHistograms();
  if (m_source) WriteRadarProperties(*m_source, *m_plain);  // at the end, as GDAL would write it twice otherwise
  StateStatistics(*m_plain);
  if (WritesTargetItself()) KeepTables(*m_plain);
  m_plain->FlushCache(true);
  m_plain.Close();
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
