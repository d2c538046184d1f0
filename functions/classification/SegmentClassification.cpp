// Gives all pixels of a segment the class of its attributes.
#include "functions/classification/Classifier.h"
#include "functions/classification/ClassifyFunctionArguments.h"
#include "functions/classification/InterIndexRaster.h"
#include "platform/toolkit/loops/Maps.h"

namespace tovi {
namespace {

using Args = ClassifyFunctionArguments;

// Limits the columns and rows of a block, because it is read with the surroundings of its segments.
constexpr std::int32_t largestBlock = 6144;
constexpr std::int32_t partSize = 1024;  // size of the parts in which these surroundings are read

// Sets the index of pixels without a segment to 0. Returns false if a pixel of a segment has no index.
bool ClearOutsideSegments(const PixelBlock& segments, PixelBlock& indexes) {
  std::vector<BandOfBlock> bands;
  for (std::int32_t band = 0; band < segments.Bands(); ++band) bands.push_back({segments, band});
  IntersectMasks(bands, indexes, /*band=*/0);
  const BitMask mask = indexes.Mask(0);
  std::int32_t* const values = indexes.Pixels<std::int32_t>(0);
  bool isComplete = true;
  for (std::int64_t i = 0; i < indexes.Count(); ++i) {
    const bool isInSegment = mask.IsValid(i);
    isComplete = isComplete && (values[i] > 0 || !isInSegment);
    values[i] = isInSegment ? values[i] : 0;
  }
  return isComplete;
}

class SegmentClassification final : public Classification {
 public:
  SegmentClassification(const ClassifiedRasters& rasters, const ClassifierDefinition& definition,
                        std::unique_ptr<Classifier> classifier)
      : m_rasters(rasters), m_definition(definition), m_classifier(std::move(classifier)) {}

  HRESULT Bind(const Binding& binding) {
    m_frameWidth = Args::AddedFrameWidth(binding);
    if (m_frameWidth < 0) return binding.Refuse(Args::AddedFrameWidth, E_INVALIDARG);
    return m_segmentNumbers.Open(binding, m_rasters.first);
  }

  // Fixed tiles, because the attributes of a segment depend on the part of it that is read around a block.
  NumberPair TileSize() const override { return {1024, 1024}; }
  HRESULT Read(const Request& request, PixelBlock& out) const override {
    if (std::max(out.Width(), out.Height()) > largestBlock) return E_FAIL;
    RETURN_IF_FAILED(m_classifier->PrepareOnce());
    bool isDone = false;
    if (m_segmentNumbers.IsOpen()) RETURN_IF_FAILED(ClassifyByNumbers(request, out, isDone));
    return isDone ? S_OK : ClassifyWithinFrame(request, out);
  }

 private:
  HRESULT ClassifyByNumbers(const Request& request, PixelBlock& out, bool& isDone) const;
  HRESULT ClassifyWithinFrame(const Request& request, PixelBlock& out) const;
  HRESULT ComputeAttributes(const Request& request, const PixelBox& box, std::span<const std::int32_t> numbers,
                            SegmentAttributes& out) const;
  HRESULT ReadSegments(const Request& request, const PixelBlock& output, ComPtr<PixelBlock>& out,
                       Border border = 0) const {
    return m_rasters.first.ReadNewBlock(request, output, m_rasters.first.BandCount(), m_rasters.first.PixelType(), out,
                                        border);
  }
  HRESULT ReadImage(const Request& request, const PixelBlock& output, ComPtr<PixelBlock>& out,
                    Border border = 0) const {
    if (!m_definition.usedAttributes.NeedImage()) return S_OK;
    return m_rasters.second.ReadNewBlock(request, output, m_rasters.second.BandCount(), m_rasters.second.PixelType(),
                                         out, border);
  }
  HRESULT Classify(const SegmentAttributes& attributes, std::int32_t count, const PixelBlock& indexes,
                   const Request& request, PixelBlock& out) const;

