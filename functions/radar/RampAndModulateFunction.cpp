// Turns back the phase that the turning antenna gives to bursts, and restores it after the samples were moved.
#include "functions/radar/RampAndModulateFunctionArguments.h"
#include "module/ObjectMap.h"
#include "platform/sondrel/InterferogramPhase.h"
#include "platform/sondrel/S1TOPSARDeramping.h"

namespace tovi {
namespace {

using Args = FunctionArguments<IRampAndModulateFunctionArguments>;

class RampAndModulateFunction final : public RadarFunction {
 public:
  HRESULT Bind(Binding& binding) override;
  HRESULT Read(const Request& request, PixelBlock& out) const override;

 private:
  HRESULT OpenMapping(const Binding& binding);

  Input m_secondary, m_mapping;  // none to turn phases back
  WKSPoint m_corner{};
  S1TOPSARDerampingDemodulationOperator m_operator;
};

HRESULT RampAndModulateFunction::Bind(Binding& binding) {
  RETURN_IF_FAILED(binding.Open(Args::Raster, m_image));
  if (!IsComplex(m_image.PixelType())) return binding.Refuse(Args::Raster, E_PIXEL_TYPE);
  const String operation = Args::Operation(binding.arguments);
  const bool restores = EqualNoCase(operation, rampOperations[1]);
  if (!restores && FindNoCase(operation, rampOperations[0]) < 0) return binding.Refuse(Args::Operation, E_FAIL);
  if (restores) RETURN_IF_FAILED(OpenMapping(binding));

  const Input& ofBursts = restores ? m_secondary : m_image;
  BasicRasterDataset* const dataset = ofBursts.raster->view.Dataset();
  if (!dataset || !RadarUtil::HasPixelsOfProduct(*dataset) || Failed(m_operator.Create(*dataset)))
    return binding.Refuse(restores ? Args::SecondaryRaster : Args::Raster, E_FAIL,
                          u"The product does not describe the phase of its bursts.");

  const rstPixelType type = m_image.PixelType() == rstComplexF64 ? rstComplexF64 : rstComplexF32;
  RETURN_IF_FAILED(DescribeRadar(binding, m_image, {.pixelType = Forced(type), .dropsStatistics = true}));
  const Grid& grid = m_image.raster->view.grid;
  m_corner = {grid.extent.xmin, grid.extent.ymax};

  String name;
  RETURN_IF_FAILED(RadarUtil::GetFunctionName(ProcessingHistoryNames::RampAndModulate, name));
  if (BasicRasterDataset* const own = m_image.raster->view.Dataset(); own && StepTaken(m_image, name.c_str()))
    RETURN_IF_FAILED(RadarUtil::GenerateUniqueName(*own, ProcessingHistoryNames::RampAndModulate, name));
  const ComPtr<IPropertySet> settings = MakePropertySet();
  settings->SetProperty(Args::Operation, Variant(operation));
  binding.DefineProcessingHistory(m_image, name.c_str(), settings);
  return S_OK;
}

HRESULT RampAndModulateFunction::OpenMapping(const Binding& binding) {
  RETURN_IF_FAILED(binding.Open(Args::MappingRaster, m_mapping));
  RETURN_IF_FAILED(binding.Open(Args::SecondaryRaster, m_secondary));
  if (m_mapping.BandCount() < 2) return binding.Refuse(Args::MappingRaster, E_BAND_COUNT);
  if (m_mapping.PixelType() != rstF32 && m_mapping.PixelType() != rstF64)
    return binding.Refuse(Args::MappingRaster, E_PIXEL_TYPE);
  RadarUtil::RemoveGeodataXform(m_mapping.raster->view);
  return S_OK;
}

HRESULT RampAndModulateFunction::Read(const Request& request, PixelBlock& out) const {
  RETURN_IF_FAILED(m_image.Read(request, out));
  const RadarUtil::ImagePlace place = RadarUtil::AdjustTLC(request, m_corner);
  if (!m_mapping.raster) return m_operator.ProcessBlock(place, out);

  // The bands tell by how many columns a sample was further right, and by how many rows it was higher up.
  ComPtr<PixelBlock> offsets;
  RETURN_IF_FAILED(m_mapping.Read(request, out, 2, rstF64, offsets));
  const auto width = static_cast<std::size_t>(out.Width());
  std::vector<double> columns(width), rows(width), phases(width);
  for (std::int32_t row = 0; row < out.Height(); ++row) {
    const std::int64_t first = std::int64_t{row} * out.Width();
    for (std::size_t i = 0; i < width; ++i) {
      const auto pixel = static_cast<std::size_t>(first) + i;
      const bool isKnown = offsets->Mask(0).IsValid(static_cast<std::int64_t>(pixel));
      columns[i] = static_cast<double>(place.column) + static_cast<double>(i) + offsets->Pixels<double>(0)[pixel];
      rows[i] = isKnown ? static_cast<double>(place.row + row) - offsets->Pixels<double>(1)[pixel] : noCoordinate;
    }
    m_operator.ComputeDerampingDemodulationPhase(columns, rows, phases);
    RETURN_IF_FAILED(TurnBack(out, first, phases));
  }
  return S_OK;
}

constexpr FunctionClass about{
    .clsid = "60B8FA3B-7CE5-49AA-9864-C1CF8C56634A"_guid,
    .name = u"RampAndModulateFunction",
    .title = u"Ramp and Modulate Function",
    .description = u"Ramp and Modulate Function",
    .make = MakeFunction<RampAndModulateFunction>,
    .arguments = IRampAndModulateFunctionArguments::iid,
    .documentVersion = 11,
};

const ObjectMapEntry entry(FunctionRow<about, RadarObject>, CATID_RasterFunction);
const ObjectMapEntry argumentsEntry(ArgumentsOf<about, Args>({.clsid = "6F2713D6-D727-4FD9-8F2B-3D505F9FAE34"_guid,
                                                              .documentVersion = 11}));

}  // namespace
}  // namespace tovi
