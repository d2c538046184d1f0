#include "tests/fuzz/Readers.h"

#include <gdal_priv.h>

#include <cstdlib>
#include <cstring>
#include <stdexcept>

#include "platform/host/documents/JsonConverter.h"
#include "platform/host/documents/TypeNames.h"
#include "platform/host/documents/Xml.h"
#include "platform/host/gdal/ArchiveExtractor.h"
#include "platform/host/gdal/TruncatedFiles.h"
#include "platform/host/products/RadarFacts.h"
#include "platform/host/products/SARTexts.h"
#include "platform/host/rasters/Colormap.h"
#include "platform/host/rasters/MemoryDataset.h"
#include "platform/host/tables/SqlQuery.h"
#include "platform/networks/OnnxFile.h"
#include "platform/radar/S1TOPSARDeramping.h"
#include "platform/radar/SARVectorList.h"
#include "platform/radar/SensorModelXform.h"
#include "platform/runtime/ErrorInfo.h"
#include "platform/runtime/FileNames.h"
#include "platform/runtime/Files.h"
#include "platform/runtime/Stream.h"
#include "platform/toolkit/arguments/Arguments.h"
#include "platform/toolkit/arguments/FunctionDataset.h"
#include "platform/toolkit/arguments/Template.h"
#include "platform/toolkit/catalogs/ItemClause.h"
#include "platform/toolkit/catalogs/TriangulatedSurface.h"

