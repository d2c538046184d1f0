#include "functions/classification/Classifier.h"
#include "platform/host/pixels/PixelRows.h"

namespace tovi {
namespace {

constexpr std::int64_t samplesOfNeighbours = 128;

// The nearest references vote for their classes, each with the inverse of its squared distance.
class NearestNeighbours final : public Classifier {
 public:
  NearestNeighbours(std::int32_t count, std::size_t classCount, ReferenceSamples references)
      : m_count(std::min<std::int64_t>(count, std::ssize(references.spectra))),
        m_classCount(classCount),
        m_references(std::move(references)) {}

  void Classify(const Samples& samples, double* classes) const override {
    std::vector<Neighbour> neighbours(static_cast<std::size_t>(m_count * samplesOfNeighbours));
    std::vector<double> votes(m_classCount);
    samples.ForeachPart(samplesOfNeighbours, [&](const Samples& some, std::int64_t first) {
      FindNeighbours(some, neighbours);
      for (std::int64_t i = 0; i < some.count; ++i)
        classes[first + i] = Vote({neighbours.data() + i * m_count, static_cast<std::size_t>(m_count)}, votes);
    });
  }

 private:
  struct Neighbour {
    double distance = std::numeric_limits<double>::infinity();  // squared
    std::int32_t classPlace = 0;
  };

  // Of each sample, the nearest first; of references at one distance, those before others.
  void FindNeighbours(const Samples& samples, std::vector<Neighbour>& out) const {
    std::ranges::fill(out, Neighbour());
    double distances[samplesOfNeighbours];
    for (std::size_t reference = 0; reference < m_references.spectra.size(); ++reference) {
      Measure(samples, m_references.spectra[reference].data(), distances);
      for (std::int64_t i = 0; i < samples.count; ++i) {
        Neighbour* const nearest = out.data() + i * m_count;
        std::int64_t place = m_count;
        if (!(distances[i] < nearest[place - 1].distance)) continue;
        while (--place > 0 && distances[i] < nearest[place - 1].distance) nearest[place] = nearest[place - 1];
        nearest[place] = {distances[i], m_references.classes[reference]};
      }
    }
  }

  FOR_WIDE_VECTORS static void Measure(const Samples& samples, const double* reference, double* distances) {
    std::fill_n(distances, samples.count, 0.0);
    for (std::int32_t feature = 0; feature < samples.features; ++feature) {
      const double* const values = samples.Feature(feature);
      const double own = reference[feature];
      for (std::int64_t i = 0; i < samples.count; ++i) distances[i] += (values[i] - own) * (values[i] - own);
    }
  }

  static double Vote(std::span<const Neighbour> neighbours, std::vector<double>& votes) {
    if (neighbours.size() == 1 || neighbours.front().distance == 0) return neighbours.front().classPlace;
    std::ranges::fill(votes, 0.0);
    for (const Neighbour& one : neighbours) votes[static_cast<std::size_t>(one.classPlace)] += 1 / one.distance;
    return static_cast<double>(std::ranges::max_element(votes) - votes.begin());
  }

  const std::int64_t m_count;
  const std::size_t m_classCount;
  const ReferenceSamples m_references;
};

}  // namespace

HRESULT MakeNearestNeighbours(const ClassifierDefinition& definition, std::unique_ptr<Classifier>& out) {
  ReferenceSamples references;
  if (Failed(ReadReferenceSamples(definition, references))) return E_DEFINITION;
  const auto isClass = [&](std::int32_t place) { return place >= 0 && place < std::ssize(definition.classes); };
  if (references.classes.empty() || !std::ranges::all_of(references.classes, isClass)) return E_DEFINITION;
  if (definition.samples.k < 1 || definition.samples.depth <= definition.bandCount) return E_DEFINITION;
  out = std::make_unique<NearestNeighbours>(definition.samples.k, definition.classes.size(), std::move(references));
  return S_OK;
}

}  // namespace tovi
