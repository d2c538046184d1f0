// Assigns one of the classes of a trained classifier to each pixel or segment.
#include "functions/classification/Classifier.h"
#include "functions/classification/ClassifyFunctionArguments.h"
#include "functions/classification/LearntNumbers.h"
#include "module/ObjectMap.h"
#include "platform/host/pixels/PixelRows.h"
#include "platform/host/tables/MemoryTable.h"
#include "platform/toolkit/binding/BandDescriptions.h"
#include "platform/toolkit/kernels/Wavelengths.h"

namespace tovi {
namespace {

using Args = ClassifyFunctionArguments;

bool IsSegmentedRaster(const Input& input) {
  if (!input.raster) return false;
  const Variant value = input.raster->Property(c_name_Segmented);
  return IsNumeric(value) ? To<double>(value) != 0 : !IsEmpty(value);
}

// The value of a pixel is the position of its class.
ComPtr<ITable> MakeClassTable(std::span<const ClassDefinition> classes) {
  const auto number = [](const char16_t* name) { return Field{.name = name, .type = toviFieldInteger}; };
  const auto fields = MakeFields({{.name = u"OID", .type = toviFieldOID, .isNullable = false},
                                  number(u"Value"),
                                  number(u"Classvalue"),
                                  {.name = u"Class_name", .type = toviFieldText},
                                  number(u"Red"),
                                  number(u"Green"),
                                  number(u"Blue")});
  RowMap rows;
  for (std::int32_t index = 0; const ClassDefinition& definition : classes) {
    RowValues values{Variant(), Variant(index), Variant(definition.classValue), Variant(definition.name)};
    for (const std::int16_t part : definition.colour) values.emplace_back(std::int32_t{part});
    rows.emplace(++index, std::make_shared<const RowValues>(std::move(values)));  // the OID counts from 1
  }
  return MakeMemoryTable(fields, u"ClassTable", std::move(rows)).Query<ITable>();
}

// Makes all pixels NoData: in the mask, and by their value, for hosts that ignore masks.
void FillWithNoData(PixelBlock& block, double noData) {
  const std::vector<double> row(static_cast<std::size_t>(block.Width()), noData);
  for (std::int32_t band = 0; band < block.Bands(); ++band) {
    block.Mask(band).SetAllValid();  // because StorePixels skips invalid pixels
    for (std::int64_t first = 0; first < block.Count(); first += block.Width())
      StorePixels(row.data(), block, band, first, block.Width(), Store::TruncateWrap);
    block.Mask(band).SetAllInvalid();
  }
}

class ClassifyFunction final : public RasterFunction {
 public:
  HRESULT Bind(Binding& binding) override;
  HRESULT Read(const Request& request, PixelBlock& out) const override {
    if (!IsReal(out.Type())) return E_NOTIMPL;
    FillWithNoData(out, m_noData);
    return m_classification->Read(request, out);
  }
  NumberPair RequiredBlockSize() const override { return m_classification->TileSize(); }

 private:
  HRESULT OpenRasters(Binding& binding);
  HRESULT ReadDefinition(const Binding& binding);
  bool HasBandsOfDefinition() const;
  HRESULT ChooseSpectralBands(const Binding& binding);
  HRESULT DescribeClasses(Binding& binding);
  HRESULT DescribeScores(Binding& binding);