namespace tovi::fuzz {
namespace {

// Writes the object in all formats. This must work for everything that could be read.
void Write(IUnknown* object) {
  String text;
  ComPtr<IUnknown> json;
  if (!object) return;
  SaveObject(object, CreateMemoryStream());
  SaveAsXmlString(object, u"Object", text);
  if (Succeeded(ObjectToJSON(object, json)) && json) TextOf(json, text);
}

void ReadStream(std::string_view bytes) {
  const auto stream = CreateMemoryStream();
  ComPtr<IUnknown> object;
  WriteRaw(stream, bytes.data(), bytes.size());
  Rewind(stream);
  if (Succeeded(LoadObject(object, stream))) Write(object);
}

void ReadXml(std::string_view bytes) {
  ComPtr<IUnknown> object;
  if (Succeeded(LoadFromXmlString(FromUtf8(bytes), object))) Write(object);
}

void ReadJSON(std::string_view bytes) {
  ComPtr<IUnknown> object;
  const auto json = ParseJSONObject(FromUtf8(bytes));
  if (json && Succeeded(ObjectFromJSON(json, /*typeName=*/nullptr, object))) Write(object);
}

// Reads a function chain in the short JSON that users write, and applies it to a raster.
void ReadTemplate(std::string_view bytes) {
  const auto json = ParseJSONObject(FromUtf8(bytes));
  const auto chain = Create<IRasterFunctionTemplate>(CLSID_RasterFunctionTemplate);
  const auto mapper = Create<IRasterFunctionTemplateMapper>(CLSID_RasterJSONTypeMapper);
  if (!json || Failed(chain->FromJSON(json, mapper))) return;
  Write(chain);
  const Grid grid{{0, 0, 2, 2}, 2, 2, nullptr};
  const auto source = MakeMemoryDataset(grid, PixelBlock::Create(2, 2, 3, rstU8));
  ComPtr<BasicRasterDataset> dataset;
  if (Failed(MakeFunctionDataset(chain.Query<IRasterFunction>(), source->Identity(), dataset))) return;
  const ComPtr<Raster> raster = dataset->FullRaster();
  if (raster->BandCount() <= 16) raster->Read(0, 0, *PixelBlock::Create(2, 2, raster->BandCount(), rstF64));
}

// Checks that a clause keeps its meaning after it is written and read again, for rows with and without values.
void ReadWhere(std::string_view bytes) {
  const String clause = FromUtf8(bytes);
  const auto tree = ParseWhereClause(clause);
  if (!tree) return;
  const String text = ToText(*tree);
  SqlQuery queries[] = {SqlQuery(clause), SqlQuery(text)};
  if (queries[1].ReturnCode() == SqlQuery::DoesNotParse) std::abort();
  const auto fields = Make<Fields>();
  const Variant values[] = {5, 0.5, u"5", Variant::Date(43831.5), Variant()};
  const toviFieldType types[] = {toviFieldInteger, toviFieldDouble, toviFieldText, toviFieldDate, toviFieldText};
  std::vector<toviFieldType> columnTypes;
  std::vector<const VARIANT*> row;
  for (const String& column : queries[0].Columns()) {
    const std::size_t kind = column.size() % std::size(types);  // any rule that gives all types
    columnTypes.push_back(types[kind]);
    row.push_back(std::addressof(values[kind]));
    // Catalogs have ranges of values, in two fields.
    for (const char16_t* part : {u"", u"_Min", u"_Max"}) fields->Add({.name = column + part, .type = types[kind]});
  }
  bool answers[2] = {};
  for (int i = 0; i < 2; ++i) {
    queries[i].SetColumnTypes(columnTypes);
    if (queries[i].IsValid()) answers[i] = queries[i].Evaluate(row);
  }
  if (queries[0].ReturnCode() != queries[1].ReturnCode() || answers[0] != answers[1]) std::abort();
  if (const auto items = MakeItemClause(*tree, *fields); items && !ParseWhereClause(ToText(*items))) std::abort();
}

// Binds a map algebra expression of two rasters twice with the same arguments. The pixels must be the same.
void ReadExpression(std::string_view bytes) {
  ComPtr<IUnknown> arguments;
  CreateByTypeName(u"RasterCalculatorFunctionArguments", arguments);
  const auto values = arguments.Query<IRasterFunctionArguments>();
  const ComPtr<IArray> rasters = MakeObjectArray();
  for (const rstPixelType type : {rstU8, rstF32})
    rasters->Add(MakeMemoryDataset({{0, 0, 2, 2}, 2, 2, nullptr}, PixelBlock::Create(2, 2, 1, type))->Identity());
  const String names[] = {u"A", u"B"};
  values->PutValue(u"Rasters", Variant(rasters));
  values->PutValue(u"InputNames", Variant(MakeStringArray(names)));
  values->PutValue(u"Expression", Variant(FromUtf8(bytes)));
  ComPtr<PixelBlock> pixels[2];
  for (ComPtr<PixelBlock>& block : pixels) {
    ComPtr<IUnknown> function;
    ComPtr<BasicRasterDataset> dataset;
    CreateByTypeName(u"RasterCalculatorFunction", function);
    if (Failed(MakeFunctionDataset(function.Query<IRasterFunction>(), arguments, dataset))) return;
    block = PixelBlock::Create(2, 2, 1, rstF64);
    dataset->FullRaster()->Read(0, 0, *block);
  }
  const auto mask = [&](int i) { return pixels[i]->Mask(0); };
  for (int i = 0; i < 4; ++i)  // invalid pixels may have any value
    if (mask(0).IsValid(i) != mask(1).IsValid(i) ||
        (mask(0).IsValid(i) && std::memcmp(pixels[0]->Pixels<double>(0) + i, pixels[1]->Pixels<double>(0) + i, 8) != 0))
      std::abort();
}

// Reads the definition of a trained classifier for two bands, and classifies pixels with it.
void ReadClassifier(std::string_view bytes) {
  const auto json = ParseJSONObject(FromUtf8(bytes));
  ComPtr<IUnknown> arguments, function;
  CreateByTypeName(u"ClassifyFunctionArguments", arguments);
  CreateByTypeName(u"ClassifyFunction", function);
  const auto image = MakeMemoryDataset({{0, 0, 2, 2}, 2, 2, nullptr}, PixelBlock::Create(2, 2, 2, rstU8));
  const auto values = arguments.Query<IRasterFunctionArguments>();
  values->PutValue(u"Raster", Variant(image->Identity()));
  values->PutValue(u"ClassifierDefinition", Variant(json));
  ComPtr<BasicRasterDataset> dataset;
  if (Failed(MakeFunctionDataset(function.Query<IRasterFunction>(), arguments, dataset))) return;
  dataset->FullRaster()->Read(0, 0, *PixelBlock::Create(2, 2, 1, rstU8));
}

void ReadArchive(std::string_view bytes) {
  const ScratchFileHelper archive(JoinPath(TempFolder(), GetUniqueName())), folder(archive.Path() + u"-unpacked");
  const auto extractor = Create<IArchiveExtractor>(CLSID_ArchiveExtractor);
  if (Succeeded(WriteFile(archive.Path(), bytes)) && Succeeded(extractor->Open(archive.Path().c_str())))
    extractor->ExtractAll(folder.Path().c_str());
}

// Reads the annotation of a Sentinel-1 image, which also replaces its calibration and noise files. Then computes the
// geometry, the phase of the bursts and the calibration.
void ReadAnnotation(std::string_view bytes) {
  const std::string names[] = {"/vsimem/annotation/s1.xml", "/vsimem/annotation/calibration/calibration-s1.xml",
                               "/vsimem/annotation/calibration/noise-s1.xml"};
  std::string copy(bytes);
  for (const std::string& name : names)
    VSIFCloseL(VSIFileFromMemBuffer(name.c_str(), reinterpret_cast<GByte*>(copy.data()), copy.size(), FALSE));
  const std::unique_ptr<GDALDataset> file(
      GetGDALDriverManager()->GetDriverByName("MEM")->Create("", 2, 2, 1, GDT_Float32, nullptr));
  file->SetDescription("/vsimem/measurement/s1.tiff");
  ProductFacts facts;
  if (!ReadSentinel1(*file, facts)) return;
  const auto pixels = MakeMemoryDataset({{0, 0, 2, 2}, 2, 2, nullptr}, PixelBlock::Create(2, 2, 1, rstComplexF32));
  ComPtr<IUnknown> function;
  ComPtr<BasicRasterDataset> image;  // a dataset that can store properties
  CreateByTypeName(u"IdentityFunction", function);
  if (Failed(MakeFunctionDataset(function.Query<IRasterFunction>(), pixels->Identity(), image))) std::abort();
  for (const auto& [name, value] : facts.dataset) image->SetProperty(name.c_str(), value);
  for (const String& name : facts.lazy->Names()) image->SetProperty(name.c_str(), facts.lazy->Find(name));

  const SARProperties keys(*image);
  S1TOPSARDerampingDemodulationOperator ramp;
  double phase = 0;
  const double column = 1, row = 1;
  if (Succeeded(ramp.Create(keys))) ramp.ComputeDerampingDemodulationPhase({&column, 1}, {&row, 1}, {&phase, 1});
  SARLineTimes times;
  SARVectorList table;
  for (const char16_t* name : {u"SAR_Calibration_CalibrationVectors", u"SAR_Noise_NoiseVectors"})
    if (Succeeded(times.Initialize(keys)) && Succeeded(SARVectorList::Read(keys.List(name), table)))
      for (std::size_t i = 0; i < table.Names().size(); ++i)
        if (table.Find(table.Names()[i]) >= 0)
          table.InterpolateRow(static_cast<std::int32_t>(i), times.At(1), /*column=*/0, /*step=*/1, {&phase, 1});
  WKSPoint point{1, -1};
  const auto transform = RadarUtil::GetSARXform2(image, SARSysCnst::SAR_SENSOR_MODEL_RGZERO, /*elevation=*/nullptr,
                                                 /*correctsGeoid=*/false, /*constantZ=*/SARSysCnst::DOUBLE_NAN);
  if (transform)
    for (const auto direction : {toviNativeToMap, toviMapToNative}) transform->TransformPoints(direction, 1, &point);
  for (const std::string& name : names) VSIUnlink(name.c_str());
}

void ReadNetwork(std::string_view bytes) {
  try {
    onnx::ModelProto model = welmax::ReadNetwork(bytes);
    if (welmax::InputShape(model.graph()).size() == 4) welmax::ConvertForOpenCV({1, 3, 64, 64}, *model.mutable_graph());
  } catch (const std::invalid_argument&) {}
}

// Reads the header of a classic netCDF file, which determines its length.
void ReadNetcdf(std::string_view bytes) {
  constexpr const char* name = "/vsimem/header.nc";
  std::string copy(bytes);
  VSIFCloseL(VSIFileFromMemBuffer(name, reinterpret_cast<GByte*>(copy.data()), copy.size(), FALSE));
  IsTruncated(name);
  VSIUnlink(name);
}

// Reads a stored triangulation, and interpolates its heights at several points.
void ReadSurface(std::string_view bytes) {
  const ScratchFileHelper folder(JoinPath(TempFolder(), GetUniqueName()));
  const auto surface = Create<ITriangulationStore>("73B80FC3-FF33-11D1-A549-0000F8774F0F"_guid);
  if (Failed(MakeFolder(folder.Path())) || Failed(WriteFile(JoinPath(folder.Path(), u"surface.bin"), bytes))) return;
  if (Failed(surface->Load(folder.Path().c_str()))) return;
  double height = 0;
  const auto linear = surface.Query<ITriangulationLinearValue>();
  for (const double place : {0.0, 0.3, 1e9}) {
    linear->GetLinearValue(place, place, &height);
    surface.Query<ITriangulationSurface>()->GetNaturalValue(place, place, &height);
  }
}

void ReadColours(std::string_view bytes) {
  const ScratchFileHelper file(JoinPath(TempFolder(), GetUniqueName()));
  ComPtr<IRasterColormap> colours;
  if (Succeeded(WriteFile(file.Path(), bytes)) && Succeeded(LoadColormap(file.Path(), colours)))
    Write(colours.Query<IUnknown>());
}

// Reads spectra of materials for an image of two bands.
void ReadSpectra(std::string_view bytes) {
  ComPtr<IUnknown> arguments, function;
  CreateByTypeName(u"SpectralUnmixingFunctionArguments", arguments);
  CreateByTypeName(u"SpectralUnmixingFunction", function);
  const auto image = MakeMemoryDataset({{0, 0, 2, 2}, 2, 2, nullptr}, PixelBlock::Create(2, 2, 2, rstF32));
  const auto values = arguments.Query<IRasterFunctionArguments>();
  values->PutValue(u"Raster", Variant(image->Identity()));
  values->PutValue(u"SpectralProfileDefinition", Variant(ParseJSONObject(FromUtf8(bytes))));
  ComPtr<BasicRasterDataset> dataset;
  if (Failed(MakeFunctionDataset(function.Query<IRasterFunction>(), arguments, dataset))) return;
  const ComPtr<Raster> raster = dataset->FullRaster();
  if (raster->BandCount() <= 16) raster->Read(0, 0, *PixelBlock::Create(2, 2, raster->BandCount(), rstF32));
}

constexpr Reader readers[] = {{"stream", ReadStream},         {"xml", ReadXml},         {"json", ReadJSON},
                              {"template", ReadTemplate},     {"where", ReadWhere},     {"expression", ReadExpression},
                              {"classifier", ReadClassifier}, {"archive", ReadArchive}, {"network", ReadNetwork},
                              {"annotation", ReadAnnotation}, {"netcdf", ReadNetcdf},   {"surface", ReadSurface},
                              {"colours", ReadColours},       {"spectra", ReadSpectra}};

}  // namespace

std::span<const Reader> Readers() { return readers; }

const Reader& FindReader(std::string_view name) {
  for (const Reader& reader : readers)
    if (name == reader.name) return reader;
  throw std::invalid_argument("no such reader");
}

void SetUp() {
  if (Failed(LoadClassLibrary(QUARNEL_LIBRARY))) throw std::runtime_error(ToUtf8(ErrorText()));
  ComPtr<BasicRasterDataset> none;
  OpenRasterDataset(u"/", none);  // registers GDAL's drivers
  GDALDriverManager& drivers = *GetGDALDriverManager();
  for (int i = drivers.GetDriverCount() - 1; i >= 0; --i)
    if (GDALDriver* driver = drivers.GetDriver(i); std::string_view(driver->GetDescription()) != "MEM") {
      drivers.DeregisterDriver(driver);
      delete driver;
    }
  CPLPushErrorHandler(CPLQuietErrorHandler);
}

}  // namespace tovi::fuzz
