// Deramping: removes the phase that the rotating antenna beam adds to bursts, and restores it after resampling.
#include "functions/radar/RadarFunction.h"
#include "module/ObjectMap.h"
#include "platform/host/pixels/PixelRows.h"
#include "platform/parallel/Threads.h"
#include "platform/radar/InterferogramPhase.h"
#include "platform/radar/S1TOPSARDeramping.h"
#include "platform/runtime/ErrorInfo.h"

namespace tovi {
namespace {

constexpr const char16_t *deramping = u"DERAMPING", *reramping = u"RERAMPING/REMODULATION";
constexpr const char16_t* rampOperations[] = {deramping, reramping};

struct IRampAndModulateFunctionArguments : ArgumentsInterface {
  static constexpr GUID iid = "A6BA4B14-4EA9-4FD7-B67A-FC7285DCEFA8"_guid;
  ARGUMENT(IUnknown*, Raster)
  ARGUMENT(IUnknown*, SecondaryRaster, .need = Need::IfEffective, .onlyWith = {u"Operation", u"RERAMPING/REMODULATION"},
           .help = u"The image with bursts from which Raster was resampled.")
  ARGUMENT(IUnknown*, MappingRaster, .need = Need::IfEffective, .onlyWith = {u"Operation", u"RERAMPING/REMODULATION"},
           .help = u"The original position of each pixel in SecondaryRaster, from CoregistrationMapping.")
  ARGUMENT(String, Operation, .texts = rampOperations, .need = Need::Always,
           .help = u"DERAMPING removes the phase ramp of bursts, RERAMPING/REMODULATION restores it.")
};

using Args = FunctionArguments<IRampAndModulateFunctionArguments>;

// Keeps 64-bit floating types and turns the complex integers into rstComplexF32. Types that are
// not listed become rstF32, so a real image can be described here although Read refuses to fill a
// real block from it.
rstPixelType OutputTypeOf(rstPixelType image) {
  switch (image) {
    case rstF64:
    case rstComplexF64: return image;
    case rstS32:
    case rstComplexF32:
    case rstComplexS16:
    case rstComplexS32: return rstComplexF32;
    default: return rstF32;
  }
}

// Serves both directions. After Bind, m_mapping.raster is the switch: it is set only for
// restoring, and Read tests it instead of the operation's text.
class RampAndModulateFunction final : public RadarFunction {
 public:
  HRESULT Bind(Binding& binding) override;
  HRESULT Read(const Request& request, PixelBlock& out) const override;

 private:
  HRESULT OpenMapping(const Binding& binding);
  HRESULT Restore(const Request& request, PixelBlock& samples) const;

