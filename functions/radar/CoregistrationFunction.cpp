// Coregistration: resamples a secondary radar image to the pixels of a reference image of the same place.

#include "functions/radar/CoregisteredKeys.h"
#include "functions/radar/SampleInterpolation.h"
#include "module/ObjectMap.h"
#include "platform/host/pixels/PixelRows.h"
#include "platform/parallel/Threads.h"

namespace tovi {
namespace {

// Fills each output pixel with the value the secondary image has at the same ground. Bind opens
// both images and then a nested mapping function, whose result tells for each reference pixel how
// far away its counterpart lies. Read clears the masks and splits the block into parts, which
// several threads pass to ReadPart. That method turns offsets into positions, reads one window of
// the secondary image that encloses them, and interpolates band by band with Samples and
// Interpolation. Bind has to come first, since Read only uses the members that it set.
struct ICoregistrationFunctionArguments : ArgumentsInterface {
  static constexpr GUID iid = "4DF7FB09-562A-4C91-A365-50B3AB9CE570"_guid;
  ARGUMENT(IUnknown*, Raster, .help = u"The image that is resampled.")
  ARGUMENT(IUnknown*, ReferenceRaster, .help = u"The image whose pixels the output gets.")
  ARGUMENT(IUnknown*, DEM, .need = Need::Never, .help = helpOfOptionalDEM)
  ARGUMENT(bool, CorrectGeoid, .helpOmitsDefault = true, .help = helpOfCorrectGeoid)
};

using Args = FunctionArguments<ICoregistrationFunctionArguments>;

// A part of the secondary image as doubles, with NaN for missing pixels. Complex samples take two planes.
class Samples {
 public:
  // Has the samples converted to doubles, so that Planes needs to tell only real from complex.
  // Planes may be called only after this, because the block does not exist before.
  HRESULT Read(const Input& image, const Request& window, std::int32_t width, std::int32_t height) {
    m_isComplex = !IsReal(image.PixelType());
    m_block = PixelBlock::Create(width, height, image.BandCount(), m_isComplex ? rstComplexF64 : rstF64);
    return image.Read(window, *m_block);
  }

  // Returns the values of one band: real samples, or the magnitudes of complex ones, or their real and imaginary parts.
  std::vector<std::vector<double>> Planes(std::int32_t band, bool keepsPairs) const {
    const std::int64_t count = m_block->Count();
    std::vector<std::vector<double>> planes(keepsPairs ? 2 : 1, std::vector<double>(static_cast<std::size_t>(count)));
    if (!m_isComplex) {
      // Only the first plane is filled here. Bind refuses a real image with a complex reference,
      // the case that would need a second one.
      LoadPixelsOrNaN(*m_block, band, /*first=*/0, count, planes[0].data());
      return planes;
    }
    // Real and imaginary parts alternate, so each sample advances the pointer by two doubles.
    const double* pair = m_block->Pixels<double>(band);
    const BitMask mask = m_block->Mask(band);
    for (std::size_t i = 0; i < planes[0].size(); ++i, pair += 2) {
      // A sample counts as missing if either of its parts is NaN, even where the mask calls it
      // valid.
      const bool isValid = mask.IsValid(static_cast<std::int64_t>(i)) && !std::isnan(pair[0]) && !std::isnan(pair[1]);
      // The parts 3 and 4 give the magnitude 5. A missing sample becomes NaN in both planes, which
      // lets Interpolation::At test the first plane alone.
      planes[0][i] = !isValid ? missing : keepsPairs ? pair[0] : std::sqrt(pair[0] * pair[0] + pair[1] * pair[1]);
      if (keepsPairs) planes[1][i] = isValid ? pair[1] : missing;
    }
    return planes;
  }

 private:
  static constexpr double missing = std::numeric_limits<double>::quiet_NaN();
  bool m_isComplex = false;
  ComPtr<PixelBlock> m_block;
};

// Interpolates the planes, whose first value is at column `left` and row `top` of the image.
class Interpolation {
 public:
  static constexpr std::size_t maximumCount = PositionsInRow::count;
  using Values = double[2][maximumCount];  // for each plane

  // The width is the distance between rows in the planes. Positions are not checked against the
  // planes, so the caller must include the pixels around each position that an interpolation
  // needs.
  Interpolation(std::vector<std::vector<double>> planes, std::int64_t left, std::int64_t top, std::int32_t width)
      : m_planes(std::move(planes)), m_left(left), m_top(top), m_width(width) {}

