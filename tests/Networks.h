// Small convolutional networks: their ONNX files, and their expected output for an image.
#pragma once

#include <cstdint>
#include <string>
#include <vector>

namespace tovi::test {

class BandImage {
 public:
  BandImage(std::int32_t b, std::int32_t r, std::int32_t c)
      : bands(b), rows(r), columns(c), values(static_cast<std::size_t>(b) * r * c) {}

  std::int32_t bands, rows, columns;
  std::vector<float> values;  // band after band

  float& At(std::int32_t band, std::int32_t row, std::int32_t column) { return values[Place(band, row, column)]; }
  float At(std::int32_t band, std::int32_t row, std::int32_t column) const { return values[Place(band, row, column)]; }

 private:
  std::size_t Place(std::int32_t band, std::int32_t row, std::int32_t column) const {
    return (static_cast<std::size_t>(band) * rows + row) * columns + column;
  }
};

// Convolutions with random weights, each followed by a ReLU except the last one.
class ConvolutionalNetwork {
 public:
  // `sides` are the kernel sizes, and `channels` the numbers of channels before, between and after the convolutions.
  ConvolutionalNetwork(std::vector<std::int32_t> sides, std::vector<std::int32_t> channels, std::uint32_t seed = 1);

  struct Form {
    bool keepsSize = false;     // zero padding around the input of each convolution
    bool choosesClass = false;  // the output is the channel with the highest score (argmax)
    bool isNewer = false;  // contains Clip layers instead of ReLU, with their limit as an input, as in files since 2019
    bool hasBandsLast = false;  // of the image and of the scores
    bool isCoarse = false;      // the output has one score for each 2 x 2 pixels, their mean
  };
  // Returns an ONNX file for input of this size; 0 makes a size dynamic.
  std::string ToOnnx(std::int32_t rows, std::int32_t columns, std::int32_t batch, Form form) const;
  std::string ToOnnx(std::int32_t rows, std::int32_t columns, std::int32_t batch = 1) const {
    return ToOnnx(rows, columns, batch, {});
  }
  // Returns the scores. Without padding, the result is smaller than the image.
  BandImage Run(BandImage image) const;

 private:
  struct Layer {
    std::int32_t side, inputs, outputs;
    std::vector<float> weights, offsets;
  };
  std::vector<Layer> m_layers;
};

// Returns the channel with the highest value (argmax) for each pixel of the first rows and columns.
std::vector<float> HighestChannel(const BandImage& scores, std::int32_t rows, std::int32_t columns);

}  // namespace tovi::test
