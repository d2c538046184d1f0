#include "platform/welmax/OnnxFile.h"

#include <algorithm>
#include <cstring>
#include <map>
#include <optional>
#include <set>
#include <stdexcept>

namespace tovi::welmax {
namespace {

// ONNX files are protobuf messages: lists of numbered fields. Each field contains a number or bytes, which may be
// another message.
class Message {
 public:
  explicit Message(std::string_view message) : m_rest(message) {}

  std::uint64_t field = 0, number = 0;
  std::string_view bytes;
  std::string_view whole;  // the encoded field
  bool isNumber = false;

  // Moves to the next field. Returns false at the end, or if the message is damaged.
  bool Next() {
    const std::string_view before = m_rest;
    const std::optional<std::uint64_t> key = Varint();
    if (!key) return false;
    field = *key >> 3;
    number = 0;
    bytes = {};
    const std::uint64_t wireType = *key & 7;
    isNumber = wireType == 0;
    if (!TakeValue(wireType)) {
      m_rest = before;
      return false;
    }
    whole = before.substr(0, before.size() - m_rest.size());
    return true;
  }
  bool IsAtEnd() const { return m_rest.empty(); }

 private:
  bool TakeValue(std::uint64_t wireType) {
    if (wireType == 0 || wireType == 2) {
      const std::optional<std::uint64_t> value = Varint();
      if (!value) return false;
      number = *value;
      return wireType == 0 || Take(number);
    }
    return wireType == 1 ? Take(8) : wireType == 5 && Take(4);
  }
  std::optional<std::uint64_t> Varint() {
    std::uint64_t value = 0;
    std::string_view rest = m_rest;
    for (int shift = 0; shift < 64 && !rest.empty(); shift += 7) {
      const auto byte = static_cast<std::uint8_t>(rest.front());
      rest.remove_prefix(1);
      value |= std::uint64_t{byte & 0x7Fu} << shift;
      if (byte >= 0x80) continue;
      m_rest = rest;
      return value;
    }
    return std::nullopt;
  }
  bool Take(std::uint64_t count) {
    if (count > m_rest.size()) return false;
    bytes = m_rest.substr(0, count);
    m_rest.remove_prefix(count);
    return true;
  }

