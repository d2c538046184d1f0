#include "platform/welmax/OnnxShape.h"

#include <algorithm>
#include <optional>

namespace tovi::welmax {
namespace {

// ONNX files are protobuf messages: lists of numbered fields, each a number or some bytes, which may be a message
// again.
class Message {
 public:
  explicit Message(std::string_view message) : m_rest(message) {}

  std::uint64_t field = 0, number = 0;
  std::string_view bytes;

  // Moves on to the next field. False at the end, and where the message is damaged.
  bool Next() {
    const std::optional<std::uint64_t> key = Varint();
    if (!key) return false;
    field = *key >> 3;
    number = 0;
    bytes = {};
    const std::uint64_t wireType = *key & 7;
    if (wireType == 0 || wireType == 2) {
      const std::optional<std::uint64_t> value = Varint();
      if (!value) return false;
      number = *value;
      return wireType == 0 || Take(number);
    }
    return wireType == 1 ? Take(8) : wireType == 5 && Take(4);
  }

 private:
  std::optional<std::uint64_t> Varint() {
    std::uint64_t value = 0;
    for (int shift = 0; shift < 64 && !m_rest.empty(); shift += 7) {
      const auto byte = static_cast<std::uint8_t>(m_rest.front());
      m_rest.remove_prefix(1);
      value |= std::uint64_t{byte & 0x7Fu} << shift;
      if (byte < 0x80) return value;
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

// All fields with that number.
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

// The numbers of the fields, as the format has them.
constexpr std::uint64_t modelGraph = 7, graphWeights = 5, graphInput = 11, weightsName = 8, inputName = 1,
                        inputType = 2, typeOfTensor = 1, tensorShape = 2, shapeSize = 1, sizeValue = 1;

}  // namespace

std::vector<std::int64_t> InputShape(std::string_view file) {
  const std::string_view graph = Part(file, modelGraph);
  std::vector<std::string_view> weights, inputs = Parts(graph, graphInput);
  for (const std::string_view tensor : Parts(graph, graphWeights)) weights.push_back(Part(tensor, weightsName));
  // Old files also list their weights as inputs.
  std::erase_if(inputs, [&](std::string_view input) {
    return std::find(weights.begin(), weights.end(), Part(input, inputName)) != weights.end();
  });
  std::vector<std::int64_t> shape;
  if (inputs.size() != 1) return shape;
  for (const std::string_view size :
       Parts(Part(Part(Part(inputs[0], inputType), typeOfTensor), tensorShape), shapeSize)) {
    std::int64_t value = 0;
    for (Message reader(size); reader.Next();)
      if (reader.field == sizeValue) value = static_cast<std::int64_t>(reader.number);
    shape.push_back(value);
  }
  return shape;
}

}  // namespace tovi::welmax
