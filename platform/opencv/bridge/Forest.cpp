#include "platform/opencv/bridge/Forest.h"

#include <bit>
#include <numeric>

#include "platform/host/gdal/Compression.h"

namespace tovi {
namespace {

// The values of so many samples fit into the processor's fastest cache, together with the upper nodes of a tree.
constexpr std::int64_t samplesAtOnce = 256;
// The number of samples that are evaluated together. Each step moves all of them to the next node of the tree.
constexpr std::int64_t groupSize = 8;

// Returns the position of a variable's value. Samples that are evaluated together are stored together, variable by
// variable.
std::size_t PositionOfValue(std::int64_t sample, std::int64_t variable, std::int64_t variables) {
  const std::int64_t group = sample / groupSize;
  return static_cast<std::size_t>((group * variables + variable) * groupSize + sample % groupSize);
}

// Returns integers in the order of the values. NaN and infinity are above every limit.
std::uint32_t ToSortableInteger(float value) {
  constexpr std::uint32_t sign = 0x80000000;
  if (std::isnan(value)) value = std::numeric_limits<float>::infinity();
  const auto bits = std::bit_cast<std::uint32_t>(value + 0.0F);  // makes -0 and 0 the same
  return bits & sign ? ~bits : bits | sign;
}

// OpenCV trusts the numbers in a model, so those that it uses as indexes are checked first.
class ModelCheck {
 public:
  explicit ModelCheck(const cv::FileNode& model)
      : m_labels(NumbersOf(model["class_labels"])),
        m_types(NumbersOf(model["var_type"])),
        m_usedVariables(NumbersOf(model["var_idx"])),
        m_categoryRanges(NumbersOf(model["cat_ofs"])),
        m_categoryCount(NumbersOf(model["cat_map"]).size()),
        m_isClassifier(static_cast<int>(model["is_classifier"]) != 0),
        m_indexesAllVariables(static_cast<int>(model["global_var_idx"]) != 0 || m_usedVariables.empty()) {
    m_isValid = static_cast<int>(model["format"]) >= 3 && !m_types.empty();  // 3: written by OpenCV 3 or later
    if (m_isValid) m_types.pop_back();                                       // the type of the response
    for (const int chosen : m_usedVariables) m_isValid = m_isValid && IsIndexOf(chosen, m_types);
    const cv::FileNode trees = model["trees"];
    for (const cv::FileNode& tree : trees) m_isValid = m_isValid && IsTree(tree["nodes"]);
  }
  bool IsValid() const { return m_isValid; }

 private:
  static std::vector<int> NumbersOf(const cv::FileNode& list) {
    std::vector<int> numbers;
    if (list.isMap()) throw std::invalid_argument("a matrix where a list belongs");
    for (const cv::FileNode& one : list) numbers.push_back(static_cast<int>(one));
    return numbers;
  }
  static bool IsIndexOf(int i, const std::vector<int>& list) {
    return i >= 0 && static_cast<std::size_t>(i) < list.size();
  }

  // The left branch of a node comes before the right one. Each node that splits needs both.
  bool IsTree(const cv::FileNode& nodes) const {
    std::int64_t missingNodes = 1;
    for (const cv::FileNode& node : nodes) {
      const cv::FileNode splits = node["splits"];
      if (missingNodes == 0 || (m_isClassifier && !IsIndexOf(static_cast<int>(node["norm_class_idx"]), m_labels)))
        return false;
      for (const cv::FileNode& split : splits)
        if (!IsSplit(split)) return false;
      missingNodes += splits.empty() ? -1 : 1;
    }
    return missingNodes == 0;
  }

  bool IsSplit(const cv::FileNode& split) const {
    const int given = static_cast<int>(split["var"]);
    if (!IsIndexOf(given, m_indexesAllVariables ? m_types : m_usedVariables)) return false;
    const auto variable =
        static_cast<std::size_t>(m_indexesAllVariables ? given : m_usedVariables[static_cast<std::size_t>(given)]);
    if (m_types[variable] != cv::ml::VAR_CATEGORICAL) return true;
    if (2 * variable + 1 >= m_categoryRanges.size()) return false;
    const int first = m_categoryRanges[2 * variable], end = m_categoryRanges[2 * variable + 1];
    if (first < 0 || end <= first || static_cast<std::size_t>(end) > m_categoryCount) return false;
    for (const char* list : {"in", "not_in"})
      for (const cv::FileNode& value : split[list])
        if (static_cast<int>(value) < 0 || static_cast<int>(value) >= end - first) return false;
    return true;
  }