  // Interpolates at the first `maximumCount` positions if they are side by side, and otherwise only at the first one.
  // Returns the number of these positions; 0 if there is no value.
  std::size_t At(std::span<const WKSPoint> positions, Values& out) const {
    const WKSPoint& first = positions.front();
    // The cast drops the fraction, which equals rounding down here, because the mapping keeps only
    // positions at least 3 pixels inside the image.
    const auto column = static_cast<std::int64_t>(first.x), row = static_cast<std::int64_t>(first.y);
    // With left 106, top 47 and width 98, the position (108.4, 49.5) gives (49 - 47) * 98 + 108 -
    // 106 = 198.
    const std::int64_t pixel = (row - m_top) * m_width + column - m_left;
    PositionsInRow inRow;
    bool areInterpolated = AreSideBySide(positions, inRow);
    // If a plane fails after another one succeeded, the values already written do no harm: the
    // code below overwrites the first of each plane, and the returned count covers no more.
    for (std::size_t plane = 0; plane < m_planes.size() && areInterpolated; ++plane)
      areInterpolated = InterpolateSamples(m_planes[plane].data() + pixel, m_width, inRow, out[plane]);
    if (areInterpolated) return maximumCount;
    // The pixel that contains the position decides whether there is a value.
    if (std::isnan(m_planes[0][static_cast<std::size_t>(pixel)])) return 0;
    const CubicWeights across(first.x - static_cast<double>(column)), down(first.y - static_cast<double>(row));
    for (std::size_t plane = 0; plane < m_planes.size(); ++plane)
      out[plane][0] = InterpolateSample(m_planes[plane].data() + pixel, m_width, across, down);
    return 1;
  }

 private:
  // Position i must lie in the i-th column after the first position's, and in the same row. After
  // 12.3, the position 13.4 leaves 0.4 and fits, but 14.1 leaves 1.1 and does not.
  static bool AreSideBySide(std::span<const WKSPoint> positions, PositionsInRow& out) {
    if (positions.size() < maximumCount) return false;
    const double column = std::floor(positions[0].x), row = std::floor(positions[0].y);
    for (std::size_t i = 0; i < maximumCount; ++i) {
      out.across[i] = positions[i].x - column - static_cast<double>(i);
      out.down[i] = positions[i].y - row;
      // The negated form also rejects NaN, for which every comparison is false.
      if (!(out.across[i] >= 0 && out.across[i] < 1 && out.down[i] >= 0 && out.down[i] < 1)) return false;
    }
    return true;
  }

  std::vector<std::vector<double>> m_planes;
  std::int64_t m_left, m_top;
  std::int32_t m_width;
};

// Returns the type of the reference, unless it is an integer type and the image's is not: most samples of a calibrated
// image are below 1.
rstPixelType ResampledType(rstPixelType imageType, rstPixelType referenceType) {
  // An integer image takes the type of the reference, whatever that is. So does any image if the
  // reference is not of an integer type.
  if (IsInteger(RealPixelType(imageType)) || !IsInteger(RealPixelType(referenceType))) return referenceType;
  // A complex float image with a 16-bit integer reference becomes real float, not complex, because
  // the reference decides whether pairs are kept.
  return IsReal(referenceType) ? RealPixelType(imageType) : imageType;
}

// The inherited m_image is the secondary image here, whereas in CoregistrationMappingFunction it
// is the reference.
class CoregistrationFunction final : public RadarFunction {
 public:
  HRESULT Bind(Binding& binding) override;
  HRESULT Read(const Request& request, PixelBlock& out) const override;

 private:
  struct Part {
    std::int32_t column, row, width, height;  // of the block
  };
  HRESULT ReadPart(const Request& request, const Part& part, PixelBlock& out) const;