  Input m_secondary, m_mapping;  // only for restoring
  WKSPoint m_corner{};           // the upper left one of the image
  S1TOPSARDerampingDemodulationOperator m_operator;
};

HRESULT RampAndModulateFunction::Bind(Binding& binding) {
  RETURN_IF_FAILED(binding.Open(Args::Raster, m_image));
  const String operation = Args::Operation(binding);
  // Restoring needs the whole name, while for deramping it is enough that the word occurs:
  // "Deramping/Demodulation" would pass this test too. Case does not matter in either.
  const bool restores = EqualNoCase(operation, reramping);
  if (!restores && FindNoCase(operation, deramping) < 0) return binding.Refuse(Args::Operation, E_FAIL);
  if (restores) RETURN_IF_FAILED(OpenMapping(binding));

  // The ramp depends on where a sample lies in its burst, so the operator is created from the
  // image that still has the bursts. When restoring, that is the secondary image, because Raster
  // has been resampled to other pixels. The check for clipping applies to the same image.
  const Input& burstImage = restores ? m_secondary : m_image;
  RETURN_IF_FAILED(RefuseClippedImage(binding, burstImage));
  BasicRasterDataset* const dataset = burstImage.raster->view.Dataset();
  if (!dataset || Failed(m_operator.Create(*dataset)))
    return binding.Refuse(restores ? Args::SecondaryRaster : Args::Raster, E_FAIL,
                          u"The product does not state the phase of its bursts.");

  RETURN_IF_FAILED(DescribeRadar(binding, m_image, {.pixelType = Always(OutputTypeOf(m_image.PixelType()))}));
  const Grid& grid = m_image.raster->view.grid;
  // Taken after DescribeRadar, which removes the image's transform, so that the corner is in pixel
  // coordinates. There y points up, and the top is ymax.
  m_corner = {grid.extent.xmin, grid.extent.ymax};

  String name;
  RETURN_IF_FAILED(RadarUtil::GetFunctionName(ProcessingHistoryNames::RampAndModulate, name));
  // The history may already hold this step, for example if Raster was deramped earlier and is now
  // restored. A unique name keeps the two entries apart.
  if (BasicRasterDataset* const own = m_image.raster->view.Dataset(); own && FindHistoryStep(m_image, name.c_str()))
    RETURN_IF_FAILED(RadarUtil::GenerateUniqueName(*own, ProcessingHistoryNames::RampAndModulate, name));
  binding.DefineProcessingHistory(m_image, name.c_str(), MakePropertySet({{Args::Operation, operation}}));
  return S_OK;
}

HRESULT RampAndModulateFunction::OpenMapping(const Binding& binding) {
  RETURN_IF_FAILED(binding.Open(Args::MappingRaster, m_mapping));
  RETURN_IF_FAILED(binding.Open(Args::SecondaryRaster, m_secondary));
  // Restore reads the first band as column offsets and the second as row offsets, and ignores
  // further ones.
  if (m_mapping.BandCount() < 2) return binding.Refuse(Args::MappingRaster, E_BAND_COUNT);
  if (m_mapping.PixelType() != rstF32 && m_mapping.PixelType() != rstF64)
    return binding.Refuse(Args::MappingRaster, E_PIXEL_TYPE);
  // Pixels are paired by their columns and rows. DescribeRadar does the same for the main input.
  RadarUtil::RemoveGeodataXform(m_mapping.raster->view);
  return S_OK;
}

HRESULT RampAndModulateFunction::Read(const Request& request, PixelBlock& out) const {
  // Fails only if the image and the requested block are both real. A complex image may fill a real
  // block, because ComputeSamples works on complex samples and converts them at the end.
  if (!IsComplex(m_image.PixelType()) && !IsComplex(out.Type()))
    return ChainError(m_mapping.raster ? E_NOTIMPL : E_FAIL, {}, Args::Raster, u"The image must be complex.");
  return ComputeSamples(m_image, out, [&](PixelBlock& samples) -> HRESULT {
    RETURN_IF_FAILED(m_image.Read(request, samples));
    if (m_mapping.raster) return Restore(request, samples);
    return m_operator.ProcessBlock(RadarUtil::AdjustTLC(request, m_corner), samples);
  });
}

// The bands of the mapping contain how much further right, and how much further up, each sample was before it was
// moved.
HRESULT RampAndModulateFunction::Restore(const Request& request, PixelBlock& samples) const {
  const RadarUtil::ImagePlace place = RadarUtil::AdjustTLC(request, m_corner);
  ComPtr<PixelBlock> offsets;
  // Read for the same request as the samples, so equal indices mean the same pixel. Doubles are
  // used whatever type the mapping has, as the positions are computed in them.
  RETURN_IF_FAILED(m_mapping.ReadNewBlock(request, samples, /*bands=*/2, rstF64, offsets));
  const auto width = static_cast<std::size_t>(samples.Width());
  return ParallelRows(samples, [&](std::int32_t begin, std::int32_t end) -> HRESULT {
    // Each call of the lambda has its own buffers, so threads working on different rows do not
    // share them.
    std::vector<double> columns(width), rows(width), phases(width);
    for (std::int32_t row = begin; row < end; ++row) {
      const std::int64_t first = std::int64_t{row} * samples.Width();
      // A pixel without a valid offset becomes NaN and stays NaN in the sums below, instead of
      // getting a position as if it had not moved.
      LoadPixelsOrNaN(*offsets, /*band=*/0, first, samples.Width(), columns.data());
      LoadPixelsOrNaN(*offsets, /*band=*/1, first, samples.Width(), rows.data());
      for (std::size_t i = 0; i < width; ++i) {
        // Rows count downwards but the second offset counts upwards, hence the minus below. With
        // the block at column 1000 and row 200, the sample at i = 4 and row = 3 with offsets 2.5
        // and 1.5 was at column 1006.5 and row 201.5.
        columns[i] += static_cast<double>(place.column) + static_cast<double>(i);
        rows[i] = static_cast<double>(place.row + row) - rows[i];
      }
      m_operator.ComputeDerampingDemodulationPhase(columns, rows, phases);
      // Undoes the rotation by which deramping cancelled the ramp.
      RETURN_IF_FAILED(RemovePhase(samples, first, phases));
    }
    return S_OK;
  });
}

constexpr FunctionClass about{
    .clsid = "60B8FA3B-7CE5-49AA-9864-C1CF8C56634A"_guid,
    .name = u"RampAndModulateFunction",
    .title = u"Ramp and Modulate Function",
    .description = u"Ramp and Modulate Function",
    .help = u"Removes or restores the phase ramp of Sentinel-1 bursts (deramping).",
    .firstDocumentVersion = 11,
};

// RadarObject answers with the radar properties of m_image, so when restoring they are those of
// Raster and not of SecondaryRaster.
const FunctionEntry<about, Args, RadarObject<RampAndModulateFunction>> entry(
    {.clsid = "6F2713D6-D727-4FD9-8F2B-3D505F9FAE34"_guid});

}  // namespace
}  // namespace tovi
