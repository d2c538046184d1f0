/*
 * Makes small convolutional networks with random weights and offers them in two ways: encoded as
 * an ONNX model, and calculated directly with plain loops, to compare with the results of that
 * model. Both use the same stored layers. The encoders return strings that are nested from the
 * inside out, because a protobuf message is preceded by its length. The direct calculation covers
 * the convolutions without padding, pooling or reordering.
 */
#include "tests/Networks.h"

#include <random>

namespace tovi::test {
namespace {

// Protobuf encoding: each field has a number and a wire type, then a varint, or a length and that many bytes.
std::string Varint(std::uint64_t value) {
  // Seven bits per byte, lowest first; the high bit says that more follow. 300 becomes AC 02: the
  // low seven bits 2C with the high bit set, then 300 >> 7 = 2.
  std::string bytes;
  for (; value >= 128; value >>= 7) bytes += static_cast<char>(value | 128);
  return bytes + static_cast<char>(value);
}
std::string Integer(std::uint32_t field, std::int64_t value) {
  // Wire type 0 adds nothing to the shifted field number: field 8 gives the byte 40.
  return Varint(field << 3) + Varint(static_cast<std::uint64_t>(value));
}
std::string Bytes(std::uint32_t field, const std::string& value) {
  // Wire type 2 is for texts, raw bytes and nested messages alike. Field 5 gives 5 * 8 + 2 = 42.
  return Varint(field << 3 | 2) + Varint(value.size()) + value;
}

// The field numbers below are those of onnx.proto.
constexpr std::int64_t float32 = 1;                // a type of tensors
constexpr std::int64_t integer = 2, integers = 7;  // types of attributes

std::string Tensor(const std::string& name, std::initializer_list<std::int32_t> sizes,
                   const std::vector<float>& values) {
  std::string tensor;
  for (const std::int32_t size : sizes) tensor += Integer(1, size);
  // ONNX expects raw values in little-endian order, and these are copied from memory as they are,
  // so the machine must use that order. The number of values must be the product of the sizes, or
  // 1 for a scalar without sizes.
  const std::string raw(reinterpret_cast<const char*>(values.data()), values.size() * sizeof(float));
  return tensor + Integer(2, float32) + Bytes(8, name) + Bytes(9, raw);
}

std::string TensorDescription(const std::string& name, std::initializer_list<std::int32_t> sizes) {
  std::string shape;
  // A size of 0 is written as a name instead of a number, which leaves that axis open.
  for (const std::int32_t size : sizes) shape += Bytes(1, size > 0 ? Integer(1, size) : Bytes(2, "N"));
  return Bytes(1, name) + Bytes(2, Bytes(1, Integer(1, float32) + Bytes(2, shape)));
}

// The node takes its output's name as its own, so outputs must be unique within the graph.
// Attributes must already be encoded as fields of the node.
std::string Node(const char* operation, std::initializer_list<std::string> inputs, const std::string& output,
                 const std::string& attributes = {}) {
  std::string node;
  for (const std::string& input : inputs) node += Bytes(1, input);
  return node + Bytes(2, output) + Bytes(3, output) + Bytes(4, operation) + attributes;
}

}  // namespace

// There must be one more channel count than sides. Sides {3, 1} with channels {4, 8, 2} give a
// first layer of 8 * 4 * 3 * 3 = 288 weights and 8 offsets, and a second of 2 * 8 = 16 weights and
// 2 offsets.
ConvolutionalNetwork::ConvolutionalNetwork(std::vector<std::int32_t> sides, std::vector<std::int32_t> channels,
                                           std::uint32_t seed) {
  std::mt19937 random(seed);
  const auto draw = [&](std::size_t count) {
    std::vector<float> values(count);
    // Gives -1 to 1 in steps of 0.001. The remainder is used because the standard fixes the
    // numbers of mt19937 but not those of its distributions, so a seed means the same network
    // everywhere.
    for (float& value : values) value = static_cast<float>(random() % 2001) / 1000 - 1;
    return values;
  };
  for (std::size_t i = 0; i < sides.size(); ++i) {
    const std::size_t inputs = channels[i], outputs = channels[i + 1];
    // Braces evaluate from left to right, so weights are drawn before offsets. Another order would
    // change the network of a given seed.
    m_layers.push_back(
        {sides[i], channels[i], channels[i + 1], draw(outputs * inputs * sides[i] * sides[i]), draw(outputs)});
  }
}

std::string ConvolutionalNetwork::ToOnnx(std::int32_t rows, std::int32_t columns, std::int32_t batch, Form form) const {
  const auto reorder = [](const char* from, const char* to, std::initializer_list<std::int64_t> order) {
    std::string perm = Bytes(1, "perm");
    for (const std::int64_t axis : order) perm += Integer(8, axis);
    return Bytes(1, Node("Transpose", {from}, to, Bytes(5, perm + Integer(20, integers))));
  };
  std::string nodes, weights, last = "image";
  if (form.hasBandsLast) {
    last = "bands first";
    // Each entry names the source axis: batch, rows, columns, bands becomes batch, bands, rows,
    // columns, the order that Conv needs.
    nodes = reorder("image", "bands first", {0, 3, 1, 2});
  }
  std::int32_t lostAtEdges = 0;  // rows and columns that the scores lack, without padding
  for (std::size_t i = 0; i < m_layers.size(); ++i) {
    const Layer& layer = m_layers[i];
    const std::string number = std::to_string(i), scores = i + 1 < m_layers.size() ? "sum" + number : "scores";
    std::string window =
        Bytes(5, Bytes(1, "kernel_shape") + Integer(8, layer.side) + Integer(8, layer.side) + Integer(20, integers));
    if (form.keepsSize) {
      std::string zeros = Bytes(1, "pads");
      // Half the side at each edge keeps the size if the side is odd: with side 3, n + 2 - 3 + 1 =
      // n.
      for (int edge = 0; edge < 4; ++edge) zeros += Integer(8, layer.side / 2);
      window += Bytes(5, zeros + Integer(20, integers));
    }
    nodes += Bytes(1, Node("Conv", {last, "weights" + number, "offsets" + number}, scores, window));
    // Clip with a minimum of zero gives the same values as Relu. The last layer gets neither, so
    // scores can be negative.
    if (i + 1 < m_layers.size())
      nodes += Bytes(1, form.isNewer ? Node("Clip", {scores, "zero"}, "positive" + number)
                                     : Node("Relu", {scores}, "positive" + number));
    last = "positive" + number;
    weights +=
        Bytes(5, Tensor("weights" + number, {layer.outputs, layer.inputs, layer.side, layer.side}, layer.weights));
    weights += Bytes(5, Tensor("offsets" + number, {layer.outputs}, layer.offsets));
    if (!form.keepsSize) lostAtEdges += layer.side - 1;
  }
  if (form.isNewer) weights += Bytes(5, Tensor("zero", {}, {0}));
  // Needs the total of the loop above. Two layers of side 3 lose 4, so 64 rows give 60, or 30 if
  // coarse. An open size of 0 stays open.
  const auto outputSize = [&](std::int32_t side) {
    return side > 0 ? (side - lostAtEdges) / (form.isCoarse ? 2 : 1) : 0;
  };
  if (form.isCoarse) {
    std::string twice;
    for (const char* const name : {"kernel_shape", "strides"})
      twice += Bytes(5, Bytes(1, name) + Integer(8, 2) + Integer(8, 2) + Integer(20, integers));
    nodes += Bytes(1, Node("AveragePool", {"scores"}, "means", twice));
  }
  std::string output = TensorDescription(form.isCoarse ? "means" : "scores",
                                         {batch, m_layers.back().outputs, outputSize(rows), outputSize(columns)});
  // ArgMax removes the band axis, which is axis 1, so the result has three axes and needs no
  // reordering for the form with bands last.
  if (form.choosesClass) {
    const auto attribute = [](const char* name, std::int64_t value) {
      return Bytes(5, Bytes(1, name) + Integer(3, value) + Integer(20, integer));
    };
    nodes += Bytes(1, Node("ArgMax", {"scores"}, "classes", attribute("axis", 1) + attribute("keepdims", 0)));
    output = TensorDescription("classes", {batch, outputSize(rows), outputSize(columns)});
  } else if (form.hasBandsLast) {
    nodes += reorder("scores", "bands last", {0, 2, 3, 1});
    output = TensorDescription("bands last", {batch, outputSize(rows), outputSize(columns), m_layers.back().outputs});
  }
  const std::string graph =
      nodes + Bytes(2, "network") + weights +
      Bytes(11, form.hasBandsLast ? TensorDescription("image", {batch, rows, columns, m_layers[0].inputs})
                                  : TensorDescription("image", {batch, m_layers[0].inputs, rows, columns})) +
      Bytes(12, output);
  constexpr std::int64_t formatVersion = 7, operatorVersion = 11;
  return Integer(1, formatVersion) + Bytes(7, graph) + Bytes(8, Integer(2, operatorVersion));
}

BandImage ConvolutionalNetwork::Run(BandImage image) const {
  for (const Layer& layer : m_layers) {
    // Without padding, 10 rows and a side of 3 give 8. The image must be at least as large as the
    // window.
    BandImage sums{layer.outputs, image.rows - layer.side + 1, image.columns - layer.side + 1};
    for (std::int32_t output = 0; output < layer.outputs; ++output)
      for (std::int32_t row = 0; row < sums.rows; ++row)
        for (std::int32_t column = 0; column < sums.columns; ++column) {
          double sum = layer.offsets[output];
          // Weights are stored by output, input, row and column, and the loops below must keep
          // this order, as the pointer just moves on. Output 2 with 4 inputs and side 3 starts at
          // 2 * 4 * 3 * 3 = 72.
          const float* weight =
              layer.weights.data() + static_cast<std::size_t>(output) * layer.inputs * layer.side * layer.side;
          for (std::int32_t input = 0; input < layer.inputs; ++input)
            for (std::int32_t y = 0; y < layer.side; ++y)
              for (std::int32_t x = 0; x < layer.side; ++x)
                sum += double{*weight++} * image.At(input, row + y, column + x);
          // Negative sums become 0 except in the last layer, as in the model.
          sums.At(output, row, column) = static_cast<float>(&layer == &m_layers.back() ? sum : std::max(sum, 0.0));
        }
    image = std::move(sums);
  }
  return image;
}

std::vector<float> HighestChannel(const BandImage& scores, std::int32_t rows, std::int32_t columns) {
  std::vector<float> highest;
  for (std::int32_t row = 0; row < rows; ++row)
    for (std::int32_t column = 0; column < columns; ++column) {
      std::int32_t best = 0;
      for (std::int32_t band = 1; band < scores.bands; ++band)
        if (scores.At(band, row, column) > scores.At(best, row, column)) best = band;
      highest.push_back(static_cast<float>(best));
    }
  return highest;
}

}  // namespace tovi::test