  Input m_reference, m_mapping;
  WKSPoint m_cornerOfReference{};  // the upper left one of the reference image
};

HRESULT CoregistrationFunction::Bind(Binding& binding) {
  RETURN_IF_FAILED(binding.Open(Args::Raster, m_image));
  RETURN_IF_FAILED(binding.Open(Args::ReferenceRaster, m_reference));
  // ReadPart fills band b of the output from band b of the image, so each output band needs a
  // counterpart.
  if (m_image.BandCount() < m_reference.BandCount())
    return binding.Refuse(Args::Raster, E_BAND_COUNT, u"The image has fewer bands than the reference.");
  for (const Input* input : {&m_image, &m_reference})
    if (!IsReal(input->PixelType()) && !IsComplex(input->PixelType()))
      return binding.Refuse(input->argument, E_INVALIDARG, u"The raster has no pixels of a radar image.");
  // Phase cannot be derived from real samples. The opposite case is allowed and yields magnitudes.
  if (IsReal(m_image.PixelType()) && IsComplex(m_reference.PixelType()))
    return binding.Refuse(Args::Raster, E_NOTIMPL, u"The image has no phase, but the reference does.");
  RETURN_IF_FAILED(binding.OpenResult(nullptr,  // the mapping function reports which argument is wrong
                                      {u"CoregistrationMappingFunction",
                                       {{Args::ReferenceRaster, m_reference},
                                        {Args::Raster, m_image},
                                        {Args::DEM, Args::DEM.Value(binding)},
                                        {Args::CorrectGeoid, Args::CorrectGeoid.Value(binding)}},
                                       rstF64},
                                      m_mapping));
  const ComPtr<MultidimensionalInfo> slices = m_image.raster->Slices();
  RETURN_IF_FAILED(DescribeRadar(binding, m_reference,
                                 {.pixelType = ResampledType(m_image.PixelType(), m_reference.PixelType()),
                                  .slices = slices ? Make<MultidimensionalInfo>(slices->cube) : nullptr}));
  // This comes after the mapping is opened, because the mapping refuses rasters whose transform
  // does not move pixels.
  RadarUtil::RemoveGeodataXform(m_image.raster->view);  // both are read by column and row
  RadarUtil::RemoveGeodataXform(m_mapping.raster->view);
  m_image.UseOwnSettings({.options = IgnoreReaderSettings});  // its pixels are not on the reader's grid
  m_cornerOfReference = RadarUtil::CornerInWholeImage(*m_reference.raster->view.Dataset());

  binding.PassKeyProperties(m_image);
  binding.PassBandProperties(m_image);
  // In this case Planes turns the samples into magnitudes, so the unit is set to match.
  if (IsComplex(m_image.PixelType()) && IsReal(m_reference.PixelType()))
    binding.DefineKeyProperty(c_name_Unit, u"Amplitude");
  RETURN_IF_FAILED(DefineCoregisteredKeys(binding, m_image, m_reference));
  binding.DefineProcessingHistory(m_image, u"Coregistration", FindHistoryStep(m_mapping, u"CoregistrationMapping"));
  return S_OK;
}

// The bands of the mapping contain how much further right, and how much further up, each pixel is in the secondary
// image.
HRESULT CoregistrationFunction::ReadPart(const Request& request, const Part& part, PixelBlock& out) const {
  const Request window{request.column + part.column, request.row + part.row, request.reader, request.grid};
  const auto offsets = PixelBlock::Create(part.width, part.height, /*bands=*/2, rstF64);
  RETURN_IF_FAILED(m_mapping.Read(window, *offsets));
  // The mapping sets all its bands valid together, so the mask of the first one serves for both
  // offsets.
  const BitMask isMapped = offsets->Mask(0);
  // Offsets count from the pixel's place in the whole reference image, so the place must be found
  // in the same way as in the mapping's Read.
  const RadarUtil::ImagePlace place = RadarUtil::AdjustTLC(window, m_cornerOfReference);
  std::vector<WKSPoint> points(static_cast<std::size_t>(offsets->Count()));
  // The box starts inverted, so that the first mapped point sets all four sides.
  WKSEnvelope box{INFINITY, INFINITY, -INFINITY, -INFINITY};
  for (std::int64_t i = 0; i < isMapped.Count(); ++i) {
    if (!isMapped.IsValid(i)) continue;
    WKSPoint& point = points[static_cast<std::size_t>(i)];
    // In a part 1024 wide at column 100 and row 50, i = 1030 is column 106 and row 51. Offsets of
    // 2.4 and 1.5 lead to x = 108.4 and y = 49.5; the second is subtracted because it points up
    // while rows count down.
    point = {static_cast<double>(place.column + i % part.width) + offsets->Pixels<double>(0)[i],
             static_cast<double>(place.row + i / part.width) - offsets->Pixels<double>(1)[i]};
    box = {std::min(box.xmin, point.x), std::min(box.ymin, point.y), std::max(box.xmax, point.x),
           std::max(box.ymax, point.y)};
  }
  // Without a mapped pixel the box is still inverted, and the part stays invalid as Read left it.
  if (!(box.xmin <= box.xmax)) return S_OK;

  constexpr std::int32_t before = 2, after = 4;  // pixels that an interpolation needs
  Samples samples;
  const auto left = static_cast<std::int64_t>(box.xmin) - before, top = static_cast<std::int64_t>(box.ymin) - before;
  // For x from 108.4 to 200.7, left is 106 and the stride 94 + 4 = 98. The window then ends at
  // column 203, three beyond the pixel of the last position.
  const std::int32_t stride = static_cast<std::int32_t>(box.xmax - left) + after;
  RETURN_IF_FAILED(samples.Read(m_image, {left, top, request.reader, request.grid}, stride,
                                static_cast<std::int32_t>(box.ymax - top) + after));
  for (std::int32_t band = 0; band < out.Bands(); ++band) {
    const std::int64_t planeCount = IsReal(out.Type()) ? 1 : 2;
    // For real output of a complex image, magnitudes are taken before the interpolation, not after
    // it.
    const Interpolation interpolation(samples.Planes(band, planeCount == 2), left, top, stride);
    BitMask mask = out.Mask(band);
    // The unnamed parameter only carries the type of a stored number, which VisitPixelType
    // selects.
    const auto fill = [&]<class T>(T) {
      Interpolation::Values values;
      std::size_t count = 0;
      // The step is at least 1, so that a pixel without a value is passed over and the loop still
      // ends.
      for (std::size_t i = 0; i < points.size(); i += std::max<std::size_t>(count, 1)) {
        const std::size_t column = i % static_cast<std::size_t>(part.width),
                          row = i / static_cast<std::size_t>(part.width);
        // The span ends with the row of the part, so positions of the next row are not taken for
        // neighbours.
        const std::span<const WKSPoint> restOfRow(&points[i], static_cast<std::size_t>(part.width) - column);
        count = points[i].IsEmpty() ? 0 : interpolation.At(restOfRow, values);
        // For row 1 and column 5 of a part at row 64 and column 1024, in a block 2000 wide, this
        // is 65 * 2000 + 1029 = 131029.
        const std::int64_t first =
            (part.row + static_cast<std::int64_t>(row)) * out.Width() + part.column + static_cast<std::int64_t>(column);
        T* target = out.Pixels<T>(band) + first * planeCount;
        for (std::size_t k = 0; k < count; ++k) {
          // The planes are interleaved again here, real part first. Integer types lose the
          // fraction and are clamped: 300.7 becomes 255 in an unsigned byte.
          for (std::int64_t plane = 0; plane < planeCount; ++plane)
            *target++ = StoreValue<T>(values[plane][k], {Store::Rounding::Truncate, Store::Overflow::ClampToType});
          mask.SetValid(first + static_cast<std::int64_t>(k));
        }
      }
    };
    VisitPixelType(RealPixelType(out.Type()), fill);
  }
  return S_OK;
}

HRESULT CoregistrationFunction::Read(const Request& request, PixelBlock& out) const {
  constexpr std::int32_t columnsAtOnce = 1024, rowsAtOnce = 64;  // few enough to stay in the processor's cache
  // ReadPart only ever sets pixels valid, so the masks must be cleared before the threads start.
  for (std::int32_t band = 0; band < out.Bands(); ++band) out.Mask(band).SetAllInvalid();
  return ParallelRows(out, [&](std::int32_t first, std::int32_t end) -> HRESULT {
    // The last part of a range is shorter: 150 rows are read as 64, 64 and 22.
    for (std::int32_t row = first; row < end; row += rowsAtOnce)
      for (std::int32_t column = 0; column < out.Width(); column += columnsAtOnce)
        RETURN_IF_FAILED(ReadPart(
            request, {column, row, std::min(columnsAtOnce, out.Width() - column), std::min(rowsAtOnce, end - row)},
            out));
    return S_OK;
  });
}

constexpr FunctionClass about{
    .clsid = "062174F1-3C0E-45AE-B33A-30C98830AFD5"_guid,
    .name = u"CoregistrationFunction",
    .description = u"Coregister a raster to a reference raster.",
    .help = u"Coregisters a radar image: resamples it to the pixels of another one.",
    .firstDocumentVersion = 11,
    .isListedForUsers = false,
};

const FunctionEntry<about, Args, RadarObject<CoregistrationFunction>> entry(
    {.clsid = "ACEB1CAD-FCBA-4C2B-8EFA-FE88A2209E94"_guid});

}  // namespace
}  // namespace tovi