  const ClassifiedRasters m_rasters;  // the segments, and the image, whose values the definition may use
  const ClassifierDefinition& m_definition;
  const std::unique_ptr<Classifier> m_classifier;
  InterIndexRaster m_segmentNumbers;
  std::int32_t m_frameWidth = 0;  // in pixels
};

// Without segment numbers, a segment is a connected area of equal pixels inside the frame around the block.
HRESULT SegmentClassification::ClassifyWithinFrame(const Request& request, PixelBlock& out) const {
  const Border frame = request.BorderInsideGrid(out, m_frameWidth);
  ComPtr<PixelBlock> segments, image;
  RETURN_IF_FAILED(ReadSegments(request, out, segments, frame));
  const auto indexes = PixelBlock::Create(segments->Width(), segments->Height(), /*bands=*/1, rstS32);
  SegmentIndexes found;
  RETURN_IF_FAILED(CreateIndexBlockFromSegmentBlock(*segments, *indexes, found));
  if (found.count == 1) return S_OK;  // only index 0, which means no segment
  RETURN_IF_FAILED(ReadImage(request, out, image, frame));
  SegmentAttributes attributes(m_definition.usedAttributes, found.count);
  RETURN_IF_FAILED(attributes.Add(*indexes, *segments, image));
  const auto inside = PixelBlock::Create(out.Width(), out.Height(), /*bands=*/1, rstS32);
  CopyWindow(*indexes, frame.left, frame.above, *inside, /*column=*/0, /*row=*/0, out.Width(), out.Height());
  return Classify(attributes, found.count, *inside, request, out);
}

// A segment is all pixels with the same number. `isDone` becomes false if a segment has no number.
HRESULT SegmentClassification::ClassifyByNumbers(const Request& request, PixelBlock& out, bool& isDone) const {
  ComPtr<PixelBlock> segments;
  RETURN_IF_FAILED(ReadSegments(request, out, segments));
  const auto indexes = PixelBlock::Create(out.Width(), out.Height(), /*bands=*/1, rstS32);
  RETURN_IF_FAILED(m_segmentNumbers.Read(request, *indexes));
  isDone = ClearOutsideSegments(*segments, *indexes);
  if (!isDone) return S_OK;

  const std::int32_t* const values = indexes->Pixels<std::int32_t>(0);  // still numbers, until NumbersToIndexes
  std::vector<std::int32_t> numbers;
  std::unique_copy(values, values + indexes->Count(), std::back_inserter(numbers));
  std::ranges::sort(numbers);
  numbers.erase(std::unique(numbers.begin(), numbers.end()), numbers.end());
  if (!numbers.empty() && numbers.front() == 0) numbers.erase(numbers.begin());
  if (numbers.empty()) return S_OK;

  PixelBox box;
  RETURN_IF_FAILED(m_segmentNumbers.FindBoxOfSegments(request, out, numbers, box));
  const auto count = static_cast<std::int32_t>(numbers.size()) + 1;  // with index 0, which means no segment
  SegmentAttributes attributes(m_definition.usedAttributes, count);
  RETURN_IF_FAILED(ComputeAttributes(request, box, numbers, attributes));
  NumbersToIndexes(numbers, *indexes);
  return Classify(attributes, count, *indexes, request, out);
}

HRESULT SegmentClassification::ComputeAttributes(const Request& request, const PixelBox& box,
                                                 std::span<const std::int32_t> numbers, SegmentAttributes& out) const {
  constexpr std::int32_t border = 1;  // one more pixel, to find the edges of segments
  for (std::int64_t top = box.top; top < box.bottom; top += partSize)
    for (std::int64_t left = box.left; left < box.right; left += partSize) {
      const auto width = static_cast<std::int32_t>(std::min<std::int64_t>(partSize, box.right - left));
      const auto height = static_cast<std::int32_t>(std::min<std::int64_t>(partSize, box.bottom - top));
      const Request part{left - border, top - border, request.reader, request.grid};
      const auto indexes = PixelBlock::Create(width + 2 * border, height + 2 * border, /*bands=*/1, rstS32);
      RETURN_IF_FAILED(m_segmentNumbers.Read(part, *indexes));
      if (!NumbersToIndexes(numbers, *indexes)) continue;  // none of these segments is here
      ComPtr<PixelBlock> withBorder, image;
      RETURN_IF_FAILED(ReadSegments(part, *indexes, withBorder));
      ClearOutsideSegments(*withBorder, *indexes);
      const auto segments = PixelBlock::Create(width, height, withBorder->Bands(), withBorder->Type());
      CopyWindow(*withBorder, border, border, *segments, /*column=*/0, /*row=*/0, width, height);
      RETURN_IF_FAILED(ReadImage({left, top, request.reader, request.grid}, *segments, image));
      RETURN_IF_FAILED(out.Add(*indexes, *segments, image, border));
    }
  return S_OK;
}

HRESULT SegmentClassification::Classify(const SegmentAttributes& attributes, std::int32_t count,
                                        const PixelBlock& indexes, const Request& request, PixelBlock& out) const {
  const std::int32_t features = m_definition.bandCount;
  std::vector<double> values, samples(static_cast<std::size_t>(std::int64_t{count} * features));
  for (std::int32_t index = 0; index < count; ++index) {
    attributes.GetActiveAttributes(index, values);
    for (std::int64_t feature = 0; feature < features; ++feature)
      samples[static_cast<std::size_t>(feature * count + index)] = values[static_cast<std::size_t>(feature)];
  }
  std::vector<double> classes(static_cast<std::size_t>(count));  // positions in the definition's list of classes
  m_classifier->Classify({samples.data(), /*stride=*/count, count, features}, classes.data());
  for (std::int32_t index = 0; index < count; ++index) {
    double& position = classes[static_cast<std::size_t>(index)];
    if (!attributes.IsKnown(index)) position = Classifier::noClass;
    else if (position < 0 || position >= static_cast<double>(m_definition.classes.size())) return E_FAIL;
  }
  return MapValues(indexes, request, out, Store::TruncateWrap.With(Store::NaN::Invalid),
                   [&classes](double index) { return classes[static_cast<std::size_t>(index)]; });
}

}  // namespace

HRESULT ClassifySegments(const Binding& binding, const ClassifiedRasters& rasters,
                         const ClassifierDefinition& definition, std::unique_ptr<Classifier> classifier,
                         std::unique_ptr<Classification>& out) {
  auto segments = std::make_unique<SegmentClassification>(rasters, definition, std::move(classifier));
  RETURN_IF_FAILED(segments->Bind(binding));
  out = std::move(segments);
  return S_OK;
}

}  // namespace tovi
