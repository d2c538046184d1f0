/*
 * Gives each sample the class that wins a vote among its nearest references. The factory reads the
 * references and refuses unusable definitions before the constructor builds the search tree from
 * the spectra and keeps their classes. Classifying goes part by part: the tree fills a buffer with
 * the neighbours of a part, and each sample's stretch of that buffer is then reduced to one class
 * index.
 */
#include "functions/classification/Classifier.h"
#include "functions/classification/ClassifyFunctionArguments.h"
#include "functions/classification/NearestReferences.h"

namespace tovi {
namespace {

// Bounds the buffer for neighbours, which is reused for each part: 5 neighbours need 640 entries,
// however many samples come.
constexpr std::int64_t samplesPerSearch = 128;

// k nearest neighbours. Each votes for its class, weighted by 1 / distance². Neighbour::distance is squared already.
class NearestNeighbours final : public Classifier {
 public:
  // Caps k at the number of references, so that k = 10 with 4 references searches for 4. The count
  // includes references that the tree leaves out, so entries without a reference remain possible.
  NearestNeighbours(const ClassifierDefinition& definition, ReferenceSamples references)
      : m_neighbourCount(std::min<std::int64_t>(definition.samples.k, std::ssize(references.spectra))),
        m_classCount(definition.classes.size()),
        m_classOfReference(std::move(references.classes)),
        m_references(references.spectra, definition.bandCount) {}

  void Classify(const Samples& samples, double* classes) const override {
    std::vector<Neighbour> neighbours(static_cast<std::size_t>(m_neighbourCount * samplesPerSearch));
    std::vector<double> votes(m_classCount);
    samples.ForeachPart(samplesPerSearch, [&](const Samples& part, std::int64_t first) {
      m_references.Find(part.values, part.stride, part.count, m_neighbourCount, neighbours.data());
      for (std::int64_t i = 0; i < part.count; ++i)
        classes[first + i] =
            Vote({neighbours.data() + i * m_neighbourCount, static_cast<std::size_t>(m_neighbourCount)}, votes);
    });
  }

 private:
  using Neighbour = NearestReferences::Neighbour;

  // Needs at least one neighbour, nearest first. Squared distances 1, 4 and 4 with classes 0, 1
  // and 1 give the votes 1 and 0.5, so class 0 wins against the majority.
  double Vote(std::span<const Neighbour> neighbours, std::vector<double>& votes) const {
    const Neighbour& nearest = neighbours.front();
    if (nearest.reference < 0) return noClass;  // no reference has a finite distance
    // A distance of 0 must not reach the division below. Among several exact matches, the earliest
    // reference decides.
    if (neighbours.size() == 1 || nearest.distance == 0) return ClassOf(nearest);
    std::ranges::fill(votes, 0.0);
    for (const Neighbour& neighbour : neighbours)
      if (neighbour.reference >= 0) votes[static_cast<std::size_t>(ClassOf(neighbour))] += 1 / neighbour.distance;
    // max_element returns the first maximum, so a tie goes to the class with the lower index.
    return static_cast<double>(std::ranges::max_element(votes) - votes.begin());
  }
  std::int32_t ClassOf(const Neighbour& neighbour) const {
    return m_classOfReference[static_cast<std::size_t>(neighbour.reference)];
  }

  const std::int64_t m_neighbourCount;
  const std::size_t m_classCount;
  const std::vector<std::int32_t> m_classOfReference;
  const NearestReferences m_references;
};

}  // namespace

HRESULT MakeNearestNeighbours(const Binding& binding, const ClassifierDefinition& definition,
                              std::unique_ptr<Classifier>& out) {
  const auto refuse = [&](TextView why) {
    return binding.Refuse(ClassifyFunctionArguments::Holder(binding), E_DEFINITION, why);
  };
  ReferenceSamples references;
  RETURN_IF_FAILED(ReadReferenceSamples(binding, definition, references));
  // Without this and the next check, the neighbour count could be 0, and Vote would read the front
  // of an empty span.
  if (references.classes.empty()) return refuse(u"kNN_NumSamples is 0.");
  if (definition.samples.k < 1) return refuse(u"kNN_Param is below 1.");
  if (definition.samples.depth <= definition.bandCount)
    return refuse(u"kNN_BlockDepth has no room for all bands and the class.");
  out = std::make_unique<NearestNeighbours>(definition, std::move(references));
  return S_OK;
}

}  // namespace tovi
