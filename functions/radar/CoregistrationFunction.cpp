// Lays a secondary radar image on the pixels of a reference image of the same place.
#include <cmath>

#include "functions/radar/CoregisteredKeys.h"
#include "functions/radar/CoregistrationFunctionArguments.h"
#include "functions/radar/SampleInterpolation.h"
#include "module/ObjectMap.h"
#include "platform/host/pixels/PixelRows.h"
#include "platform/pelmora/parallel/Threads.h"
#include "platform/runtime/ErrorInfo.h"

namespace tovi {
namespace {

using Args = FunctionArguments<ICoregistrationFunctionArguments>;

// A part of the image that moves, as numbers; NaN stands for what is missing. Complex samples take two planes.
class Samples {
 public:
  HRESULT Read(const Raster& image, std::int64_t left, std::int64_t top, std::int32_t width, std::int32_t height) {
    m_isComplex = !IsReal(image.view.pixelType);
    m_left = left;
    m_top = top;
    m_block = PixelBlock::Create(width, height, image.BandCount(), m_isComplex ? rstComplexF64 : rstF64);
    return image.Read(left, top, *m_block);
  }

  // The values of one band: real ones, or the magnitudes of pairs, or both parts of these.
  std::vector<std::vector<double>> Planes(std::int32_t band, bool keepsPairs) const {
    const std::int64_t count = m_block->Count();
    std::vector<std::vector<double>> planes(keepsPairs ? 2 : 1, std::vector<double>(static_cast<std::size_t>(count)));
    if (!m_isComplex) {
      LoadPixelsOrNaN(*m_block, band, 0, count, planes[0].data());
      return planes;
    }
    const double* pair = m_block->Pixels<double>(band);
    const BitMask mask = m_block->Mask(band);
    for (std::size_t i = 0; i < planes[0].size(); ++i, pair += 2) {
      const bool isValid = mask.IsValid(static_cast<std::int64_t>(i)) && !std::isnan(pair[0]) && !std::isnan(pair[1]);
      planes[0][i] = !isValid ? noCoordinate : keepsPairs ? pair[0] : std::sqrt(pair[0] * pair[0] + pair[1] * pair[1]);
      if (keepsPairs) planes[1][i] = isValid ? pair[1] : noCoordinate;
    }
    return planes;
  }

  std::int32_t Width() const { return m_block->Width(); }
  std::int64_t Left() const { return m_left; }
  std::int64_t Top() const { return m_top; }

 private:
  bool m_isComplex = false;
  std::int64_t m_left = 0, m_top = 0;
  ComPtr<PixelBlock> m_block;
};

class CoregistrationFunction final : public RadarFunction {
 public:
  HRESULT Bind(Binding& binding) override;
  HRESULT Read(const Request& request, PixelBlock& out) const override;

 private:
  HRESULT ReadRows(const Request& request, std::int32_t first, std::int32_t end, PixelBlock& out) const;