  const std::vector<int> m_labels;
  std::vector<int> m_types;
  const std::vector<int> m_usedVariables;   // empty: all
  const std::vector<int> m_categoryRanges;  // for each variable, where its categories begin and end in the model's list
  const std::size_t m_categoryCount;
  const bool m_isClassifier, m_indexesAllVariables;
  bool m_isValid = false;
};

}  // namespace

HRESULT Forest::Load(std::span<const std::uint8_t> bytes) {
  std::string text;
  RETURN_IF_FAILED(UnpackGzip(bytes, text));
  try {
    const cv::FileStorage file(text, cv::FileStorage::READ | cv::FileStorage::MEMORY);
    const cv::FileNode model = file.getFirstTopLevelNode();
    if (!ModelCheck(model).IsValid()) return E_FAIL;
    m_model = cv::ml::RTrees::create();
    m_model->read(model);
  } catch (const std::exception&) {
    return E_FAIL;
  }
  if (!m_model || !m_model->isTrained() || m_model->getVarCount() != m_variableCount) return E_FAIL;
  if (!m_model->getSubsets().empty()) return S_OK;
  const HRESULT result = ReadTrees();
  m_model.reset();
  return result;
}

void Forest::AddNode(float limit, std::int32_t variable, std::int32_t left, double value) {
  m_nodes.push_back({ToSortableInteger(limit), static_cast<std::uint32_t>(variable * groupSize)});
  m_left.push_back(static_cast<std::uint32_t>(left));
  m_valuesOrLabels.push_back(value);
}

// Stores the two children of each node side by side.
HRESULT Forest::ReadTrees() {
  const std::vector<cv::ml::DTrees::Node>& nodes = m_model->getNodes();
  const std::vector<cv::ml::DTrees::Split>& splits = m_model->getSplits();
  const bool isClassifier = m_model->isClassifier();
  const auto isIndexOf = [](std::int32_t i, const auto& list) {
    return i >= 0 && static_cast<std::size_t>(i) < list.size();
  };
  struct NodeToRead {
    std::int32_t index, depth;
  };
  for (const std::int32_t root : m_model->getRoots()) {
    Tree tree{.root = static_cast<std::int32_t>(m_left.size()), .depth = 0};
    std::vector<NodeToRead> queue{{.index = root, .depth = 0}};
    for (std::size_t i = 0; i < queue.size(); ++i) {
      const auto [index, depth] = queue[i];
      if (!isIndexOf(index, nodes) || queue.size() > nodes.size()) return E_FAIL;
      const cv::ml::DTrees::Node& node = nodes[static_cast<std::size_t>(index)];
      const std::int32_t newIndex = tree.root + static_cast<std::int32_t>(i);
      tree.depth = std::max(tree.depth, depth);
      if (node.split < 0) {  // a leaf
        if (isClassifier) {
          if (node.classIdx < 0 || node.classIdx > std::numeric_limits<std::uint16_t>::max()) return E_FAIL;
          const auto label = static_cast<std::size_t>(node.classIdx);
          if (label >= m_labels.size()) m_labels.resize(label + 1);
          m_labels[label] = static_cast<float>(node.value);
        }
        AddNode(std::numeric_limits<float>::infinity(), /*variable=*/0, newIndex,
                isClassifier ? node.classIdx : node.value);
        continue;
      }
      if (!isIndexOf(node.split, splits)) return E_FAIL;
      const cv::ml::DTrees::Split& split = splits[static_cast<std::size_t>(node.split)];
      if (split.varIdx < 0 || split.varIdx >= m_variableCount) return E_FAIL;
      AddNode(split.c, split.varIdx, tree.root + static_cast<std::int32_t>(queue.size()), /*value=*/0);
      queue.push_back({node.left, depth + 1});
      queue.push_back({node.right, depth + 1});
    }
    m_trees.push_back(tree);
  }
  return m_trees.empty() ? E_FAIL : S_OK;
}

void Forest::Predict(const float* values, std::int64_t stride, std::int64_t count, float* results) const {
  if (m_trees.empty()) {  // OpenCV evaluates the model
    cv::Mat rows(static_cast<int>(count), m_variableCount, CV_32F);
    for (int i = 0; i < rows.rows; ++i)
      for (int v = 0; v < m_variableCount; ++v) {
        const float value = values[v * stride + i];
        rows.at<float>(i, v) = std::isnan(value) ? std::numeric_limits<float>::infinity() : value;
      }
    PredictCategories(rows, results);
    return;
  }
  std::vector<std::uint32_t> samples(static_cast<std::size_t>(samplesAtOnce * m_variableCount));
  for (std::int64_t first = 0; first < count; first += samplesAtOnce) {
    const std::int64_t some = std::min(samplesAtOnce, count - first);
    for (std::int32_t v = 0; v < m_variableCount; ++v)
      for (std::int64_t i = 0; i < some; ++i)
        samples[PositionOfValue(i, v, m_variableCount)] = ToSortableInteger(values[v * stride + first + i]);
    if (m_labels.empty()) Average(samples.data(), some, results + first);
    else Vote(samples.data(), some, results + first);
  }
}

// OpenCV refuses all samples if one has a category that was not in the training. Halves the samples until only that one
// has no result.
void Forest::PredictCategories(const cv::Mat& rows, float* results) const {
  try {
    cv::Mat found(rows.rows, 1, CV_32F, results);
    m_model->predict(rows, found, /*flags=*/0);
  } catch (const cv::Exception&) {
    if (rows.rows == 1) {
      *results = std::numeric_limits<float>::quiet_NaN();
      return;
    }
    const int half = rows.rows / 2;
    PredictCategories(rows.rowRange(0, half), results);
    PredictCategories(rows.rowRange(half, rows.rows), results + half);
  }
}

// Calls visit(sample, its leaf).
template <class Visitor>
void Forest::VisitLeaves(const Tree& tree, const std::uint32_t* samples, std::int64_t count,
                         const Visitor& visit) const {
  const Node* const nodes = m_nodes.data();
  const std::uint32_t* const left = m_left.data();
  for (std::int64_t first = 0; first < count; first += groupSize) {
    const std::uint32_t* const groupValues = samples + first * m_variableCount;
    std::uint32_t at[groupSize], moves = 1;  // the node of each sample; 0 after all have reached their leaves
    std::fill_n(at, groupSize, static_cast<std::uint32_t>(tree.root));
    const auto next = [&](std::uint32_t i) {
      const Node& node = nodes[at[i]];
      return left[at[i]] + (groupValues[node.valuesInGroup + i] > node.limit);
    };
    // It is fastest to test after every third step whether all samples have arrived.
    for (std::int32_t step = 0; step < tree.depth && moves != 0; step += 3) {
      for (std::uint32_t i = 0; i < groupSize; ++i) at[i] = next(i);
      for (std::uint32_t i = 0; i < groupSize; ++i) at[i] = next(i);
      moves = 0;
      for (std::uint32_t i = 0; i < groupSize; ++i) {
        const std::uint32_t before = at[i];
        at[i] = next(i);
        moves |= before ^ at[i];
      }
    }
    const std::int64_t some = std::min(groupSize, count - first);
    for (std::int64_t i = 0; i < some; ++i) visit(first + i, at[i]);
  }
}

void Forest::Average(const std::uint32_t* samples, std::int64_t count, float* results) const {
  double sums[samplesAtOnce] = {};
  for (const Tree& tree : m_trees)
    VisitLeaves(tree, samples, count,
                [&](std::int64_t sample, std::uint32_t leaf) { sums[sample] += m_valuesOrLabels[leaf]; });
  for (std::int64_t i = 0; i < count; ++i)
    results[i] = static_cast<float>(sums[i]) * (1.0F / static_cast<float>(m_trees.size()));
}

// Samples whose leading label cannot be overtaken any more skip the remaining trees, mostly after half of them. The
// other samples are moved together.
void Forest::Vote(std::uint32_t* samples, std::int64_t count, float* results) const {
  const std::size_t labels = m_labels.size();
  std::vector<std::uint16_t> votes(labels * samplesAtOnce);
  std::int64_t resultPositions[samplesAtOnce];  // where the result of each sample is stored
  std::iota(resultPositions, resultPositions + count, 0);
  std::size_t treesLeft = m_trees.size();
  std::size_t nextCount = treesLeft / 2;  // the votes are counted when so many trees are left
  for (const Tree& tree : m_trees) {
    VisitLeaves(tree, samples, count, [&](std::int64_t sample, std::uint32_t leaf) {
      ++votes[static_cast<std::size_t>(sample) * labels + static_cast<std::size_t>(m_valuesOrLabels[leaf])];
    });
    if (--treesLeft > nextCount) continue;
    nextCount = treesLeft * 3 / 4;
    std::int64_t undecided = 0;
    for (std::int64_t i = 0; i < count; ++i) {
      const std::uint16_t* const sampleVotes = &votes[static_cast<std::size_t>(i) * labels];
      std::size_t first = 0, second = 0;  // leading label, and votes of the next one
      for (std::size_t label = 1; label < labels; ++label) {
        const bool leads = sampleVotes[label] > sampleVotes[first];
        second = std::max<std::size_t>(second, sampleVotes[leads ? first : label]);
        if (leads) first = label;
      }
      if (treesLeft == 0 || sampleVotes[first] > second + treesLeft) {
        results[resultPositions[i]] = m_labels[first];
        continue;
      }
      if (undecided < i) {
        resultPositions[undecided] = resultPositions[i];
        std::copy_n(sampleVotes, labels, &votes[static_cast<std::size_t>(undecided) * labels]);
        for (std::int32_t v = 0; v < m_variableCount; ++v)
          samples[PositionOfValue(undecided, v, m_variableCount)] = samples[PositionOfValue(i, v, m_variableCount)];
      }
      ++undecided;
    }
    if (undecided == 0) return;
    count = undecided;
  }
}

}  // namespace tovi
