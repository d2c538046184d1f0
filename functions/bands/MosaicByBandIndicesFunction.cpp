// Mosaics overlapping rasters pixel by pixel, for instance by choosing the raster with the largest vegetation index.
// Builds a chain of other functions, which process slice by slice.
#include "module/ObjectMap.h"
#include "platform/toolkit/algebra/LocalOperationFunctionArguments.h"
#include "platform/toolkit/arguments/AggregationFunction.h"
#include "platform/toolkit/catalogs/ImageCatalog.h"
#include "platform/toolkit/inputs/Parts.h"

namespace tovi {
namespace {

// Only these statistics return the position of a raster.
constexpr Choice mosaicCriteria[] = {
    {u"ArgMax", toviArgMax, u"the raster with the largest index"},
    {u"ArgMin", toviArgMin, u"the raster with the smallest index"},
    {u"ArgMedian", toviArgMedian, u"the raster with the median index"},
};

struct IMosaicByBandIndicesFunctionArguments : ArgumentsInterface {
  static constexpr GUID iid = "C1DE39CD-4152-40C8-86A7-00C52E463163"_guid;
  ARGUMENT(IUnknown*, Rasters, .kind = ArgumentKind::Rasters)
  ARGUMENT(toviArgStatisticsType, MosaicCriteria, .choices = mosaicCriteria, .acceptsUnknownNames = true,
           .codeIfAbsent = S_OK, .help = u"Which raster is visible at a pixel.")
  ARGUMENT(String, BandIndices, .need = Need::Always,
           .help = u"The index that is compared, like \"(B4 - B3) / (B4 + B3)\". B1 is the first band.")
};

class MosaicByBandIndicesFunctionArguments final : public FunctionArguments<IMosaicByBandIndicesFunctionArguments> {
 public:
  using FunctionArguments::FunctionArguments;

  // A value that is still a text is an unknown name, because known ones become numbers. The statistics function rejects
  // the -1.
  HRESULT get_MosaicCriteria(toviArgStatisticsType* out) override {
    const Variant value = MosaicCriteria.Value(*this);
    return SetOut(value.vt == VT_BSTR ? static_cast<toviArgStatisticsType>(-1) : MosaicCriteria(*this), out);
  }
};

using Args = MosaicByBandIndicesFunctionArguments;

constexpr std::int32_t userDefinedIndex = 0;   // value of the band arithmetic function's Method
constexpr std::int32_t additionOperation = 1;  // value of the arithmetic function's Operation
constexpr std::int64_t mostBytes = 512 << 20;

// Adds terms to the formula that are 0 if all bands are valid, so that pixels with a NoData band are not chosen.
String IndexOfAllBands(std::int32_t bands, const String& formula) {
  String text;
  for (std::int32_t band = 1; band <= bands; ++band) text += FormatString(u"(B%03d * 0) + ", band);
  return text + formula;
}

// A single mosaic of a catalog is replaced by all of its items.
HRESULT OpenItems(const Binding& binding, std::vector<Input>& inputs) {
  const ComPtr<Raster> only = inputs.front().raster;
  const auto catalog = only->view.Dataset() ? Query<IImageCatalog>(only->view.Dataset()->Identity()) : nullptr;
  if (!catalog) return S_OK;
  ComPtr<IVariantArray> items;
  constexpr std::int32_t noLimit = -1;
  RETURN_IF_FAILED(
      binding.Check(Args::Rasters, catalog->GetFieldValues(/*filter=*/nullptr, u"Raster", noLimit, &items)));
  const std::vector<Variant> rasters = ElementsOf(items);
  if (rasters.empty()) return S_OK;
  inputs = std::vector<Input>(rasters.size());
  for (std::size_t i = 0; i < rasters.size(); ++i) RETURN_IF_FAILED(binding.Open(Args::Rasters, rasters[i], inputs[i]));
  return S_OK;
}

class MosaicByBandIndicesFunction final : public RasterFunction {
 public:
  HRESULT Bind(Binding& binding) override;
  HRESULT Read(const Request& request, PixelBlock& out) const override;