  std::string_view m_rest;
};

// Returns all fields with this number.
std::vector<std::string_view> Parts(std::string_view message, std::uint64_t field) {
  std::vector<std::string_view> parts;
  for (Message reader(message); reader.Next();)
    if (reader.field == field) parts.push_back(reader.bytes);
  return parts;
}
std::string_view Part(std::string_view message, std::uint64_t field) {
  const std::vector<std::string_view> parts = Parts(message, field);
  return parts.empty() ? std::string_view() : parts.back();
}

// Numbers of the fields in the ONNX format.
constexpr std::uint64_t modelGraph = 7, graphNode = 1, graphWeights = 5, graphInput = 11, graphOutput = 12,
                        weightsName = 8, inputName = 1, inputType = 2, typeOfTensor = 1, tensorShape = 2, shapeSize = 1,
                        sizeValue = 1;
constexpr std::uint64_t nodeInput = 1, nodeOutput = 2, nodeOperation = 4, nodeAttribute = 5, attributeName = 1,
                        attributeNumber = 3, attributeTensor = 5, attributeNumbers = 8;
constexpr std::uint64_t tensorSizes = 1, tensorType = 2, tensorFloats = 4, tensorIntegers = 5, tensorLongs = 7,
                        tensorRaw = 9, tensorDoubles = 10, tensorUnsigned = 11, tensorPlace = 14;

[[noreturn]] void Refuse(const std::string& reason) { throw std::invalid_argument(reason); }

void AddNumbers(const Message& field, std::vector<std::int64_t>& numbers) {
  if (field.isNumber) {
    numbers.push_back(static_cast<std::int64_t>(field.number));
    return;
  }
  std::uint64_t value = 0;
  int shift = 0;
  for (const char byte : field.bytes) {  // packed numbers
    if (shift < 64) value |= std::uint64_t{static_cast<std::uint8_t>(byte) & 0x7Fu} << shift;
    shift += 7;
    if (static_cast<std::uint8_t>(byte) >= 0x80) continue;
    numbers.push_back(static_cast<std::int64_t>(value));
    value = 0;
    shift = 0;
  }
  if (shift != 0) Refuse("The file is damaged.");
}

std::size_t BytesOfValue(std::uint64_t type) {
  constexpr std::size_t bytes[] = {0, 4, 1, 1, 2, 2, 4, 8, 0, 1, 2, 8, 4, 8, 8, 16, 2};
  return type < std::size(bytes) ? bytes[type] : 0;
}

// Checks weights and other constants. Returns their sizes.
std::vector<std::int64_t> CheckTensor(std::string_view tensor, const std::string& name) {
  std::vector<std::int64_t> sizes, values;
  std::uint64_t type = 0, floats = 0;
  std::optional<std::size_t> raw;
  Message field(tensor);
  while (field.Next()) switch (field.field) {
      case tensorSizes: AddNumbers(field, sizes); break;
      case tensorType: type = field.number; break;
      case tensorFloats: floats += field.bytes.size() / 4; break;
      case tensorDoubles: floats += field.bytes.size() / 8; break;
      case tensorIntegers:
      case tensorLongs:
      case tensorUnsigned: AddNumbers(field, values); break;
      case tensorRaw: raw = field.bytes.size(); break;
      case tensorPlace:
        if (field.number != 0) Refuse("The values of \"" + name + "\" lie in another file.");
        break;
      default: break;
    }
  if (!field.IsAtEnd()) Refuse("The file is damaged.");
  constexpr std::int64_t most = std::int64_t{1} << 31;
  std::int64_t count = 1;
  for (const std::int64_t size : sizes) {
    if (size < 0 || (size > 0 && count > most / size)) Refuse("The sizes of \"" + name + "\" are wrong.");
    count *= size;
  }
  const std::size_t bytes = BytesOfValue(type);
  if (bytes == 0) Refuse("The values of \"" + name + "\" are of an unknown type.");
  const auto wanted = static_cast<std::uint64_t>(count);
  const std::uint64_t listed = floats + values.size();
  const bool isWhole = listed > 0 ? listed == wanted && raw.value_or(0) == 0 : raw.value_or(0) == wanted * bytes;
  if (!isWhole) Refuse("The values of \"" + name + "\" are not as many as their sizes say.");
  return sizes;
}

// Returns how many inputs OpenCV uses without checking that they exist.
std::size_t FewestInputs(std::string_view operation) {
  constexpr std::string_view ofNone[] = {"Constant", "RandomNormal", "RandomUniform"};
  constexpr std::string_view ofTwo[] = {"Conv", "ConvTranspose", "Gemm",  "MatMul", "Add",    "Sub",    "Mul",
                                        "Div",  "Pow",           "PRelu", "Gather", "Expand", "CumSum", "Equal"};
  if (std::ranges::find(ofNone, operation) != std::end(ofNone)) return 0;
  if (operation == "BatchNormalization") return 5;
  if (operation == "InstanceNormalization") return 3;
  return std::ranges::find(ofTwo, operation) != std::end(ofTwo) ? 2 : 1;
}

void CheckAttribute(std::string_view attribute, const std::string& layer) {
  std::vector<std::int64_t> numbers;
  const std::string name(Part(attribute, attributeName));
  Message field(attribute);
  while (field.Next())
    if (field.field == attributeNumber || field.field == attributeNumbers) AddNumbers(field, numbers);
    else if (field.field == attributeTensor) CheckTensor(field.bytes, layer);
  if (!field.IsAtEnd()) Refuse("The file is damaged.");
  constexpr std::string_view counts[] = {"group", "kernel_shape", "strides", "dilations"};
  constexpr std::int64_t most = 1 << 16;
  if (std::ranges::find(counts, name) != std::end(counts) &&
      (numbers.empty() || std::ranges::any_of(numbers, [](std::int64_t n) { return n < 1 || n > most; })))
    Refuse("The layer \"" + layer + "\" has a wrong " + name + ".");
}

}  // namespace

void CheckNetwork(std::string_view file) {
  Message model(file);
  while (model.Next()) {}
  const std::string_view graph = Part(file, modelGraph);
  if (!model.IsAtEnd() || graph.empty()) Refuse("The file is damaged, or no ONNX file.");
  std::set<std::string_view> known, empty;
  Message part(graph);
  while (part.Next())
    if (part.field == graphInput) {
      known.insert(Part(part.bytes, inputName));
    } else if (part.field == graphWeights) {
      const std::string_view name = Part(part.bytes, weightsName);
      known.insert(name);
      if (std::ranges::count(CheckTensor(part.bytes, std::string(name)), 0) > 0) empty.insert(name);
    }
  if (!part.IsAtEnd()) Refuse("The file is damaged.");
  // A layer comes after the layers whose outputs it needs.
  for (const std::string_view node : Parts(graph, graphNode)) {
    const std::vector<std::string_view> inputs = Parts(node, nodeInput), outputs = Parts(node, nodeOutput);
    const std::string_view operation = Part(node, nodeOperation);
    const std::string layer = std::string(operation) + " " + std::string(outputs.empty() ? "" : outputs[0]);
    const std::size_t needed = FewestInputs(operation);
    if (inputs.size() < needed || outputs.empty()) Refuse("The layer \"" + layer + "\" lacks an input or output.");
    for (std::size_t i = 0; i < inputs.size(); ++i) {
      if (inputs[i].empty() ? i < needed : !known.contains(inputs[i]))
        Refuse("The layer \"" + layer + "\" needs \"" + std::string(inputs[i]) + "\", which the file lacks.");
      if (i < needed && empty.contains(inputs[i])) Refuse("The layer \"" + layer + "\" has empty weights.");
    }
    known.insert(outputs.begin(), outputs.end());
    for (const std::string_view attribute : Parts(node, nodeAttribute)) CheckAttribute(attribute, layer);
  }
  for (const std::string_view output : Parts(graph, graphOutput))
    if (!known.contains(Part(output, inputName))) Refuse("No layer gives the network's output.");
}

// Returns the network's inputs without the weights, which old files list, too.
static std::vector<std::string_view> ImagesOf(std::string_view graph) {
  std::vector<std::string_view> weights, inputs = Parts(graph, graphInput);
  for (const std::string_view tensor : Parts(graph, graphWeights)) weights.push_back(Part(tensor, weightsName));
  std::erase_if(inputs, [&](std::string_view input) {
    return std::find(weights.begin(), weights.end(), Part(input, inputName)) != weights.end();
  });
  return inputs;
}

static std::string Varint(std::uint64_t value) {
  std::string bytes;
  for (; value >= 0x80; value >>= 7) bytes += static_cast<char>(value | 0x80);
  return bytes + static_cast<char>(value);
}
// Appends to the message, because the bytes may be as many as those of the file, and should be copied only once.
static void AddField(std::uint64_t number, std::string_view bytes, std::string& message) {
  message += Varint(number << 3 | 2) + Varint(bytes.size());
  message += bytes;
}
static std::string Field(std::uint64_t number, std::string_view bytes) {
  std::string field;
  AddField(number, bytes, field);
  return field;
}

// Returns the message with `content` in the field that contains `old`.
static std::string Replaced(std::string_view message, std::string_view old, std::string_view content) {
  std::string result;
  result.reserve(message.size() + content.size());
  for (Message reader(message); reader.Next();)
    if (reader.bytes.data() == old.data() && reader.bytes.size() == old.size()) AddField(reader.field, content, result);
    else result += reader.whole;
  return result;
}

std::vector<std::int64_t> InputShape(std::string_view file) {
  std::vector<std::int64_t> shape;
  const std::vector<std::string_view> images = ImagesOf(Part(file, modelGraph));
  if (images.size() != 1) return shape;
  for (const std::string_view size :
       Parts(Part(Part(Part(images[0], inputType), typeOfTensor), tensorShape), shapeSize)) {
    std::int64_t value = 0;
    for (Message reader(size); reader.Next();)
      if (reader.field == sizeValue) value = std::max<std::int64_t>(static_cast<std::int64_t>(reader.number), 0);
    shape.push_back(value);
  }
  return shape;
}

bool HasBandsLast(std::string_view file) {
  const std::string_view graph = Part(file, modelGraph);
  const std::vector<std::string_view> images = ImagesOf(graph);
  for (const std::string_view node : Parts(graph, graphNode))
    if (images.size() == 1 && Part(node, nodeInput) == Part(images[0], inputName)) {
      std::vector<std::int64_t> order;
      for (Message field(Part(node, nodeAttribute)); field.Next();)
        if (field.field == attributeNumbers) AddNumbers(field, order);
      return Part(node, nodeOperation) == "Transpose" && order == std::vector<std::int64_t>{0, 3, 1, 2};
    }
  return false;
}

// Returns the constants of a network by their names: weights, and the outputs of layers that are constants.
static std::map<std::string_view, std::string_view> ConstantsOf(std::string_view graph) {
  std::map<std::string_view, std::string_view> constants;
  for (const std::string_view tensor : Parts(graph, graphWeights)) constants[Part(tensor, weightsName)] = tensor;
  for (const std::string_view node : Parts(graph, graphNode))
    if (Part(node, nodeOperation) == "Constant")
      for (const std::string_view attribute : Parts(node, nodeAttribute))
        if (Part(attribute, attributeName) == "value")
          constants[Part(node, nodeOutput)] = Part(attribute, attributeTensor);
  return constants;
}

// Encodes the values of a tensor as fields of an attribute. Empty if they have another type.
static std::string ValuesAsAttribute(std::string_view tensor) {
  constexpr std::uint64_t float32 = 1, int64 = 7, attributeFloat = 2, fourBytes = 5;
  std::uint64_t type = 0;
  std::vector<std::int64_t> listed;
  std::string_view raw;
  for (Message field(tensor); field.Next();)
    if (field.field == tensorType) type = field.number;
    else if (field.field == tensorLongs) AddNumbers(field, listed);
    else if (field.field == tensorRaw || field.field == tensorFloats) raw = field.bytes;
  if (type == float32 && raw.size() == sizeof(float)) return Varint(attributeFloat << 3 | fourBytes) + std::string(raw);
  if (type != int64) return {};
  for (; raw.size() >= sizeof(std::int64_t); raw.remove_prefix(sizeof(std::int64_t)))
    std::memcpy(&listed.emplace_back(), raw.data(), sizeof(std::int64_t));
  std::string fields;
  for (const std::int64_t value : listed)
    fields += Varint(attributeNumbers << 3) + Varint(static_cast<std::uint64_t>(value));
  return fields;
}

// Returns the layer with constants as attributes instead of inputs, or unchanged if it has none.
static std::string WithAttributes(std::string_view node,
                                  const std::map<std::string_view, std::string_view>& constants) {
  const std::string_view operation = Part(node, nodeOperation);
  std::vector<std::string_view> names;  // of the inputs after the first one
  if (operation == "Clip") names = {"min", "max"};
  else if (operation == "Squeeze" || operation.starts_with("Reduce")) names = {"axes"};
  std::string fresh;
  std::size_t input = 0;
  for (Message field(node); field.Next();) {
    if (field.field != nodeInput || input++ == 0) {
      fresh += field.whole;
      continue;
    }
    if (field.bytes.empty()) continue;  // an optional input that is missing
    const auto constant = constants.find(field.bytes);
    if (input - 2 >= names.size() || constant == constants.end()) return std::string(node);
    const std::string values = ValuesAsAttribute(constant->second);
    if (values.empty()) return std::string(node);
    fresh += Field(nodeAttribute, Field(attributeName, names[input - 2]) + values);
  }
  return fresh;
}

static std::string WithShape(std::string_view image, const std::vector<std::int64_t>& shape) {
  const std::string_view type = Part(image, inputType), tensor = Part(type, typeOfTensor),
                         sizes = Part(tensor, tensorShape);
  std::string fresh;
  for (const std::int64_t size : shape)
    fresh += Field(shapeSize, size > 0 ? Varint(sizeValue << 3) + Varint(static_cast<std::uint64_t>(size)) : "");
  return Replaced(image, type, Replaced(type, tensor, Replaced(tensor, sizes, fresh)));
}

std::string ForOpenCV(std::string_view file, const std::vector<std::int64_t>& inputShape) {
  const std::string_view graph = Part(file, modelGraph), image = ImagesOf(graph).at(0);
  const std::map<std::string_view, std::string_view> constants = ConstantsOf(graph);
  std::string fresh;
  fresh.reserve(graph.size());
  for (Message part(graph); part.Next();)
    if (part.field == graphNode) AddField(graphNode, WithAttributes(part.bytes, constants), fresh);
    else if (part.bytes.data() == image.data()) AddField(graphInput, WithShape(image, inputShape), fresh);
    else fresh += part.whole;
  return Replaced(file, graph, fresh);
}

}  // namespace tovi::welmax