  Input m_reference, m_mapping;
  WKSPoint m_corner{};
};

HRESULT CoregistrationFunction::Bind(Binding& binding) {
  RETURN_IF_FAILED(binding.Open(Args::Raster, m_image));
  RETURN_IF_FAILED(binding.Open(Args::ReferenceRaster, m_reference));
  RETURN_IF_FAILED(binding.OpenResult(Args::Raster,
                                      {u"CoregistrationMappingFunction",
                                       {{Args::ReferenceRaster, m_reference},
                                        {Args::Raster, m_image},
                                        {Args::DEM, Args::DEM.Value(binding.arguments)},
                                        {Args::CorrectGeoid, Args::CorrectGeoid(binding.arguments)}},
                                       rstF64},
                                      m_mapping));
  RETURN_IF_FAILED(DescribeRadar(binding, m_reference, {.dropsStatistics = true}));
  RadarUtil::RemoveGeodataXform(m_image.raster->view);
  RadarUtil::RemoveGeodataXform(m_mapping.raster->view);
  m_corner = RadarUtil::CornerOf(*m_reference.raster->view.Dataset());

  binding.PassKeyProperties(m_image);
  binding.PassBandProperties(m_image);
  RETURN_IF_FAILED(DefineCoregisteredKeys(binding, m_image, m_reference));
  binding.DefineProcessingHistory(m_image, u"Coregistration", StepTaken(m_mapping, u"CoregistrationMapping"));
  return S_OK;
}

// The image lies to the right of the output by the first band of the mapping, and above it by the second.
HRESULT CoregistrationFunction::ReadRows(const Request& request, std::int32_t first, std::int32_t end,
                                         PixelBlock& out) const {
  const Request part{request.column, request.row + first, request.output, request.grid};
  const std::int32_t width = out.Width();
  const auto size = PixelBlock::Create(width, end - first, 1, rstU8);
  ComPtr<PixelBlock> offsets;
  RETURN_IF_FAILED(m_mapping.Read(part, *size, 2, rstF64, offsets));
  const BitMask isMapped = offsets->Mask(0);
  const RadarUtil::ImagePlace place = RadarUtil::AdjustTLC(part, m_corner);
  const auto placeOf = [&](std::int64_t i) -> WKSPoint {
    return {static_cast<double>(place.column + i % width) + offsets->Pixels<double>(0)[i],
            static_cast<double>(place.row + i / width) - offsets->Pixels<double>(1)[i]};
  };
  WKSEnvelope box{INFINITY, INFINITY, -INFINITY, -INFINITY};
  for (std::int64_t i = 0; i < isMapped.Count(); ++i) {
    if (!isMapped.IsValid(i)) continue;
    const WKSPoint point = placeOf(i);
    box = {std::min(box.xmin, point.x), std::min(box.ymin, point.y), std::max(box.xmax, point.x),
           std::max(box.ymax, point.y)};
  }
  if (!(box.xmin <= box.xmax)) return S_OK;

  constexpr std::int32_t before = 2, after = 4;  // pixels that an interpolation looks at
  Samples samples;
  const auto left = static_cast<std::int64_t>(box.xmin) - before, top = static_cast<std::int64_t>(box.ymin) - before;
  RETURN_IF_FAILED(samples.Read(*m_image.raster, left, top, static_cast<std::int32_t>(box.xmax - left) + after,
                                static_cast<std::int32_t>(box.ymax - top) + after));
  const bool makesPairs = !IsReal(out.Type());
  for (std::int32_t band = 0; band < std::min(out.Bands(), m_image.BandCount()); ++band) {
    const std::vector<std::vector<double>> planes = samples.Planes(band, makesPairs);
    BitMask mask = out.Mask(band);
    const auto fill = [&]<class T>(T) {
      T* const target = out.Pixels<T>(band);
      ParallelRows(end - first, [&](std::int32_t from, std::int32_t to) {
        for (std::int64_t i = std::int64_t{from} * width; i < std::int64_t{to} * width; ++i) {
          if (!isMapped.IsValid(i)) continue;
          const WKSPoint point = placeOf(i);
          const auto column = static_cast<std::int64_t>(point.x), row = static_cast<std::int64_t>(point.y);
          const std::int64_t pixel = (row - top) * samples.Width() + column - left;
          if (std::isnan(planes[0][static_cast<std::size_t>(pixel)])) continue;
          const CubicWeights across(point.x - static_cast<double>(column)), down(point.y - static_cast<double>(row));
          const std::int64_t own = std::int64_t{first} * width + i;
          for (std::size_t plane = 0; plane < planes.size(); ++plane) {
            const double value = InterpolateSample(planes[plane].data() + pixel, samples.Width(), across, down);
            target[own * static_cast<std::int64_t>(planes.size()) + static_cast<std::int64_t>(plane)] =
                StoreValue<T>(value, Store{Store::Rounding::Truncate, Store::Overflow::Saturate});
          }
          mask.SetValid(own);
        }
      });
    };
    VisitPixelType(RealPixelType(out.Type()), fill);
  }
  return S_OK;
}

HRESULT CoregistrationFunction::Read(const Request& request, PixelBlock& out) const {
  constexpr std::int64_t mostPixels = 1 << 20;  // whose places are held at once
  if (!IsReal(out.Type()) && IsReal(m_image.PixelType()))
    return ChainError(E_NOTIMPL, {}, Args::Raster, u"The image has no phase, but the reference does.");
  for (std::int32_t band = 0; band < out.Bands(); ++band) out.Mask(band).SetAllInvalid();
  const auto rows = static_cast<std::int32_t>(std::clamp<std::int64_t>(mostPixels / out.Width() / 8 * 8, 8, 1 << 20));
  for (std::int32_t row = 0; row < out.Height(); row += rows)
    RETURN_IF_FAILED(ReadRows(request, row, std::min(row + rows, out.Height()), out));
  return S_OK;
}

constexpr FunctionClass about{
    .clsid = "062174F1-3C0E-45AE-B33A-30C98830AFD5"_guid,
    .name = u"CoregistrationFunction",
    .title = u"Coregistration Function",
    .description = u"Coregister a raster to a reference raster.",
    .make = MakeFunction<CoregistrationFunction>,
    .arguments = ICoregistrationFunctionArguments::iid,
    .documentVersion = 11,
};

const ObjectMapEntry entry(FunctionRow<about, RadarObject>, CATID_RasterFunction);
const ObjectMapEntry argumentsEntry(ArgumentsOf<about, Args>({.clsid = "ACEB1CAD-FCBA-4C2B-8EFA-FE88A2209E94"_guid,
                                                              .documentVersion = 11}));

}  // namespace
}  // namespace tovi