 private:
  Input m_mosaic;
  std::int64_t m_rasterCount = 0;
};

HRESULT MosaicByBandIndicesFunction::Bind(Binding& binding) {
  std::vector<Input> inputs;
  RETURN_IF_FAILED(binding.OpenList(Args::Rasters, inputs));
  if (inputs.size() == 1) RETURN_IF_FAILED(OpenItems(binding, inputs));
  RETURN_IF_FAILED(SharePacking(binding, inputs));
  m_rasterCount = std::ssize(inputs);
  toviArgStatisticsType criterion{};
  binding.Typed<IMosaicByBandIndicesFunctionArguments>()->get_MosaicCriteria(&criterion);
  const String index = IndexOfAllBands(inputs.front().BandCount(), Args::BandIndices(binding));

  std::vector<Input> indices(inputs.size());
  for (std::size_t i = 0; i < inputs.size(); ++i) {  // buffered, because the index and the mosaic read the same pixels
    RETURN_IF_FAILED(
        binding.OpenResult(Args::Rasters, {u"BufferedRasterFunction", {{u"Raster", inputs[i]}}}, inputs[i]));
    RETURN_IF_FAILED(binding.OpenResult(
        Args::BandIndices,
        {u"BandArithmeticFunction", {{u"Raster", inputs[i]}, {u"Method", userDefinedIndex}, {u"BandIndexes", index}}},
        indices[i]));
  }
  Input position;
  const auto noRaster =
      std::max<std::int32_t>(100, static_cast<std::int32_t>(m_rasterCount));  // above all positions; usually 100
  RETURN_IF_FAILED(binding.OpenResult(Args::MosaicCriteria,
                                      {u"ArgStatisticsFunction",
                                       {{u"Rasters", indices},
                                        {u"ArgStatisticsType", std::int32_t{criterion}},
                                        {u"UndefinedClass", noRaster},
                                        {u"ExtentType", std::int32_t{toviExtentUnion}},
                                        {u"AllowTies", false},
                                        {u"IgnoreNoData", true},
                                        {u"KeepSlices", true}}},
                                      position));
  // Adds 1, because the mosaic expects positions from 1. The pixel type of the statistics may be too small for the sum.
  RETURN_IF_FAILED(binding.OpenResult(
      Args::MosaicCriteria,
      {u"ArithmeticFunction",
       {{u"Raster", position}, {u"Raster2", 1.0f}, {u"Operation", additionOperation}, {u"AdjustPixelType", false}},
       rstS32},
      position));
  // Takes each pixel from the raster at its position.
  inputs.insert(inputs.begin(), position);
  RETURN_IF_FAILED(binding.OpenResult(Args::Rasters,
                                      {u"StoredPixelsOperation",
                                       {{u"Rasters", inputs},
                                        {u"Operation", std::int32_t{toviLocalPick}},
                                        {u"ExtentType", std::int32_t{toviExtentUnion}}}},
                                      m_mosaic));
  return binding.Describe(m_mosaic, {.values = ResultValues::AllFromInput, .onlyRequestedBands = true});
}

// Large blocks are read in parts: each raster, also that of the positions, needs two blocks, one in its buffer.
HRESULT MosaicByBandIndicesFunction::Read(const Request& request, PixelBlock& out) const {
  const std::int64_t bytesOfPixel =
      (m_rasterCount + 1) * static_cast<std::int64_t>(PixelSize(out.Type())) * std::max(out.Bands(), 1) * 2;
  return ReadInParts(request, out, PartSizeWithin(mostBytes, bytesOfPixel),
                     [this](const Request& part, PixelBlock& block) { return m_mosaic.Read(part, block); });
}

constexpr FunctionClass about{
    .clsid = "28D412E0-158F-49DC-A93C-54ED6B9160A7"_guid,
    .name = u"MosaicByBandIndicesFunction",
    .title = u"Mosaic Rasters By Band Indices",
    .description = u"Mosaic a set of rasters based on the band indices.",
    .help = u"Mosaic that takes each pixel from the image with the highest index.",
    .firstDocumentVersion = 350,
    .streamVersions = {{.sinceDocumentVersion = 20}},
};

const FunctionEntry<about, Args, MosaicByBandIndicesFunction> entry(
    {.clsid = "33CACCA0-188D-4E53-A689-A8D599011233"_guid});

}  // namespace
}  // namespace tovi
