#include "platform/toolkit/writing/Conversion.h"

#include <cpl_conv.h>
#include <cpl_minixml.h>
#include <gdal_priv.h>
#include <gdal_utils.h>

#include "platform/host/gdal/Cancelling.h"
#include "platform/host/gdal/CheckedFiles.h"
#include "platform/host/gdal/GdalSetup.h"
#include "platform/host/gdal/Subdatasets.h"
#include "platform/host/pixels/PixelRows.h"
#include "platform/host/rasters/DatasetInterfaces.h"
#include "platform/host/stored/FileProperties.h"
#include "platform/runtime/FileNames.h"

namespace tovi {
namespace {

namespace fs = std::filesystem;

// Stores each band as an array in the folder. GDAL reads arrays one by one, and they cannot have colours, tables or
// histograms. So a VRT file in the folder combines the bands, and contains this information.
bool ConvertToChunks(WrittenPixels& pixels, const RasterDescription& description, const CPLStringList& creationOptions,
                     const fs::path& folder) {
  if (pixels.GetValidity().HasMask()) return false;
  PlainPixels& plain = pixels.File();
  ForgetGdalError();
  GDALDriver* const vrtDriver = GetGDALDriverManager()->GetDriverByName("VRT");
  GDALDatasetUniquePtr vrt(vrtDriver->CreateCopy("", &*plain, FALSE, nullptr, nullptr, nullptr));
  if (!vrt) plain.Fail();
  CopyKeyProperties(*plain, *vrt);
  if (const auto& colormap = description.Colormap()) WriteColormap(*colormap, *vrt->GetRasterBand(1));
  description.WriteClasses(*vrt, pixels.Counts());
  pixels.Counts().WriteHistograms(*vrt);
  const CPLXMLTreeCloser xml(CPLParseXMLString(vrt->GetMetadata("xml:VRT")[0]));
  vrt.reset();
  int band = 0;
  for (CPLXMLNode* node = xml->psChild; node; node = node->psNext) {
    CPLXMLNode* const source = CPLGetXMLNode(node, "SimpleSource");
    if (!source) continue;
    const std::string array = CPLSPrintf("Band_%d", ++band);
    Translation translation(description.Format(), creationOptions);
    translation.Add({"-b", CPLSPrintf("%d", band), "-co", CPLSPrintf("ARRAY_NAME=%s", array.c_str())});
    if (band > 1) translation.Add({"-co", "APPEND_SUBDATASET=YES"});
    translation.Run(plain, folder, /*addMetadata=*/[](GDALDataset&) {});
    CPLSetXMLValue(source, "SourceFilename", array.c_str());
    CPLSetXMLValue(source, "SourceFilename.#relativeToVRT", "1");
    CPLSetXMLValue(source, "SourceBand", "1");
  }
  if (!CPLSerializeXMLTreeToFile(xml.get(), CheckedPath(folder / bandListName).c_str()) || HasGdalError()) plain.Fail();
  return true;
}

// Opens the dataset on its native grid, without georeferencing.
HRESULT OpenNative(const String& path, ComPtr<Raster>& out) {
  ComPtr<BasicRasterDataset> dataset;
  RETURN_IF_FAILED(OpenRasterDataset(path, dataset));
  out = dataset->FullRaster();
  out->view.grid = dataset->About().native;
  out->view.transform = nullptr;
  return S_OK;
}

// Floating-point numbers may differ by the relative error `rounding`. But if all numbers are integers they must be
// equal, because they may be codes.
bool AreSame(const PixelBlock& a, const PixelBlock& b, double rounding) {
  bool areSame = true;
  const std::int64_t parts = IsComplex(a.Type()) ? 2 : 1;
  VisitPixelType(RealPixelType(a.Type()), [&](auto tag) {
    using Number = decltype(tag);
    for (std::int32_t band = 0; band < a.Bands(); ++band) {
      bool isRounded = false, hasFractions = false;
      const auto isSame = [&](Number one, Number other) {
        isRounded = isRounded || one != other;
        hasFractions = hasFractions || one != std::trunc(one);
        return one == other ||
               (std::is_floating_point_v<Number> && std::fabs(one - other) <= rounding * std::fabs(one));
      };
      const BitMask validA = a.Mask(band), validB = b.Mask(band);
      const Number *one = a.Pixels<Number>(band), *other = b.Pixels<Number>(band);
      for (std::int64_t i = 0; i < a.Count() && areSame; ++i, one += parts, other += parts) {
        areSame = validA.IsValid(i) == validB.IsValid(i);
        if (validA.IsValid(i))
          areSame = areSame && isSame(one[0], other[0]) && isSame(one[parts - 1], other[parts - 1]);
      }
      areSame = areSame && (hasFractions || !isRounded);
    }
  });
  return areSame;
}

// Returns S_OK if `copy` has the same pixels as `original`, in its pixel type and with the same validity, else S_FALSE.
// The copy may have more bands, like opacity, and floating-point numbers may differ by the relative error `rounding`.
HRESULT HaveSamePixels(const String& original, const String& copy, double rounding) {
  ComPtr<Raster> first, second;
  RETURN_IF_FAILED(OpenNative(original, first));
  RETURN_IF_FAILED(OpenNative(copy, second));
  const Grid &grid = first->view.grid, &other = second->view.grid;
  if (grid.columns != other.columns || grid.rows != other.rows || first->BandCount() > second->BandCount())
    return S_FALSE;
  second = second->WithBands(ListOf(first->BandCount(), std::identity()));
  const rstPixelType type = first->view.pixelType;
  // Each thread compares different tiles of the copy, so that each tile is decoded only once.
  const auto compare = [&](std::int32_t column, std::int32_t row, PixelBlock& block) -> FinishTile {
    const auto same = PixelBlock::ForReading(block.Width(), block.Height(), block.Bands(), type);
    // The error description is only available in this thread, so the failure is thrown and not returned.
    if (const HRESULT result = second->Read(column, row, *same); Failed(result)) throw ResultError(result);
    const HRESULT result = AreSame(block, *same, rounding) ? S_OK : E_ABORT;
    return [result] { return result; };
  };
  const HRESULT result = PrepareTiles(*first, /*window=*/{}, type, ChooseBlockSize(*second, {1024, 256}), compare);
  return result == E_ABORT ? S_FALSE : result;
}

// Whether the finished file has the same pixels as the plain one. Some formats round or truncate values, store NoData
// as data, or treat a value as NoData that was not declared.
bool KeepsPixels(const FileFormat& format, const fs::path& plain, const fs::path& file) {
  if (format.Is("GTiff") || format.Is("HFA")) return true;
  const auto compare = [&] {
    // Text files have enough digits, but many programs read them in single precision.
    const double rounding = format.StoresNumbersAsText() ? std::numeric_limits<float>::epsilon() : 0;
    const HRESULT result = HaveSamePixels(FromFileName(plain.string()), FromFileName(file.string()), rounding);
    if (Failed(result)) throw ResultError(result);
    return result == S_OK;
  };
  return compare() || compare();  // some drivers do not report a temporary lack of memory
}

// Declares the NoData value. If the format cannot store it, GDAL writes it into the sidecar file.
void DeclareNoData(double number, GDALDataset& written) {
  if (HasGdalError()) return;  // must not be cleared by ForgetGdalError below
  for (int index = 1; index <= written.GetRasterCount(); ++index) {
    GDALRasterBand& band = *written.GetRasterBand(index);
    int isKnown = FALSE;
    band.GetNoDataValue(&isKnown);
    if (!isKnown && band.SetNoDataValue(number) != CE_None) ForgetGdalError();
  }
}

// Whether programs use the last of the bands as the mask of the others.
bool EndsInOpacity(GDALDataset& file, int bands) {
  return file.GetRasterBand(bands)->GetColorInterpretation() == GCI_AlphaBand;
}

void AddGeoPackageOptions(WrittenPixels& pixels, bool hasColormap, Translation& out) {
  const rstPixelType type = pixels.File().Type();
  const int bands = pixels.File()->GetRasterCount();
  const bool hasMask = pixels.GetValidity().HasMask();
  if (type <= rstU8) out.Add({"-co", "TILE_FORMAT=PNG"});  // JPEG would change values
  if (hasMask) out.Add({"-mask", "none"});                 // the format has alpha for grey and colours
  if (!hasMask || type == rstU1 || type > rstU8 || hasColormap || (bands != 1 && bands != 3)) return;
  for (int band = 1; band <= bands; ++band) out.Add({"-b", CPLSPrintf("%d", band)});
  out.AddAlpha(bands + 1);
}

}  // namespace

Translation::Translation(const FileFormat& format, const CPLStringList& creationOptions)
    : m_usesCheckedPath(
          GetGDALDriverManager()->GetDriverByName(format.Driver().c_str())->GetMetadataItem(GDAL_DCAP_VIRTUALIO)) {
  Add({"-of", format.Driver().c_str()});
  for (int i = 0; i < creationOptions.size(); ++i) Add({"-co", creationOptions[i]});
}

void Translation::Add(std::initializer_list<const char*> words) {
  for (const char* word : words) m_words.AddString(word);
}

void Translation::AddAlpha(int band) { Add({"-b", "mask", CPLSPrintf("-colorinterp_%d", band), "alpha"}); }

void Translation::Run(const PlainPixels& from, const fs::path& file,
                      FunctionRef<void(GDALDataset&)> addMetadata) const {
  const std::string path = m_usesCheckedPath ? CheckedPath(file) : file.string();
  const std::unique_ptr<GDALTranslateOptions, decltype(&GDALTranslateOptionsFree)> options(
      GDALTranslateOptionsNew(const_cast<CPLStringList&>(m_words).List(), nullptr), GDALTranslateOptionsFree);
  GDALTranslateOptionsSetProgress(options.get(), ContinueUnlessCancelled, nullptr);
  ForgetGdalError();
  int hasUsageError = FALSE;
  GDALDatasetUniquePtr written(GDALDataset::FromHandle(
      GDALTranslate(path.c_str(), GDALDataset::ToHandle(&*from), options.get(), &hasUsageError)));
  if (!written) from.Fail();  // reports GDAL's error, unless the operation was cancelled
  addMetadata(*written);
  written.reset();
  if (HasGdalError() || (!m_usesCheckedPath && !IsSideFileComplete(path))) from.Fail();
}

bool ConvertPixels(WrittenPixels& pixels, const RasterDescription& description, const CPLStringList& creationOptions,
                   const fs::path& file) {
  const FileFormat& format = description.Format();
  if (format.Is("Zarr")) return ConvertToChunks(pixels, description, creationOptions, file);
  PlainPixels& plain = pixels.File();
  const int bands = plain->GetRasterCount();
  const auto& colormap = description.Colormap();
  if (colormap) WriteColormap(*colormap, *plain->GetRasterBand(1));  // TIFF has no transparent colours
  Translation translation(format, creationOptions);
  if (format.Is("JP2OpenJPEG")) translation.Add({"-co", "QUALITY=100", "-co", "REVERSIBLE=YES"});  // lossless
  if (format.Is("GPKG")) AddGeoPackageOptions(pixels, colormap != nullptr, translation);
  const CPLConfigOptionSetter internal("GDAL_TIFF_INTERNAL_MASK", "YES", /*onlyIfUndefined=*/false);
  const CPLConfigOptionSetter sideFiles("GDAL_PAM_ENABLED", "YES", /*onlyIfUndefined=*/false);
  const auto refuse = [&](TextView reason) {
    throw ResultError(ChainError(E_NOTIMPL, FromUtf8(plain.Target().filename().string()), {}, reason));
  };
  const auto addMetadata = [&](GDALDataset& written) {
    if (const int storedBands = written.GetRasterCount(); storedBands < bands)
      refuse(
          FormatString(u"The format stores only %d of the %d bands. Select one with ExtractBand.", storedBands, bands));
    if (const bool hasOpacity = EndsInOpacity(*plain, bands); hasOpacity != EndsInOpacity(written, bands))
      refuse(hasOpacity ? u"The format keeps no opacity. Write a .tif file to keep it."
                        : u"The format takes the last band for opacity. Write a .tif file to avoid this.");
    CopyKeyProperties(*plain, written);
    if (pixels.GetValidity().DeclaresNoData()) DeclareNoData(*pixels.GetValidity().NoDataValue(), written);
    pixels.Counts().WriteStatistics(written);
    description.WriteClasses(written, pixels.Counts());
    pixels.Counts().WriteHistograms(written);
  };
  translation.Run(plain, file, addMetadata);
  return KeepsPixels(format, plain.Path(), file);
}

}  // namespace tovi