  ClassifiedRasters m_rasters;  // a segmented raster is the first, whichever argument it has
  ClassifierDefinition m_definition;
  std::unique_ptr<Classification> m_classification;
  double m_noData = 0;
};

HRESULT ClassifyFunction::OpenRasters(Binding& binding) {
  RETURN_IF_FAILED(binding.Open(Args::Raster, m_rasters.first));
  RETURN_IF_FAILED(binding.Open(Args::Raster2, m_rasters.second, {.isOptional = true}));
  if (!IsSegmentedRaster(m_rasters.first) && IsSegmentedRaster(m_rasters.second))
    std::swap(m_rasters.first, m_rasters.second);
  return binding.ShareSlices({&m_rasters.first, &m_rasters.second});
}

HRESULT ClassifyFunction::ReadDefinition(const Binding& binding) {
  String fault;
  const ComPtr<IJSONObject> definition =
      FindDefinition(binding, Args::ClassifierDefinitionFile, Args::ClassifierDefinition, fault);
  const char16_t* const argument = Args::Holder(binding);  // the file or the JSON
  if (!definition) return binding.Refuse(argument, E_NO_DEFINITION, fault);
  if (Failed(ReadClassifierDefinition(definition, m_definition, fault)))
    return binding.Refuse(argument, E_DEFINITION, fault);
  m_definition.source = Args::ArgumentAndPathOfDefinition(binding);
  return S_OK;
}

bool ClassifyFunction::HasBandsOfDefinition() const {
  if (!m_definition.rasterIsSegmented) return m_definition.bandCount == m_rasters.BandCount();
  const UsedAttributes& used = m_definition.usedAttributes;
  return (!used.colour || used.segmentBands == m_rasters.first.BandCount()) &&
         (!used.NeedImage() || used.imageBands == m_rasters.second.BandCount());
}

HRESULT ClassifyFunction::ChooseSpectralBands(const Binding& binding) {
  std::vector<bool>& isUsed = m_definition.countsInSpectra;
  for (const Input* input : {&m_rasters.first, &m_rasters.second}) {
    if (!input->raster) continue;
    const std::vector<bool> areUsed = LeaveOutBadBands(*input->raster);
    isUsed.insert(isUsed.end(), areUsed.begin(), areUsed.end());
  }
  for (std::vector<double>* const list : {&m_definition.mins, &m_definition.maxs}) LeaveOutBadBands(isUsed, *list);
  return m_rasters.BandCount() > 0 ? S_OK : binding.Refuse(m_rasters.first.argument, E_INVALIDARG, allBandsAreBad);
}

HRESULT ClassifyFunction::DescribeClasses(Binding& binding) {
  const bool fitsBytes = m_definition.classes.size() < 255;
  m_noData = fitsBytes ? 255 : 32767;  // 32767 also fits signed pixels
  RETURN_IF_FAILED(binding.Describe(
      m_rasters.first,
      {.values = ResultValues::Codes, .pixelType = fitsBytes ? rstU8 : rstU16, .bands = 1, .noData = m_noData}));
  binding.DefineKeyProperty(c_name_DataType, Variant(c_value_Thematic));
  return binding.info->put_AttributeTable(MakeClassTable(m_definition.classes).Query<IUnknown>());
}

HRESULT ClassifyFunction::DescribeScores(Binding& binding) {
  std::vector<String> names;
  for (const std::int32_t index : ScoredClasses(m_definition))
    names.push_back(m_definition.classes[static_cast<std::size_t>(index)].name);
  if (names.empty()) return binding.Refuse(Args::Holder(binding), E_DEFINITION);
  m_noData = -9999;
  binding.NameBands(names);
  binding.DefineKeyProperty(c_name_DataType, Variant(c_value_Generic));
  return binding.Describe(m_rasters.first, {.values = ResultValues::NewQuantity,
                                            .pixelType = rstF32,
                                            .bands = static_cast<std::int32_t>(names.size()),
                                            .noData = m_noData});
}

HRESULT ClassifyFunction::Bind(Binding& binding) {
  RETURN_IF_FAILED(OpenRasters(binding));
  RETURN_IF_FAILED(ReadDefinition(binding));
  if (m_definition.rasterIsSegmented && !IsSegmentedRaster(m_rasters.first))
    return binding.Refuse(m_rasters.first.argument, E_NOT_SEGMENTED);
  if (m_definition.rasterIsSegmented && IsSpectral(m_definition.kind))
    return binding.Refuse(Args::Holder(binding), E_NOTIMPL);
  if (!m_definition.rasterIsSegmented) {
    constexpr const char16_t* reason = u"the classifier was not trained on segments.";
    binding.WarnIfGiven(Args::AddedFrameWidth, reason);
    binding.WarnIfGiven(Args::InterIndexRaster, reason);
  }
  if (!IsDetector(m_definition.kind)) {
    constexpr const char16_t* reason = u"the classifier does not detect targets.";
    binding.WarnIfGiven(Args::BandWeights, reason);
    binding.WarnIfGiven(Args::BandIsValid, reason);
    binding.WarnIfGiven(Args::BackgroundCovariance, reason);
    binding.WarnIfGiven(Args::BackgroundMean, reason);
  }
  if (!IsSpectral(m_definition.kind))
    binding.WarnIfGiven(Args::ComputeScores, u"the classifier does not compare spectra.");
  if (!HasBandsOfDefinition())
    return binding.Refuse(m_rasters.first.argument, E_DEFINITION_BANDS,
                          m_definition.rasterIsSegmented
                              ? String()
                              : FormatString(u"The classifier needs %d bands, but there are %d.",
                                             m_definition.bandCount, m_rasters.BandCount()));
  if (!m_definition.rasterIsSegmented)
    RETURN_IF_FAILED(ConvertToLearntPacking(binding, m_definition.packing, {&m_rasters.first, &m_rasters.second}));
  // Detectors of targets are spectral, too, but select their bands by BandIsValid.
  if (ComparesSpectra(m_definition.kind)) RETURN_IF_FAILED(ChooseSpectralBands(binding));
  if (IsSpectral(m_definition.kind) && Args::ComputeScores(binding) == 1) {
    RETURN_IF_FAILED(DescribeScores(binding));
    return ScorePixels(binding, m_rasters, m_definition, m_classification);
  }
  RETURN_IF_FAILED(DescribeClasses(binding));

  if (m_definition.kind == ClassifierKind::CNTK && !m_definition.rasterIsSegmented)
    return ClassifyTiles(binding, m_rasters, m_definition, m_classification);
  std::unique_ptr<Classifier> classifier;
  RETURN_IF_FAILED(MakeClassifier(binding, m_definition, classifier));
  if (m_definition.rasterIsSegmented)
    return ClassifySegments(binding, m_rasters, m_definition, std::move(classifier), m_classification);
  m_classification = ClassifyPixels(m_rasters, m_definition, std::move(classifier));
  return S_OK;
}

constexpr auto inputPropertiesNotPassedOn = BandDescriptionsAnd(c_name_ParentRasterType);

constexpr FunctionClass about{
    .clsid = "3F09E837-27C5-4470-AA33-9C9642F7D058"_guid,
    .name = u"ClassifyFunction",
    .description = u"Classifies pixels or segments and assigns each pixel to a class.",
    .help = u"Classifies an image by a trained model: land cover, numbered from 0.",
    .arguments = IClassifyFunctionArguments2::iid,
    .firstDocumentVersion = 6,
    .inputPropertiesNotPassedOn = inputPropertiesNotPassedOn,
    .reads = Reads::StoredValues,
};

const FunctionEntry<about, Args, ClassifyFunction> entry({.clsid = "D0062AA2-D4CB-44A5-A46A-A52BF8D89363"_guid});

}  // namespace
}  // namespace tovi
