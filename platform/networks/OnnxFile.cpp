/*
 * Parses an ONNX file, refuses an inconsistent one, and reads or rewrites its graph for OpenCV.
 * ReadNetwork walks the layers in file order with a set of the names known so far and lets the
 * helpers check tensors and attributes; a failed check ends in Refuse. The other functions rely on
 * a graph that has passed these checks. A caller needs InputShape before HasBandsLast and
 * ConvertForOpenCV, because these two take the first input with at(0), which throws if there is
 * none.
 */
#include "platform/networks/OnnxFile.h"

#include <algorithm>
#include <cstring>
#include <limits>
#include <map>
#include <set>
#include <stdexcept>

namespace tovi::welmax {
namespace {

[[noreturn]] void Refuse(const std::string& reason) { throw std::invalid_argument(reason); }

// Gives 0 for a type that CheckTensor must refuse. A negative type becomes a huge number when it
// is converted to unsigned, so it falls past the end of the table, too.
std::int64_t BytesOfValue(std::uint64_t type) {
  constexpr std::int64_t bytes[] = {0, 4, 1, 1, 2, 2, 4, 8, 0, 1, 2, 8, 4, 8, 8, 16, 2};  // by TensorProto::DataType
  return type < std::size(bytes) ? bytes[type] : 0;
}

// Checks weights and other constants.
void CheckTensor(const onnx::TensorProto& tensor, const std::string& name) {
  if (tensor.data_location() != onnx::TensorProto::DEFAULT)
    Refuse("The values of \"" + name + "\" lie in another file.");
  constexpr std::int64_t most = std::int64_t{1} << 31;
  std::int64_t count = 1;
  for (const std::int64_t size : tensor.dims()) {
    // Dividing the limit, instead of multiplying first, keeps `count` from overflowing. Sizes
    // 65536 and 32768 give exactly 2^31 and pass; 65536 and 65536 fail, since 65536 is more than
    // 2^31 / 65536 = 32768. A size of 0 makes the count 0, and a tensor without sizes has one
    // value.
    if (size < 0 || (size > 0 && count > most / size)) Refuse("The sizes of \"" + name + "\" are wrong.");
    count *= size;
  }
  const std::int64_t bytes = BytesOfValue(tensor.data_type());
  if (bytes == 0) Refuse("The values of \"" + name + "\" are of an unknown type.");
  const std::int64_t listed = std::int64_t{tensor.float_data_size()} + tensor.double_data_size() +
                              tensor.int32_data_size() + tensor.int64_data_size() + tensor.uint64_data_size();
  const auto raw = static_cast<std::int64_t>(tensor.raw_data().size());
  // Values are either listed by type or stored as raw bytes, not both. Sizes 3 x 2 with 4 bytes
  // per value need 6 listed values or 24 raw bytes. A tensor with a size of 0 passes with neither.
  if (listed > 0 ? listed != count || raw > 0 : raw != count * bytes)
    Refuse("The values of \"" + name + "\" are not as many as their sizes say.");
}

// Returns how many inputs a layer must have, because OpenCV uses them without checking that they exist.
int RequiredInputs(std::string_view operation) {
  constexpr std::string_view ofNone[] = {"Constant", "RandomNormal", "RandomUniform"};
  constexpr std::string_view ofTwo[] = {"Conv", "ConvTranspose", "Gemm",  "MatMul", "Add",    "Sub",    "Mul",
                                        "Div",  "Pow",           "PRelu", "Gather", "Expand", "CumSum", "Equal"};
  if (std::ranges::find(ofNone, operation) != std::end(ofNone)) return 0;
  if (operation == "BatchNormalization") return 5;
  if (operation == "InstanceNormalization") return 3;
  // An operation that is not listed above counts as needing one input.
  return std::ranges::find(ofTwo, operation) != std::end(ofTwo) ? 2 : 1;
}

void CheckAttribute(const onnx::AttributeProto& attribute, const std::string& layer) {
  if (attribute.has_t()) CheckTensor(attribute.t(), layer);
  constexpr std::string_view counts[] = {"group", "kernel_shape", "strides", "dilations"};
  if (std::ranges::find(counts, attribute.name()) == std::end(counts)) return;
  const auto isWrong = [](std::int64_t number) { return number < 1 || number > 1 << 16; };
  // Without a single number there must be a list, so an empty kernel_shape is refused just like
  // one that contains 0. The limits are inclusive: 1 and 65536 pass.
  if ((attribute.has_i() ? isWrong(attribute.i()) : attribute.ints().empty()) ||
      std::ranges::any_of(attribute.ints(), isWrong))
    Refuse("The layer \"" + layer + "\" has a wrong " + attribute.name() + ".");
}

// Returns the network's inputs without the weights, which old files list, too.
std::vector<const onnx::ValueInfoProto*> InputsWithoutWeights(const onnx::GraphProto& graph) {
  std::set<std::string_view> weights;
  for (const onnx::TensorProto& tensor : graph.initializer()) weights.insert(tensor.name());
  // These pointers refer into `graph`, so they are valid only while its inputs stay in place.
  std::vector<const onnx::ValueInfoProto*> images;
  for (const onnx::ValueInfoProto& input : graph.input())
    if (!weights.contains(input.name())) images.push_back(&input);
  return images;
}

// Stores the values of a constant in an attribute. Returns false if they have another type.
bool StoreValues(const onnx::TensorProto& constant, onnx::AttributeProto& attribute) {
  // CheckTensor has made sure that values are either listed or raw, so at most one of the two
  // sources adds numbers here.
  const std::string& raw = constant.raw_data();
  if (constant.data_type() == onnx::TensorProto::FLOAT) {
    float value = constant.float_data().empty() ? 0 : constant.float_data(0);
    if (raw.size() == sizeof(value)) std::memcpy(&value, raw.data(), sizeof(value));
    attribute.set_f(value);
    // Only a single number fits into `f`. With none or several, the caller drops the attribute
    // that was set above.
    return constant.float_data_size() == 1 || raw.size() == sizeof(value);
  }
  if (constant.data_type() != onnx::TensorProto::INT64) return false;
  *attribute.mutable_ints() = constant.int64_data();
  // Takes whole numbers of 8 bytes: 16 raw bytes give two, at 0 and 8. They are copied with memcpy
  // because the bytes of a string need not be aligned for them.
  for (std::size_t i = 0; i + sizeof(std::int64_t) <= raw.size(); i += sizeof(std::int64_t)) {
    std::int64_t value = 0;
    std::memcpy(&value, raw.data() + i, sizeof(value));
    attribute.add_ints(value);
  }
  return !attribute.ints().empty();
}

// Gives the layer its constants as attributes instead of inputs, if this is possible for all of them.
void MoveConstants(const std::map<std::string_view, const onnx::TensorProto*>& constants, onnx::NodeProto& layer) {
  std::vector<std::string> names;  // of the inputs after the first one
  if (layer.op_type() == "Clip") names = {"min", "max"};
  else if (layer.op_type() == "Squeeze" || layer.op_type().starts_with("Reduce")) names = {"axes"};
  // Collected apart from the layer, so that a return inside the loop leaves the layer as it was.
  std::vector<onnx::AttributeProto> attributes;
  for (int i = 1; i < layer.input_size(); ++i) {
    if (layer.input(i).empty()) continue;  // an optional input that is missing
    const auto constant = constants.find(layer.input(i));
    // Input i belongs to names[i - 1]. For other operations `names` is empty, so a further input
    // that is present ends the conversion. A Clip with an omitted second input and a constant
    // third one gets only `max`, since i = 2 selects names[1].
    if (i > std::ssize(names) || constant == constants.end()) return;
    onnx::AttributeProto& attribute = attributes.emplace_back();
    attribute.set_name(names[i - 1]);
    if (!StoreValues(*constant->second, attribute)) return;
  }
  while (layer.input_size() > 1) layer.mutable_input()->RemoveLast();
  layer.mutable_attribute()->Add(attributes.begin(), attributes.end());
}

}  // namespace

onnx::ModelProto ReadNetwork(std::string_view file) {
  onnx::ModelProto model;
  if (file.size() > std::numeric_limits<int>::max() ||
      !model.ParseFromArray(file.data(), static_cast<int>(file.size())) || !model.has_graph())
    Refuse("The file is damaged, or no ONNX file.");
  const onnx::GraphProto& graph = model.graph();
  // The sets hold views of strings inside `model`, which must not change while they are in use.
  std::set<std::string_view> known, empty;
  for (const onnx::ValueInfoProto& input : graph.input()) known.insert(input.name());
  for (const onnx::TensorProto& weights : graph.initializer()) {
    CheckTensor(weights, weights.name());
    known.insert(weights.name());
    // Empty weights are only noted here, because an optional input may be empty. They are refused
    // below if a layer requires them.
    if (std::ranges::count(weights.dims(), 0) > 0) empty.insert(weights.name());
  }
  // A layer comes after the layers whose outputs it needs.
  for (const onnx::NodeProto& node : graph.node()) {
    const std::string layer = node.op_type() + " " + (node.output().empty() ? "" : node.output(0));
    const int needed = RequiredInputs(node.op_type());
    if (node.input_size() < needed || node.output().empty())
      Refuse("The layer \"" + layer + "\" lacks an input or output.");
    for (int i = 0; i < node.input_size(); ++i) {
      const std::string& input = node.input(i);
      // An empty name means that an optional input is omitted, which is accepted from position
      // `needed` on. A name that is given must be known, even for an optional input.
      if (input.empty() ? i < needed : !known.contains(input))
        Refuse("The layer \"" + layer + "\" needs \"" + input + "\", which the file lacks.");
      if (i < needed && empty.contains(input)) Refuse("The layer \"" + layer + "\" has empty weights.");
    }
    // Added only after the inputs were checked, so that a layer that uses its own output, or that
    // of a later layer, is refused.
    known.insert(node.output().begin(), node.output().end());
    for (const onnx::AttributeProto& attribute : node.attribute()) CheckAttribute(attribute, layer);
  }
  for (const onnx::ValueInfoProto& output : graph.output())
    if (!known.contains(output.name())) Refuse("No layer gives the network's output.");
  return model;
}

std::vector<std::int64_t> InputShape(const onnx::GraphProto& graph) {
  std::vector<std::int64_t> shape;
  const std::vector<const onnx::ValueInfoProto*> images = InputsWithoutWeights(graph);
  if (images.size() != 1) return shape;
  // A free size has no number and reads as 0; a negative size is treated as free, too. An input
  // without a shape also gives an empty result.
  for (const auto& size : images[0]->type().tensor_type().shape().dim())
    shape.push_back(std::max<std::int64_t>(size.dim_value(), 0));
  return shape;
}

bool HasBandsLast(const onnx::GraphProto& graph) {
  const std::string& image = InputsWithoutWeights(graph).at(0)->name();
  const auto first = std::ranges::find_if(
      graph.node(), [&](const onnx::NodeProto& node) { return !node.input().empty() && node.input(0) == image; });
  // This order turns 1 x 256 x 256 x 3 into 1 x 3 x 256 x 256: the bands move from axis 3 to axis
  // 1.
  return first != graph.node().end() && first->op_type() == "Transpose" && first->attribute_size() == 1 &&
         std::ranges::equal(first->attribute(0).ints(), std::vector{0, 3, 1, 2});
}

void ConvertForOpenCV(const std::vector<std::int64_t>& inputShape, onnx::GraphProto& graph) {
  // Keys and pointers refer into `graph`, so the tensors must stay in place until MoveConstants
  // has handled the last layer.
  std::map<std::string_view, const onnx::TensorProto*> constants;
  for (const onnx::TensorProto& tensor : graph.initializer()) constants[tensor.name()] = &tensor;
  // Using output(0) relies on ReadNetwork, which refuses layers without outputs.
  for (const onnx::NodeProto& node : graph.node())
    if (node.op_type() == "Constant")
      for (const onnx::AttributeProto& attribute : node.attribute())
        if (attribute.name() == "value") constants[node.output(0)] = &attribute.t();
  for (onnx::NodeProto& node : *graph.mutable_node()) MoveConstants(constants, node);
  const std::string& image = InputsWithoutWeights(graph).at(0)->name();
  for (onnx::ValueInfoProto& input : *graph.mutable_input()) {
    if (input.name() != image) continue;
    onnx::TensorShapeProto& shape = *input.mutable_type()->mutable_tensor_type()->mutable_shape();
    shape.Clear();
    // A size of 0 still adds a dimension, but without a number, so that it stays free and the
    // later ones keep their positions.
    for (const std::int64_t size : inputShape)
      if (auto& fixed = *shape.add_dim(); size > 0) fixed.set_dim_value(size);
  }
}

}  // namespace tovi::welmax
